/** What lies below everything: the mail, or the connected mailboxes. */
import { useEffect } from 'react';
import { AccountHealthBanner } from '../accountStatus/accountStatus.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { AccountsOfPage } from '../accountsHub/AccountsView.tsx';
import { accountSetup } from '../accountsHub/OpenAccountSetup.tsx';
import { requestCompose } from '../composer/composeBus.ts';
import { ErrorBoundary } from '../design/ErrorBoundary.tsx';
import { later } from '../later.tsx';
import { ClassicView } from '../mailbox/ClassicView.tsx';
import { mailboxOfPage } from '../mailbox/mailbox.ts';
import type { FirstRun } from '../onboarding/firstRun.ts';
import { signInToTavren } from '../tavrenSession/OpenTavrenAccount.tsx';
import { useTavrenSession } from '../tavrenSession/tavrenSession.ts';
import { StackOverMail, type LettersOverMail } from './letters.tsx';
import { loadedHeaders, unreadMail } from './loadedHeaders.ts';
import type { Navigation } from './navigation.ts';

/**
 * The module is imported by a function, not at the top, so it is not part of what this file loads
 * at once.
 */
const ConnectionStatusBanner = later(
  async () => (await import('../connection/ConnectionStatusBanner.tsx')).ConnectionStatusBanner,
);

export interface MailPlaceProps {
  go: Navigation;
  letters: LettersOverMail;
  firstRun: FirstRun;
}

export function MailPlace({ go, letters, firstRun }: MailPlaceProps) {
  const { accounts, activeAccountId, accountsLoadState } = useAccounts();
  // An empty list says nothing before the accounts are read; without the check for 'ready' the
  // effect below would wipe the window's mail state at every start.
  const isWithoutMail = accountsLoadState.kind === 'ready' && accounts.length === 0;
  // The last mailbox takes along what the window knew of it, and what was looked for in it.
  useEffect(() => {
    // Runs when the last mailbox goes, and also when the accounts turn out to be none at the
    // start. The three resets belong together: list state, loaded headers and unread count would
    // otherwise speak of a mailbox that is gone.
    if (!isWithoutMail) return;
    mailboxOfPage().state.beginAnew();
    loadedHeaders.set([]);
    unreadMail.set(0);
  }, [isWithoutMail]);
  // Without mail in view there are two outcomes: nothing while the introduction is not over and
  // the accounts are no longer loading, otherwise the connected mailboxes. The way back to the
  // mail is offered only if there is a mailbox.
  if (!go.showsMail) {
    // An empty window for a moment, rather than one that the introduction covers at once.
    if (firstRun !== 'over' && accountsLoadState.kind !== 'loading') return null;
    return (
      <>
        <AccountsOfPage onOpenMail={accounts.length > 0 ? go.toMail : undefined} />
        <ConnectionNotice />
      </>
    );
  }
  // The number of accounts is passed only once it is known, so that undefined and 0 stay apart.
  // With nothing wanted by the navigation, thread and search go down as null and the count as 0.
  return (
    <ClassicView
      accountId={activeAccountId}
      accounts={accounts}
      knownAccountCount={accountsLoadState.kind === 'ready' ? accounts.length : undefined}
      onCompose={requestCompose}
      written={letters.written}
      letters={letters.desk && <StackOverMail desk={letters.desk} />}
      status={
        <>
          <ConnectionNotice />
          <MailboxNotice onOpenAccounts={go.toAccounts} />
        </>
      }
      onAddAccount={accountSetup.add}
      onOpenAccountSettings={go.toAccounts}
      onOpenAttachments={() => go.toView('attachments')}
      onHeaders={loadedHeaders.set}
      onUnread={unreadMail.set}
      initialSelectedThreadId={go.wanted?.threadId ?? null}
      initialSearch={go.wanted?.searchTerm ?? null}
      initialWords={go.wanted?.foundBy}
      navNonce={go.wanted?.count ?? 0}
    />
  );
}

/**
 * Used both above the mail and beside the connected mailboxes. Its own boundary keeps an error in
 * the notice from taking the view down with it.
 */
function ConnectionNotice() {
  const { accounts } = useAccounts();
  return (
    <ErrorBoundary label="The notice about the connection">
      <ConnectionStatusBanner
        hasPlatformAccounts={accounts.some(({ source }) => source === 'platform')}
        onSignInToTavren={signInToTavren}
      />
    </ErrorBoundary>
  );
}

/**
 * Reports on the health of the mailboxes, leaving out those of the platform while the cloud
 * session is missing, so that one cause is not told twice.
 */
function MailboxNotice({ onOpenAccounts }: { onOpenAccounts(): void }) {
  const { accounts, accountStatuses, accountsLoadState } = useAccounts();
  // Someone who was never signed in and has no lapse counts as not without cloud, so the list
  // stays whole. Having been signed in and no longer being so is enough to shorten it, as is a
  // lapse alone.
  const { signedIn, hasBeenSignedIn, sessionLapse } = useTavrenSession();
  // The notice about the connection says why mail of the others waits.
  const isWithoutCloud = sessionLapse !== null || (hasBeenSignedIn && !signedIn);
  return (
    <ErrorBoundary label="The notice about your mailboxes">
      <AccountHealthBanner
        accounts={isWithoutCloud ? accounts.filter(({ source }) => source !== 'platform') : accounts}
        statuses={accountStatuses}
        isAnyUnreadable={accountsLoadState.kind === 'ready' && accountsLoadState.signIns !== undefined}
        onOpenAccounts={onOpenAccounts}
        onEditAccount={accountSetup.edit}
      />
    </ErrorBoundary>
  );
}
