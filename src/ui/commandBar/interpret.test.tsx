// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, renderHook } from '@testing-library/react';
import { test } from 'vitest';
import type { CommandInterpretResponse, Result } from '../../connector/connector.ts';
import { useInterpret } from './interpret.ts';

const answer = (text: string): Result<CommandInterpretResponse> => ({
  ok: true,
  value: { kind: 'answer', text, confidence: 'high' },
});

test('only the last request is answered, once, and one that fails comes to an end', async () => {
  const pending: PromiseWithResolvers<Result<CommandInterpretResponse>>[] = [];
  const connector = {
    commandInterpret() {
      pending.push(Promise.withResolvers());
      return pending.at(-1)!.promise;
    },
  };
  const { result } = renderHook(() => useInterpret(connector));
  const state = () => result.current.state;
  const ask = (text: string) => act(async () => void result.current.interpret(text));

  await ask('one');
  await ask(' two ');
  // Trimmed, this is the text already on its way, so nothing is sent: `pending` holds two
  // requests, not three.
  await ask('two');
  assert.deepEqual(state(), { status: 'interpreting', nlText: 'two' });
  await act(async () => pending[1]!.resolve(answer('second')));
  // The older answer comes last and is dropped, since its number is 1 and the latest is 2.
  await act(async () => pending[0]!.resolve(answer('first')));
  // A text that has its answer isn't sent again, so `pending[2]` below belongs to 'three'.
  await ask('two');
  assert.deepEqual(state(), { status: 'answer', text: 'second', confidence: 'high' });

  await ask('three');
  await act(async () => pending[2]!.reject(new Error('gone')));
  assert.deepEqual(state(), {
    status: 'error',
    error: { kind: 'upstream', message: 'Tavren couldn’t answer that.' },
  });

  // The failure forgot the text, so the same words go out again, as `pending[3]`.
  await ask('three');
  await ask('  ');
  await act(async () => pending[3]!.resolve(answer('late')));
  // Blank text went back to idle without a request and made the answer to 'three' stale. The four
  // are 'one', 'two' and 'three' twice.
  assert.deepEqual([state(), pending.length], [{ status: 'idle' }, 4]);
});
