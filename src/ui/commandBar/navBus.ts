/** Carries where the command bar wants to go to the mailbox, which is no relative of its. */
import { createBus } from '../createBus.ts';

export type NavBusEvent =
  | { threadId: string; searchTerm: null; foundBy?: string | undefined }
  | { threadId: null; searchTerm: string; foundBy?: never };

const bus = createBus<NavBusEvent>();

export const navBus = {
  openThread: (threadId: string, foundBy?: string) =>
    bus.publish({ threadId, searchTerm: null, ...(foundBy !== undefined && { foundBy }) }),
  openSearch: (searchTerm: string) => bus.publish({ threadId: null, searchTerm }),
  subscribe: bus.subscribe,
  reset: bus.clear,
};
