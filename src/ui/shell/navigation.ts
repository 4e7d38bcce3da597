/** Where the window is: in the mail or among the mailboxes, with a view over that or without. Every way there begins here. */
import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react';
import { flushSync } from 'react-dom';
import type { MailNavigatePayload } from '../../../bridge/notifications.ts';
import { buildBannerModel } from '../accountStatus/accountStatus.ts';
import type { UseAccounts } from '../accountsHub/accountsHub.ts';
import { pointOutAccount } from '../accountsHub/AccountsView.tsx';
import { getBridge } from '../bridge/bridge.ts';
import type { DisplayEvent } from '../calendar/types.ts';
import { wantedEvent } from '../calendar/wantedEvent.ts';
import { navBus, type NavBusEvent } from '../commandBar/navBus.ts';
import { goToOpenText } from '../composer/letterBars.ts';
import { typedAhead } from '../composer/typedAhead.ts';
import { asStep, isWriting, moveFocus } from '../focus.ts';
import { chooseList, focusList } from '../mailbox/listFocus.ts';
import { mailboxOfPage } from '../mailbox/mailbox.ts';
import { openFound } from '../mailbox/openings.ts';
import type { FirstRun } from '../onboarding/firstRun.ts';
import { outboxPlace } from '../outbox/OpenOutbox.tsx';
import { settingsPlace } from '../settings/settingsPlace.ts';
import { createMailPeek } from './mailPeek.ts';
import { VIEWS, type ConversationPlace, type ViewName } from './views.tsx';

export type Navigation = ReturnType<typeof useNavigation>;

export function useNavigation(hub: UseAccounts, firstRun: FirstRun) {
  const { accounts, activeAccountId, accountStatuses } = hub;
  const [place, setPlace] = useState<'mail' | 'accounts'>('mail');
  const [peek] = useState(createMailPeek);
  const [wanted, setWanted] = useState<NavBusEvent & { count: number }>();
  const showsMail = accounts.length > 0 && place === 'mail';
  // What once led into the mail does so only once: it comes back as it was left.
  if (wanted && !showsMail) setWanted(undefined);

  const canOpen = (view: ViewName) => accounts.length > 0 || (!VIEWS[view].needsMailbox && firstRun === 'over');
  const toMail = () => {
    settingsPlace.close();
    setPlace('mail');
    peek.close();
  };
  const toMailByKey = () => {
    // From the middle of a letter it leads to the list, to look something up, and so it does from a notice; from elsewhere to
    // where the mail was left.
    const isBesideMail = document.activeElement?.closest('.letters, .tavren-toasts') != null;
    const isCovered = !showsMail || peek.snapshot() !== null || settingsPlace.snapshot() !== null;
    flushSync(toMail);
    if (isBesideMail || document.activeElement === document.body) focusList();
    // Who is there already begins at the top of the list.
    else if (!isCovered && !isWriting()) chooseList(mailboxOfPage(), () => {});
  };
  const toView = (view: ViewName) => {
    if (!canOpen(view)) return;
    settingsPlace.close();
    setPlace('mail');
    peek.open(view);
  };
  const toViewByKey = (view: ViewName) => {
    if (VIEWS[view].isToggledByKey && peek.snapshot() === view) toMail();
    else toView(view);
  };
  const openEvent = (event: DisplayEvent) => {
    wantedEvent.set(event);
    toView('calendar');
  };
  const toAccounts = () => {
    peek.close();
    // The list has to be there before something in it is pointed out.
    flushSync(() => setPlace('accounts'));
    const ailing = buildBannerModel(accounts, accountStatuses);
    if (ailing) pointOutAccount(ailing.accountId);
    else focusPage();
  };
  const selectAccount = (accountId: string) => {
    hub.setActiveAccount(accountId);
    mailboxOfPage().state.filterAccount(accounts.length > 1 ? accountId : null, []);
  };
  const openConversation = ({ accountId, threadId, messageId }: ConversationPlace) => {
    const { accountFilter } = mailboxOfPage().state.snapshot();
    if (accountFilter !== null && accountFilter !== accountId) selectAccount(accountId);
    toMail();
    void openFound(mailboxOfPage(), threadId, { messageId });
  };

  const openNotified = useEffectEvent(({ thread_id: threadId, account_id: accountId }: MailNavigatePayload) => {
    if (accountId !== activeAccountId) hub.setActiveAccount(accountId);
    typedAhead.interruptWriting();
    outboxPlace.close();
    openConversation({ accountId, threadId });
  });
  useEffect(() => getBridge().notifications.onMailNavigate((mail) => asStep(() => openNotified(mail))), []);
  const openWanted = useEffectEvent((event: NavBusEvent) => {
    toMail();
    setWanted((before) => ({ ...event, count: (before?.count ?? 0) + 1 }));
  });
  useEffect(() => navBus.subscribe((event) => openWanted(event)), []);

  return {
    showsMail,
    wanted,
    peek,
    canOpen,
    toMail,
    toMailByKey,
    toView,
    toViewByKey,
    toAccounts,
    selectAccount,
    openConversation,
    openEvent,
  };
}

/** Only what asks here is drawn anew when a view comes or goes, and the mail below stays as it is. */
export function useOpenView({ peek, canOpen }: Pick<Navigation, 'peek' | 'canOpen'>): ViewName | null {
  const opened = useSyncExternalStore(peek.subscribe, peek.snapshot);
  // It stays away for as long as there is nothing below it.
  return opened !== null && canOpen(opened) ? opened : null;
}

/** Never to a button: the next key, meant for what is gone, would begin something. */
function focusPage(): void {
  const page = document.querySelector('.tavren-main');
  const starts = ['.tavren-peek', 'h1[tabindex]', '[role="listbox"]', 'h2'];
  moveFocus(starts.map((start) => page?.querySelector<HTMLElement>(start)).find(Boolean));
}

/**
 * A control that is gone takes the focus along: the keyboard would start again at the window's edge. Also below a dialog, which
 * gives it back there: to a letter that is open, before any mail.
 */
export function catchFocus(): void {
  if (document.activeElement === document.body && !goToOpenText()) focusPage();
}
