/** Letters that are written again and again, kept on this device alone. A template only fills a new letter; it never sends one. */
import { isRecord, textsOf } from '../../../bridge/values.ts';
import type { MailtoSeed } from './draft.ts';
import { parseRecipients, recipientText } from './model/recipients.ts';
import { pageStorage, readText, type ListStorage } from '../storedList.ts';

export const TEMPLATES_STORAGE_KEY = 'tavren.templates';
export const MAX_TEMPLATES = 100;
/** Characters, as are all lengths here. */
export const MAX_BODY_LENGTH = 50_000;
export const MAX_NAME_LENGTH = 100;
export const MAX_SUBJECT_LENGTH = 500;

export interface Template {
  id: string;
  name: string;
  to: string[];
  cc: string[];
  bcc: string[];
  subject: string;
  /** Plain text, as it was typed. */
  body: string;
  updatedAtMs: number;
}

export type TemplateFault = 'name_required' | 'name_too_long' | 'subject_too_long' | 'body_too_long';
export type WriteTemplatesResult = { ok: true } | { ok: false; reason: 'count_cap' | 'body_cap' | 'storage' };

export const newTemplateId = (): string => `template-${crypto.randomUUID()}`;

/** One damaged template takes none of the others along. */
export function readTemplates(storage: ListStorage | undefined = pageStorage()): Template[] {
  try {
    const stored = JSON.parse(readText(TEMPLATES_STORAGE_KEY, storage) ?? '[]') as unknown;
    return Array.isArray(stored) ? stored.flatMap(templateOf) : [];
  } catch {
    return [];
  }
}

function templateOf(stored: unknown): Template[] {
  if (!isRecord(stored)) return [];
  const { id, name, subject, body, updatedAtMs } = stored;
  if (typeof id !== 'string' || typeof name !== 'string' || typeof body !== 'string') return [];
  const [to, cc, bcc] = [textsOf(stored['to']), textsOf(stored['cc']), textsOf(stored['bcc'])];
  return [
    {
      id,
      name,
      to,
      cc,
      bcc,
      subject: typeof subject === 'string' ? subject : '',
      body,
      updatedAtMs: typeof updatedAtMs === 'number' ? updatedAtMs : 0,
    },
  ];
}

/** All of them or none: nothing is cut short to fit. */
export function writeTemplates(
  templates: readonly Template[],
  storage: ListStorage | undefined = pageStorage(),
): WriteTemplatesResult {
  if (templates.length > MAX_TEMPLATES) return { ok: false, reason: 'count_cap' };
  if (templates.some(({ body }) => body.length > MAX_BODY_LENGTH)) return { ok: false, reason: 'body_cap' };
  try {
    if (!storage) return { ok: false, reason: 'storage' };
    storage.setItem(TEMPLATES_STORAGE_KEY, JSON.stringify(templates));
    return { ok: true };
  } catch {
    return { ok: false, reason: 'storage' };
  }
}

export function validateTemplate({
  name,
  subject,
  body,
}: Pick<Template, 'name' | 'subject' | 'body'>): { ok: true } | { ok: false; reasons: TemplateFault[] } {
  const checks: [fault: TemplateFault, applies: boolean][] = [
    ['name_required', !name.trim()],
    ['body_too_long', body.length > MAX_BODY_LENGTH],
    ['name_too_long', name.trim().length > MAX_NAME_LENGTH],
    ['subject_too_long', subject.length > MAX_SUBJECT_LENGTH],
  ];
  const reasons = checks.flatMap(([fault, applies]) => (applies ? [fault] : []));
  return reasons.length === 0 ? { ok: true } : { ok: false, reasons };
}

/** As the composer reads them, so that a name may hold a comma. */
export const parseAddressList = (text: string): string[] => parseRecipients(text).map(recipientText);
export const formatAddressList = (addresses: readonly string[]): string => addresses.join(', ');

export const seedFromTemplate = ({ to, cc, bcc, subject, body }: Template): MailtoSeed => ({
  to: [...to],
  cc: [...cc],
  bcc: [...bcc],
  subject,
  body,
});
