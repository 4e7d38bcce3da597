/** The files of all mailboxes as rows: what kind each is, and how they are filtered, counted and ordered. */
import { honestName } from '../../data/render/senderSignals.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { readInOrder } from '../../shared/readInOrder.ts';

/**
 * Rows are made by `rowOfFile`, which prepares the names and the subject for display and derives
 * the type. A row put together by hand would skip that.
 */
export interface AttachmentRow {
  /** Of the account, the message and the file together. */
  id: string;
  accountId: AccountId;
  threadId: string;
  messageId: string;
  attachmentId: string;
  filename: string;
  mime: string;
  sizeBytes: number;
  typeKind: TypeKind;
  /** At most four letters. */
  typeLabel: string;
  senderName: string;
  senderEmail: string;
  subject: string;
  /** ISO 8601 in UTC, so that texts sort as their moments do; empty where the message has no date. */
  iso: string;
  accountLabel: string;
  thumbnailDataUri?: string;
}

export type AttachmentSourceRef = Pick<
  AttachmentRow,
  | 'accountId'
  | 'threadId'
  | 'messageId'
  | 'attachmentId'
  | 'filename'
  | 'subject'
  | 'senderName'
  | 'senderEmail'
  | 'iso'
  | 'mime'
  | 'sizeBytes'
>;

/**
 * The fields are picked one by one, so what only the list needs, such as the thumbnail or the
 * label of the mailbox, does not travel with the reference.
 */
export function sourceRefOf(row: AttachmentRow): AttachmentSourceRef {
  const { accountId, threadId, messageId, attachmentId, filename, mime, sizeBytes } = row;
  const { subject, senderName, senderEmail, iso } = row;
  return {
    accountId,
    threadId,
    messageId,
    attachmentId,
    filename,
    subject,
    senderName,
    senderEmail,
    iso,
    mime,
    sizeBytes,
  };
}

export interface FileFacts {
  accountId: AccountId;
  accountLabel: string;
  threadId: string;
  messageId: string;
  attachmentId: string;
  filename: string;
  mime: string;
  sizeBytes: number;
  subject: string | null;
  fromName: string | null;
  fromEmail: string;
  /**
   * The index gives milliseconds and a message gives text; `Date` reads both, and what it cannot
   * read becomes an empty `iso`.
   */
  date: string | number;
}

export function rowOfFile({ fromName, fromEmail, date, ...facts }: FileFacts): AttachmentRow {
  // Done before the type is derived, so the ending that decides the type is the one people see.
  const filename = readInOrder(facts.filename);
  const sentAt = new Date(date);
  // The facts are spread first so that the prepared filename and subject replace the raw ones. The
  // id is a JSON array because plainly joined parts could collide: 'a' with 'bc' and 'ab' with 'c'
  // both give 'abc'. The date is checked before `toISOString`, which throws on an invalid one.
  return {
    ...facts,
    id: JSON.stringify([facts.accountId, facts.messageId, facts.attachmentId]),
    filename,
    ...typeOfFile(filename, facts.mime),
    senderName: honestName({ display_name: fromName, email: fromEmail }) || fromEmail,
    senderEmail: fromEmail,
    subject: readInOrder(facts.subject ?? ''),
    iso: Number.isNaN(sentAt.getTime()) ? '' : sentAt.toISOString(),
  };
}

// ------------------------------------------------------------------------- kinds

const KINDS = [
  ['pdf', 'PDF', 'PDFs', /pdf/, 'pdf'],
  ['image', 'IMG', 'Images', /^image\//, 'png jpg jpeg gif webp heic svg bmp tif tiff'],
  ['document', 'DOC', 'Documents', /^text\/(?!calendar|csv)|word|opendocument\.text|rtf/, 'doc docx odt rtf txt md'],
  ['sheet', 'XLS', 'Spreadsheets', /excel|spreadsheet|csv/, 'xls xlsx ods csv'],
  ['slides', 'PPT', 'Presentations', /powerpoint|presentation/, 'ppt pptx odp'],
  ['archive', 'ZIP', 'Archives', /zip|compressed|x-tar|x-rar|x-7z/, 'zip tar gz tgz bz2 xz rar 7z'],
  ['audio', 'AUD', 'Audio', /^audio\//, 'mp3 wav m4a ogg flac'],
  ['video', 'VID', 'Videos', /^video\//, 'mp4 mov avi mkv webm'],
  ['calendar', 'ICS', 'Calendar files', /calendar|\/ics/, 'ics vcs'],
  ['message', 'EML', 'Messages', /^message\//, 'eml msg'],
  ['other', 'FILE', 'Other files', /^/, ''],
] as const;

/**
 * Taken from the first column of `KINDS`, so a new line there extends this type, the filter and
 * its order together.
 */
export type TypeKind = (typeof KINDS)[number][0];

/** Its ending tells more than its sender's program, which calls many a file just a row of bytes. */
function typeOfFile(filename: string, mime: string): Pick<AttachmentRow, 'typeKind' | 'typeLabel'> {
  // A character other than a dot must stand before the last dot: 'a.tar.gz' gives 'gz', while
  // '.bashrc' is a name without an ending and gives an empty text.
  const ending = /[^.]\.([a-z\d]+)$/i.exec(filename)?.[1]?.toLowerCase() ?? '';
  // The list of endings of 'other' splits into one empty text, which would match a file without an
  // ending. The added `&& ending` prevents that, so such a file goes on to its MIME type.
  const byEnding = KINDS.find(([, , , , endings]) => endings.split(' ').includes(ending) && ending);
  // The first pattern that matches wins, so the order of `KINDS` counts. The last one matches any
  // text, which is why a kind is always found and the `!` holds.
  const [typeKind, label] = byEnding ?? KINDS.find(([, , , pattern]) => pattern.test(mime.toLowerCase()))!;
  // The ending becomes the label if it has two to four characters and does not come from a kind
  // found by MIME type alone. 'tour.jpeg' shows JPEG and 'data.qqq' shows QQQ, but 'page.html'
  // sent as text/html is a document by its MIME type and shows DOC.
  const isTelling = ending.length > 1 && ending.length <= 4 && (byEnding || typeKind === 'other');
  return { typeKind, typeLabel: isTelling ? ending.toUpperCase() : label };
}

// ------------------------------------------------------------------------- filters

export type FacetName = 'type' | 'date' | 'sender' | 'account';
/** A file fits a group when it has any of the values chosen there; it is shown when it fits all groups. */
export type FacetChoices = Readonly<Record<FacetName, ReadonlySet<string>>>;

export interface FacetOption {
  value: string;
  label: string;
  /** How many files would be left by it, beside what is chosen in the other groups. */
  count: number;
}

export interface FacetGroup {
  name: FacetName;
  title: string;
  options: FacetOption[];
}

/**
 * An empty set means that the group does not restrict anything. The object is shared as a starting
 * point and must not be changed; `toggleChoice` works on copies.
 */
export const NO_CHOICES: FacetChoices = {
  type: new Set(),
  date: new Set(),
  sender: new Set(),
  account: new Set(),
};

const MOST_OPTIONS = 12;
const DAY_MS = 86_400_000;
type Value = readonly [value: string, label: string];

/** Each span holds the shorter ones, as its name says. */
function datesOf(now: number): (row: AttachmentRow) => Value[] {
  // The spans begin at local midnight, so 'Today' means the calendar day and not the last 24
  // hours.
  const midnight = new Date(now).setHours(0, 0, 0, 0);
  // Today counts as one of the days, hence 6 for seven and 29 for thirty. The limits are ISO texts
  // in UTC like `iso`, so they can be compared as texts.
  const daysAgo = (days: number) => new Date(midnight - days * DAY_MS).toISOString();
  const spans: [since: string, value: Value][] = [
    [daysAgo(0), ['today', 'Today']],
    [daysAgo(6), ['week', 'Last 7 days']],
    [daysAgo(29), ['month', 'Last 30 days']],
    [daysAgo(364), ['year', 'Last 12 months']],
  ];
  const older: Value[] = [['older', 'Older']];
  return ({ iso }) => {
    // A file from three days ago gets week, month and year, and counts in each. An empty `iso`
    // sorts before every limit, so a file without a date ends up as older.
    const within = spans.filter(([since]) => iso >= since).map(([, value]) => value);
    return within.length > 0 ? within : older;
  };
}

const KIND_VALUES = new Map(KINDS.map(([kind, , title]) => [kind, [[kind, title]] as Value[]]));
/**
 * Only these two groups have an order of their own. Mailboxes and senders are ordered by their
 * counts.
 */
const FIXED_ORDER: Partial<Record<FacetName, readonly string[]>> = {
  type: KINDS.map(([kind]) => kind),
  date: ['today', 'week', 'month', 'year', 'older'],
};

export type SortKey = 'newest' | 'oldest' | 'name' | 'largest';

/**
 * Numbers inside names count as numbers, so 'scan 2' comes before 'scan 10'.
 */
const byName = new Intl.Collator(undefined, { numeric: true });
const compareTexts = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);

/**
 * Files without a date have an empty `iso` and come last under newest and first under oldest.
 * Sorting is stable, so equal files keep the order in which they were loaded.
 */
export const SORTS: Readonly<Record<SortKey, { label: string; compare(a: AttachmentRow, b: AttachmentRow): number }>> =
  {
    newest: { label: 'Newest first', compare: (a, b) => compareTexts(b.iso, a.iso) },
    oldest: { label: 'Oldest first', compare: (a, b) => compareTexts(a.iso, b.iso) },
    name: { label: 'Name', compare: (a, b) => byName.compare(a.filename, b.filename) },
    largest: { label: 'Largest first', compare: (a, b) => b.sizeBytes - a.sizeBytes },
  };

/** What is shown of the loaded files, and what they can be narrowed to. */
export function arrangeFiles(
  rows: readonly AttachmentRow[],
  choices: FacetChoices,
  sort: SortKey,
  now: number,
): { visible: AttachmentRow[]; groups: FacetGroup[] } {
  // A mailbox is told apart by its id, so two with the same label stay separate. Senders are
  // joined by name regardless of case, under the spelling that was met first.
  const facets: { name: FacetName; title: string; valuesOf(row: AttachmentRow): readonly Value[] }[] = [
    { name: 'type', title: 'Type', valuesOf: ({ typeKind }) => KIND_VALUES.get(typeKind)! },
    { name: 'date', title: 'Date', valuesOf: datesOf(now) },
    { name: 'account', title: 'Mailbox', valuesOf: ({ accountId, accountLabel }) => [[accountId, accountLabel]] },
    { name: 'sender', title: 'From', valuesOf: ({ senderName }) => [[senderName.toLowerCase(), senderName]] },
  ];
  // One map for each facet, at the same position as in `facets`. The position `at` ties the
  // facets, their values, the misses and the counts together below.
  const counted = facets.map(() => new Map<string, FacetOption>());
  const visible: AttachmentRow[] = [];
  for (const row of rows) {
    const values = facets.map(({ valuesOf }) => valuesOf(row));
    // A group without a choice is never missed. Within a group one matching value is enough, so
    // PDFs and Images together show both.
    const isMissed = facets.map(({ name }, at) => {
      const chosen = choices[name];
      return chosen.size > 0 && !values[at]!.some(([value]) => chosen.has(value));
    });
    const missedCount = isMissed.filter(Boolean).length;
    if (missedCount === 0) visible.push(row);
    values.forEach((ofFacet, at) => {
      // Options count as if nothing were chosen in their own group. With PDFs chosen, an image
      // misses only the type: it adds to Images, so people see what choosing that too would bring,
      // but not to any date.
      const isLeft = missedCount === 0 || (missedCount === 1 && isMissed[at]);
      for (const [value, label] of ofFacet) {
        // An option is entered even when its count is 0, so that a chosen value which no longer
        // leaves any file can still be shown.
        const option = counted[at]!.get(value);
        if (option) option.count += isLeft ? 1 : 0;
        else counted[at]!.set(value, { value, label, count: isLeft ? 1 : 0 });
      }
    });
  }
  const groups = facets.map(({ name, title }, at) => ({
    name,
    title,
    options: shownOptions([...counted[at]!.values()], choices[name], FIXED_ORDER[name]),
  }));
  // `visible` was made here, so sorting it in place leaves the caller's rows as they were. Groups
  // without options are left out.
  return { visible: visible.sort(SORTS[sort].compare), groups: groups.filter(({ options }) => options.length > 0) };
}

/** What is chosen stays in sight, or nobody could take it back. */
function shownOptions(options: FacetOption[], chosen: ReadonlySet<string>, order?: readonly string[]): FacetOption[] {
  // Without a fixed order all places are 0, and the count decides, then the name.
  const placeOf = ({ value }: FacetOption) => order?.indexOf(value) ?? 0;
  const sorted = options
    .filter(({ value, count }) => count > 0 || chosen.has(value))
    .sort((a, b) => placeOf(a) - placeOf(b) || b.count - a.count || byName.compare(a.label, b.label));
  // The chosen options go in front, and the set drops their second appearance, so the cut at
  // twelve falls on others first. One chosen at place 15 pushes out the twelfth. The last filter
  // goes back to `sorted`, so the display order does not change.
  const first = [...sorted.filter(({ value }) => chosen.has(value)), ...sorted];
  const shown = new Set([...new Set(first)].slice(0, MOST_OPTIONS));
  return sorted.filter((option) => shown.has(option));
}

export function toggleChoice(choices: FacetChoices, name: FacetName, value: string): FacetChoices {
  const next = new Set(choices[name]);
  // `delete` tells whether the value was there: if it was, it is now gone, otherwise it is added.
  // This happens in a copy, so earlier choices stay as they were, and the other groups keep their
  // sets.
  if (!next.delete(value)) next.add(value);
  return { ...choices, [name]: next };
}
