/** Message rules, automatic replies, folders and contacts of a mailbox, as Microsoft Graph has them. */
import { createHash, randomUUID } from 'node:crypto';
import { failure, invalid, inUtc, notFound, ok, paged, scopes, type ZonedTime } from './microsoftAnswers.ts';
import { calendarRoutes, type MicrosoftCalendar } from './microsoftCalendars.ts';
import type { Answer, Route, SettingsKind } from './settingsSite.ts';
import { unknownField } from './settingsSite.ts';

export interface MessageRule {
  id: string;
  displayName: string;
  /**
   * A whole number from 1 up. Two rules may share one, and are then listed in the order in which
   * they were added, since the sort is stable.
   */
  sequence: number;
  isEnabled: boolean;
  hasError: boolean;
  /**
   * Rules made through POST have false here. PATCH refuses to change a rule that has true.
   */
  isReadOnly: boolean;
  conditions: Record<string, unknown>;
  actions: Record<string, unknown>;
  exceptions?: Record<string, unknown>;
}

export interface AutomaticReplies {
  status: 'disabled' | 'alwaysEnabled' | 'scheduled';
  externalAudience: 'none' | 'contactsOnly' | 'all';
  /** Kept in UTC, with seven digits after the second and no "Z". */
  scheduledStartDateTime: ZonedTime;
  scheduledEndDateTime: ZonedTime;
  internalReplyMessage: string;
  externalReplyMessage: string;
}

export interface MicrosoftContact {
  id: string;
  displayName?: string;
  givenName?: string;
  surname?: string;
  companyName?: string;
  emailAddresses?: { name?: string; address?: string }[];
  businessPhones?: string[];
  mobilePhone?: string;
  [field: string]: unknown;
}

/**
 * The routes change this object in place, so it is the state that later requests see. Folders of
 * the user and the letters themselves are not in it: they come from the two functions given to
 * `microsoftSettings`.
 */
export interface MicrosoftMailbox {
  address: string;
  rules: MessageRule[];
  timeZone: string;
  automaticReplies: AutomaticReplies;
  contacts: MicrosoftContact[];
  calendars: MicrosoftCalendar[];
  masterCategories: { id: string; displayName: string; color: string }[];
  /** Of each letter by its Message-ID, "<a@example.com>"; a second copy of it is "<a@example.com> 2". */
  categories: Record<string, string[]>;
  /** Where mail of a sender goes, by their address in small letters. */
  focusedOverrides: Record<string, 'focused' | 'other'>;
}

const SETTINGS = scopes('MailboxSettings.ReadWrite');
const MAIL = scopes('Mail.ReadWrite', 'Mail.ReadWrite.Shared');
const CONTACTS = scopes('Contacts.Read');

/**
 * A condition outside this list is refused by `ruleFault`, on creation and on change alike.
 */
const CONDITIONS = ['bodyContains', 'bodyOrSubjectContains', 'categories', 'fromAddresses', 'hasAttachments'].concat(
  ['headerContains', 'importance', 'isAutomaticForward', 'isAutomaticReply', 'isEncrypted', 'isMeetingRequest'],
  ['isMeetingResponse', 'isNonDeliveryReport', 'isReadReceipt', 'isSigned', 'isVoicemail', 'messageActionFlag'],
  ['notSentToMe', 'recipientContains', 'senderContains', 'sensitivity', 'sentCcMe', 'sentOnlyToMe', 'sentToAddresses'],
  ['sentToMe', 'sentToOrCcMe', 'subjectContains', 'withinSizeRange'],
);
/** None of them sets a flag. */
const ACTIONS = [
  'assignCategories',
  'copyToFolder',
  'delete',
  'forwardAsAttachmentTo',
  'forwardTo',
  'markAsRead',
].concat(['markImportance', 'moveToFolder', 'permanentDelete', 'redirectTo', 'stopProcessingRules']);
const MOST_RULE_BYTES = 256 * 1024;
/**
 * Holds for each of the two messages by itself, counted in UTF-8 after `asPage` has wrapped it.
 */
const MOST_REPLY_BYTES = 128 * 1024;

/**
 * The keys are in small letters because `pathOf` lowers an id before it looks here, so "Inbox" and
 * "inbox" both work in a path.
 */
const WELL_KNOWN: Record<string, string> = {
  archive: 'Archive',
  deleteditems: 'Deleted Items',
  drafts: 'Drafts',
  inbox: 'Inbox',
  junkemail: 'Junk Email',
  outbox: 'Outbox',
  sentitems: 'Sent Items',
};
/**
 * The id is the path itself in another alphabet, so nothing needs to be stored and the same path
 * has the same id each time. A folder with a new path gets a new id. Base64url has no slash, so
 * the id fits into one segment of a route. The root, whose path is empty, has the bare prefix as
 * its id.
 */
const folderId = (path: string) => `AAMkAG${Buffer.from(path).toString('base64url')}`;

/** Of letters it has asked for by their Message-ID. */
const MESSAGE_FILTER = /^internetMessageId eq '((?:[^']|'')*)'$/;
/**
 * Made from the key that `lettersOf` gives, not from the Message-ID alone, so that two copies of a
 * letter have different ids.
 */
const letterId = (key: string) => `AAkALg${Buffer.from(key).toString('base64url')}`;
/**
 * Covers the categories alone, in their order: the same names in another order make another
 * version, and no other change to a letter does.
 */
const versionOf = (categories: string[]) =>
  `W/"${createHash('sha256').update(JSON.stringify(categories)).digest('base64')}"`;

/**
 * An empty message stays empty instead of becoming an empty page. Text that already starts with an
 * html tag is left alone, which matters because each PATCH of the settings sends the stored
 * messages through here again.
 */
const asPage = (message: string) =>
  message === '' || /^\s*<html/i.test(message) ? message : `<html>\n<body>\n${message}\n</body>\n</html>\n`;

/**
 * Both functions are asked anew on each request that needs them, so folders and letters that have
 * come or gone in the meantime count at once.
 */
export function microsoftSettings(
  userFolders: (address: string) => string[],
  messageIds: (address: string) => string[],
): SettingsKind<MicrosoftMailbox> {
  // Turns "GET contacts" into a pattern that matches the method and the whole path, below either
  // "me" or "users/" with an address, which lands in the group `user`. The single space in `at`
  // parts method from path, so a path here must not contain one. Groups such as `id` in the path
  // reach the answers as `named`.
  const route = (at: string, needed: string[], answer: Route<MicrosoftMailbox>['answer']) => {
    const [method, path] = at.split(' ');
    return { at: new RegExp(`^${method} /v1\\.0/(?:me|users/(?<user>[^/]+))/${path}$`), scopes: needed, answer };
  };

  // Lists direct children only; an empty `parent` means the top level, the one place where the
  // well-known folders are added.
  const foldersBelow = (address: string, parent: string) => {
    const paths = [...(parent ? [] : Object.values(WELL_KNOWN)), ...userFolders(address)];
    // Compares what stands before the last slash, slash included: "Work/2030/May" lies below
    // "Work/2030/". A path with no slash gives an empty string, as `lastIndexOf` is then -1, and
    // so belongs to the top level.
    const below = (path: string) => paths.filter((other) => other.slice(0, other.lastIndexOf('/') + 1) === path);
    return below(parent && `${parent}/`).map((path) => ({
      id: folderId(path),
      displayName: path.slice(path.lastIndexOf('/') + 1),
      parentFolderId: folderId(parent),
      childFolderCount: below(`${path}/`).length,
      isHidden: false,
    }));
  };
  // Takes a well-known name or an id made by `folderId`. Ids are not decoded but compared with
  // those of existing folders, so an id of a folder that is gone gives undefined, which the routes
  // answer with `notFound`.
  const pathOf = (address: string, id = '') =>
    WELL_KNOWN[id.toLowerCase()] ??
    [...Object.values(WELL_KNOWN), ...userFolders(address)].find((path) => folderId(path) === id);

  // Gives each copy of a letter its own key by counting: for "<a>", "<b>", "<a>" the keys are
  // "<a>", "<b>" and "<a> 2". The count follows the order of `messageIds`, so that order must stay
  // the same between requests for a key to mean the same copy.
  const lettersOf = ({ address, categories }: MicrosoftMailbox) => {
    const counts = new Map<string, number>();
    return messageIds(address).map((internetMessageId) => {
      const count = (counts.get(internetMessageId) ?? 0) + 1;
      counts.set(internetMessageId, count);
      const key = count === 1 ? internetMessageId : `${internetMessageId} ${count}`;
      // A letter that was never given categories has no entry and counts as having none.
      const own = categories[key] ?? [];
      return { key, internetMessageId, shown: { '@odata.etag': versionOf(own), id: letterId(key), categories: own } };
    });
  };

  // Undefined means that the rule may be stored. Callers ask before they touch the mailbox, so a
  // refused rule leaves nothing behind.
  function ruleFault(rule: MessageRule, address: string): Answer | undefined {
    const unknown = unknownField(rule.conditions, CONDITIONS) ?? unknownField(rule.actions, ACTIONS);
    if (unknown) return invalid(`The property '${unknown}' does not exist on this type.`, 'RequestBodyRead');
    if (!rule.displayName) return invalid('The rule needs a display name.');
    if (!Number.isInteger(rule.sequence) || rule.sequence < 1) return invalid('The sequence is not valid.');
    // Stopping further rules does not count as an action by itself, and neither does one that is
    // switched off: { markAsRead: false, stopProcessingRules: true } is refused.
    const actions = Object.entries(rule.actions).filter(([name]) => name !== 'stopProcessingRules');
    if (!actions.some(([, value]) => value)) return invalid('The rule needs an action.', 'ErrorInvalidRequest');
    for (const folder of [rule.actions.moveToFolder, rule.actions.copyToFolder])
      if (folder && !pathOf(address, folder as string)) return notFound;
    if (JSON.stringify(rule).length > MOST_RULE_BYTES)
      return invalid('The rules are too large.', 'ErrorRulesOverQuota');
    return undefined;
  }

  // A field given as null is taken away, one not mentioned stays, and one that is given replaces
  // the old value whole, lists included. Held { importance: "high", isSigned: true } with given {
  // importance: null } leaves { isSigned: true }.
  const merged = (held: Record<string, unknown>, given: unknown) =>
    Object.fromEntries(Object.entries({ ...held, ...(given as object) }).filter(([, value]) => value !== null));

  return {
    // Its own scopes may stand there without an address.
    audience: /^(?:https:\/\/graph\.microsoft\.com\/|[A-Z])/,
    newMailbox: (address) => ({
      address,
      rules: [],
      timeZone: 'UTC',
      automaticReplies: {
        status: 'disabled',
        externalAudience: 'all',
        scheduledStartDateTime: { dateTime: '2030-01-07T08:00:00.0000000', timeZone: 'UTC' },
        scheduledEndDateTime: { dateTime: '2030-01-08T08:00:00.0000000', timeZone: 'UTC' },
        internalReplyMessage: '',
        externalReplyMessage: '',
      },
      contacts: [],
      calendars: [{ id: 'AAMkAGcalendar=', name: 'Calendar', isDefaultCalendar: true, events: [] }],
      masterCategories: ['Red', 'Blue'].map((name, index) => ({
        id: randomUUID(),
        displayName: `${name} category`,
        color: `preset${index}`,
      })),
      categories: {},
      focusedOverrides: {},
    }),
    batch: { at: 'POST /v1.0/$batch', root: '/v1.0', most: 20 },
    refusals: {
      noToken: failure(401, 'InvalidAuthenticationToken', 'Access token is empty.'),
      badToken: failure(401, 'InvalidAuthenticationToken', 'Access token validation failure. Invalid audience.'),
      noScope: failure(403, 'ErrorAccessDenied', 'Access is denied. Check credentials and try again.'),
      notYours: failure(403, 'ErrorAccessDenied', 'Access is denied. Check credentials and try again.'),
      noSuchPath: invalid('Resource not found for the segment.', 'BadRequest'),
      noJson: invalid('Unable to read JSON request payload.', 'BadRequest'),
      busy: failure(429, 'TooManyRequests', 'Too many requests. Please retry later.'),
    },
    routes: [
      route('GET mailFolders/inbox/messageRules', SETTINGS, ({ rules }) =>
        ok({ value: rules.toSorted((one, other) => one.sequence - other.sequence) }),
      ),
      route('GET mailFolders/inbox/messageRules/(?<id>[^/]+)', SETTINGS, ({ rules }, { named }) => {
        const rule = rules.find(({ id }) => id === named.id);
        return rule ? ok(rule) : notFound;
      }),
      route('POST mailFolders/inbox/messageRules', SETTINGS, ({ rules, address }, { body }) => {
        // `isEnabled` stands before the body, which may override it. The id stands after, as do
        // the two flags on the next line, so a client cannot choose them.
        const given = { isEnabled: true, ...body, id: `AQAAA${randomUUID().replaceAll('-', '')}` };
        const rule = { ...given, hasError: false, isReadOnly: false } as unknown as MessageRule;
        // A rule sent without conditions gets an empty object here, and nulls are dropped, before
        // `ruleFault` looks at either part.
        rule.conditions = merged({}, rule.conditions);
        rule.actions = merged({}, rule.actions);
        const fault = ruleFault(rule, address);
        if (fault) return fault;
        rules.push(rule);
        return { status: 201, body: rule };
      }),
      route('PATCH mailFolders/inbox/messageRules/(?<id>[^/]+)', SETTINGS, ({ rules, address }, { named, body }) => {
        const rule = rules.find(({ id }) => id === named.id);
        if (!rule) return notFound;
        if (rule.isReadOnly) return failure(403, 'ErrorAccessDenied', 'The rule is read-only.');
        // A draft beside the stored rule, which stays as it was if `ruleFault` objects. Conditions
        // and actions are then merged field by field, because the spread alone would drop those
        // that the body does not mention.
        const changed = { ...rule, ...body, id: rule.id };
        changed.conditions = merged(rule.conditions, body.conditions);
        changed.actions = merged(rule.actions, body.actions);
        const fault = ruleFault(changed, address);
        if (fault) return fault;
        // Writes into the object that `rules` already holds, so its place in the list stays.
        // Conditions that were taken away do vanish, since `conditions` is replaced as a whole.
        return ok(Object.assign(rule, changed));
      }),
      route('DELETE mailFolders/inbox/messageRules/(?<id>[^/]+)', SETTINGS, ({ rules }, { named }) => {
        const index = rules.findIndex(({ id }) => id === named.id);
        if (index < 0) return notFound;
        rules.splice(index, 1);
        return { status: 204 };
      }),

      route('GET mailboxSettings', SETTINGS, ({ timeZone, automaticReplies }) =>
        ok({ timeZone, automaticRepliesSetting: automaticReplies }),
      ),
      route('GET mailboxSettings/automaticRepliesSetting', SETTINGS, ({ automaticReplies }) => ok(automaticReplies)),
      route('PATCH mailboxSettings', SETTINGS, (mailbox, { body }) => {
        // Without this part in the body, the held settings go through the checks below unchanged,
        // so a request may set the time zone alone.
        const given = (body.automaticRepliesSetting ?? {}) as Partial<AutomaticReplies>;
        // The fields that the mailbox holds now are the ones that may be given.
        const unknown = unknownField(given, [...Object.keys(mailbox.automaticReplies), '@odata.type']);
        if (unknown) return invalid(`The property '${unknown}' does not exist on this type.`, 'RequestBodyRead');
        // Merges one level deep: a new start replaces both its time and its zone.
        const next = { ...mailbox.automaticReplies, ...given };
        if (!['disabled', 'alwaysEnabled', 'scheduled'].includes(next.status))
          return invalid('The status is not valid.');
        if (!['none', 'contactsOnly', 'all'].includes(next.externalAudience))
          return invalid('The external audience is not valid.');
        // Converted whatever the status is, so that what is stored is in UTC even while no
        // schedule is in use.
        const [start, end] = [inUtc(next.scheduledStartDateTime), inUtc(next.scheduledEndDateTime)];
        if (!start || !end) return invalid('The time or its time zone is not valid.', 'ErrorInvalidTimeZone');
        // Comparing as text is enough, because `inUtc` gives both in the same zone with the same
        // number of digits. Equal times are refused too.
        if (next.status === 'scheduled' && start.dateTime >= end.dateTime)
          return invalid('The end must be later than the start.', 'ErrorInvalidScheduledOofDuration');
        // A message given as null becomes an empty one.
        const messages = [next.internalReplyMessage, next.externalReplyMessage].map((message) => asPage(message ?? ''));
        if (messages.some((message) => Buffer.byteLength(message) > MOST_REPLY_BYTES))
          return invalid('The reply message is too long.', 'ErrorMessageSizeExceeded');
        const [internalReplyMessage, externalReplyMessage] = messages as [string, string];
        const times = { scheduledStartDateTime: start, scheduledEndDateTime: end };
        // Assigned only after the last check, so a refused request changes neither the replies nor
        // the time zone.
        mailbox.automaticReplies = { ...next, ...times, internalReplyMessage, externalReplyMessage };
        if (typeof body.timeZone === 'string') mailbox.timeZone = body.timeZone;
        return ok({ timeZone: mailbox.timeZone, automaticRepliesSetting: mailbox.automaticReplies });
      }),

      route('GET outlook/masterCategories', SETTINGS, ({ masterCategories }) => ok({ value: masterCategories })),
      route('GET messages', MAIL, (mailbox, { query }) => {
        const wanted = MESSAGE_FILTER.exec(query.get('$filter') ?? '')?.[1]?.replaceAll("''", "'");
        if (wanted === undefined) return invalid('Invalid filter clause.', 'ErrorInvalidUrlQueryFilter');
        // Finds each copy of the letter, and each comes with its own id and categories.
        const found = lettersOf(mailbox).filter(({ internetMessageId }) => internetMessageId === wanted);
        return ok({ value: found.map(({ shown }) => shown) });
      }),
      route('PATCH messages/(?<id>[^/]+)', MAIL, (mailbox, { named, headers, body }) => {
        const letter = lettersOf(mailbox).find(({ shown }) => shown.id === named.id);
        if (!letter) return notFound;
        const { key, shown } = letter;
        // The check is up to the client: without the header the write goes ahead. With it, the
        // write is refused if the categories have changed since the client read them.
        if (headers['if-match'] && headers['if-match'] !== shown['@odata.etag']) {
          const message = 'The change key passed in the request does not match the current change key for the item.';
          return failure(412, 'ErrorIrresolvableConflict', message);
        }
        const { categories } = body;
        if (!Array.isArray(categories) || !categories.every((name) => typeof name === 'string')) {
          return invalid('The property is not valid.', 'RequestBodyRead');
        }
        // Replaces the whole list, so a client that wants to add one category must send the old
        // ones along.
        mailbox.categories[key] = categories;
        // The version is worked out again from the new list, so the client can send its next
        // change without reading the letter first.
        return ok({ ...shown, '@odata.etag': versionOf(categories), categories });
      }),

      route('POST inferenceClassification/overrides', MAIL, ({ focusedOverrides }, { body }) => {
        const { classifyAs, senderEmailAddress } = body;
        const { address } = (senderEmailAddress ?? {}) as { address?: unknown };
        if (classifyAs !== 'focused' && classifyAs !== 'other') return invalid('The property is not valid.');
        if (typeof address !== 'string' || !/^[^\s@]+@[^\s@]+$/.test(address))
          return invalid('The address is not valid.');
        focusedOverrides[address.toLowerCase()] = classifyAs;
        return { status: 201, body: { id: randomUUID(), classifyAs, senderEmailAddress } };
      }),

      route('GET mailFolders', MAIL, ({ address }, call) => paged(foldersBelow(address, ''), call)),
      route('GET mailFolders/(?<id>[^/]+)', MAIL, ({ address }, { named }) => {
        const path = pathOf(address, named.id);
        if (!path) return notFound;
        // For a folder at the top, `lastIndexOf` gives -1, and slicing to -1 would turn "Inbox"
        // into "Inbo". The lower bound of 0 makes the parent empty instead.
        const parent = path.slice(0, Math.max(0, path.lastIndexOf('/')));
        // Picks the folder out of its parent's list, so that it looks the same here as it does
        // there. The id is made from the path again, since the request may have used a name such
        // as "inbox".
        return ok(foldersBelow(address, parent).find(({ id }) => id === folderId(path)));
      }),
      route('GET mailFolders/(?<id>[^/]+)/childFolders', MAIL, ({ address }, call) => {
        const path = pathOf(address, call.named.id);
        return path ? paged(foldersBelow(address, path), call) : notFound;
      }),
      route('GET contacts', CONTACTS, ({ contacts }, call) => paged(contacts, call)),
      ...calendarRoutes(route),
    ],
  };
}
