/** What the engine writes of a Google mailbox, as lists read it. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { parseAll } from '../../../engine/mime/parsers.ts';
import { createMailStore } from '../../../engine/store/mailStore.ts';
import { openStore } from '../../../engine/store/storeFile.ts';
import type { GoogleFacts } from '../../../engine/store/types.ts';
import { keyringFor } from '../../../tools/storeWriter.ts';
import { isThreadView, type ThreadListScope } from '../threadLists.ts';
import { DatabaseReader } from './databaseReader.ts';

const ME = 'acc:me@gmail.com';
const ELSEWHERE = 'acc:me@mail.example';
/**
 * Repeated to 64 hex characters. The store is written with it and the reader's keyring is built
 * from it, so both must keep using the same one.
 */
const KEY = 'ab'.repeat(32);
/**
 * Gives the start of the Trash and Sent paths, and withMail also chooses each account's extra
 * folder by whether the prefix is filled.
 */
const PREFIX: Record<string, string> = { [ME]: '[Gmail]/', [ELSEWHERE]: '' };

/** The same letters in a mailbox at Google and in another, where "IMPORTANT" is a folder that somebody has made. */
async function withMail(use: (reader: DatabaseReader) => void) {
  const folder = mkdtempSync(join(tmpdir(), 'google-lists-'));
  const { db } = openStore(join(folder, 'mail.db'), KEY);
  const store = createMailStore({ db, parse: parseAll, now: () => Date.UTC(2030, 0, 7, 12) });
  // Counts on through both accounts and serves as the received time too, so whatever is put later
  // is newer. That is why "note", put third, stands before "sale" and "plain" in the inbox.
  let uid = 0;
  // `answers` takes the subject of an earlier letter. Message-IDs are made from subjects, so
  // "answer" with `answers` set to "binned" replies to that letter and joins its conversation.
  const put = (accountId: string, path: string, subject: string, google: GoogleFacts = {}, answers?: string) => {
    const headers = [`Message-ID: <${subject}@b.example>`, `Subject: ${subject}`, 'From: a@b.example'];
    if (answers) headers.push(`In-Reply-To: <${answers}@b.example>`);
    const source = Buffer.from(`${headers.join('\r\n')}\r\n\r\nHi`);
    const flags = { isRead: false, isStarred: false, isDraft: false };
    const message = { uid: ++uid, flags, part: 'whole' as const, receivedMs: uid, source };
    return store.ingest({ accountId, path }, '1', [{ ...message, google }]);
  };
  for (const [accountId, prefix] of Object.entries(PREFIX)) {
    const own = prefix ? 'Work' : 'IMPORTANT';
    const folders = { INBOX: 'inbox', [`${prefix}Trash`]: 'trash', [`${prefix}Sent`]: 'sent', [own]: own };
    const common = { parentPath: null, selectable: true, sortOrder: 0 };
    store.saveFolders(
      accountId,
      Object.entries(folders).map(([path, key]) => ({ path, key, displayName: path, ...common })),
    );
  }
  await put(ME, 'INBOX', 'plain');
  await put(ME, 'INBOX', 'sale', { id: '1', tab: 'CATEGORY_PROMOTIONS' });
  await put(ME, 'INBOX', 'note', { id: '2', tab: 'CATEGORY_SOCIAL', isImportant: true });
  // The same letter once more, with the same Google id and Message-ID, now under a second label
  // and without marks. The tests expect one conversation with both labels and with the marks of
  // the first copy.
  await put(ME, 'Work', 'note', { id: '2' });
  await put(ME, 'Work', 'plan', { id: '3', isImportant: true });
  await put(ME, '[Gmail]/Trash', 'binned', { id: '4', isImportant: true, tab: 'CATEGORY_SOCIAL' });
  // This reply lies outside the trash and is important, so its conversation appears under
  // "important" and "all", by the subject "binned".
  await put(ME, '[Gmail]/Sent', 'answer', { id: '5', isImportant: true }, 'binned');
  await put(ELSEWHERE, 'IMPORTANT', 'theirs');
  store.close();
  const reader = new DatabaseReader(join(folder, 'mail.db'), { keyring: keyringFor(KEY) });
  try {
    // `use` has to finish its reads before it returns: nothing is awaited here, and the reader is
    // closed right after.
    use(reader);
  } finally {
    // Closed before the folder goes, as some systems refuse to delete a file that is still open.
    reader.close();
    rmSync(folder, { recursive: true });
  }
}

/**
 * Views are tried first, and whatever is not a view is taken for a folder. Both scopes hold ME
 * alone, so "theirs" may not turn up in any expected list.
 */
const scopeOf = (name: string): ThreadListScope =>
  isThreadView(name)
    ? { kind: 'view', accountIds: [ME], view: name }
    : { kind: 'folder', accountIds: [ME], folder: name };

test('a Google mailbox is listed by its labels and by its marks, which are counted as views alone', () =>
  withMail((reader) => {
    const expected: [folderOrView: string, subjects: string][] = [
      ['inbox', 'note sale plain'],
      ['Work', 'plan note'],
      ['trash', 'binned'],
      ['important', 'binned plan note'],
      ['all', 'binned plan note sale plain'],
      ['category:CATEGORY_PERSONAL', 'plain'],
      ['category:CATEGORY_PROMOTIONS', 'sale'],
      ['category:CATEGORY_SOCIAL', 'note'],
    ];
    for (const [name, subjects] of expected) {
      const scope = scopeOf(name);
      const listed = reader.listThreadsScoped(scope, 99, 0);
      const count = reader.countThreadsScoped(scope);
      // The count is held against the number of rows listed, so a list and its count cannot drift
      // apart. The name tells which case failed.
      assert.deepEqual([listed.map(({ subject }) => subject).join(' '), count], [subjects, listed.length], name);
    }

    const folders = (counts: { folder: string }[]) => counts.map(({ folder }) => folder).join(' ');
    assert.equal(folders(reader.folderCountsForAccount(ME)), 'Work inbox sent trash');
    // The three empty folders of this account are not counted. "IMPORTANT" is here, since in this
    // mailbox it is a real folder with a letter in it.
    assert.equal(folders(reader.folderCountsForAccount(ELSEWHERE)), 'IMPORTANT');
    // A total of 1 is "theirs" alone. If marks were counted as folders, the important
    // conversations of ME would be added to it.
    assert.deepEqual(reader.allFolderCounts()[0], { folder: 'IMPORTANT', total: 1, unread: 1 });

    const [note] = reader.listThreadsScoped(scopeOf('category:CATEGORY_SOCIAL'), 1, 0);
    const marks = [{ custom: 'CATEGORY_SOCIAL' }, { custom: 'IMPORTANT' }];
    // A conversation carries its folders first and then its marks, while the message refs below
    // carry the folders only.
    assert.deepEqual(note!.labels, ['inbox', { custom: 'Work' }, ...marks]);
    const [refs] = reader.threadRefs(ME, [note!.thread_id]);
    assert.partialDeepStrictEqual(refs!.messages, [{ isAtGoogle: true, labels: ['inbox', { custom: 'Work' }] }]);
  }));
