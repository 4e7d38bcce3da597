/** Finds the invitation that a message carries, in its text or as a file. */
import { useEffect, useEffectEvent, useState } from 'react';
import { extractIcsText, INVITE_PART_MAX_BYTES } from '../../../pim/inviteText.ts';
import type { ReaderAttachment, ReaderMessageVM } from '../../message/viewModels.ts';
import type { MessageReaderProps } from './readerProps.ts';

const isCalendarFile = ({ mime, name }: ReaderAttachment) => /text\/calendar/i.test(mime) || /\.ics$/i.test(name);

export const invitePartOf = ({ attachments, inlineAttachments }: ReaderMessageVM): ReaderAttachment | undefined =>
  [...attachments, ...inlineAttachments].find(isCalendarFile);

type FetchContent = MessageReaderProps['fetchAttachmentContent'];

/** Undefined without an invitation; null while its file is not here or cannot be had. */
export function useInvitation(message: ReaderMessageVM, fetchContent: FetchContent): string | null | undefined {
  const inBody = extractIcsText(message.bodyText);
  const part = inBody ? undefined : invitePartOf(message);
  const [found, setFound] = useState<{ partId: string; ics: string | null }>();
  const { accountId, messageId } = message;
  const partId = part?.id;

  /** The text of the file; empty when it cannot be had. */
  const read = useEffectEvent(async (attachmentId: string): Promise<string | null> => {
    if (!part || !fetchContent || part.sizeBytes > INVITE_PART_MAX_BYTES) return null;
    const { name: filename, mime } = part;
    const request = { accountId, messageId, attachmentId, filename, mime, maxBytes: INVITE_PART_MAX_BYTES };
    const answer = await fetchContent(request).catch(() => ({ ok: false }) as const);
    return answer.ok ? textOfBase64(answer.contentBase64) : '';
  });
  useEffect(() => {
    if (partId === undefined) return undefined;
    let isOver = false;
    void read(partId).then((ics) => {
      if (!isOver) setFound({ partId, ics });
    });
    return () => {
      isOver = true;
    };
  }, [partId]);

  if (inBody) return inBody;
  if (!part) return undefined;
  return found?.partId === part.id ? found.ics : null;
}

function textOfBase64(base64: string): string {
  const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
  return new TextDecoder().decode(bytes);
}
