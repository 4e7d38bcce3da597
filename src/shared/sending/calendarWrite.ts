/** A change to a calendar in the one form that is confirmed and that is checked again before it is carried out. */
import * as z from 'zod';
import { fieldsOf, isObject } from '../../../bridge/values.ts';

export type CanonicalCalendarWrite =
  | { op: 'create'; accountId: string; event: object }
  | { op: 'update'; accountId: string; eventId: string; event: object }
  | { op: 'delete'; accountId: string; eventId: string; etag: string | null }
  | { op: 'rsvp'; accountId: string; eventId: string; response: string; attendeeEmail: string | null };

export type CalendarOperation = CanonicalCalendarWrite['op'];

const id = z.string().trim().min(1);
const event = z.custom<object>(isObject);
const textOrNull = z.string().nullable().catch(null);

const WRITE: z.ZodType<CanonicalCalendarWrite> = z.discriminatedUnion('op', [
  z.object({ op: z.literal('create'), accountId: id, event }),
  z.object({ op: z.literal('update'), accountId: id, eventId: id, event }),
  z.object({ op: z.literal('delete'), accountId: id, eventId: id, etag: textOrNull }),
  z.object({
    op: z.literal('rsvp'),
    accountId: id,
    eventId: id,
    response: z.string(),
    attendeeEmail: textOrNull,
  }),
]);

/** Null for a request that lacks something, and for any other operation. */
export const canonicalCalendarWrite = (op: unknown, request: unknown): CanonicalCalendarWrite | null =>
  WRITE.safeParse({ ...fieldsOf(request), op }).data ?? null;
