/** What the composer needs from outside its page. None of it can send mail. */
import { EMPTY_MAILTO_DRAFT, type MailtoDraft } from '../src/shared/mailto.ts';
import { Relay } from './relay.ts';
import { fieldsOf, textsOf } from './values.ts';

/** Fills a new composer: from a clicked mail link, or empty from the menu. It never names a sender. */
export type MailtoComposeSeed = MailtoDraft;
export const EMPTY_MAILTO_COMPOSE_SEED: MailtoComposeSeed = EMPTY_MAILTO_DRAFT;

export interface AttachmentPick {
  fileName: string;
  mimeType: string;
  sizeBytes: number;
  contentBase64: string;
  /** Lower-case hex digest of exactly these bytes; the saved draft is checked against it. */
  sha256?: string;
  /** What the bytes themselves say; null when they say nothing known. */
  detectedMime?: string | null;
  /** The file's name and its bytes disagree; the user is told. */
  typeMismatch?: boolean;
}

export interface AttachmentDrop {
  name: string;
  reason: 'unreadable' | 'oversize';
}

export interface PickAttachmentResult {
  picked: AttachmentPick[];
  dropped: AttachmentDrop[];
}

export type ComposerPopoutOpenResult = { ok: true } | { ok: false; reason: string };

export interface MailtoDefaultClientState {
  /** The user's stored choice. */
  preferred: boolean;
  /** What the operating system reports at this moment. */
  isDefault: boolean;
}

const asAddressList = (value: unknown) => textsOf(value).filter((entry) => entry.trim() !== '');
const asText = (value: unknown) => (typeof value === 'string' ? value : '');

/** Reads five fields by name and no other, so that nothing else can reach the draft. */
export function sanitizeMailtoComposePayload(raw: unknown): MailtoComposeSeed {
  const { to, cc, bcc, subject, body } = fieldsOf(raw);
  return {
    to: asAddressList(to),
    cc: asAddressList(cc),
    bcc: asAddressList(bcc),
    subject: asText(subject),
    body: asText(body),
  };
}

export function coercePopoutOpenResult(raw: unknown): ComposerPopoutOpenResult {
  const { ok, reason } = fieldsOf(raw);
  return ok === true ? { ok } : { ok: false, reason: asText(reason) };
}

export function asMailtoDefaultClientState(raw: unknown): MailtoDefaultClientState {
  const { preferred, isDefault } = fieldsOf(raw);
  return { preferred: preferred === true, isDefault: isDefault === true };
}

export class ComposeOpenRelay extends Relay<MailtoComposeSeed> {
  constructor() {
    super(sanitizeMailtoComposePayload);
  }
}
