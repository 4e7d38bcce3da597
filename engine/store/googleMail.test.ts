/*
 * Feeds letters with Google's facts into a mail store on a temporary file and checks under which
 * folders and marks each conversation is listed. Every test opens its own mailbox, puts copies
 * into folders by uid, and reads the result back as lines such as 'bill: inbox,Work'. Each such
 * reading also recounts the store, so a wrong total fails the test even where the labels look
 * right. The later tests lay waiting tasks over the stored copies and expect the listing to follow
 * them without any answer from a server.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, test } from 'vitest';
import { folderKey, type GoogleTab } from '../../src/engine/mail.ts';
import { addLabel, archive, move, type MessageTask } from '../../src/engine/tasks.ts';
import { parseAll } from '../mime/parsers.ts';
import { disagreements } from './disagreements.ts';
import { createMailStore } from './mailStore.ts';
import { openStore } from './storeFile.ts';
import type { GoogleFacts } from './types.ts';

const ME = 'acc:me@gmail.com';
/**
 * The paths on the server and the keys under which the listing shows them. All Mail counts as
 * 'archive', and what has no role keeps its own name.
 */
const FOLDERS = {
  INBOX: 'inbox',
  '[Gmail]/All Mail': 'archive',
  '[Gmail]/Trash': 'trash',
  Work: 'Work',
  Bills: 'Bills',
};
type Path = keyof typeof FOLDERS;
const UNREAD = { isRead: false, isStarred: false, isDraft: false };
const at = (path: Path) => ({ accountId: ME, path });

/**
 * Undoes the mailbox that is open at the moment. openMailbox replaces it, so a test that opens
 * several has to call it before opening the next.
 */
let clean = () => {};
afterEach(() => clean());

/**
 * `hidden` is the path of a folder that the server does not show; the empty default matches none,
 * so all are saved.
 */
function openMailbox(hidden = '') {
  const folder = mkdtempSync(join(tmpdir(), 'google-mail-'));
  const { db } = openStore(join(folder, 'mail.db'), 'ab'.repeat(32));
  const store = createMailStore({ db, parse: parseAll, now: () => Date.UTC(2030, 0, 7, 12) });
  clean = () => (store.close(), rmSync(folder, { recursive: true }));
  const system = { parentPath: null, selectable: true, sortOrder: 0 };
  store.saveFolders(
    ME,
    Object.entries(FOLDERS)
      .filter(([path]) => path !== hidden)
      .map(([path, key]) => ({ ...system, path, key, displayName: path })),
  );
  // The name goes into the Message-ID and the subject, and is the Google id unless given. Two puts
  // with one id are thus copies of one letter, while a name of its own allows two Google ids to
  // share a Message-ID.
  const put = (path: Path, uid: number, google: GoogleFacts, part: 'whole' | 'header' = 'whole', name = google.id) => {
    const source = Buffer.from(`From: a@b.example\r\nMessage-ID: <${name}@b.example>\r\nSubject: ${name}\r\n\r\nHi`);
    const message = { uid, flags: UNREAD, part, receivedMs: 0, source };
    // The '1' is the folder's numbering, to which the uids belong; linkCopies is given the same
    // one below, and once another.
    return store.ingest(at(path), '1', [{ ...message, google }]);
  };
  /** Under what each conversation stands, and the sound state of all. */
  const listed = () => {
    assert.deepEqual(disagreements(db), []);
    return store
      .threadHeaders(ME, null, 10, 0)
      .map(({ subject, labels }) => `${subject}: ${labels.map(folderKey).join()}`)
      .sort();
  };
  // Meant for a mailbox with a single message, as get() takes whichever row comes first.
  const only = () => db.prepare('SELECT message_id FROM message').pluck().get() as string;
  return { store, put, listed, only };
}

test('Important and the tabs are marks: listed and counted, but no place, and gone in the bin', async () => {
  const { store, put, listed } = openMailbox();
  await put('INBOX', 1, { id: 'sale', isImportant: true, tab: 'CATEGORY_PROMOTIONS' });
  await put('INBOX', 2, { id: 'news' });
  assert.deepEqual(listed(), ['news: inbox', 'sale: inbox,CATEGORY_PROMOTIONS,IMPORTANT']);
  assert.deepEqual(
    store.threadHeaders(ME, 'IMPORTANT', 10, 0).map(({ subject }) => subject),
    ['sale'],
  );

  const tabs = new Map<number, GoogleTab>([[2, 'CATEGORY_SOCIAL']]);
  // The empty loop is there to run setTabs to its end. The map names uid 2 only, so 'news' gains a
  // tab and 'sale', at uid 1, loses the one it had.
  for (const _ of store.setTabs(at('INBOX'), tabs));
  assert.deepEqual(listed(), ['news: inbox,CATEGORY_SOCIAL', 'sale: inbox,IMPORTANT']);
  assert.deepEqual([...store.setTabs(at('INBOX'), tabs)], [], 'nothing is written twice');
  store.setGoogleFacts(at('INBOX'), [[1, { isImportant: false }]]);

  // The server's Inbox has not been looked at again.
  await put('[Gmail]/Trash', 1, { id: 'news', isImportant: true });
  // The copy of 'news' at uid 2 is still stored in the Inbox, yet the newer one in the bin
  // decides, and the marks are not shown there.
  assert.deepEqual(listed(), ['news: trash', 'sale: inbox']);
  await put('INBOX', 3, { id: 'news' });
  // Back in the Inbox, the conversation bears its marks again: the tab set at uid 2 and the
  // importance that came with the copy in the bin.
  assert.deepEqual(listed(), ['news: inbox,CATEGORY_SOCIAL,IMPORTANT', 'sale: inbox']);
  // A letter that was sent stays where it is when its draft goes to the bin.
  await put('[Gmail]/Trash', 2, { id: 'draft' }, 'whole', 'news');
  // This one has another Google id and only shares the Message-ID, so it does not take the letter
  // out of the Inbox.
  assert.deepEqual(listed(), ['news: inbox,trash,CATEGORY_SOCIAL,IMPORTANT', 'sale: inbox']);
});

test('letters that come whole after an important one show their text', async () => {
  const { store, put } = openMailbox();
  await put('INBOX', 1, { id: 'sale', isImportant: true });
  await put('INBOX', 2, { id: 'news' }, 'header');
  // The same uid again, now whole: the text has to be added to a message that is already stored by
  // its header.
  await put('INBOX', 2, { id: 'news' });
  const snippets = store.threadHeaders(ME, null, 10, 0).map(({ snippet }) => snippet);
  assert.deepEqual(snippets, ['Hi', 'Hi']);
});

test('a copy of what is here needs no fetching, in whatever folder it is met', async () => {
  const { store, put, listed } = openMailbox();
  await put('INBOX', 1, { id: 'bill' });
  // 'bill' gets uid 5 and 'other' uid 6. Only 'other' is unknown to the store, so only 6 has to be
  // fetched.
  const copies = ['bill', 'other'].map((id, index) => ({ uid: index + 5, flags: UNREAD, google: { id } }));
  await put('Work', 1, { id: 'plan' });
  assert.deepEqual(store.linkCopies(at('Work'), '1', copies).missing, [6]);
  assert.deepEqual(listed(), ['bill: inbox,Work', 'plan: Work']);
  assert.deepEqual(store.linkCopies(at('Bills'), '1', copies).missing, [6]);
  // A folder that is numbered anew is read anew.
  assert.deepEqual(store.linkCopies(at('Work'), '2', copies).missing, [5, 6]);
});

test('what waits for the server shows as Google will have it', async () => {
  // Each case starts with one letter in both the Inbox and Work. Archiving takes away the Inbox
  // alone, so Work stays; the bin takes away everything, whichever folder the move names.
  const cases: [tasks: (id: string) => MessageTask[], shown: string][] = [
    [(id) => [archive(id)], 'bill: Work,archive'],
    [(id) => [move(id, 'trash', { custom: 'Work' })], 'bill: trash'],
    [(id) => [addLabel(id, { custom: 'Bills' }), archive(id)], 'bill: Bills,Work,archive'],
    [(id) => [move(id, 'trash'), move(id, 'inbox', 'trash')], 'bill: inbox'],
    [(id) => [archive(id), archive(id)], 'bill: Work,archive'],
    [(id) => [archive(id), move(id, 'inbox', 'archive')], 'bill: inbox,Work'],
    [(id) => [move(id, { custom: 'Bills' }, 'inbox')], 'bill: Bills,Work'],
    // The named folder has been left meanwhile.
    [(id) => [move(id, { custom: 'Bills' }, 'trash')], 'bill: inbox,Bills,Work'],
  ];
  for (const [tasks, shown] of cases) {
    const { store, put, listed, only } = openMailbox();
    await put('INBOX', 1, { id: 'bill' });
    await put('Work', 1, { id: 'bill' });
    const id = only();
    store.followWishes(() => tasks(id));
    store.showWishes(ME, [id]);
    assert.deepEqual(listed(), [shown]);
    // With no tasks left, the listing must return to what the copies say, so showing a wish may
    // not change them.
    store.followWishes(() => []);
    store.showWishes(ME, [id]);
    assert.deepEqual(listed(), ['bill: inbox,Work']);
    clean();
    // The folder is already removed, and removing it again in afterEach would throw.
    clean = () => {};
  }
});

test('what is archived leaves the Inbox at once, also where Google hides All Mail and the label for it is still to be made', async () => {
  const { store, put, listed, only } = openMailbox('[Gmail]/All Mail');
  await put('INBOX', 1, { id: 'bill' });
  const id = only();
  const tasks: MessageTask[] = [archive(id)];
  // Hands out the array itself, so the task pushed below is seen at the next showWishes without
  // another followWishes.
  store.followWishes(() => tasks);
  store.showWishes(ME, [id]);
  assert.deepEqual(listed(), ['bill: Archive']);
  tasks.push(move(id, 'inbox', 'archive'));
  store.showWishes(ME, [id]);
  assert.deepEqual(listed(), ['bill: inbox']);
});
