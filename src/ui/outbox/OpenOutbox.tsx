/** The Outbox while it is open, for whoever on the page opens it. */
import { useSyncExternalStore } from 'react';
import { createStore } from '../createStore.ts';
import { ErrorBoundary } from '../design/ErrorBoundary.tsx';
import { later } from '../later.tsx';

const OutboxOverlay = later(async () => (await import('./OutboxOverlay.tsx')).OutboxOverlay);

const place = createStore({ isOpen: false, visits: 0 });
const show = (isOpen: boolean) => place.set({ isOpen, visits: place.snapshot().visits + 1 });

export const outboxPlace = {
  isOpen: () => place.snapshot().isOpen,
  /** Another number whenever it opens or closes: then its letters are worth another count. */
  visits: () => place.snapshot().visits,
  subscribe: place.subscribe,
  open: () => show(true),
  close: () => outboxPlace.isOpen() && show(false),
};

export function OpenOutbox() {
  const { isOpen, visits } = useSyncExternalStore(place.subscribe, place.snapshot);
  if (!isOpen) return null;
  return (
    <ErrorBoundary label="Outbox">
      {/* Asked for again, it comes to the top of whatever was opened over it. */}
      <OutboxOverlay key={visits} onClose={outboxPlace.close} />
    </ErrorBoundary>
  );
}
