// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, onTestFinished, test } from 'vitest';
import type { AddAccountResult, TestAccountResult } from '../../../bridge/accounts.ts';
import { IPC } from '../../../bridge/channels.ts';
import type { AccountConfig } from '../../engine/accounts.ts';
import { formatFingerprint, formatTofuMarker, type TofuMarker } from '../../shared/accountTrust.ts';
import { followSteps } from '../focus.ts';
import { installTestBridge } from '../testBridge.ts';
import { toasts } from '../toast/toasts.ts';
import { unusedWords } from '../unusedWords.ts';
import { AccountSetupOverlay, type AccountSetupOverlayProps } from './AccountSetupOverlay.tsx';

// `toasts` and `unusedWords` are module state and outlive an unmounted dialog. Without clearing
// them, what one test typed would be filled in for the next. Tests that call `cleanup()`
// themselves unmount the dialog but keep both, and some depend on that.
afterEach(() => {
  cleanup();
  toasts.clear();
  unusedWords.clear();
});

/**
 * The form builds the same id from the typed address, `acc:` followed by the email, so engine
 * reports with this id match the add under way.
 */
const ID = 'acc:ann@icloud.com';
const KEPT: AddAccountResult = { ok: true, summary: { account_id: ID, email: 'ann@icloud.com', display_name: null } };
const PASSWORD = 'wxyz-secret';

/**
 * `at` picks among fields with the same label: 'Port' at 0 is the incoming server's, at 1 the
 * outgoing one's. A label that matches nothing throws here.
 */
const field = (label: string | RegExp, at = 0) => screen.getAllByLabelText<HTMLInputElement>(label)[at]!;
/**
 * Replaces the whole value in a single change event, so an empty string clears the field.
 */
const type = (label: string | RegExp, value: string, at = 0) =>
  fireEvent.change(field(label, at), { target: { value } });
/**
 * A string has to match the button's whole name. Provider buttons carry a hint in their name as
 * well, hence patterns such as `/^Google/`.
 */
const press = (name: string | RegExp, at = 0) => fireEvent.click(screen.getAllByRole('button', { name })[at]!);
/** Lets every answer that is ready arrive. */
const settle = () => act(() => new Promise((done) => setTimeout(done, 0)));

/**
 * Renders the dialog over a bridge that answers by channel. `heard` collects the callbacks in the
 * order they come, so a test can check both that and how often they were called. `onClose` merely
 * records: the dialog stays mounted after it and can still be looked at.
 */
function open(answers: Parameters<typeof installTestBridge>[0], props: Partial<AccountSetupOverlayProps> = {}) {
  const heard: string[] = [];
  const { push } = installTestBridge(answers);
  render(
    <AccountSetupOverlay
      onClose={() => heard.push('closed')}
      onAdded={(accountId) => heard.push(accountId)}
      onRefresh={async () => void heard.push('refreshed')}
      {...props}
    />,
  );
  // Pushes what the engine would send. `act` flushes the updates, so an assertion may follow at
  // once.
  const report = (state: 'added' | 'updated', account_id: string) =>
    act(() => push(IPC.engineEvent, { event: 'account_state', account_id, state: { state } }));
  return { heard, report };
}

/**
 * Leaves the servers alone: the address alone is enough to choose them. Presses no button that
 * sends.
 */
function fillIn() {
  press(/^Other \(IMAP/);
  type('Email address', 'ann@icloud.com');
  type('App password', PASSWORD);
}

/** An answer that comes when the test says so. */
function later<Answer>() {
  // `answer` returns the same promise however often it is called. `arrive` resolves it inside an
  // async `act`, so what the component does next is rendered before the test goes on.
  const { promise, resolve } = Promise.withResolvers<Answer>();
  return { answer: () => promise, arrive: async (value: Answer) => act(async () => resolve(value)) };
}

test('an address and a password are enough, and every mistake is shown before anything is sent', async () => {
  const sent: AccountConfig[] = [];
  const { heard } = open({
    [IPC.accountsAdd](config: AccountConfig) {
      sent.push(config);
      return KEPT;
    },
  });
  // The first provider has the focus on opening. `textContent` joins its name and hint with no
  // space between them.
  assert.equal(document.activeElement?.textContent, 'Microsoft 365 / OutlookSign in with Microsoft');
  press(/^Other \(IMAP/);
  assert.ok(document.activeElement === field('Email address'));

  // With all fields empty, the email is the first mistake: it is announced as an alert and gets
  // the focus.
  press('Add account');
  assert.equal(screen.getByText('Enter your email address.').getAttribute('role'), 'alert');
  assert.ok(document.activeElement === field('Email address'));

  type('Email address', 'ann@icloud.com');
  // The advice on app passwords appears as soon as the domain is known, before anything is sent.
  assert.ok(screen.getByText(/account\.apple\.com/));
  press('Add account');
  assert.ok(document.activeElement === field('App password'));
  // Both presses so far were stopped by the form's own checks.
  assert.equal(sent.length, 0);

  type('App password', PASSWORD);
  // Submits the form itself, the way the Enter key does, where the earlier attempts used the
  // button.
  fireEvent.submit(field('App password').form!);
  await settle();
  // No server was typed: both hosts follow from `icloud.com`, and the whole address serves as the
  // username.
  assert.deepEqual(
    sent.map(({ account_id, imap, smtp }) => [account_id, imap.host, smtp.host, smtp.username, smtp.password]),
    [[ID, 'imap.mail.me.com', 'smtp.mail.me.com', 'ann@icloud.com', PASSWORD]],
  );
  // The id is reported before the dialog asks to be closed.
  assert.deepEqual(heard, [ID, 'closed']);
  // The dialog is still mounted here, so this shows that the form itself let go of the password.
  assert.equal(
    [...document.querySelectorAll('input')].some(({ value }) => value.includes(PASSWORD)),
    false,
  );
});

test('one learns before the form why no password should be typed, and what helps', async () => {
  // The null case has no title, so the fallback pattern, which fits either warning, has to find
  // nothing.
  for (const [obstacle, title] of [
    ['no_keychain', /Install or unlock a Secret Service, such as GNOME Keyring/],
    ['open_window', /Other programs may read what is typed here/],
    [null, undefined],
  ] as const) {
    open({ [IPC.accountsSignInObstacle]: () => obstacle });
    // The obstacle comes as an answer over the bridge, so it is not there on the first render.
    await settle();
    assert.equal(screen.queryAllByText(title ?? /keychain|Other programs/).length, title ? 1 : 0);
    cleanup();
  }
});

test('a refused password is selected to be typed anew, beside what the server says', async () => {
  // In the first case the server's text says no more than the standard sentence and is dropped; in
  // the second its advice is kept after a colon. `at` is the password field that gets the focus: 0
  // for incoming, 1 for outgoing.
  const cases = [
    {
      error: 'Incoming mail (IMAP): auth — authentication failed: Authentication failed.',
      told: 'Incoming mail (IMAP): auth — the server doesn’t accept this username and password',
      at: 0,
    },
    {
      error: 'Outgoing mail (SMTP): auth — authentication failed: use an app password',
      told: 'Outgoing mail (SMTP): auth — the server doesn’t accept this username and password: use an app password',
      at: 1,
    },
  ];
  for (const { error, told, at } of cases) {
    const { heard } = open({ [IPC.accountsAdd]: () => ({ ok: false, error }) });
    fillIn();
    press('Add account');
    await settle();
    assert.ok(screen.getByText(told));
    assert.ok(document.activeElement === field('App password', at));
    // Nothing typed is lost by a refusal, so one need not fill in the form again.
    assert.equal(field('App password').value, PASSWORD);
    assert.equal(field('Email address').value, 'ann@icloud.com');
    // A refused add neither reports an account nor closes the dialog.
    assert.deepEqual(heard, []);
    cleanup();
  }
});

test('the engine’s report or the answer settles an add, whichever is first, and once', async () => {
  const first = later<AddAccountResult>();
  // This answer is held back, so up to `arrive` the engine's report is the sole thing that can
  // finish the add.
  const early = open({ [IPC.accountsAdd]: first.answer });
  fillIn();
  press('Add account');
  // Another mailbox's `added` and this mailbox's `updated` are both passed over: id and state have
  // to fit together.
  early.report('added', 'acc:somebody-else@icloud.com');
  early.report('updated', ID);
  assert.deepEqual(early.heard, []);
  early.report('added', ID);
  assert.deepEqual(early.heard, [ID, 'closed']);
  // The add was settled by the report, so the good answer that follows must not report the id or
  // close the dialog again.
  await first.arrive(KEPT);
  assert.deepEqual(early.heard, [ID, 'closed']);
  cleanup();

  // Now the answer is first and it is a failure. The `added` report that follows no longer counts,
  // and the error stays on screen.
  const late = open({ [IPC.accountsAdd]: () => ({ ok: false, error: 'engine unavailable' }) });
  fillIn();
  press('Add account');
  await settle();
  late.report('added', ID);
  assert.deepEqual(late.heard, []);
  assert.ok(screen.getByText('engine unavailable'));
});

test('an answer that comes after the user has gone on changes no other step', async () => {
  const adding = later<AddAccountResult>();
  const testing = later<TestAccountResult>();
  const { heard } = open({ [IPC.accountsAdd]: adding.answer, [IPC.accountsTest]: testing.answer });
  fillIn();
  press('Test connection');
  // The test under way was made with the old password. Were its success shown now, it would speak
  // for a password that was never tried.
  type('App password', 'another');
  await testing.arrive({ ok: true, legs: [{ leg: 'incoming', status: 'ok' }] });
  assert.equal(screen.queryByText(/Connection successful/), null);

  press('Add account');
  // Leaving the form doesn't call the add off. Its failure can't be shown in a form that is gone,
  // so it is told in a toast and the picker stays as it is.
  press('Back');
  await adding.arrive({ ok: false, error: 'Incoming mail (IMAP): auth — no' });
  assert.ok(screen.getByText('How would you like to connect?'));
  assert.deepEqual(
    toasts.snapshot().map(({ message }) => message),
    ['ann@icloud.com was not saved: Incoming mail (IMAP): auth — no'],
  );
  assert.deepEqual(heard, []);
});

test('a certificate of this computer’s own server is trusted only once the user has compared it', async () => {
  // Each is 64 hex digits, the length of a SHA-256 fingerprint: two digits repeated 32 times.
  const [one, other] = ['3f'.repeat(32), '77'.repeat(32)];
  const host = '127.0.0.1';
  // Gathers the trust settings of tests and adds alike, in the order of the calls; the last
  // assertion reads it as one sequence.
  const sent: AccountConfig['trust'][] = [];
  // The marker sits inside an ordinary sentence, so the form has to find it there.
  const refused = (marker: TofuMarker) => `nobody vouches for it ${formatTofuMarker(marker)}`;
  // Read afresh at each call, so assigning it later acts as a server that has changed its
  // certificate.
  let current: TofuMarker = { state: 'unconfirmed', host, sha256: one };
  open({
    [IPC.accountsTest]({ trust }: AccountConfig) {
      sent.push(trust);
      const refusal = { status: 'failed', kind: 'certificate', detail: refused(current) };
      return {
        ok: false,
        error: refused(current),
        legs: [
          { leg: 'incoming', ...refusal },
          { leg: 'outgoing', ...refusal },
        ],
      };
    },
    // Names the outgoing server alone, so the panel after an add is about the SMTP certificate.
    [IPC.accountsAdd]({ trust }: AccountConfig) {
      sent.push(trust);
      return { ok: false, error: `Outgoing mail (SMTP): tls — ${refused(current)}` };
    },
  });
  press(/^Proton Bridge/);
  // The preset fills in this computer's address, with 1143 for incoming and 1025 for outgoing
  // mail.
  assert.deepEqual([field('Server').value, field('Port').value, field('Port', 1).value], [host, '1143', '1025']);
  type('Email address', 'ann@proton.me');
  type('App password', PASSWORD);

  // A function, because the panels come and go between steps and an older list would hold elements
  // that are no longer there.
  const panels = () => screen.getAllByRole('group', { name: 'Confirm the server certificate' });
  // The button is locked until the box is ticked, so trusting takes two deliberate acts.
  const confirm = (panel: HTMLElement) => {
    const trust = within(panel).getByRole<HTMLButtonElement>('button', { name: 'Trust this certificate' });
    assert.equal(trust.disabled, true);
    fireEvent.click(within(panel).getByRole('checkbox'));
    fireEvent.click(trust);
  };

  press('Test connection');
  await settle();
  // Both servers showed the same fingerprint, yet each has its own panel.
  assert.equal(panels().length, 2);
  for (const panel of panels()) assert.ok(within(panel).getByText(formatFingerprint(one)));
  confirm(panels()[0]!);
  // One yes takes both panels away, but it pins the incoming certificate alone, as the second
  // entry of `sent` shows.
  assert.equal(screen.queryByRole('group', { name: 'Confirm the server certificate' }), null);

  press('Add account');
  await settle();
  // The add was refused for the outgoing certificate; this yes adds the second pin.
  confirm(panels()[0]!);

  // The stored pin is `one` and the server now shows `other`, so the panel has to show the old
  // fingerprint and say that the new one differs.
  current = { state: 'mismatch', host, sha256: other, pinned: one };
  press('Test connection');
  await settle();
  assert.ok(within(panels()[1]!).getByText(/DIFFERENT/));
  assert.ok(within(panels()[1]!).getByText(formatFingerprint(one)));
  // Index 1 is the outgoing panel, so the yes replaces the SMTP pin and leaves the IMAP pin at
  // `one`.
  confirm(panels()[1]!);
  press('Add account');
  await settle();

  // The SMTP key is left out when there is no pin, since the strict comparison tells a missing key
  // from an undefined one.
  const pins = (imap: string, smtp?: string) => ({
    imap_loopback_cert_sha256: imap,
    ...(smtp && { smtp_loopback_cert_sha256: smtp }),
  });
  // Four calls: a test without trust, an add with the IMAP pin, a test with both pins at `one`,
  // and an add whose SMTP pin has become `other`.
  assert.deepEqual(sent, [undefined, pins(one), pins(one, one), pins(one, other)]);
});

test('a refused password is a failure also beside a certificate that only waits for a yes', async () => {
  const marker = formatTofuMarker({ state: 'unconfirmed', host: '127.0.0.1', sha256: '3f'.repeat(32) });
  const unknown = `certificate — nobody vouches for it ${marker}`;
  // With two unknown certificates all that is lacking is a yes, hence “not saved yet”. One refused
  // password beside them makes it “was not saved”, while the certificate question is still asked.
  for (const [incoming, headline] of [
    [unknown, 'The mailbox is not saved yet.'],
    ['auth — authentication failed', 'The mailbox was not saved.'],
  ]) {
    // Both servers' reports arrive in one string, so the form has to tell them apart by their
    // openings.
    const error = `Incoming mail (IMAP): ${incoming} Outgoing mail (SMTP): ${unknown}`;
    open({ [IPC.accountsAdd]: () => ({ ok: false, error }) });
    fillIn();
    press('Add account');
    await settle();
    assert.ok(screen.getByText(headline!));
    assert.ok(screen.getByText('Confirm the server certificate'));
    cleanup();
  }
});

test('a certificate that names another computer is never a question', async () => {
  // Well formed, but its host is `mail.example` and not this computer. It therefore ends as a
  // plain refusal with no panel to accept it.
  const detail = `[tavren-tofu state=unconfirmed host=mail.example sha256=${'3f'.repeat(32)}]`;
  const legs = [{ leg: 'incoming', status: 'failed', kind: 'certificate', detail }];
  open({ [IPC.accountsTest]: () => ({ ok: false, error: 'refused', legs }) });
  fillIn();
  press('Test connection');
  await settle();
  assert.ok(screen.getByText(/the server's certificate isn't trusted/));
  assert.equal(screen.queryByText('Confirm the server certificate'), null);
});

test('an edit starts from the stored servers, or says why it can’t', async () => {
  const server = { host: 'mail.example', port: 143, security: 'starttls', username: 'ann' };
  const row = { account_id: 'acc:a', email: 'ann@mail.example', display_name: 'Ann' };
  // `as const` keeps `source` at the literal `'local'`, where it would otherwise widen to any
  // string.
  const editAccount = { accountId: 'acc:a', email: row.email, displayName: 'Ann', source: 'local' } as const;
  const sent: AccountConfig[] = [];
  const answers = {
    // The stored settings come without a password, which is why an edit needs it typed again.
    [IPC.accountsList]: () => ({ accounts: [{ ...row, server_config: { imap: server, smtp: server } }] }),
    [IPC.accountsUpdate](config: AccountConfig) {
      sent.push(config);
      return { ok: true, summary: row };
    },
  };
  const { heard } = open(answers, { editAccount });
  await settle();
  type('App password', PASSWORD);
  press('Save changes');
  await settle();
  // Typed once, the password goes to both servers.
  const stored = { ...server, password: PASSWORD };
  assert.deepEqual(sent, [{ ...row, imap: stored, smtp: stored }]);
  assert.deepEqual(heard, ['acc:a', 'closed']);
  cleanup();

  // Whoever is faster than the list loses nothing, and saves nothing without what it brings.
  const proxy = { kind: 'socks5', host: 'proxy.example', port: 1080 };
  // Nothing in this test types a proxy, so it can reach the saved settings from the list alone.
  const listing = later<unknown>();
  // The list is held back, so the next three entries are made before the stored settings are
  // known.
  open({ ...answers, [IPC.accountsList]: listing.answer }, { editAccount });
  type('Your name (optional)', '');
  type('App password', PASSWORD);
  type('Port', '587', 1);
  press('Save changes');
  await settle();
  // The one entry is from the first half of the test. The press on Save is waiting for the list,
  // so nothing incomplete was sent.
  assert.equal(sent.length, 1);
  // The save now goes on without a second press. Host, username and proxy come from the list,
  // while port 587 and the emptied name come from the user.
  await listing.arrive({ accounts: [{ ...row, server_config: { imap: server, smtp: server }, trust: { proxy } }] });
  await settle();
  // The emptied name is sent as null, not as an empty string; the incoming port was not touched
  // and keeps its stored 143.
  assert.deepEqual(sent[1], {
    ...row,
    display_name: null,
    imap: stored,
    smtp: { ...stored, port: 587 },
    trust: { proxy },
  });
  cleanup();

  const choosing = later<unknown>();
  open({ ...answers, [IPC.accountsList]: choosing.answer }, { editAccount });
  // Chosen before the list arrives, the provider keeps its host and port 993 against the stored
  // 143. The username, which was not typed, still comes from the list.
  type('Mail provider', 'fastmail');
  await choosing.arrive({ accounts: [{ ...row, server_config: { imap: server, smtp: server } }] });
  assert.deepEqual(
    [field('Server').value, field('Port').value, field('Username').value],
    ['imap.fastmail.com', '993', 'ann'],
  );
  cleanup();

  // Three ways to have no settings: the row is missing, it has no servers, or the answer is no
  // list at all.
  for (const [list, reason] of [
    [() => ({ accounts: [] }), 'this mailbox is not in the account list'],
    [() => ({ accounts: [row] }), 'this mailbox has no stored server settings'],
    [() => 7, 'account inventory unavailable: unrecognised list shape'],
  ] as const) {
    open({ [IPC.accountsList]: list }, { editAccount });
    await settle();
    assert.ok(screen.getByText(`Couldn’t load this mailbox’s current server settings: ${reason}.`));
    // The form stays, so the settings can still be typed by hand.
    assert.ok(field('App password'));
    cleanup();
  }
});

test('signing in with a provider says that this build can’t, and the way through the cloud tells what failed', async () => {
  const asked: unknown[][] = [];
  const { heard } = open({
    [IPC.accountsConnectProvider](...args: unknown[]) {
      asked.push(args);
      // The call was counted just above, so a length of 1 means the first attempt: that one is
      // refused and the next succeeds.
      return asked.length === 1
        ? { ok: false, provider: 'm365', reason: 'not_signed_in' }
        : { ok: true, provider: 'm365', opened: true };
    },
  });
  press(/^Microsoft 365/);
  await settle();
  // No answer for the on-device check was installed in this test, and the direct way is then
  // locked.
  assert.equal(screen.getByRole<HTMLButtonElement>('button', { name: /^Connect directly/ }).disabled, true);
  assert.ok(screen.getByText(/Check that you allowed Tavren Mail access/));
  type('Shared / delegated mailbox', 'sales@company.example');
  assert.ok(screen.getByText(/Ask your admin, or use IMAP below/));
  // Emptied again, so that what follows is about the user's own mailbox.
  type('Shared / delegated mailbox', '');

  fireEvent.click(screen.getByText('Connect through Tavren'));
  await settle();
  assert.equal(screen.getByRole('alert').textContent, 'Sign in to Tavren first, then add this account.');
  press('Try again');
  await settle();
  assert.ok(screen.getByText(/Continue in your browser to sign in with Microsoft/));
  press('Done');
  await settle();
  assert.deepEqual(asked, [['m365'], ['m365']]);
  // This way brings no account id, so the accounts are read anew before closing and `onAdded` is
  // never called.
  assert.deepEqual(heard, ['refreshed', 'closed']);
});

test('what was typed is there again after a way back or a closed dialog, but for the password', async () => {
  const answers = { [IPC.accountsAdd]: () => KEPT, [IPC.accountsStandaloneConfigured]: () => ({ google: true }) };
  open(answers);
  fillIn();
  press('Back');
  press(/^Other \(IMAP/);
  // Address, password and provider, read anew at each call since the form is mounted several
  // times.
  const typed = () => [field('Email address').value, field('App password').value, field('Mail provider').value];
  // The password is the one value not brought back; the provider is the one that followed from the
  // address.
  assert.deepEqual(typed(), ['ann@icloud.com', '', 'icloud']);
  press('Back');
  press(/^Google/);
  await settle();
  press(/^Connect directly/);
  type('Email address', 'ann@gmail.com');
  // Unmounts as a closed dialog would, without clearing `unusedWords`.
  cleanup();

  open(answers);
  press(/^Google/);
  await settle();
  press(/^Connect directly/);
  assert.equal(field('Email address').value, 'ann@gmail.com');
  cleanup();

  open(answers);
  press(/^Other \(IMAP/);
  // The Google address typed meanwhile has not replaced this one: each way of connecting keeps its
  // own words.
  assert.deepEqual(typed(), ['ann@icloud.com', '', 'icloud']);
  type('App password', PASSWORD);
  press('Add account');
  await settle();
  cleanup();
  open(answers);
  press(/^Other \(IMAP/);
  // After a successful add nothing is kept, so the form starts empty and on `manual`.
  assert.deepEqual(typed(), ['', '', 'manual']);
});

test('changes to a mailbox that were never saved come back with a word, and go by “Cancel” or by “Discard it”', async () => {
  const server = { host: 'mail.example', port: 993, security: 'tls', username: 'ann' };
  const row = { account_id: 'acc:a', email: 'ann@mail.example', display_name: 'Ann' };
  const editAccount = { accountId: 'acc:a', email: row.email, displayName: 'Ann', source: 'local' } as const;
  // Opens the edit dialog and returns the server shown, together with whether it says that changes
  // are not saved yet.
  const begin = async () => {
    open(
      { [IPC.accountsList]: () => ({ accounts: [{ ...row, server_config: { imap: server, smtp: server } }] }) },
      { editAccount },
    );
    await settle();
    return [field('Server').value, screen.queryByText(/not saved yet/) !== null];
  };
  // Each round begins with the stored server again, so the second one also proves that “Discard
  // it” dropped the change of the first.
  for (const giveUp of ['Discard it', 'Cancel']) {
    assert.deepEqual(await begin(), ['mail.example', false]);
    type('Server', 'new.example');
    // Closed without giving up, so the change has to be back at the next opening.
    cleanup();
    assert.deepEqual(await begin(), ['new.example', true]);
    press(giveUp);
    cleanup();
  }
  // Does for “Cancel” what the start of the second round did for “Discard it”.
  assert.deepEqual(await begin(), ['mail.example', false]);
});

test('signing in on this device needs a whole address, and the key that goes on has the focus after each wait', async () => {
  const answers = [later<unknown>(), later<unknown>()];
  const asked: unknown[] = [];
  const { heard } = open({
    [IPC.accountsStandaloneConfigured]: () => ({ m365: true, google: true }),
    [IPC.accountsList]: () => ({ accounts: [] }),
    // `push` returns the new length, so the first request gets `answers[0]` and the second
    // `answers[1]`.
    [IPC.accountsConnectStandalone]: (request: { email: string }) => answers[asked.push(request.email) - 1]!.answer(),
  });
  const focused = () => document.activeElement?.textContent;
  press(/^Google/);
  await settle();
  press(/^Connect directly/);
  // There is no dot after the `@`, so the address counts as unfinished: Enter explains why and
  // Continue is locked.
  type('Email address', 'ann@gmail');
  fireEvent.keyDown(field('Email address'), { key: 'Enter' });
  assert.match(screen.getByRole('alert').textContent, /whole address/);
  assert.equal(screen.getByRole<HTMLButtonElement>('button', { name: 'Continue' }).disabled, true);

  type('Email address', 'ann@gmail.com');
  assert.equal(screen.queryByRole('alert'), null);
  // `fireEvent` clicks without moving the focus, so it is put in the field first; what has it
  // later was moved there by the dialog.
  field('Email address').focus();
  press('Continue');
  await settle();
  await answers[0]!.arrive({ ok: false, provider: 'google', reason: 'consent_timeout' });
  assert.equal(focused(), 'Try again');
  press('Try again');
  // Trying again leads back to the form, with the address still in it and focused.
  assert.equal(document.activeElement, field('Email address'));
  press('Continue');
  await settle();
  await answers[1]!.arrive({ ok: true, provider: 'google' });
  assert.equal(focused(), 'Done');
  press('Done');
  // The second request carries the same address, though it was typed once.
  assert.deepEqual(asked, ['ann@gmail.com', 'ann@gmail.com']);
  assert.deepEqual(heard, ['closed']);
});

test('whoever still types when a sign-in is done does not press “Done” with the next blank', async () => {
  // `followSteps` returns the function that undoes it. Handing that to `onTestFinished` removes it
  // from the shared document even when an assertion fails.
  onTestFinished(followSteps(document));
  const connected = later<unknown>();
  open({
    [IPC.accountsStandaloneConfigured]: () => ({ m365: true, google: true }),
    [IPC.accountsList]: () => ({ accounts: [] }),
    [IPC.accountsConnectStandalone]: connected.answer,
  });
  press(/^Google/);
  await settle();
  press(/^Connect directly/);
  type('Email address', 'ann@gmail.com');
  field('Email address').focus();
  press('Continue');
  await settle();
  // The key falls into the wait for the answer and marks the user as still typing.
  fireEvent.keyDown(document.activeElement!, { key: 'n' });
  await settle();
  await connected.arrive({ ok: true, provider: 'google' });
  const done = screen.getByRole('button', { name: 'Done' });
  // The step around the button has the focus, not the button itself. A blank pressed on a focused
  // button would click it and close the dialog unread.
  assert.ok(document.activeElement === done.closest('.tavren-step'));
});
