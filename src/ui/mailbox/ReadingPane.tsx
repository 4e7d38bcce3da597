/** The right side of the window: the open conversation, with everything that it needs of the application. */
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import type { SaveAttachmentResult, SaveMessageAttachmentRequest } from '../../../bridge/export.ts';
import { mayLoadRemoteImages } from '../../data/render/remotePolicy.ts';
import type { MessageRenderer } from '../../data/render/messageRenderer.ts';
import type { SubscribeEngineEvents } from '../../data/live/dataSource.ts';
import type { MessageBodyPool } from '../../data/live/messageBody.ts';
import { describeAttachmentDownloadOutcome, type AttachmentOutcomeKind } from '../../shared/attachmentOutcome.ts';
import { attachmentDragStart } from '../message/attachmentDragSource.ts';
import { getBridge } from '../bridge/bridge.ts';
import { exportFailureText, savedPlace } from '../bridge/exportWords.ts';
import { isNamedByCloud } from '../../shared/cloudIds.ts';
import { deviceNoun } from '../deviceNoun.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { useAssistant } from '../assistant/aiConnector.ts';
import { useThreadSummary } from '../assistant/useThreadSummary.tsx';
import { settingsStore, useSettings } from '../settingsStore.ts';
import { toasts, type ToastVariant } from '../toast/toasts.ts';
import { AttachmentRail, type AttachmentRailProps } from './attachments/AttachmentRail.tsx';
import { railRowsFromMessages, type RailMode } from './attachments/railRows.ts';
import { MessageReader } from './conversation/MessageReader.tsx';
import type { Preparation } from './conversation/preparedMessage.ts';
import type { MessageReaderProps } from './conversation/readerProps.ts';
import { createInlinePictures } from './data/inlinePictures.ts';
import { proxyRemoteImage } from './data/remoteImageProxy.ts';
import { useThreadMessages } from './data/threadMessages.ts';
import { EmptyState, ErrorState, ReaderSkeleton } from './MailStates.tsx';
import { isWriting } from '../focus.ts';
import { openAttachment } from '../message/openAttachment.ts';
import { createRecentPictures } from '../message/recentPictures.ts';
import type { ReaderMessageVM } from '../message/viewModels.ts';
import { stayIn } from '../place.ts';
import { subscribeReadThrough } from '../readThroughSignal.ts';
import { readAttachmentRailPinned, writeAttachmentRailPinned } from './viewPrefs/attachmentRailPin.ts';

export interface OpenThread {
  threadId: string;
  accountId: string;
  subject: string;
  messageId?: string;
}

export interface ReadingPaneProps {
  thread: OpenThread | null;
  messageCount?: number | undefined;
  /** The mailbox's own address. */
  accountEmail: string | null;
  selfAddresses: readonly string[];
  mailboxAddresses?: readonly string[] | undefined;
  pool: MessageBodyPool;
  renderer: MessageRenderer;
  preparation: Preparation;
  /** Its letters are only read for now. */
  isDrawnLater?: boolean;
  subscribeEvents?: SubscribeEngineEvents | undefined;
  now: number;
  onOpenAccountSettings?(accountId: string): void;
  /** Those that are shown, oldest first. */
  onMessages?(messages: readonly ReaderMessageVM[]): void;
  onShowSource?(message: ReaderMessageVM): void;
  onEditDraft?(message: ReaderMessageVM): void;
  onReply?(message: ReaderMessageVM): void;
  onReplyAll?(message: ReaderMessageVM): void;
  onForward?(message: ReaderMessageVM): void;
  onInviteRespond?: MessageReaderProps['onInviteRespond'];
}

/** Its failure is told beside the file. */
const saveAttachment = async (request: SaveMessageAttachmentRequest): Promise<SaveAttachmentResult> => {
  const answer = await getBridge().live.saveMessageAttachment(request);
  if (answer.ok) toasts.success(`Saved ${savedPlace([answer.path])}.`);
  else if (answer.reason !== 'canceled') {
    return { ...answer, reason: `${request.filename} couldn’t be saved. ${exportFailureText(answer.reason)}` };
  }
  return answer;
};
const postOneClick = async (uri: string) => (await getBridge().live.unsubscribePostOneClick(uri)).ok;

/** The rule joins those that are stored. */
const alwaysLoadImagesFrom = (senderEmail: string): Promise<boolean> =>
  settingsStore.update(({ remoteImageRules: { senders, domains } }) => ({
    remoteImageRules: { senders: { ...senders, [senderEmail.trim().toLowerCase()]: 'allow' }, domains },
  }));

export function ReadingPane(props: ReadingPaneProps) {
  const { thread, accountEmail, selfAddresses, pool, renderer, preparation, subscribeEvents, now } = props;
  const [reloadNonce, setReloadNonce] = useState(0);
  const { messages, isLoading, bodyFailed } = useThreadMessages({
    pool,
    threadId: thread?.threadId ?? null,
    accountId: thread?.accountId,
    messageCount: props.messageCount,
    accountEmail,
    now,
    reloadNonce,
    subscribeEvents,
  });
  const isInCloud = isNamedByCloud(thread?.threadId ?? '');
  // Once the cloud answers others again, it will answer this as well.
  const isOutage = bodyFailed && isInCloud;
  useEffect(() => {
    if (!isOutage) return undefined;
    return subscribeReadThrough((isReached) => {
      if (isReached) setReloadNonce((one) => one + 1);
    });
  }, [isOutage]);
  const { settings, isStored } = useSettings();
  const inline = useInlineImages(thread?.threadId);
  const drawer = useAttachmentDrawer(thread?.threadId ?? '');
  const subject = thread?.subject || '(no subject)';
  const { connector, isKnown } = useAssistant();
  const summary = useThreadSummary({
    connector,
    threadId: thread?.threadId ?? '',
    title: subject,
    newestId: messages.at(-1)?.messageId,
  });

  const { remoteImageRules } = settings;
  // Until it is known what the user decided, no sender learns that a letter was opened.
  const loadRemoteImagesByDefault = isStored && settings.loadRemoteImagesByDefault;
  const mayLoad = useCallback(
    (senderEmail: string) => mayLoadRemoteImages(remoteImageRules, senderEmail, loadRemoteImagesByDefault),
    [remoteImageRules, loadRemoteImagesByDefault],
  );
  const openFile = useOpenAttachment(messages);
  const dragFile = useDragAttachment(thread?.accountId);
  const { onMessages } = props;
  useEffect(() => onMessages?.(messages), [onMessages, messages]);

  if (!thread) return <EmptyState title="Select a message" visual={{ state: 'reader_empty' }} />;
  if (bodyFailed) {
    const retry = () => setReloadNonce(reloadNonce + 1);
    return (
      <ErrorState
        title="Couldn’t load this message"
        message={`This conversation couldn’t be read from ${isInCloud ? 'the Tavren cloud' : deviceNoun()}.`}
        onRetry={retry}
      />
    );
  }
  if (props.isDrawnLater || (isLoading && messages.length === 0)) return <ReaderSkeleton />;
  const files = railRowsFromMessages(messages, now).length;
  return (
    <div className="reading-row">
      <MessageReader
        subject={subject}
        messages={messages}
        renderer={renderer}
        preparation={preparation}
        threadId={thread.threadId}
        startsAt={thread.messageId}
        selfAddresses={selfAddresses}
        mailboxAddresses={props.mailboxAddresses}
        loadRemoteImagesByDefault={loadRemoteImagesByDefault}
        remoteImagesAllowedFor={mayLoad}
        onAlwaysLoadImagesFrom={alwaysLoadImagesFrom}
        proxyRemoteImage={proxyRemoteImage}
        onDownloadAttachment={openFile}
        saveAttachment={saveAttachment}
        fetchAttachmentContent={getBridge().live.fetchAttachmentContent}
        resolveCid={inline.resolve}
        cidState={inline.stateOf}
        onRetryInlineImages={inline.retry}
        onRenderedHtml={inline.loadFor}
        onBodiesDownloaded={() => setReloadNonce((nonce) => nonce + 1)}
        onUnsubscribe={postOneClick}
        {...(props.onOpenAccountSettings && { onOpenAccountSettings: props.onOpenAccountSettings })}
        {...(props.onShowSource && { onShowSource: props.onShowSource })}
        {...(props.onEditDraft && { onEditDraft: props.onEditDraft })}
        {...(props.onReply && { onReply: props.onReply })}
        {...(props.onReplyAll && { onReplyAll: props.onReplyAll })}
        {...(props.onForward && { onForward: props.onForward })}
        {...(props.onInviteRespond && { onInviteRespond: props.onInviteRespond })}
        headerChip={isKnown && summary.chip}
        headerPanel={summary.panel}
        headerActions={
          files > 0 && (
            <button
              ref={drawer.openerRef}
              type="button"
              className={drawer.isOpen ? 'msg-chip msg-chip--on' : 'msg-chip'}
              aria-label={`${drawer.isOpen ? 'Hide' : 'Show'} attachments · ${files}`}
              aria-expanded={drawer.isOpen}
              onClick={drawer.toggle}
            >
              <TavrenIcon name="attachments" />
              <span>
                <span className="msg-chip-word">Attachments · </span>
                {files}
              </span>
            </button>
          )
        }
      />
      <AttachmentRail
        messages={messages}
        now={now}
        onOpenAttachment={openFile}
        onDragStartAttachment={dragFile}
        showTab={false}
        opener={drawer.openerRef}
        {...drawer.rail}
      />
    </div>
  );
}

/** Every other outcome is a failure. */
const OUTCOME_TOASTS: Partial<Record<AttachmentOutcomeKind, ToastVariant>> = {
  opened: 'success',
  'saved-to-downloads': 'info',
  canceled: 'info',
};

/** Says what became of the file. False where the place that was clicked has to say it too. */
function useOpenAttachment(messages: readonly ReaderMessageVM[]) {
  const latest = useRef(messages);
  useEffect(() => {
    latest.current = messages;
  });
  return useCallback(async (messageId: string, attachmentId: string) => {
    const message = latest.current.find((one) => one.messageId === messageId);
    const file = [...(message?.attachments ?? []), ...(message?.inlineAttachments ?? [])].find(
      ({ id }) => id === attachmentId,
    );
    if (!message || !file) return false;
    const { accountId } = message;
    const { name: filename, mime } = file;
    const answer = await openAttachment({ accountId, messageId, attachmentId, filename, mime }).catch(() => ({
      ok: false,
    }));
    const { kind, message: text } = describeAttachmentDownloadOutcome({ filename, ...answer });
    const variant = OUTCOME_TOASTS[kind] ?? 'danger';
    toasts[variant](text);
    return variant !== 'danger';
  }, []);
}

function useDragAttachment(accountId = ''): AttachmentRailProps['onDragStartAttachment'] {
  const start = useMemo(() => attachmentDragStart(getBridge().live), []);
  return start && ((row, event) => start({ ...row, accountId }, event));
}

/** A letter's own pictures are fetched once it is shown, and let go with its conversation. */
function useInlineImages(threadId: string | undefined) {
  const [recent] = useState(createRecentPictures);
  const begin = () => ({
    threadId,
    pictures: createInlinePictures((request) => getBridge().live.fetchAttachmentContent(request), recent),
  });
  const [visit, setVisit] = useState(begin);
  if (visit.threadId !== threadId) setVisit(begin());
  const { pictures } = visit;
  const known = useSyncExternalStore(pictures.subscribe, pictures.snapshot);
  const latest = useRef(pictures);
  // A letter asks for its pictures in its own effect, which comes before one of ours.
  useLayoutEffect(() => {
    latest.current = pictures;
  });
  return {
    loadFor: useCallback(
      (_messageId: string, _html: string, message: ReaderMessageVM) =>
        void pictures.load(
          message,
          stayIn(() => latest.current),
        ),
      [pictures],
    ),
    retry: () => void pictures.retry(stayIn(() => latest.current)),
    resolve: useCallback(
      (contentId: string, message: ReaderMessageVM) => pictures.resolve(known, contentId, message),
      [pictures, known],
    ),
    stateOf: useCallback(
      (contentId: string, message: ReaderMessageVM) => pictures.stateOf(known, contentId, message),
      [pictures, known],
    ),
  };
}

/** Each conversation's drawer is as it was left. */
function useAttachmentDrawer(threadId: string) {
  const openerRef = useRef<HTMLButtonElement>(null);
  const [choices, setChoices] = useState<ReadonlyMap<string, boolean>>(new Map());
  const [isPinned, setPinned] = useState(readAttachmentRailPinned);
  const [mode, setMode] = useState<RailMode>('collapsed');
  const [focusRequest, setFocusRequest] = useState(0);
  const isOpen = mode !== 'collapsed';
  const choose = (choice: boolean | null) => {
    const next = new Map(choices);
    if (choice === null) next.delete(threadId);
    else next.set(threadId, choice);
    setChoices(next);
  };
  return {
    openerRef,
    isOpen,
    toggle() {
      choose(isOpen ? (isPinned ? false : null) : true);
      if (!isOpen && !isWriting()) setFocusRequest(focusRequest + 1);
    },
    rail: {
      pinned: isPinned,
      onPinnedChange(pinned: boolean) {
        writeAttachmentRailPinned(pinned);
        setPinned(pinned);
        // Where there is no room beside the message it stays open over it.
        choose(pinned ? true : null);
      },
      userChoice: choices.get(threadId) ?? null,
      onUserChoiceChange: choose,
      onModeChange: setMode,
      focusRequest,
    },
  };
}
