// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import { formatSyncLine } from '../accountStatus/accountStatus.ts';
import { SETTINGS_DEFAULTS } from '../../shared/settings/settingsFields.ts';
import { installTestBridge } from '../testBridge.ts';
import { wireSummaryToUi, type WireAccountSummary } from './accountRecord.ts';
import { AccountsView, type AccountsSectionProps } from './AccountsView.tsx';

afterEach(cleanup);

/**
 * Built by the same conversion as a listed account. more comes last, so it can replace the id and
 * the address as well.
 */
const rowOf = (name: string, more: Partial<WireAccountSummary> = {}) =>
  wireSummaryToUi({ account_id: `acc:${name}`, email: `${name}@outlook.com`, display_name: name, ...more });
const HOME = rowOf('Home');
/**
 * Home and Work both have an outlook.com address, but only Work names its provider. The test about
 * Microsoft's pages rests on that difference.
 */
const WORK = rowOf('Work', { oauth_provider: 'm365' });
const CLOUD = rowOf('Cloud', { account_id: 'platform:7', source: 'platform' });

/**
 * A string has to match the whole accessible name, so 'Remove' doesn't find 'Remove Home'. Two
 * matches throw, as does none.
 */
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name });
/**
 * The async act also waits for promises that the click sets off, such as the answer to a removal.
 */
const click = (name: string) => act(async () => fireEvent.click(button(name)));

/**
 * Props and answers given by a test replace the defaults. The two arrays record what reached the
 * main process, in order, so a test can also show that nothing did.
 */
async function open(
  props: Partial<AccountsSectionProps> = {},
  answers: Record<string, (...args: never[]) => unknown> = {},
) {
  const removed: string[] = [];
  const colors: unknown[] = [];
  installTestBridge({
    [IPC.accountsRemove]: (accountId: string) => (removed.push(accountId), { ok: true }),
    [IPC.scheduledSendsList]: () => ({ ok: true, sends: [] }),
    [IPC.outboxList]: () => [],
    [IPC.settingsGetAll]: () => SETTINGS_DEFAULTS,
    [IPC.settingsSet]: (patch: object) => (colors.push(patch), { ...SETTINGS_DEFAULTS, ...patch }),
    ...answers,
  });
  render(
    <AccountsView
      accounts={[HOME, WORK, CLOUD]}
      accountStatuses={new Map()}
      accountsLoadState={{ kind: 'ready' }}
      refreshAccounts={async () => {}}
      onRename={async () => {}}
      onAddAccount={() => {}}
      onEditAccount={() => {}}
      {...props}
    />,
  );
  // Lets the answers to what the view asks on mounting arrive, so that they don't change it in the
  // middle of a test.
  await act(async () => {});
  return { removed, colors };
}

test('only a mailbox of this device can be removed, after a question', async () => {
  const { removed } = await open();
  assert.equal(screen.getAllByText('Native').length, 2);
  assert.ok(screen.getByText('Tavren Ingestion'));
  assert.equal(screen.queryByRole('button', { name: 'Remove Cloud' }), null);
  await click('Manage Cloud@outlook.com');
  assert.match(
    screen.getByRole('group', { name: 'How to stop syncing Cloud@outlook.com' }).textContent,
    /Show Tavren-linked cloud mailboxes in Settings › Tavren/,
  );
  await click('Got it');

  await click('Remove Home');
  // With the focus on Cancel, an Enter pressed too early backs out instead of removing the
  // mailbox.
  assert.equal(document.activeElement, button('Cancel'));
  await act(async () => fireEvent.keyDown(button('Cancel'), { key: 'Escape' }));
  assert.equal(screen.queryByRole('group', { name: 'Confirm removing Home' }), null);
  assert.deepEqual(removed, []);
});

test('a mailbox in the cloud is offered a switch only where this device could sign in for it', async () => {
  const forwarded = rowOf('Forwarded', { account_id: 'platform:8', source: 'platform', email: 'ann@proton.me' });
  await open({ accounts: [CLOUD, forwarded] });
  const switches = screen.getAllByRole('button', { name: /on-device/ }).map((one) => one.ariaLabel);
  // Both rows come from the cloud, yet Forwarded, with its proton.me address, gets no switch.
  assert.deepEqual(switches, ['Switch Cloud to on-device']);
});

test('a grant that stays at Microsoft is told of, and none is guessed from an address', async () => {
  const { removed } = await open();
  for (const [name, pages] of [
    ['Home', 0],
    ['Work', 2],
  ] as const) {
    // The accounts are fixed props, so Home stays listed after its removal. The second round also
    // needs the first question to be closed, or 'Remove' would match two buttons.
    await click(`Remove ${name}`);
    await click('Remove');
    assert.equal(screen.queryAllByRole('button', { name: /^Open Microsoft/ }).length, pages);
  }
  assert.deepEqual(removed, ['acc:Home', 'acc:Work']);
});

/**
 * A refusal with words, one without, which gets a general sentence, and a call that rejects. They
 * are functions so that the rejected promise comes into being only when the view asks and handles
 * it.
 */
const refusals: [answer: () => unknown, says: string][] = [
  [() => ({ ok: false, error: 'The keychain is locked.' }), 'The keychain is locked.'],
  [() => ({ ok: false }), "Couldn't remove this account from this device."],
  [() => Promise.reject(new Error('engine stopped')), 'engine stopped'],
];

// test.for hands over the pair as one argument, hence the destructuring.
test.for(refusals)('a removal that failed says why and can be tried again: %#', async ([answer, says]) => {
  await open({}, { [IPC.accountsRemove]: answer });
  await click('Remove Home');
  await click('Remove');
  const question = within(screen.getByRole('group', { name: 'Confirm removing Home' }));
  assert.ok(question.getByText(says));
  // The question is still open and its button no longer busy, so it can be pressed again. An
  // attribute that isn't set may read as null or undefined, and ?? makes them one.
  assert.equal(question.getByRole('button', { name: 'Remove' }).ariaBusy ?? null, null);
});

test('whoever comes back to a name types on, an empty one brings the imported one back, and a refused one stays to be mended', async () => {
  const names: string[] = [];
  await open({
    // Refuses every name but the empty one, so one field goes through both a failure and a
    // success.
    async onRename(_, name) {
      names.push(name);
      if (name) throw new Error('disk full');
    },
  });
  await click('Rename Home');
  const field = screen.getByLabelText<HTMLInputElement>('Account label');
  const marked = () => field.value.slice(field.selectionStart!, field.selectionEnd!);
  // On opening, the whole name is selected, so that typing replaces it.
  assert.deepEqual([field.value, marked()], ['Home', 'Home']);
  // Somebody looks something up in another window, and types on.
  field.setSelectionRange(4, 4);
  field.blur();
  field.focus();
  // Selecting the name again on every focus would let the next key wipe out what was typed before
  // the window was left.
  assert.equal(marked(), '');
  await act(async () => fireEvent.submit(field));
  assert.ok(screen.getByText('Couldn’t rename: disk full'));
  // The blank is trimmed: onRename gets '', which is accepted, and the field closes.
  fireEvent.change(field, { target: { value: ' ' } });
  await act(async () => fireEvent.submit(field));
  assert.deepEqual([names, screen.queryByLabelText('Account label')], [['Home', ''], null]);
});

test('a colour is one of the palette or six hex digits', async () => {
  const { colors } = await open();
  await click('Colour for Home');
  // One colour is marked as the current one even though none has been chosen for Home.
  const pressed = screen.getAllByRole('button', { pressed: true });
  assert.equal(pressed.length, 1);
  const custom = screen.getByLabelText('Custom colour for Home');
  fireEvent.change(custom, { target: { value: 'red' } });
  await act(async () => fireEvent.submit(custom));
  assert.ok(screen.getByText(/Six hex digits/));
  fireEvent.change(custom, { target: { value: '#11AAbb' } });
  await act(async () => fireEvent.submit(custom));
  await click('Colour for Home');
  await click('Teal');
  await click('Colour for Home');
  await click('Reset colour for Home');
  // 'red' never got as far as a patch, and the capitals of '#11AAbb' were lowered. Each patch
  // carries the whole map, so a reset leaves the account's key out instead of storing an empty
  // value for it.
  assert.deepEqual(colors, [
    { accountColors: { 'acc:Home': '#11aabb' } },
    { accountColors: { 'acc:Home': '#0d9488' } },
    { accountColors: {} },
  ]);
});

test('a list that could not be read is never called empty', async () => {
  await open({ accounts: [], accountsLoadState: { kind: 'failed', attempts: 3, message: 'no engine' } });
  assert.match(screen.getByRole('alert').textContent, /Couldn’t load your mailboxes.*no engine/);
  assert.equal(screen.queryByText('No mailbox connected yet'), null);
  // Without this the first view's alert would still be there, and getByRole throws when it finds
  // two.
  cleanup();
  const lost = { kind: 'failed', attempts: 1, message: 'no sign-ins', signIns: 'lost' } as const;
  await open({ accounts: [], accountsLoadState: lost });
  assert.match(screen.getByRole('alert').textContent, /no sign-ins.*Connect anew/);
});

test('as long as the list says that something did not answer, it looks again by itself', async () => {
  let looks = 0;
  const refreshAccounts = async () => {
    looks++;
  };
  await open({ refreshAccounts });
  assert.equal(looks, 0);
  cleanup();
  await open({ refreshAccounts, accountsLoadState: { kind: 'ready', platformRead: 'failed' } });
  assert.ok(screen.getByText(/Tavren cloud unreachable/));
  // The look comes with the opening itself, without a click. A list that is ready and reports no
  // failed read, as above, sets off none.
  assert.equal(looks, 1);
});

test('the newest time that anybody knows tells when mail last arrived', () => {
  const now = 1e12;
  const ago = (minutes: number) => now - minutes * 60_000;
  // stored is the time kept with the account, heard the one from its status. Either may be absent.
  const line = (stored: number | undefined, heard: number | null, kind: 'connected' | 'syncing' = 'connected') =>
    formatSyncLine({
      lastSyncedAtMs: stored,
      health: { kind, lastSyncedAt: heard },
      now,
      device: 'this Mac',
    });
  // The later of the two wins, whichever side it is on: 3 minutes beats 10, and 5 beats 30. NaN is
  // passed over instead of spoiling the comparison. With no time at all, the kind decides between
  // a first sync under way and none so far.
  assert.deepEqual(
    [
      line(ago(10), ago(3)),
      line(ago(5), ago(30)),
      line(ago(0), Number.NaN),
      line(undefined, null),
      line(undefined, null, 'syncing'),
    ],
    ['Synced 3 min ago', 'Synced 5 min ago', 'Synced just now', 'Never synced on this Mac', 'First sync in progress…'],
  );
});
