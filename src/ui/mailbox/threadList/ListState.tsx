/** What stands in the list where rows would, and above them where a mailbox is missing among them. */
import { useRef, useState } from 'react';
import { reconsentCopy } from '../../accounts/connectFailures.ts';
import { EmptyMailboxCta } from '../../accounts/EmptyMailboxCta.tsx';
import { beginAccountReconsent, type ReconsentAccount } from '../../accounts/reconsent.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import { CONTINUE_IN_BROWSER, signInCopy, useSignInAgain } from '../../accounts/useSignInAgain.ts';
import { Button, type ButtonProps } from '../../design/Button.tsx';
import { useFocusHeir } from '../../design/focusHeir.ts';
import { ListStatus } from '../../design/ListStatus.tsx';
import { deviceNoun } from '../../deviceNoun.ts';
import { DirectedIcon } from '../../graphics/direction.tsx';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import { signInToTavren } from '../../tavrenSession/OpenTavrenAccount.tsx';
import type { ReadFailureKind } from '../accountLoad.ts';
import { EmptyState, ErrorState, GreyRows, ListSkeleton } from '../MailStates.tsx';
import { conditionOfList, unreadMailboxes, type ListFacts, type UnreadMailbox } from './listCondition.ts';
import { listFilterEmptyMessage } from './listFilters.ts';

/**
 * Puts into words and buttons why a mail list has no rows, or why some mailboxes are missing or
 * out of date in one that has. ListState stands in for the rows and draws the single condition
 * that conditionOfList finds in the facts. The other three go with rows: MailboxFailure and
 * OldMailboxes share the failed mailboxes between them by whether any of their rows is listed, and
 * MissingRest tells of older mail that couldn't be loaded. They render nothing when no mailbox
 * concerns them, and they take their wording from the kind of failure.
 */
export interface ListStateProps extends ListFacts {
  onRetry(): void;
  onClearSearch(): void;
  onAddAccount?(): void;
}

/**
 * The Record type asks for a sentence for every kind of failure, so a new kind doesn't compile
 * until it has one here. whose opens the sentence and therefore has a capital; the one about the
 * network does without it.
 */
const FAILURES: Record<ReadFailureKind, (whose: string) => string> = {
  signed_out: (whose) => `${whose} mail is read through the Tavren cloud, which needs you to sign in.`,
  network: () => 'Check your connection, then try again.',
  access_ended: (whose) => `${whose} access through Tavren has ended.`,
  cloud_fault: (whose) => `${whose} mail is read through the Tavren cloud, which has a fault at the moment.`,
  unavailable: (whose) => `${whose} local mail copy can’t be read. Your mail on the server is untouched.`,
  unknown: (whose) => `${whose} local mail copy can’t be read. Your mail on the server is untouched.`,
};

const SIGN_IN = 'Sign in to Tavren';

/** Another try would fail like the last one. */
const needsSignIn = (kinds: readonly ReadFailureKind[]) => kinds.every((kind) => kind === 'signed_out');

/** It goes once it has helped, and none of the buttons that follow may get a key press that was meant for it. */
function SignIn({ size }: Pick<ButtonProps, 'size'>) {
  const ref = useRef<HTMLButtonElement>(null);
  useFocusHeir(ref, '[role=listbox]');
  return (
    <Button ref={ref} size={size} onClick={signInToTavren}>
      {SIGN_IN}
    </Button>
  );
}

/**
 * The names are joined the English way whatever the system's language, like the sentences around
 * them: two give “A and B”, three “A, B, and C”.
 */
const namesOf = (failed: readonly UnreadMailbox[]) => new Intl.ListFormat('en').format(failed.map(({ name }) => name));

/** One blames the connection only where every mailbox does. */
function reasonOf(failed: readonly UnreadMailbox[], whose: string): string {
  // The set leaves one entry where all failed alike: two mailboxes with network get the sentence
  // about the connection. One with network beside one with access_ended makes two entries, and
  // both are told of with the general sentence of unknown.
  const kinds = new Set(failed.map(({ kind }) => kind));
  return FAILURES[kinds.size === 1 ? failed[0]!.kind : 'unknown'](whose);
}

export function ListState({ onRetry, onClearSearch, onAddAccount, ...facts }: ListStateProps) {
  // The handlers are taken out of the props above, so that facts holds only what the condition is
  // found from. The order in which conditions win over each other is decided there; the switch
  // merely draws the winner.
  const condition = conditionOfList(facts);
  const { inventory } = facts;
  switch (condition.kind) {
    case 'loading':
      return <ListSkeleton />;
    // Nothing is drawn here until the search is over; only then can search_empty say that there
    // are no results.
    case 'searching':
      return null;
    case 'notice':
      return <EmptyState title="Not on this computer" hint={condition.text} />;
    case 'read_failed': {
      const { failed, isAll } = condition;
      const whose = failed.length === 1 ? `The` : 'Their';
      // This is said only where some mailboxes were read: the list has no rows, so those have
      // nothing to show in it.
      const others = isAll ? '' : ' The other mailboxes have no messages here.';
      return (
        <ErrorState
          title={`Couldn’t load ${namesOf(failed)}`}
          message={`${reasonOf(failed, whose)}${others}`}
          onRetry={onRetry}
        />
      );
    }
    case 'syncing':
      // A known trouble takes the place of the promise that messages are about to arrive, and of
      // the word syncing in the title.
      return condition.trouble ? (
        <EmptyState title="Nothing to show yet" hint={condition.trouble} visual={{ state: 'syncing' }} />
      ) : (
        <EmptyState
          title="Nothing to show yet — syncing"
          hint="Your first messages appear here as they arrive."
          visual={{ state: 'syncing' }}
        />
      );
    // Grey rows stand for mail that is on its way, so they are left out as soon as there is a
    // trouble to tell of. Without one the hint depends on the folder, since others wait until the
    // Inbox is fetched.
    case 'unfetched':
      return (
        <div className="unfetched">
          <p role="note">
            <strong>{condition.trouble ? 'Nothing to show yet' : 'Nothing to show yet — syncing'}</strong>
            {condition.trouble ??
              (facts.folder.role === 'inbox'
                ? 'Your messages appear here as they arrive.'
                : 'This folder is fetched after the Inbox.')}
          </p>
          {!condition.trouble && <GreyRows />}
        </div>
      );
    case 'cloud_unreachable':
      return (
        <EmptyState
          title={`Tavren cloud unreachable — showing what's on ${deviceNoun()}`}
          hint={`Mail already on ${deviceNoun()} is still here. Sign in again to reach the rest.`}
          visual={{ state: 'cloud_unreachable' }}
          action={<SignIn />}
        />
      );
    // Where the caller gives no onAddAccount, the text stands without a button.
    case 'no_accounts':
      return (
        <EmptyState
          title="No mailbox connected yet"
          visual={{ state: 'no_accounts', inventory }}
          action={onAddAccount && <EmptyMailboxCta onAddMailbox={onAddAccount} />}
        />
      );
    case 'search_empty':
      return (
        <EmptyState
          title={`No results for “${condition.term}”`}
          visual={{ state: 'search_empty' }}
          action={<Button onClick={onClearSearch}>Clear search</Button>}
        />
      );
    case 'filter_empty':
      // A notice from the facts goes before the filter's own message.
      return (
        <p className="thread-none" role="note">
          {facts.filterNotice ?? listFilterEmptyMessage(condition.filter)}
        </p>
      );
    case 'account_filtered_empty':
      return (
        <EmptyState
          title="No messages in this account"
          hint="Its Inbox is empty."
          visual={{ state: 'account_filtered_empty' }}
        />
      );
    // The role decides the wording, not the label: an Inbox under another name still gets “Inbox
    // zero”, and any other folder is named by its label.
    case 'folder_empty': {
      const { label, role } = condition.folder;
      const visual = { state: 'folder_empty' as const, inventory, folder: role };
      return role === 'inbox' ? (
        <EmptyState title="Inbox zero" hint="New mail appears here as it arrives." visual={visual} />
      ) : (
        <EmptyState title={`${label} is empty`} visual={visual} />
      );
    }
  }
}

interface FailedMailboxesProps extends Omit<ListFacts, 'accounts'> {
  /**
   * One array serves two purposes: unreadMailboxes reads it among the facts, and OldMailboxes
   * hands an entry of it to beginAccountReconsent. Hence an account has to satisfy both types.
   */
  accounts: readonly ReconsentAccount[] & ListFacts['accounts'];
  rows: readonly Pick<ThreadRowVM, 'accountId'>[];
  onRetry(): void;
}

/** A mailbox whose last mail is still listed is not missing, only out of date. */
const unreadBeside = ({ rows, ...facts }: Omit<FailedMailboxesProps, 'onRetry'>, isListed: boolean): UnreadMailbox[] =>
  unreadMailboxes(facts).filter(({ accountId }) => rows.some((row) => row.accountId === accountId) === isListed);

/** One place above the rows of the others, however many mailboxes are missing. */
export function MailboxFailure({ onRetry, ...facts }: FailedMailboxesProps) {
  // False asks for the failed mailboxes without a single row in the list. If A and B both failed
  // and only A still has rows, B is named here and A in OldMailboxes, so that no mailbox is told
  // of in both places.
  const failed = unreadBeside(facts, false);
  // Past this line failed has an entry. needsSignIn relies on that, because every() is true for an
  // empty list and would offer the sign-in with nobody signed out.
  if (failed.length === 0) return null;
  return (
    <div className="mailbox-failure" role="status">
      <DirectedIcon name="status-danger" />
      <p>
        <strong>{`Couldn’t load ${namesOf(failed)}`}</strong> {reasonOf(failed, failed.length === 1 ? 'Its' : 'Their')}
      </p>
      {needsSignIn(failed.map(({ kind }) => kind)) ? (
        <SignIn size="small" />
      ) : (
        <Button size="small" onClick={onRetry}>
          Try again
        </Button>
      )}
    </div>
  );
}

/** Of these the line about the connection tells. */
const TOLD_BY_CONNECTION: ReadonlySet<ReadFailureKind> = new Set(['network', 'signed_out']);

/** At the foot of the list, where it comes and goes without moving a row. */
export function OldMailboxes({ onRetry, ...facts }: FailedMailboxesProps) {
  // True asks for the other half, those that still have rows. Kinds the connection line tells of
  // are dropped before anything is counted, so three failed mailboxes of which one has network are
  // “2 mailboxes” here.
  const failed = unreadBeside(facts, true).filter(({ kind }) => !TOLD_BY_CONNECTION.has(kind));
  const { run } = useSignInAgain();
  const [outcome, setOutcome] = useState<string | null>(null);
  // This has to stay below the hooks: React wants them called in the same order on each render,
  // also on one where nothing has failed.
  if (failed.length === 0) return null;
  // The first account in the list's order whose access has ended is the one the button connects,
  // even if several have. With none, the button tries again instead.
  const ended = facts.accounts.find(({ accountId }) =>
    failed.some((one) => one.accountId === accountId && one.kind === 'access_ended'),
  );
  const connect = (account: ReconsentAccount) => {
    // Set before the run begins, so that the line points to the browser at once. The answer
    // replaces it later, with one wording for success and another for failure, and while there is
    // an outcome it stands in place of the reason.
    setOutcome(CONTINUE_IN_BROWSER);
    void run(
      () => beginAccountReconsent(account),
      (answer) => setOutcome(answer.ok ? signInCopy(answer) : reconsentCopy(answer)),
    );
  };
  return (
    <ListStatus
      tone="warning"
      title={`${failed.length === 1 ? namesOf(failed) : `${failed.length} mailboxes`} may be out of date`}
      text={outcome ?? reasonOf(failed, failed.length === 1 ? 'Its' : 'Their')}
    >
      <button type="button" className="text-button" onClick={() => (ended ? connect(ended) : onRetry())}>
        {ended ? 'Connect again' : 'Try again'}
      </button>
    </ListStatus>
  );
}

interface MissingRestProps extends Pick<ListFacts, 'accounts'> {
  restFailureByAccount: Readonly<Record<AccountId, ReadFailureKind>>;
  onRetry(): void;
}

/** Older mail is missing below rows that look complete. */
export function MissingRest({ accounts, restFailureByAccount, onRetry }: MissingRestProps) {
  // An account without an entry in the record has no failure and drops out.
  const cut = accounts.filter(({ accountId }) => restFailureByAccount[accountId]);
  if (cut.length === 0) return null;
  // One mailbox goes by its name, several by their number: three give “3 mailboxes”.
  const whose = cut.length === 1 ? cut[0]!.displayName : `${cut.length} mailboxes`;
  // Signing in is offered only if it is what all of them need. With one signed_out and one
  // network, the text and the button are both about trying again.
  const isSignedOut = needsSignIn(cut.map(({ accountId }) => restFailureByAccount[accountId]!));
  return (
    <ListStatus
      tone="warning"
      title={`Couldn’t load older mail of ${whose}`}
      text={isSignedOut ? 'The Tavren cloud needs you to sign in.' : 'It is tried again by itself.'}
    >
      <button type="button" className="text-button" onClick={isSignedOut ? signInToTavren : onRetry}>
        {isSignedOut ? SIGN_IN : 'Try again'}
      </button>
    </ListStatus>
  );
}
