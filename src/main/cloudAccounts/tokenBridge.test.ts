/*
 * Drives the token bridge with a hand-made engine port and an API whose answers the test releases
 * one by one, so that order and timing are under its control. Questions go in through the
 * listeners, paths pile up in a map, and the commands sent back are collected in the order in
 * which they were answered. The second test calls the revocation directly and records the paths it
 * deletes.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { ClientCommand } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import type { PlatformGetResult } from '../auth/platformApiClient.ts';
import { until } from '../../../tools/until.ts';
import { BrokeredTokenBridge, revokeBrokeredAccess } from './tokenBridge.ts';

test('each question of the engine for a token gets one answer, as soon as the cloud has it', async () => {
  const answers: ClientCommand[] = [];
  // Holds the resolver of each pending request by its path, in the order of asking.
  const asked = new Map<string, (answer: PlatformGetResult) => void>();
  const listeners = new Set<(event: EngineEvent) => void>();
  const bridge = new BrokeredTokenBridge(
    {
      onEvent: (listener) => (listeners.add(listener), () => void listeners.delete(listener)),
      async sendCommand(command) {
        answers.push(command);
        // The command is recorded before this rejection, which the bridge has to swallow;
        // otherwise it would surface as an unhandled rejection.
        throw new Error('the engine has gone');
      },
    },
    { get: (path) => new Promise((answer) => asked.set(path, answer)) },
  );
  const ask = (account_id: string, request_id: unknown) => {
    for (const listener of listeners) listener({ event: 'token_request', account_id, request_id } as EngineEvent);
  };
  bridge.start();
  // A second start must not subscribe again, or each question would be answered twice.
  bridge.start();
  assert.deepEqual([listeners.size, bridge.isRunning], [1, true]);

  ask('platform:1', 1);
  ask('platform:2', 2);
  ask('platform:3', 3);
  // A request id that is a string is dropped without a request or an answer.
  ask('platform:4', '5');
  ask('acc:ada@mail.example', 4);
  assert.deepEqual(
    [...asked.keys()],
    [1, 2, 3].map((id) => `/api/v1/providers/accounts/${id}/access-token`),
  );
  const [first, second, third] = asked.values();
  // Stopping ends only the subscription; the three requests under way are still answered below.
  bridge.stop();
  assert.deepEqual([listeners.size, bridge.isRunning], [0, false]);
  third!({ ok: true, data: { access_token: '  ' } });
  second!({ ok: true, data: { access_token: ' fresh ' } });
  // Three, because the local account was refused without a request and so was answered before
  // these two.
  await until('two are answered', () => answers.length === 3);
  first!({ ok: false, reason: 'http_503' });
  await until('all are answered', () => answers.length === 4);
  const provided = (account_id: string, request_id: number, token: string | null, error: string | null) => ({
    command: 'provide_token',
    account_id,
    request_id,
    token,
    error,
  });
  assert.deepEqual(answers, [
    provided('acc:ada@mail.example', 4, null, 'not_platform_account'),
    provided('platform:3', 3, null, 'empty_token'),
    provided('platform:2', 2, 'fresh', null),
    provided('platform:1', 1, null, 'http_503'),
  ]);
});

test('what the user allowed at a provider is ended for a mailbox of the cloud alone', async () => {
  const deleted: string[] = [];
  const api = (answer: PlatformGetResult) => ({
    async delete(path: string) {
      deleted.push(path);
      return answer;
    },
  });
  assert.deepEqual(await revokeBrokeredAccess('platform:7', api({ ok: true, data: {} })), { ok: true });
  const missing = { ok: false, reason: 'http_404' } as const;
  // The result carries only ok and reason; retryAfterSeconds is left behind.
  assert.deepEqual(await revokeBrokeredAccess('platform:8', api({ ...missing, retryAfterSeconds: null })), missing);
  assert.deepEqual(await revokeBrokeredAccess('acc:8', api(missing)), { ok: false, reason: 'not_platform_account' });
  assert.deepEqual(deleted, ['/api/v1/providers/7', '/api/v1/providers/8']);
});
