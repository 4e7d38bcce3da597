/** The mail engine on a local server with 20,000 messages, beside the programs that people use for the same work. */
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { AccountConfig } from '../../src/engine/accounts.ts';
import type { EngineEvent } from '../../src/engine/events.ts';
import { buildApplication } from '../build.ts';
import { startCommandRelay } from '../commandRelay.ts';
import { EngineProcess } from '../engineProcess.ts';
import type { MailServer } from '../mailServer.ts';
import { SAMPLE_OWNER } from '../sampleMail.ts';
import { sampleAccount, startSampleMailbox } from '../sampleMailbox.ts';
import { until } from '../until.ts';
import { figure, percentile, timed, type Figure } from './figure.ts';

const MESSAGES = 20_000;
/**
 * Distinct conversations, not messages.
 */
const READABLE_CONVERSATIONS = 200;
const LONGEST_SYNC_MS = 120_000;

export async function benchEngine(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  const [serverFolder, folder] = ['server', 'bench'].map((name) => mkdtempSync(join(tmpdir(), `tavren-mail-${name}-`)));
  const server = await startSampleMailbox(serverFolder!, MESSAGES);
  try {
    // The other programs run to their end before the engine starts, so that they do not compete
    // for the processor. Their time sets the limit for the engine below.
    const others = await timed(() => downloadAndIndex(server, folder!));
    // What they wrote must not keep the disk busy during the engine's turn.
    spawnSync('sync');
    const engine = new EngineProcess(join(folder!, 'store.sqlite'), { isBuilt: true });
    // An id of its own, so that the account can be put under another one later.
    const config = { ...sampleAccount(server), account_id: 'platform:1' };
    let highestBytes = 0;
    // Samples the memory every 50 ms and keeps the maximum; a peak that is shorter than that can
    // slip through.
    const watch = setInterval(() => (highestBytes = Math.max(highestBytes, residentBytes(engine.pid))), 50);
    const seen = new Set<string>();
    const started = performance.now();
    // Both waits are set up before the account is added, since the first events may come at once.
    // A conversation whose messages arrive in several deltas counts once, thanks to the set.
    const readable = engine.until((event) => {
      if (event.event === 'delta') {
        for (const { thread_id, labels } of event.added) if (labels.includes('inbox')) seen.add(thread_id);
      }
      return seen.size >= READABLE_CONVERSATIONS;
    }, LONGEST_SYNC_MS);
    const everything = engine.until(isIdle, LONGEST_SYNC_MS);
    await engine.ask({ command: 'add_account', config });
    await readable;
    const readableMs = performance.now() - started;
    await everything;
    const everythingMs = performance.now() - started;
    // Includes the delivery itself. The wait starts before it, so that a very quick arrival is not
    // missed.
    const arrival = await timed(async () => {
      const arrived = engine.until(
        (event) => event.event === 'delta' && mentions(event, 'Fresh from the quay'),
        10_000,
      );
      await server.deliver(
        SAMPLE_OWNER.email,
        'From: harbour@quay.example\nMessage-ID: <fresh@quay.example>\nSubject: Fresh from the quay\n\nHello\n',
      );
      await arrived;
    });
    // Leaves room for about four more memory samples after the arrival. Sampling then stops, so
    // the account changes below are not part of the highest figure.
    await sleep(200);
    clearInterval(watch);
    const mailbox = join(folder!, 'store.sqlite');
    // Read while all messages are stored, as the measure for the shrinking after the removal.
    const fullBytes = statSync(mailbox).size;
    const from = config.account_id;
    const moved = await accountChange(engine, { command: 'rekey_account', from_account_id: from, to_account_id: 'b' });
    // Has to come between the two changes: the account must already be under its new id and still
    // have its messages.
    const again = await countFetches(server, engine, { ...config, account_id: 'b' });
    const removed = await accountChange(engine, { command: 'remove_account', account_id: 'b' });
    // The answer to the removal does not tell that the file has shrunk, so this polls: a store of
    // 100 MB has to fall below 10 MB within a minute.
    await until('the file is small again', () => statSync(mailbox).size < fullBytes / 10, 60_000);
    await engine.stop();
    // The limit for storing everything is a third of what the other programs took: 30,000 ms there
    // give 30,000 / 3000 = 10 seconds here.
    return [
      figure('first 200 conversations of the inbox readable', readableMs / 1000, 's', 2),
      figure('20,000 messages stored and searchable', everythingMs / 1000, 's', others / 3000),
      figure('a delivered message is in the store', arrival / 1000, 's', 1),
      figure('memory of the engine at its highest', highestBytes / 1e6, 'MB', 300),
      figure('20,000 messages put under another id', moved.seconds, 's', 20),
      figure('fetches of messages when they go on under it', again, 'requests', 0),
      figure('20,000 messages removed', removed.seconds, 's', 20),
      figure('an answer meanwhile (99 of 100)', percentile([...moved.answersMs, ...removed.answersMs], 0.99), 'ms', 50),
    ];
  } finally {
    await server.remove();
    rmSync(folder!, { recursive: true, force: true });
  }
}

/** How often the server is asked for messages, and not only for what has changed, until the account is in step. */
async function countFetches(server: MailServer, engine: EngineProcess, config: AccountConfig): Promise<number> {
  // The relay stands between engine and server for this one synchronisation and sees the commands
  // on their way.
  const relay = await startCommandRelay(server);
  let fetches = 0;
  relay.decide = (command) => {
    // With CHANGEDSINCE the engine asks for what changed after a known state, which is expected
    // here. Any other FETCH means that messages are requested again.
    if (command.includes('FETCH ') && !command.includes('CHANGEDSINCE')) fetches++;
    return undefined;
  };
  const inStep = engine.until(isIdle, LONGEST_SYNC_MS);
  // The same account in all but the port, which leads to the relay.
  await engine.ask({ command: 'add_account', config: { ...config, imap: { ...config.imap, port: relay.port } } });
  await inStep;
  await relay.close();
  return fetches;
}

/** How long it takes, and how long others wait for the engine meanwhile. */
async function accountChange(engine: EngineProcess, command: Parameters<EngineProcess['ask']>[0]) {
  const answersMs: number[] = [];
  const look = () => timed(() => engine.ask({ command: 'list_accounts' }));
  // Asks every 10 ms without waiting for the answer before. While the engine is blocked the
  // questions pile up, so a long block shows in many values and not in one.
  const watch = setInterval(() => void look().then((ms) => answersMs.push(ms)), 10);
  const ms = await timed(() => engine.ask(command));
  // Ends the asking but not the questions under way; their times still go into the same array when
  // the answers come.
  clearInterval(watch);
  return { seconds: ms / 1000, answersMs };
}

const isIdle = (event: EngineEvent) => event.event === 'sync_status' && event.state.state === 'idle';
const mentions = (event: EngineEvent & { event: 'delta' }, subject: string) =>
  [...event.added, ...event.updated].some((thread) => thread.subject === subject);

/**
 * Works on Linux, where the kernel gives this value in units of 1024 bytes: 2048 kB become
 * 2,097,152. Without such a line the result is 0, which leaves the maximum as it is.
 */
export function residentBytes(pid: number): number {
  const [, kilobytes] = /VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8')) ?? [];
  return Number(kilobytes ?? 0) * 1024;
}

/** The same mailbox, fetched by mbsync and indexed by notmuch. */
function downloadAndIndex(server: MailServer, folder: string): void {
  // Everything lies below the given folder, which the caller deletes, and the work blocks until
  // both programs have ended.
  const home = join(folder, 'others');
  const mail = join(home, 'mail');
  mkdirSync(mail, { recursive: true });
  const { imap } = sampleAccount(server);
  writeFileSync(
    join(home, 'mbsyncrc'),
    `IMAPAccount sample
Host localhost
Port ${imap.port}
User ${imap.username}
Pass ${imap.password}
SSLType IMAPS
CertificateFile ${join(server.folder, 'cert.pem')}

IMAPStore server
Account sample

MaildirStore local
Path ${mail}/
Inbox ${mail}/INBOX
SubFolders Verbatim

Channel all
Far :server:
Near :local:
Patterns *
Create Near
SyncState *
`,
  );
  writeFileSync(
    join(home, 'notmuchrc'),
    `[database]\npath=${mail}\n[new]\ntags=new\n[user]\nprimary_email=a@b.example\n`,
  );
  // Another HOME keeps the settings and mail of whoever runs this out of the measurement.
  const env = { ...process.env, HOME: home, NOTMUCH_CONFIG: join(home, 'notmuchrc') };
  // The order counts: notmuch indexes the files that mbsync has just written.
  for (const command of [
    ['mbsync', '-q', '-c', join(home, 'mbsyncrc'), '-a'],
    ['notmuch', 'new', '--quiet'],
  ]) {
    const { status, stderr } = spawnSync(command[0]!, command.slice(1), { env, encoding: 'utf8' });
    // The status is null when a program could not be started, which ends up here as well.
    if (status !== 0) throw new Error(`${command[0]} failed: ${stderr}`);
  }
}
