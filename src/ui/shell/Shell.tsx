/** The main window's frame: the title bar, the notices below it, and the mailboxes, with the dialog that adds one. */
import { useEffect, useEffectEvent, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import { flushSync } from 'react-dom';
import type { MailNavigatePayload } from '../../../bridge/notifications.ts';
import type { EditedAccount } from '../accounts/accountSetup.ts';
import { AccountHealthBanner, buildBannerModel } from '../accountStatus/accountStatus.ts';
import { accountInitials } from '../accountsHub/accountLooks.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { AccountsView, pointOutAccount } from '../accountsHub/AccountsView.tsx';
import { attachmentDragStart } from '../message/attachmentDragSource.ts';
import type { AttachmentSourceRef } from '../attachments/attachmentsModel.ts';
import { getBridge } from '../bridge/bridge.ts';
import type { DisplayEvent } from '../calendar/types.ts';
import { takeNewEventKey, wantedEvent } from '../calendar/wantedEvent.ts';
import { EngineHealthBanner } from '../engineHealth/EngineHealthBanner.tsx';
import { ErrorBoundary } from '../design/ErrorBoundary.tsx';
import { useClock } from '../useClock.ts';
import { navBus } from '../commandBar/navBus.ts';
import { useShellKeys } from '../commandBar/shellKeys.ts';
import { commandBar, useCommandBarHotkey, useCommandBarState } from '../commandBar/commandBarStore.ts';
import { ClassicView, openFound } from '../mailbox/ClassicView.tsx';
import { quotasOfPage } from '../mailbox/folders/quotaStore.ts';
import { mailboxOfPage, type Mailbox } from '../mailbox/mailbox.ts';
import { KeyboardShortcuts, shortcutsSheet } from '../mailbox/triage/KeyboardShortcuts.tsx';
import { type ComposeListener, useComposeRequests, requestCompose } from '../composer/composeBus.ts';
import type { LetterDesk } from '../composer/letterDesk.ts';
import { useComposerHostHotkeys } from '../composer/composerHost.ts';
import { typedAhead } from '../composer/typedAhead.ts';
import { chooseList, focusList, listOfPage } from '../mailbox/ListPane.tsx';
import { OfflineOpsBanner } from '../offlineOps/OfflineOpsBanner.tsx';
import { PendingSendRecoveryBanner } from '../outbox/PendingSendRecoveryBanner.tsx';
import { mountOneReplayer } from '../outbox/replayer.ts';
import { useOutboxCountState } from '../outbox/useOutboxCounts.ts';
import { SendWarningsBanner } from '../sendWarnings/SendWarningsBanner.tsx';
import { shownFailure } from '../shownFailure.ts';
import { tavrenSession } from '../tavrenSession/tavrenSession.ts';
import { toasts } from '../toast/toasts.ts';
import { useFirstRun } from '../onboarding/firstRun.ts';
import { settingsPlace } from '../settings/settingsPlace.ts';
import { deriveConnectionStatus } from './connectionStatus.ts';
import { later } from '../later.tsx';
import { loadedHeaders } from './loadedHeaders.ts';
import type { MailCommandBarProps } from './MailCommandBar.tsx';
import { createMailPeek, PeekShown, type MailPeek } from './mailPeek.ts';
import { modKey } from '../modifierKey.ts';
import { ShellConnectionStatusProvider } from './ShellAccountMenu.tsx';
import { SurfacePeek } from './SurfacePeek.tsx';
import { TitleBar, type OpenableLayer } from './TitleBar.tsx';
import { UiStatePosts } from './UiStatePosts.tsx';
import { asStep, claimFocus, leaveFocus, moveFocus } from '../focus.ts';

const AccountSetupOverlay = later(
  async () => (await import('../accounts/AccountSetupOverlay.tsx')).AccountSetupOverlay,
);
const CalendarAccounts = later(async () => (await import('../accountsHub/CalendarAccounts.tsx')).CalendarAccounts);
const ConnectionStatusBanner = later(
  async () => (await import('../connection/ConnectionStatusBanner.tsx')).ConnectionStatusBanner,
);
const OnboardingWizard = later(async () => (await import('../onboarding/OnboardingWizard.tsx')).OnboardingWizard);
const ProviderCapabilityPanel = later(
  async () => (await import('../settings/capabilityGate/ProviderCapabilityPanel.tsx')).ProviderCapabilityPanel,
);
const SessionWatch = later(async () => (await import('../tavrenSession/SessionWatch.tsx')).SessionWatch);
const TavrenAccountDialog = later(async () => (await import('../tavrenSession/TavrenAccount.tsx')).TavrenAccountDialog);
const CalendarView = later(async () => (await import('../calendar/CalendarView.tsx')).CalendarView);
const EventReminders = later(async () => (await import('../calendar/reminders/EventReminders.tsx')).EventReminders);
const AttachmentsView = later(async () => (await import('../attachments/AttachmentsView.tsx')).AttachmentsView);
const LetterDeskOfWindow = later(async () => (await import('../composer/LetterDeskOfWindow.tsx')).LetterDeskOfWindow);
const LetterStack = later(async () => (await import('../composer/LetterStack.tsx')).LetterStack);
const MailCommandBar = later(async () => (await import('./MailCommandBar.tsx')).MailCommandBar);
const OutboxOverlay = later(async () => (await import('../outbox/OutboxOverlay.tsx')).OutboxOverlay);
const SettingsOverlay = later(async () => (await import('../settings/SettingsOverlay.tsx')).SettingsOverlay);

const OPENABLE_LAYERS: readonly OpenableLayer[] = ['calendar'];

const PEEKS: Record<MailPeek, { label: string; key: string }> = {
  calendar: { label: 'Calendar', key: '4' },
  attachments: { label: 'Attachments', key: '5' },
};

const tellNotOpened = (error: unknown) =>
  toasts.danger(`Couldn’t open sign-in: ${shownFailure(error, 'please try again')}`);

const focusStartOf = (main: HTMLElement | null) =>
  ['h1', '[role="listbox"]', 'button'].some((start) => {
    const found = main?.querySelector<HTMLElement>(start);
    moveFocus(found);
    return found;
  });

/** A control that is gone takes the focus along: the keyboard would start again at the window's edge. */
function catchFocus(main: HTMLElement | null): void {
  if (document.activeElement === document.body) focusStartOf(main);
}

function mailboxInView(): string | null {
  const { accountFilter, selection } = mailboxOfPage().state.snapshot();
  return accountFilter ?? selection?.accountId ?? null;
}

/** The keyboard goes on in the list, unless it is somewhere else by now. */
function returnToMail(isByItself: boolean): void {
  const { activeElement } = document;
  const letter = activeElement?.closest('.letters, [aria-label="Review and send"]') ?? null;
  if (!letter && activeElement !== document.body) return;
  if (isByItself) typedAhead.interrupt();
  leaveFocus(letter, listOfPage());
}

/** The desk once it is there. What was asked for before is opened then. */
function useDesk() {
  const [letters, setLetters] = useState<LetterDesk | null>(null);
  const [asked] = useState<Parameters<ComposeListener>[]>([]);
  useEffect(() => {
    for (const request of asked.splice(0)) request[2].fulfil(() => letters?.open(...request));
    void letters?.offerRest();
  }, [letters, asked]);
  const open: ComposeListener = (...request) => {
    if (letters) return letters.open(...request);
    asked.push(request);
  };
  return { letters, setLetters, open };
}

const NO_LETTERS: Pick<LetterDesk, 'snapshot' | 'subscribe'> = {
  snapshot: () => NOTHING_WRITTEN,
  subscribe: () => () => {},
};
const NOTHING_WRITTEN = { letters: [], unfolded: null, isAskedFor: false, elsewhere: new Set<never>() };

/** It is there for the key that opens it, also where its code is still being read. */
const OpenCommandBar = (props: MailCommandBarProps) => useCommandBarState() && <MailCommandBar {...props} />;

/** What the letters of this window answer or forward. The same array for as long as it holds the same. */
function useAnsweredIds({ subscribe, snapshot }: typeof NO_LETTERS): readonly string[] {
  const ids = useSyncExternalStore(subscribe, () =>
    JSON.stringify(
      snapshot().letters.flatMap(({ opening: { mode } }) => ('source' in mode ? mode.source.messageId : [])),
    ),
  );
  return useMemo(() => JSON.parse(ids) as string[], [ids]);
}

/** Whoever opens another conversation wants to read it. A letter stays open under the hands of its writer. */
function foldForReading({ state }: Pick<Mailbox, 'state'>, letters: LetterDesk): () => void {
  let { open } = state.snapshot();
  return state.subscribe(() => {
    const before = open;
    ({ open } = state.snapshot());
    const isAnother = open !== null && open.threadId !== before?.threadId;
    if (isAnother && open?.isByUser && !document.activeElement?.closest('.letter-sheet')) letters.fold();
  });
}

export function Shell({ platform }: { platform: string }) {
  const hub = useAccounts();
  const { accounts, activeAccountId, accountStatuses, accountsLoadState } = hub;
  const [setup, setSetup] = useState<{ edited?: EditedAccount } | null>(null);
  const [place, setPlace] = useState<'mail' | 'accounts'>('mail');
  const settingsSection = useSyncExternalStore(settingsPlace.subscribe, settingsPlace.snapshot);
  const areKeysShown = useSyncExternalStore(shortcutsSheet.subscribe, shortcutsSheet.snapshot);
  const [wanted, setWanted] = useState<{ threadId: string | null; searchTerm: string | null; count: number }>();
  const mainRef = useRef<HTMLElement>(null);
  const now = useClock();

  useState(quotasOfPage);
  // Also while another place covers the mail: what was begun there goes on.
  useEffect(() => mailboxOfPage().follow(), []);
  const [peek] = useState(createMailPeek);
  const [dragFile] = useState(() => attachmentDragStart(getBridge().live));
  const goToMail = () => {
    settingsPlace.close();
    setPlace('mail');
    peek.close();
  };
  const openOverMail = (name: MailPeek) => {
    if (!canCover(name) && accounts.length === 0) return;
    settingsPlace.close();
    setPlace('mail');
    peek.open(name);
  };
  const openAttachments = () => openOverMail('attachments');
  const openCalendar = () => openOverMail('calendar');
  const showEvent = (event: DisplayEvent) => {
    wantedEvent.set(event);
    openCalendar();
  };
  const followToMail = useEffectEvent(goToMail);
  useEffect(
    () =>
      navBus.subscribe((event) => {
        followToMail();
        setWanted((before) => ({ ...event, count: (before?.count ?? 0) + 1 }));
      }),
    [],
  );
  const { letters, setLetters, open: openLetter } = useDesk();
  const written = letters ?? NO_LETTERS;
  const isLetterUnfolded = useSyncExternalStore(written.subscribe, () => written.snapshot().unfolded !== null);
  const answeredIds = useAnsweredIds(written);
  useEffect(() => (letters ? foldForReading(mailboxOfPage(), letters) : undefined), [letters]);
  useComposeRequests((mode, coming, claim, words) => {
    if (claim.holds()) goToMail();
    openLetter(mode, coming, claim, words);
  });
  useComposerHostHotkeys();
  const openSettings = () => settingsPlace.open();
  const [isOutboxOpen, setOutboxOpen] = useState(false);
  const [outboxVisits, setOutboxVisits] = useState(0);
  const outbox = useOutboxCountState(outboxVisits);
  const showOutbox = (isOpen: boolean) => {
    setOutboxOpen(isOpen);
    setOutboxVisits((count) => count + 1);
  };
  const openOutbox = () => showOutbox(true);
  useEffect(() => mountOneReplayer(getBridge()), []);
  const goToMailByKey = () => {
    // From the middle of a letter it leads to the list, to look something up; from elsewhere to where the mail was left.
    const isInLetter = document.activeElement?.closest('.letters') != null;
    flushSync(goToMail);
    if (isInLetter || document.activeElement === document.body) focusList();
  };
  useCommandBarHotkey();
  useShellKeys({
    onMail: goToMailByKey,
    onCalendar: openCalendar,
    onAttachments: openAttachments,
    onSettings: openSettings,
  });

  const addAccount = () => setSetup({});
  const editAccount = (accountId: string) => {
    const edited = accounts.find((account) => account.accountId === accountId);
    if (edited) setSetup({ edited });
  };
  const openAccounts = () => {
    peek.close();
    // The list has to be there before something in it is pointed out.
    flushSync(() => setPlace('accounts'));
    const ailing = buildBannerModel(accounts, accountStatuses);
    if (ailing) pointOutAccount(ailing.accountId);
    else focusStartOf(mainRef.current);
  };
  const selectAccount = (accountId: string) => {
    hub.setActiveAccount(accountId);
    mailboxOfPage().state.filterAccount(accounts.length > 1 ? accountId : null, []);
  };
  const openConversation = (accountId: string, threadId: string, messageId?: string) => {
    const { accountFilter } = mailboxOfPage().state.snapshot();
    if (accountFilter !== null && accountFilter !== accountId) selectAccount(accountId);
    goToMail();
    void openFound(mailboxOfPage(), threadId, messageId);
  };
  const openNotified = useEffectEvent(({ thread_id: threadId, account_id: accountId }: MailNavigatePayload) => {
    if (accountId !== activeAccountId) hub.setActiveAccount(accountId);
    setOutboxOpen(false);
    openConversation(accountId, threadId);
  });
  useEffect(() => getBridge().notifications.onMailNavigate((mail) => asStep(() => openNotified(mail))), []);
  const selectAdded = async (accountId: string) => {
    await hub.refreshAccounts();
    hub.setActiveAccount(accountId);
  };
  const closeSetup = () => {
    setSetup(null);
    // A mailbox that was connected through the cloud, and how one signs in, stand in the list alone.
    void hub.refreshAccounts().then(() => catchFocus(mainRef.current));
  };
  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- a mailbox that goes takes its buttons along
  useEffect(() => catchFocus(mainRef.current), [accounts.length]);

  const { firstRun, endFirstRun } = useFirstRun(hub);
  const beginWithMail = () => {
    flushSync(endFirstRun);
    if (accounts.length > 0) focusList();
    else catchFocus(mainRef.current);
  };
  const [isTavrenOpen, setTavrenOpen] = useState(false);
  // `SessionWatch` asks for it, once the window is painted.
  const { signedIn, isUsable, sessionLapse, probed, probeFailed } = useSyncExternalStore(
    tavrenSession.subscribe,
    tavrenSession.snapshot,
  );
  const signInToTavren = async () => {
    // What is left of a sign-in that has ended would keep the form away.
    const { fulfil } = claimFocus();
    if (!signedIn && sessionLapse) await tavrenSession.logout(false);
    fulfil(() => setTavrenOpen(true));
  };

  const status = deriveConnectionStatus({
    accounts,
    statuses: accountStatuses,
    accountsLoaded: accountsLoadState.kind === 'ready',
    isTavrenKnown: probeFailed || (probed && (isUsable || !signedIn || sessionLapse !== null)),
    tavrenSignedIn: signedIn || sessionLapse !== null,
    platformSessionUsable: isUsable,
    isTavrenRetrying: signedIn && sessionLapse !== null,
    localClaudeAvailable: false,
    tavrenAiAvailable: false,
    now,
  });
  const active = accounts.find(({ accountId }) => accountId === activeAccountId);
  const showsMail = active !== undefined && place === 'mail';
  // What once led into the mail does so only once: it comes back as it was left.
  if (wanted && !showsMail) setWanted(undefined);
  // Without a mailbox there may be calendars all the same.
  const canCover = (name: MailPeek) =>
    showsMail || (name === 'calendar' && firstRun === 'over' && accounts.length === 0);
  const connectionNotice = (
    <ErrorBoundary label="The notice about the connection">
      <ConnectionStatusBanner
        hasPlatformAccounts={accounts.some(({ source }) => source === 'platform')}
        onSignInToTavren={signInToTavren}
      />
    </ErrorBoundary>
  );

  /** Drawn here, so that it stays untouched when a layer comes or goes over it. */
  const underPeek = showsMail ? (
    <ClassicView
      accountId={activeAccountId}
      accounts={accounts}
      knownAccountCount={accountsLoadState.kind === 'ready' ? accounts.length : undefined}
      onCompose={requestCompose}
      isCovered={isLetterUnfolded}
      answeredIds={answeredIds}
      letters={
        letters && (
          <LetterStack
            desk={letters}
            accounts={accounts}
            statuses={accountStatuses}
            openPopout={getBridge().compose.openPopout}
            onLeave={focusList}
          />
        )
      }
      status={
        <>
          {connectionNotice}
          <ErrorBoundary label="The notice about your mailboxes">
            <AccountHealthBanner
              accounts={accounts}
              statuses={accountStatuses}
              isAnyUnreadable={accountsLoadState.kind === 'ready' && accountsLoadState.signIns !== undefined}
              onOpenAccounts={openAccounts}
              onEditAccount={editAccount}
            />
          </ErrorBoundary>
        </>
      }
      onAddAccount={addAccount}
      onOpenAccountSettings={openAccounts}
      onOpenAttachments={openAttachments}
      onHeaders={loadedHeaders.set}
      initialSelectedThreadId={wanted?.threadId ?? null}
      initialSearch={wanted?.searchTerm ?? null}
      navNonce={wanted?.count ?? 0}
    />
  ) : (
    // An empty window for a moment, rather than one that the introduction covers at once.
    (firstRun === 'over' || accountsLoadState.kind === 'loading') && (
      <>
        <AccountsView
          {...hub}
          onRename={hub.renameAccount}
          onAddAccount={addAccount}
          onEditAccount={editAccount}
          onOpenMail={active && (() => setPlace('mail'))}
        />
        {connectionNotice}
      </>
    )
  );

  return (
    <div className="tavren-app">
      <LetterDeskOfWindow
        tasks={mailboxOfPage().tasks}
        mailboxInView={mailboxInView}
        onCleared={returnToMail}
        onReady={setLetters}
      />
      <EventReminders onOpen={showEvent} />
      <PeekShown peek={peek} canCover={canCover}>
        {(shown) => (
          <UiStatePosts
            route={shown ?? (showsMail ? 'classic' : 'accounts')}
            activeAccountId={activeAccountId}
            accountCount={accounts.length}
            layers={{ 'account-setup': setup !== null, settings: settingsSection !== null, outbox: isOutboxOpen }}
            mailbox={mailboxOfPage().state}
          />
        )}
      </PeekShown>
      <ShellConnectionStatusProvider
        status={status}
        actions={{
          onAddMail: addAccount,
          onOpenAccounts: openAccounts,
          onSignInToTavren: () => void signInToTavren().catch(tellNotOpened),
        }}
      >
        <PeekShown peek={peek} canCover={canCover}>
          {(shown) => (
            <TitleBar
              platform={platform}
              layer={shown === 'calendar' ? shown : 'none'}
              openableLayers={OPENABLE_LAYERS}
              onToggleLayer={() => (shown === 'calendar' ? peek.close() : openCalendar())}
              assistantOpen={false}
              unread={0}
              accounts={accounts}
              activeAccountId={activeAccountId}
              accountStatuses={accountStatuses}
              userInitials={accountInitials(active?.displayName ?? '')}
              onOpenCommandBar={commandBar.open}
              onSelectAccount={(accountId) =>
                chooseList(mailboxOfPage(), () => {
                  selectAccount(accountId);
                  goToMail();
                })
              }
              onAddAccount={addAccount}
              onOpenAccounts={openAccounts}
              onOpenSettings={openSettings}
              onOpenOutbox={openOutbox}
              outboxCount={outbox.count ?? (outbox.stale ? null : 0)}
              outboxFailedCount={outbox.failed ?? 0}
              outboxUncertainCount={outbox.uncertain ?? 0}
              outboxChangedCount={outbox.changed ?? 0}
            />
          )}
        </PeekShown>
      </ShellConnectionStatusProvider>
      <ErrorBoundary label="The notice about the mail engine">
        <EngineHealthBanner />
      </ErrorBoundary>
      <ErrorBoundary label="Changes that failed">
        <OfflineOpsBanner />
      </ErrorBoundary>
      <ErrorBoundary label="Notices about messages you sent">
        <SendWarningsBanner />
        <PendingSendRecoveryBanner />
      </ErrorBoundary>
      <main ref={mainRef} className="tavren-main">
        <ErrorBoundary label="Mailbox">
          <PeekShown peek={peek} canCover={canCover}>
            {(shown) => (
              <div className="tavren-under-peek" inert={shown !== null}>
                {underPeek}
              </div>
            )}
          </PeekShown>
        </ErrorBoundary>
        <PeekShown peek={peek} canCover={canCover}>
          {(shown) =>
            shown && (
              <SurfacePeek
                key={shown}
                label={PEEKS[shown].label}
                peek={shown}
                hotkey={modKey(platform) + PEEKS[shown].key}
                onClose={peek.close}
                {...(shown === 'calendar' && { onKey: takeNewEventKey })}
              >
                <ErrorBoundary label={PEEKS[shown].label}>
                  {shown === 'calendar' ? (
                    <CalendarView />
                  ) : (
                    <AttachmentsView
                      onOpenInThread={({ accountId, threadId, messageId }: AttachmentSourceRef) =>
                        openConversation(accountId, threadId, messageId)
                      }
                      onDragStartAttachment={dragFile}
                    />
                  )}
                </ErrorBoundary>
              </SurfacePeek>
            )
          }
        </PeekShown>
      </main>
      <ErrorBoundary label="The command bar">
        <OpenCommandBar
          account={active}
          onMail={goToMail}
          onCalendar={openCalendar}
          onSettings={openSettings}
          onOutbox={openOutbox}
        />
      </ErrorBoundary>
      {isOutboxOpen && (
        <ErrorBoundary label="Outbox">
          {/* Asked for again, it comes to the top of whatever was opened over it. */}
          <OutboxOverlay key={outboxVisits} onClose={() => showOutbox(false)} />
        </ErrorBoundary>
      )}
      {settingsSection && (
        <ErrorBoundary label="Settings">
          <SettingsOverlay
            initialSection={settingsSection}
            onClose={settingsPlace.close}
            accountsSection={
              <>
                <AccountsView
                  {...hub}
                  onRename={hub.renameAccount}
                  onAddAccount={addAccount}
                  onEditAccount={editAccount}
                />
                <CalendarAccounts />
                <ProviderCapabilityPanel capability="calendar" />
              </>
            }
          />
        </ErrorBoundary>
      )}
      {areKeysShown && (
        <ErrorBoundary label="The keyboard shortcuts">
          <KeyboardShortcuts onClose={() => shortcutsSheet.set(false)} canCompose={active !== undefined} />
        </ErrorBoundary>
      )}
      <SessionWatch />
      {isTavrenOpen && (
        <ErrorBoundary label="Your Tavren account">
          <TavrenAccountDialog onClose={() => setTavrenOpen(false)} />
        </ErrorBoundary>
      )}
      {firstRun === 'running' && (
        <ErrorBoundary label="The first steps">
          <OnboardingWizard
            accountCount={accounts.length}
            activeAccountId={activeAccountId ?? ''}
            onRefreshAccounts={hub.refreshAccounts}
            onAccountAdded={(accountId) => void selectAdded(accountId)}
            onComplete={beginWithMail}
          />
        </ErrorBoundary>
      )}
      {setup && (
        <ErrorBoundary label="Account set-up">
          <AccountSetupOverlay
            editAccount={setup.edited}
            onClose={closeSetup}
            onAdded={(accountId) => void selectAdded(accountId)}
            onRefresh={hub.refreshAccounts}
          />
        </ErrorBoundary>
      )}
    </div>
  );
}
