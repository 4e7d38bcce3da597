// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, configure, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import type { ClaudeAccountStatus } from '../../../bridge/claude.ts';
import { IPC } from '../../../bridge/channels.ts';
import type { MboxExportResult } from '../../../bridge/export.ts';
import { SETTINGS_DEFAULTS } from '../../shared/settings/settingsFields.ts';
import { installTestBridge } from '../testBridge.ts';
import { toasts } from '../toast/toasts.ts';
import { createClaudeAccountStore, useClaudeAccount } from '../assistant/claudeAccount.ts';
import { DiagnosticsSection } from './DiagnosticsSection.tsx';
import { importSectionSurface } from './ImportSection.tsx';
import { createMailboxExport, describeExport } from './mailboxExport.ts';
import { SettingsOverlay } from './SettingsOverlay.tsx';
import { createSettingsStore, settingsWriteFailureMessage, useSettings, useWriteFailure } from '../settingsStore.ts';

// Gives `waitFor` and the `findBy` queries up to ten seconds. They still return as soon as their
// condition holds, so a passing test does not get slower.
configure({ asyncUtilTimeout: 10_000 });
afterEach(cleanup);

const settle = () => act(async () => {});

test('what somebody else has changed is shown, and no page writes the older setting back', async () => {
  let stored = SETTINGS_DEFAULTS;
  // Does nothing until the store subscribes; from then on it is the store's own listener, and
  // calling it plays a change made elsewhere.
  let tell = () => {};
  const store = createSettingsStore(() => ({
    getAll: async () => stored,
    set: async (patch) => (stored = { ...stored, ...patch }),
    // The comma expression hands the listener out and returns a function as the unsubscriber.
    onChanged: (listener) => ((tell = listener), () => {}),
  }));
  await store.load();
  // Changed behind the store's back: until `tell` is called the store cannot know of the 60.
  stored = { ...stored, syncFrequencySec: 60 };
  tell();
  await settle();
  // The updater writes back the interval that the store holds. Had the store kept the older value,
  // this write would replace the 60; both places must therefore still say 60.
  await store.update(({ syncFrequencySec }) => ({ syncFrequencySec, gmailShortcuts: true }));
  assert.deepEqual([stored.syncFrequencySec, store.snapshot().settings.syncFrequencySec], [60, 60]);
});

test('all who show a setting show what is stored, and learn when a change was not', async () => {
  const asked: string[] = [];
  let refusal: Error | undefined;
  const store = createSettingsStore(() => ({
    async getAll() {
      asked.push('all');
      return SETTINGS_DEFAULTS;
    },
    async set(patch) {
      // Notes the names of the changed settings before a refusal is thrown, so failed writes are
      // counted too.
      asked.push(Object.keys(patch).join());
      if (refusal) throw refusal;
      // The main process takes no other interval, and cleans what it takes.
      return { ...SETTINGS_DEFAULTS, syncFrequencySec: patch.syncFrequencySec === 60 ? 60 : 0 };
    },
  }));
  // Each copy ends in a semicolon, so the text of the container shows both side by side: “60 ;60
  // ;” means that both show 60 and neither shows a failure.
  const Shown = () => `${useSettings(store).settings.syncFrequencySec} ${useWriteFailure(store) ?? ''};`;
  const { container } = render(
    <>
      <Shown />
      <Shown />
    </>,
  );
  const shown = () => container.textContent;
  await settle();
  await act(() => store.set({ syncFrequencySec: 60 }));
  assert.equal(shown(), '60 ;60 ;');
  refusal = new Error(' disk full ');
  // The write of 15 is refused: both copies stay at 60 and both show the alert. The spaces around
  // “disk full” are trimmed before it goes into the brackets.
  await act(() => store.set({ syncFrequencySec: 15 }));
  const alert = 'Couldn’t save that change (disk full). The setting shows its last saved value — try again.';
  assert.equal(shown(), `60 ${alert};60 ${alert};`);
  refusal = undefined;
  // The fake accepts 60 and turns other values into 0, so after asking for 30 the page must show
  // 0. The successful write also takes the alert away.
  await act(() => store.set({ syncFrequencySec: 30 }));
  assert.equal(shown(), '0 ;0 ;');
  // Two components are mounted but “all” appears once: they share a single read.
  assert.deepEqual(asked, ['all', 'syncFrequencySec', 'syncFrequencySec', 'syncFrequencySec']);
  // An error whose text is blank gets no brackets at all, rather than an empty pair.
  assert.equal(
    settingsWriteFailureMessage(new Error('  ')),
    'Couldn’t save that change. The setting shows its last saved value — try again.',
  );
});

const ABSENT: ClaudeAccountStatus = { state: 'absent', hasRefreshToken: false, scopeCount: 0 };
const PRESENT: ClaudeAccountStatus = { ...ABSENT, state: 'present', kind: 'api_key' };

test('a Claude account is asked for once, and a late answer does not undo what was connected meanwhile', async () => {
  // Keeps the first question open, so that the test decides when the late answer arrives.
  const first = Promise.withResolvers<ClaudeAccountStatus>();
  let questions = 0;
  const sent: object[] = [];
  const store = createClaudeAccountStore(() => ({
    // Counts the call and returns the same pending promise each time, so a second question would
    // show in the number.
    getStatus: () => (questions++, first.promise),
    async setToken(request) {
      sent.push(request);
      if (request.accessToken === 'wrong') return { ok: false, reason: 'auth', message: 'Refused.' };
      return { ok: true, status: PRESENT };
    },
    clearToken: async () => ABSENT,
  }));
  const Shown = () => {
    const { status, loading } = useClaudeAccount(store);
    return `${status.state}${loading ? ' loading' : ''};`;
  };
  const { container, rerender } = render([<Shown key="1" />, <Shown key="2" />]);
  await settle();
  assert.equal(container.textContent, 'absent loading;absent loading;');
  // A refused key changes nothing: the account stays absent, and the first question is still being
  // waited for.
  await act(() => store.connect('wrong'));
  assert.equal(container.textContent, 'absent loading;absent loading;');
  await act(() => store.connect('key', { kind: 'api_key', label: '' }));
  // This answer was true when the question was asked but is outdated now. The store must drop it
  // and keep the status that connecting returned.
  await act(async () => first.resolve(ABSENT));
  // A third component mounts after all this and must find the status in the store; `questions`
  // stays at 1.
  rerender([<Shown key="1" />, <Shown key="2" />, <Shown key="3" />]);
  assert.equal(container.textContent, 'present;present;present;');
  assert.deepEqual([questions, sent.at(-1)], [1, { accessToken: 'key', kind: 'api_key' }]);
  await act(() => store.disconnect());
  assert.equal(container.textContent, 'absent;absent;absent;');
});

test('a Claude account that nobody answers for counts as none, and says so when one tries to connect', async () => {
  const nobody = () => Promise.reject(new Error('No handler registered'));
  const store = createClaudeAccountStore(() => ({ getStatus: nobody, setToken: nobody, clearToken: nobody }));
  // The load must not reject although the bridge does: it ends as an absent account that is no
  // longer loading.
  await store.loadOnce();
  assert.deepEqual(store.snapshot(), { status: ABSENT, loading: false });
  // Connecting reports the failure as a value with the reason “transport”, so a caller needs no
  // catch for it.
  assert.deepEqual(await store.connect('key'), { ok: false, reason: 'transport', message: 'No handler registered' });
  assert.equal(await store.disconnect(), false);
});

test('an export says how it ended, and never claims one that failed', async () => {
  // `as const` keeps `ok` as the literal true, which the union of results needs to tell success
  // from failure.
  const done = { ok: true, path: '/home/ada/ada.mbox', bytesWritten: 1 } as const;
  // Pairs of a result and its sentence. Bodies that were not stored add a second sentence, a
  // cancelled export is not called failed, and the raw ENOSPC text becomes plain words.
  const outcomes: [MboxExportResult, string][] = [
    [{ ...done, messages: 3, bodiesMissing: 0 }, 'Exported 3 messages.'],
    [{ ...done, messages: 3, bodiesMissing: 2 }, 'Exported 3 messages. 2 had no body stored.'],
    [{ ok: false, reason: 'canceled', canceled: true }, 'Export cancelled.'],
    [{ ok: false, reason: 'ENOSPC: no space left on device, write' }, 'Export failed: The disk is full.'],
  ];
  for (const [result, text] of outcomes) assert.equal(describeExport(result).text, text);
  // The second argument adds a note that mail is still being fetched, so the count is not taken
  // for the whole mailbox.
  assert.match(describeExport(outcomes[0]![0], true).text, /still being fetched/);

  let listeners = 0;
  const exporting = createMailboxExport(() => ({
    startMbox: () => Promise.reject(new Error('No handler registered')),
    // Subscribing adds one and unsubscribing takes it away. The zero at the end shows that a
    // failed start leaves no progress listener behind.
    onProgress: () => (listeners++, () => listeners--),
  }));
  await exporting.findOut();
  // Started although nobody answers: the rejection must end in the outcome, with `isRunning` back
  // at false.
  await exporting.start('a');
  assert.deepEqual(exporting.snapshot(), {
    isConnected: false,
    isRunning: false,
    progress: null,
    choice: { accountId: 'a', folder: '' },
    outcome: { isFault: true, text: 'Export failed: No handler registered' },
  });
  assert.equal(listeners, 0);
});

/**
 * The given answers are spread last, so a test can replace the default ones. A test that opens the
 * settings twice must call `cleanup` in between, or the queries would find both overlays.
 */
async function openSettings(props: Partial<Parameters<typeof SettingsOverlay>[0]> = {}, answers = {}) {
  installTestBridge({
    [IPC.settingsGetAll]: () => SETTINGS_DEFAULTS,
    [IPC.accountsList]: () => ({ accounts: [{ account_id: 'ada', email: 'ada@x.example', display_name: 'Ada' }] }),
    [IPC.accountsGetDisplayNameOverrides]: () => ({}),
    ...answers,
  });
  render(<SettingsOverlay onClose={() => {}} {...props} />);
  await settle();
}

test('the sections stand in their order, and the first is open unless another is asked for', async () => {
  await openSettings({ accountsSection: <p>Ada’s mailboxes</p> });
  const sections = screen.getAllByRole('tab').map(({ textContent }) => textContent);
  assert.equal(
    sections.join(', '),
    'Appearance, Accounts, Contacts, Tavren, AI · Claude, Agent access, Domain sending, Notifications, General, Rules, Out of office, ' +
      'Templates, Import, Export, Sync engine, Diagnostics, Data, About',
  );
  assert.ok(screen.getByRole('radiogroup', { name: 'Theme' }));
  // `fireEvent` sends just the one event named, and the tab changes on the mouse button going
  // down, so a plain click event would not do here.
  fireEvent.mouseDown(screen.getByRole('tab', { name: 'Accounts' }));
  assert.ok(screen.getByText('Ada’s mailboxes'));
  cleanup();
  // The section asked for is open at once, without a tab being pressed.
  await openSettings({ initialSection: 'engine' });
  assert.ok(screen.getByRole('switch', { name: /^Serve Tavren-connected accounts/ }));
});

test('a change of the appearance that is refused leaves the choice where it was and says why', async () => {
  await openSettings({}, { [IPC.setDensity]: () => Promise.reject(new Error('disk full')) });
  fireEvent.click(screen.getByLabelText('Compact'));
  // The alert appears after the rejection has been handled, hence the waiting; by then the choice
  // must be back at “Comfortable”.
  await waitFor(() => assert.match(screen.getByRole('alert').textContent ?? '', /\(disk full\)/));
  assert.equal(screen.getByLabelText<HTMLInputElement>('Comfortable').checked, true);
});

test('the erase of local mail claims nothing that the main process has not said', async () => {
  // Null stands for no status at all, as after a cancelled erase. An error with 4 removed items
  // gets a second sentence that says so, one with 0 does not, and a failure without a text gets a
  // general one.
  const answers: [answer: unknown, message: string | null][] = [
    [
      { ok: true, canceled: false, removedCount: 9 },
      'Local mail data erased. Tavren Mail is restarting; saved account credentials remain.',
    ],
    [{ ok: false, canceled: true, removedCount: 0 }, null],
    [{ ok: false, canceled: false, error: 'permission denied', removedCount: 0 }, 'permission denied'],
    [
      { ok: false, canceled: false, error: 'Quit and reopen Tavren Mail.', removedCount: 4 },
      'Quit and reopen Tavren Mail. 4 local item(s) were removed before the error.',
    ],
    [{ ok: false, canceled: false }, 'Local mail data could not be erased.'],
    [new Error('No handler registered'), 'No handler registered'],
  ];
  let next = 0;
  const eraseLocalMailData = async () => {
    const [answer] = answers[next++]!;
    // An `Error` in the table is thrown instead of returned, to play a main process that has no
    // handler.
    if (answer instanceof Error) throw answer;
    return answer;
  };
  await openSettings({ initialSection: 'data' }, { [IPC.eraseLocalMailData]: eraseLocalMailData });
  assert.ok(screen.getByText(/send outbox, on-device composer drafts.*Saved account credentials remain/));
  // All answers go through the same open overlay, so an earlier message must give way: the
  // cancelled case fails if the success text before it is still there.
  for (const [, message] of answers) {
    fireEvent.click(screen.getByRole('button', { name: 'Erase all local mail data' }));
    await settle();
    // Without a status element the optional chain gives undefined; `?? null` turns it into the
    // null used in the table.
    assert.equal(screen.queryByRole('status')?.textContent ?? null, message);
  }
});

test('an export is offered only where somebody can carry it out', async () => {
  // No handler for the export is installed here, so the section must explain itself instead of
  // offering the button.
  await openSettings({ initialSection: 'export' });
  await screen.findByText(/^Export is not connected/);
  assert.equal(screen.queryByText('Export mailbox'), null);
  cleanup();

  const asked: object[] = [];
  await openSettings(
    { initialSection: 'export' },
    {
      [IPC.foldersForAccount]: () => [
        { scope_key: 'INBOX', role: 'inbox', display_name: 'INBOX', parent: null, selectable: 1, sort_order: 0 },
      ],
      // Also answers a request that names no account. Such a request exports nothing, which is why
      // just the last entry of `asked` is compared below.
      [IPC.exportMbox](request: { accountId: string }) {
        asked.push(request);
        return request.accountId
          ? { ok: true, path: '/ada.mbox', messages: 1, bytesWritten: 1, bodiesMissing: 0 }
          : { ok: false, reason: 'bad_account' };
      },
    },
  );
  // The folders arrive later than the form; choosing one before its option exists would have no
  // effect.
  await screen.findByText('Inbox');
  // The folder goes by its role “inbox”, not by its key “INBOX”, and the request must carry the
  // same value.
  fireEvent.change(screen.getByLabelText('Folder to export'), { target: { value: 'inbox' } });
  fireEvent.click(screen.getByText('Export mailbox'));
  await screen.findByText('Exported 1 messages.');
  assert.deepEqual(asked.at(-1), { accountId: 'ada', folder: 'inbox' });
});

test('an export that ends while nobody looks is told all the same, and its outcome stays with its mailbox', async () => {
  // Read anew at each export, so that a second promise can be put here for the second run.
  let end = Promise.withResolvers<MboxExportResult>();
  const account = (id: string) => ({ account_id: id, email: `${id}@x.example`, display_name: id });
  const open = () =>
    openSettings(
      { initialSection: 'export' },
      {
        [IPC.accountsList]: () => ({ accounts: [account('ada'), account('bob')] }),
        [IPC.foldersForAccount]: () => [],
        [IPC.exportMbox]: ({ accountId }: { accountId: string }) =>
          accountId ? end.promise : { ok: false, reason: 'bad_account' },
      },
    );
  const told = () => toasts.snapshot().map(({ variant, message }) => `${variant}: ${message}`);
  const mailbox = () => screen.findByLabelText<HTMLSelectElement>('Mailbox to export');
  toasts.clear();
  await open();
  fireEvent.change(await mailbox(), { target: { value: 'bob' } });
  fireEvent.click(screen.getByText('Export mailbox'));
  // Closes the settings while the export is still running; its end then has no form to appear in.
  cleanup();
  await act(async () => end.resolve({ ok: false, reason: 'no_permission' }));
  const failure = 'Export failed: You may not write there. Choose another folder.';
  assert.deepEqual(told(), [`danger: ${failure}`]);
  // A toast that never expires, so the failure is still there when somebody looks again.
  assert.equal(toasts.snapshot()[0]!.expiresAt, Infinity);

  toasts.clear();
  await open();
  // The mailbox and its outcome are kept outside the overlay, so reopening finds both.
  assert.equal((await mailbox()).value, 'bob');
  assert.ok(screen.getByText(failure));
  // The failure belongs to bob and must not be read as one of ada's.
  fireEvent.change(await mailbox(), { target: { value: 'ada' } });
  assert.equal(screen.queryByText(failure), null);

  end = Promise.withResolvers();
  fireEvent.click(screen.getByText('Export mailbox'));
  await act(async () => end.resolve({ ok: true, path: '/a', messages: 2, bytesWritten: 1, bodiesMissing: 0 }));
  assert.ok(screen.getByText('Exported 2 messages.'));
  // The form was open this time and told the outcome itself, so a toast would say it twice.
  assert.deepEqual(told(), []);
});

test('crash reports are sent only as the main process confirms, and a failure is told', async () => {
  const state = {
    optIn: false,
    uploadAvailable: true,
    uploading: false,
    disclosure: 'May include parts of your mail.',
  };
  let refusal: Error | undefined;
  const answers = {
    [IPC.crashReportingGetState]: () => state,
    // Returns the new state without storing it. The switch has to follow this answer, and a throw
    // means that no new state was confirmed.
    [IPC.crashReportingSetOptIn](optIn: boolean) {
      if (refusal) throw refusal;
      return { ...state, optIn };
    },
    [IPC.clearCrashReports]: () => ({ removed: 2, canceled: false }),
  };
  const toggle = () => screen.getByRole<HTMLInputElement>('switch', { name: 'Send crash reports' });
  const flip = () => act(async () => void fireEvent.click(toggle()));
  await openSettings({ initialSection: 'diagnostics' }, answers);
  assert.ok(screen.getByText(/stay on this device unless you turn on sending/));
  assert.ok(screen.getByText(state.disclosure));
  await flip();
  assert.equal(toggle().checked, true);
  refusal = new Error('busy');
  await flip();
  // The second flip tried to turn sending off and was refused, so the switch must still stand at
  // on, with the reason beside it.
  assert.deepEqual([toggle().checked, screen.getByRole('alert').textContent], [true, 'busy']);
  fireEvent.click(screen.getByText('Clear crash reports'));
  await screen.findByText('2 crash reports deleted.');
  cleanup();

  // The same answers but for the state, which now says that nothing can be uploaded: the switch is
  // shown but disabled.
  await openSettings(
    { initialSection: 'diagnostics' },
    { ...answers, [IPC.crashReportingGetState]: () => ({ ...state, uploadAvailable: false }) },
  );
  assert.ok(screen.getByText('Sending is not available in this build.'));
  assert.equal(toggle().disabled, true);
  cleanup();

  // Takes the whole bridge away and renders the section without the overlay. The assertions follow
  // at once, so the first render must already cope. Later tests install a bridge again through
  // `openSettings`.
  Object.assign(globalThis, { tavren: undefined });
  render(<DiagnosticsSection />);
  assert.match(screen.getByRole('alert').textContent ?? '', /not available/);
  assert.equal(toggle().disabled, true);
});

test('an import from the settings goes on while they are closed, and is found and cancelled there', async () => {
  const cancelled: string[] = [];
  const account = (id: string) => ({ account_id: id, email: `${id}@x.example`, display_name: id });
  const answers = {
    // “cy” comes from the platform and must not appear among the destinations, so two options
    // remain out of three accounts.
    [IPC.accountsList]: () => ({
      accounts: [account('ada'), account('bob'), { ...account('cy'), source: 'platform' }],
    }),
    [IPC.accountsPickImportSource]: () => ({ path: '/home/ada/old.mbox', label: 'old.mbox', isDirectory: false }),
    // Accepts the import and never reports an end, so it is still running when the settings are
    // opened again.
    [IPC.accountsStartImport]: () => ({ accepted: true, requestId: 4 }),
    [IPC.accountsCancelImport]: (accountId: string) => (cancelled.push(accountId), { ok: true }),
  };
  const open = () => openSettings({ initialSection: 'import' }, answers);
  const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));
  const destination = () => screen.getByRole<HTMLSelectElement>('combobox', { name: 'Import destination mailbox' });
  await open();
  assert.deepEqual(
    [...destination().options].map(({ text }) => text),
    ['ada — ada@x.example', 'bob — bob@x.example'],
  );
  fireEvent.change(destination(), { target: { value: 'bob' } });
  await press('Choose mail…');
  await press('Import into Imported folder');
  // Closing the settings must not cancel the import; `cancelled` has to hold nothing but the later
  // press.
  cleanup();

  await open();
  // The choice of destination starts again at ada while the running import is still named as
  // bob's.
  assert.equal(destination().value, 'ada');
  assert.ok(screen.getByText('Mail is being imported into bob.'));
  await press('Show');
  await press('Cancel import');
  // The cancellation must go to the mailbox of the import, not to the one selected now.
  assert.deepEqual(cancelled, ['bob']);
});

test('where all mailboxes lie in the cloud the import says what helps', async () => {
  // There is no display name, so the note has to use the address.
  const ada = { account_id: 'platform:7', email: 'ada@gmail.com', display_name: null, source: 'platform' };
  await openSettings({ initialSection: 'import' }, { [IPC.accountsList]: () => ({ accounts: [ada] }) });
  assert.match(
    screen.getByRole('note').textContent ?? '',
    /ada@gmail.com lies in the Tavren cloud. “Switch to on-device”/,
  );
  // With no mailbox on this device there is nothing to import into, so the picker must not be
  // offered.
  assert.equal(screen.queryByText('Choose mail…'), null);
});

test('without a mailbox the import says where to add one', async () => {
  await openSettings({ initialSection: 'import' }, { [IPC.accountsList]: () => ({ accounts: [] }) });
  assert.match(screen.getByRole('note').textContent ?? '', /Settings › Accounts/);
  assert.equal(screen.queryByText('Choose mail…'), null);
  // Comparisons with NaN are false, so a check for “zero or less” would let it through. All three
  // counts must end in no import.
  for (const count of [Number.NaN, -1, 0]) assert.equal(importSectionSurface(count).canImport, false);
});
