/** One key that reaches everything: what is typed here finds mail, runs commands and asks the assistant. */
import type { TavrenConnector } from '../../connector/connector.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import { useAccountRoutes } from '../accountsHub/accountRoutes.ts';
import type { CommandSink } from '../mailTasks.ts';
import { useCommandBarState } from './commandBarStore.ts';
import type { CommandAvailability, CommandHost } from './commands.ts';
import { CommandPanel } from './CommandPanel.tsx';
import type { MailboxSearchPort } from './mailboxSearch.ts';

export interface CommandBarProps {
  connector: Pick<TavrenConnector, 'commandInterpret'>;
  /** Already loaded, for results without a wait. */
  headers: readonly ThreadHeader[];
  ctx: CommandHost;
  /** Goes to the assistant along with a request. */
  appContext?: Record<string, string>;
  /** Without it only the loaded headers are searched. */
  searchPort?: MailboxSearchPort | null;
  /** Whose Trash is emptied; without it that of the first header's account. */
  accountId?: AccountId;
  accountLabel?: string;
  emptyTrashSink?: CommandSink;
  /** Whether what the assistant proposes could be carried out. */
  canCommitActions?: boolean;
  availability?: CommandAvailability;
}

export function CommandBar(props: CommandBarProps) {
  const routes = useAccountRoutes();
  return useCommandBarState() && <CommandPanel {...props} routes={routes} />;
}
