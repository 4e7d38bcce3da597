/**
 * Right after the start nobody knows yet what the user has muted and who matters: pages keep that, and the first one is still
 * loading. News of a mailbox waits for it, but not for long.
 */
import type { EventOf } from '../../engine/events.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import type { ViewPrefs } from '../settings/viewPrefs.ts';

const LONGEST_WAIT_MS = 10_000;

type EngineEvents = Pick<EngineCommandPort, 'onEvent'>;

export function untilMutesAreKnown(
  engine: EngineEvents,
  viewPrefs: Pick<ViewPrefs, 'isKnown' | 'onTaken'>,
): EngineEvents {
  return {
    onEvent(listener) {
      let waiting: EventOf<'delta'>[] = [];
      let isOver = false;
      function release(isReady: (event: EventOf<'delta'>) => boolean): void {
        const ready = waiting.filter(isReady);
        waiting = waiting.filter((event) => !isReady(event));
        ready.forEach(listener);
      }
      const stopPrefs = viewPrefs.onTaken((accountId) => release(({ account_id }) => account_id === accountId));
      const timer = setTimeout(() => {
        isOver = true;
        release(() => true);
      }, LONGEST_WAIT_MS);
      const stopEvents = engine.onEvent((event) => {
        if (event.event === 'delta' && !isOver && !viewPrefs.isKnown(event.account_id)) waiting.push(event);
        else listener(event);
      });
      return () => {
        clearTimeout(timer);
        stopPrefs();
        stopEvents();
      };
    },
  };
}
