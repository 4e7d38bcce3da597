/*
 * Checks how openRoad fails on bad answers and bad addresses, with the global fetch replaced. Each
 * case asks once and comes back as one string, the number of fetches and then the failure's
 * message, so that one pattern can check both.
 */
import assert from 'node:assert/strict';
import { afterEach, test, vi } from 'vitest';
import type { AccountSession } from '../types.ts';
import { ANYTHING, openRoad } from './road.ts';

afterEach(() => void vi.restoreAllMocks());

/** What the engine says after each answer of Microsoft's. */
async function failureAfter(answer: () => Response, address = 'https://graph.microsoft.com/v1.0/me'): Promise<string> {
  const fetched = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => answer());
  const forInterface = { current: async () => ({ text: 'eyJ0.secret' }) };
  const config = { oauth: { mode: 'standalone', provider: 'm365' } };
  // The first pause would be 400 × 2 = 800 ms, which is past these 500, so even a lost answer is
  // not asked for again.
  const road = openRoad({ config, tokens: { forInterface } } as unknown as AccountSession, 500)!;
  const failure = await road.ask(address, ANYTHING).catch((error: Error) => error.message);
  return `${fetched.mock.calls.length} ${String(failure)}`;
}

test('an answer without end, a token in a refusal and the address of a stranger do no harm', async () => {
  let sentBytes = 0;
  const endless = new ReadableStream({
    pull(controller) {
      sentBytes += 2 ** 20;
      controller.enqueue(new Uint8Array(2 ** 20));
    },
  });
  assert.match(await failureAfter(() => new Response(endless)), /^1 .*cannot be understood/);
  // Reading ends at the 33rd MiB, one above the limit; 64 leaves room for what is pulled ahead.
  assert.ok(sentBytes < 2 ** 26);

  const refusal = { error: { message: 'Bad header: Bearer eyJ0.secret' } };
  const refused = await failureAfter(() => Response.json(refusal, { status: 400 }));
  assert.match(refused, /Graph HTTP 400: Bad header: Bearer …$/);

  // The spy still counts the two fetches above, and ^0 needs a fresh one.
  vi.restoreAllMocks();
  for (const address of ['https://graph.microsoft.com.eve.test/', 'http://graph.microsoft.com/', 'nowhere']) {
    assert.match(await failureAfter(() => Response.json({}), address), /^0 .*cannot be understood/);
  }
});
