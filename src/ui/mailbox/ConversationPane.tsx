/** The right side of the window: the open conversation below the actions for it. */
import { useCallback, useEffect, useEffectEvent, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import { isOwnSender } from '../../data/render/quoteFold.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { getBridge } from '../bridge/bridge.ts';
import { isPlatformAccountId } from './accountLoad.ts';
import { ErrorBoundary } from '../design/ErrorBoundary.tsx';
import { draftIdOfAnswer } from '../../shared/sending/draftIds.ts';
import type { OnCompose } from '../composer/draft.ts';
import { isForwarded } from '../composer/model/subjects.ts';
import { typedAhead } from '../composer/typedAhead.ts';
import { fireForward, fireReply, fireReplyAll, type AnswerRequest } from './composeHandOff.ts';
import { sourceFromReaderVM } from './composeSeeds.ts';
import { isBodyNotDownloaded, withBody } from './conversation/bodyDownload.ts';
import type { MessageReaderProps } from './conversation/readerProps.ts';
import { inNextPause } from './conversation/pacedWork.ts';
import { useMessageSource } from './conversation/useMessageSource.tsx';
import type { FolderTrees } from './folders/folderModel.ts';
import { FolderPicker } from './folders/FolderPicker.tsx';
import { useAccountLabels } from './labelCatalogs.ts';
import { focusList } from './ListPane.tsx';
import { type Mailbox, NO_TEXT_YET } from './mailbox.ts';
import { chosenMessage, messageExports } from './messageExports.ts';
import { createDraftOpener } from './openDraft.ts';
import type { OpenThread } from './mailboxState.ts';
import { usePublishedSelection } from './publishedSelection.ts';
import { useQuoteAhead } from './quoteAhead.ts';
import { useMessageInFocus, usePageKeys } from './readingFocus.ts';
import { ReadingPane } from './ReadingPane.tsx';
import { toasts } from '../toast/toasts.ts';
import type { IsMarked } from './threadList/listPrefs.ts';
import { useAutoMarkRead } from './triage/autoMarkRead.ts';
import { LabelPicker } from './triage/LabelPicker.tsx';
import {
  handlersOf,
  MAIL_ACTIONS,
  type ActionDetails,
  type MailActionId,
  type ResponseId,
} from './triage/mailActions.ts';
import { withPendingFlags } from './triage/pendingChanges.ts';
import { ReadingToolbar } from './triage/ReadingToolbar.tsx';
import { ALL_THAT_CLOUD_DOES } from './triage/refusals.ts';
import { useUnseenArrivals } from './unseenArrivals.ts';
import type { ReaderMessageVM, ThreadRowVM } from '../message/viewModels.ts';
import { NO_WRITTEN_LETTERS, type WrittenLettersStore } from './writtenLetters.ts';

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

export function ConversationPane(props: ConversationPaneProps) {
  const { mailbox } = props;
  const open = useSyncExternalStore(mailbox.state.subscribe, () => mailbox.state.snapshot().open);
  const inFocus = useMessageInFocus();
  usePageKeys();
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- it only notes where the focus is
    <section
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

const NO_MESSAGES: readonly ReaderMessageVM[] = [];

interface OpenConversationProps extends ConversationPaneProps {
  open: OpenThread | null;
  messageInFocus(): string | undefined;
}

function OpenConversation(props: OpenConversationProps) {
  const { mailbox, accounts, trees, now, open, isMarked, onCompose, messageInFocus } = props;
  const written = props.written ?? NO_WRITTEN_LETTERS;
  const { isCovering: isCovered, answeredId, answeredIds } = useSyncExternalStore(written.subscribe, written.snapshot);
  const { triage, list } = mailbox;
  const hasSelection = useSyncExternalStore(list.subscribe, () => list.snapshot().selected.size > 0);
  const row = useOpenRow(mailbox, open);
  const [messages, keepMessages] = useMessagesOf(open);
  const source = useMessageSource(open?.threadId, open?.subject);
  const [asked, setAsked] = useState<{ threadId: string; picker: 'folder' | 'label' } | null>(null);
  // What is chosen there is for the conversation that it was opened for. It must not come back with that by itself either.
  if (asked && (asked.threadId !== open?.threadId || hasSelection)) setAsked(null);
  const picker = asked?.picker;
  const ask = (wanted: 'folder' | 'label') => {
    if (hasSelection) list.ask(wanted);
    else if (open) setAsked({ threadId: open.threadId, picker: wanted });
  };
  const closePicker = () => setAsked(null);
  const account = accounts.find(({ accountId }) => accountId === open?.accountId);
  const selfAddresses = useMemo(() => accounts.flatMap(addressesOf), [accounts]);
  const mailboxAddresses = useMemo(() => account && addressesOf(account), [account]);
  const folders = (open && trees.byAccount[open.accountId]) ?? [];
  // What is selected may lie elsewhere.
  const noPlaces = isPlatformAccountId(open?.accountId) && !hasSelection ? ALL_THAT_CLOUD_DOES : undefined;
  const { labels, unavailableReason } = useAccountLabels(open?.accountId ?? null, folders);

  const letters = messages.filter(({ isDraft }) => !isDraft);
  const unseen = useUnseenArrivals(open?.threadId, messages, { selfAddresses, isCovered });
  // Whoever answers a letter has read it, also one that was open from the start, but none that comes meanwhile.
  const isAnswered = messages.some(({ messageId }) => answeredIds.includes(messageId));
  const isBeingRead = !isCovered || letters.at(-1)?.messageId === answeredId;
  useAutoMarkRead(
    {
      threadId: open?.threadId ?? null,
      unread: row?.unread === true,
      wish: useSyncExternalStore(triage.subscribe, () => triage.snapshot().unread.get(open?.threadId ?? '')),
      messageCount: row?.messageCount ?? 0,
      // One that brought only files has an empty text.
      readerBodyRendered:
        isBeingRead &&
        unseen.size === 0 &&
        messages.some(({ bodyHtml, bodyText }) => bodyHtml !== null || bodyText !== null),
      userOpened: open?.isByUser === true || isAnswered,
    },
    (threadId) => triage.run('mark-read', [threadId], { isByItself: true }),
  );
  usePublishedSelection({ open, messages, selfAddresses, preparation: mailbox.preparation, isCovered });

  const exports = useMemo(() => {
    const ports = { live: getBridge().live, preparation: mailbox.preparation };
    const openThreadId = () => mailbox.state.snapshot().open?.threadId;
    return open ? messageExports(ports, { ...open, messages, messageInFocus, openThreadId }) : {};
  }, [open, messages, mailbox, messageInFocus]);
  const answers = useAnswers(open, { selfAddresses, mailboxAddresses }, onCompose);
  const answerInvite = useInviteAnswer(account, messages);
  const newest = messages.at(-1);
  // The answer's own draft comes and goes by itself, and the buttons would move under the pointer. Its bar leads to it.
  const isOwnAnswer = isAnswered || draftIdOfAnswer(newest?.messageIdHeader ?? null) !== undefined;
  const offersDraft = useWhileRead(newest?.isDraft === true && !isOwnAnswer, isCovered, open?.threadId);
  const editDraft = () => {
    if (newest?.isDraft) answers.onEditDraft?.(newest);
  };
  const seen = letters.filter((letter) => !unseen.has(letter));
  // Whoever looked for one message means that one. Nobody means those to whom they have forwarded one.
  const answered =
    letters.find(({ messageId }) => messageId === open?.messageId) ??
    seen.findLast(({ subject = '', fromEmail }) => !isForwarded(subject) || !isOwnSender(fromEmail, selfAddresses)) ??
    seen.at(-1) ??
    letters.at(-1);
  useQuoteAhead(onCompose && answered);
  // Pressed before its letters are there, a key waits for them.
  const isAnswerable = onCompose && (answered !== undefined || messages.length === 0);
  const respond = (id: ResponseId) => (open && isAnswerable ? () => mailbox.answer(open.threadId, id) : undefined);
  const isDrawnLater = useLateDrawing(mailbox, open?.threadId, isCovered);
  useWantedAnswer(mailbox, open, messages, (id) => {
    if (answered) answers[ANSWERS[id]]?.(answered);
    else editDraft();
  });
  const act = (action: MailActionId, details?: ActionDetails) => {
    closePicker();
    if (!open) return;
    const { threadId } = open;
    // What this device remembers is about the one that is read: the menu says how that stands.
    if (!MAIL_ACTIONS[action].change) return triage.run(action, [threadId], details);
    // Whoever has selected something means that, wherever they press.
    const selected = [...list.snapshot().selected];
    list.clearSelection();
    triage.run(action, selected.length > 0 ? selected : [threadId], details);
    // The pressed button belongs to what has gone.
    if (mailbox.state.snapshot().open?.threadId !== threadId) focusList();
  };

  return (
    <>
      {open && row && (
        <ReadingToolbar
          key={open.threadId}
          starred={row.starred}
          read={!row.unread}
          pinned={isMarked(row, 'pinned', mailbox.pinFolderOf(row.threadId))}
          composeOnly={triage.isReadOnly(open.accountId)}
          gmailShortcuts={props.gmailShortcuts}
          actions={{
            ...handlersOf(act),
            // Also where there are none: whoever types a name then must not mean the mail by it.
            label: () => ask('label'),
          }}
          onSnooze={(wakeAt) => act('snooze', { wakeAt })}
          onMove={(to, toName) => act('move', { to, toName })}
          labelUnavailableReason={unavailableReason}
          // Those of the open conversation's mailbox may be none of the selection's.
          moveFolders={hasSelection ? null : folders}
          placesUnavailableReason={noPlaces}
          onChooseFolder={() => ask('folder')}
          folderPicker={
            picker === 'folder' ? (
              <FolderPicker
                folders={folders}
                unavailableReason={noPlaces}
                onPick={(to, toName) => act('move', { to, toName })}
                onJunk={() => act('spam')}
                onNotJunk={() => act('spam', { isJunk: false })}
                onClose={closePicker}
              />
            ) : (
              picker === 'label' && (
                <LabelPicker
                  {...(labels ?? { title: 'Apply label', choices: [] })}
                  noChoices={unavailableReason}
                  onPick={(label) => act('label', { label })}
                  onClose={closePicker}
                />
              )
            )
          }
          onEditDraft={offersDraft && answers.onEditDraft ? editDraft : undefined}
          onWriteOn={onCompose && editDraft}
          onReply={respond('reply')}
          onReplyAll={respond('reply-all')}
          onForward={respond('forward')}
          {...exports}
          onViewSource={
            newest && (() => source.show(chosenMessage({ ...open, messages, messageInFocus }) ?? answered ?? newest))
          }
        />
      )}
      <ReadingPane
        thread={open}
        messageCount={row?.messageCount}
        accountEmail={account?.email || null}
        selfAddresses={selfAddresses}
        mailboxAddresses={mailboxAddresses}
        pool={mailbox.pool}
        renderer={mailbox.renderer}
        preparation={mailbox.preparation}
        isDrawnLater={isDrawnLater}
        subscribeEvents={getBridge().live.onEngineEvent}
        now={now}
        onMessages={keepMessages}
        onShowSource={source.show}
        {...answers}
        onInviteRespond={answerInvite}
        {...(props.onOpenAccountSettings && { onOpenAccountSettings: props.onOpenAccountSettings })}
      />
      {source.dialog}
    </>
  );
}

const addressesOf = ({ email, sendAsIdentities }: AccountSummary) => [
  email,
  ...sendAsIdentities.map(({ address }) => address),
];

function useInviteAnswer(account: AccountSummary | undefined, conversation: readonly ReaderMessageVM[]) {
  const latest = useRef({ account, conversation });
  useEffect(() => {
    latest.current = { account, conversation };
  });
  return useCallback<NonNullable<MessageReaderProps['onInviteRespond']>>(async (message, response, reply) => {
    const answer = { ...latest.current, message, response, reply };
    const { answerInvitation } = await import('./answerInvitation.ts');
    return answerInvitation(answer, getBridge());
  }, []);
}

/** Stays as it is while a letter lies over the conversation: whoever clicks twice means the same button. */
function useWhileRead(value: boolean, isCovered: boolean, threadId: string | undefined): boolean {
  const [last, setLast] = useState({ value, threadId });
  const isKept = isCovered && last.threadId === threadId;
  if (!isKept && (last.value !== value || last.threadId !== threadId)) setLast({ value, threadId });
  return isKept ? last.value : value;
}

/** The conversation as its list has it, with what the user has changed since. */
function useOpenRow(mailbox: Mailbox, open: OpenThread | null): ThreadRowVM | undefined {
  const { listed, visitor, triage, rowOf } = mailbox;
  const read = () => (open ? rowOf(open.threadId) : undefined);
  const subscribe = useCallback(
    (listener: () => void) => {
      const endings = [listed.subscribe(listener), visitor.subscribe(listener)];
      return () => endings.forEach((end) => end());
    },
    [listed, visitor],
  );
  const row = useSyncExternalStore(subscribe, read);
  const changes = useSyncExternalStore(triage.subscribe, triage.snapshot);
  return row && withPendingFlags(row, changes);
}

/** The reading pane tells them a moment after another conversation was opened. Until then those of the last one are known. */
function useMessagesOf(open: OpenThread | null) {
  const threadId = open?.threadId;
  const [shown, setShown] = useState<{ threadId?: string | undefined; messages: readonly ReaderMessageVM[] }>({
    messages: NO_MESSAGES,
  });
  const keep = useCallback((messages: readonly ReaderMessageVM[]) => setShown({ threadId, messages }), [threadId]);
  return [shown.threadId === threadId ? shown.messages : NO_MESSAGES, keep] as const;
}

const ANSWERS = { reply: 'onReply', 'reply-all': 'onReplyAll', forward: 'onForward' } as const;

/** What was opened only to be answered lies under its answer. It is drawn in a pause of its writer, or as it comes to light. */
function useLateDrawing({ answeredUnread }: Pick<Mailbox, 'answeredUnread'>, threadId = '', isCovered: boolean) {
  const isDrawnLater = useSyncExternalStore(answeredUnread.subscribe, answeredUnread.snapshot) === threadId;
  useEffect(
    () => (isDrawnLater ? inNextPause(() => answeredUnread.set(null)) : undefined),
    [isDrawnLater, answeredUnread],
  );
  useEffect(() => {
    if (!isCovered) return undefined;
    // The list takes keys before that.
    return () => void setTimeout(() => answeredUnread.set(null));
  }, [isCovered, answeredUnread]);
  return isDrawnLater;
}

/** Carries out what was asked of a conversation before it could be read. */
function useWantedAnswer(
  { wantedAnswer, answeredUnread }: Pick<Mailbox, 'answeredUnread' | 'wantedAnswer'>,
  open: OpenThread | null,
  messages: readonly ReaderMessageVM[],
  answer: (id: ResponseId) => void,
): void {
  const wanted = useSyncExternalStore(wantedAnswer.subscribe, wantedAnswer.snapshot);
  const carryOut = useEffectEvent((id: ResponseId) => {
    wantedAnswer.set(null);
    answer(id);
  });
  const hasLeft = wanted !== null && wanted.threadId !== open?.threadId;
  const isReady = wanted !== null && !hasLeft && messages.length > 0;
  useEffect(() => {
    if (isReady) carryOut(wanted.id);
    else if (hasLeft) {
      wantedAnswer.set(null);
      answeredUnread.set(null);
    }
  }, [isReady, hasLeft, wanted, wantedAnswer, answeredUnread]);
}

interface Answers {
  onEditDraft?(message: ReaderMessageVM): void;
  onReply?(message: ReaderMessageVM): void;
  onReplyAll?(message: ReaderMessageVM): void;
  onForward?(message: ReaderMessageVM): void;
}

interface OwnAddresses {
  selfAddresses: readonly string[];
  /** Of the mailbox that the conversation lies in. */
  mailboxAddresses: readonly string[] | undefined;
}

/** None while nothing can be written. */
function useAnswers(
  open: OpenThread | null,
  { selfAddresses, mailboxAddresses = selfAddresses }: OwnAddresses,
  onCompose: OnCompose | undefined,
): Answers {
  const latest = useRef({ onCompose, open });
  useEffect(() => {
    latest.current = { onCompose, open };
  });
  const hasComposer = onCompose !== undefined;
  const { threadId = '', subject = '' } = open ?? {};
  return useMemo(() => {
    if (!hasComposer) return {};
    const { live, compose: letters } = getBridge();
    const drafts = createDraftOpener({ ...live, readSavedDraft: letters.readSavedDraft });
    const openComposer: OnCompose = (...letter) => latest.current.onCompose?.(...letter);
    const editDraft = (message: ReaderMessageVM) => {
      typedAhead.await();
      void drafts.open(message, openComposer);
    };
    const hasLeft = () => latest.current.open?.threadId !== threadId;
    const answer = async (shown: ReaderMessageVM, fire: (request: AnswerRequest, onCompose: OnCompose) => void) => {
      // Whoever answers their own draft wants to go on writing it.
      if (shown.isDraft) return editDraft(shown);
      let isLate = false;
      typedAhead.await(() => {
        isLate = true;
        if (!hasLeft()) toasts.danger(NO_TEXT_YET);
      });
      // A letter that has just come in may be without its text for a moment, and would be quoted as an empty one.
      const message = isBodyNotDownloaded(shown) ? await withBody(threadId, shown, live, hasLeft) : shown;
      if (isLate) return;
      if (!message) {
        typedAhead.refuse();
        if (!hasLeft()) toasts.danger(NO_TEXT_YET);
        return;
      }
      // Who wrote from another mailbox of this computer gets the answer like anybody else.
      const isFrom = (own: string) => isOwnSender(message.fromEmail, [own]);
      const self = mailboxAddresses.some(isFrom) ? selfAddresses : selfAddresses.filter((own) => !isFrom(own));
      const source = sourceFromReaderVM(message, subject, self);
      fire({ source, message, stageFiles: letters.stageMessageFiles }, openComposer);
    };
    return {
      onEditDraft: editDraft,
      onReply: (message) => void answer(message, fireReply),
      onReplyAll: (message) => void answer(message, fireReplyAll),
      onForward: (message) => void answer(message, fireForward),
    };
  }, [hasComposer, threadId, subject, selfAddresses, mailboxAddresses]);
}
