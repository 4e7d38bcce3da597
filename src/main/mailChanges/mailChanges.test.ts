import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { EngineEvent } from '../../engine/events.ts';
import { createExecuteTaskHandler } from './mailChanges.ts';

test('only changes to messages of known accounts reach the engine, and one that cannot get there is answered', async () => {
  const sent: unknown[] = [];
  const published: EngineEvent[] = [];
  const execute = createExecuteTaskHandler({
    port: {
      async sendCommand({ task }) {
        sent.push(task.op);
        if (task.op === 'archive') throw new Error('the engine is gone');
      },
    },
    hasAccount: (accountId) => accountId === 'acc:a',
    publish: (event) => published.push(event),
  });
  const ask = (task: object, account_id = 'acc:a') => {
    const ack = execute({ command: 'execute_task', request_id: 7, account_id, task });
    return ack.accepted ? ack.requestId : ack.rejection.code;
  };
  const star = { op: 'set_starred', message_id: 'm', starred: true };
  assert.deepEqual(
    [
      ask(star),
      ask(star, 'platform:a'),
      ask({ op: 'send_draft', draft_id: 'd', intent: 'x' }),
      ask({ op: 'save_draft', draft_id: 'd', rfc822: '' }),
      ask({ op: 'archive', message_id: 'm' }),
    ],
    [7, 'unknown_account', 'send_draft_forbidden', 'malformed_task', 7],
  );
  await Promise.resolve();
  assert.deepEqual(sent, ['set_starred', 'archive']);
  assert.deepEqual(published, [
    { event: 'task_result', request_id: 7, ok: false, error: 'dispatch_failed: the engine is gone' },
  ]);
});
