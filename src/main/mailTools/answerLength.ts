/** Keeps a list as short as an answer has room for. A longer one would be cut in the middle, where nobody can read it. */
import type { EmailAddress, MessageModel } from '../../engine/mail.ts';
import { MARKS_CHARS } from '../../shared/contentFence.ts';
import { ROUTING_ID_KEYS } from './fence.ts';
import { TOOL_OUTPUT_MAX_CHARS } from './toolResult.ts';

/** For what stands beside the lists: the fence's rule, the question, notes. */
const BESIDE_CHARS = 5000;

function charsOf(value: unknown): number {
  let texts = 0;
  const json = JSON.stringify(value, (key, member: unknown) => {
    if (typeof member === 'string' && !ROUTING_ID_KEYS.has(key)) texts++;
    return member;
  });
  return json.length + 1 + texts * MARKS_CHARS;
}

/** The first entries, as many as fit into an answer or into a share of it. */
export function whatFits<Entry>(entries: readonly Entry[], share = 1): Entry[] {
  let room = (TOOL_OUTPUT_MAX_CHARS - BESIDE_CHARS) * share;
  const end = entries.findIndex((entry) => (room -= charsOf(entry)) < 0);
  return entries.slice(0, end < 0 ? undefined : end);
}

/** Of a letter to hundreds the first recipients, and how many it has. */
export function fewRecipients(
  { to, cc, bcc }: Pick<MessageModel, 'to' | 'cc'> & { bcc?: EmailAddress[] },
  most: number,
) {
  const recipient_count = to.length + cc.length + (bcc?.length ?? 0);
  if (recipient_count <= most) return {};
  const left = Math.max(0, most - to.length);
  return {
    to: to.slice(0, most),
    cc: cc.slice(0, left),
    ...(bcc && { bcc: bcc.slice(0, Math.max(0, left - cc.length)) }),
    recipient_count,
  };
}

/** Tells of entries that are missing, and nothing where all are there. */
export const leftOut = (count: number) => (count > 0 ? { left_out: count } : {});
