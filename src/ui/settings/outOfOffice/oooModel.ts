/** The form of the absence reply, and the record that the provider gets of it. */
import type { OutOfOffice, SettingsPatch } from '../../../engine/commands.ts';
import { fromLocalInputValue, toLocalInputValue } from '../../composer/send/localTime.ts';

export type OooAudience = OutOfOffice['external_audience'];

export interface OooFormState {
  enabled: boolean;
  scheduleMode: 'always' | 'window';
  /** By the clock of this place: "2026-08-01T09:00". */
  startLocal: string;
  endLocal: string;
  internalHtml: string;
  externalHtml: string;
  /** With "none", colleagues still get a reply. */
  externalAudience: OooAudience;
  subject: string;
}

export type WindowFault = 'one_present' | 'unparseable' | 'end_before_start';
export type ScheduleFault = WindowFault | 'window_incomplete';
type Verdict<Reason> = { ok: true } | { ok: false; reason: Reason };

export const emptyOooForm = (): OooFormState => ({
  enabled: false,
  scheduleMode: 'always',
  startLocal: '',
  endLocal: '',
  internalHtml: '',
  externalHtml: '',
  externalAudience: 'none',
  subject: '',
});

const INSTANT = /^\d{4}-\d\d-\d\dT\d\d:\d\d(:\d\d(\.\d+)?)?(Z|[+-]\d\d:\d\d)$/i;

/** Of a time by the clock of this place, or of an instant as the provider writes it. */
function readTime(text: string): Date | null {
  const date = INSTANT.test(text) ? new Date(text) : fromLocalInputValue(text);
  return date && !Number.isNaN(date.getTime()) ? date : null;
}

/** Without any bound a reply has no end, which is allowed. */
export function validateWindow(start: string | null | undefined, end: string | null | undefined): Verdict<WindowFault> {
  if (!start && !end) return { ok: true };
  if (!start || !end) return { ok: false, reason: 'one_present' };
  const [from, until] = [readTime(start), readTime(end)];
  if (!from || !until) return { ok: false, reason: 'unparseable' };
  return from < until ? { ok: true } : { ok: false, reason: 'end_before_start' };
}

export function validateOooSchedule(
  form: Pick<OooFormState, 'scheduleMode' | 'startLocal' | 'endLocal'>,
): Verdict<ScheduleFault> {
  if (form.scheduleMode === 'always') return { ok: true };
  const [start, end] = [form.startLocal.trim(), form.endLocal.trim()];
  // Whoever asked for dates must not get a reply without an end.
  return start || end ? validateWindow(start, end) : { ok: false, reason: 'window_incomplete' };
}

export function scheduleErrorMessage(reason: ScheduleFault): string {
  switch (reason) {
    case 'window_incomplete':
      return 'Choose when the reply starts and ends.';
    case 'one_present':
      return 'Choose both a start and an end.';
    case 'unparseable':
      return 'Enter both as a date and a time, such as 09:00.';
    case 'end_before_start':
      return 'The end must come after the start.';
  }
}

/** The text without which people would get an empty letter. */
export function missingText(
  { enabled, internalHtml, externalHtml, externalAudience }: OooFormState,
  hasOneText: boolean,
): 'internalHtml' | 'externalHtml' | null {
  if (!enabled) return null;
  if (internalHtml.trim() === '') return 'internalHtml';
  const isNeeded = externalAudience !== 'none' && !hasOneText;
  return isNeeded && externalHtml.trim() === '' ? 'externalHtml' : null;
}

export class OooPatchError extends Error {
  readonly reason: ScheduleFault;

  constructor(reason: ScheduleFault) {
    super(scheduleErrorMessage(reason));
    this.name = 'OooPatchError';
    this.reason = reason;
  }
}

export function buildOooPatch(form: OooFormState): Required<Pick<SettingsPatch, 'out_of_office'>> {
  const verdict = validateOooSchedule(form);
  if (!verdict.ok) throw new OooPatchError(verdict.reason);
  const record: OutOfOffice = { enabled: form.enabled, external_audience: form.externalAudience };
  if (form.scheduleMode === 'window') {
    const [start, end] = [form.startLocal, form.endLocal].map((text) => readTime(text.trim())?.toISOString());
    if (!start || !end) throw new OooPatchError('unparseable');
    Object.assign(record, { start, end });
  }
  if (form.internalHtml.trim()) record.internal_html = form.internalHtml;
  if (form.externalHtml.trim()) record.external_html = form.externalHtml;
  if (form.subject.trim()) record.subject = form.subject;
  return { out_of_office: record };
}

function localTextOf(instant: string): string {
  const date = new Date(instant);
  return Number.isNaN(date.getTime()) ? instant : toLocalInputValue(date);
}

export function formFromOoo(record: OutOfOffice): OooFormState {
  const { enabled, start, end } = record;
  return {
    enabled,
    // With one bound alone, saving as it is would take that one away.
    scheduleMode: start || end ? 'window' : 'always',
    startLocal: start ? localTextOf(start) : '',
    endLocal: end ? localTextOf(end) : '',
    internalHtml: record.internal_html ?? '',
    externalHtml: record.external_html ?? '',
    externalAudience: record.external_audience ?? 'none',
    subject: record.subject ?? '',
  };
}

/** A reply with dates is switched on before them, and stays so after them. */
export function phaseOf({ enabled, start, end }: OutOfOffice, nowMs: number): 'before' | 'during' | 'after' {
  if (!enabled || !start?.trim() || !end?.trim()) return 'during';
  if (Date.parse(start) > nowMs) return 'before';
  return Date.parse(end) <= nowMs ? 'after' : 'during';
}

const AUDIENCES: Record<OooAudience, string> = {
  all: 'everyone external',
  contacts: 'contacts only',
  none: 'colleagues only (no external reply)',
};

function timeOf(start: string, end: string): string {
  if (start && end) return `${start} → ${end}`;
  if (end) return `until ${end}`;
  return start ? `from ${start} until turned off` : 'until turned off';
}

/** One line. The bounds stand there as the provider gave them, unless the caller has better words for a time. */
export function summariseOoo(record: OutOfOffice, wordsOf: (instant: string) => string = (instant) => instant): string {
  if (!record.enabled) return 'Off';
  const said = (bound: string | undefined) => (bound?.trim() ? wordsOf(bound) : '');
  const audience = AUDIENCES[record.external_audience] ?? AUDIENCES.none;
  return `On · external: ${audience} · ${timeOf(said(record.start), said(record.end))}`;
}
