/*
 * Checks that a question asked too early waits for the assistant instead of failing.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { disconnectedConnector, type TavrenConnector } from '../../connector/connector.ts';
import { anyAssistant, assistantOfPage } from './aiConnector.ts';

test('a question right after a start is answered by the assistant that is found then', async () => {
  const answer = { ok: true, value: { kind: 'answer', text: 'At nine.', confidence: 'high' } } as const;
  const connector: TavrenConnector = { ...disconnectedConnector(), commandInterpret: async () => answer };
  // Not awaited yet: isKnown is still false, so the call waits until the store is set below.
  const asked = anyAssistant.commandInterpret({ nlText: 'When?' });
  assistantOfPage.set({ ...assistantOfPage.snapshot(), connector, isKnown: true });
  assert.deepEqual(await asked, answer);
  // Known, but without a connector: the question now goes to the disconnected one, which refuses
  // it.
  assistantOfPage.set({ entitlements: [], hasCloud: false, isKnown: true });
  assert.equal((await anyAssistant.commandInterpret({ nlText: 'When?' })).ok, false);
});
