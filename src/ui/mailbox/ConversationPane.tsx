/** The right side of the window: the open conversation below the actions for it. */
import { useCallback, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { getBridge } from '../bridge/bridge.ts';
import type { OnCompose } from '../composer/draft.ts';
import { ErrorBoundary } from '../design/ErrorBoundary.tsx';
import type { FocusClaim } from '../focus.ts';
import type { ReaderMessageVM, ThreadRowVM } from '../message/viewModels.ts';
import { useAnswers, useInviteAnswer } from './answers.ts';
import { useRoomBesideLetter } from './conversation/besideLetter.ts';
import { standingOfConversation } from './conversation/conversationStanding.ts';
import { useMessageSource } from './conversation/useMessageSource.tsx';
import { ConversationToolbar } from './ConversationToolbar.tsx';
import type { FolderTrees } from './folders/folderModel.ts';
import type { Mailbox } from './mailbox.ts';
import type { OpenThread } from './mailboxState.ts';
import { chosenMessage, messageExports } from './messageExports.ts';
import { usePublishedSelection } from './publishedSelection.ts';
import { useQuoteAhead } from './quoteAhead.ts';
import { useMessageInFocus, usePageKeys } from './readingFocus.ts';
import { ReadingPane } from './ReadingPane.tsx';
import type { IsMarked } from './threadList/listPrefs.ts';
import { useAutoMarkRead } from './triage/autoMarkRead.ts';
import type { ResponseId } from './triage/mailActions.ts';
import { withPendingFlags } from './triage/pendingChanges.ts';
import { useUnseenArrivals } from './unseenArrivals.ts';
import { useLateDrawing, useWantedAnswer } from './wantedAnswer.ts';
import { NO_WRITTEN_LETTERS, type WrittenLettersStore } from './writtenLetters.ts';

/**
 * The props reach OpenConversation whole, by spread, so a new one needs no handing on. Without
 * onCompose no reply, forward or draft action is offered and no quote is prepared. Without written
 * both components fall back on the same NO_WRITTEN_LETTERS.
 */
export interface ConversationPaneProps {
  mailbox: Mailbox;
  accounts: readonly AccountSummary[];
  trees: FolderTrees;
  now: number;
  gmailShortcuts: boolean;
  isMarked: IsMarked;
  written?: WrittenLettersStore | undefined;
  onCompose?: OnCompose | undefined;
  onOpenAccountSettings?: ((accountId: AccountId) => void) | undefined;
}

/**
 * Draws the frame and keeps the parts that outlive a single conversation: the section that takes
 * the focus, and the error boundary. What depends on the messages is left to OpenConversation. The
 * boundary and data-acts-on both get the id of the open thread, which is undefined when nothing is
 * open.
 */
export function ConversationPane(props: ConversationPaneProps) {
  const { mailbox, written = NO_WRITTEN_LETTERS } = props;
  // Only the open part is selected, so a change elsewhere in the mailbox state does not redraw the
  // pane as long as this object stays the same.
  const open = useSyncExternalStore(mailbox.state.subscribe, () => mailbox.state.snapshot().open);
  const paneRef = useRef<HTMLElement>(null);
  const isCovered = useSyncExternalStore(written.subscribe, () => written.snapshot().isCovering);
  useRoomBesideLetter(paneRef, isCovered);
  const inFocus = useMessageInFocus();
  usePageKeys();
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- it only notes where the focus is
    <section
      ref={paneRef}
      className="reading-pane"
      aria-label="Reading pane"
      data-acts-on={open?.threadId}
      tabIndex={-1}
      onFocus={inFocus.onFocus}
      onBlur={inFocus.onBlur}
    >
      <ErrorBoundary label="This conversation" shown={open?.threadId}>
        <OpenConversation {...props} open={open} messageInFocus={inFocus.get} />
      </ErrorBoundary>
    </section>
  );
}

/**
 * One shared array, because a fresh [] in each render would count as changed and make the memos
 * and hooks that depend on messages run again.
 */
const NO_MESSAGES: readonly ReaderMessageVM[] = [];

interface OpenConversationProps extends ConversationPaneProps {
  open: OpenThread | null;
  /**
   * A getter and not a value: the message is looked up when an action is pressed, so it follows
   * the focus without a render.
   */
  messageInFocus(): string | undefined;
}

/**
 * Joins three sources that arrive at different times: the open thread from the state, its row from
 * the lists, and its messages from the reading pane, which reports them through keepMessages.
 * standingOfConversation turns them into a target, of which the kinds letter, draft and awaited
 * are told apart here, and that target decides what the toolbar offers and what an answer acts on.
 */
function OpenConversation(props: OpenConversationProps) {
  const { mailbox, accounts, trees, now, open, onCompose, onOpenAccountSettings, messageInFocus } = props;
  const { triage, preparation } = mailbox;
  const threadId = open?.threadId;
  const letters = props.written ?? NO_WRITTEN_LETTERS;
  const written = useSyncExternalStore(letters.subscribe, letters.snapshot);
  const isCovered = written.isCovering;
  const row = useOpenRow(mailbox, open);
  const [messages, keepMessages] = useMessagesOf(threadId);
  const source = useMessageSource(threadId, open?.subject);
  const account = accounts.find(({ accountId }) => accountId === open?.accountId);
  // selfAddresses covers all accounts, mailboxAddresses only the one that the open thread belongs
  // to; the latter is undefined when that account is not among them. Both are memoized because
  // other hooks and the reading pane take them as input.
  const selfAddresses = useMemo(() => accounts.flatMap(addressesOf), [accounts]);
  const mailboxAddresses = useMemo(() => account && addressesOf(account), [account]);

  const unseen = useUnseenArrivals(threadId, messages, { selfAddresses, isCovered });
  // A draft counts only beside other messages: a row labelled drafts with messageCount 1 gives
  // false, one with 3 gives true. Without a row it is false too.
  const holdsDraft = row !== undefined && row.messageCount > 1 && row.labels.includes('drafts');
  const standing = standingOfConversation({ open, messages, unseen, selfAddresses, written, holdsDraft });
  const { target, draft } = standing;
  useAutoMarkRead(
    {
      threadId: threadId ?? null,
      unread: row?.unread === true,
      wish: useSyncExternalStore(triage.subscribe, () => triage.snapshot().unread.get(threadId ?? '')),
      messageCount: row?.messageCount ?? 0,
      ...standing.reading,
    },
    (readId) => triage.run('mark-read', [readId], { isByItself: true }),
  );
  usePublishedSelection({ open, messages, selfAddresses, preparation, isCovered });

  // Everything is fixed at render except openThreadId, which reads the state when it is called and
  // can therefore tell that another conversation has been opened meanwhile. With nothing open the
  // result is {}, so spreading it into the toolbar adds no action.
  const exports = useMemo(() => {
    const openThreadId = () => mailbox.state.snapshot().open?.threadId;
    const ports = { live: getBridge().live, preparation };
    return open ? messageExports(ports, { ...open, messages, messageInFocus, openThreadId }) : {};
  }, [open, messages, mailbox, preparation, messageInFocus]);
  const answers = useAnswers(open, selfAddresses, mailboxAddresses, onCompose);
  const answerInvite = useInviteAnswer(account, messages);
  const isDraftOffered = useWhileRead(standing.isDraftOffered, isCovered, threadId);
  // Does nothing when there is no draft, or when answers has no onEditDraft. The toolbar and the
  // wanted answer both end here.
  const editDraft = (claim?: FocusClaim) => {
    if (draft) answers.onEditDraft?.(draft, claim);
  };
  useQuoteAhead(onCompose && target.kind === 'letter' ? target.message : undefined);
  // Gives a handler or undefined, and undefined withholds the action. A target that is still
  // awaited does not withhold it: the press goes to mailbox.answer with the thread and the kind of
  // answer, not straight to the composer.
  const respond = (id: ResponseId) =>
    open && onCompose && target.kind !== 'draft' ? () => mailbox.answer(open.threadId, id) : undefined;
  const isDrawnLater = useLateDrawing(mailbox, threadId, isCovered);
  // Carries out the answer that was asked for. With a letter as target, 'reply-all' becomes
  // answers.onReplyAll with that letter; 'edit-draft', or any answer while the target is no
  // letter, goes to editDraft. The claim on the focus is passed along in both cases.
  useWantedAnswer(mailbox, threadId, messages.length > 0, ({ id, claim }) => {
    if (target.kind === 'letter' && id !== 'edit-draft') answers[ANSWERS[id]]?.(target.message, claim);
    else editDraft(claim);
  });

  return (
    <>
      <ConversationToolbar
        mailbox={mailbox}
        open={open}
        row={row}
        folders={(open && trees.byAccount[open.accountId]) ?? []}
        isMarked={props.isMarked}
        gmailShortcuts={props.gmailShortcuts}
        letterActions={{
          onEditDraft:
            open && isDraftOffered && answers.onEditDraft
              ? () => (draft ? editDraft() : mailbox.answer(open.threadId, 'edit-draft'))
              : undefined,
          onWriteOn: onCompose && (() => editDraft()),
          onReply: respond('reply'),
          onReplyAll: respond('reply-all'),
          onForward: respond('forward'),
          ...exports,
          onViewSource:
            target.kind === 'awaited'
              ? undefined
              : () => source.show(chosenMessage({ ...open, messages, messageInFocus }) ?? target.message),
        }}
      />
      <ReadingPane
        thread={open}
        messageCount={row?.messageCount}
        accountEmail={account?.email || null}
        selfAddresses={selfAddresses}
        mailboxAddresses={mailboxAddresses}
        pool={mailbox.pool}
        renderer={mailbox.renderer}
        preparation={preparation}
        isDrawnLater={isDrawnLater}
        subscribeEvents={getBridge().live.onEngineEvent}
        now={now}
        onMessages={keepMessages}
        messageActions={{
          ...answers,
          onShowSource: source.show,
          onInviteRespond: answerInvite,
          ...(onOpenAccountSettings && { onOpenAccountSettings }),
        }}
      />
      {source.dialog}
    </>
  );
}

/**
 * Holds no 'edit-draft', which is why the caller must rule that id out before it looks here.
 */
const ANSWERS = { reply: 'onReply', 'reply-all': 'onReplyAll', forward: 'onForward' } as const;

const addressesOf = ({ email, sendAsIdentities }: AccountSummary) => [
  email,
  ...sendAsIdentities.map(({ address }) => address),
];

/** Stays as it is while a letter lies over the conversation: whoever clicks twice means the same button. */
function useWhileRead(value: boolean, isCovered: boolean, threadId: string | undefined): boolean {
  // The last value is stored with its thread, so that what is kept for one conversation is not
  // shown for the next. If the value turns from true to false while a letter covers the same
  // thread, true is still returned; once uncovered, false is returned and stored.
  const [last, setLast] = useState({ value, threadId });
  const isKept = isCovered && last.threadId === threadId;
  // This sets state during the render, which React answers by rendering again at once. The
  // comparison is what ends that: without it each render would ask for another.
  if (!isKept && (last.value !== value || last.threadId !== threadId)) setLast({ value, threadId });
  return isKept ? last.value : value;
}

/** The conversation as its list has it, with what the user has changed since. */
function useOpenRow(mailbox: Mailbox, open: OpenThread | null): ThreadRowVM | undefined {
  const { listed, visitor, triage, rowOf } = mailbox;
  const read = () => (open ? rowOf(open.threadId) : undefined);
  // The function must stay the same between renders, or React would end both subscriptions and
  // start them anew each time. A change in either listed or visitor makes the row be read again.
  const subscribe = useCallback(
    (listener: () => void) => {
      const endings = [listed.subscribe(listener), visitor.subscribe(listener)];
      return () => endings.forEach((end) => end());
    },
    [listed, visitor],
  );
  // read must return the same object while nothing has changed, as React compares the results by
  // identity. The pending changes are therefore laid over the row after this read and not within
  // it.
  const row = useSyncExternalStore(subscribe, read);
  const changes = useSyncExternalStore(triage.subscribe, triage.snapshot);
  return row && withPendingFlags(row, changes);
}

/** The reading pane tells them a moment after another conversation was opened. Until then those of the last one are known. */
function useMessagesOf(threadId: string | undefined) {
  const [shown, setShown] = useState<{ threadId?: string | undefined; messages: readonly ReaderMessageVM[] }>({
    messages: NO_MESSAGES,
  });
  // The messages are stored under the thread that this callback was made for. After A is followed
  // by B, the stored 'A' does not match 'B', and NO_MESSAGES is returned until the pane reports
  // for B. So no action can take a letter of A for one of B.
  const keep = useCallback((messages: readonly ReaderMessageVM[]) => setShown({ threadId, messages }), [threadId]);
  return [shown.threadId === threadId ? shown.messages : NO_MESSAGES, keep] as const;
}
