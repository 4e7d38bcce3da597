/** Finds the invitation that a message carries, in its text or as a file, and the answer that was sent to it. */
import { useEffect, useEffectEvent, useState } from 'react';
import { isOwnSender } from '../../../data/render/quoteFold.ts';
import { extractIcsText, INVITE_PART_MAX_BYTES, isCalendarFile } from '../../../pim/inviteText.ts';
import type { ReaderAttachment, ReaderMessageVM } from '../../message/viewModels.ts';
import type { MessageReaderProps } from './readerProps.ts';

export const invitePartOf = ({ attachments, inlineAttachments }: ReaderMessageVM): ReaderAttachment | undefined =>
  [...attachments, ...inlineAttachments].find(({ mime, name }) => isCalendarFile(mime, name));

type FetchContent = MessageReaderProps['fetchAttachmentContent'];

/** Null when it can't be had. */
async function readPart(
  { accountId, messageId }: ReaderMessageVM,
  part: ReaderAttachment,
  fetchContent: FetchContent,
): Promise<string | null> {
  if (!fetchContent || part.sizeBytes > INVITE_PART_MAX_BYTES) return null;
  const { id: attachmentId, name: filename, mime } = part;
  const request = { accountId, messageId, attachmentId, filename, mime, maxBytes: INVITE_PART_MAX_BYTES };
  const answer = await fetchContent(request).catch(() => ({ ok: false }) as const);
  return answer.ok ? textOfBase64(answer.contentBase64) : null;
}

export interface FoundInvitation {
  /** Null when it can't be had. */
  ics: string | null;
  /** Its file is on its way. */
  isComing?: true;
}

/** Undefined without an invitation. */
export function useInvitation(message: ReaderMessageVM, fetchContent: FetchContent): FoundInvitation | undefined {
  const inBody = extractIcsText(message.bodyText);
  const part = inBody ? undefined : invitePartOf(message);
  const [found, setFound] = useState<{ partId: string; ics: string | null }>();
  const partId = part?.id;
  const read = useEffectEvent(() => readPart(message, part!, fetchContent));
  useEffect(() => {
    if (partId === undefined) return undefined;
    let isOver = false;
    void read().then((ics) => {
      if (!isOver) setFound({ partId, ics });
    });
    return () => {
      isOver = true;
    };
  }, [partId]);

  if (inBody) return { ics: inBody };
  if (!part) return undefined;
  return found?.partId === part.id ? { ics: found.ics } : { ics: null, isComing: true };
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
    const isReply = !message.isDraft && message.references.includes(messageIdHeader ?? '');
    return part && isReply && isOwnSender(message.fromEmail, selfAddresses) ? { message, part } : [];
  });
  const latest = replies.toSorted((one, other) => Date.parse(one.message.iso) - Date.parse(other.message.iso)).at(-1);
  if (!latest) return undefined;
  const { message, part } = latest;
  return { messageId: message.messageId, read: () => readPart(message, part, fetchAttachmentContent) };
}

function textOfBase64(base64: string): string {
  const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
  return new TextDecoder().decode(bytes);
}
