/** A change to a calendar in the one form that is confirmed and that is checked again before it is carried out. */

export type CanonicalCalendarWrite =
  | { op: 'create'; accountId: string; event: object }
  | { op: 'update'; accountId: string; eventId: string; event: object }
  | { op: 'delete'; accountId: string; eventId: string; etag: string | null }
  | { op: 'rsvp'; accountId: string; eventId: string; response: string; attendeeEmail: string | null };

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null);

/** Null for a request that lacks something, and for any other operation. */
export function canonicalCalendarWrite(op: unknown, request: unknown): CanonicalCalendarWrite | null {
  const fields = (request ?? {}) as Record<string, unknown>;
  const { event, response } = fields;
  const accountId = trimmed(fields['accountId']);
  const eventId = trimmed(fields['eventId']);
  const hasEvent = typeof event === 'object' && event !== null;
  if (!accountId) return null;
  if (op === 'create') return hasEvent ? { op, accountId, event } : null;
  if (!eventId) return null;
  switch (op) {
    case 'update':
      return hasEvent ? { op, accountId, eventId, event } : null;
    case 'delete':
      return { op, accountId, eventId, etag: textOrNull(fields['etag']) };
    case 'rsvp': {
      const attendeeEmail = textOrNull(fields['attendeeEmail']);
      return typeof response === 'string' ? { op, accountId, eventId, response, attendeeEmail } : null;
    }
    default:
      return null;
  }
}
