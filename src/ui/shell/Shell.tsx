/** The main window: the title bar, the notices below it, the mail, and whatever lies open over that. */
import { useEffect, useState, useSyncExternalStore, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { accountsHub, selectAddedAccount, useAccounts } from '../accountsHub/accountsHub.ts';
import { accountSetup, OpenAccountSetup } from '../accountsHub/OpenAccountSetup.tsx';
import { railPlace } from '../assistantRail/railPlace.ts';
import { getBridge } from '../bridge/bridge.ts';
import { useCommandBarHotkey, useCommandBarState } from '../commandBar/commandBarStore.ts';
import { useShellKeys, VIEW_KEYS } from '../commandBar/shellKeys.ts';
import { ErrorBoundary } from '../design/ErrorBoundary.tsx';
import { EngineHealthBanner } from '../engineHealth/EngineHealthBanner.tsx';
import { later } from '../later.tsx';
import { quotasOfPage } from '../mailbox/folders/quotaStore.ts';
import { focusList } from '../mailbox/listFocus.ts';
import { mailboxOfPage } from '../mailbox/mailbox.ts';
import { KeyboardShortcuts, shortcutsSheet } from '../mailbox/triage/KeyboardShortcuts.tsx';
import { modKey } from '../modifierKey.ts';
import { OfflineOpsBanner } from '../offlineOps/OfflineOpsBanner.tsx';
import { useFirstRun } from '../onboarding/firstRun.ts';
import { OpenOutbox, outboxPlace } from '../outbox/OpenOutbox.tsx';
import { PendingSendRecoveryBanner } from '../outbox/PendingSendRecoveryBanner.tsx';
import { mountOneReplayer } from '../outbox/replayer.ts';
import { SendWarningsBanner } from '../sendWarnings/SendWarningsBanner.tsx';
import { OpenSettings } from '../settings/OpenSettings.tsx';
import { settingsPlace } from '../settings/settingsPlace.ts';
import { DeskOverMail, useLettersOverMail } from './letters.tsx';
import { MailPlace } from './MailPlace.tsx';
import { catchFocus, useNavigation, useOpenView, type Navigation } from './navigation.ts';
import { OpenRail } from './OpenRail.tsx';
import { useStoredView } from './storedView.ts';
import { SurfacePeek } from './SurfacePeek.tsx';
import { UiStatePosts } from './UiStatePosts.tsx';
import { VIEW_NAMES, VIEWS } from './views.tsx';
import { WindowTitleBar } from './WindowTitleBar.tsx';

/**
 * Each of these five loads its code through a dynamic import, so the window can be drawn before
 * that code has arrived.
 */
const MailCommandBar = later(async () => (await import('./MailCommandBar.tsx')).MailCommandBar);
const EventReminders = later(async () => (await import('../calendar/reminders/EventReminders.tsx')).EventReminders);
const OnboardingWizard = later(async () => (await import('../onboarding/OnboardingWizard.tsx')).OnboardingWizard);
const FollowAssistant = later(async () => (await import('./FollowAssistant.tsx')).FollowAssistant);
const SessionWatch = later(async () => (await import('../tavrenSession/SessionWatch.tsx')).SessionWatch);

/**
 * Builds one navigation object from the mailboxes and the state of the first run, and hands it to
 * everything that leads somewhere. What depends on the open view or layer is read in the small
 * components below, so that a change there draws them and not the whole window with the mail in
 * it.
 */
export function Shell({ platform }: { platform: string }) {
  const hub = useAccounts();
  const { accounts, activeAccountId } = hub;
  const { firstRun, endFirstRun } = useFirstRun(hub);
  const go = useNavigation(hub, firstRun);
  useStoredView(go, hub, firstRun);
  // Letters need a way back to the mail, so this comes after the navigation it takes toMail from.
  const letters = useLettersOverMail(go.toMail);

  // Used for the call alone: React runs the initializer in the first drawing, before any effect,
  // and not in later ones. The value is not needed here.
  useState(quotasOfPage);
  // Also while another place covers the mail: what was begun there goes on.
  useEffect(() => mailboxOfPage().follow(), []);
  // The empty dependency list ties the replayer to the life of the window instead of to single
  // drawings.
  useEffect(() => mountOneReplayer(getBridge()), []);
  // A mailbox that goes takes its buttons along.
  useEffect(catchFocus, [accounts.length]);
  // Registered here and not in the command bar itself, whose code is not mounted while it is
  // closed.
  useCommandBarHotkey();
  // The keys of the views come from VIEWS, so a new view brings its own along. The entries after
  // the spread win if a key occurs twice. The conversation key and 3 both toggle the assistant
  // rail.
  useShellKeys({
    ...Object.fromEntries(VIEW_NAMES.map((view) => [VIEWS[view].key, () => go.toViewByKey(view)])),
    [VIEW_KEYS.classic]: go.toMailByKey,
    [VIEW_KEYS.conversation]: railPlace.toggle,
    3: railPlace.toggle,
    ',': () => settingsPlace.open(),
  });

  // Runs when the first steps are completed. flushSync makes React take the wizard away and draw
  // the mail at once; with an ordinary update the focus would be moved on the page as it was
  // before.
  const beginWithMail = () => {
    flushSync(endFirstRun);
    // Without a mailbox there is no message list to focus, so the keyboard is caught by what is
    // shown instead.
    if (accounts.length > 0) focusList();
    else catchFocus();
  };

  return (
    <div className="tavren-app">
      <DeskOverMail setDesk={letters.setDesk} />
      <EventReminders onOpen={go.openEvent} />
      <UiStateOfWindow go={go} />
      <WindowTitleBar platform={platform} go={go} />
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
      <div className="tavren-places">
        <main className="tavren-main">
          <ErrorBoundary label="Mailbox">
            <UnderView go={go}>
              <MailPlace go={go} letters={letters} firstRun={firstRun} />
            </UnderView>
          </ErrorBoundary>
          <OpenView platform={platform} go={go} />
        </main>
        <OpenRail go={go} />
      </div>
      <ErrorBoundary label="The command bar">
        <OpenCommandBar go={go} />
      </ErrorBoundary>
      <OpenOutbox />
      <OpenSettings />
      <OpenKeyboardShortcuts canCompose={accounts.length > 0} />
      <SessionWatch />
      <FollowAssistant />
      {firstRun === 'running' && (
        <ErrorBoundary label="The first steps">
          <OnboardingWizard
            accountCount={accounts.length}
            activeAccountId={activeAccountId ?? ''}
            onRefreshAccounts={accountsHub.refreshAccounts}
            onAccountAdded={(accountId) => void selectAddedAccount(accountId)}
            onComplete={beginWithMail}
          />
        </ErrorBoundary>
      )}
      <OpenAccountSetup onListed={catchFocus} />
    </div>
  );
}

/** What it holds was drawn outside, and stays untouched when a view comes or goes over it. */
function UnderView({ go, children }: { go: Navigation; children: ReactNode }) {
  // The hook draws this component again when a view opens or closes. The children are still the
  // same element that Shell made, so React skips them; drawing MailPlace in here instead would
  // draw the mail anew each time. While a view is open, inert keeps focus and clicks out of the
  // mail.
  return (
    <div className="tavren-under-peek" inert={useOpenView(go) !== null}>
      {children}
    </div>
  );
}

/**
 * Draws the open view in a layer beside the mail and not inside UnderView, where it would be inert
 * itself. The layer is keyed by the view's name, so going from the calendar to the attachments
 * mounts a fresh layer, and nothing of the first carries over.
 */
function OpenView({ platform, go }: { platform: string; go: Navigation }) {
  const open = useOpenView(go);
  if (open === null) return null;
  // Label, key and key handler come from the same entry as the view, so the shortcut shown in the
  // header is the one Shell registers: for the calendar, the modifier followed by 4.
  const { label, key, onKey, View } = VIEWS[open];
  return (
    <SurfacePeek
      key={open}
      label={label}
      peek={open}
      hotkey={modKey(platform) + key}
      onClose={go.peek.close}
      onKey={onKey}
    >
      <ErrorBoundary label={label}>
        <View openConversation={go.openConversation} openEvent={go.openEvent} />
      </ErrorBoundary>
    </SurfacePeek>
  );
}

/** It is there for the key that opens it, also where its code is still being read. */
const OpenCommandBar = ({ go }: { go: Navigation }) => useCommandBarState() && <MailCommandBar go={go} />;

/**
 * Lists the keys of the views from VIEWS. The assistant is a rail and has no entry there, so its J
 * is written out and has to be kept in step by hand.
 */
function OpenKeyboardShortcuts({ canCompose }: { canCompose: boolean }) {
  // Subscribes to the sheet's own store, so opening it draws this component alone.
  if (!useSyncExternalStore(shortcutsSheet.subscribe, shortcutsSheet.snapshot)) return null;
  return (
    <ErrorBoundary label="The keyboard shortcuts">
      <KeyboardShortcuts
        onClose={() => shortcutsSheet.set(false)}
        canCompose={canCompose}
        views={[...VIEW_NAMES.map((view) => VIEWS[view]), { label: 'Assistant', key: 'J' }]}
      />
    </ErrorBoundary>
  );
}

/**
 * Gathers what the window shows from several stores and passes it on. As a component of its own it
 * can follow settings, outbox and account setup without drawing Shell again. An open view decides
 * the route: with the calendar over the mail it is 'calendar', without a layer 'classic', and
 * 'accounts' where the mail is not shown. The three subscriptions are hooks and must stay
 * unconditional, though they stand inside an object.
 */
function UiStateOfWindow({ go }: { go: Navigation }) {
  const { accounts, activeAccountId } = useAccounts();
  const openView = useOpenView(go);
  return (
    <UiStatePosts
      route={openView ?? (go.showsMail ? 'classic' : 'accounts')}
      activeAccountId={activeAccountId}
      accountCount={accounts.length}
      layers={{
        'account-setup': useSyncExternalStore(accountSetup.subscribe, accountSetup.isOpen),
        settings: useSyncExternalStore(settingsPlace.subscribe, settingsPlace.snapshot) !== null,
        outbox: useSyncExternalStore(outboxPlace.subscribe, outboxPlace.isOpen),
      }}
      mailbox={mailboxOfPage().state}
    />
  );
}
