/** What the mailbox has loaded: the command bar searches it without a wait. */
import type { ThreadHeader } from '../../engine/mail.ts';
import { createStore } from '../createStore.ts';

export const loadedHeaders = createStore<readonly ThreadHeader[]>([]);
