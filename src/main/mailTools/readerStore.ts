/**
 * What agents read of the mail on this computer: one account at a time, as text, in portions that a model can take in. All that
 * changes something goes on to the mail engine as it came.
 */
import { isFilledText } from '../../../bridge/values.ts';
import { addresseesOf } from '../../data/correspondents.ts';
import { characterOf } from '../../data/render/htmlToText.ts';
import { textOfMarkup } from '../../data/render/markup.ts';
import { type AccountId, isPlatformShapedAccountId } from '../../engine/accounts.ts';
import {
  type AttachmentRef,
  folderKey,
  GOOGLE_MARKS,
  isWellKnownRole,
  type MessageModel,
  type ThreadHeader,
} from '../../engine/mail.ts';
import { SNOOZED_PREFIX } from '../../engine/tasks.ts';
import { failureText } from '../../shared/failureText.ts';
import type { LiveReaderHost } from '../reader/liveReaderHost.ts';
import type { MailSearchResult } from '../search/mailSearch.ts';
import { resolveScopedAccountId } from './engineStore.ts';
import { fewRecipients, leftOut, whatFits } from './answerLength.ts';
import { folderCalled, noSuchFolder } from './calledFolders.ts';
import type { MailImapStore, ReadFolders } from './mailTool.ts';
import type { Failed } from './toolFailure.ts';
import type { ToolAnswer, ToolArguments } from '../auth/toolRequest.ts';

/**
 * What the store works with. It needs only these few methods of the reader, so anything that has
 * them will do.
 */
export interface ReaderBackedMailStoreDeps {
  reader: Pick<
    LiveReaderHost,
    | 'foldersForAccount'
    | 'getInitialPageForAccount'
    | 'getThreadHeader'
    | 'getThreadMessagesForAccount'
    | 'isLive'
    | 'listThreads'
  >;
  /** Through it goes all that the mail engine has to do. */
  writes: MailImapStore;
  /**
   * The list of accounts is handed over as a function, so that the engine is asked for it only
   * when the search calls for it.
   */
  search(args: ToolArguments, listAccountIds: () => Promise<AccountId[]>): Promise<MailSearchResult>;
  /** Read when a call names no account. */
  defaultAccountId?(): AccountId | undefined;
  /**
   * Optional: without it, files of cloud accounts are asked of `writes` like all others.
   */
  fetchPlatformAttachmentBytes?(file: {
    accountId: AccountId;
    messageId: string;
    attachmentId: string;
    maxBytes?: number;
  }): Promise<{ ok: true; bytes: Uint8Array; size_bytes: number } | { ok: false; error: string }>;
}

/**
 * Counted in characters. Twice this is the longest invitation left whole, and it is also where the
 * shortening of a long conversation starts.
 */
export const AI_BODY_TRUNCATE = 8000;
export const AI_DEFAULT_LIMIT = 25;
const AI_MOST_THREADS = 100;
/**
 * For a message read by itself; in a conversation that has to be shortened the number follows from
 * the length allowed to each letter.
 */
const MOST_RECIPIENTS = 200;
/** Below it, a letter of a long conversation is better read by itself. */
const SHORTEST_BEGINNING = 250;
/** Of longer markup, what a model gets stands in its beginning. */
const MOST_MARKUP_CHARS = 1_000_000;

export const ATTACHMENT_META_PENDING_HINT =
  'This message has attachments whose details are not loaded yet. Read it again in a moment; do not guess their names or ids.';
export const ENUMERATE_ACCOUNTS_ERROR = 'the list of accounts could not be read, so not all mail could be searched';
const NO_SOURCE = 'no live mail source';
const NO_ACCOUNT = 'account_id required';

/**
 * The form in which files and missing abilities are refused. The reading methods answer with
 * `error` alone or beside an empty list.
 */
const refuse = (error: string) => ({ ok: false, error });
/**
 * Anything but a string becomes empty, so a missing, a blank and a wrongly typed argument are all
 * refused in the same way.
 */
const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

/**
 * Reading methods settle the account first, make sure that the reader is live and only then look
 * for mail; a failure becomes an `error` in the answer instead of a rejection. The other methods
 * hand their call to `writes`, apart from cloud files, which have a way of their own.
 */
export class ReaderBackedMailStore implements MailImapStore {
  readonly #deps: ReaderBackedMailStoreDeps;

  constructor(deps: ReaderBackedMailStoreDeps) {
    this.#deps = deps;
  }

  async listThreads(args: ToolArguments): Promise<ToolAnswer> {
    const accountId = this.#accountOf(args);
    if (!accountId) return { threads: [], error: NO_ACCOUNT };
    const { limit, offset } = args;
    const { reader } = this.#deps;
    try {
      if (!(await this.#goLive(accountId))) return { threads: [], error: NO_SOURCE };
      // Before any mail is read, the name becomes a key that the reader knows. An unknown name
      // does not stop the call yet: it is tried as a key, and `missing` is kept for the case that
      // nothing is found.
      const called = await this.#folderCalled(accountId, asFolder(args['folder']));
      if (!called.ok) return { threads: [], error: called.error };
      const { folder } = called;
      // Anything but a finite number starts at the beginning, and so does a negative one; 7.9
      // becomes 7.
      const first = typeof offset === 'number' && Number.isFinite(offset) ? Math.max(0, Math.floor(offset)) : 0;
      // A limit of 500 becomes 100; 0, a string or NaN gives the default of 25.
      const headers = await reader.listThreads({
        accountId,
        folder,
        limit:
          typeof limit === 'number' && limit >= 1 ? Math.min(Math.floor(limit), AI_MOST_THREADS) : AI_DEFAULT_LIMIT,
        offset: first,
      });
      // An empty list may mean three things, and the order matters: an account that was never read
      // comes first, then a folder that does not exist, and only what is left is a folder without
      // mail.
      if (headers.length === 0 && !(await this.#isReadHere(accountId))) return { threads: [], error: NO_SOURCE };
      if (headers.length === 0 && called.missing) return { threads: [], error: called.missing };
      const threads = whatFits(headers.map(headerSummary));
      // Given only where the answer had to be shortened: if 40 of 100 fit from offset 100, the
      // next is 140. If not even the first fits, it is passed over, or the caller would ask for
      // the same place forever.
      return { threads, ...(threads.length < headers.length && { next_offset: first + (threads.length || 1) }) };
    } catch (error) {
      return { threads: [], error: readFailure(error) };
    }
  }

  async getThread(args: ToolArguments): Promise<ToolAnswer> {
    const threadId = trimmed(args['thread_id']);
    if (!threadId) return { messages: [], error: 'thread_id required' };
    const accountId = this.#accountOf(args);
    if (!accountId) return { messages: [], error: NO_ACCOUNT };
    try {
      if (!(await this.#goLive(accountId))) return { messages: [], error: NO_SOURCE };
      const messages = await this.#readThread(accountId, threadId);
      // A conversation of another account ends here as well, since the reader is asked for this
      // account's messages only.
      if (messages.length === 0) return { messages: [], error: 'there is no such conversation in this mailbox' };
      // Asked once for the conversation and applied to each letter, as the header does not tell
      // which of them has the files.
      const mayHaveFiles = await this.#mayHaveFiles(args, accountId, threadId);
      return conversationForAi(messages.map((message) => forAiMessage(message, mayHaveFiles)));
    } catch (error) {
      return { messages: [], error: readFailure(error) };
    }
  }

  /**
   * With a thread, the message is looked for in it, or its last one is taken if no id is given.
   * With only a message id, the engine has to find it.
   */
  async getMessage(args: ToolArguments): Promise<ToolAnswer> {
    const [messageId, threadId] = [trimmed(args['message_id']), trimmed(args['thread_id'])];
    if (!messageId && !threadId) return { error: 'message_id or thread_id required' };
    try {
      // The await is needed: a promise returned without it would reject outside this try, and the
      // caller would get an exception instead of an `error`.
      if (!threadId) return await this.#findMessage(args, messageId);
      const accountId = this.#accountOf(args);
      if (!accountId) return { error: NO_ACCOUNT };
      if (!(await this.#goLive(accountId))) return { error: NO_SOURCE };
      const messages = await this.#readThread(accountId, threadId);
      const message = messageId ? messages.find(({ message_id }) => message_id === messageId) : messages.at(-1);
      if (!message) return { error: messageId ? 'message not found in thread' : 'empty thread' };
      return { message: singleForAi(message, await this.#mayHaveFiles(args, accountId, threadId)) };
    } catch (error) {
      return { error: readFailure(error) };
    }
  }

  /** The engine knows any message by its id alone, also where a call names another account. */
  async #findMessage(args: ToolArguments, messageId: string): Promise<ToolAnswer> {
    // The default account is not used here. Only an account that the call itself names limits
    // which message may be shown.
    const named = resolveScopedAccountId(args);
    const answer = await this.#deps.writes.getMessage({ message_id: messageId });
    if (isFilledText(answer['error'])) return { error: answer['error'] };
    const message = answer['message'] as MessageModel | null | undefined;
    // A message of another account gets the same answer as one that does not exist.
    if (!message || (named && message.account_id !== named)) return { error: 'message not found' };
    // Account and thread are taken from the message that was found, since the call may have named
    // neither.
    return { message: singleForAi(message, await this.#mayHaveFiles(args, message.account_id, message.thread_id)) };
  }

  /**
   * Runs the search and then sorts out what its result means, from the most serious case down: the
   * accounts could not be listed, part of the search failed, nothing was found, or all went well.
   */
  async searchMessages(args: ToolArguments): Promise<ToolAnswer> {
    // Remembers a failed listing whatever the search makes of the thrown error, so that it can be
    // reported below under its own name.
    let isListed = true;
    const listAccountIds = async () => {
      try {
        return await this.#listAccountIds();
      } catch (error) {
        isListed = false;
        throw error;
      }
    };
    try {
      const { error, ...searched } = await this.#deps.search(args, listAccountIds);
      const threads = whatFits(searched.threads);
      // Says how many were dropped to keep the answer short, so that it does not pass for the full
      // result.
      const found = { ...searched, threads, ...leftOut(searched.threads.length - threads.length) };
      const { query, warnings = [] } = found;
      // Comes before the other cases: without the full list of accounts nothing found is shown, as
      // it would look like the result for all of them.
      if (!isListed) return { threads: [], query, error: ENUMERATE_ACCOUNTS_ERROR };
      // What was found in the other accounts stands.
      if (error && threads.length > 0) return { ...found, warnings: [...warnings, error] };
      if (error) return { ...found, error };
      // Empty stands for all accounts, which is also the case when the call names none.
      const named = args['all_accounts'] === true ? '' : trimmed(args['account_id']);
      // Asked only when nothing was found: an account that was never read here must not look like
      // one without a match.
      const isThere = threads.length > 0 || (await this.#isReadHere(named));
      return isThere ? found : { threads, error: NO_SOURCE, query };
    } catch (error) {
      return { threads: [], error: readFailure(error) };
    }
  }

  /**
   * Throws instead of returning a shorter list when the engine reports an error or sends no array.
   * Entries without any id are dropped.
   */
  async #listAccountIds(): Promise<AccountId[]> {
    const { accounts, error } = await this.#deps.writes.listAccounts();
    if (isFilledText(error) || !Array.isArray(accounts)) throw new Error(ENUMERATE_ACCOUNTS_ERROR);
    return (accounts as { account_id?: unknown; id?: unknown }[])
      .map(({ account_id, id }) => trimmed(account_id) || trimmed(id))
      .filter(Boolean);
  }

  async fetchAttachmentBytes(args: ToolArguments): Promise<ToolAnswer> {
    const accountId = this.#accountOf(args);
    if (!accountId) return refuse(NO_ACCOUNT);
    const [messageId, attachmentId] = [trimmed(args['message_id']), trimmed(args['attachment_id'])];
    if (!messageId) return refuse('message_id required');
    if (!attachmentId) return refuse('attachment_id required');
    const { max_bytes } = args;
    // Rounded down, so 9.5 becomes 9. Without a usable number the key is left out of the request
    // altogether.
    const maxBytes = typeof max_bytes === 'number' && Number.isFinite(max_bytes) ? Math.floor(max_bytes) : undefined;
    const { fetchPlatformAttachmentBytes, writes } = this.#deps;
    // Both are needed: an id of the cloud's form and a way to fetch from there.
    if (fetchPlatformAttachmentBytes && isPlatformShapedAccountId(accountId)) {
      const file = { accountId, messageId, attachmentId, ...(maxBytes !== undefined && { maxBytes }) };
      return { ...(await fetchPlatformAttachmentBytes(file)) };
    }
    if (!writes.fetchAttachmentBytes) return refuse('fetch_attachment not available on this store');
    // Built anew from the checked values, so nothing else from the call gets through.
    return writes.fetchAttachmentBytes({
      account_id: accountId,
      message_id: messageId,
      attachment_id: attachmentId,
      ...(maxBytes !== undefined && { max_bytes: maxBytes }),
    });
  }

  async extractAttachment(args: ToolArguments): Promise<ToolAnswer> {
    const accountId = this.#accountOf(args);
    if (!accountId) return refuse(NO_ACCOUNT);
    // Refused before the engine is looked at, whether or not cloud files can be fetched.
    if (isPlatformShapedAccountId(accountId)) {
      return refuse('attachment extraction by index is not available for read-only platform accounts');
    }
    const { writes } = this.#deps;
    if (!writes.extractAttachment) return refuse('extract_attachment not available on this store');
    // The account comes after the spread, so the one settled here replaces what the call said, or
    // fills it in.
    return writes.extractAttachment({ ...args, account_id: accountId });
  }

  /**
   * These fields are set up before the constructor has stored `#deps`. That works because each
   * arrow function reads it only when called, and for the same reason they keep working when
   * passed on without the object.
   */
  listAccounts = () => this.#deps.writes.listAccounts();
  navigate = (args: ToolArguments) => this.#deps.writes.navigate(args);
  getSettings = (args: ToolArguments) => this.#deps.writes.getSettings(args);
  setSettings = (args: ToolArguments) => this.#deps.writes.setSettings(args);
  /**
   * Where the engine's side lacks this method, the optional call gives undefined and the refusal
   * takes its place. The three methods below do the same.
   */
  getReply = async (args: ToolArguments) => this.#deps.writes.getReply?.(args) ?? refuse('not available on this store');
  composeDraft = (args: ToolArguments) => this.#deps.writes.composeDraft(args);
  sendDraft = (args: ToolArguments) => this.#deps.writes.sendDraft(args);
  markRead = (args: ToolArguments) => this.#deps.writes.markRead(args);
  setFlag = (args: ToolArguments) => this.#deps.writes.setFlag(args);
  archive = (args: ToolArguments) => this.#deps.writes.archive(args);
  move = (args: ToolArguments) => this.#deps.writes.move(args);
  setLabel = (args: ToolArguments) => this.#deps.writes.setLabel(args);
  createFolder = (args: ToolArguments) => this.#deps.writes.createFolder(args);
  renameFolder = (args: ToolArguments) => this.#deps.writes.renameFolder(args);
  deleteFolder = (args: ToolArguments) => this.#deps.writes.deleteFolder(args);

  async loadOwnDraft(args: ToolArguments): Promise<ToolAnswer> {
    return this.#deps.writes.loadOwnDraft?.(args) ?? refuse('drafts cannot be read on this store');
  }
  async setFocusedOverride(args: ToolArguments): Promise<ToolAnswer> {
    return this.#deps.writes.setFocusedOverride?.(args) ?? refuse('not available on this store');
  }
  async quarantine(args: ToolArguments, folders: ReadFolders | null, folderName: string): Promise<ToolAnswer> {
    return (
      this.#deps.writes.quarantine?.(args, folders, folderName) ?? refuse('quarantine not available on this store')
    );
  }

  /**
   * The account that the call names, or else the default, which is read anew each time. A blank
   * default counts as none.
   */
  #accountOf(args: ToolArguments): AccountId | undefined {
    return resolveScopedAccountId(args) ?? (this.#deps.defaultAccountId?.()?.trim() || undefined);
  }

  /**
   * Asking for a first page is what gives a reader that is not live the chance to become so. The
   * page itself is not used; what counts is `isLive` afterwards, so it is read again.
   */
  async #goLive(accountId: AccountId): Promise<boolean> {
    const { reader } = this.#deps;
    if (!reader.isLive) await reader.getInitialPageForAccount(accountId);
    return reader.isLive;
  }

  /** An account that the engine has never read has no empty folders: nobody knows its mail. */
  async #isReadHere(accountId: AccountId): Promise<boolean> {
    const { reader } = this.#deps;
    // An empty id stands for all accounts, and then a live reader is enough. For a single account,
    // null in place of a first page means that it was never read.
    return reader.isLive && (accountId === '' || (await reader.getInitialPageForAccount(accountId)) !== null);
  }

  /** By its key, or as its user calls it. As long as nobody has looked for the folders, there may be any. */
  async #folderCalled(
    accountId: AccountId,
    name: string | null,
  ): Promise<{ ok: true; folder: string | null; missing?: string } | Failed> {
    // These names need no look at the account's folders. Null has to be settled here, before the
    // next line calls a string method on the name.
    const isList = name === null || isWellKnownRole(name) || GOOGLE_MARKS.includes(name);
    if (isList || name.startsWith(SNOOZED_PREFIX)) return { ok: true, folder: name };
    const folders = await this.#deps.reader.foldersForAccount(accountId);
    const called = folderCalled(name, folders);
    if (!called.ok) return called;
    const { folder } = called;
    // A folder found by its display name is read under its key: "empty" becomes "Mail/Empty".
    if (folder) return { ok: true, folder: folder.role };
    // The name is still tried as a key. The reason for a failure is added only if some folders are
    // known, since an empty list proves nothing.
    return { ok: true, folder: name, ...(folders.length > 0 && { missing: noSuchFolder(folders) }) };
  }

  /**
   * Reads what is here and turns to the engine only if a letter has no body yet. The engine's
   * answer serves only as a sign of success: the letters are then read again from the reader.
   */
  async #readThread(accountId: AccountId, threadId: string): Promise<MessageModel[]> {
    const { reader, writes } = this.#deps;
    const read = () => reader.getThreadMessagesForAccount(accountId, threadId);
    const messages = await read();
    // Also true of an empty list, so a conversation that is unknown here is not asked of the
    // engine.
    if (messages.every(hasBody)) return messages;
    // Without a connection, the texts that are here have to do.
    const fetched = await writes.getThread({ account_id: accountId, thread_id: threadId }).catch(() => undefined);
    // After a failure the first reading is returned, in which letters without a body are marked as
    // pending later on.
    return fetched && !fetched['error'] ? read() : messages;
  }

  /** A message that has just come may list no files although its conversation has some. */
  async #mayHaveFiles({ has_attachment }: ToolArguments, accountId: AccountId, threadId: string): Promise<boolean> {
    // A caller may pass on what a list has told it, also as a string. This saves the look at the
    // header.
    if (has_attachment === true || has_attachment === 'true') return true;
    // A header that cannot be read must not spoil the reading of the letter, so it counts as
    // having no files.
    const header = await this.#deps.reader.getThreadHeader({ threadId, accountId }).catch(() => null);
    return header?.has_attachment ?? false;
  }
}

const readFailure = (error: unknown) => failureText(error, 'the mail could not be read');

/** Null for every folder. */
function asFolder(value: unknown): string | null {
  // A folder may come as a plain string or as an object with `custom`.
  const custom = (value as { custom?: unknown } | null | undefined)?.custom;
  const key = typeof custom === 'string' ? folderKey({ custom }) : trimmed(value);
  // Only well-known roles are put in lower case: "INBOX" becomes "inbox", while "Mail/Empty" keeps
  // its capitals. An empty name becomes null.
  return isWellKnownRole(key.toLowerCase()) ? key.toLowerCase() : key || null;
}

/**
 * Picked field by field, so a field added to the header does not reach the agents by itself.
 */
const headerSummary = (header: ThreadHeader) => ({
  thread_id: header.thread_id,
  account_id: header.account_id,
  subject: header.subject,
  snippet: header.snippet,
  participants: addresseesOf(header),
  message_count: header.message_count,
  unread_count: header.unread_count,
  has_attachment: header.has_attachment,
  last_message_at: header.last_message_at,
  labels: header.labels,
});

/**
 * Null means not fetched yet. An empty string is a body that is known to be empty, and it must not
 * send anyone to the engine again.
 */
const hasBody = ({ body_text, body_html }: MessageModel) => body_text !== null || body_html !== null;

const fileSummary = ({ attachment_id, filename, mime_type, size_bytes }: AttachmentRef) => ({
  attachment_id,
  filename,
  mime_type,
  size_bytes,
});

/**
 * One letter as a model gets it. Files are either listed, announced as pending or not mentioned at
 * all; details are never given for a file that is not in the letter.
 */
function forAiMessage(message: MessageModel, mayHaveFiles: boolean) {
  // Files shown within the letter come last and are marked, with the id by which the markup refers
  // to them.
  const files = [
    ...message.attachments.map(fileSummary),
    ...message.inline_attachments.map((file) => ({
      ...fileSummary(file),
      content_id: file.content_id,
      inline: true,
    })),
  ];
  return {
    message_id: message.message_id,
    thread_id: message.thread_id,
    account_id: message.account_id,
    subject: message.subject,
    from: message.from,
    to: message.to,
    cc: message.cc,
    date: message.date,
    labels: message.labels,
    in_reply_to: message.in_reply_to,
    message_id_header: message.message_id_header,
    body_text: bodyForAi(message),
    has_html: message.body_html !== null,
    // Nobody must take it for an empty letter.
    ...(!hasBody(message) && { body_pending: true }),
    ...(files.length > 0 && { attachments: files, has_attachment: true }),
    ...(files.length === 0 &&
      mayHaveFiles && {
        has_attachment: true,
        attachment_meta_pending: true,
        attachment_hint: ATTACHMENT_META_PENDING_HINT,
      }),
  };
}

function singleForAi(message: MessageModel, mayHaveFiles: boolean) {
  // The shortened recipients have to come second in order to replace the full ones.
  return { ...forAiMessage(message, mayHaveFiles), ...fewRecipients(message, MOST_RECIPIENTS) };
}

function bodyForAi({ body_text, body_html }: MessageModel): string | null {
  // The plain text wins even when it is empty; markup is turned into text only where there is
  // none. The cut before that bounds the work on huge letters.
  const text = body_text ?? (body_html && textOfMarkup(body_html.slice(0, MOST_MARKUP_CHARS), characterOf).trim());
  // Keeps the difference between null, not fetched yet, and an empty letter.
  if (!text) return text;
  // Cut, an invitation could not be answered.
  const isInvitation = text.length <= 2 * AI_BODY_TRUNCATE && /BEGIN:VCALENDAR/i.test(text);
  return isInvitation ? text : truncateBody(text);
}

/**
 * A text of exactly the length allowed stays as it is. The notice comes on top, so the result may
 * be slightly longer than `mostChars`.
 */
const truncateBody = (text: string, mostChars = AI_BODY_TRUNCATE): string =>
  text.length > mostChars ? `${text.slice(0, mostChars)}\n[truncated; the message goes on]` : text;

/** The longer a conversation, the less of each letter. Of one that is still too long, the earlier letters are only named. */
function conversationForAi(messages: ReturnType<typeof forAiMessage>[]): ToolAnswer {
  // The first look is at the letters as they are, so a conversation that fits is not shortened any
  // further.
  let beginnings = messages;
  // Halves the length until all letters fit: 8000, 4000, 2000 and so on down to 250. Each round is
  // measured by the condition before the next one starts.
  for (let mostChars = AI_BODY_TRUNCATE; whatFits(beginnings).length < messages.length; mostChars /= 2) {
    if (mostChars < SHORTEST_BEGINNING) {
      // The list is turned round because what fits is taken from its front, and the latest letters
      // matter most; turning it back restores the order. One half of the room goes to these
      // letters, the other to the ids below.
      const latest = whatFits(beginnings.toReversed(), 0.5).toReversed();
      const earlier = messages.slice(0, messages.length - latest.length).map(({ message_id }) => message_id);
      // The count covers all the earlier letters, even if their ids do not all fit. The ids start
      // with the latest, next to the letters that are shown.
      return { messages: latest, earlier: { count: earlier.length, message_id: whatFits(earlier.toReversed(), 0.5) } };
    }
    // Starts from the full letters each time, not from the last round, so a text carries the
    // notice once. Recipients shrink along with it: 160 at 8000 characters, 20 at 1000, 5 at 250.
    beginnings = messages.map((message) => ({
      ...message,
      ...fewRecipients(message, mostChars / 50),
      body_text: message.body_text && truncateBody(message.body_text, mostChars),
    }));
  }
  return { messages: beginnings };
}
