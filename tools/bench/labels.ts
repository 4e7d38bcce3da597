/** A Google mailbox with 20,000 messages, half of them under two labels, beside the same mail without labels. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { accountIdForEmail } from '../../src/engine/accounts.ts';
import { addLabel } from '../../src/engine/tasks.ts';
import { buildApplication } from '../build.ts';
import { EngineProcess } from '../engineProcess.ts';
import { startGmailServer, type GmailServer } from '../gmail/gmailServer.ts';
import { generateMessages, SAMPLE_OWNER } from '../sampleMail.ts';
import { accountOn } from '../sampleMailbox.ts';
import { until } from '../until.ts';
import { figure, timed, type Figure } from './figure.ts';

const MESSAGES = 20_000;
const LABELLED = 500;
const LONGEST_SYNC_MS = 300_000;
const OWNER = { email: 'alice@gmail.com', name: SAMPLE_OWNER.name, password: 'lantern-2207' };
/**
 * The engine's own rule for ids, so that the commands below name the account that add_account
 * creates.
 */
const account_id = accountIdForEmail(OWNER.email);

export async function benchLabels(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  // One after the other, each with a new server and an empty store, so that neither run slows or
  // helps the other.
  const plain = await synchronise(false);
  const labelled = await synchronise(true);
  return [
    figure('Google labels: what is fetched, times the same mail without', labelled.bytes / plain.bytes, 'x', 1.1),
    figure('Google labels: until all is searchable, times without', labelled.ms / plain.ms, 'x', 1.5),
    figure('a label given to 500 conversations', labelled.labelCommands, 'requests', 50),
    figure('a synchronisation of a Google mailbox without changes', labelled.idleCommands, 'requests', 12),
  ];
}

async function synchronise(hasLabels: boolean) {
  const folder = mkdtempSync(join(tmpdir(), 'tavren-labels-'));
  const server = await startGmailServer({ folder: join(folder, 'server'), users: { [OWNER.email]: OWNER.password } });
  const engine = new EngineProcess(join(folder, 'store.sqlite'), { isBuilt: true });
  try {
    fill(server, hasLabels);
    // Listens before the account is added, or an early idle status could be missed.
    const idle = engine.until(
      (event) => event.event === 'sync_status' && event.state.state === 'idle',
      LONGEST_SYNC_MS,
    );
    const ms = await timed(async () => {
      await engine.ask({ command: 'add_account', config: accountOn(server, OWNER) });
      await idle;
    });
    // Read right after the first synchronisation, so that the two steps below add nothing to it.
    const { bytes } = server.counts;
    const idleCommands = await countCommands(server, () => engine.ask({ command: 'wake_account', account_id }));
    // Comes last because it changes the mailbox, while the count before it is for one without
    // changes.
    const labelCommands = await countCommands(server, () => labelMany(server, engine));
    return { ms, bytes, idleCommands, labelCommands };
  } finally {
    // The engine must have ended before the server and the folder with its store disappear.
    engine.kill();
    await engine.ended;
    await server.remove();
    rmSync(folder, { recursive: true, force: true });
  }
}

function fill(server: GmailServer, hasLabels: boolean): void {
  const mailbox = server.mailbox(OWNER.email);
  // Created in both runs, so that they differ in the labels of messages and not in the number of
  // folders. Labelling needs Given to exist.
  for (const path of ['Given', 'Clients', 'Harbour']) mailbox.createFolder(path);
  let number = 0;
  for (const { folder, source, receivedMs, isRead } of generateMessages(MESSAGES)) {
    const labels = folder === 'INBOX' ? ['\\Inbox'] : [];
    // Messages 0, 2, 4 and so on get both labels, 10,000 of 20,000. Without labels the counter
    // never moves.
    const own = hasLabels && number++ % 2 === 0 ? ['Clients', 'Harbour'] : [];
    mailbox.add(Buffer.from(source), { labels: [...labels, ...own], receivedMs, flags: isRead ? ['\\Seen'] : [] });
  }
}

/**
 * Reads the counts anew after the work, so the work may reset them itself to leave out its own
 * preparation.
 */
async function countCommands({ counts }: GmailServer, work: () => Promise<unknown>): Promise<number> {
  counts.commands = {};
  await work();
  return Object.values(counts.commands).reduce((sum, count) => sum + count, 0);
}

async function labelMany(server: GmailServer, engine: EngineProcess): Promise<void> {
  const answer = await engine.ask({ command: 'list_threads', account_id, folder: 'inbox', limit: LABELLED, offset: 0 });
  if (answer.event !== 'thread_headers') throw new Error(answer.event);
  const ids: string[] = [];
  for (const { thread_id } of answer.headers) {
    const thread = await engine.ask({ command: 'fetch_thread', account_id, thread_id });
    // One message stands for its conversation. Other answers are skipped, so there can be fewer
    // ids than were asked for, and the wait below goes by their number.
    if (thread.event === 'messages') ids.push(thread.messages[0]!.message_id);
  }
  // Listing and fetching were preparation; from here on the commands count.
  server.counts.commands = {};
  // All tasks are handed over together, which gives the engine the chance to combine them: 500
  // changes have to fit into 50 requests.
  await Promise.all(
    ids.map((id) => engine.ask({ command: 'execute_task', account_id, task: addLabel(id, { custom: 'Given' }) })),
  );
  const given = server.mailbox(OWNER.email).folders.get('Given')!;
  // Looks at the server itself, so the count is not closed before the labels have arrived there.
  await until('all have their label', () => given.copies.size === ids.length);
}
