/** Carries where the command bar wants to go to the mailbox, which is no relative of its. */
import { createBus } from '../createBus.ts';

export type NavBusEvent = { threadId: string; searchTerm: null } | { threadId: null; searchTerm: string };

const bus = createBus<NavBusEvent>();

export const navBus = {
  openThread: (threadId: string) => bus.publish({ threadId, searchTerm: null }),
  openSearch: (searchTerm: string) => bus.publish({ threadId: null, searchTerm }),
  subscribe: bus.subscribe,
  reset: bus.clear,
};
