import assert from 'node:assert/strict';
import type { ImapFlow } from 'imapflow';
import { test } from 'vitest';
import type { AccountSession, DiscoveredFolder, MailStore } from '../types.ts';
import { createFolderChanges } from './folderChanges.ts';

test('a new folder leaves the archive where it is, also on a server that archives by label', async () => {
  const mailbox = (path: string, specialUse?: string) => ({ path, name: path, specialUse, flags: new Set() });
  const client = {
    capabilities: new Map([['X-GM-EXT-1', true]]),
    mailboxCreate: async () => ({ created: true }),
    list: async () => [mailbox('INBOX', '\\Inbox'), mailbox('All Mail', '\\All'), mailbox('Work')],
  } as unknown as ImapFlow;
  const session = { config: { account_id: 'acc:a' }, withImap: async (work) => work(client) } as AccountSession;
  let saved: DiscoveredFolder[] = [];
  const store: Partial<MailStore> = {
    saveFolders: (accountId, folders) => ((saved = folders), { accountId, added: [], updated: [], removed: [] }),
  };
  await createFolderChanges({ store: store as MailStore, publish() {} }).create(session, 'Work');
  assert.deepEqual(
    saved.map(({ key }) => key),
    ['inbox', 'archive', 'Work'],
  );
});
