/** The open conversation: its messages in the order in which they were written, from the first unread one on. */
import {
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent,
  type RefObject,
} from 'react';
import {
  initialExpandedMessageIds,
  isOwnSender,
  landingMessageId,
  orderThreadMessages,
  replyParentLabel,
} from '../../../data/render/quoteFold.ts';
import { commandKey } from '../../../shared/commandKey.ts';
import { useAppearance } from '../../appearance.ts';
import { isInField, leaveFocus, moveFocus } from '../../focus.ts';
import { takeAwaitedFocus } from '../readingFocus.ts';
import type { ReaderMessageVM } from '../../message/viewModels.ts';
import { useThreadBodyDownload } from './bodyDownload.ts';
import { FindBar } from './FindBar.tsx';
import { MessageBlock } from './MessageBlock.tsx';
import { drawInTurn } from './pacedWork.ts';
import { createPreparation } from './preparedMessage.ts';
import type { MessageReaderProps } from './readerProps.ts';

/** A new conversation begins anew: nothing of the last one's state may reach it. */
export function MessageReader(props: MessageReaderProps) {
  return <Conversation key={`${props.threadId ?? ''} ${props.startsAt ?? ''}`} {...props} />;
}

function Conversation(props: MessageReaderProps) {
  const { subject, threadId, selfAddresses, renderer, headerActions, headerPanel } = props;
  const { theme } = useAppearance().appearance;
  const download = useThreadBodyDownload(threadId, props.messages, props.onBodiesDownloaded);
  const messages = useMemo(() => orderThreadMessages(download.messages), [download.messages]);
  const preparation = useMemo(() => props.preparation ?? createPreparation(renderer), [props.preparation, renderer]);
  const startId =
    messages.find(({ messageId }) => messageId === props.startsAt)?.messageId ?? landingMessageId(messages);
  const { expanded, openedWithAll, toggle, expandAll } = useExpansion(messages, startId);
  const parentNames = useMemo(() => messages.map((_, index) => replyParentLabel(messages, index)), [messages]);
  const [focusedId, setFocusedId] = useState(startId);
  const { findRequest, closeFind } = useFindKey();
  const [linkStatus, setLinkStatus] = useState<string | null>(null);
  const articleRef = useRef<HTMLElement>(null);
  const conversation = useCallback(() => articleRef.current, []);

  useLanding(articleRef, startId);
  useEffect(() => takeAwaitedFocus(articleRef.current), []);

  /** Undefined where no message follows: an arrow then scrolls the letter. */
  const focusing = (message: ReaderMessageVM | undefined) =>
    message &&
    (() => {
      setFocusedId(message.messageId);
      moveFocus(itemOf(articleRef.current, message.messageId));
    });

  const followFocus = ({ target }: { target: Element }) => {
    const item = target.closest<HTMLElement>('[data-message-id]');
    if (item?.dataset['messageId']) setFocusedId(item.dataset['messageId']);
  };

  function handleKey(event: KeyboardEvent): void {
    if (event.ctrlKey || event.metaKey || event.altKey || event.defaultPrevented || isInField(event.target as Element))
      return;
    const at = messages.findIndex(({ messageId }) => messageId === focusedId);
    const message = messages[at];
    // Beside the messages, an answer is what the strip above offers.
    const answered = isInMessage(event.target) ? message : undefined;
    const actions: Record<string, (() => void) | undefined> = {
      j: focusing(messages[at + 1]) ?? stay,
      ArrowDown: focusing(messages[at + 1]),
      k: focusing(messages[at - 1]) ?? stay,
      ArrowUp: focusing(messages[at - 1]),
      // A button under the focus has its own Enter.
      Enter: message && !isControl(event.target) ? () => toggle(message.messageId) : undefined,
      o: message && (() => toggle(message.messageId, true)),
      r: answered && props.onReply && (() => props.onReply!(answered)),
      a: answered && props.onReplyAll && (() => props.onReplyAll!(answered)),
      f: answered && props.onForward && (() => props.onForward!(answered)),
    };
    const action = actions[commandKey(event)];
    if (!action) return;
    event.preventDefault();
    action();
    if (event.key === 'Enter') keepFocus(event);
  }

  return (
    <>
      {findRequest > 0 && <FindBar conversation={conversation} request={findRequest} onClose={closeFind} />}
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- its keys are those of the list in it */}
      <article
        ref={articleRef}
        className="conversation"
        aria-label={`Conversation: ${subject}`}
        tabIndex={-1}
        onKeyDown={handleKey}
        onFocus={followFocus}
        onClick={keepFocus}
      >
        <header className="reading-head">
          <h2 className="reading-subject" dir="auto" title={subject}>
            {subject}
          </h2>
          <div className="reading-head-chips" data-in-passing>
            {props.headerChip}
            {messages.length > 0 && (
              <button type="button" className="msg-chip" onClick={expandAll}>
                Expand all
              </button>
            )}
            {headerActions}
          </div>
        </header>
        {headerPanel}
        <ul className="reading-messages" aria-label="Messages">
          {messages.map((message, index) => (
            <MessageBlock
              key={`${message.accountId} ${message.messageId}`}
              message={message}
              threadSubject={subject}
              parentName={parentNames[index]!}
              isOwn={isOwnSender(message.fromEmail, selfAddresses)}
              isExpanded={expanded.has(message.messageId)}
              isFocused={message.messageId === focusedId}
              mayWait={openedWithAll.has(message.messageId)}
              isSearched={findRequest > 0}
              preparation={preparation}
              theme={theme}
              services={props}
              bodyState={download.state}
              onRetryBody={download.retry}
              onToggle={toggle}
              onLinkStatus={setLinkStatus}
            />
          ))}
        </ul>
      </article>
      {linkStatus && (
        <p className="link-status" data-tavren-security="link-destination">
          {linkStatus}
        </p>
      )}
    </>
  );
}

/** A letter that is being written covers the conversation, and the browser searches it. */
const OVER_THE_CONVERSATION = '[aria-modal="true"], .tavren-peek, .letter-sheet:not([hidden])';

/** The open conversation is searched from wherever the focus is, so that one opened from the list needs no further step. */
function useFindKey() {
  const [findRequest, setRequest] = useState(0);
  useEffect(() => {
    const find = (event: globalThis.KeyboardEvent) => {
      const isFind =
        (event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey && commandKey(event).toLowerCase() === 'f';
      if (!isFind || event.defaultPrevented || document.querySelector(OVER_THE_CONVERSATION)) return;
      event.preventDefault();
      setRequest((request) => request + 1);
    };
    document.addEventListener('keydown', find);
    return () => document.removeEventListener('keydown', find);
  }, []);
  return { findRequest, closeFind: () => setRequest(0) };
}

/** Of a longer conversation the rest follows in turn. */
const OPENED_AT_ONCE = 5;

/** What arrives in an open conversation joins by the same rule, and changes nothing that the reader opened or closed. */
function useExpansion(messages: readonly ReaderMessageVM[], startId: string | null) {
  const [state, setState] = useState(() => ({
    known: new Set(messages.map(({ messageId }) => messageId)),
    expanded: initialExpandedMessageIds(messages).add(startId ?? ''),
  }));
  const isKnown = messages.every(({ messageId }) => state.known.has(messageId));
  if (!isKnown) {
    const opening = initialExpandedMessageIds(messages);
    const added = messages.filter(({ messageId }) => !state.known.has(messageId));
    // A draft that joins is being written at this moment, and each of its versions is another message.
    const isWritten = ({ isDraft }: ReaderMessageVM) => isDraft && state.known.size > 0;
    const opened = added.filter((message) => opening.has(message.messageId) && !isWritten(message));
    setState({
      known: new Set([...state.known, ...added.map(({ messageId }) => messageId)]),
      expanded: new Set([...state.expanded, ...opened.map(({ messageId }) => messageId)]),
    });
  }
  const toggle = useCallback((messageId: string, isOpen?: boolean) => {
    setState(({ known, expanded }) => {
      const next = new Set(expanded);
      if (isOpen ?? !expanded.has(messageId)) next.add(messageId);
      else next.delete(messageId);
      return { known, expanded: next };
    });
  }, []);
  const [openedWithAll, setOpenedWithAll] = useState<ReadonlySet<string>>(new Set());
  const waiting = useRef<(() => void)[]>([]);
  const stopOpening = useCallback(() => waiting.current.forEach((takeBack) => takeBack()), []);
  useEffect(() => stopOpening, [stopOpening]);
  const expandAll = () => {
    stopOpening();
    const closed = messages.map(({ messageId }) => messageId).filter((messageId) => !state.expanded.has(messageId));
    setOpenedWithAll(new Set([...openedWithAll, ...closed]));
    for (const messageId of closed.slice(0, OPENED_AT_ONCE)) toggle(messageId, true);
    waiting.current = closed.slice(OPENED_AT_ONCE).map((messageId) => drawInTurn(() => toggle(messageId, true)));
  };
  return { expanded: state.expanded, openedWithAll, toggle, expandAll };
}

/**
 * Some controls are gone once they are pressed, and the text is once Enter folds it. Their message then keeps the focus, and
 * the space bar turns its pages.
 */
function keepFocus({ target }: { target: EventTarget }): void {
  const item = (target as Element).closest<HTMLElement>('[data-message-id]');
  requestAnimationFrame(() => {
    // A folded one is nothing but its button.
    const button = item?.querySelector<HTMLElement>('.msg-summary');
    leaveFocus(null, button ?? item, { preventScroll: true });
  });
}

const itemOf = (article: Element | null, messageId: string) =>
  article?.querySelector<HTMLElement>(`[data-message-id="${CSS.escape(messageId)}"]`);

/** Until then, whoever opened a conversation has not begun to read. */
const LANDING_MS = 2000;

/** Letters grow as they are drawn, and one that has just arrived joins: the first unread one stays in view meanwhile. */
function useLanding(articleRef: RefObject<HTMLElement | null>, landingId: string | null): void {
  const latest = useRef(landingId);
  useLayoutEffect(() => {
    latest.current = landingId;
  });
  useEffect(() => {
    const article = articleRef.current;
    const list = article?.querySelector('.reading-messages');
    if (!article || !list || typeof ResizeObserver === 'undefined') return undefined;
    let landedAt = 0;
    const land = () => {
      if (latest.current) landOn(article, latest.current);
      landedAt = article.scrollTop;
    };
    const observer = new ResizeObserver(land);
    const leave = () => {
      observer.disconnect();
      article.removeEventListener('scroll', leaveWithReader);
    };
    const leaveWithReader = () => {
      if (Math.abs(article.scrollTop - landedAt) > 1) leave();
    };
    land();
    observer.observe(list);
    article.addEventListener('scroll', leaveWithReader);
    const timer = setTimeout(leave, LANDING_MS);
    return () => {
      clearTimeout(timer);
      leave();
    };
  }, [articleRef]);
}

/** A message that would begin in the lower half gets the whole pane. */
function landOn(article: HTMLElement, messageId: string): void {
  const item = itemOf(article, messageId);
  if (!item) return;
  const top = item.getBoundingClientRect().top - article.getBoundingClientRect().top;
  if (top <= article.clientHeight / 2) return;
  item.scrollIntoView({ block: 'start' });
  // Little follows it: the title stays whole.
  const titleHeight = article.querySelector<HTMLElement>('.reading-head')?.offsetHeight ?? 0;
  if (article.scrollTop < titleHeight) article.scrollTop = 0;
}

/** Beyond the last message the key would be the list's, and the next one would act on another conversation. */
const stay = () => {};
const isInMessage = (target: EventTarget) => (target as Element).closest('[data-message-id]') !== null;
const isControl = (target: EventTarget) => (target as Element).closest('button, a') !== null;
