/** One message of a conversation: a line while it is closed, the whole letter while it is open. */
import { memo, useEffect, useMemo, useRef, useState } from 'react';
import { textOfMarkup } from '../../../data/render/markup.ts';
import { useSafeLetter } from '../../assistant/safeLetters.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { Tag } from '../../design/Tag.tsx';
import { TavrenIcon } from '../../graphics/TavrenIcon.tsx';
import { absoluteTimeTitle, type ReaderMessageVM } from '../../message/viewModels.ts';
import { AttachmentList } from './AttachmentList.tsx';
import { MissingPictures } from './BodyNotes.tsx';
import { isBodyNotDownloaded, type ReaderBodyFetchState } from './bodyDownload.ts';
import type { Theme } from '../../message/frameDocument.ts';
import { unshownInlineParts } from '../../message/inlineImages.ts';
import { Invitation } from './Invitation.tsx';
import type { OnLinkStatus } from './letter.ts';
import { MessageBody, showsDesign, type BodyChoices } from './MessageBody.tsx';
import { MessageBodyState } from './MessageBodyState.tsx';
import { useNearView } from './nearView.ts';
import type { Preparation } from './preparedMessage.ts';
import type { MessageReaderProps } from './readerProps.ts';
import { EDIT_DRAFT } from '../triage/mailActions.ts';
import { UnsubscribeChip } from './UnsubscribeChip.tsx';

export interface MessageBlockProps {
  message: ReaderMessageVM;
  threadSubject: string;
  /** Whom it answers, where that is not the message before it. */
  parentName: string | null;
  isOwn: boolean;
  isExpanded: boolean;
  isFocused: boolean;
  /** Its letter may wait until it comes near what is in view. */
  mayWait: boolean;
  /** Words are looked for in the conversation, also where nobody has scrolled to. */
  isSearched: boolean;
  preparation: Preparation;
  theme: Theme;
  services: MessageReaderProps;
  bodyState: ReaderBodyFetchState;
  onRetryBody(): void;
  onToggle(messageId: string): void;
  onLinkStatus: OnLinkStatus;
}

interface MessageChoices extends BodyChoices {
  showsDetails: boolean;
  isPlain: boolean;
  /** Also with what it told the assistant to do. */
  isAsReceived: boolean;
}

const FIRST_CHOICES: MessageChoices = {
  hasRevealedImages: false,
  showsOriginal: false,
  showsTrimmed: false,
  shownTimes: 1,
  showsDetails: false,
  isPlain: false,
  isAsReceived: false,
};

export const MessageBlock = memo(function MessageBlock(props: MessageBlockProps) {
  const { message, isOwn, isExpanded, isFocused } = props;
  // A message that is closed and opened again is as it was left.
  const [choices, setChoices] = useState(FIRST_CHOICES);
  return (
    <li
      className={isExpanded ? 'message' : 'collapsed'}
      data-message-id={message.messageId}
      data-own={isOwn}
      data-expanded={isExpanded}
      data-focused={isFocused}
      tabIndex={-1}
    >
      {isExpanded ? (
        <OpenMessage
          {...props}
          choices={choices}
          onChoose={(chosen) => setChoices((before) => ({ ...before, ...chosen }))}
        />
      ) : (
        <Summary {...props} />
      )}
    </li>
  );
});

const numberText = new Intl.NumberFormat();

const draftWord = ({ isDraft, wasSent }: ReaderMessageVM) => isDraft && (wasSent ? 'Sent' : 'Draft');
/** Names a message to who cannot see it. */
const spokenName = (message: ReaderMessageVM) => [message.fromName, draftWord(message)].filter(Boolean).join(', ');

function Summary({ message, preparation, bodyState, onToggle }: MessageBlockProps) {
  const files = message.attachments.length + unshownInlineParts(message).length;
  const missing = bodyState.kind === 'failed' ? 'Not downloaded' : 'Downloading…';
  const firstLine = useMemo(() => preparation.firstLine(message), [preparation, message]);
  const line = isBodyNotDownloaded(message) ? missing : firstLine;
  const filesText = files > 0 && `${numberText.format(files)} ${files === 1 ? 'attachment' : 'attachments'}`;
  const name = [spokenName(message), line, filesText, message.time].filter(Boolean).join(', ');
  return (
    <button
      type="button"
      className="msg-summary"
      aria-expanded="false"
      aria-label={`Expand message from ${name}`}
      onClick={() => onToggle(message.messageId)}
    >
      <span className="tavren-avatar" aria-hidden="true" data-drawn={message.monogram} />
      <strong>{message.fromName}</strong> {message.isDraft && <Tag>{draftWord(message)}</Tag>}{' '}
      <span className="msg-line" dir="auto">
        {line}
      </span>{' '}
      {filesText && <span className="msg-files">{filesText}</span>}{' '}
      <time dateTime={message.iso} title={absoluteTimeTitle(message.iso)}>
        {message.time}
      </time>
    </button>
  );
}

/** With the zone that the computer is in now. */
const longTime = (sent: Date) =>
  sent.toLocaleString(undefined, { dateStyle: 'full', timeStyle: 'long', hourCycle: 'h23' });

interface OpenMessageProps extends MessageBlockProps {
  choices: MessageChoices;
  onChoose(choices: Partial<MessageChoices>): void;
}

function OpenMessage(props: OpenMessageProps) {
  const { message, threadSubject, parentName, preparation, theme, services, onToggle, onLinkStatus } = props;
  const { choices, onChoose } = props;
  const { showsDetails, isPlain } = choices;
  const bodyRef = useRef<HTMLDivElement>(null);
  const isDrawn = useNearView(bodyRef, props.mayWait, props.isSearched);
  const wholeOf = useMemo(() => preparation.bodyInView(), [preparation]);
  const whole = wholeOf(message, threadSubject, choices.shownTimes);
  const safeLetter = useLetterWithoutOrders(message);
  const isSafe = safeLetter !== undefined && !choices.isAsReceived;
  const body = isSafe
    ? preparation.body(safeLetter, threadSubject, choices.shownTimes)
    : isPlain
      ? preparation.plainText(message, threadSubject, choices.shownTimes)
      : whole;

  const { onRenderedHtml } = services;
  const shownHtml =
    whole.kind === 'html' ? whole.html : whole.kind === 'text' ? whole.fresh + whole.trimmed : undefined;
  useEffect(() => {
    if (shownHtml !== undefined) onRenderedHtml?.(message.messageId, shownHtml, message);
  }, [onRenderedHtml, message, shownHtml]);

  const isClean = whole.kind === 'text' || (whole.kind === 'html' && whole.blockedRemoteCount === 0);
  const canShowOriginal = body.kind === 'html' && theme === 'dark' && showsDesign(body, choices);
  const canShowPlain = whole.kind === 'html' && Boolean(message.bodyText?.trim()) && !isSafe;
  const { onEditDraft, onUnsubscribe } = services;
  return (
    <>
      <header className="msg-head">
        <button
          type="button"
          className="msg-collapse"
          aria-expanded="true"
          aria-label={`Collapse message from ${spokenName(message)}`}
          onClick={() => onToggle(message.messageId)}
        >
          <span className="tavren-avatar" aria-hidden="true" data-drawn={message.monogram} />
        </button>
        <div className="msg-head-sub">
          <span className="msg-head-sender">
            <strong title={message.fromEmail}>{message.fromName}</strong>
            {body.kind === 'html' && <MissingPictures message={message} services={services} />}
            <time dateTime={message.iso} title={absoluteTimeTitle(message.iso)}>
              {message.time}
            </time>
          </span>
          {message.isDraft && <Tag>{draftWord(message)}</Tag>}
          {message.to.length > 0 && <span className="msg-recipients">{`to ${message.to.join(', ')}`}</span>}
          {parentName && <span className="msg-recipients">{`replying to ${parentName}`}</span>}
          <TextButton isExpanded={showsDetails} onClick={() => onChoose({ showsDetails: !showsDetails })}>
            Details
          </TextButton>
          <span className="msg-head-end">
            {isSafe && (
              <span className="msg-chip msg-chip--cut" role="note">
                <TavrenIcon name="injection-scan" />
                Instructions to Tavren taken out
              </span>
            )}
            {safeLetter && (
              <TextButton onClick={() => onChoose({ isAsReceived: isSafe })}>
                {isSafe ? 'Show as received' : 'Hide its instructions'}
              </TextButton>
            )}
            {message.isDraft && onEditDraft && (
              <TextButton onClick={() => onEditDraft(message)}>{EDIT_DRAFT.text}</TextButton>
            )}
            {isClean && (
              <span
                className="msg-chip msg-chip--clean"
                role="note"
                title="No tracking pixels or remote content in this message"
              >
                <TavrenIcon name="trackers-clean" />
                No trackers
              </span>
            )}
            {onUnsubscribe && (
              <UnsubscribeChip
                listUnsubscribe={message.listUnsubscribe}
                listUnsubscribePost={message.listUnsubscribePost}
                fromName={message.fromName}
                openExternal={(uri) => getBridge().openExternal(uri)}
                postOneClick={(uri) => onUnsubscribe(uri, 'https-oneclick')}
              />
            )}
            {canShowOriginal && (
              <TextButton
                className="msg-original-toggle"
                isPressed={choices.showsOriginal}
                onClick={() => onChoose({ showsOriginal: !choices.showsOriginal })}
              >
                {choices.showsOriginal ? 'Dark view' : 'Show original'}
              </TextButton>
            )}
            {canShowPlain && (
              <TextButton onClick={() => onChoose({ isPlain: !isPlain })}>
                {isPlain ? 'View formatted' : 'View as plain text'}
              </TextButton>
            )}
          </span>
        </div>
      </header>
      {showsDetails && <Details message={message} onShowSource={services.onShowSource} />}
      <Invitation message={message} services={services} />
      <AttachmentList
        message={message}
        files={[...message.attachments, ...unshownInlineParts(message)]}
        onOpen={services.onDownloadAttachment}
        onSave={services.saveAttachment}
        unavailableReason={services.unavailableReasons?.attachmentOpen}
      />
      <div ref={bodyRef} className={isDrawn ? 'msg-body-wrap' : 'msg-body-wrap msg-body-wrap--later'}>
        {body.kind === 'missing' ? (
          <MessageBodyState
            state={props.bodyState}
            onRetry={props.onRetryBody}
            onOpenAccountSettings={
              services.onOpenAccountSettings && (() => services.onOpenAccountSettings!(message.accountId))
            }
          />
        ) : (
          isDrawn && (
            <MessageBody
              message={message}
              body={body}
              theme={theme}
              services={isSafe ? { ...services, unavailableReasons: NO_REMOTE_IMAGES } : services}
              choices={choices}
              onChoose={onChoose}
              onLinkStatus={onLinkStatus}
            />
          )
        )}
      </div>
    </>
  );
}

const NO_REMOTE_IMAGES = { remoteImages: 'They stay away from a message that gave Tavren instructions.' };

/** The shield took them out. What it gave back is a letter of its own, and cleaned like one. */
function useLetterWithoutOrders(message: ReaderMessageVM): ReaderMessageVM | undefined {
  const safeHtml = useSafeLetter(message.messageId);
  return useMemo(() => {
    if (safeHtml === undefined) return undefined;
    const body = message.bodyHtml?.trim()
      ? { bodyHtml: safeHtml, bodyText: '' }
      : { bodyHtml: null, bodyText: textOfMarkup(safeHtml) };
    return { ...message, ...body, bodyRev: -1 };
  }, [message, safeHtml]);
}

function Details({
  message,
  onShowSource,
}: {
  message: ReaderMessageVM;
  onShowSource: MessageReaderProps['onShowSource'];
}) {
  const sent = new Date(message.iso);
  const rows: [label: string, addresses: string[]][] = [
    [
      'From',
      [message.fromName === message.fromEmail ? message.fromEmail : `${message.fromName} <${message.fromEmail}>`],
    ],
    ['To', message.toAddresses],
    ['Cc', message.ccAddresses],
  ];
  return (
    <dl className="msg-details">
      {rows.map(
        ([label, addresses]) =>
          addresses.length > 0 && (
            <div key={label}>
              <dt>{label}</dt>
              <dd>{addresses.join(', ')}</dd>
            </div>
          ),
      )}
      {!Number.isNaN(sent.getTime()) && (
        <div>
          <dt>Sent</dt>
          <dd>
            <time dateTime={message.iso}>{longTime(sent)}</time>
          </dd>
        </div>
      )}
      {onShowSource && (
        <div>
          <dt />
          <dd>
            <TextButton onClick={() => onShowSource(message)}>View source</TextButton>
          </dd>
        </div>
      )}
    </dl>
  );
}

interface TextButtonProps {
  children: string;
  className?: string;
  isExpanded?: boolean;
  isPressed?: boolean;
  onClick(): void;
}

function TextButton({ children, className = '', isExpanded, isPressed, onClick }: TextButtonProps) {
  return (
    <button
      type="button"
      className={`text-button ${className}`.trim()}
      aria-expanded={isExpanded}
      aria-pressed={isPressed}
      onClick={onClick}
    >
      {children}
    </button>
  );
}
