/** Brings a whole account into the store, folder after folder, and says how far it is. */
import type { ImapFlow } from 'imapflow';
import type { AccountConfig } from '../../src/engine/accounts.ts';
import type { MailboxQuota, SyncState } from '../../src/engine/events.ts';
import { areGoogleLabels } from '../../src/engine/mail.ts';
import { standaloneOf } from '../oauth/providers.ts';
import { keptSettings } from '../store/accountSettings.ts';
import type { DiscoveredFolder } from '../store/types.ts';
import { NEW_MAILBOXES } from '../store/wishes.ts';
import { ServerFailure, type Engine, type MailboxRole } from '../types.ts';
import { isServerError, probeKind, toServerFailure } from './failures.ts';
import { describeFolders, inFetchOrder } from './folders.ts';
import { inMailbox, isAlive } from './imapClient.ts';
import type { Line } from './line.ts';
import { leaveMailbox } from './mailboxCommands.ts';
import { ARCHIVED_ONLY, type Connected, createMailboxReader, INBOX } from './mailboxReader.ts';

/** How many messages in one look may each cost a connection. */
const MOST_STUMBLES = 20;

/** Between two searches for wrong marks in a folder. */
const MEND_MS = 24 * 60 * 60_000;

export interface AccountReaderPorts {
  /** The connection for long fetches, apart from the one that watches the Inbox. */
  bulk: Line;
  report(state: SyncState): void;
  /** A mailbox may have changed that nobody watches. */
  lookSoon(path: string): void;
  /** The server was brought back from a copy. */
  onWentBack(): void;
}

export function createAccountReader(
  engine: Engine,
  config: AccountConfig,
  { bulk, report, lookSoon, onWentBack }: AccountReaderPorts,
) {
  const { store, emit, publish, now, steadyNow } = engine;
  const accountId = config.account_id;
  const { host } = config.imap;
  const settings = keptSettings(engine.database);
  let folders: DiscoveredFolder[] = [];
  /** Of an account at Google. Until its server has been asked, it lies where it last did. */
  let allMailPath = (): string | undefined => {
    const before = store.folders(accountId);
    return areGoogleLabels(before) ? before.find(({ key }) => key === 'archive')?.path : undefined;
  };
  let toldQuota = '';
  /** When the marks in each folder were last mended. */
  const mendedAtMs = new Map<string, number>();
  const mailboxes = createMailboxReader(
    engine,
    accountId,
    (path) => (path === allMailPath() ? ARCHIVED_ONLY : undefined),
    (path) => {
      if (store.progress({ accountId, path })?.isComplete) lookSoon(path);
    },
    onWentBack,
  );

  async function lookAtInbox(client: ImapFlow): Promise<void> {
    await inMailbox(client, INBOX, async () => {
      if (!store.progress({ accountId, path: INBOX })) await mailboxes.fetchNewestHeaders(client, INBOX);
      await mailboxes.look(client, INBOX);
    });
  }

  const isUnfinished = ({ path }: DiscoveredFolder) => !store.progress({ accountId, path })?.isComplete;

  /** Answers whether every folder could be read, and what it took to bring those here that had never been here whole. */
  async function lookAtAll(watcher: () => ImapFlow): Promise<{ isWhole: boolean; firstFetchMs: number }> {
    await lookAtInbox(watcher());
    const listedMs = now();
    const listed = await discoverFolders(watcher());
    const changed = inFetchOrder(folders).filter((folder) => {
      const status = listed.get(folder.path);
      return isUnfinished(folder) || (folder.path !== INBOX && (!status || mailboxes.hasChanged(folder.path, status)));
    });
    // What was never sent is proven by it.
    const sentPath = pathOf('sent');
    if (sentPath !== undefined && !changed.some(({ path }) => path === sentPath)) {
      mailboxes.noteUnchanged(sentPath, listedMs);
    }
    const unfinished = changed.filter(isUnfinished);
    const count = unfinished.reduce((sum, { path }) => sum + (listed.get(path)?.messages ?? 0), 0);
    const onStored = createProgress(count, (progress) => report({ state: 'syncing', progress }));

    let firstFetchMs = 0;
    const skipped: string[] = [];
    let stumbles = 0;
    for (let folder = changed.shift(); folder; folder = changed.shift()) {
      try {
        firstFetchMs += await bringUpToDate(watcher, folder, onStored);
      } catch (error) {
        if (!isServerError(error)) throw error;
        const { kind } = toServerFailure(error, host);
        if (
          kind === 'offline' &&
          stumbles < MOST_STUMBLES &&
          (await isAlive(watcher(), host)) &&
          mailboxes.blameMessage()
        ) {
          // It hung up on this line alone. The message at which it did so waits until the others are here.
          stumbles++;
          changed.unshift(folder);
        } else if (watcher().usable && ['refused', 'not_found', 'busy', 'full'].includes(kind)) {
          // One folder that the server does not open says nothing about the others.
          skipped.push(folder.path);
        } else {
          throw error;
        }
      }
    }
    await readQuota(watcher());
    // One that was deleted or renamed meanwhile lacks nothing.
    const present = skipped.length > 0 ? await discoverFolders(watcher()) : undefined;
    const unread = skipped.filter((path) => present?.has(path)).length;
    report(unread === 0 ? { state: 'idle' } : { state: 'idle', message: `${unread} folders could not be read` });
    return { isWhole: unread === 0, firstFetchMs };
  }

  /** Answers how long the mail of a folder took that was here for the first time. */
  async function bringUpToDate(
    watcher: () => ImapFlow,
    folder: DiscoveredFolder,
    onStored: (count: number) => void,
  ): Promise<number> {
    const { path } = folder;
    const connected: Connected = (work) => bulk.use(work, watcher());
    if (path !== INBOX) await connected((line) => inMailbox(line, path, () => mailboxes.look(line, path)));
    const startedAt = now();
    if (isUnfinished(folder)) await mailboxes.fillBacklog(connected, path, onStored);
    const firstFetchMs = now() - startedAt;
    // Opened anew, the folder tells the next look its latest state.
    await connected(async (line) => {
      if (line !== watcher()) await leaveMailbox(line);
    });
    return firstFetchMs;
  }

  /** Mends the marks in one folder whose turn it is. Answers whether another may follow now. */
  async function mendNext(watcher: () => ImapFlow): Promise<boolean> {
    const isDue = ({ path }: DiscoveredFolder) => steadyNow() - (mendedAtMs.get(path) ?? -Infinity) >= MEND_MS;
    const next = inFetchOrder(folders).find((folder) => isDue(folder) && !isUnfinished(folder));
    if (!next) return false;
    const { path } = next;
    const mend = async (line: ImapFlow) => {
      const isDone = await inMailbox(line, path, () => mailboxes.mendMarks(line, path));
      if (line !== watcher()) await leaveMailbox(line);
      return isDone;
    };
    try {
      if (!(await bulk.use(mend, watcher()))) return false;
    } catch (error) {
      // What the server refuses today is no failure of the account.
      if (!isServerError(error)) throw error;
      if (!watcher().usable) return false;
    }
    mendedAtMs.set(path, steadyNow());
    return true;
  }

  async function discoverFolders(client: ImapFlow) {
    // A change may have noted a message in a folder that was renamed or deleted before its answer came.
    const before = [...store.folders(accountId).map(({ path }) => path), ...store.filledMailboxes(accountId)];
    const listed = await client.list({
      statusQuery: { messages: true, uidNext: true, uidValidity: true, highestModseq: true },
    });
    const found = describeFolders(listed, standaloneOf(config) && settings.read(accountId).hidden_labels);
    const path = client.capabilities.has('X-GM-EXT-1') ? found.find(({ key }) => key === 'archive')?.path : undefined;
    allMailPath = () => path;
    if (!found.some(({ key }) => key === 'inbox')) {
      throw new ServerFailure('refused', 'provider rejected the request: it lists no Inbox');
    }
    const paths = new Set(found.map(({ path }) => path));
    for (const path of new Set(before)) if (!paths.has(path)) publish(store.forgetMailbox({ accountId, path }));
    if (JSON.stringify(found) !== JSON.stringify(folders)) publish(store.saveFolders(accountId, found));
    folders = found;
    return new Map(listed.map(({ path, status }) => [path, status]));
  }

  async function readQuota(client: ImapFlow): Promise<void> {
    const answer = await client.getQuota(INBOX);
    const usage = answer ? answer.storage?.usage : undefined;
    const limit = answer ? answer.storage?.limit : undefined;
    const quota: MailboxQuota =
      usage === undefined
        ? { status: 'unavailable', reason: answer ? 'no STORAGE resource' : 'the server has no quotas' }
        : { status: 'reported', used_bytes: usage, ...(limit ? { limit_bytes: limit } : {}), resource: 'STORAGE' };
    if (JSON.stringify(quota) === toldQuota) return;
    toldQuota = JSON.stringify(quota);
    emit({ event: 'mailbox_quota', account_id: accountId, quota });
  }

  const pathOf = (role: MailboxRole) => folders.find(({ key, selectable }) => key === role && selectable)?.path;

  return {
    lookAtInbox,
    lookAtAll,
    mendNext,
    look: mailboxes.look,
    takeFlags: mailboxes.takeFlags,
    findMessages: mailboxes.findMessages,
    /** Tells readers of the store why there are no folders yet. */
    noteFailure(failure: ServerFailure) {
      try {
        if (folders.length === 0) publish(store.saveFolders(accountId, [], probeKind(failure)));
      } catch {
        // The next try to connect matters more than a note on this one.
        engine.log('the reason for missing folders could not be stored');
      }
    },
    pathOf,
    async findOrMake(client: ImapFlow, role: MailboxRole): Promise<string> {
      await discoverFolders(client);
      const found = pathOf(role);
      if (found !== undefined) return found;
      const made = await client.mailboxCreate([NEW_MAILBOXES[role]]);
      await discoverFolders(client);
      return pathOf(role) ?? made.path;
    },
  };
}

/** Counts messages and tells each new hundredth part. */
function createProgress(total: number, tell: (progress: number) => void) {
  let stored = 0;
  let told = 0;
  return (count: number) => {
    stored += count;
    const progress = Math.floor(Math.min(1, stored / Math.max(1, total)) * 100) / 100;
    if (progress <= told) return;
    told = progress;
    tell(progress);
  };
}
