import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'vitest';
import type { ExecuteTaskCommand } from '../../../bridge/gates.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { createMailChanges } from './mailChanges.ts';

function setUp({ isEngineRunning = true, failure }: { isEngineRunning?: boolean; failure?: string } = {}) {
  const sent: ExecuteTaskCommand['task'][] = [];
  const published: EngineEvent[] = [];
  const locked = new Set<string>();
  const change = createMailChanges({
    port: {
      async sendCommand({ task }) {
        sent.push(task);
        if (failure) throw new Error(failure);
      },
    },
    isEngineRunning: () => isEngineRunning,
    hasAccount: (accountId) => accountId === 'acc:a',
    isDraftLocked: (accountId, draftId) => locked.has(`${accountId} ${draftId}`),
    publishDispatchFailure: (event) => published.push(event),
  });
  const ask = async (task: object, account_id = 'acc:a', command = 'execute_task') => {
    const ack = await change({ command, request_id: 7, account_id, task });
    return ack.accepted ? ack.requestId : ack.rejection.code;
  };
  return { change, ask, sent, published, locked };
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
  const { ask, locked } = setUp();
  locked.add('acc:a d-1');
  assert.deepEqual([await ask(save('d-1')), await ask(save('d-2'))], ['send_draft_forbidden', 7]);
  locked.clear();
  assert.equal(await ask(save('d-1')), 7);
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
