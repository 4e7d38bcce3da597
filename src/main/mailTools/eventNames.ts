/**
 * Whoever invites somebody names the event, and that name has to come back as it was. So a model gets one for it in which no
 * sentence can be read.
 */
import { deflateRawSync, inflateRawSync } from 'node:zlib';
import { isRecord } from '../../../bridge/values.ts';
import type { ToolArguments } from '../auth/toolRequest.ts';

const HIDDEN = /^event~([\w-]+)$/;
const LONGEST_BYTES = 1000;
const KEYS = new Set(['event_id', 'eventId', 'id']);

export const hiddenName = (name: string): string => `event~${deflateRawSync(name).toString('base64url')}`;

function openName(value: unknown): unknown {
  const hidden = typeof value === 'string' ? HIDDEN.exec(value.trim())?.[1] : undefined;
  if (hidden === undefined) return value;
  try {
    return inflateRawSync(Buffer.from(hidden, 'base64url'), { maxOutputLength: LONGEST_BYTES }).toString();
  } catch {
    return value;
  }
}

/** What a model asks for, with its events named as the calendars know them. */
export function withOpenNames(args: ToolArguments): ToolArguments {
  const opened = Object.entries(args).map(([key, value]) => {
    if (key === 'event' && isRecord(value)) return [key, withOpenNames(value)];
    return [key, KEYS.has(key) ? openName(value) : value];
  });
  return Object.fromEntries(opened) as ToolArguments;
}
