/**
 * Keeps what other people wrote apart from what a model is told. Each of their texts stands between two marks that nobody can
 * foresee, and a note beside them says that it is data.
 */
import { isObject, isRecord } from '../../../bridge/values.ts';
import { defaceMarkers, marksOf, newFence, ruleOf, scanForInjection } from '../../shared/contentFence.ts';
import { hiddenName } from './eventNames.ts';

const MAX_DEPTH = 16;

/** Tools whose answers hold what other people wrote. */
export const CONTENT_BEARING_TOOLS: ReadonlySet<string> = new Set([
  'mail_list_threads',
  'mail_get_thread',
  'mail_search',
  'mail_get_message',
  'mail_search_local',
  'mail_message_timeline',
  'mail_was_sent',
  'mail_prove_never_sent',
  'mail_wait_for_otp',
  'cal_list_events',
  'cal_get_event',
  'cal_meeting_brief',
  'cal_create_event',
  'cal_update_event',
]);

/** Of these answers, others wrote only what stands under such a name. The rest is needed to the letter: bytes and digests. */
const OTHERS_WROTE: ReadonlyMap<string, ReadonlySet<string>> = new Map([
  ['mail_extract_attachment', new Set(['filename', 'ascii_filename', 'declared_mime'])],
  ['mail_rsvp', new Set(['subject', 'to'])],
]);

export const holdsForeignWords = (tool: string): boolean => CONTENT_BEARING_TOOLS.has(tool) || OTHERS_WROTE.has(tool);

/** A model hands these back as they are. */
export const ROUTING_ID_KEYS: ReadonlySet<string> = new Set([
  'thread_id',
  'message_id',
  'account_id',
  'attachment_id',
  'draft_id',
]);

export interface FencedContent {
  data: Record<string, unknown>;
  fence: string;
  scan: { suspectValues: number };
}

export function fenceToolContent(tool: string, data: unknown, fence: string = newFence()): FencedContent {
  const [opening, closing] = marksOf(fence);
  let suspectValues = 0;

  function walk(value: unknown, isRouting: boolean, depth: number): unknown {
    if (depth > MAX_DEPTH) return null;
    if (typeof value === 'string') {
      const isSuspect = scanForInjection(value);
      // Strangers name some messages, and an order is no name.
      if (isRouting && !isSuspect) return value;
      if (isSuspect) suspectValues += 1;
      return opening + defaceMarkers(value) + closing;
    }
    if (Array.isArray(value)) {
      return value.map((entry) => walk(entry, isRouting && typeof entry === 'string', depth + 1));
    }
    if (!isObject(value)) return value;
    const members = Object.entries(value).map(([key, member]) => {
      if (key === 'event_id' && typeof member === 'string') return [key, hiddenName(member)];
      const isId = ROUTING_ID_KEYS.has(key) && (typeof member === 'string' || Array.isArray(member));
      return [key, walk(member, isId, depth + 1)];
    });
    return Object.fromEntries(members);
  }

  const foreign = OTHERS_WROTE.get(tool);
  const pick = (value: unknown): unknown =>
    isRecord(value)
      ? Object.fromEntries(
          Object.entries(value).map(([key, member]) => [
            key,
            foreign?.has(key) ? walk(member, false, 1) : pick(member),
          ]),
        )
      : value;
  const walked = foreign ? pick(data) : walk(data, false, 0);
  const _provenance = {
    fence,
    source: 'tavren-mail mailbox (third-party content)',
    tool,
    rule: ruleOf(fence),
    suspected_instructions: suspectValues,
  };
  const isPlain = isObject(walked) && !Array.isArray(walked);
  return {
    data: { _provenance, ...(isPlain ? walked : { result: walked }) },
    fence,
    scan: { suspectValues },
  };
}
