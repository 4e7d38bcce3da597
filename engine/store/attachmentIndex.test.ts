/*
 * Checks the paged list of attached files against a database in memory that is filled anew before
 * each test. Every file name starts with a letter of its own among the first messages, so `list`
 * can walk the pages by their cursors and write the result as one short string, with a space
 * between pages. The tests compare such strings while mail is added, deleted or moved between two
 * pages, and after the list has been built again from stored messages.
 */
import assert from 'node:assert/strict';
// oxlint-disable-next-line import/default -- its types hide the default export
import Database from 'better-sqlite3-multiple-ciphers';
import { beforeEach, test } from 'vitest';
import { createStoreWriter } from '../../tools/storeWriter.ts';
import { attachmentPage, listEarlierFiles, type AttachmentFilter, type AttachmentPage } from './attachmentIndex.ts';
import { disagreements } from './disagreements.ts';
import { createSql } from './statements.ts';

const HOME = 'acc:me@home.example';
const WORK = 'acc:me@work.example';

let db: Database.Database;
let add: (name: string, hour: number, accountId: string, folders: string[], files: string[]) => void;
beforeEach(() => {
  db = new Database(':memory:');
  const writer = createStoreWriter(db);
  // Later hours are listed first. Attachment ids count from 2, so the first file of a message has
  // the id '2'.
  add = (name, hour, accountId, folders, files) =>
    writer.addThread({
      threadId: `t-${name}`,
      accountId,
      folders,
      subject: name,
      messages: [
        {
          messageId: name,
          dateMs: hour * 3_600_000,
          from: { display_name: 'Ann', email: 'ann@far.example' },
          attachments: files.map((filename, index) => ({
            attachment_id: String(index + 2),
            filename,
            mime_type: 'application/pdf',
            size_bytes: 7,
            content_id: null,
          })),
        },
      ],
    });
  add('letter', 9, HOME, ['inbox'], []);
  add('plans', 8, HOME, ['inbox', 'Papers'], ['a.pdf', 'b.pdf', 'c.pdf']);
  add('bill', 7, WORK, ['inbox'], ['d.pdf']);
  add('thrown away', 6, HOME, ['trash'], ['e.pdf']);
  // Lies in Papers too, so f counts among all mail, unlike e, which is in Trash alone.
  add('old papers', 5, HOME, ['Papers', 'trash'], ['f.pdf']);
  add('draft', 4, HOME, ['drafts'], ['g.pdf']);
  writer.finish();
});

function list(filter: Partial<AttachmentFilter> = {}, limit = 50, between = () => {}): string {
  const pages: string[] = [];
  let cursor: string | null = null;
  do {
    const page: AttachmentPage = attachmentPage(
      createSql(db),
      { accountId: null, folder: null, ...filter },
      limit,
      cursor,
    )!;
    pages.push(page.items.map(({ filename }) => filename[0]).join(''));
    cursor = page.nextCursor;
    between();
  } while (cursor !== null);
  return pages.join(' ');
}

test('lists the files of all mail, of one mailbox or folder; what lies in Trash alone shows only there', () => {
  const lists = [{}, { accountId: HOME }, { folder: 'inbox' }, { folder: 'Papers' }, { folder: 'trash' }].map((one) =>
    list(one),
  );
  assert.deepEqual(lists, ['abcdfg', 'abcfg', 'abcd', 'abcf', 'ef']);
  const { items } = attachmentPage(createSql(db), { accountId: WORK, folder: null }, 1, null)!;
  assert.deepEqual(items, [
    {
      account_id: WORK,
      thread_id: 't-bill',
      message_id: 'bill',
      attachment_id: '2',
      filename: 'd.pdf',
      mime_type: 'application/pdf',
      size_bytes: 7,
      subject: 'bill',
      from_email: 'ann@far.example',
      from_name: 'Ann',
      date_ms: 7 * 3_600_000,
    },
  ]);
  // A cursor that comes from no page gives undefined instead of a page.
  assert.equal(attachmentPage(createSql(db), { accountId: null, folder: null }, 1, 'bm90IG91cnM'), undefined);
});

test('a page goes on where the one before ended, whatever comes and goes in between', () => {
  // The first page ends inside "plans", between b and c. The last page is full, yet no empty one
  // follows: that would leave a space at the end.
  assert.equal(list({}, 2), 'ab cd fg');
  assert.equal(list({}, 3), 'abc dfg');
  let hour = 20;
  // The hour is raised before it is passed on, so new mail is dated 21 and later, ahead of every
  // page already read.
  const arrive = () => add(`new ${++hour}`, hour, HOME, ['inbox'], ['x.pdf']);
  assert.equal(list({}, 2, arrive), 'ab cd fg');
  // The message that stands at the end of a page is deleted, and another one is moved away.
  const go = () =>
    db.exec(`DELETE FROM message WHERE message_id = 'plans'; UPDATE message SET labels_json = '["trash"]'
    WHERE message_id = 'old papers'`);
  db.exec(`DELETE FROM message WHERE message_id LIKE 'new %'`);
  // After "ab" the message under the cursor is gone and c with it; f is now in Trash alone. What
  // remains is d and g.
  assert.equal(list({}, 2, go), 'ab dg');
});

test('mail that an earlier version has stored is listed, also when that is interrupted', () => {
  // These all share one date, so the comparison with `before` also covers the order among equals.
  for (let index = 0; index < 100; index++) add(`many ${index}`, 3, WORK, ['inbox'], ['y.pdf']);
  const before = list();
  db.exec('DELETE FROM message_with_files; INSERT INTO unlisted_files SELECT max(row_id) FROM thread');
  db.exec(`UPDATE thread SET has_attachment = 1`);
  // What the letter does not show was taken for a picture in it.
  db.exec(`UPDATE message SET inline_attach_json = json_set(attach_json, '$[0].content_id', '<x>'), attach_json = '[]'
    WHERE message_id = 'bill'`);
  let steps = 0;
  // Leaving the loop closes the generator; the next call starts a new one and has only the
  // database to go on from.
  for (const _ of listEarlierFiles(db, createSql(db))) if (++steps === 1) break;
  for (const _ of listEarlierFiles(db, createSql(db)));
  assert.equal(list(), before);
  const names = disagreements(db).filter((name) => name.startsWith('files'));
  assert.deepEqual(names, []);
});
