/**
 * A connection that is opened when it is first needed, shared, opened again after it was lost, and closed when idle. One
 * whose sign-in is about to end gets no further work.
 */
import type { ImapFlow } from 'imapflow';
import type { Clock } from '../system/clock.ts';
import { isEnding } from '../oauth/accessToken.ts';
import { ServerFailure } from '../types.ts';
import { tokenOf } from './imapClient.ts';

export type Line = ReturnType<typeof createLine>;

export function createLine(
  { after, steadyNow }: Pick<Clock, 'after' | 'steadyNow'>,
  open: () => Promise<ImapFlow>,
  closeAfterMs: number,
) {
  let opening: Promise<ImapFlow> | undefined;
  let users = 0;
  let stayOpen = () => {};

  async function client(attempt = 0): Promise<ImapFlow> {
    // The server lets us in and hangs up at once.
    if (attempt > 2) throw new ServerFailure('offline', 'offline: the server closed the connection');
    const current = opening;
    if (current) {
      const opened = await current;
      const token = tokenOf(opened);
      const isLeft = token !== undefined && isEnding(token, steadyNow());
      if (opened.usable && !isLeft) return opened;
      // What is still under way on it has until then.
      if (isLeft && opening === current) after(token.endsAtMs - steadyNow(), () => opened.close());
    }
    // Several may have waited for the same lost connection; the first of them opens the next one.
    if (opening === current) {
      const next = open();
      opening = next;
      next.catch(() => {
        if (opening === next) opening = undefined;
      });
    }
    return client(attempt + 1);
  }

  function close() {
    stayOpen();
    opening?.then(
      (opened) => opened.close(),
      () => {},
    );
    opening = undefined;
  }

  return {
    close,
    /** Where the server allows no further connection, the work is done over the one that stands in. */
    async use<T>(work: (client: ImapFlow) => Promise<T>, standIn?: ImapFlow): Promise<T> {
      stayOpen();
      users++;
      try {
        const line = await client().catch((error: unknown) => {
          if (standIn?.usable && error instanceof ServerFailure && error.kind === 'throttled') return standIn;
          throw error;
        });
        return await work(line);
      } finally {
        users--;
        if (users === 0) stayOpen = after(closeAfterMs, close);
      }
    },
  };
}
