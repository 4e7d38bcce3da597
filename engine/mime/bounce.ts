/** Recognises the notice that a letter did not arrive, in the form that mail servers have for it. */
import { fieldOf, readHeader } from './header.ts';
import type { MimePart } from './mimeParts.ts';
import { decodeTransfer } from './transferEncodings.ts';

export interface Bounce {
  /** The Message-ID of the letter that came back. */
  letterId: string;
  /** Whom it did not reach. */
  recipients: string[];
}

const REPORT = /^message\/(?:global-)?delivery-status$/;
const RETURNED = /^(?:message\/(?:rfc822|global|global-headers)|text\/rfc822-headers)$/;
/** One for each recipient. */
const MOST_RECIPIENTS = 100;

const leavesOf = (part: MimePart): MimePart[] => (part.parts.length > 0 ? part.parts.flatMap(leavesOf) : [part]);

const contentOf = ({ content, encoding }: MimePart): Buffer =>
  decodeTransfer(Buffer.from(content ?? new Uint8Array()), encoding).bytes;

/** Notices also tell of delays and of letters that did arrive. */
function unreached(report: Buffer): string[] {
  const found: string[] = [];
  for (let at = 0; at < report.length && found.length < MOST_RECIPIENTS;) {
    const { fields, bodyAt } = readHeader(report, at);
    if (bodyAt <= at) break;
    at = bodyAt;
    if (!/^failed\b/i.test(fieldOf(fields, 'action') ?? '')) continue;
    // The first as the letter named them, the other as the last server did.
    const recipient = fieldOf(fields, 'original-recipient') ?? fieldOf(fields, 'final-recipient') ?? '';
    found.push(recipient.slice(recipient.indexOf(';') + 1).trim());
  }
  return found.filter((recipient) => recipient !== '');
}

export function readBounce(root: MimePart): Bounce | null {
  const leaves = leavesOf(root);
  const report = leaves.find(({ type }) => REPORT.test(type));
  const returned = report && leaves.find(({ type }) => RETURNED.test(type));
  if (!returned) return null;
  const [letterId] =
    /<[^<>\s]{3,998}>/.exec(fieldOf(readHeader(contentOf(returned), 0).fields, 'message-id') ?? '') ?? [];
  const recipients = unreached(contentOf(report));
  return letterId !== undefined && recipients.length > 0 ? { letterId, recipients } : null;
}
