/** Finds out which assistant there is, and tells it to all views of the page: the cloud's, the user's own Claude, or none. */
import { useEffect } from 'react';
import { disconnectedConnector, type TavrenConnector } from '../../connector/connector.ts';
import { selectAiConnector, withTavrenThenLocalFallback } from '../../connector/hybridConnector.ts';
import { localClaudeConnector } from '../../connector/localClaude.ts';
import {
  bridgedConnectorFetch,
  connectorFromRuntimeConfig,
  type ConnectorRuntimeConfig,
  hasLiveConnectorConfig,
} from '../../connector/runtimeConfig.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { knownAccount, knownStatuses } from '../accountsHub/accountsHub.ts';
import { type Assistant, assistantOfPage } from '../assistant/aiConnector.ts';
import { forgetLetters } from '../assistant/safeLetters.ts';
import { claudeAccountStore } from '../assistant/claudeAccount.ts';
import { getBridge } from '../bridge/bridge.ts';
import { createPolled, type Polled } from '../createPolled.ts';
import { fetchedMailboxes, unsyncedMailboxes } from '../mailbox/threadList/listCondition.ts';
import { settingsStore } from '../settingsStore.ts';
import { onSignInChange } from '../tavrenSession/tavrenSession.ts';
import { createAssistantMail } from './assistantMail.ts';

const LOOK_EVERY_MS = 30_000;

/**
 * Draws nothing and exists for its effect: followAssistant starts on mount, and the function it
 * returns ends it on unmount.
 */
export function FollowAssistant(): null {
  useEffect(followAssistant, []);
  return null;
}

/**
 * Either finding is enough: the mailbox is not synced yet, or its mail is being fetched. The
 * presence of an entry under the account's id decides, whatever its value.
 */
function isMailOnItsWay(account: AccountSummary): boolean {
  const statuses = knownStatuses();
  const waiting = [unsyncedMailboxes([account], statuses, Date.now()), fetchedMailboxes([account], statuses)];
  return waiting.some((found) => Object.hasOwn(found, account.accountId));
}

/**
 * Gathers the cloud's configuration, the state of the user's Claude and the settings, and lets
 * each change run through tell(), which publishes to assistantOfPage only if the outcome differs.
 * The returned function ends the subscriptions.
 */
export function followAssistant(): () => void {
  const { live, claude } = getBridge();
  // What can't be asked now is asked again; meanwhile all stays as it was.
  const lastKnown = () => config.snapshot();
  // A failed request yields the last snapshot, so a short outage does not take the assistant away.
  // That callback names config before it is assigned, which works because it runs only after a
  // request has failed.
  const config: Polled<ConnectorRuntimeConfig | undefined> = createPolled(
    () => live.getConnectorConfig().catch(lastKnown),
    LOOK_EVERY_MS,
  );
  const mail = createAssistantMail(live, knownAccount, isMailOnItsWay);
  const connectClaude = () => localClaudeConnector({ complete: claude.aiComplete, mail });
  let ownClaude = connectClaude();
  const fetch = bridgedConnectorFetch(live.connectorFetch);
  // One for as long as somebody is signed in: with another one, every view would ask anew.
  let ofCloud: { url: string; connector: TavrenConnector } | undefined;

  // The same url gives back the same connector, a different one builds a new connector, and a
  // configuration that is not live drops it.
  function cloudOf(found: ConnectorRuntimeConfig | undefined): TavrenConnector | undefined {
    if (!hasLiveConnectorConfig(found)) ofCloud = undefined;
    else if (ofCloud?.url !== found.url) {
      // Passed as a function, so a renewed session is picked up without replacing the connector.
      const session = () => config.snapshot()?.session ?? null;
      ofCloud = { url: found.url, connector: connectorFromRuntimeConfig(found, disconnectedConnector, fetch, session) };
    }
    return ofCloud?.connector;
  }

  let before: unknown[] = [];
  function tell(): void {
    const found = config.snapshot();
    // With each connector the Digest asks anew.
    if (claudeAccountStore.snapshot().loading || settingsStore.snapshot().loading) return;
    const cloud = cloudOf(found);
    const isClaudeThere = claudeAccountStore.snapshot().status.state === 'present';
    const local = isClaudeThere && settingsStore.snapshot().settings.aiLocalFallback ? ownClaude : undefined;
    const entitlements = found?.session?.entitlements ?? [];
    // The entitlements are joined because arrays with equal content are still unequal by ===:
    // ['a', 'b'] is compared as 'a,b'.
    const now = [cloud, local, entitlements.join()];
    // Nothing is told before a configuration is there. The first round passes even without any
    // assistant, since before is empty and a joined string never equals undefined.
    if (found === undefined || now.every((part, index) => part === before[index])) return;
    // If only the entitlements changed, the published connector is used again, and views do not
    // have to ask anew.
    const isSameAssistant = cloud === before[0] && local === before[1];
    before = now;
    const hybrid = () => withTavrenThenLocalFallback({ live: cloud, local, fallback: disconnectedConnector() });
    const connector = isSameAssistant
      ? assistantOfPage.snapshot().connector
      : selectAiConnector(cloud, local, hybrid());
    const next: Assistant = {
      entitlements,
      hasCloud: cloud !== undefined,
      hasOwnClaude: local !== undefined,
      isKnown: true,
    };
    assistantOfPage.set(connector ? { ...next, connector } : next);
  }

  const endings = [
    config.subscribe(tell),
    claudeAccountStore.subscribe(tell),
    settingsStore.subscribe(tell),
    onSignInChange(() => void config.look()),
    live.onEngineEvent(({ event }) => {
      // Both connectors are given up, not just their answers: new objects fail the comparison in
      // tell(), which is what makes it publish again.
      if (event !== 'mail_erasing') return;
      // What views keep of its answers quotes mail, and goes with who gave them.
      ownClaude = connectClaude();
      ofCloud = undefined;
      forgetLetters();
      tell();
    }),
  ];
  // Loading starts after the subscriptions stand, so the results reach tell(), which holds back
  // until both stores have finished.
  void claudeAccountStore.loadOnce();
  void settingsStore.load();
  return () => endings.forEach((end) => end());
}
