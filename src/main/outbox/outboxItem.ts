/**
 * Reads the outbox's records, from the disk and from pages. A letter is taken whole or not at all: what was confirmed is
 * never cut to fit.
 */
import * as z from 'zod';
import {
  OUTBOX_STATUSES,
  type OutboxItem,
  type OutboxRefusal,
  type UpdateOutboxStatusInput,
} from '../../../bridge/outbox.ts';
import { lenientObject, perhaps, table, trimmedText } from '../channels/schemas.ts';
import { parsePlatformSendAttachmentsDetailed } from '../sending/platformSend.ts';

export const MAX_OUTBOX_ITEMS = 500;
/** Far more than a composer lets anybody send. */
export const MAX_RFC822_LEN = 96 * 1024 * 1024;
export const MAX_RECIPIENTS = 100;
export const MAX_SUBJECT_LEN = 64 * 1024;
export const MAX_BODY_LEN = 32 * 1024 * 1024;
export const MAX_REFERENCES = 10_000;
const MAX_ID_LEN = 256;
const MAX_ERROR_LEN = 2000;
/** One recipient, or one of the letters before it. */
const MAX_ENTRY_LEN = 4096;

export interface OutboxRow extends OutboxItem {
  /** Where the letter's text lies, if not in the record itself, and which staged files it needs. */
  letter?: { name: string; files: string[] };
  /** The draft was written on since, so this is no longer what the user means to send. */
  isOutdated?: true;
  /** Which version of the draft was confirmed. Versions are compared for being the same: clocks may be set back. */
  version?: number;
  /** Who was signed in to Tavren, for a mailbox in the cloud. */
  owner?: string;
  /** Of that mailbox: whoever links it again gets it under another id. */
  address?: string;
}

const STAGED_FILES = /tavren-staged-file:([0-9a-f]{64})/g;

export const filesOf = ({ rfc822, html, attachments, letter }: OutboxRow): string[] =>
  letter?.files ??
  [rfc822, html, ...attachments.map(({ base64 }) => base64)].flatMap((text) =>
    Array.from(text.matchAll(STAGED_FILES), ([, sha256]) => sha256!),
  );

const anyText = z.string().catch('');
const text = (longest: number) => anyText.pipe(z.string().max(longest));
const trimmed = (longest: number) => trimmedText.pipe(z.string().max(longest));
const list = (most: number) =>
  z
    .array(z.unknown())
    .catch([])
    .pipe(z.array(z.string().max(MAX_ENTRY_LEN)).max(most));
const count = z.int().nonnegative();

const record = z.object({
  id: z.string().trim().min(1).max(MAX_ID_LEN),
  accountId: z.string().trim().min(1).max(MAX_ID_LEN),
  rail: z.enum(['native', 'platform', 'resend']).default('platform'),
  draftId: trimmed(MAX_ID_LEN),
  rfc822: text(MAX_RFC822_LEN),
  fromIdentity: trimmed(320),
  to: list(MAX_RECIPIENTS),
  cc: list(MAX_RECIPIENTS),
  bcc: list(MAX_RECIPIENTS),
  subject: text(MAX_SUBJECT_LEN),
  html: text(MAX_BODY_LEN),
  text: text(MAX_BODY_LEN),
  inReplyTo: trimmed(MAX_ENTRY_LEN),
  references: list(MAX_REFERENCES),
  attachments: z.unknown().optional(),
  idempotencyKey: z.string().trim().min(1).max(MAX_ID_LEN),
  status: z.enum(OUTBOX_STATUSES).catch('queued'),
  error: anyText,
  createdAt: count.optional().catch(undefined),
  attempts: count.catch(0),
  nextAttemptAt: count.catch(0),
  letter: z.object({ name: z.uuid(), files: z.array(z.string()) }).optional(),
  isOutdated: z.literal(true).optional(),
  version: z.number().optional().catch(undefined),
  owner: z.string().optional().catch(undefined),
  address: z.string().optional().catch(undefined),
});

export const errorTextOf = (words = ''): string => words.slice(0, MAX_ERROR_LEN).trim();

const refuse = (reason: OutboxRefusal) => ({ ok: false, reason }) as const;

export function sanitizeItem(
  raw: unknown,
  now: number,
): { ok: true; row: OutboxRow } | { ok: false; reason: OutboxRefusal } {
  const { data, error: problem } = record.safeParse(raw);
  if (!data) return refuse(problem.issues.some(({ code }) => code === 'too_big') ? 'too_large' : 'incomplete');
  const { attachments: files, error, letter, isOutdated, version, owner, address, ...fields } = data;
  const { attachments, excluded } = parsePlatformSendAttachmentsDetailed(files);
  if (excluded.length > 0) return refuse('attachments');
  const isAddressed = data.to.length + data.cc.length + data.bcc.length > 0;
  const isComplete = data.rail !== 'native' || data.rfc822 !== '' || letter !== undefined;
  const hasMessage = data.rail === 'platform' || (data.draftId !== '' && isComplete);
  if (!isAddressed || !hasMessage) return refuse('incomplete');
  const reason = data.status === 'sending' ? '' : errorTextOf(error);
  return {
    ok: true,
    row: {
      ...fields,
      // The cloud knows no drafts: the letter goes by its operation, which is named after its draft.
      draftId: data.rail === 'platform' ? data.id : data.draftId,
      attachments,
      createdAt: data.createdAt ?? now,
      ...(reason && { error: reason }),
      ...(letter !== undefined && { letter }),
      ...(isOutdated && { isOutdated }),
      ...(version !== undefined && { version }),
      ...(owner && { owner }),
      ...(address && { address }),
    },
  };
}

/** What a page may say of a letter that it hands over; what becomes of it is not for the page to say. */
const LETTER_FIELDS = [
  'id',
  'accountId',
  'rail',
  'draftId',
  'rfc822',
  'fromIdentity',
  'to',
  'cc',
  'bcc',
  'subject',
  'html',
  'text',
  'inReplyTo',
  'references',
  'attachments',
  'idempotencyKey',
] as const satisfies (keyof OutboxItem)[];

export type LetterFields = Partial<Record<(typeof LETTER_FIELDS)[number], unknown>>;

export function parseOutboxEnqueueRequest(request: unknown): LetterFields {
  const fields = table.parse(request);
  return Object.fromEntries(LETTER_FIELDS.map((name) => [name, fields[name]]));
}

const isAsked = z.boolean().catch(false);

const STATUS_CHANGE = lenientObject({
  id: trimmedText,
  /** The store judges it: an unknown one changes nothing. */
  status: z.unknown().optional(),
  error: perhaps(z.string()),
  bumpAttempt: isAsked,
  /** Zero means "at once", which is not the same as "as before". */
  nextAttemptAt: perhaps(z.number()),
  resetAttempts: isAsked,
});

export const parseOutboxUpdateStatusRequest = (request: unknown): UpdateOutboxStatusInput =>
  STATUS_CHANGE.parse(request) as UpdateOutboxStatusInput;
