/*
 * Runs the mailbox export and the attachment index against a fake engine, dialog and timer that
 * all live in `setup`. An export takes two steps: the engine first accepts the command, then
 * reports progress and its end as events, which the tests send by hand with `say`. The index is
 * answered directly by the reply to its command. The tables in between hold one failure per row,
 * with the reason a page gets to see.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { MboxExportProgress } from '../../../bridge/export.ts';
import type { ClientCommand } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import type { EngineEventListener } from '../engine/eventFeed.ts';
import { exportMailbox, listAttachments, type ExportIpcDeps } from './mailboxExport.ts';

/**
 * Acceptance only says that the engine has taken the job on; the export is still open until a
 * finishing event arrives. The id 7 matches what the fake `nextRequestId` gives out.
 */
const ACCEPTED = { event: 'task_result', request_id: 7, ok: true, error: null };
const PATH = '/home/me/mail.mbox';

/**
 * `answer` is what the engine replies to each command, and an `Error` is thrown instead.
 * Everything recorded is shared by all ports that `enginePort` hands out, so asking for the port
 * again loses nothing.
 */
function setup(answer: object | Error = ACCEPTED) {
  const sent: ClientCommand[] = [];
  const listeners = new Set<EngineEventListener>();
  const progress: MboxExportProgress[] = [];
  const proposed: (string | undefined)[] = [];
  let ring: (() => void) | undefined;
  let armed = 0;
  const deps: ExportIpcDeps = {
    enginePort: () => ({
      nextRequestId: () => 7,
      onEvent(listener) {
        listeners.add(listener);
        return () => void listeners.delete(listener);
      },
      async sendCommand(command) {
        // Recorded before the answer, so a command that fails still counts as sent.
        sent.push(command);
        if (answer instanceof Error) throw answer;
        return answer as EngineEvent;
      },
    }),
    dialog: {
      showSaveDialog: async ({ defaultPath }) => (proposed.push(defaultPath), PATH),
      showOpenDialog: async () => null,
    },
    sendProgress: (one) => progress.push(one),
    timers: {
      // Time never passes by itself: the latest callback is kept until `ring` calls it. The
      // running count serves as the handle and also tells how often a timer was set.
      setTimeout: (callback) => ((ring = callback), ++armed),
      // Clearing forgets the callback whatever the handle, after which `ring` does nothing.
      clearTimeout: () => (ring = undefined),
    },
  };
  // Events belong to request 7 unless they bring an id of their own, which wins because it is
  // spread last.
  const say = (event: object) => {
    for (const listener of listeners) listener({ request_id: 7, ...event } as EngineEvent);
  };
  // `setImmediate` comes after the promise steps already queued, so by then the export is past the
  // dialog and the command and is listening. An event sent earlier could go unheard.
  const begun = () => new Promise<void>((resolve) => setImmediate(resolve));
  return { deps, sent, listeners, progress, proposed, say, begun, ring: () => ring?.(), armed: () => armed };
}

const FINISHED = { event: 'export_finished', ok: true, messages: 2, bytes_written: 240, bodies_missing: 1 };
const written = (messages: number) => ({
  event: 'export_progress',
  messages_written: messages,
  messages_total: 2,
  bytes_written: 120,
});

test('an export ends with the engine’s own count, and hears of no other export', async () => {
  const { deps, sent, listeners, progress, proposed, say, begun, armed } = setup();
  // The account id is trimmed before it is sent, while the folder travels exactly as given. In the
  // proposed file name the colon, slash and backslash turn into hyphens, which gives
  // `acc-a-Work-2030-b.mbox`.
  const result = exportMailbox(deps, { accountId: ' acc:a ', folder: 'Work/2030\\b' });
  await begun();
  say({ ...written(9), request_id: 8 });
  say(written(1));
  // The end of a different export, with 9 messages, must neither settle this one nor reach its
  // counts.
  say({ ...FINISHED, request_id: 8, messages: 9 });
  say(FINISHED);
  assert.deepEqual(await result, { ok: true, path: PATH, messages: 2, bytesWritten: 240, bodiesMissing: 1 });
  assert.deepEqual(sent, [
    { command: 'export_mbox', request_id: 7, account_id: 'acc:a', folder: 'Work/2030\\b', dest_path: PATH },
  ]);
  assert.deepEqual(progress, [{ messagesWritten: 1, messagesTotal: 2, bytesWritten: 120 }]);
  // No listener may be left behind. Two timers are set in all, fewer than if each of the four
  // events had set one.
  assert.deepEqual([proposed, listeners.size, armed()], [['acc-a-Work-2030-b.mbox'], 0, 2]);
});

const refused = (reason: string) => ({ ok: false, reason });
const canceled = { ok: false, reason: 'canceled', canceled: true };
/**
 * An undefined event means that the engine says nothing after its answer. In the first three rows
 * that answer already ends the export; in the last, only the timer can.
 */
const endings: [name: string, answer: object | Error, event: object | undefined, result: object][] = [
  ['refuses', { ...ACCEPTED, ok: false, error: 'account_not_found' }, undefined, refused('account_not_found')],
  ['answers with an error', { event: 'error', message: 'x' }, undefined, refused('engine_rejected')],
  ['is gone', new Error('gone'), undefined, refused('engine_unavailable')],
  ['cannot write', ACCEPTED, { ...FINISHED, ok: false, reason: 'write_failed' }, refused('write_failed')],
  ['fails without a word', ACCEPTED, { ...FINISHED, ok: false }, refused('export_failed')],
  ['was told to stop', ACCEPTED, { ...FINISHED, ok: false, reason: 'canceled' }, canceled],
  ['falls silent', ACCEPTED, undefined, refused('engine_stopped')],
];
for (const [name, answer, event, result] of endings) {
  test(`an export whose engine ${name}`, async () => {
    const { deps, listeners, say, begun, ring } = setup(answer);
    const exported = exportMailbox(deps, { accountId: 'a' });
    await begun();
    // Where the export has already failed there may be no timer left, and ringing then changes
    // nothing.
    if (event) say(event);
    else ring();
    assert.deepEqual(await exported, result);
    assert.equal(listeners.size, 0);
  });
}

test('nothing is asked or sent for what cannot be exported', async () => {
  const { deps, sent, proposed } = setup();
  // The blank account is refused as `bad_account` even without an engine, so the input is checked
  // before the engine is looked for.
  const without = { ...deps, enginePort: () => undefined };
  assert.deepEqual(
    [
      await exportMailbox(deps, null),
      await exportMailbox(without, { accountId: ' ' }),
      await exportMailbox(without, { accountId: 'a' }),
      await listAttachments(without, null),
    ],
    ['bad_payload', 'bad_account', 'engine_unavailable', 'engine_unavailable'].map(refused),
  );
  // No path was proposed either: the user is not asked where to save an export that cannot run.
  assert.deepEqual([sent, proposed], [[], []]);
  assert.deepEqual(
    await exportMailbox({ ...deps, dialog: { ...deps.dialog, showSaveDialog: async () => null } }, { accountId: 'a' }),
    canceled,
  );
  assert.deepEqual(sent, []);
});

test('a page of the index is asked for and handed on as it is', async () => {
  const item = {
    account_id: 'acct-a',
    thread_id: 't',
    message_id: 'm',
    attachment_id: '2',
    filename: 'plan.pdf',
    mime_type: 'application/pdf',
    size_bytes: 9,
    subject: null,
    from_email: 'ann@example.com',
    from_name: 'Ann',
    date_ms: 5,
  };
  const { deps, sent } = setup({ event: 'attachment_index_page', ok: true, items: [item], next_cursor: ' c2' });
  // The account id loses its blank, but the cursor ` c1` keeps its own, for it is the engine's
  // value and must return unchanged. The next cursor is passed to the page the same way.
  const answer = await listAttachments(deps, { accountId: ' acct-a', folder: 'inbox', limit: 10, cursor: ' c1' });
  assert.deepEqual(answer, {
    ok: true,
    items: [
      {
        accountId: 'acct-a',
        threadId: 't',
        messageId: 'm',
        attachmentId: '2',
        filename: 'plan.pdf',
        mimeType: 'application/pdf',
        sizeBytes: 9,
        subject: null,
        fromEmail: 'ann@example.com',
        fromName: 'Ann',
        dateMs: 5,
      },
    ],
    nextCursor: ' c2',
  });
  assert.deepEqual(sent, [
    { command: 'list_attachments', request_id: 7, account_id: 'acct-a', folder: 'inbox', limit: 10, cursor: ' c1' },
  ]);
});

test('a list that was asked of an engine which dies comes from the next one, without the wait for its silence', async () => {
  const { deps, sent } = setup({ event: 'attachment_index_page', ok: true, items: [], next_cursor: null });
  // A promise that never settles stands for an engine that dies with the request still open.
  // Without `engineEnded` the list would hang on it.
  const dead = { ...deps.enginePort()!, sendCommand: () => new Promise<never>(() => {}) };
  // Each look for an engine takes the next entry: the dying one, a moment with none, then one that
  // answers. The list has to keep looking past the gap.
  const engines = [dead, undefined, deps.enginePort()];
  const restarting = {
    enginePort: () => engines.shift(),
    // Only the first one dies.
    engineEnded: () => (engines.length === 2 ? Promise.resolve() : new Promise<void>(() => {})),
    engineReturns: async () => engines.length > 0,
  };
  assert.deepEqual(await listAttachments(restarting, {}), { ok: true, items: [], nextCursor: null });
  // Only the live engine records commands, so one entry means it was asked once. The queue is
  // empty by now, and the second list therefore finds no engine and none coming back.
  assert.equal(sent.length, 1);
  assert.deepEqual(await listAttachments(restarting, {}), { ok: false, reason: 'engine_unavailable' });
});

/**
 * The last number is how many commands may have been sent: 0 where the request itself is refused,
 * 1 where the engine was asked. `ACCEPTED` is no index page, so even with `ok: true` it counts as
 * a rejection.
 */
const pages: [request: object, answer: object, reason: string, commands: number][] = [
  [{ limit: 0 }, ACCEPTED, 'bad_limit', 0],
  [{ limit: 201 }, ACCEPTED, 'bad_limit', 0],
  [{ limit: 1.5 }, ACCEPTED, 'bad_limit', 0],
  [{ accountId: ' ' }, ACCEPTED, 'bad_account', 0],
  [{ folder: '' }, ACCEPTED, 'bad_folder', 0],
  [{ cursor: ' ' }, ACCEPTED, 'bad_cursor', 0],
  [{}, ACCEPTED, 'engine_rejected', 1],
  [{}, { event: 'attachment_index_page', ok: false, reason: 'account_not_found' }, 'account_not_found', 1],
  [{}, new Error('gone'), 'engine_unavailable', 1],
];
for (const [request, answer, reason, commands] of pages) {
  test(`the index refuses ${JSON.stringify(request)}: ${reason}`, async () => {
    const { deps, sent } = setup(answer);
    assert.deepEqual([await listAttachments(deps, request), sent.length], [refused(reason), commands]);
  });
}
