/** Gmail's filters, vacation responder, signatures and labels, and the address book, as Google's interfaces have them. */
import { createHash, randomUUID } from 'node:crypto';
import { createChangingList, failure, info, invalid, notFound, ok, scope } from './googleAnswers.ts';
import { calendarRoutes, type GoogleCalendar } from './googleCalendars.ts';
import type { Route, SettingsKind } from './settingsSite.ts';
import { unknownField } from './settingsSite.ts';

export interface GmailFilter {
  id: string;
  criteria: Record<string, unknown>;
  action: { addLabelIds?: string[]; removeLabelIds?: string[]; forward?: string };
}

/**
 * Fields beyond those named are allowed, as the route picks them by whatever names `personFields`
 * has.
 */
export interface GooglePerson {
  resourceName: string;
  names?: { displayName: string; givenName?: string; familyName?: string }[];
  emailAddresses?: { value: string; type?: string }[];
  phoneNumbers?: { value: string; type?: string }[];
  organizations?: { name?: string; title?: string }[];
  [field: string]: unknown;
}

/**
 * The state behind all the routes. They change it in place, so what one request writes the next
 * one reads.
 */
export interface GoogleMailbox {
  address: string;
  filters: GmailFilter[];
  vacation: Record<string, unknown>;
  sendAs: { sendAsEmail: string; signature: string; isPrimary?: boolean; [field: string]: unknown }[];
  people: GooglePerson[];
  calendars: GoogleCalendar[];
  /** Of the user's labels, by their names. Others are shown. */
  labelVisibility: Record<string, 'labelShow' | 'labelShowIfUnread' | 'labelHide'>;
}

const CHANGE = [scope('gmail.settings.basic')];
/** Whoever may read the mail may read its settings too. */
const READ = [...CHANGE, scope('gmail.modify'), scope('gmail.readonly'), 'https://mail.google.com/'];

/**
 * Used twice: a filter may add these labels, and the list of labels shows them among the system's.
 */
const CATEGORIES = ['PERSONAL', 'SOCIAL', 'PROMOTIONS', 'UPDATES', 'FORUMS'].map((name) => `CATEGORY_${name}`);
const SYSTEM_LABELS = ['INBOX', 'SENT', 'DRAFT', 'TRASH', 'SPAM', 'STARRED', 'UNREAD', 'IMPORTANT', 'CHAT'];
const ADDABLE = new Set(['STARRED', 'TRASH', 'IMPORTANT', ...CATEGORIES]);
/**
 * Differs from what may be added: a filter can take a message out of the inbox but not put it
 * there, while IMPORTANT goes both ways.
 */
const REMOVABLE = new Set(['INBOX', 'UNREAD', 'IMPORTANT', 'SPAM']);
const CRITERIA = ['from', 'to', 'subject', 'query', 'negatedQuery', 'hasAttachment', 'excludeChats', 'size'];
const MOST_FILTERS = 1000;
/**
 * Measured on the criteria as JSON, so names, quotes and braces count as well. Exactly 1500 still
 * passes.
 */
const MOST_CRITERIA_LENGTH = 1500;

const VACATION = ['enableAutoReply', 'responseSubject', 'responseBodyPlainText', 'responseBodyHtml'].concat(
  ['restrictToContacts', 'restrictToDomain', 'startTime', 'endTime'], //
);

/**
 * Derived from the name alone, so the list of labels and the check of filters agree without a
 * stored table, and a renamed folder gets another id. Fifteen hex digits are 60 bits, more than a
 * number holds exactly, hence BigInt.
 */
const labelId = (name: string) =>
  `Label_${BigInt(`0x${createHash('sha256').update(name).digest('hex').slice(0, 15)}`)}`;
/**
 * The match ends at the first closing tag, so text between two scripts stays.
 */
const withoutScripts = (html: string) => html.replace(/<script\b[\s\S]*?<\/script>/gi, '');

/**
 * Answers the message for the first fault found, or undefined when the filter may be created.
 * `userLabels` are ids as `labelId` makes them, not names.
 */
function filterFault({ criteria, action }: Partial<GmailFilter>, userLabels: string[]): string | undefined {
  const unknown =
    unknownField(criteria, [...CRITERIA, 'sizeComparison']) ??
    unknownField(action, ['addLabelIds', 'removeLabelIds', 'forward']);
  if (unknown) return `Invalid JSON payload received. Unknown name "${unknown}": Cannot find field.`;
  // Only truthy values count, so `{ hasAttachment: false }` alone is refused. This also has to
  // come before the length check: without criteria, `JSON.stringify` would give undefined there,
  // which has no length.
  if (!Object.values(criteria ?? {}).some(Boolean)) return 'Filter must have at least one criterion.';
  if (JSON.stringify(criteria).length > MOST_CRITERIA_LENGTH) return 'Filter criteria too long.';
  const { addLabelIds: added = [], removeLabelIds: removed = [], forward } = action ?? {};
  // A forward counts as an action here, so that a filter which only forwards is told about its
  // address by the next line, and not that it does nothing.
  if (added.length + removed.length === 0 && !forward) return 'Filter must have at least one action.';
  if (forward) return 'Unrecognized forwarding address';
  const own = added.filter((id) => userLabels.includes(id));
  // Entries are counted, not different labels, so the same own label given twice is refused as
  // well.
  if (own.length > 1) return 'Filter can add at most one user label.';
  const foreign = added.find((id) => !ADDABLE.has(id) && !own.includes(id));
  if (foreign) return `Invalid label: ${foreign}`;
  // No user label is in this set, so a filter can add one but not remove it.
  const fixed = removed.find((id) => !REMOVABLE.has(id));
  return fixed && `Invalid label: ${fixed}`;
}

function vacationFault(asked: Record<string, unknown>): string | undefined {
  const unknown = unknownField(asked, VACATION);
  if (unknown) return `Invalid JSON payload received. Unknown name "${unknown}": Cannot find field.`;
  const times = [asked.startTime, asked.endTime].filter((time) => time !== undefined);
  // `test` turns its argument into text, so 1700000000000 passes as a number and as a string. A
  // sign, a fraction or null does not.
  if (!times.every((time) => /^\d+$/.test(time as string))) return 'Invalid value (TYPE_INT64)';
  // Compared as numbers, because as text "9" would come after "10". Equal times are refused, and
  // one time alone is fine.
  if (times.length === 2 && Number(times[0]) >= Number(times[1])) return 'Start time must precede end time.';
  // Any one of the three is enough, and none is needed while the responder is off.
  const hasText = [asked.responseSubject, asked.responseBodyPlainText, asked.responseBodyHtml].some(Boolean);
  return asked.enableAutoReply && !hasText ? 'Vacation responder needs a subject or a body.' : undefined;
}

/** `userFolders` are the folders of a mailbox, which Gmail calls labels. */
export function googleSettings(userFolders: (address: string) => string[]): SettingsKind<GoogleMailbox> {
  const route = (at: string, scopes: string[], answer: Route<GoogleMailbox>['answer']) => {
    const [method, path] = at.split(' ');
    // The path goes into the pattern as it is, which is how `(?<id>[^/]+)` becomes `named.id`. The
    // anchors keep "settings/filters" from also matching the path of a single filter.
    return { at: new RegExp(`^${method} /gmail/v1/users/(?<user>[^/]+)/${path}$`), scopes, answer };
  };
  // A removed person keeps only the resource name and a mark in `metadata`, which the route below
  // passes on whatever fields were asked for.
  const listPeople = createChangingList<GooglePerson>(
    ({ resourceName }) => resourceName,
    ({ resourceName }) => ({ resourceName, metadata: { deleted: true } }),
  );

  return {
    audience: /^https:/,
    newMailbox: (address) => ({
      address,
      filters: [],
      vacation: { enableAutoReply: false },
      sendAs: [{ sendAsEmail: address, displayName: '', replyToAddress: '', signature: '', isPrimary: true }].map(
        (identity) => ({ ...identity, isDefault: true }),
      ),
      people: [],
      calendars: [{ id: address, summary: address, accessRole: 'owner', primary: true, selected: true, events: [] }],
      labelVisibility: {},
    }),
    refusals: {
      noToken: failure(401, 'UNAUTHENTICATED', 'required', 'Request is missing required authentication credential.'),
      badToken: failure(401, 'UNAUTHENTICATED', 'authError', 'Request had invalid authentication credentials.'),
      noScope: failure(
        403,
        'PERMISSION_DENIED',
        'insufficientPermissions',
        'Request had insufficient authentication scopes.',
        info('ACCESS_TOKEN_SCOPE_INSUFFICIENT'),
      ),
      notYours: failure(403, 'PERMISSION_DENIED', 'forbidden', 'Delegation denied'),
      noSuchPath: { status: 404, body: '<!DOCTYPE html><title>Error 404 (Not Found)!!1</title>' },
      noJson: invalid('Invalid JSON payload received.'),
      busy: failure(429, 'RESOURCE_EXHAUSTED', 'rateLimitExceeded', 'Quota exceeded for quota metric.'),
    },
    routes: [
      // Without any, the field is missing.
      route('GET settings/filters', READ, ({ filters }) => ok(filters.length > 0 ? { filter: filters } : {})),
      route('GET settings/filters/(?<id>[^/]+)', READ, ({ filters }, { named }) => {
        const filter = filters.find(({ id }) => id === named.id);
        return filter ? ok(filter) : notFound;
      }),
      route('POST settings/filters', CHANGE, ({ filters, address }, { body }) => {
        const { criteria, action } = body as Partial<GmailFilter>;
        // The folders are asked for anew with each request, so a label can be used as soon as its
        // folder is listed.
        const fault = filterFault(body, userFolders(address).map(labelId));
        if (fault) return invalid(fault);
        // Sameness is that of the JSON text, so the order of keys and of labels matters.
        const same = ({ criteria: known, action: done }: GmailFilter) =>
          JSON.stringify([known, done]) === JSON.stringify([criteria, action]);
        // Comes before the count, so a duplicate is named as such even when the list is full.
        if (filters.some(same))
          return failure(400, 'FAILED_PRECONDITION', 'failedPrecondition', 'Filter already exists');
        if (filters.length >= MOST_FILTERS)
          return failure(400, 'FAILED_PRECONDITION', 'failedPrecondition', 'Too many filters');
        // `filterFault` has refused a missing `criteria` or `action` by now, which is what the two
        // `!` rely on.
        const filter = { id: `ANe1Bm${randomUUID().replaceAll('-', '')}`, criteria: criteria!, action: action! };
        filters.push(filter);
        return ok(filter);
      }),
      route('DELETE settings/filters/(?<id>[^/]+)', CHANGE, ({ filters }, { named }) => {
        const index = filters.findIndex(({ id }) => id === named.id);
        if (index < 0) return notFound;
        // Must change the array in place: `filters` is the mailbox's own, and assigning a new
        // array to the name would leave the mailbox as it was.
        filters.splice(index, 1);
        return { status: 204 };
      }),

      route('GET settings/vacation', READ, ({ vacation }) => ok(vacation)),
      route('PUT settings/vacation', CHANGE, (mailbox, { body }) => {
        const fault = vacationFault(body);
        if (fault) return invalid(fault);
        const times = ['startTime', 'endTime'].filter((name) => body[name] !== undefined);
        // Replaces the whole responder: a field that the request leaves out is gone afterwards,
        // and without `enableAutoReply` it is off.
        mailbox.vacation = { enableAutoReply: false, ...body };
        // Google's JSON has 64-bit integers as strings, so a time sent as a number is told as
        // "1700000000000" from then on.
        for (const name of times) mailbox.vacation[name] = String(body[name]);
        if (typeof body.responseBodyHtml === 'string')
          mailbox.vacation.responseBodyHtml = withoutScripts(body.responseBodyHtml);
        return ok(mailbox.vacation);
      }),

      route('GET settings/sendAs', READ, ({ sendAs }) => ok({ sendAs })),
      route('GET settings/sendAs/(?<id>[^/]+)', READ, ({ sendAs }, { named }) => {
        const identity = sendAs.find(({ sendAsEmail }) => sendAsEmail === named.id);
        return identity ? ok(identity) : notFound;
      }),
      route('PATCH settings/sendAs/(?<id>[^/]+)', CHANGE, ({ sendAs }, { named, body }) => {
        const identity = sendAs.find(({ sendAsEmail }) => sendAsEmail === named.id);
        if (!identity) return notFound;
        // Only the signature can be changed. Other fields in the request are passed over without a
        // refusal, and the answer shows them as they were.
        if (typeof body.signature === 'string') identity.signature = withoutScripts(body.signature);
        return ok(identity);
      }),

      route('GET labels', READ.slice(1), ({ address, labelVisibility }) => {
        const system = [...SYSTEM_LABELS, ...CATEGORIES].map((id) => ({ id, name: id, type: 'system' }));
        const own = userFolders(address).map((name) => ({
          id: labelId(name),
          name,
          messageListVisibility: 'show',
          labelListVisibility: labelVisibility[name] ?? 'labelShow',
          type: 'user',
        }));
        return ok({ labels: [...system, ...own] });
      }),

      {
        at: /^GET \/v1\/people\/me\/connections$/,
        scopes: [scope('contacts.readonly')],
        answer({ people }, { query }) {
          const fields = query.get('personFields')?.split(',');
          if (!fields) return invalid('personFields mask is required. Please specify one or more valid paths.');
          const size = Number(query.get('pageSize') ?? 100);
          // Written as a negation so that NaN is refused too: "abc" fails both comparisons.
          if (!(size >= 1 && size <= 1000)) return invalid('Page size must be between 1 and 1000.');
          // There is no period to choose by, so a first look gets everybody.
          const page = listPeople(people, people, size, query);
          if (page === 'pageToken') return invalid('Invalid page token.');
          if (page === 'syncToken') {
            const message = 'Sync token is expired. Clear local cache and retry call without the sync token.';
            // The status is a plain 400, unlike the 410 of the calendars, so this reason is what
            // tells an expired token from other failed preconditions.
            const details = info('EXPIRED_SYNC_TOKEN', 'people.googleapis.com');
            return failure(400, 'FAILED_PRECONDITION', 'failedPrecondition', message, details);
          }
          // The sync token is taken out here, so that `next` holds a page token at most and the
          // sync token is told only if asked for.
          const { items, nextSyncToken, ...next } = page;
          const connections = items.map((person) => {
            const { resourceName, metadata } = person;
            // A field that the person lacks adds no pair: "names,birthdays" for somebody with only
            // a name gives just `names`.
            const shown = fields.flatMap((name) => (person[name] === undefined ? [] : [[name, person[name]]]));
            return { resourceName, etag: '%EgM=', ...(metadata ? { metadata } : {}), ...Object.fromEntries(shown) };
          });
          const answer: Record<string, unknown> = { ...next, ...(connections.length > 0 ? { connections } : {}) };
          const hasSyncToken = query.has('syncToken');
          // The totals count the whole address book, not this page, and are left out when only
          // changes are asked for.
          if (!hasSyncToken) Object.assign(answer, { totalPeople: people.length, totalItems: people.length });
          // On all pages but the last the token is undefined, and JSON leaves it out.
          if (hasSyncToken || query.get('requestSyncToken') === 'true') Object.assign(answer, { nextSyncToken });
          return ok(answer);
        },
      },
      ...calendarRoutes(),
    ],
  };
}
