/** What can go wrong on order with a route of the stand-in cloud. */
import { setTimeout as sleep } from 'node:timers/promises';
import { refusal, type Answer } from './routes.ts';

export type Fault =
  | 'none'
  /** Takes the request, does nothing and never answers. */
  | 'silent'
  /** Does nothing and says what is no JSON, as the network of a hotel does. */
  | 'garbled'
  /** Begins to answer and never ends. */
  | 'endless'
  /** The line is cut: nothing was done. */
  | 'cut_before'
  /** All was done, and nobody hears of it. */
  | 'cut_after'
  | { slowMs: number }
  /** Does nothing. `retryAfter` as in the header: seconds or a date. */
  | { status: number; retryAfter?: string }
  /** Does its work and says something else; it gets what it would have said. */
  | { says: (body: never) => unknown };

/** Nothing where the line is to be cut, and a promise without end where nobody is to hear anything. */
export async function answerBadly(
  fault: Fault,
  work: () => Promise<Answer>,
  isOver: AbortSignal,
): Promise<Answer | undefined> {
  if (fault === 'none') return work();
  if (fault === 'silent') return new Promise(() => {});
  if (fault === 'garbled') return { status: 200, body: '<html>Welcome to this hotel</html>' };
  if (fault === 'endless')
    return { status: 200, body: withoutEnd(isOver), headers: { 'content-type': 'application/json' } };
  if (fault === 'cut_before') return undefined;
  if (fault === 'cut_after') {
    await work();
    return undefined;
  }
  if ('slowMs' in fault) {
    await sleep(fault.slowMs);
    return work();
  }
  if ('says' in fault) {
    const answer = await work();
    return { ...answer, body: fault.says(answer.body as never) };
  }
  const { status, retryAfter } = fault;
  return { ...refusal(status, 'on_order'), headers: retryAfter === undefined ? {} : { 'retry-after': retryAfter } };
}

async function* withoutEnd(isOver: AbortSignal) {
  yield '{"data":{"items":[';
  const piece = '{"id":0},'.repeat(7000);
  while (!isOver.aborted) {
    yield piece;
    await sleep(1);
  }
}
