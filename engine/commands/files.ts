/**
 * Lists the files of all mail. Brings those of a message, and the message as it travelled, from the server or from what was
 * imported.
 */
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import { createHash } from 'node:crypto';
import type { ImapFlow } from 'imapflow';
import type { ExtractedFile, FileAnswer } from '../../src/engine/events.ts';
import { MAX_FILE_BYTES } from '../../src/engine/frames.ts';
import { STILL_ON_ITS_WAY, UNAVAILABLE_FILE } from '../../src/engine/notices.ts';
import { createImportedMail } from '../import/importedMail.ts';
import { readFile } from '../mime/bodyText.ts';
import { detectType } from '../mime/detectedType.ts';
import { splitParts } from '../mime/mimeParts.ts';
import { createHeldDrafts } from '../outbound/heldDrafts.ts';
import { fetchParts, fetchSource } from '../server/wholeMessages.ts';
import { ServerFailure, type CommandFamily, type Engine } from '../types.ts';
import { attachmentPage, listEarlierFiles } from '../store/attachmentIndex.ts';
import { createSql } from '../store/statements.ts';
import { createServerWork } from './serverWork.ts';

/** Every request is answered within 30 seconds. A file that takes longer still comes, for whoever asks again. */
const ANSWER_MS = 20_000;
/**
 * Counted from when a late file has come, not from when it was asked for.
 */
const KEPT_MS = 60_000;
const MOST_LISTED = 200;

/**
 * The text is the bare code, since `answer` sends the message of the failure and not its code.
 */
const notFound = () => new ServerFailure('not_found', 'not_found');
const notExported = () =>
  new ServerFailure('not_found', 'not_found: this file was left out when the message was exported');

/**
 * The three requests for bytes take one path: `answer` limits the wait and shares a fetch that is
 * under way, and `read` decides where the bytes come from. `fileOf` lies between them for a single
 * file.
 */
export function createFilesFamily(engine: Engine): CommandFamily {
  const { store, accounts, database, after } = engine;
  const imported = createImportedMail(engine);
  const heldDraft = createHeldDrafts(engine.queue);
  const onServer = createServerWork(accounts);
  // By the ids that were asked for: three for a file, two for a whole message, so the two kinds
  // cannot be confused.
  const arriving = new Map<string, Promise<Buffer>>();
  const sql = createSql(database);
  let isStopped = false;
  // Begins as soon as the family is created; listing and `stop` both wait for it.
  const allListed = listEarlier();

  // Gives up its turn after each step, so that requests are answered in between, and can end there
  // when stopping.
  async function listEarlier(): Promise<void> {
    for (const _ of listEarlierFiles(database, sql)) {
      await nextTurn();
      if (isStopped) return;
    }
  }

  /** Where the server has it, that copy holds; what was only imported, and a draft that was written here, lies here. */
  async function read(
    accountId: string,
    messageId: string,
    fromServer: (client: ImapFlow, uid: number) => Promise<Buffer>,
    fromSource: (source: Buffer) => Buffer,
  ): Promise<Buffer> {
    // Comes before any lookup, so an id from another account is answered like an unknown one.
    if (store.accountOf(messageId) !== accountId) throw notFound();
    const copies = store.copies(messageId);
    // Neither of these needs a connection. Only without them is a copy on the server looked for.
    const source = imported.source(accountId, messageId) ?? heldDraft(accountId, copies);
    if (source) return fromSource(source);
    // Numbers on an IMAP server begin at 1, so a copy without a positive one cannot be fetched by
    // it.
    const copy = copies.find(({ uid }) => uid > 0);
    if (!copy) throw notFound();
    const work = (client: ImapFlow) => {
      // Its number would name another message.
      if (!client.mailbox || String(client.mailbox.uidValidity) !== copy.uidValidity) throw notFound();
      return fromServer(client, copy.uid);
    };
    return onServer({ accountId, path: copy.path }, work, true);
  }

  // From the server only the part that is needed is fetched, while a source that lies here is
  // split whole. `pick` then treats both alike.
  function fileOf(accountId: string, messageId: string, attachmentId: string): Promise<Buffer> {
    const pick = (root: Parameters<typeof readFile>[0] | undefined) => {
      const bytes = root && readFile(root, attachmentId);
      if (!bytes) throw notFound();
      // The length is checked first, so that a large file is not turned into text just to compare
      // it. The notice must therefore stay under 100 bytes, line ends around it included.
      if (bytes.length < 100 && bytes.toString('latin1').trim() === UNAVAILABLE_FILE) throw notExported();
      return bytes;
    };
    // Only what stands before `~` is fetched, while `readFile` gets the whole id: for "2~1" the
    // part "2" is fetched. An id without `~` is used as it is.
    const [part] = attachmentId.split('~') as [string];
    return read(
      accountId,
      messageId,
      async (client, uid) => pick(await fetchParts(client, uid, part)),
      (source) => pick(splitParts(source).root),
    );
  }

  // Has three outcomes: the bytes, "still on its way" when time is up, or the message of a
  // `ServerFailure`. A fetch that outlasts its answer goes on, and a later request with the same
  // name joins it.
  async function answer(
    name: string,
    fetch: () => Promise<Buffer>,
    describe?: (bytes: Buffer) => ExtractedFile,
  ): Promise<FileAnswer & Partial<ExtractedFile>> {
    const coming = arriving.get(name) ?? fetch();
    arriving.set(name, coming);
    // Removes only its own fetch. Someone may have picked the file up and a new fetch begun under
    // the same name before the timer of the earlier one runs out.
    const forget = () => {
      if (arriving.get(name) === coming) arriving.delete(name);
    };
    try {
      // The timer yields undefined, which tells it from a file: even an empty Buffer is truthy.
      // Without `ref` it does not keep the process alive.
      const bytes = await Promise.race([coming, sleep(ANSWER_MS, undefined, { ref: false })]);
      if (bytes) {
        forget();
        // Thrown inside the `try`, so it ends as an ordinary answer with the error `too_large`.
        if (bytes.length > MAX_FILE_BYTES) throw new ServerFailure('refused', 'too_large');
        return { ok: true, data_base64: bytes.toString('base64'), size_bytes: bytes.length, ...describe?.(bytes) };
      }
      // Nobody may be waiting any more, so a late failure is caught here; otherwise it would be an
      // unhandled rejection. A file that takes 50 seconds can be picked up until about 110 seconds
      // after the start.
      coming.catch(() => {}).finally(() => after(KEPT_MS, forget));
      return { ok: false, data_base64: '', size_bytes: 0, error: STILL_ON_ITS_WAY };
    } catch (error) {
      // A failure is not kept, so the next request tries anew.
      forget();
      if (!(error instanceof ServerFailure)) throw error;
      return { ok: false, data_base64: '', size_bytes: 0, error: error.message };
    }
  }

  return {
    handlers: {
      async list_attachments({ request_id, account_id: accountId = null, folder = null, limit, cursor = null }) {
        const answer = { event: 'attachment_index_page', request_id } as const;
        const refusal = { ...answer, ok: false, items: [], next_cursor: null };
        // An account without a session is still listed if the store holds threads of it.
        if (accountId !== null && !accounts.get(accountId) && !store.threadHeaders(accountId, null, 1, 0).length) {
          return { ...refusal, reason: 'account_not_found' };
        }
        // A page read earlier could lack files of older mail.
        await allListed;
        // 0 becomes 1, 2.9 becomes 2 and 500 becomes 200.
        const count = Math.min(Math.max(Math.trunc(limit), 1), MOST_LISTED);
        const page = attachmentPage(sql, { accountId, folder }, count, cursor);
        if (!page) return { ...refusal, reason: 'bad_cursor' };
        return { ...answer, ok: true, items: page.items, next_cursor: page.nextCursor };
      },

      fetch_attachment: async ({ request_id, account_id, message_id, attachment_id }) => ({
        event: 'attachment_result',
        request_id,
        ...(await answer(JSON.stringify([account_id, message_id, attachment_id]), () =>
          fileOf(account_id, message_id, attachment_id),
        )),
      }),

      async extract_attachment({ request_id, account_id, message_id, part, index }) {
        const reply = { event: 'attachment_result', request_id } as const;
        const refusal = (error: string) => ({ ...reply, ok: false, data_base64: '', size_bytes: 0, error });
        const message = store.message(message_id);
        // Also covers an unknown message, whose account is undefined.
        if (message?.account_id !== account_id) return refusal('not_found: the message is not on this device');
        const file = (part === 'inline' ? message.inline_attachments : message.attachments)[index];
        if (!file) {
          // Without `body_rev` the list may be empty only because the body has not been read, so
          // the answer does not claim that there is no such file.
          const missing = message.body_rev
            ? `it has no ${part} ${index}`
            : 'its files are not known on this device yet';
          return refusal(`not_found: ${missing}`);
        }
        const { attachment_id, filename, mime_type } = file;
        // The name is built as in `fetch_attachment`, so either command can pick up what the other
        // began.
        return {
          ...reply,
          ...(await answer(
            JSON.stringify([account_id, message_id, attachment_id]),
            () => fileOf(account_id, message_id, attachment_id),
            (bytes) => {
              const { detected, isMismatch } = detectType(bytes, mime_type);
              // The digest is that of the decoded file, not of its base64 text.
              return {
                sha256: createHash('sha256').update(bytes).digest('hex'),
                attachment_id,
                filename,
                declared_mime: mime_type,
                detected_mime: detected,
                mime_mismatch: isMismatch,
              };
            },
          )),
        };
      },

      // `fetchSource` is told the limit, while a source that lies here comes whole; `answer`
      // checks the size of both.
      export_raw_message: async ({ request_id, account_id, message_id }) => ({
        event: 'raw_message_result',
        request_id,
        source: 'provider',
        ...(await answer(JSON.stringify([account_id, message_id]), () =>
          read(
            account_id,
            message_id,
            (client, uid) => fetchSource(client, uid, MAX_FILE_BYTES),
            (source) => source,
          ),
        )),
      }),
    },

    async stop() {
      // Must come before the wait, or the listing would run to its end. A failed listing does not
      // keep the engine from stopping.
      isStopped = true;
      await allListed.catch(() => {});
    },
  };
}
