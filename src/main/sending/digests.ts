/**
 * Digests of what the user confirms. Whoever sends computes the same digest over what is about to leave, and sends nothing
 * when the two differ.
 */
import { createHash } from 'node:crypto';
import type { ActionSpec } from '../../connector/actions.ts';
import { piecesOf, type LongText } from '../../engine/longText.ts';
import type { CanonicalCalendarWrite } from '../../shared/sending/calendarWrite.ts';
import type { ResendSendFields } from '../../shared/sending/domainSend.ts';
import { createPace } from '../pace/pace.ts';
import type { WrittenPlatformSend } from './platformSend.ts';

/** Hashed at once; a large message takes several turns, and between them the main process answers others. */
const PIECE_CHARS = 1024 * 1024;
const LONGEST_TURN_MS = 5;

/** One text for one value: members in the order of their names, absent ones left out. */
export function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${Array.from(value, canonicalJson).join(',')}]`;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null';
  const members = Object.entries(value)
    .filter(([, member]) => member !== undefined)
    .sort(([one], [other]) => (one < other ? -1 : 1))
    .map(([name, member]) => `${JSON.stringify(name)}:${canonicalJson(member)}`);
  return `{${members.join(',')}}`;
}

export const sha256Hex = (text: string): string => createHash('sha256').update(text).digest('hex');

/** The same digest for a text of any size. */
export async function sha256OfMessage(message: string | LongText): Promise<string> {
  const hash = createHash('sha256');
  const pace = createPace(LONGEST_TURN_MS);
  for (const text of piecesOf(message)) {
    for (let start = 0, end = 0; start < text.length; start = end) {
      end = Math.min(start + PIECE_CHARS, text.length);
      // Half of a character would be hashed as another one.
      if (end < text.length && /[\u{d800}-\u{dbff}]/u.test(text[end - 1]!)) end--;
      hash.update(text.slice(start, end));
      if (pace.isSpent()) await pace.rest();
    }
  }
  return hash.digest('hex');
}

const bind = (rail: string, payload: object) => sha256Hex(canonicalJson({ rail, ...payload }));

export interface NativePayload {
  accountId: string;
  draftId: string;
  fromIdentity: string;
  /** Digest of the whole message. */
  sha256: string;
}

/** The same message at two times is two different consents. */
export const nativeSendBind = ({ accountId, draftId, fromIdentity, sha256 }: NativePayload, sendAt?: number): string =>
  bind('native', { accountId, draftId, fromIdentity, sha256, sendAt });

/** The mark of a file has the digest of its content. */
export const platformSendBind = (send: WrittenPlatformSend): string => bind('platform', { send });

/**
 * By it the cloud knows a letter that it was given before. It follows from the letter alone: another try has the same, and
 * other words have another.
 */
export const platformSendKey = (operationId: string, letter: WrittenPlatformSend): string =>
  sha256Hex(canonicalJson({ operationId, letter: { ...letter, idempotencyKey: undefined } }));

export const calendarWriteBind = (write: CanonicalCalendarWrite): string => bind('calendar_write', { write });

export const resendSendBind = (sendId: string, fields: ResendSendFields): string => bind('resend', { sendId, fields });

export const connectedActionBind = (spec: ActionSpec, requiredEntitlement: string): string =>
  bind('connected_action', { spec, requiredEntitlement });
