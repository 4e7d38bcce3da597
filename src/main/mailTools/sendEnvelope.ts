/** Tells an agent what exactly has left with the user's yes, out of the very bytes that were confirmed. */
import { createHash } from 'node:crypto';
import { parseAddressList } from '../../pim/addresses.ts';
import { decodeEncodedWords, fileNameIn } from '../../shared/sending/headerReader.ts';
import { decodedPieces, findLeafParts, parameterOf, splitEntity } from '../mailChanges/leafParts.ts';
import { createPace } from '../pace/pace.ts';
import { sha256OfMessage } from '../sending/digests.ts';

/**
 * Size and hash are those of the decoded content, so they can be compared with the file on disk,
 * not with its base64 text in the message.
 */
export interface SentFile {
  name: string;
  contentType: string | null;
  sizeBytes: number;
  sha256: string;
}

/**
 * Here size and hash cover the whole raw message, headers and encoded attachments included. A
 * missing From, Message-ID or Date gives null, while a missing Subject gives an empty text.
 */
export interface AgentSendEnvelope {
  from: string | null;
  to: string[];
  cc: string[];
  bcc: string[];
  subject: string;
  messageId: string | null;
  date: string | null;
  sizeBytes: number;
  sha256: string;
  attachments: SentFile[];
}

const LONGEST_ADDRESS = 320;
const LONGEST_TEXT = 512;
const LONGEST_NAME = 256;
const LONGEST_TYPE = 128;
/** A large file is hashed in pieces, and between them the main process answers others. */
const LONGEST_TURN_MS = 5;

export async function buildSendEnvelope(rfc822: string): Promise<AgentSendEnvelope> {
  const { header } = splitEntity(rfc822);
  const addressesIn = (name: string) =>
    parseAddressList(header.get(name)).map(({ email }) => email.slice(0, LONGEST_ADDRESS));
  return {
    from: addressesIn('from')[0] ?? null,
    to: addressesIn('to'),
    cc: addressesIn('cc'),
    bcc: addressesIn('bcc'),
    subject: decodeEncodedWords(header.get('subject') ?? '').slice(0, LONGEST_TEXT),
    messageId: header.get('message-id')?.slice(0, LONGEST_TEXT) ?? null,
    date: header.get('date')?.slice(0, LONGEST_TEXT) ?? null,
    sizeBytes: Buffer.byteLength(rfc822),
    sha256: await sha256OfMessage(rfc822),
    attachments: /^multipart\//i.test(header.get('content-type') ?? '') ? await filesIn(rfc822) : [],
  };
}

/**
 * Goes through the leaf parts in order, so files inside nested multiparts are found too. One pace
 * serves all parts, so many small files share the same time limit as one large file.
 */
async function filesIn(rfc822: string): Promise<SentFile[]> {
  const files: SentFile[] = [];
  const pace = createPace(LONGEST_TURN_MS);
  for (const part of findLeafParts(rfc822)) {
    const type = part.header.get('content-type');
    const disposition = part.header.get('content-disposition') ?? '';
    // The disposition's file name wins. An empty one also falls through to the "name" parameter of
    // the content type, which is why this is || and not ??.
    const name = fileNameIn(disposition) || decodeEncodedWords(parameterOf(type ?? '', 'name') ?? '');
    // Body texts usually have neither a name nor an attachment disposition and are passed over. A
    // named inline part, such as a picture, still counts as a file.
    if (!name && !/^attachment/i.test(disposition)) continue;
    const hash = createHash('sha256');
    let sizeBytes = 0;
    // Hash and size grow piece by piece over the same decoded bytes, so they agree with each
    // other.
    for (const piece of decodedPieces(part)) {
      hash.update(piece);
      sizeBytes += piece.length;
      if (pace.isSpent()) await pace.rest();
    }
    // An attachment without a name is listed as "attachment". The type loses its parameters:
    // application/pdf; name="offer.pdf" becomes application/pdf.
    files.push({
      name: (name || 'attachment').slice(0, LONGEST_NAME),
      contentType: type?.split(';', 1)[0]!.trim().slice(0, LONGEST_TYPE) ?? null,
      sizeBytes,
      sha256: hash.digest('hex'),
    });
  }
  return files;
}
