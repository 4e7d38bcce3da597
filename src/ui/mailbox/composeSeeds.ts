/** Turns the message that someone reads into what its answer begins with. What a message lacks is not made up. */
import { linkifyPlaintext } from '../../data/render/links.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { ComposeMode, SourceMessage } from '../composer/draft.ts';
import { displayAddress, type ReaderMessageVM } from '../message/viewModels.ts';

/**
 * Empty text comes back as it is. `\r\n` stands first in the pattern so that a Windows line end
 * gives one break: 'a\r\nb' becomes two lines, not three.
 */
export const textToQuoteHtml = (text: string): string =>
  text &&
  text
    .split(/\r\n|\r|\n/)
    .map(linkifyPlaintext)
    .join('<br>');

export function sourceFromReaderVM(
  message: ReaderMessageVM,
  threadSubject: string,
  self: readonly string[] = [],
): SourceMessage {
  const { fromName, fromEmail, bodyHtml, bodyText, messageIdHeader, references } = message;
  // HTML of nothing but white space counts as none, and the plain text is quoted instead.
  const hasHtml = Boolean(bodyHtml?.trim());
  const replyTo = message.replyTo?.map(displayAddress).filter((address) => address.trim());
  const rfcMessageId = messageIdHeader?.trim();
  const inline = message.inlineAttachments.flatMap(({ contentId, mime, name }) => {
    // The quotation names a picture without the brackets of the header, so '<a@b>' becomes 'a@b'.
    // A part without an id is dropped, as no `cid:` reference could reach it.
    const cid = contentId?.replace(/^</, '').replace(/>$/, '').trim();
    return cid ? [{ cid, mime: mime.trim() || 'application/octet-stream', filename: name.trim() || 'image' }] : [];
  });
  // Optional fields are spread in only when they have content, so a reader can test for their
  // presence. A blank subject falls back to that of the thread. The sender is a bare address when
  // the name is blank or repeats it. `sourceHadBody` needs more than white space in the HTML or
  // the text.
  return {
    messageId: message.messageId,
    subject: message.subject?.trim() ? message.subject : threadSubject,
    from: fromName.trim() && fromName !== fromEmail ? `${fromName} <${fromEmail}>` : fromEmail,
    to: message.toAddresses,
    cc: message.ccAddresses,
    self: [...self],
    ...(replyTo?.length && { replyTo }),
    date: message.iso,
    bodyHtml: hasHtml ? bodyHtml! : textToQuoteHtml(bodyText ?? ''),
    ...((hasHtml || bodyText?.trim()) && { sourceHadBody: true as const }),
    ...(inline.length > 0 && { inlineAttachments: inline }),
    messageIdHeader,
    ...(rfcMessageId && { rfcMessageId }),
    ...(references.length > 0 && { rfcReferences: references }),
  };
}

/** `accountId` is the mailbox that the message came to: the answer leaves from there. */
export const replyMode = (source: SourceMessage, toAll: boolean, accountId: AccountId): ComposeMode => ({
  kind: 'reply',
  toAll,
  source,
  accountId,
});

export const forwardMode = (source: SourceMessage, accountId: AccountId): ComposeMode => ({
  kind: 'forward',
  source,
  accountId,
});
