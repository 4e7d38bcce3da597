/**
 * Where the files of the mailboxes are read from: the engine's index of them, or else conversation by conversation. One
 * mailbox that cannot be read takes nothing from the others; only when none could be is that the answer.
 */
import type { ListAttachmentsRequest } from '../../../bridge/export.ts';
import type { RealDataSource } from '../../data/live/dataSource.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { MessageModel, ThreadHeader } from '../../engine/mail.ts';
import { failureText } from '../../shared/failureText.ts';
import { getBridge, getRealBridge, type TavrenBridge } from '../bridge/bridge.ts';
import { rowOfFile, type AttachmentRow } from './attachmentsModel.ts';

export type Coverage = 'provided' | 'index' | 'harvest';

/**
 * Failures are returned as values, so callers check `ok` instead of catching. A string in
 * `nextCursor` leads to older files and null ends them; the harvests leave it out because they
 * read one batch.
 */
export type AttachmentsLoadResult =
  | { ok: true; items: AttachmentRow[]; nextCursor?: string | null; coverage?: Coverage }
  | { ok: false; reason: string };

export type AccountLabels = Readonly<Record<AccountId, string>>;
export type AttachmentsIndexBridge = Pick<TavrenBridge['live'], 'listAttachments'>;

/** The most conversations of a mailbox that are looked through without an index. */
export const DEFAULT_THREAD_HARVEST_CAP = 200;
export const ATTACHMENT_INDEX_PAGE_SIZE = 200;

/**
 * The function is tested for, not just the bridge, since a bridge can be there without an index.
 * Undefined tells the caller to take another way.
 */
export function getAttachmentsIndexBridge(): AttachmentsIndexBridge | undefined {
  const live = getRealBridge()?.live;
  return typeof live?.listAttachments === 'function' ? live : undefined;
}

export async function loadIndexPage(
  { listAttachments }: AttachmentsIndexBridge,
  request: ListAttachmentsRequest,
  labels: AccountLabels,
): Promise<AttachmentsLoadResult> {
  // The mapping is inside the `try` too, so an item that cannot be turned into a row ends as a
  // failed answer, not as an exception.
  try {
    const page = await listAttachments(request);
    if (!page.ok) return { ok: false, reason: page.reason };
    // The index and the messages name their fields differently, so both are brought to the shape
    // `rowOfFile` takes. An account without a label is shown by its id.
    const items = page.items.map(({ mimeType, dateMs, ...item }) =>
      rowOfFile({ ...item, mime: mimeType, date: dateMs, accountLabel: labels[item.accountId] ?? item.accountId }),
    );
    return { ok: true, items, nextCursor: page.nextCursor, coverage: 'index' };
  } catch (error) {
    return { ok: false, reason: failureText(error, 'bad_response') };
  }
}

const BAD_RESPONSE = { ok: false, reason: 'bad_response' } as const;
const NO_SOURCE = { ok: false, reason: 'no_source' } as const;

/**
 * The two reads that harvesting needs, so the same loop serves the bridge and a page's own source.
 * Messages may come at once or as a promise; `await` accepts both.
 */
interface MailboxReads {
  listThreads(): Promise<readonly ThreadHeader[]>;
  getThreadMessages(threadId: string): MessageModel[] | Promise<MessageModel[]>;
}

/** Null when none of the conversations with files could be read. */
async function harvest(reads: MailboxReads, accountLabel: string): Promise<AttachmentRow[] | null> {
  // A list that cannot be read is not caught here. It rejects, and each caller decides what that
  // means for its answer.
  const threads = (await reads.listThreads()).filter(({ has_attachment }) => has_attachment);
  const rows: AttachmentRow[] = [];
  let failures = 0;
  for (const { thread_id } of threads) {
    try {
      // Rows are added only after the whole conversation was read and mapped, so one that fails
      // leaves no half of its files behind.
      rows.push(...(await reads.getThreadMessages(thread_id)).flatMap((message) => filesOf(message, accountLabel)));
    } catch {
      failures += 1;
    }
  }
  // One failure in two conversations still gives the rows of the other; one in one gives null. The
  // check for more than 0 is for a mailbox without files, where 0 of 0 would otherwise count as a
  // total failure and not as an empty list.
  return failures > 0 && failures === threads.length ? null : rows;
}

const filesOf = (message: MessageModel, accountLabel: string): AttachmentRow[] =>
  message.attachments.map((file) =>
    rowOfFile({
      accountId: message.account_id,
      accountLabel,
      threadId: message.thread_id,
      messageId: message.message_id,
      attachmentId: file.attachment_id,
      filename: file.filename,
      mime: file.mime_type,
      sizeBytes: file.size_bytes,
      subject: message.subject,
      fromName: message.from.display_name,
      fromEmail: message.from.email,
      date: message.date,
    }),
  );

export async function harvestAttachmentsForAccounts({
  accountIds,
  accountLabels = {},
  threadCap = DEFAULT_THREAD_HARVEST_CAP,
}: {
  accountIds: readonly AccountId[];
  accountLabels?: AccountLabels;
  threadCap?: number;
}): Promise<AttachmentsLoadResult> {
  // Blank ids are dropped first, because the number of failures is compared with the number of
  // accounts that were really tried.
  const wanted = accountIds.filter((accountId) => accountId.trim() !== '');
  if (wanted.length === 0) return NO_SOURCE;
  const { listThreads, getThreadMessages } = getBridge().live;
  const items: AttachmentRow[] = [];
  let failures = 0;
  for (const accountId of wanted) {
    const reads = {
      // Only one batch is asked for, so conversations beyond `threadCap` are not looked at.
      listThreads: () => listThreads({ accountId, folder: null, limit: threadCap, offset: 0 }),
      getThreadMessages,
    };
    // A mailbox whose list fails becomes null, just like one in which no conversation could be
    // read, so both count as one failure and the loop goes on.
    const rows = await harvest(reads, accountLabels[accountId] ?? accountId).catch(() => null);
    if (rows) items.push(...rows);
    else failures += 1;
  }
  return failures === wanted.length ? BAD_RESPONSE : { ok: true, items, coverage: 'harvest' };
}

export interface HarvestOptions {
  accountLabel?: string | undefined;
  threadCap?: number | undefined;
}

export async function harvestAttachmentsFromSource(
  source: RealDataSource,
  { accountLabel = source.accountId, threadCap = DEFAULT_THREAD_HARVEST_CAP }: HarvestOptions = {},
): Promise<AttachmentsLoadResult> {
  const reads = {
    // The loaded collection is used when the source has no `fetchPage` or it returns null or
    // undefined itself. Being async, the function also turns a thrown error into a rejection,
    // which the `catch` below answers.
    listThreads: async () => source.fetchPage?.(0, threadCap) ?? source.collection.list().slice(0, threadCap),
    getThreadMessages: (threadId: string) => source.reader.getThreadMessages(threadId),
  };
  try {
    const items = await harvest(reads, accountLabel);
    // An empty list is truthy and therefore a success; only null, when all reads failed, is a bad
    // response.
    return items ? { ok: true, items, coverage: 'harvest' } : BAD_RESPONSE;
  } catch (error) {
    return { ok: false, reason: failureText(error, 'bad_response') };
  }
}

export async function resolveAttachmentsIndex({
  loadItems,
  source,
  ...options
}: HarvestOptions & {
  /** For a host with files of its own. */
  loadItems?: () => Promise<AttachmentsLoadResult>;
  source?: RealDataSource | null;
}): Promise<AttachmentsLoadResult> {
  // A loader given by the host is final: neither the index nor the source is tried after it fails.
  // `Promise.try` also catches a loader that throws before it returns a promise.
  if (loadItems) {
    return Promise.try(loadItems).catch((error) => ({ ok: false, reason: failureText(error, 'bad_response') }));
  }
  const index = getAttachmentsIndexBridge();
  if (index) {
    const { threadCap = ATTACHMENT_INDEX_PAGE_SIZE, accountLabel } = options;
    // The cap can only make the page smaller: 50 asks for 50 files, while 1,000 still asks for
    // 200.
    const request = { limit: Math.min(threadCap, ATTACHMENT_INDEX_PAGE_SIZE) };
    // Without a source the request names no account, and with no labels known each file shows the
    // id of its account.
    if (!source) return loadIndexPage(index, request, {});
    const { accountId } = source;
    return loadIndexPage(index, { ...request, accountId }, { [accountId]: accountLabel ?? accountId });
  }
  return source ? harvestAttachmentsFromSource(source, options) : NO_SOURCE;
}
