/**
 * Says what has happened to whoever can't see it, while the keyboard stays where it is. A region that comes with its words is
 * often not read out, so this one is always there.
 */
import { useEffect, useSyncExternalStore } from 'react';
import { createStore } from '../createStore.ts';

interface Announcement {
  id: number;
  text: string;
}

/** Long enough to be noticed. Afterwards nobody is to come across it and take it for news. */
const STALE_MS = 5000;

let lastId = 0;
const said = createStore<readonly Announcement[]>([]);

export const announce = (text: string): void => said.set([...said.snapshot(), { id: ++lastId, text }]);
/** Somebody else sits here now. */
export const forgetSaid = (): void => said.set([]);

export function Announcer() {
  const announcements = useSyncExternalStore(said.subscribe, said.snapshot);
  const newest = announcements.at(-1)?.id;
  useEffect(() => {
    if (newest === undefined) return undefined;
    const timer = setTimeout(() => said.set(said.snapshot().filter(({ id }) => id > newest)), STALE_MS);
    return () => clearTimeout(timer);
  }, [newest]);
  return (
    <div className="tavren-visually-hidden" role="status" aria-atomic="false">
      {announcements.map(({ id, text }) => (
        <p key={id}>{text}</p>
      ))}
    </div>
  );
}
