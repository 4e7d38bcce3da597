// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import { installTestBridge } from '../testBridge.ts';
import { toasts } from '../toast/toasts.ts';
import {
  importProgressPercent,
  INITIAL_IMPORT_PROGRESS,
  IMPORT_CANCELLED_MESSAGE,
  IMPORT_PATH_UNRESOLVED_MESSAGE,
} from './importProgress.ts';
import { ImportMail } from './ImportMail.tsx';
import { makeImportRunner } from './importRunner.ts';
import { keepingImports, runningImports } from './runningImports.ts';

// Plays the engine's part in an import: a test bridge answers the page's calls, and events pushed
// through it report progress and the end. The tests check that the page follows only its own
// request, that an end is worded by what happened, and that an import outlives its dialog when it
// is kept in runningImports. They share the builders below, whose events carry the request id that
// the bridge hands out on start. Most steps wait through settle, because answers arrive as
// promises.
afterEach(cleanup);

const PATH = '/home/ann/old.mbox';
/**
 * The defaults describe 3 of 10 messages done. A test passes only what differs, under the engine's
 * own field names.
 */
const progress = (change: object) => ({
  event: 'import_progress',
  request_id: 4,
  phase: 'importing',
  messages_done: 3,
  messages_total: 10,
  imported: 2,
  skipped: 1,
  failed: 0,
  current_file: 'old.mbox',
  bytes_done: 0,
  bytes_total: 0,
  eta_secs: null,
  ...change,
});
const ended = (ok: boolean, error: string | null = null) => ({ event: 'task_result', request_id: 4, ok, error });
/**
 * A timer of 0 ms fires after the promise callbacks that are already waiting, so their state
 * changes are on the page when this returns.
 */
const settle = () => act(() => new Promise((done) => setTimeout(done, 0)));
const press = async (name: string) => {
  fireEvent.click(screen.getByRole('button', { name }));
  await settle();
};

/**
 * Brings the page to a started import: choose a file, then press import. The given answers are
 * spread last and so replace the standard ones, and start can wrap the runner, as the test with
 * the closed dialog does.
 */
async function begin(answers: Parameters<typeof installTestBridge>[0] = {}, start = makeImportRunner) {
  const calls: unknown[][] = [];
  const { push } = installTestBridge({
    [IPC.accountsPickImportSource]: () => ({ path: PATH, label: 'old.mbox', isDirectory: false }),
    [IPC.accountsStartImport](...args: unknown[]) {
      calls.push(args);
      return { accepted: true, requestId: 4 };
    },
    ...answers,
  });
  const view = render(<ImportMail onStartImport={start('acc:a')} />);
  await press('Choose mail…');
  await press('Import into Imported folder');
  // Pushes the event as the engine would and waits until the page has taken it in.
  const report = async (event: object) => {
    act(() => push(IPC.engineEvent, event));
    await settle();
  };
  return { calls, report, view };
}

test('an import shows the engine’s own counts, from the first message to the last', async () => {
  const { calls, report } = await begin();
  assert.deepEqual(calls, [['acc:a', PATH]]);
  // This event belongs to request 5, not 4. Were it taken up, the page would have stood at 90
  // percent before the next one.
  await report(progress({ request_id: 5, messages_done: 9 }));
  await report(progress({}));
  assert.equal(screen.getByRole('progressbar').getAttribute('aria-valuenow'), '30');
  assert.ok(screen.getByText('Importing 3 of 10 messages'));
  // The three counts add up to the total: 7 + 2 + 1 = 10.
  await report(progress({ messages_done: 10, imported: 7, skipped: 2, failed: 1 }));
  // The failed end of another request must not end this one, which completes just below.
  await report({ ...ended(false), request_id: 5 });
  await report(ended(true));
  for (const text of ['Import complete', '7 imported', '2 skipped (already present)', '1 failed']) {
    assert.ok(screen.getByText(text), text);
  }
  // After the end even an event with the right id changes nothing: the page still says 7, not 99.
  await report(progress({ imported: 99 }));
  assert.ok(screen.getByText('7 imported'));
});

test('a cancelled or failed import never looks complete', async () => {
  // Read at each press, so the same button first fails and then succeeds.
  let cancelAnswer: object = { ok: false, error: 'engine unavailable' };
  const { report } = await begin({ [IPC.accountsCancelImport]: () => cancelAnswer });
  await press('Cancel import');
  assert.ok(screen.getByText('Couldn’t cancel the import: engine unavailable'));
  cancelAnswer = { ok: true };
  await press('Cancel import');
  assert.equal(screen.queryByText(/Couldn’t cancel/), null);
  await report(progress({ phase: 'cancelled' }));
  await report(ended(false, 'cancelled'));
  assert.ok(screen.getByText(IMPORT_CANCELLED_MESSAGE));

  // The page can start again after a cancelled end, and the bridge hands out the same id 4.
  await press('Import into Imported folder');
  await report(ended(false, 'disk full'));
  assert.ok(screen.getByText('disk full'));
  assert.equal(screen.queryByText(/Import complete/), null);

  // What it had reached is gone with the mail, so it can't go on there.
  await press('Import into Imported folder');
  // This event carries no request id. The two after it are the same as for a plain cancel, so it
  // alone makes the page give another explanation.
  await report({ event: 'mail_erasing' });
  await report(progress({ phase: 'cancelled' }));
  await report(ended(false, 'cancelled'));
  assert.ok(screen.getByText(/^The import ended, because local mail was being erased/));
  cleanup();

  // The earlier page had to be cleaned up first, since begin looks for its buttons by name and
  // would find two of each. Here the engine refuses at the start, so no event is needed to show
  // the error.
  await begin({ [IPC.accountsStartImport]: () => ({ accepted: false, error: 'missing source' }) });
  assert.ok(screen.getByText('missing source'));
});

test('closing the page stops following an import without cancelling it', async () => {
  const cancelled: unknown[] = [];
  const { report, view } = await begin({ [IPC.accountsCancelImport]: (id: string) => cancelled.push(id) });
  // The end is reported with no page left to take it; the list of cancelled imports must still be
  // empty.
  view.unmount();
  await report(ended(true));
  assert.deepEqual(cancelled, []);
});

test('an import whose dialog was closed is found again, can be cancelled there, and its end is told', async () => {
  const cancelled: unknown[] = [];
  const cancel = { [IPC.accountsCancelImport]: (accountId: string) => (cancelled.push(accountId), { ok: true }) };
  // Wraps the runner so that the import is kept under its account id, with Home as the name used
  // in the closing message.
  const { report, view } = await begin(cancel, (id) => keepingImports(id, 'Home', makeImportRunner(id)));
  await report(progress({}));
  view.unmount();
  await report(progress({ messages_done: 5 }));
  // The new page gets only the kept import and no way to start one. It shows 5 messages, a count
  // reported while no page was open.
  const again = render(<ImportMail running={runningImports.snapshot().get('acc:a')} />);
  await settle();
  assert.ok(screen.getByText('Importing 5 of 10 messages'));
  await press('Cancel import');
  // The cancel names the account, not the request.
  assert.deepEqual(cancelled, ['acc:a']);
  again.unmount();
  await report(progress({ messages_done: 10, imported: 9, skipped: 1 }));
  // The cancel was accepted, yet the engine finished first. The message follows the engine's
  // result, not the wish to cancel.
  await report(ended(true));
  // Compares the whole list of toasts, so one left behind by an earlier test would make this fail.
  assert.deepEqual(
    toasts.snapshot().map(({ message }) => message),
    ['Import into Home complete: 9 imported, 1 skipped, 0 failed.'],
  );
  // A finished import is taken out, so a page opened later won't find it.
  assert.equal(runningImports.snapshot().size, 0);
});

test('nothing is sent for a choice without an absolute path, nor where there is nobody to import', async () => {
  installTestBridge();
  render(<ImportMail onStartImport={makeImportRunner('acc:a')} />);
  // A File made in the page has a name but no path on disk, and without a path there is nothing to
  // send to the engine.
  fireEvent.change(screen.getByLabelText('Mail file'), { target: { files: [new File([''], 'old.mbox')] } });
  assert.ok(screen.getByText(IMPORT_PATH_UNRESOLVED_MESSAGE));
  const importButton = () => screen.getByRole<HTMLButtonElement>('button', { name: 'Import into Imported folder' });
  assert.equal(importButton().disabled, true);
  cleanup();

  render(<ImportMail />);
  assert.ok(screen.getByText(/nothing has been imported/));
  assert.equal(importButton().disabled, true);
});

test('a folder is chosen in the program’s own dialog, and no name keeps a file from being imported', async () => {
  const asked: unknown[][] = [];
  const started: unknown[][] = [];
  const picked = { path: '/home/ann/Mail', label: 'Mail', isDirectory: true };
  installTestBridge({
    [IPC.accountsPickImportSource](...args: unknown[]) {
      asked.push(args);
      // The first argument tells the two dialogs apart: folders for the folder button, anything
      // else for the mail button.
      return args[0] === 'folders' ? picked : { path: '/home/ann/john.doe', label: 'john.doe', isDirectory: false };
    },
    [IPC.accountsStartImport](...args: unknown[]) {
      started.push(args);
      return { accepted: false, error: 'There is no mail in what you chose.' };
    },
  });
  render(<ImportMail onStartImport={makeImportRunner('acc:a')} />);
  await press('Choose folder…');
  assert.ok(screen.getByText('Mail: a folder of messages'));
  await press('Choose mail…');
  await press('Import into Imported folder');
  // The later choice replaces the folder, so only the file is sent. Its name ends in .doe, and it
  // still goes to the engine, which alone decides whether there is mail in it.
  assert.deepEqual([asked[0], started], [['folders'], [['acc:a', '/home/ann/john.doe']]]);
  assert.ok(screen.getByText('There is no mail in what you chose.'));
});

test('the share that is done is counted in messages, or in bytes', () => {
  const state = { ...INITIAL_IMPORT_PROGRESS, bytesDone: 50, bytesTotal: 200 };
  // 50 of 200 bytes are 25 percent. With no total the share is null, so that an unknown share
  // isn't taken for 0.
  assert.deepEqual(
    [importProgressPercent(state), importProgressPercent({ ...state, bytesTotal: undefined })],
    [25, null],
  );
});
