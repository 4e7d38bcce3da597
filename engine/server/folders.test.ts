import assert from 'node:assert/strict';
import type { ListResponse } from 'imapflow';
import { test } from 'vitest';
import { describeFolders, inFetchOrder } from './folders.ts';

function listed(
  path: string,
  specialUse?: string,
  more: { flags?: string[]; subscribed?: boolean } = {},
): ListResponse {
  const parent = path.split('/').slice(0, -1);
  return {
    path,
    pathAsListed: path,
    name: path.split('/').at(-1)!,
    delimiter: '/',
    parent,
    parentPath: parent.join('/'),
    flags: new Set(more.flags),
    specialUse,
    specialUseSource: specialUse ? 'extension' : undefined,
    listed: true,
    subscribed: more.subscribed ?? true,
  };
}

/** Each folder as "path > parent: key, order", with "closed" for one that cannot be opened. */
const outline = (list: ListResponse[], hidden?: string[]) =>
  describeFolders(list, hidden).map(
    ({ path, parentPath, key, sortOrder, selectable }) =>
      `${path} > ${parentPath ?? ''}: ${key}, ${sortOrder}${selectable ? '' : ' closed'}`,
  );

test('folders get their role from the server, and all others keep their own name', () => {
  const list = [
    listed('INBOX', '\\Inbox'),
    listed('INBOX/Gesendet', '\\Sent'),
    listed('INBOX/Kunden'),
    listed('INBOX/Kunden/Nord', undefined, { subscribed: false }),
    listed('Shared', undefined, { flags: ['\\Noselect'] }),
    listed('Shared/Team'),
    // No role of its own, but its name is that of one.
    listed('archive'),
    // Searches, and a mailbox that holds every message again.
    listed('Starred', '\\Flagged'),
    listed('Important', undefined, { flags: ['\\Important'] }),
    listed('Everything', '\\All'),
    // The store keeps mail of its own under such names.
    listed('local:imported'),
    listed('Spam', '\\Junk'),
  ];
  assert.deepEqual(outline(list), [
    'INBOX > : inbox, 0',
    'INBOX/Gesendet > : sent, 2',
    'INBOX/Kunden > : INBOX/Kunden, 101',
    'INBOX/Kunden/Nord > INBOX/Kunden: INBOX/Kunden/Nord, 100102',
    'Shared > : Shared, 103 closed',
    'Shared/Team > Shared: Shared/Team, 104',
    'archive > : folder:archive, 100',
    'Spam > : spam, 4',
  ]);
  const order = inFetchOrder(describeFolders(list)).map(({ path }) => path);
  assert.deepEqual([order[0], order.at(-1), order.includes('Shared')], ['INBOX', 'Spam', false]);
});

test('folders of the user show although only those of the server are subscribed', () => {
  const list = [
    listed('INBOX', '\\Inbox'),
    listed('Sent', '\\Sent'),
    listed('Trips', undefined, { subscribed: false }),
  ];
  assert.equal(outline(list)[2], 'Trips > : Trips, 100');
  // Where the provider tells what is hidden, subscriptions say nothing.
  list.push(listed('Work'), listed('Work/Old'));
  const shown = ['Trips > : Trips, 100', 'Work > : Work, 101', 'Work/Old > Work: Work/Old, 100102'];
  assert.deepEqual(outline(list, ['Old', 'Work/Old']).slice(2), shown);
});

test('where archiving only takes a label away, the mailbox of all mail is the archive', () => {
  for (const provider of ['[Gmail]', '[Google Mail]']) {
    const list = [listed('INBOX', '\\Inbox'), listed(provider, undefined, { flags: ['\\Noselect'] })];
    list.push(listed(`${provider}/Alles`, '\\All'));
    assert.equal(outline(list)[2], `${provider}/Alles > ${provider}: archive, 3`);
    // Such folders also come along with mail that was taken to another server.
    list.push(listed('Sent', '\\Sent'));
    assert.equal(outline(list)[2], 'Sent > : sent, 2');
  }
});
