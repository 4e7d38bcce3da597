/** The title bar with what this window knows: its mailboxes, the letters that wait, and how everything is connected. */
import { useSyncExternalStore } from 'react';
import { accountInitials } from '../accountsHub/accountLooks.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { accountSetup } from '../accountsHub/OpenAccountSetup.tsx';
import { useAssistant } from '../assistant/aiConnector.ts';
import { railPlace } from '../assistantRail/railPlace.ts';
import { commandBar } from '../commandBar/commandBarStore.ts';
import { chooseList } from '../mailbox/listFocus.ts';
import { mailboxOfPage } from '../mailbox/mailbox.ts';
import { outboxPlace } from '../outbox/OpenOutbox.tsx';
import { useOutboxCountState } from '../outbox/useOutboxCounts.ts';
import { settingsPlace } from '../settings/settingsPlace.ts';
import { signInToTavren } from '../tavrenSession/OpenTavrenAccount.tsx';
import { tavrenSession } from '../tavrenSession/tavrenSession.ts';
import { useClock } from '../useClock.ts';
import { deriveConnectionStatus, type ConnectionStatus } from './connectionStatus.ts';
import { unreadMail } from './loadedHeaders.ts';
import { useOpenView, type Navigation } from './navigation.ts';
import { ShellConnectionStatusProvider } from './ShellAccountMenu.tsx';
import { TitleBar } from './TitleBar.tsx';

export function WindowTitleBar({ platform, go }: { platform: string; go: Navigation }) {
  const { accounts, activeAccountId, accountStatuses } = useAccounts();
  // Used twice below: it marks the pressed button, and it tells a click on the open view, which
  // closes the peek, from a click on another, which goes there.
  const openView = useOpenView(go);
  // Where `count` is missing, `stale` decides what the bar gets: null, drawn as a dash, if it is
  // set, and 0 otherwise.
  const outbox = useOutboxCountState(useSyncExternalStore(outboxPlace.subscribe, outboxPlace.visits));
  // Undefined when no account is active or the id is not in the list; the initials are then made
  // from an empty name.
  const active = accounts.find(({ accountId }) => accountId === activeAccountId);
  // Some hooks are called within this JSX, so no early return or condition may be put before it or
  // around them.
  return (
    <ShellConnectionStatusProvider
      status={useConnectionStatus()}
      actions={{
        onAddMail: accountSetup.add,
        onOpenAccounts: go.toAccounts,
        onOpenAiSettings: () => settingsPlace.open('ai-claude'),
        onSignInToTavren: signInToTavren,
      }}
    >
      <TitleBar
        platform={platform}
        layer={openView ?? 'none'}
        onToggleLayer={(view) => (view === openView ? go.peek.close() : go.toView(view))}
        assistantOpen={useSyncExternalStore(railPlace.subscribe, railPlace.isOpen)}
        onToggleAssistant={railPlace.toggle}
        unread={useSyncExternalStore(unreadMail.subscribe, unreadMail.snapshot)}
        accounts={accounts}
        activeAccountId={activeAccountId}
        accountStatuses={accountStatuses}
        userInitials={accountInitials(active?.displayName ?? '')}
        onOpenCommandBar={commandBar.open}
        onSelectAccount={(accountId) =>
          chooseList(mailboxOfPage(), () => {
            // Both steps are handed to `chooseList` as a callback, which leaves it to `chooseList`
            // when they run. The account is chosen before the mail view is asked for.
            go.selectAccount(accountId);
            go.toMail();
          })
        }
        onAddAccount={accountSetup.add}
        onOpenAccounts={go.toAccounts}
        onOpenSettings={() => settingsPlace.open()}
        onOpenOutbox={outboxPlace.open}
        outboxCount={outbox.count ?? (outbox.stale ? null : 0)}
        outboxFailedCount={outbox.failed ?? 0}
        outboxUncertainCount={outbox.uncertain ?? 0}
        outboxChangedCount={outbox.changed ?? 0}
        outboxCancelledCount={outbox.cancelled ?? 0}
      />
    </ShellConnectionStatusProvider>
  );
}

/**
 * Turns what the stores know into the plain inputs of `deriveConnectionStatus`, which itself reads
 * no store and no clock.
 */
function useConnectionStatus(): ConnectionStatus {
  const { accounts, accountStatuses, accountsLoadState } = useAccounts();
  // `SessionWatch` asks for it, once the window is painted.
  const session = useSyncExternalStore(tavrenSession.subscribe, tavrenSession.snapshot);
  // `signedIn` alone does not settle the line. Probed and signed in, but neither usable nor
  // lapsed, still counts as not known, so it reads as checking. A lapse without `signedIn` is
  // passed on as signed in, which gives “Session expired” instead of “Signed out”. A lapse with
  // `signedIn` is passed on as retrying. A failed probe counts as known, so that the line does not
  // stay at checking.
  const { signedIn, isUsable, sessionLapse, probed, probeFailed } = session;
  // The local assistant is reported just where there is no cloud one. `aiLine` asks for the local
  // one first, so without `!hasCloud` a connector would hide the cloud.
  const { connector, hasCloud } = useAssistant();
  // `useClock` supplies `now`, against which the age of each account's health is judged.
  return deriveConnectionStatus({
    accounts,
    statuses: accountStatuses,
    accountsLoaded: accountsLoadState.kind === 'ready',
    isTavrenKnown: probeFailed || (probed && (isUsable || !signedIn || sessionLapse !== null)),
    tavrenSignedIn: signedIn || sessionLapse !== null,
    platformSessionUsable: isUsable,
    isTavrenRetrying: signedIn && sessionLapse !== null,
    localClaudeAvailable: connector !== undefined && !hasCloud,
    tavrenAiAvailable: hasCloud,
    now: useClock(),
  });
}
