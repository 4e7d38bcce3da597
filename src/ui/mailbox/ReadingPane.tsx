/** The right side of the window: the open conversation, with everything that it needs of the application. */
import { useEffect, useState } from 'react';
import type { MessageRenderer } from '../../data/render/messageRenderer.ts';
import type { SubscribeEngineEvents } from '../../data/live/dataSource.ts';
import type { MessageBodyPool } from '../../data/live/messageBody.ts';
import { getBridge } from '../bridge/bridge.ts';
import { deviceNoun } from '../deviceNoun.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { useAssistant } from '../assistant/aiConnector.ts';
import { useThreadSummary } from '../assistant/useThreadSummary.tsx';
import { AttachmentRail } from './attachments/AttachmentRail.tsx';
import { saveAttachment, useDragAttachment, useOpenAttachment } from './attachments/fileActions.ts';
import { railRowsFromMessages } from './attachments/railRows.ts';
import { useAttachmentDrawer } from './attachments/useAttachmentDrawer.ts';
import { MessageReader } from './conversation/MessageReader.tsx';
import type { Preparation } from './conversation/preparedMessage.ts';
import { conditionOfReader } from './conversation/readerCondition.ts';
import type { MessageReaderProps } from './conversation/readerProps.ts';
import { useRemoteImageChoice } from './conversation/remoteImageChoice.ts';
import { useInlineImages } from './conversation/useInlineImages.ts';
import { proxyRemoteImage } from './data/remoteImageProxy.ts';
import { useThreadMessages } from './data/threadMessages.ts';
import { EmptyState, ErrorState, ReaderSkeleton } from './MailStates.tsx';
import type { ReaderMessageVM } from '../message/viewModels.ts';
import { subscribeReadThrough } from '../readThroughSignal.ts';

/**
 * Subject is a copy from the time of opening, and an empty one is shown as "(no subject)". With a
 * messageId the reader is told to start at that message.
 */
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
  /**
   * Pool, renderer and preparation belong to the owner, so they outlast the change from one
   * conversation to the next.
   */
  pool: MessageBodyPool;
  renderer: MessageRenderer;
  preparation: Preparation;
  /** Its letters are only read for now. */
  isDrawnLater?: boolean;
  subscribeEvents?: SubscribeEngineEvents | undefined;
  now: number;
  /** Those that are shown, oldest first. */
  onMessages?(messages: readonly ReaderMessageVM[]): void;
  /** What can be done with one of them. */
  messageActions: MessageActions;
}

/**
 * Picked from the props of the reader, so a signature that changes there changes here too. They
 * are spread onto the reader as they come.
 */
export type MessageActions = Pick<
  MessageReaderProps,
  'onEditDraft' | 'onReply' | 'onReplyAll' | 'onForward' | 'onShowSource' | 'onInviteRespond' | 'onOpenAccountSettings'
>;

/**
 * Reduces the answer of the bridge to its ok flag. A call that rejects is not caught here, so the
 * caller has to deal with it.
 */
const postOneClick = async (uri: string) => (await getBridge().live.unsubscribePostOneClick(uri)).ok;

/**
 * The hooks all run before the first return, because React needs them in the same order at each
 * drawing. While nothing is open they therefore get null, undefined or an empty string for the
 * conversation. After them the condition decides: nothing open, failed, still coming, or else the
 * reader with its attachments.
 */
export function ReadingPane(props: ReadingPaneProps) {
  const { thread, accountEmail, selfAddresses, pool, renderer, preparation, subscribeEvents, now } = props;
  const threadId = thread?.threadId ?? null;
  // Raising this number is how the conversation is read again, since useThreadMessages takes it as
  // an input. The retry button, the return of the cloud and onBodiesDownloaded all do so.
  const [reloadNonce, setReloadNonce] = useState(0);
  const reload = () => setReloadNonce((nonce) => nonce + 1);
  const read = useThreadMessages({
    pool,
    threadId,
    accountId: thread?.accountId,
    messageCount: props.messageCount,
    accountEmail,
    now,
    reloadNonce,
    subscribeEvents,
  });
  const { messages } = read;
  // The result of the read is spread in whole, and a missing isDrawnLater becomes false.
  const condition = conditionOfReader({ ...read, threadId, isDrawnLater: props.isDrawnLater === true });
  // Once the cloud answers others again, it will answer this as well.
  const isOutage = condition.kind === 'failed' && condition.place === 'cloud';
  // Listens only during an outage of the cloud, and the returned function ends that. The effect
  // depends on a boolean and not on the condition itself, so a drawing that changes nothing about
  // the outage does not subscribe again. Counting up from the previous value spares it a
  // dependency on the current number.
  useEffect(() => {
    if (!isOutage) return undefined;
    return subscribeReadThrough((isReached) => {
      if (isReached) setReloadNonce((one) => one + 1);
    });
  }, [isOutage]);
  const remoteImages = useRemoteImageChoice();
  const inline = useInlineImages(thread?.threadId);
  // One drawer serves two places: the button in the header toggles it and holds the openerRef, and
  // the rail gets the same ref along with the props in drawer.rail.
  const drawer = useAttachmentDrawer(thread?.threadId ?? '');
  const subject = thread?.subject || '(no subject)';
  const { connector, isKnown } = useAssistant();
  // Messages run from oldest to newest, so the last one is the newest. While there are none,
  // newestId is undefined.
  const summary = useThreadSummary({
    connector,
    threadId: thread?.threadId ?? '',
    title: subject,
    newestId: messages.at(-1)?.messageId,
  });

  const openFile = useOpenAttachment(messages);
  const dragFile = useDragAttachment(thread?.accountId);
  const { onMessages } = props;
  // Runs after drawing, whenever the messages or the callback are new. An owner should pass a
  // function that stays the same: with a new one at each drawing the same messages are reported
  // again, and if the report draws the owner anew, that does not come to rest.
  useEffect(() => onMessages?.(messages), [onMessages, messages]);

  // The test of thread is also what lets TypeScript treat it as present in everything below.
  if (!thread || condition.kind === 'nothing_open') {
    return <EmptyState title="Select a message" visual={{ state: 'reader_empty' }} />;
  }
  if (condition.kind === 'failed') {
    // Only the wording depends on the place. The button reads again in both cases, while a failure
    // in the cloud is also tried again by the effect above.
    const place = condition.place === 'cloud' ? 'the Tavren cloud' : deviceNoun();
    return (
      <ErrorState
        title="Couldn’t load this message"
        message={`This conversation couldn’t be read from ${place}.`}
        onRetry={reload}
      />
    );
  }
  if (condition.kind === 'coming') return <ReaderSkeleton />;
  // Compared with zero below, because React would draw a bare 0 if the number itself stood before
  // the &&.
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
        {...remoteImages}
        proxyRemoteImage={proxyRemoteImage}
        onDownloadAttachment={openFile}
        saveAttachment={saveAttachment}
        fetchAttachmentContent={getBridge().live.fetchAttachmentContent}
        resolveCid={inline.resolve}
        cidState={inline.stateOf}
        onRetryInlineImages={inline.retry}
        onRenderedHtml={inline.loadFor}
        onBodiesDownloaded={reload}
        onUnsubscribe={postOneClick}
        {...props.messageActions}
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
