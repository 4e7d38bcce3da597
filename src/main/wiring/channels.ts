/** What pages may ask: each feature brings its channels, and here they are handed what they need. */
import { createBookedActions } from '../assistant/bookedActions.ts';
import { registerAssistantChannels } from '../assistant/channels.ts';
import { registerClaudeChannels } from '../claude/claude.ts';
import { registerCrashReportingChannels } from '../crashReporting/channels.ts';
import { registerDiagnosticsChannels } from '../diag/channels.ts';
import { registerMailChangesChannel } from '../mailChanges/mailChanges.ts';
import { registerMailtoChannels } from '../mailto/channels.ts';
import { createDefaultMailClient } from '../mailto/defaultMailClient.ts';
import { registerPictureChannels } from '../pictures/channels.ts';
import { recipientsFromCloud } from '../recipients/cloudRecipients.ts';
import {
  localContactsFromEngine,
  PlatformRecipientSource,
  registerRecipientsChannel,
} from '../recipients/recipients.ts';
import { registerAppearanceChannels, registerSettingsChannels } from '../settings/channels.ts';
import { registerViewPrefsChannel } from '../settings/viewPrefs.ts';
import { registerUnsubscribeIpc } from '../unsubscribe/oneClick.ts';
import { registerComposerPopoutIpc } from '../window/composerWindow.ts';
import { registerExternalLinkChannels } from '../window/externalLinks.ts';
import type { App } from './windows.ts';

/** Those that need neither the engine nor the store's key. */
export function registerPageChannels(app: App): void {
  const { channels, desktop, broadcastAppearance } = app;
  registerAppearanceChannels(channels, app.appearance, broadcastAppearance);
  desktop.appearance.onChanged(broadcastAppearance);
  registerSettingsChannels(channels, app.userSettings, app.appInfo, {
    pushSyncFrequency: app.pushSyncFrequency,
    reapplyPlatformImport: app.cloudAccounts.applySettings,
    armBrokeredTokenBridge: app.cloudAccounts.armBrokeredTokenBridge,
    broadcastAccountRoutesChanged: app.broadcastAccountRoutesChanged,
    switchSemanticSearch: app.semanticSearch.choose,
    agentAccess: () => app.agentAccess.syncFromSettings(),
  });
  registerViewPrefsChannel(channels, app.viewPrefs);
  app.notifications.registerChannels(channels);
  registerExternalLinkChannels(channels, app.links);
  registerPictureChannels(channels, app.pictures);
  registerUnsubscribeIpc(channels);
  registerMailtoChannels(channels, createDefaultMailClient(app.settings, desktop.protocolClients));
  registerDiagnosticsChannels(channels, app.uiState);
  registerCrashReportingChannels(channels, app.crashReporting);
  app.domainSending.registerChannels(channels);
}

export function registerEngineChannels(app: App): void {
  const { channels, engine } = app;
  engine.registerChannels(channels);
  registerMailChangesChannel(channels, {
    port: engine.supervisor,
    isEngineRunning: () => engine.supervisor.status().phase === 'running',
    hasAccount: app.accounts.isWritable,
    isWindowOpenToCode: app.admission.isWindowOpenToCode,
    letters: app.letters,
    fillStagedFiles: app.stagedFiles.fill,
    publishOutcome: app.enginePushes.pushEngineEventToRenderer,
  });
}

export function registerDraftChannels(app: App): void {
  const { channels, cloud, composerWindows, drafts, engine } = app;
  drafts.registerChannels(channels);
  registerComposerPopoutIpc(channels, composerWindows);
  const local = localContactsFromEngine(engine.supervisor, () => engine.supervisor.nextRequestId());
  registerRecipientsChannel(
    channels,
    new PlatformRecipientSource({
      local,
      readCloud: recipientsFromCloud(cloud.api),
      cloudOwner: app.cloudAccounts.owner,
    }),
  );
}

export function registerSendingChannels(app: App): void {
  const { mailExport, attachmentDrag, sending, outbox, pendingSends, mailErase } = app;
  for (const service of [mailExport, attachmentDrag, sending, outbox, pendingSends, mailErase]) {
    service.registerChannels(app.channels);
  }
}

export function registerCalendarChannels({ calendars, channels, cloudCalendars, ledger, sending }: App): void {
  calendars.registerChannels(channels, { gate: sending.gate, ledger, cloudCalendars });
}

export function registerSignInChannels(app: App): void {
  const { channels, cloud, conversation, desktop, env } = app;
  cloud.registerChannels(channels);
  const seal = app.engine.storeKey.sealFor('booked actions');
  const booked = createBookedActions(desktop.paths.userData, seal);
  registerAssistantChannels(channels, { cloud, questions: app.sending.questions, booked, showBox: app.showBox });
  conversation.registerChannels(channels);
  cloud.runtime.onJwtChange(() => {
    if (cloud.isSignedOut()) conversation.sessionEnded(false);
    else conversation.sessionBegan();
  });
  registerClaudeChannels(channels, desktop, env);
}
