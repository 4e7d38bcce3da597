/*
 * Runs the erase on a real temporary folder and checks which paths it picks, in which order its
 * steps run and which engine commands it holds back. Each lifecycle step is a stub that notes a
 * word in a list, so one joined string shows both the order and where a failure cut it short. The
 * send barrier is one flag for the whole process: the erase sets it, the guarded port reads it,
 * and the tests look at it directly. For that reason the checks on commands run inside a step,
 * while the flag is up.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import type { ClientCommand } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { eraseSendBarrierHeld } from '../letters/eraseSendBarrier.ts';
import { guardEnginePortForErase } from './engineGuard.ts';
import { eraseLocalMailData, eraseNeedsAppRelaunch, type EraseLifecycle } from './eraseLocalMailData.ts';
import { localMailPaths } from './localMailPaths.ts';

let folder = '';
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), 'erase-'))));
afterEach(() => rmSync(folder, { recursive: true }));

test('only what holds mail is erased', () => {
  // The patterns ask for a digit after the prefix and do not look at the rest of the name, so
  // "corrupt-1-wal" counts too.
  const mail = [
    'mail.db.pre-v12',
    'mail.db.corrupt-1-wal',
    'tavren-mail-opqueue.sqlite.unusable-2',
    'mail.db.encmig-new',
  ];
  // Near misses: "corrupt-x" has no digit, "unusable-" counts only after the queue's name and
  // "pre-v" only after the store's, and "xmail.db" is another database.
  const others = [
    'accounts.enc',
    'mail.db.corrupt-x',
    'mail.db.unusable-1',
    'xmail.db.encmig-new',
    'vectors.db.pre-v1',
  ];
  for (const name of [...mail, ...others]) writeFileSync(join(folder, name), '');
  // The name fits the recovery pattern, but it is a folder, and only plain files are taken.
  mkdirSync(join(folder, 'mail.db.corrupt-9'));
  const names = localMailPaths(join(folder, 'mail.db'), join(folder, 'vectors.db')).map((path) => basename(path));
  const databases = ['mail.db', 'tavren-mail-opqueue.sqlite', 'vectors.db'];
  // Three databases with three names each and then three folders make twelve, none of which exists
  // here: these paths are named without a look at the disk.
  assert.deepEqual(names.slice(0, 12), [
    ...databases.flatMap((name) => [name, `${name}-wal`, `${name}-shm`]),
    'import-checkpoints',
    'attachment-cache',
    'diag-screenshots',
  ]);
  // The recovery files come in the order in which the folder lists them, so both sides are sorted.
  assert.deepEqual(names.slice(12).sort(), mail.toSorted());
});

/**
 * Written out instead of imported, so that a change of the wording shows up here. The application
 * is started anew only when an error begins with this sentence.
 */
const ENGINE_STOPPED = 'Local mail was deleted, but the sync engine did not restart.';
type Step = keyof EraseLifecycle | 'remove';

/** Which steps fail, with which words; then what was done, what is told, and whether the application starts anew. */
const erases: { name: string; failing: Partial<Record<Step, string>>; done: string; error?: string; again?: true }[] = [
  { name: 'a whole erase', failing: {}, done: 'assert stop close remove residuals restart' },
  {
    name: 'a letter that is leaving',
    failing: { assertNoSendInFlight: 'A send is in progress.' },
    done: 'assert',
    error: 'A send is in progress.',
  },
  {
    name: 'an engine that does not end',
    failing: { stopAndWait: 'Sync engine did not exit.' },
    done: 'assert stop restart',
    error: 'Sync engine did not exit.',
  },
  {
    name: 'a file that cannot be deleted',
    failing: { remove: 'EACCES' },
    done: 'assert stop close remove restart',
    error: 'EACCES',
  },
  {
    name: 'a full disk at the end',
    failing: { eraseResiduals: 'send outbox: disk full' },
    done: 'assert stop close remove residuals restart',
    error: 'send outbox: disk full',
  },
  {
    name: 'an engine that does not come back',
    failing: { eraseResiduals: 'send outbox: disk full', restart: ENGINE_STOPPED },
    done: 'assert stop close remove residuals restart',
    error: `${ENGINE_STOPPED} send outbox: disk full`,
    again: true,
  },
];

for (const { name, failing, done, error, again = false } of erases) {
  test(`${name}: the steps, and the words for the user`, async () => {
    const path = join(folder, 'mail.db');
    writeFileSync(path, 'mail');
    const steps: string[] = [];
    // The word is noted before the step fails, so a failing step still appears in `done`.
    const step = (which: Step, word: string) => async () => {
      // A failed check in here is caught like any other failure of a step. It surfaces below, as
      // an error that the case does not expect.
      assert.ok(eraseSendBarrierHeld());
      steps.push(word);
      if (failing[which]) throw new Error(failing[which]);
      if (which === 'remove') rmSync(path);
    };
    // The second path does not exist and must be skipped: "remove" stands only once in `done`, and
    // the path is not among the removed ones.
    const erasing = eraseLocalMailData(
      [path, join(folder, 'never-there')],
      {
        assertNoSendInFlight: step('assertNoSendInFlight', 'assert'),
        stopAndWait: step('stopAndWait', 'stop'),
        closeReaders: step('closeReaders', 'close'),
        eraseResiduals: step('eraseResiduals', 'residuals'),
        restart: step('restart', 'restart'),
      },
      step('remove', 'remove'),
    );
    // Checked before the first wait: the barrier must be up as soon as the call returns its
    // promise.
    assert.ok(eraseSendBarrierHeld());
    const result = await erasing;
    assert.equal(eraseSendBarrierHeld(), false);
    // What should be reported is read from the disk: with "EACCES" the file is still there and the
    // list must be empty, while a full disk at the end comes after the deletion.
    const removed = existsSync(path) ? [] : [path];
    assert.deepEqual(result, error === undefined ? { ok: true, removed } : { ok: false, removed, error });
    assert.deepEqual([steps.join(' '), eraseNeedsAppRelaunch(result)], [done, again]);
  });
}

test('while mail is erased no command reaches the engine that would send', async () => {
  const reached: string[] = [];
  const port = {
    async sendCommand({ command }: ClientCommand): Promise<EngineEvent> {
      reached.push(command);
      // The number 0 marks an answer of the port itself, since a refusal carries the number of the
      // command.
      return { event: 'task_result', request_id: 0, ok: true, error: null };
    },
  };
  guardEnginePortForErase(port);
  // The second call finds the port in the set of guarded ones and returns without wrapping it
  // again.
  guardEnginePortForErase(port);
  const letter = { account_id: 'acc:me', draft_id: 'd' };
  const send = { command: 'execute_task', request_id: 7, account_id: 'acc:me', task: { op: 'send_draft' } };
  const ask = async (command: object) => {
    const answer = await port.sendCommand(command as ClientCommand);
    // Keeps the part of the error before the first colon, here "pre_transport"; an error of null
    // gives undefined.
    return answer.event === 'task_result' && [answer.request_id, answer.ok, answer.error?.split(':')[0]];
  };
  assert.deepEqual(await ask(send), [0, true, undefined]);
  let refused: unknown;
  // With no paths nothing is deleted. The commands are sent from `stopAndWait` because the barrier
  // is up by then.
  const result = await eraseLocalMailData([], {
    async stopAndWait() {
      refused = [
        await ask(send),
        await ask({ ...send, request_id: undefined }),
        await ask({ command: 'schedule_send', request_id: 8, ...letter }),
        await ask({ command: 'resolve_send_submission', request_id: 9, ...letter, action: 'resend' }),
        await ask({ command: 'list_accounts', request_id: 10 }),
      ];
    },
    closeReaders() {},
    async restart() {},
  });
  assert.ok(result.ok);
  const no = (id: number) => [id, false, 'pre_transport'];
  // A command without a number is refused with -1. Listing the accounts sends nothing, so it gets
  // through.
  assert.deepEqual(refused, [no(7), no(-1), no(8), no(9), [0, true, undefined]]);
  // The one "execute_task" is the send from before the erase; the four refused commands never
  // arrived.
  assert.deepEqual(reached, ['execute_task', 'list_accounts']);
});
