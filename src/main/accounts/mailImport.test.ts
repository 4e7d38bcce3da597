/*
 * Runs the import service over the real engine port, with a stub engine beneath it whose answer,
 * availability and end each test sets. The stub collects what the port sends, publishes, logs and
 * keeps as unfinished, and the tests compare those records. Request ids are fixed at 7, so
 * expected commands and events can be written out whole. Tests that wait for a published end go
 * through settle first, because the port defers it with setImmediate. The picker test needs no
 * engine and uses a real temporary folder.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import { test } from 'vitest';
import type { ClientCommand } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { buildImportEnginePort, createMailImport } from './mailImport.ts';

/** Over an engine that answers as the test says; without an answer it stays silent. */
function open({ isRunning = true, answer }: { isRunning?: boolean; answer?: object | Error } = {}) {
  const sent: ClientCommand[] = [];
  const log: string[] = [];
  const published: EngineEvent[] = [];
  const unfinished = new Set<string>();
  const listeners = new Set<(event: EngineEvent) => void>();
  const end = Promise.withResolvers<void>();
  // Read anew at each call of available(), so a test can stop the engine between a start and its
  // result.
  let isAvailable = isRunning;
  const engine = buildImportEnginePort(
    {
      available: () => isAvailable,
      // Hands back the unsubscribe function, which the port calls once the result with its own
      // request id has come.
      onEvent: (listener) => (listeners.add(listener), () => listeners.delete(listener)),
      nextRequestId: () => 7,
      ended: () => end.promise,
      async sendCommand(command) {
        sent.push(command);
        // Thrown inside an async function, this reaches the port as a rejected promise, the form
        // its catch handler expects.
        if (answer instanceof Error) throw answer;
        // The promise that never settles stands for an import still running: the port's catch
        // stays idle, and only tell or endEngine can move things on.
        return answer ? ({ request_id: 7, ...answer } as EngineEvent) : new Promise(() => {});
      },
    },
    {
      publish: (event) => published.push(event),
      logError: (line) => log.push(line),
      unfinished: { add: (path) => unfinished.add(path), remove: (path) => unfinished.delete(path) },
    },
  );
  const tell = (event: object) => listeners.forEach((listener) => listener(event as EngineEvent));
  const stop = () => (isAvailable = false);
  return { ...createMailImport({ engine }), sent, log, published, unfinished, tell, stop, endEngine: end.resolve };
}

/** What comes after the answer to a start has come by then. */
async function settle(): Promise<void> {
  // Two turns are needed. The handler for the engine's end queues its publish only after this
  // first turn is queued, so going on after one turn would look just before the event is there.
  await turn();
  await turn();
}

test('a start is accepted before the engine says anything, and ends with the engine at the latest', async () => {
  const ended = {
    event: 'task_result',
    request_id: 7,
    ok: false,
    error:
      'The mail engine stopped before the import was complete. Import the same mail again to go on where it stopped.',
  };
  const silent = open();
  assert.deepEqual(silent.startImport('acc:ada', '/mail/old box'), { accepted: true, requestId: 7 });
  assert.deepEqual(silent.sent, [
    { command: 'start_import', request_id: 7, account_id: 'acc:ada', source: '/mail/old box' },
  ]);
  await settle();
  assert.deepEqual(silent.published, []);
  silent.endEngine();
  await settle();
  assert.deepEqual(silent.published, [ended]);

  // The rejection arrives before the setImmediate that marks the command as handed over, so the
  // port logs it and publishes the end itself. The engine's own end never comes here, hence
  // exactly one event.
  const lost = open({ answer: new Error('engine stopped') });
  assert.deepEqual(lost.startImport('acc:ada', '/mail'), { accepted: true, requestId: 7 });
  await settle();
  assert.deepEqual(lost.published, [ended]);
  assert.deepEqual(lost.log, [
    '[accountsIpc] start_import request_id=7 was ACCEPTED to the renderer but never reached the engine: engine stopped',
  ]);
});

test('what the end of the program cuts short counts as unfinished, and what ended otherwise does not', () => {
  const ended = { event: 'task_result', request_id: 7, ok: false, error: 'The import was cancelled.' };
  for (const isStopped of [false, true]) {
    const { startImport, stop, tell, unfinished } = open();
    startImport('acc:ada', '/mail');
    // A result for request 8 does not match request 7: the listener stays and the path remains
    // unfinished.
    tell({ ...ended, request_id: 8 });
    assert.deepEqual([...unfinished], ['/mail']);
    // Must come before the result, since the port asks whether the engine is available at the
    // moment the result arrives and then stops listening.
    if (isStopped) stop();
    tell(ended);
    assert.deepEqual([...unfinished], isStopped ? ['/mail'] : []);
  }
});

test('what is missing is named, and nothing is sent', async () => {
  const running = open();
  // Blank text and a number count as missing just like null, because the values come from a page
  // unchecked.
  for (const missing of [undefined, null, '', '   ', 42]) {
    assert.match(JSON.stringify(running.startImport(missing, '/mail')), /"accepted":false.*missing account/);
    assert.match(JSON.stringify(running.startImport('acc:ada', missing)), /"accepted":false.*missing source/);
    // The fallback to empty text makes a result without an error fail the match.
    assert.match((await running.cancelImport(missing)).error ?? '', /missing account/);
  }
  assert.deepEqual(running.sent, []);
  const stopped = open({ isRunning: false });
  assert.match(JSON.stringify(stopped.startImport('acc:ada', '/mail')), /engine unavailable/);
  assert.match((await stopped.cancelImport('acc:ada')).error ?? '', /engine unavailable/);
});

test('nothing is imported into a mailbox in the cloud, and the way out is named where there is one', () => {
  const { sent, ...service } = open();
  assert.deepEqual(
    [true, false].map((isMovable) => {
      // This service gets no engine, yet the answer is about the cloud, because startImport looks
      // at the shape of the id before it asks for an engine.
      const { startImport } = createMailImport({ ...service, canMoveHere: () => isMovable });
      const answer = startImport('platform:7', '/mail');
      const error = answer.accepted ? '' : answer.error;
      return [answer.accepted, /Tavren cloud/.test(error), /“Switch to on-device”/.test(error)];
    }),
    [
      [false, true, true],
      [false, true, false],
    ],
  );
  assert.deepEqual(sent, []);
});

test('a cancel relays the engine’s verdict', async () => {
  const cancel = (answer: object) => open({ answer }).cancelImport('acc:ada');
  assert.deepEqual(await cancel({ event: 'task_result', ok: true, error: null }), { ok: true });
  assert.deepEqual(await cancel({ event: 'task_result', ok: false, error: 'nothing runs' }), {
    ok: false,
    error: 'nothing runs',
  });
  // An event other than task_result is no verdict, so the cancel fails and names the event it got.
  assert.deepEqual(await cancel({ event: 'import_progress' }), {
    ok: false,
    error: "unexpected engine response 'import_progress'",
  });
});

test('the picked file or folder comes with its whole path', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'import-'));
  const file = join(folder, 'old.mbox');
  writeFileSync(file, '');
  // Records whether each dialog offered files: true by default, false when the kind is 'folder'.
  const offered: boolean[] = [];
  const pick = (paths: string[] | null | Error, kind?: 'folder') =>
    createMailImport({
      showOpenDialog: async ({ files }) => {
        offered.push(files);
        if (paths instanceof Error) throw paths;
        return paths;
      },
    }).pickImportSource(kind);
  assert.deepEqual(await pick([file]), { path: file, label: 'old.mbox', isDirectory: false });
  // The kind only shapes the dialog; isDirectory comes from looking at the chosen path on disk.
  assert.equal((await pick([folder], 'folder'))?.isDirectory, true);
  assert.deepEqual(offered, [true, false]);
  // Looking up a path that does not exist fails, which counts as no directory; the path is still
  // returned for the engine to judge.
  assert.equal((await pick(['/nowhere/at/all']))?.isDirectory, false);
  assert.deepEqual([await pick(null), await pick([]), await pick(new Error('no display'))], [null, null, null]);
});
