/**
 * Reads what is to be sent through the cloud service. The user confirms exactly what comes out here, and that is what is
 * sent: a file that cannot travel refuses the whole message and is never left out in silence.
 */
import { fieldsOf, textsOf } from '../../../bridge/values.ts';
import {
  type AttachmentExclusionReason,
  attachmentsRejectedReason,
  planAttachmentBudget,
} from '../compose/attachmentBudget.ts';

export interface PlatformSendAttachment {
  filename: string;
  mimeType: string;
  base64: string;
}

export interface PlatformSendRequest {
  /** Empty when none was given. */
  accountId: string;
  /** Absent: the mailbox's own address. */
  from?: string;
  to: string[];
  cc: string[];
  bcc: string[];
  references: string[];
  subject?: string;
  html?: string;
  text?: string;
  inReplyTo?: string;
  attachments?: PlatformSendAttachment[];
  /** The same for every attempt at one message, so that the service takes only one. */
  idempotencyKey?: string;
}

export interface PlatformSendExclusion {
  filename: string;
  reason: 'malformed' | AttachmentExclusionReason;
}

export type PlatformSendResult =
  | { ok: true; sendRequest: PlatformSendRequest; operationId: string; intentToken: string }
  | { ok: false; reason: string; excluded: PlatformSendExclusion[] };

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

export function parsePlatformSendAttachmentsDetailed(value: unknown): {
  attachments: PlatformSendAttachment[];
  excluded: PlatformSendExclusion[];
} {
  const files: PlatformSendAttachment[] = [];
  const excluded: PlatformSendExclusion[] = [];
  for (const entry of Array.isArray(value) ? (value as unknown[]) : []) {
    const fields = fieldsOf(entry);
    const filename = trimmed(fields['filename']);
    const { base64 } = fields;
    if (!filename || typeof base64 !== 'string' || !base64) excluded.push({ filename, reason: 'malformed' });
    else files.push({ filename, mimeType: trimmed(fields['mimeType']) || 'application/octet-stream', base64 });
  }
  const plan = planAttachmentBudget(
    files.map(({ filename, base64 }) => ({ name: filename, b64Length: base64.length })),
  );
  excluded.push(...plan.excluded.map(({ name, reason }) => ({ filename: name, reason })));
  return { attachments: plan.acceptedIndexes.map((index) => files[index]!), excluded };
}

export const parsePlatformSendAttachments = (value: unknown): PlatformSendAttachment[] =>
  parsePlatformSendAttachmentsDetailed(value).attachments;

export function parsePlatformSendRequest(payload: unknown): PlatformSendResult {
  const fields = fieldsOf(payload);
  const { attachments, excluded } = parsePlatformSendAttachmentsDetailed(fields['attachments']);
  if (excluded.length > 0) {
    return { ok: false, reason: attachmentsRejectedReason(excluded.map(({ filename }) => filename)), excluded };
  }
  const textOf = (name: string) => (typeof fields[name] === 'string' ? fields[name] : '');
  const given = <Name extends string>(name: Name) =>
    (typeof fields[name] === 'string' ? { [name]: fields[name] } : {}) as { [Key in Name]?: string };
  const filled = <Name extends string>(name: Name) =>
    (trimmed(fields[name]) ? { [name]: trimmed(fields[name]) } : {}) as { [Key in Name]?: string };
  return {
    ok: true,
    sendRequest: {
      accountId: textOf('accountId'),
      ...filled('from'),
      to: textsOf(fields['to']),
      cc: textsOf(fields['cc']),
      bcc: textsOf(fields['bcc']),
      references: textsOf(fields['references']),
      ...given('subject'),
      ...given('html'),
      ...given('text'),
      ...given('inReplyTo'),
      ...(attachments.length > 0 ? { attachments } : {}),
      ...filled('idempotencyKey'),
    },
    operationId: textOf('operationId'),
    intentToken: textOf('intentToken'),
  };
}
