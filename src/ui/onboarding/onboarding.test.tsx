// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import type { SettingsState } from '../../../bridge/settings.ts';
import { disconnectedConnector } from '../../connector/connector.ts';
import { SETTINGS_DEFAULTS } from '../../shared/settings/settingsFields.ts';
import { assistantOfPage } from '../assistant/aiConnector.ts';
import { signatureDrafts } from '../settings/signatures/signatureDrafts.ts';
import { DEFAULT_TARGET } from '../settings/signatures/signatureTargets.ts';
import { installTestBridge } from '../testBridge.ts';
import { DefaultViewStep } from './DefaultViewStep.tsx';
import { ONBOARDING_COMPLETE_SAVE_ERROR, OnboardingWizard, type OnboardingWizardProps } from './OnboardingWizard.tsx';
import { canImportInto } from './ImportStep.tsx';

// Runs the wizard and its steps in jsdom against a bridge whose channels each test answers itself,
// so that a save can fail or be held back. `installTestBridge` comes before rendering, since the
// components read accounts and settings through it. `openWizard` fills in props for somebody
// without a mailbox, and `press` walks on by the names of the buttons. The unmounting after each
// test also takes the wizard's portal out of the page.
afterEach(cleanup);

const openWizard = (props: Partial<OnboardingWizardProps> = {}) =>
  render(
    <OnboardingWizard
      accountCount={0}
      activeAccountId=""
      onRefreshAccounts={async () => {}}
      onAccountAdded={() => {}}
      onComplete={() => {}}
      {...props}
    />,
  );

/**
 * A name given as a string has to match in full, so “Skip” does not hit “Skip setup”. The async
 * `act` lets the promises that a click starts settle, unless a test holds them back.
 */
const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));

test('set-up that can’t be saved as finished stays open, tells no path, and ends with the next try', async () => {
  // Stands for a full disk: while it is true, each write of settings throws.
  let isFull = true;
  const patches: unknown[] = [];
  let completed = 0;
  installTestBridge({
    [IPC.accountsList]: () => ({ accounts: [] }),
    [IPC.settingsGetAll]: () => SETTINGS_DEFAULTS,
    [IPC.settingsSet](patch: object) {
      if (isFull) throw new Error('ENOSPC: /home/ada/.config/tavren');
      patches.push(patch);
      return { ...SETTINGS_DEFAULTS, ...patch };
    },
  });
  openWizard({ onComplete: () => completed++ });
  await press('Get started');
  // The dialog takes its name from the heading, so finding it also proves that the step has
  // changed.
  assert.equal(screen.getByRole('dialog', { name: 'Add your email account' }).tabIndex, -1);
  await press('Skip setup');
  assert.ok(screen.getByText(ONBOARDING_COMPLETE_SAVE_ERROR));
  // The error thrown above holds a path, and none of its words may reach the page.
  assert.doesNotMatch(document.body.textContent, /ENOSPC|\/home/);
  assert.equal(completed, 0);
  isFull = false;
  await press('Retry');
  // A patch is noted only after the throw, so the single entry is the one from “Retry”, and
  // `onComplete` ran once.
  assert.deepEqual([patches, completed], [[{ onboardingCompleted: true }], 1]);
});

test('whoever adds a mailbox at the greeting reads there that it is connected, and is not asked for it again', () => {
  installTestBridge({ [IPC.accountsList]: () => ({ accounts: [] }), [IPC.settingsGetAll]: () => SETTINGS_DEFAULTS });
  // The list from the bridge is empty: the greeting goes by the count in the props alone.
  openWizard({ accountCount: 1 });
  assert.match(screen.getByRole('status').textContent, /^Mailbox connected/);
  assert.equal(screen.queryByRole('button', { name: 'Add a mailbox' }), null);
});

test('a sign-off that was written is saved by going on, which waits for that', async () => {
  // One answer for each expected save, held open so that the test decides when and how it ends.
  const answers = [Promise.withResolvers<boolean>(), Promise.withResolvers<boolean>()];
  const saved: unknown[] = [];
  installTestBridge({
    [IPC.accountsList]: () => ({ accounts: [] }),
    [IPC.settingsGetAll]: () => SETTINGS_DEFAULTS,
    async [IPC.settingsSet]({ signatures }: Pick<SettingsState, 'signatures'>) {
      // `push` gives the new length, so the first save gets index 0 and the second gets index 1.
      const { promise } = answers[saved.push(signatures.default.text) - 1]!;
      if (!(await promise)) throw new Error('ENOSPC');
      return { ...SETTINGS_DEFAULTS, signatures };
    },
  });
  openWizard();
  // Passes the greeting, the mailbox, both sign-ins and the import, where nothing is waiting, and
  // ends at the sign-off.
  for (const name of ['Get started', 'Continue', 'Skip', 'Skip', 'Continue']) await press(name);
  // Writes into the shared draft directly, in place of typing into the editor.
  act(() => signatureDrafts.type(DEFAULT_TARGET, '<p>Ada</p>'));
  const answer = (index: number, isKept: boolean) => act(async () => answers[index]!.resolve(isKept));
  const title = () => screen.getByRole('heading', { level: 1 }).textContent;

  await press('Continue');
  // The first save fails: the step stays and says so, and the draft is kept for another try.
  await answer(0, false);
  assert.match(screen.getByRole('alert').textContent, /was not saved/);
  assert.equal(title(), 'Add your sign-off');
  await press('Continue');
  // The second save is still open here, so an unchanged title shows that going on waits for it.
  assert.equal(title(), 'Add your sign-off');
  await answer(1, true);
  assert.equal(title(), 'Choose your default view');
  // The same text was sent twice, so the failed try lost nothing of it.
  assert.deepEqual(saved, ['Ada', 'Ada']);
});

test('whoever typed a secret and goes on without having used it is told so, once', async () => {
  installTestBridge({ [IPC.accountsList]: () => ({ accounts: [] }), [IPC.settingsGetAll]: () => SETTINGS_DEFAULTS });
  openWizard();
  await press('Get started');
  await press('Continue');
  // In each round the first “Continue” brings the warning and the second goes on. Two rounds
  // therefore lead from the Tavren sign-in over Claude to the import.
  for (const [field, warning] of [
    ['Password', /^You are not signed in yet/],
    ['API key', /^Your Claude is not connected yet/],
  ] as const) {
    fireEvent.change(screen.getByLabelText(field, { selector: '[type=password]' }), { target: { value: 'lantern' } });
    await press('Continue');
    assert.ok(screen.getByText(warning));
    await press('Continue');
  }
  assert.ok(screen.getByRole('dialog', { name: 'Bring your mail' }));
});

test('a window begins with the brief only where something writes one; a choice that was not kept is told', async () => {
  let isFull = true;
  const stored: string[] = [];
  installTestBridge({
    [IPC.accountsList]: () => ({ accounts: [] }),
    [IPC.settingsGetAll]: () => SETTINGS_DEFAULTS,
    [IPC.getActiveView]: () => 'classic',
    [IPC.setActiveView](...given: string[]) {
      if (isFull) throw new Error('disk full');
      stored.push(given.join());
    },
  });
  const choice = (name: string) => screen.getByRole<HTMLInputElement>('radio', { name });
  render(<DefaultViewStep accountId="acc:ada" />);
  // With no assistant to write a brief, “Cockpit” can't be chosen, while “Classic” still can.
  assert.deepEqual([choice('Cockpit').disabled, choice('Classic').disabled], [true, false]);
  assert.ok(screen.getByText('Tavren cloud unreachable'));
  assert.match(screen.getByRole('status').textContent, /^Cockpit needs the Tavren cloud/);

  // The user's own Claude, without the cloud
  act(() => assistantOfPage.set({ ...assistantOfPage.snapshot(), connector: disconnectedConnector() }));
  assert.equal(choice('Cockpit').disabled, false);
  await act(async () => choice('Cockpit').click());
  assert.ok(screen.getByText('Couldn’t save your default view: disk full'));
  // After the failed write the choice is back at what is stored.
  assert.equal(choice('Classic').checked, true);
  isFull = false;
  await act(async () => choice('Cockpit').click());
  // Account and view arrive as two arguments and are joined by a comma. The failed try left no
  // entry.
  assert.deepEqual([stored, choice('Cockpit').checked], [['acc:ada,cockpit'], true]);
});

test('mail is imported only into a mailbox that is there and chosen', () => {
  // Only the first case has both a mailbox and an id; the others fail by a count of zero, a count
  // that is no number, and an id of blanks.
  const cases: [number, string][] = [
    [1, 'acc:ada'],
    [0, 'acc:ada'],
    [Number.NaN, 'acc:ada'],
    [1, ' '],
  ];
  assert.deepEqual(
    cases.map(([count, accountId]) => canImportInto(count, accountId)),
    [true, false, false, false],
  );
});
