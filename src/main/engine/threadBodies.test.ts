/*
 * Runs the handler that fetches missing message bodies of a conversation through a table of cases.
 * Each case gives the stored messages before and after the request, the engine's answer and the
 * expected result. The loop at the end builds a fake store and a fake engine port from these, then
 * compares both the outcome and the command that was sent.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { ClientCommand } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { UNFINISHED } from '../../engine/failures.ts';
import type { MessageModel } from '../../engine/mail.ts';
import { createEnsureThreadBodiesHandler, ENSURE_BODIES_COPY } from './threadBodies.ts';

type Stored = Partial<MessageModel>;
const message = (changes: Stored = {}) =>
  ({ message_id: 'm', account_id: 'acc:a', body_html: null, body_text: null, ...changes }) as MessageModel;

const withText = { body_text: 'hello' };
/**
 * Has a text and is still fetched again, unless `body_rev` is set as in the case `new Gmail text`.
 */
const gmail = { message_id: 'gml/1', body_text: 'hello' };
const messages = (...returned: Stored[]): EngineEvent => ({
  event: 'messages',
  request_id: 1,
  messages: returned.map(message),
});
const refused = (error: string): EngineEvent => ({ event: 'task_result', request_id: 1, ok: false, error });

interface Case {
  name: string;
  /** The conversation in the store before the engine was asked, and afterwards. */
  before: Stored[] | Error;
  after?: Stored[];
  answer?: EngineEvent | Error;
  /**
   * An object is the whole outcome. A string is a failure: its reason, then perhaps a space and
   * the detail in brackets.
   */
  result: object | string;
}

const downloaded = (fetched: number, pending: number) => ({ ok: true, fetched, pending });

/**
 * `fetched` counts the messages in the answer and `pending` those still without a body. In `one
 * stored` two come back and one of them is stored, which gives 2 and 1. An empty text counts as a
 * body, null does not.
 */
const cases: Case[] = [
  { name: 'complete', before: [withText, { body_text: '' }], result: downloaded(0, 0) },
  { name: 'both stored', before: [{}, {}], after: [withText, withText], answer: messages(), result: downloaded(0, 0) },
  { name: 'one stored', before: [{}], after: [withText, {}], answer: messages({}, {}), result: downloaded(2, 1) },
  { name: 'nothing stored', before: [], answer: messages(withText), result: downloaded(1, 0) },
  { name: 'old Gmail text', before: [gmail], after: [gmail], answer: messages(gmail), result: downloaded(1, 0) },
  { name: 'new Gmail text', before: [{ ...gmail, body_rev: 1 }], result: downloaded(0, 0) },
  { name: 'read through the cloud', before: [{ account_id: 'platform:7' }], result: 'unsupported' },
  { name: 'no store', before: new Error('closed'), result: 'unsupported' },
  { name: 'no engine', before: [{}], result: 'error (the mail engine is not running)' },
  { name: 'slow', before: [{}], answer: new Error('timed out'), result: 'offline (timed out)' },
  { name: 'still under way', before: [{}, withText], answer: refused(UNFINISHED), result: downloaded(0, 1) },
  { name: 'offline', before: [{}], answer: refused('offline: no: route'), result: 'offline (no: route)' },
  { name: 'signed out', before: [{}], answer: refused('auth_required: expired'), result: 'auth_required (expired)' },
  { name: 'gone', before: [{}], answer: refused('not_found: 404'), result: 'not_found (404)' },
  { name: 'broken', before: [{}], answer: refused('error: disk I/O'), result: 'error (error: disk I/O)' },
  { name: 'wordless', before: [{}], answer: refused(''), result: 'error' },
  {
    name: 'confused',
    before: [{}],
    answer: { event: 'accounts', request_id: 1, accounts: [] },
    result: 'error (unexpected engine response: accounts)',
  },
];

for (const { name, before, after = [], answer, result } of cases) {
  test(`bodies of a conversation: ${name}`, async () => {
    // The first read takes `before`, the second `after`, and further ones find nothing.
    const reads = [before, after];
    const sent: ClientCommand[] = [];
    const ensureThreadBodies = createEnsureThreadBodiesHandler({
      async readThread() {
        const stored = reads.shift() ?? [];
        if (stored instanceof Error) throw stored;
        return stored.map(message);
      },
      isReadable: (accountId) => accountId === 'acc:a',
      // Without an answer there is no port, as when no engine runs. `complete` succeeds all the
      // same, so it needs none.
      port: () =>
        answer && {
          async sendCommand(command) {
            sent.push(command);
            if (answer instanceof Error) throw answer;
            return answer;
          },
        },
      nextId: () => 1,
    });
    const outcome = await ensureThreadBodies('t');
    if (typeof result === 'string') {
      // Splits at the first space only: `offline (no: route)` gives `offline` and `(no: route)`. A
      // lone `error` leaves the detail undefined.
      const [reason, detail] = result.split(/ (.*)/s) as [keyof typeof ENSURE_BODIES_COPY, string?];
      const said = ENSURE_BODIES_COPY[reason] + (detail ? ` ${detail}` : '');
      assert.deepEqual(outcome, { ok: false, reason, message: said });
    } else {
      assert.deepEqual(outcome, result);
    }
    // The account is taken from the stored messages, so a conversation with none is requested
    // without it.
    const account = Array.isArray(before) && before.length > 0 ? { account_id: 'acc:a' } : {};
    assert.deepEqual(sent, answer ? [{ command: 'fetch_thread', request_id: 1, thread_id: 't', ...account }] : []);
  });
}
