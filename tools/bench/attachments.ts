/** What the engine does for files and for mail that leaves the program: the list of all files, and a mailbox in one file. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { EventOf } from '../../src/engine/events.ts';
import { buildApplication } from '../build.ts';
import { EngineProcess } from '../engineProcess.ts';
import { createRandom } from '../random.ts';
import { createEncryptedStoreWriter } from '../storeWriter.ts';
import { benchStore } from './benchStore.ts';
import { residentBytes } from './engine.ts';
import { figure, percentile, timed, type Figure } from './figure.ts';

/**
 * Takes two measurements one after the other, each with an engine process of its own. The first
 * asks for pages of attachments in the shared generated store, under three filters. The second
 * fills a store with 20,000 messages and exports them to one file, while two timers watch the
 * engine's memory and how long it takes to answer something else.
 */
const KEY_HEX = 'ab'.repeat(32);
const MESSAGES = 20_000;
const ACCOUNT = 'acc:ada@mail.example';
const LOOKS = 100;

export async function benchAttachments(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  return [...(await benchPages()), ...(await benchMailboxFile())];
}

async function benchPages(): Promise<Figure[]> {
  const { path, accountId, otherAccountId } = benchStore();
  const engine = new EngineProcess(path, { isBuilt: true });
  const filters = {
    'all mailboxes': {},
    'one mailbox': { account_id: otherAccountId },
    'one folder': { account_id: accountId, folder: 'trash' },
  };
  const figures: Figure[] = [];
  for (const [name, filter] of Object.entries(filters)) {
    const ms: number[] = [];
    for (let look = 0; look < LOOKS; look++) {
      // The filter is spread into the command; an empty one leaves out both account and folder.
      ms.push(await timed(() => engine.ask({ command: 'list_attachments', limit: 100, ...filter })));
    }
    figures.push(figure(`first files of ${name} (95 of 100)`, percentile(ms, 0.95), 'ms', 50));
  }
  await engine.stop();
  return figures;
}

async function benchMailboxFile(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavren-bench-export-'));
  try {
    const path = join(folder, 'store.sqlite');
    fillStore(path);
    const engine = new EngineProcess(path, { isBuilt: true });
    // Waits for a first answer, so that the start of the engine is not counted as part of the
    // export.
    await engine.ask({ command: 'list_accounts' });
    let highestBytes = 0;
    // Keeps the highest of the samples taken every 50 ms; a shorter peak between two of them can
    // go unseen.
    const watch = setInterval(() => (highestBytes = Math.max(highestBytes, residentBytes(engine.pid))), 50);
    const answersMs: number[] = [];
    const look = () => timed(() => engine.ask({ command: 'list_accounts' }));
    // Asks every 10 ms without waiting for the answer before. While the engine is held up,
    // questions pile up, and their long waits show in the percentile.
    const asking = setInterval(() => void look().then((ms) => answersMs.push(ms)), 10);
    // Listens before the export is ordered, so that its end cannot be missed. The answer to the
    // command itself is not taken as the end.
    const finished = engine.until(({ event }) => event === 'export_finished') as Promise<EventOf<'export_finished'>>;
    const ms = await timed(async () => {
      await engine.ask({ command: 'export_mbox', account_id: ACCOUNT, dest_path: join(folder, 'mail.mbox') });
      const { messages, reason } = await finished;
      // An export that stopped early would otherwise look like a fast one.
      if (messages !== MESSAGES) throw new Error(`${messages} messages were exported (${reason})`);
    });
    clearInterval(watch);
    clearInterval(asking);
    // The average distance between two progress events is the duration divided by their number:
    // 3000 ms with 10 events give 300 ms. Without a single event the division gives Infinity,
    // which is above the bound.
    const told = engine.events.filter(({ event }) => event === 'export_progress').length;
    await engine.stop();
    return [
      figure('20,000 messages in one mbox file', ms / 1000, 's', 5),
      figure('time between two words about its progress', ms / told, 'ms', 500),
      figure('memory of the engine meanwhile', highestBytes / 1e6, 'MB', 300),
      figure('an answer meanwhile (99 of 100)', percentile(answersMs, 0.99), 'ms', 50),
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Mostly letters of a few kilobytes, and some as long as newsletters are. */
function fillStore(path: string): void {
  const random = createRandom(11);
  const writer = createEncryptedStoreWriter(path, KEY_HEX);
  const person = (name: string) => ({ display_name: name, email: `${name.toLowerCase()}@far.example` });
  const paragraph = '<p style="margin: 0 0 1em">The boats leave at nine, and Jürgen brings the ropes.</p>\n';
  for (let index = 0; index < MESSAGES; index++) {
    const id = `m-${String(index).padStart(8, '0')}`;
    // For a random number between 0 and 1, this gives few long letters and many short ones: 0.5
    // gives 4 / 0.52, rounded up to 8 lines, values near 1 give 4, and 0 gives 200. The HTML part
    // repeats its paragraph three times as often.
    const count = Math.ceil(4 / (random() + 0.02));
    // Each message is a thread of its own and belongs to the one account that is exported, so the
    // export has to report exactly MESSAGES. Odd numbers go to the inbox and even ones to the
    // archive.
    writer.addThread({
      threadId: `t${index}`,
      accountId: ACCOUNT,
      folders: [index % 2 ? 'inbox' : 'archive'],
      subject: `Trip ${index}`,
      messages: [
        {
          messageId: id,
          dateMs: Date.UTC(2020, 0, 1) + index * 3_600_000,
          from: person('Ann'),
          to: [person('Bo')],
          text: 'The boats leave at nine, and Jürgen brings the ropes.\n'.repeat(count),
          html: `<html><body>${paragraph.repeat(count * 3)}</body></html>`,
        },
      ],
    });
  }
  writer.finish();
}
