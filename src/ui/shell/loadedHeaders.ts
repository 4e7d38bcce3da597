/** What the mailbox knows, for the rest of the window. */
import type { ThreadHeader } from '../../engine/mail.ts';
import { createStore } from '../createStore.ts';

/** The command bar searches them without a wait. */
export const loadedHeaders = createStore<readonly ThreadHeader[]>([]);

/** In the Inboxes of all mailboxes. */
export const unreadMail = createStore(0);
