import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'vitest';
import type { ExecuteTaskCommand } from '../../../bridge/gates.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { createLetters } from '../letters/letters.ts';
import { createMailChanges } from './mailChanges.ts';

interface Situation {
  isEngineRunning?: boolean;
  failure?: string;
  answer?: (task: ExecuteTaskCommand['task']) => Promise<boolean>;
}

function setUp({ isEngineRunning = true, failure, answer = async () => true }: Situation = {}) {
  const sent: ExecuteTaskCommand['task'][] = [];
  const published: EngineEvent[] = [];
  const ended = new Set<string>();
  const letters = createLetters({ windows: () => [], wasHandedOver: () => undefined });
  letters.follow((accountId, draftId) => ended.add(`${accountId} ${draftId}`));
  const change = createMailChanges({
    port: {
      async sendCommand({ request_id, task }) {
        sent.push(task);
        if (failure) throw new Error(failure);
        return { event: 'task_result', request_id, ok: await answer(task), error: null };
      },
    },
    isEngineRunning: () => isEngineRunning,
    hasAccount: (accountId) => accountId === 'acc:a',
    letters,
    fillStagedFiles: async (rfc822) =>
      rfc822.includes('lost') ? null : rfc822.replace(/tavren-staged-file:.*/, 'QUJD'),
    publishOutcome: (event) => published.push(event),
  });
  const ask = async (task: object, account_id = 'acc:a', command = 'execute_task') => {
    const ack = await change({ command, request_id: 7, account_id, task });
    return ack.accepted ? ack.requestId : ack.rejection.code;
  };
  return { change, ask, sent, published, letters, ended };
}

const star = { op: 'set_starred', message_id: 'm', starred: true };
const save = (draftId: string) => ({ op: 'save_draft', draft_id: draftId, rfc822: 'Subject: x\r\n\r\nx' });

test('only changes to mail of known accounts reach the engine, and a send never does', async () => {
  const { ask, sent, published } = setUp();
  assert.deepEqual(
    [
      await ask(star),
      await ask({ op: 'create_folder', name: 'Trips' }),
      await ask(star, 'platform:a'),
      await ask({ op: 'send_draft', draft_id: 'd', intent: 'x' }),
      await ask({ op: 'format_disk' }),
      await ask(star, 'acc:a', 'remove_account'),
    ],
    [7, 7, 'unknown_account', 'send_draft_forbidden', 'malformed_task', 'not_execute_task'],
  );
  assert.deepEqual([sent.map(({ op }) => op), published], [['set_starred', 'create_folder'], []]);
});

test('without an engine every change is refused, and a send still for its own reason', async () => {
  const { change, ask, sent } = setUp({ isEngineRunning: false });
  assert.equal(await ask({ op: 'send_draft', draft_id: 'd', intent: 'x' }), 'send_draft_forbidden');
  assert.deepEqual(await change({ command: 'execute_task', request_id: 7, account_id: 'acc:a', task: star }), {
    accepted: false,
    rejection: { code: 'malformed_task', message: 'no live engine running' },
  });
  assert.deepEqual(sent, []);
});

test('a change that cannot be handed over is answered all the same', async () => {
  const { ask, published } = setUp({ failure: 'engine not running (phase=backoff)' });
  assert.equal(await ask(star), 7);
  const error = 'dispatch_failed: engine not running (phase=backoff)';
  assert.deepEqual(published, [{ event: 'task_result', request_id: 7, ok: false, error }]);
});

test('a draft that is being sent keeps the content that was confirmed', async () => {
  const { ask, letters } = setUp();
  const stop = letters.begin('acc:a', 'd-1', 'leaving');
  assert.deepEqual([await ask(save('d-1')), await ask(save('d-2'))], ['send_draft_forbidden', 7]);
  // Nor does it go before it has left.
  assert.equal(await ask({ op: 'discard_draft', draft_id: 'd-1' }), 'send_draft_forbidden');
  stop();
  assert.equal(await ask(save('d-1')), 7);
});

test('a version of a draft that is on its way does not bring it back once it was thrown away', async () => {
  const engine = Promise.withResolvers<boolean>();
  const { ask, ended } = setUp({ answer: async ({ op }) => op !== 'discard_draft' || engine.promise });
  const discard = { op: 'discard_draft', draft_id: 'd-1' };
  assert.deepEqual([await ask(discard), await ask(save('d-1'))], [7, 'send_draft_forbidden']);
  // The engine keeps the copy, so its writer may go on.
  engine.resolve(false);
  await new Promise(setImmediate);
  assert.deepEqual([await ask(save('d-1')), [...ended]], [7, []]);

  const willing = setUp();
  await willing.ask(discard);
  await new Promise(setImmediate);
  assert.deepEqual([await willing.ask(save('d-1')), [...willing.ended]], ['send_draft_forbidden', ['acc:a d-1']]);
});

test('a letter for the cloud is thrown away without an engine, unless it is being sent', async () => {
  const { ask, letters, published, ended } = setUp({ isEngineRunning: false });
  const discard = { op: 'discard_draft', draft_id: 'd-1' };
  const stop = letters.begin('platform:7', 'd-1', 'leaving');
  assert.equal(await ask(discard, 'platform:7'), 'send_draft_forbidden');
  stop();
  assert.equal(await ask(discard, 'platform:7'), 7);
  assert.deepEqual(
    [published, [...ended]],
    [[{ event: 'task_result', request_id: 7, ok: true, error: null }], ['platform:7 d-1']],
  );
});

test('a draft is saved with the files behind its marks, or not at all', async () => {
  const { ask, sent } = setUp();
  const sha256 = 'a'.repeat(64);
  const rfc822 = `Content-Transfer-Encoding: base64\r\n\r\ntavren-staged-file:${sha256}\r\n`;
  const claims = [{ name: 'a.txt', sha256 }];
  assert.equal(await ask({ ...save('d'), rfc822, staged_attachments: claims }), 7);
  assert.equal(await ask({ ...save('d'), rfc822, staged_attachments: [...claims, ...claims] }), 'malformed_task');
  assert.equal(await ask({ ...save('d'), rfc822: 'lost' }), 'malformed_task');
  const filled = 'Content-Transfer-Encoding: base64\r\n\r\nQUJD\r\n';
  assert.deepEqual(sent, [{ ...save('d'), rfc822: filled }]);
});

test('a large draft is checked in small turns, and what follows it waits', async () => {
  const { ask, sent } = setUp();
  const file = Buffer.alloc(12_000_000, 'tavren');
  const text = file.toString('base64').replace(/.{76}/g, '$&\r\n');
  const rfc822 = `Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Transfer-Encoding: base64\r\n\r\n${text}\r\n--b--`;
  const claims = [{ name: 'a.bin', sha256: createHash('sha256').update(file).digest('hex') }];
  const saved = ask({ ...save('d'), rfc822, staged_attachments: claims });
  const discarded = ask({ op: 'discard_draft', draft_id: 'd' });
  assert.equal(await ask(star), 7);
  assert.deepEqual(await Promise.all([saved, discarded]), [7, 7]);
  assert.deepEqual(
    sent.map(({ op }) => op),
    ['set_starred', 'save_draft', 'discard_draft'],
  );
});
