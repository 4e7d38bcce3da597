/** What the user does to mail: at once on the screen, then at the engine, and back again where that fails. */
import type { AccountId } from '../../../engine/accounts.ts';
import type { FolderRole } from '../../../engine/mail.ts';
import type { MailTasks } from '../../mailTasks.ts';
import type { ThreadMessageResolver } from '../data/threadRefs.ts';
import type { ThreadRowVM } from '../viewModels.ts';

export interface TriagePorts {
  tasks: Pick<MailTasks, 'run'>;
  resolveMessages: ThreadMessageResolver;
  /** The conversation as the lists have it, without pending changes. */
  rowOf(threadId: string): ThreadRowVM | undefined;
  /** The folder that the list shows; null in a view or a search, where mail may lie anywhere. */
  listFolder(): FolderRole | null;
  /** Tells one list from another. */
  listKey(): string;
  openThread: { id(): string | null; open(threadId: string): void; close(): void };
  activeAccountId(): AccountId | null;
}
