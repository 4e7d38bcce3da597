/** What this window remembers of a mailbox goes with it: whom it points out, what it pins and mutes, how it is listed. */
import { onMailboxRemoved } from '../mailboxRemovals.ts';
import { forgetAccountComposeFormat, moveAccountComposeFormat } from '../composer/composePrefs.ts';
import { settingsStore } from '../settingsStore.ts';
import { createDisclosures } from './folders/disclosures.ts';
import { memoryOfPage } from './threadList/listPrefs.ts';

export const forgetRemovedMailboxes = (): (() => void) =>
  onMailboxRemoved((accountId, movedTo) => {
    if (movedTo !== undefined) {
      memoryOfPage().moveAccount(accountId, movedTo);
      moveAccountComposeFormat(accountId, movedTo);
    }
    memoryOfPage().forgetAccount(accountId);
    createDisclosures().forgetAccount(accountId);
    forgetAccountComposeFormat(accountId);
    // The next change is made to what this page knows, and would write back what the main process has deleted.
    void settingsStore.readAgain();
  });
