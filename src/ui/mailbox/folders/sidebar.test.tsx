// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, configure, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import { buildFolderTree, type FolderTreeItem } from '../../../data/live/folderNavigation.ts';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import type { TaskOutcome } from '../../mailTasks.ts';
import { toasts } from '../../toast/toasts.ts';
import { AccountSwitcher } from './AccountSwitcher.tsx';
import type { AccountFolderSource, FolderTrees } from './folderModel.ts';
import { FolderPicker } from './FolderPicker.tsx';
import { statusOfMailboxes } from './mailboxStatus.ts';
import { MailboxSidebar, type MailboxSidebarProps } from './MailboxSidebar.tsx';

// A busy computer draws late.
configure({ asyncUtilTimeout: 10_000 });

// Nothing scrolls in a page without a window.
Element.prototype.scrollIntoView = () => {};

// Storage has to be emptied because the sidebar remembers there which rows stand open. Within one
// test it is kept, which the first test uses to draw the sidebar a second time.
afterEach(() => {
  cleanup();
  localStorage.clear();
});

const ROLES: Record<string, string> = { INBOX: 'inbox', Sent: 'sent', Drafts: 'drafts' };

/**
 * A slash in a key makes a folder inside another: “Clients/AU” is shown as AU under Clients. The
 * counts are given for the inbox alone, 9 in all and 3 unread, and the numbers in the tests below
 * come from these.
 */
const treeOf = (keys: readonly string[]): FolderTreeItem[] =>
  buildFolderTree(
    keys.map((key) => ({
      scope_key: key,
      role: ROLES[key] ?? key,
      display_name: key.split('/').at(-1)!,
      parent: key.includes('/') ? key.slice(0, key.lastIndexOf('/')) : null,
      selectable: 1,
      sort_order: 0,
    })),
    [{ folder: 'inbox', total: 9, unread: 3 }],
  );

const accountOf = (accountId: string, displayName = accountId.toUpperCase()): AccountSummary => ({
  accountId,
  displayName,
  importedDisplayName: displayName,
  email: `${accountId}@mail.example`,
  kind: 'Primary',
  source: 'local',
  sendAsIdentities: [],
  identitiesEnumerated: false,
});

/**
 * Null in place of the keys stands for a mailbox whose folders could not be read.
 */
const sourcesOf = (mailboxes: Record<string, string[] | null>) =>
  Object.entries(mailboxes).map(([accountId, keys]): AccountFolderSource => ({
    accountId,
    label: accountId.toUpperCase(),
    color: '#000000',
    items: treeOf(keys ?? []),
    failed: !keys,
  }));

/**
 * Draws the sidebar and writes what it asks for into one list, so that a test can check the order
 * across different callbacks. `change` hands over new folders only; accounts, statuses and
 * callbacks stay as they were at first.
 */
function showSidebar(mailboxes: Record<string, string[] | null>, more: Partial<MailboxSidebarProps> = {}) {
  const calls: unknown[] = [];
  const ids = Object.keys(mailboxes);
  const sources = sourcesOf(mailboxes);
  const trees: FolderTrees = {
    byAccount: {},
    status: 'loaded',
    statusByAccount: Object.fromEntries(ids.map((id) => [id, mailboxes[id] ? 'loaded' : 'error'])),
    countsFailedAccountIds: [],
    refresh: (accountId) => calls.push(`refresh ${accountId}`),
  };
  const props: MailboxSidebarProps = {
    accounts: ids.map((id) => accountOf(id)),
    accountFilter: null,
    selection: null,
    sources,
    trees,
    isReadOnly: () => false,
    onSelect: (selection) => calls.push(selection && [selection.accountId, selection.item.sourceKey]),
    onSelectMailbox: (accountId) => calls.push(accountId),
    onSelectView: ({ key }) => calls.push(key),
    onSelectSavedSearch: (query) => calls.push(query),
    onDropThread: (threadId, { key }) => calls.push(`${threadId} on ${key}`),
    runTask: async () => ({ ok: true }),
    ...more,
  };
  const { rerender } = render(<MailboxSidebar {...props} />);
  const change = (next: typeof mailboxes) => rerender(<MailboxSidebar {...props} sources={sourcesOf(next)} />);
  return { calls, change };
}

const row = (name: string | RegExp) => screen.getByRole('button', { name });
/**
 * Goes to whatever has the focus at that moment, so each press depends on where the one before has
 * led.
 */
const press = (key: string) => fireEvent.keyDown(document.activeElement!, { key });

test('rows open one mailbox or all of them, and say what is new', () => {
  const { calls } = showSidebar({ a: ['INBOX', 'Sent', 'Clients'], b: ['INBOX', 'Sent'] });
  // Two inboxes with 3 unread each make 6.
  assert.equal(row('Inbox 6 unread').getAttribute('aria-current'), 'true');
  assert.equal(row('B 3 unread').getAttribute('aria-expanded'), 'false');
  fireEvent.click(row('B 3 unread'));
  // Both mailboxes have a Sent folder, so the search for the button is kept to the part of the
  // list that belongs to B.
  const ofB = within(row('B').closest('li')!);
  for (const button of [row('Inbox 6 unread'), row('Clients'), ofB.getByRole('button', { name: 'Sent' })]) {
    fireEvent.click(button);
  }
  fireEvent.click(row('More'));
  fireEvent.click(row('Starred'));
  // The null comes from the Inbox of all mailboxes. Opening B and More only unfolds rows, so
  // neither is in the list.
  assert.deepEqual(calls, [null, ['a', 'Clients'], ['b', 'Sent'], 'view::starred']);

  // What was opened stands open the next time.
  cleanup();
  showSidebar({ a: ['INBOX'], b: ['INBOX'] });
  assert.deepEqual(
    [row('B').getAttribute('aria-expanded'), row('More').getAttribute('aria-expanded')],
    ['true', 'true'],
  );
});

test('a mailbox that could not be read says so, beside those that could', () => {
  const { calls } = showSidebar({ a: null, b: ['INBOX', 'House'] });
  assert.ok(row('Inbox count unavailable'));
  assert.ok(row('House'));
  // Shuts the section. House goes with it, but the note about the mailbox that failed has to stay
  // in sight.
  fireEvent.click(row('Folders 1'));
  assert.equal(screen.queryByRole('button', { name: 'House' }), null);
  assert.match(screen.getByRole('note').textContent, /^Folders couldn’t be read/);
  fireEvent.click(row('Reload folders'));
  assert.deepEqual(calls, ['refresh a']);
});

test('a mailbox that is read in the cloud has its Inbox alone, which its name opens', () => {
  const { calls } = showSidebar({ 'platform:7': null, b: ['INBOX'] });
  const ofCloud = row('PLATFORM:7 count unavailable');
  // Null means that the attribute is missing: the row has nothing to unfold, which is different
  // from being shut.
  assert.equal(ofCloud.getAttribute('aria-expanded'), null);
  fireEvent.click(ofCloud);
  assert.deepEqual(calls, ['platform:7']);
});

test('arrow keys go through all rows, and through what they open', () => {
  showSidebar({ a: ['INBOX', 'Clients', 'Clients/AU'] });
  const names = () => document.activeElement!.textContent.trim();
  act(() => row('Inbox 3 unread').focus());
  press('End');
  assert.equal(names(), 'AU');
  // AU has nothing to shut, so the first press goes to its parent and the second shuts that one.
  // On the way back the first press opens Clients, and only the second steps into it.
  press('ArrowLeft');
  assert.equal(names(), 'Clients');
  press('ArrowLeft');
  assert.ok(!screen.queryByRole('button', { name: 'AU' }));
  press('ArrowRight');
  press('ArrowRight');
  assert.equal(names(), 'AU');
  // However the focus has moved, Tab must find a single stop in the list.
  assert.equal(document.querySelectorAll('.folder[tabindex="0"]').length, 1);
});

test('the keyboard stays at its place in the list when a folder there is gone, also under the question about it', async () => {
  const { change } = showSidebar({ a: ['INBOX', 'Boats', 'Clients', 'House', 'Oars'] });
  const focused = () => document.activeElement!.textContent.trim();
  act(() => row('Clients').focus());
  // House moves up to the place that Clients had, and the focus goes there and not to the top of
  // the list.
  change({ a: ['INBOX', 'Boats', 'House', 'Oars'] });
  assert.equal(focused(), 'House');
  fireEvent.contextMenu(row('House'));
  fireEvent.click(await screen.findByRole('menuitem', { name: 'Delete…' }));
  const keep = await screen.findByRole('button', { name: 'Cancel' });
  // The folder goes while the question covers the list. The focus has to stay in the question
  // until it is closed, and only then land on Oars, which has taken the place of House.
  change({ a: ['INBOX', 'Boats', 'Oars'] });
  fireEvent.click(keep);
  assert.equal(focused(), 'Oars');

  // Once the focus has been outside the list, its old place there is forgotten. Removing the field
  // leaves the focus on the page body, and the loss of Oars must not pull it back into the
  // sidebar.
  const elsewhere = document.body.appendChild(document.createElement('input'));
  elsewhere.focus();
  elsewhere.remove();
  change({ a: ['INBOX', 'Boats'] });
  assert.equal(document.activeElement, document.body);
});

test('a name that was refused stays to be changed', async () => {
  const tasks: unknown[] = [];
  // Handed out in turn, one for each task that is run. There are just two because the blank name
  // and the one of 300 characters are refused before any task starts.
  const outcomes: TaskOutcome[] = [
    { ok: false, error: 'refused: a folder with this name exists already' },
    { ok: true },
  ];
  showSidebar(
    { a: ['INBOX', 'Clients'] },
    {
      async runTask(accountId, task) {
        tasks.push([accountId, task]);
        return outcomes.shift()!;
      },
    },
  );
  // A context menu event made by a test does not move the focus as a real click would, so the row
  // is focused first.
  act(() => row('Clients').focus());
  fireEvent.contextMenu(row('Clients'));
  fireEvent.click(await screen.findByRole('menuitem', { name: 'Rename…' }));
  const field = await screen.findByLabelText<HTMLInputElement>('Name');
  // Waits for the reason and then checks that the field still holds what was typed, so that the
  // user can correct it.
  const save = async (name: string, reason: RegExp) => {
    fireEvent.change(field, { target: { value: name } });
    fireEvent.submit(field.form!);
    await waitFor(() => assert.match(screen.getByRole('alert').textContent, reason));
    assert.equal(field.value, name);
  };
  await save(' ', /Give the folder a name/);
  await save('x'.repeat(300), /too long/);
  await save('Taken', /exists already/);
  fireEvent.change(field, { target: { value: ' Customers ' } });
  fireEvent.submit(field.form!);
  await waitFor(() => assert.ok(!screen.queryByRole('dialog')));
  // The name reaches the task without the blanks around it.
  assert.deepEqual(tasks, [
    ['a', { op: 'rename_folder', key: 'Clients', new_name: 'Taken' }],
    ['a', { op: 'rename_folder', key: 'Clients', new_name: 'Customers' }],
  ]);
});

test('what takes long goes on when its question is closed, closes no other one, and still says that it failed', async () => {
  const outcomes = [Promise.withResolvers<TaskOutcome>(), Promise.withResolvers<TaskOutcome>()];
  // A copy, because `shift` takes the promises out as tasks begin, while the test still has to
  // settle them by their place in `outcomes`.
  const waiting = [...outcomes];
  showSidebar({ a: ['INBOX', 'Clients', 'Trips'] }, { runTask: () => waiting.shift()!.promise });
  const open = async (name: string, entry: string) => {
    act(() => row(name).focus());
    fireEvent.contextMenu(row(name));
    fireEvent.click(await screen.findByRole('menuitem', { name: entry }));
  };
  // Both questions are closed while their deletions are still running. The one to rename Clients
  // is then open when the deletions end.
  for (const name of ['Clients', 'Trips']) {
    await open(name, 'Delete…');
    fireEvent.click(await screen.findByRole('button', { name: 'Delete folder' }));
    fireEvent.click(await screen.findByRole('button', { name: 'Close' }));
  }
  await open('Clients', 'Rename…');
  await screen.findByLabelText('Name');
  await act(async () => {
    outcomes[0]!.resolve({ ok: true });
    outcomes[1]!.resolve({ ok: false, error: 'refused: new mail has arrived in this folder' });
  });
  // The finished deletion of Clients must not close this question, though it is about the same
  // folder.
  assert.ok(screen.getByRole('dialog', { name: 'Rename folder' }));
  const said = toasts.snapshot().map(({ message }) => message);
  // Only the failure is told; the deletion that went well adds no message.
  assert.deepEqual(said, ['“Trips” was not deleted. New mail has just arrived in this folder, so it was kept.']);
  // The messages are shared by the whole module and `afterEach` does not clear them, so they would
  // reach the next test.
  toasts.clear();
});

test('folders take conversations, unless their mailbox can only be read', () => {
  const { calls } = showSidebar({ a: ['INBOX', 'Mine'], b: ['INBOX', 'Theirs'] }, { isReadOnly: (id) => id === 'b' });
  const drop = (name: string, type: string) => {
    // A plain object with the few parts of a drag that the rows use. The type decides whether it
    // is a conversation at all.
    const dataTransfer = { types: [type], getData: () => 't1', dropEffect: '' };
    // Some drags end with their first event on the row, and each event has to take them.
    const taken = [fireEvent.dragEnter, fireEvent.dragOver].map((drag) => !drag(row(name), { dataTransfer }));
    fireEvent.drop(row(name), { dataTransfer });
    return taken.join();
  };
  const thread = 'application/x-tavren-thread';
  // `fireEvent` returns false when the event was cancelled, and cancelling is how a row accepts a
  // drag. So “true,true” means that both events were taken. A dragged file is ignored even by a
  // folder that takes conversations.
  assert.deepEqual(
    [drop('Mine', thread), drop('Theirs', thread), drop('Mine', 'Files')],
    ['true,true', 'false,false', 'false,false'],
  );
  assert.deepEqual(calls, ['t1 on a::Mine']);
});

test('a mailbox is found by its address, and gets the name that its user likes', async () => {
  const calls: unknown[] = [];
  // The first attempt to rename fails and the second succeeds.
  const renames = [Promise.reject(new Error('The disk is full.')), Promise.resolve()];
  render(
    <AccountSwitcher
      accounts={[accountOf('a', 'Mail'), { ...accountOf('b', 'Mail'), importedDisplayName: 'Imported' }]}
      activeFilter={null}
      onSelect={(accountId) => calls.push(accountId)}
      onRename={(accountId, label) => (calls.push([accountId, label]), renames.shift()!)}
      statusByAccount={{ a: 'error', b: 'empty' }}
    />,
  );
  const trigger = row('Filter by account, currently All accounts, 2 mailboxes');
  fireEvent.click(trigger);
  const search = screen.getByLabelText('Search accounts');
  const shown = () => screen.queryAllByRole('option').map(({ textContent }) => textContent);
  assert.deepEqual(shown(), [
    'All accounts 2 mailboxes · unified inbox',
    'Mail a@mail.example Couldn’t load',
    'Mail b@mail.example No messages',
  ]);
  fireEvent.change(search, { target: { value: 'b@' } });
  assert.equal(shown().length, 1);

  fireEvent.click(row('Rename Mail'));
  const field = screen.getByLabelText<HTMLInputElement>('Account label');
  assert.ok(screen.getByText('Imported as “Imported” — clear to reset'));
  // Blanks are passed on as typed, because clearing the label is the way back to the imported
  // name.
  fireEvent.change(field, { target: { value: '   ' } });
  fireEvent.keyDown(field, { key: 'Enter' });
  // After the failure the field stays open, so Save can send the same label again.
  assert.equal((await screen.findByRole('alert')).textContent, 'The disk is full.');
  fireEvent.click(row('Save'));
  await waitFor(() => assert.ok(!screen.queryByLabelText('Account label')));

  fireEvent.change(search, { target: { value: 'zzz' } });
  assert.ok(screen.getByText('No accounts match'));
  fireEvent.change(search, { target: { value: '' } });
  // Two steps lead from “All accounts” past the first mailbox to b, and Enter then chooses it.
  press('ArrowDown');
  press('ArrowDown');
  press('Enter');
  assert.deepEqual(calls, [['b', '   '], ['b', '   '], 'b']);
  // Choosing a mailbox closes the list, and the keyboard has to return to the button that opened
  // it.
  assert.ok(document.activeElement === trigger);
});

test('mail moves to the folder that was typed, and never to junk by mistake', () => {
  const picked: unknown[] = [];
  const folders = treeOf(['INBOX', 'Clients', 'Clients/AU', 'Auctions', 'Bucher', 'Bücher']);
  const show = (more: object) =>
    render(<FolderPicker folders={folders} onPick={(role) => picked.push(role)} onClose={() => {}} {...more} />);
  const view = show({});
  const type = (text: string) => {
    fireEvent.change(screen.getByLabelText('Folder name'), { target: { value: text } });
    press('Enter');
  };
  type('cau');
  type('au');
  type('auc');
  type('bücher');
  type('nowhere');
  type('junk');
  // Six texts give five picks, since “nowhere” finds nothing and Enter then does nothing. “cau”
  // matches across the path Clients/AU. “au” prefers the folder with exactly that name to
  // Auctions, which only begins with it. “bücher” takes the folder with the same accent, not
  // Bucher. Taking the picks out with `splice` leaves the list empty for the second half.
  assert.deepEqual(picked.splice(0), [
    { custom: 'Clients/AU' },
    { custom: 'Clients/AU' },
    { custom: 'Auctions' },
    { custom: 'Bücher' },
    'spam',
  ]);
  view.unmount();

  show({ folders: [], onJunk: () => picked.push('told') });
  assert.ok(screen.getByText('No folders'));
  // With no folders there is nothing to choose, so this adds no pick.
  press('Enter');
  fireEvent.click(screen.getByRole('menuitem', { name: 'Not junk' }));
  fireEvent.click(screen.getByRole('menuitem', { name: 'Junk' }));
  // “Not junk” picks the inbox. Where `onJunk` is given, “Junk” calls that and does not go through
  // `onPick`.
  assert.deepEqual(picked, ['inbox', 'told']);
});

test('a mailbox is not called empty because the open list is', () => {
  const byAccount = { full: treeOf(['INBOX', 'Sent']), empty: treeOf(['Sent']), unread: [], inCloud: [] };
  const statusByAccount = { full: 'loaded', empty: 'loaded', unread: 'loaded', inCloud: 'error' } as const;
  const ofList = { full: 'empty', empty: 'empty', unread: 'error', inCloud: 'empty' } as const;
  // The inbox of `full` holds 9 messages, so its empty list becomes “loaded”. `empty` has only a
  // Sent folder without mail and stays empty. The error of `unread` passes through, as no status
  // but “empty” is changed. The folders of `inCloud` could not be read, so nothing shows that it
  // is empty.
  assert.deepEqual(statusOfMailboxes(ofList, { byAccount, statusByAccount }), {
    full: 'loaded',
    empty: 'empty',
    unread: 'error',
    inCloud: 'loaded',
  });
});
