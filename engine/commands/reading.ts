/** Answers what is asked about stored mail, and fetches the bodies that are still missing. */
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import type { ImapFlow, SearchObject } from 'imapflow';
import type { SearchMeta } from '../../src/engine/events.ts';
import { areGoogleLabels, type MessageModel, type ThreadHeader } from '../../src/engine/mail.ts';
import { SNOOZED_PREFIX } from '../../src/engine/tasks.ts';
import { createLabelCatalogs } from '../providers/labelCatalog.ts';
import { inFetchOrder } from '../server/folders.ts';
import { incomingMessages, type FetchedMessage } from '../server/fetchedMessages.ts';
import { isGoogle } from '../server/imapClient.ts';
import { INBOX } from '../server/mailboxReader.ts';
import { fetchLarge, fetchUsual } from '../server/wholeMessages.ts';
import { findThreads, foldersToAsk, searchLocal, wantedWords } from '../store/search.ts';
import { createSql } from '../store/statements.ts';
import { isKnownAccount } from './evidence.ts';
import { createServerWork } from './serverWork.ts';
import type { MailboxRef } from '../store/types.ts';
import { ServerFailure, type CommandFamily, type Engine } from '../types.ts';

/**
 * In search this caps the local hits, the messages asked of one folder and the headers sent. A
 * folder's hits are added whole, so 150 conversations and 100 new ones make 250 before the last
 * slice sends 200.
 */
const MAX_SERVER_HITS = 200;
/** For messages that hold each of the words. One search takes only one, but for what it excludes. */
const withAll = ([word, ...others]: readonly string[]): SearchObject => ({
  text: word!,
  ...(others.length > 0 && { not: { not: withAll(others) } }),
});

/** Google knows operators, and is asked in its own words. Elsewhere there are only words to look for. */
const askedOf = (client: ImapFlow, query: string): SearchObject =>
  // What stands in quotes there can't hold the end of a line.
  isGoogle(client) ? { gmraw: query.replace(/\s+/g, ' ') } : withAll(wantedWords(query));

/** What makes a search more than words. */
const OPERATOR = /(?:^|[\s(])(?:-\S|OR\s|(?:from|to|cc|subject|in|is|has|after|before):)/;

/** Somebody waits for the answer, and the most important folders come first. */
const MOST_FOLDERS_ASKED = 5;
const DEFAULT_HITS = 50;
const MAX_HITS = 1000;
/** Nobody waits for earlier mail to be found in one more way: most of the time belongs to others. */
const REST_MS = 40;

/** Its text may also be left out for its length. */
const isMissing = ({ body_rev }: MessageModel) => !body_rev;

/**
 * Creating the family starts two passes over earlier mail, first the senders and then the index,
 * while its handlers already answer. A failure of the first is logged and doesn't keep the second
 * from starting.
 */
export function createReadingFamily(engine: Engine): CommandFamily {
  const { store, database, accounts, publish, now, log } = engine;
  const labelCatalogOf = createLabelCatalogs(engine);
  const sql = createSql(database);
  const onServer = createServerWork(accounts);
  /** The conversations whose bodies are being fetched: over a slow line somebody asks again meanwhile. */
  const arriving = new Map<string, Promise<void>>();
  // Both passes look at this after their pauses, so a step that has begun is finished before they
  // end.
  let isStopped = false;
  /** An agent may ask for many at once. Between two of them others get their answers. */
  let lastSearch = Promise.resolve();
  // The next start goes on.
  const broughtUpToDate = correctSenders()
    .catch(() => log('the senders of earlier mail could not be corrected'))
    .then(spellPlainly)
    .catch(() => log('earlier mail could not be indexed anew'));

  async function correctSenders(): Promise<void> {
    // An async function runs at once up to its first await. Without this turn the store would
    // begin its work while the family is still being created.
    await nextTurn();
    for (const deltas of store.correctSenders()) {
      // Readers are told of one batch before the next is worked out, and the turn after it lets
      // waiting commands in.
      deltas.forEach(publish);
      await nextTurn();
      if (isStopped) return;
    }
  }

  async function spellPlainly(): Promise<void> {
    for (const _ of store.spellPlainly()) {
      await sleep(REST_MS);
      if (isStopped) return;
    }
  }

  /** Takes whole messages of one mailbox from the server into the store. */
  async function fetchMessages(mailbox: MailboxRef, uids: number[]): Promise<void> {
    await onServer(mailbox, async (client) => {
      // A uid names a message only as long as the folder keeps its uidValidity. The uids come from
      // the store, so after a renumbering they could fetch other messages under the old names. A
      // folder without stored progress has nothing to compare and goes on.
      const uidValidity = client.mailbox ? String(client.mailbox.uidValidity) : '';
      const known = store.progress(mailbox)?.uidValidity;
      if (known !== undefined && known !== uidValidity) {
        throw new ServerFailure('not_found', 'not_found: the server has renumbered the folder; it is being read again');
      }
      const take = async (rows: FetchedMessage[]) =>
        publish(await store.ingest(mailbox, uidValidity, incomingMessages(rows, 'whole', now())));
      const large: number[] = [];
      // Messages too large for the usual way are just noted here. They follow one by one, once the
      // others are stored and published.
      await fetchUsual(client, uids, { take, onLarge: (uid) => large.push(uid) });
      for (const uid of large) {
        const row = await fetchLarge(client, uid);
        // A large message for which no row comes back is passed over, and the rest still get their
        // turn.
        if (row) await take([row]);
      }
    });
  }

  async function fetchBodies(messages: MessageModel[]): Promise<void> {
    // Grouped by path alone, with the account taken from the first message of the group: whoever
    // calls must pass messages of one account. Two missing bodies in INBOX and one in Archive make
    // two visits to the server, not three.
    const byPath = new Map<string, { mailbox: MailboxRef; uids: number[] }>();
    for (const { message_id, account_id } of messages.filter(isMissing)) {
      // IMAP uids begin at 1, so a copy without a positive one can't be asked for. A message that
      // has no other copy stays without its body.
      const copy = store.copies(message_id).find(({ uid }) => uid > 0);
      if (!copy) continue;
      const entry = byPath.get(copy.path) ?? { mailbox: { accountId: account_id, path: copy.path }, uids: [] };
      entry.uids.push(copy.uid);
      byPath.set(copy.path, entry);
    }
    // Folders are fetched one after the other. If one fails, the error goes to the caller, and
    // what was taken before it stays in the store.
    for (const { mailbox, uids } of byPath.values()) await fetchMessages(mailbox, uids);
  }

  async function searchServer(mailbox: MailboxRef, query: string): Promise<ThreadHeader[]> {
    // This must come before askedOf, because withAll needs a first word. It also spares the server
    // a visit when there is nothing to look for.
    if (wantedWords(query).length === 0) return [];
    const uids = await onServer(mailbox, (client, session) =>
      session.findMessages(client, mailbox.path, askedOf(client, query), MAX_SERVER_HITS),
    );
    return store.threadsOf(mailbox, uids);
  }

  return {
    handlers: {
      async fetch_thread({ request_id, thread_id, account_id }) {
        const stored = store.thread(thread_id);
        // A conversation of another account gets the same answer as an unknown one.
        if (!stored.length || (account_id !== undefined && stored[0]!.account_id !== account_id)) {
          throw new ServerFailure('not_found', 'not_found: the conversation is not on this device');
        }
        // Whoever asks while the bodies are on their way waits for the same promise, and shares
        // its failure too. The entry goes when the work ends either way, so a later request tries
        // again. That removal runs in a later step, after the line below has set the entry.
        const coming = arriving.get(thread_id) ?? fetchBodies(stored).finally(() => arriving.delete(thread_id));
        arriving.set(thread_id, coming);
        await coming;
        // Read anew, since the rows in stored were taken before the bodies came.
        return { event: 'messages', request_id, messages: store.thread(thread_id) };
      },

      async fetch_message({ request_id, message_id }) {
        const stored = store.message(message_id);
        // A message that has its body causes no visit to the server. An unknown id is answered
        // with null, not with an error as in fetch_thread.
        if (stored) await fetchBodies([stored]);
        return { event: 'message_result', request_id, message: store.message(message_id) ?? null };
      },

      list_threads({ request_id, account_id, folder, limit, offset }) {
        // A limit of 0 becomes 1, 2.9 becomes 2 and 5000 becomes 1000. Below, an offset of -3
        // becomes 0.
        const count = Math.min(Math.max(Math.trunc(limit), 1), MAX_HITS);
        const headers = store.threadHeaders(account_id, folder, count, Math.max(Math.trunc(offset), 0));
        return { event: 'thread_headers', request_id, headers };
      },

      /** Asks the server only about folders that are not wholly on this computer. */
      async search({ request_id, account_id, query }) {
        const folders = store.folders(account_id);
        const paths = inFetchOrder(folders).map(({ path }) => path);
        // The paths are put in order before the cut, so the folders left out are the last ones. An
        // account whose folders are not known yet is asked about its inbox.
        const toAsk = paths.length > 0 ? foldersToAsk(sql, account_id, paths).slice(0, MOST_FOLDERS_ASKED) : [INBOX];
        // Here operators would be looked for as words.
        const isForGoogle = areGoogleLabels(folders) && OPERATOR.test(query);
        const local = isForGoogle ? [] : findThreads(sql, query, account_id, MAX_SERVER_HITS);
        const found = local.map((id) => store.threadHeader(id)!);
        const headers = new Map(found.map((header) => [header.thread_id, header]));
        for (const path of toAsk) {
          if (headers.size >= MAX_SERVER_HITS) break;
          for (const header of await searchServer({ accountId: account_id, path }, query)) {
            // Keyed by conversation: one found both here and on the server, or in two folders,
            // counts once, with the header that came last.
            headers.set(header.thread_id, header);
          }
        }
        const source = toAsk.length > 0 ? 'provider' : 'local_fts';
        const meta = { source, query, status: 'ok', hits: headers.size, answered_at_ms: now() };
        return { event: 'search_results', request_id, headers: [...headers.values()].slice(0, MAX_SERVER_HITS), meta };
      },

      async search_local({ request_id, query, account_id, control_query, limit = DEFAULT_HITS }) {
        // Put on the chain before the first await, so searches run in the order in which they
        // came, with a turn of the event loop before each.
        lastSearch = lastSearch.then(() => nextTurn());
        await lastSearch;
        const meta: SearchMeta = { source: 'local_fts', query, status: 'ok', hits: 0, answered_at_ms: now() };
        meta.scope = { account_id: account_id ?? null, folders: 'all' };
        // Whatever fails in here becomes an answer with the status unavailable and no hits, so the
        // caller can tell it from a search that found nothing.
        try {
          if (account_id !== undefined && !isKnownAccount(engine, account_id)) {
            throw new Error('not_found: there is no such account');
          }
          const accountId = account_id ?? null;
          if (control_query !== undefined) {
            // One hit is enough to show that the index answers. If the control term is missing,
            // the real search still runs and its hits are sent along with the warning.
            const found = searchLocal(sql, control_query, accountId, 1).length;
            meta.control = { query: control_query, found: found > 0 };
            if (!found) {
              meta.status = 'control_failed';
              meta.error = 'the control term was not found, so the index may be incomplete';
            }
          }
          const hits = searchLocal(sql, query, accountId, Math.min(Math.max(Math.trunc(limit), 1), MAX_HITS));
          return { event: 'local_search_results', request_id, hits, meta: { ...meta, hits: hits.length } };
        } catch (error) {
          meta.error = error instanceof Error ? error.message : 'the index does not answer';
          return { event: 'local_search_results', request_id, hits: [], meta: { ...meta, status: 'unavailable' } };
        }
      },

      async list_label_catalog({ request_id, account_id }) {
        return { event: 'label_catalog', request_id, catalog: await labelCatalogOf(account_id) };
      },

      // The time to wake is written in the folder's key behind the prefix. A key whose rest is no
      // date gives NaN and is left out.
      list_snoozed: ({ request_id, account_id }) => ({
        event: 'snoozed',
        request_id,
        items: store
          .localFolders(account_id, SNOOZED_PREFIX)
          .map(({ messageId, key }) => ({
            message_id: messageId,
            wake_ms: Date.parse(key.slice(SNOOZED_PREFIX.length)),
          }))
          .filter(({ wake_ms }) => Number.isFinite(wake_ms)),
      }),
    },

    async stop() {
      isStopped = true;
      // The passes still use the store, so whoever closes it must wait for this first. Their
      // failures are caught above, and can't make stopping fail.
      await broughtUpToDate;
    },
  };
}
