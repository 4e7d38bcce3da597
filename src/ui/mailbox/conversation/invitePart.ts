/** Finds the invitation that a message carries, in its text or as a file, and the answer that was sent to it. */
import { useCallback, useEffect, useEffectEvent, useState } from 'react';
import { isOwnSender } from '../../../data/render/quoteFold.ts';
import { failureKind } from '../../../engine/failures.ts';
import { extractIcsText, INVITE_PART_MAX_BYTES, isCalendarFile } from '../../../pim/inviteText.ts';
import { useOnceConnected } from '../../onceConnected.ts';
import type { ReaderAttachment, ReaderMessageVM } from '../../message/viewModels.ts';
import type { MessageReaderProps } from './readerProps.ts';

const invitePartOf = ({ attachments, inlineAttachments }: ReaderMessageVM): ReaderAttachment | undefined =>
  [...attachments, ...inlineAttachments].find(({ mime, name }) => isCalendarFile(mime, name));

type FetchContent = MessageReaderProps['fetchAttachmentContent'];

const readPart = (
  { accountId, messageId }: ReaderMessageVM,
  { id: attachmentId, name: filename, mime }: ReaderAttachment,
  fetchContent: NonNullable<FetchContent>,
) =>
  fetchContent({ accountId, messageId, attachmentId, filename, mime, maxBytes: INVITE_PART_MAX_BYTES }).catch(
    () => ({ ok: false, reason: '' }) as const,
  );

export type InvitationState =
  | { kind: 'none' }
  | { kind: 'coming' }
  /** Null for a file that is no invitation. */
  | { kind: 'here'; ics: string | null }
  | { kind: 'failed'; reason: 'offline' | 'error' };

export function useInvitation(
  message: ReaderMessageVM,
  fetchContent: FetchContent,
): { state: InvitationState; retry(): void } {
  const inBody = extractIcsText(message.bodyText);
  const part = inBody ? undefined : invitePartOf(message);
  const [attempt, setAttempt] = useState(0);
  const [fetched, setFetched] = useState<{ key: string; state: InvitationState }>();
  const retry = useCallback(() => setAttempt((number) => number + 1), []);
  const isFetched = part !== undefined && fetchContent !== undefined && part.sizeBytes <= INVITE_PART_MAX_BYTES;
  const key = isFetched ? `${attempt} ${part.id}` : undefined;
  const read = useEffectEvent(() => readPart(message, part!, fetchContent!));
  useEffect(() => {
    if (key === undefined) return undefined;
    let isOver = false;
    void read().then((answer) => {
      if (!isOver) setFetched({ key, state: stateOf(answer) });
    });
    return () => {
      isOver = true;
    };
  }, [key]);

  const state = fetched?.key === key ? fetched?.state : undefined;
  const isOffline = state?.kind === 'failed' && state.reason === 'offline';
  useOnceConnected(message.accountId, isOffline ? state : undefined, retry);

  if (isFetched) return { state: state ?? { kind: 'coming' }, retry };
  return { state: inBody || part ? { kind: 'here', ics: inBody } : { kind: 'none' }, retry };
}

function stateOf(answer: Awaited<ReturnType<typeof readPart>>): InvitationState {
  if (answer.ok) return { kind: 'here', ics: textOfBase64(answer.contentBase64) };
  return { kind: 'failed', reason: failureKind(answer.reason) === 'offline' ? 'offline' : 'error' };
}

export interface SentReply {
  messageId: string;
  /** Its calendar text; null when that can't be had. */
  read(): Promise<string | null>;
}

/** The latest answer that was sent to this message, from here or elsewhere. */
export function sentReplyTo(
  { messageIdHeader }: ReaderMessageVM,
  { messages, selfAddresses, fetchAttachmentContent }: MessageReaderProps,
): SentReply | undefined {
  const replies = messages.flatMap((message) => {
    const part = invitePartOf(message);
    const isReply = message.isSent && !message.isDraft && message.references.includes(messageIdHeader ?? '');
    return part && isReply && isOwnSender(message.fromEmail, selfAddresses) ? { message, part } : [];
  });
  const latest = replies.toSorted((one, other) => Date.parse(one.message.iso) - Date.parse(other.message.iso)).at(-1);
  if (!latest || !fetchAttachmentContent) return undefined;
  const { message, part } = latest;
  return {
    messageId: message.messageId,
    async read() {
      const answer = await readPart(message, part, fetchAttachmentContent);
      return answer.ok ? textOfBase64(answer.contentBase64) : null;
    },
  };
}

function textOfBase64(base64: string): string {
  const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
  return new TextDecoder().decode(bytes);
}
