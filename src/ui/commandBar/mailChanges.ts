/** The two ways in which the command bar changes mail, and what it says when that fails. */
import type { AccountId } from '../../engine/accounts.ts';
import { PARTLY_EMPTIED, plainWords } from '../../engine/failures.ts';
import { executeTaskCommand } from '../../engine/tasks.ts';
import type { AccountRouteMap } from '../accountsHub/accountRoutes.ts';
import { nextRequestId } from '../bridge/requestIds.ts';
import { isPlatformAccountId } from '../mailbox/accountLoad.ts';
import { READ_ONLY } from '../mailbox/triage/refusals.ts';
import type { CommandSink } from '../mailTasks.ts';
import { toasts } from '../toast/toasts.ts';
import { commandBar } from './commandBarStore.ts';
import { executeLocalMailAction, type LocalActionOutcome, type LocalMailAction } from './localActions.ts';

const SLOW_MS = 5000;

/**
 * The type demands a sentence for each status except the two on which `runLocalAction` returns
 * before it looks here.
 */
const FAILURES: Record<Exclude<LocalActionOutcome['status'], 'dispatched' | 'cancelled'>, string> = {
  unrecognised: 'Tavren didn’t understand that. Nothing was changed.',
  no_target: 'No message is open. Nothing was changed.',
  no_account: 'No mailbox is open. Nothing was changed.',
  no_engine: 'The mail engine isn’t there. Nothing was changed.',
};

export interface MailChangesPorts {
  sink: CommandSink | undefined;
  routes: AccountRouteMap;
}

/**
 * Where the account has a row, the row decides: the 'platform' route is read-only even if
 * `writable` is set. Without a row, the id alone has to do.
 */
function isReadOnly(accountId: AccountId, routes: AccountRouteMap): boolean {
  const row = routes[accountId];
  return row ? row.route === 'platform' || !row.writable : isPlatformAccountId(accountId);
}

function tellFailure(error: unknown): void {
  const words = error instanceof Error ? error.message.trim() : '';
  // Has to be checked first: here part of the Trash is gone, and the sentences below would say
  // that the change was not applied.
  if (words.startsWith(PARTLY_EMPTIED)) {
    toasts.danger(`Not everything was deleted: ${words.slice(PARTLY_EMPTIED.length)}`);
    return;
  }
  const reason = plainWords(words);
  toasts.danger(reason ? `That change was not applied: ${reason}` : 'That change was not applied.');
}

/** The bar closes once the command is on its way: its outcome may take as long as the server does. */
const handOverTo =
  (sink: CommandSink): CommandSink =>
  async (command) => {
    // Called before the bar closes but awaited after it, so that the command is under way and the
    // bar doesn't wait for its outcome.
    const outcome = sink(command);
    commandBar.close();
    const ack = await outcome;
    // A refusal comes as an ordinary answer. Thrown here, it reaches `tellFailure` the same way as
    // a call that rejects. A missing ack counts as success.
    if (ack?.accepted === false) throw new Error(ack.rejection.message);
    return ack;
  };

export async function emptyTrash(accountId: AccountId, { sink, routes }: MailChangesPorts): Promise<void> {
  if (!sink || !accountId) return;
  if (isReadOnly(accountId, routes)) {
    toasts.info(READ_ONLY);
    return commandBar.close();
  }
  // An outcome within 5 seconds clears this before it shows; a slower one finds the user already
  // told.
  const timer = setTimeout(() => toasts.info('The mail server takes long to empty the Trash. It goes on.'), SLOW_MS);
  try {
    await handOverTo(sink)(executeTaskCommand(accountId, nextRequestId(), { op: 'empty_trash' }));
  } catch (error) {
    tellFailure(error);
  }
  // Reached after success and failure alike, since the catch doesn't throw again. Without it the
  // notice would still appear after the outcome.
  clearTimeout(timer);
}

/** The click that chose it, or the button that confirmed it, was the user's yes. */
export async function runLocalAction(
  action: LocalMailAction,
  accountId: AccountId,
  { sink, routes }: MailChangesPorts,
): Promise<void> {
  if (isReadOnly(accountId, routes)) {
    toasts.info(READ_ONLY);
    return commandBar.close();
  }
  try {
    // A missing sink is passed on as missing, not wrapped, so that it comes back as 'no_engine'.
    // 'dispatched' comes back once the sink has answered, not when the command leaves.
    const { status } = await executeLocalMailAction(
      { sink: sink && handOverTo(sink), accountId: () => accountId, confirm: () => true, nextRequestId },
      action,
    );
    // A dispatched command has already closed the bar through `handOverTo`.
    if (status === 'cancelled' || status === 'dispatched') return;
    toasts.danger(FAILURES[status]);
  } catch (error) {
    tellFailure(error);
  }
  // Needed for outcomes that end before the sink is called, such as 'no_target': nothing has
  // closed the bar for them yet.
  commandBar.close();
}
