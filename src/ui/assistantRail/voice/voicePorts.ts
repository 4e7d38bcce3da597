/** What this window does for whoever speaks with Tavren. */
import { isPlatformShapedAccountId } from '../../../engine/accounts.ts';
import { knownAccount } from '../../accountsHub/accountsHub.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { requestCompose } from '../../composer/composeBus.ts';
import { readAccountComposeFormat } from '../../composer/composePrefs.ts';
import { cleanForSending } from '../../composer/outgoingMarkup.ts';
import { putInDrafts } from '../../composer/putInDrafts.ts';
import { typedAhead } from '../../composer/typedAhead.ts';
import { mailboxOfPage } from '../../mailbox/mailbox.ts';
import { settingsStore } from '../../settingsStore.ts';
import { toasts } from '../../toast/toasts.ts';
import { recordVoice } from './microphone.ts';
import type { VoicePorts } from './voiceTurn.ts';

/**
 * Joins a voice turn to the running page: the real recorder, the toasts, the composer and the
 * shared way into Drafts. A finished letter goes through `putInDrafts` with the page's settings
 * and its one account, and the resulting mode can then go to `openLetter`. Whoever uses this adds
 * `onDraftSaved`.
 */
export const portsOfPage: Omit<VoicePorts, 'onDraftSaved'> = {
  record: recordVoice,
  typedAhead,
  tell: toasts.info,
  openLetter: (mode, claim) => requestCompose(mode, undefined, claim),
  putInDrafts(mode) {
    // Read at each save, so a signature changed since the last letter counts. The last identity is
    // passed on only if the settings are stored.
    const { settings, isStored } = settingsStore.snapshot();
    const account = knownAccount(mode.accountId);
    return putInDrafts(
      mode,
      {
        desk: getBridge().compose,
        runTask: mailboxOfPage().tasks.run,
        sanitize: cleanForSending,
        isPlatformSend: isPlatformShapedAccountId,
      },
      {
        accounts: account ? [account] : [],
        signatures: settings.signatures,
        lastIdentity: isStored ? settings.lastIdentity : undefined,
        // A function, so the format is looked up for the account that is asked about.
        formatOf: (accountId) => readAccountComposeFormat(accountId).format,
      },
    );
  },
};
