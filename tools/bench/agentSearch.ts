/** An agent's search through the port for agents, beside what it cannot do without: the engine's search and the log. */
import { copyFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { AgentActionJournal } from '../../src/main/agents/actionJournal.ts';
import { appendToJournal } from '../../src/main/agents/journalFile.ts';
import { callAgentPort } from '../../src/main/agents/trialAgent.ts';
import { UserAgentPlane } from '../../src/main/agents/userAgentPlane.ts';
import { EngineMailImapStore } from '../../src/main/mailTools/engineStore.ts';
import { EngineMailEvidence } from '../../src/main/mailTools/evidence.ts';
import { MailToolExecutor } from '../../src/main/mailTools/executor.ts';
import type { MailCalendarStore } from '../../src/main/mailTools/platformBackedCalendarStore.ts';
import { buildApplication } from '../build.ts';
import { EngineProcess } from '../engineProcess.ts';
import { benchStore } from './benchStore.ts';
import { figure, percentile, timed, type Figure } from './figure.ts';

/**
 * Runs the agents' port in this process, in front of an engine in a process of its own. In each
 * round one query is timed through the port and then directly at the engine, followed by bare
 * appends to a journal. The two bare times set the bound for the first, so the figure is judged
 * against the machine it runs on and not against a fixed number.
 */
const ROUNDS = 100;
const TOKEN = 'Tk-'.padEnd(43, 'x');
const WRITES = 3;
const ROW = `${'x'.repeat(500)}\n`;

export async function benchAgentSearch(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  const { path, rareWord, commonWords } = benchStore();
  const folder = mkdtempSync(join(tmpdir(), 'tavren-agent-search-'));
  const storePath = join(folder, 'store.sqlite');
  // The engine works on a copy, so the generated store stays as it was for the other measurements
  // of the run.
  copyFileSync(path, storePath);
  const engine = new EngineProcess(storePath, { isBuilt: true });
  // The store and the evidence send their commands to the same engine that is asked directly
  // below, so both ways meet the same process and the same data.
  const port = { sendCommand: (command: Parameters<typeof engine.ask>[0]) => engine.ask(command) };
  const nextId = () => 0;
  const store = new EngineMailImapStore(port, nextId, undefined, { automated: true });
  const evidence = new EngineMailEvidence(port, nextId);
  // The calendar store is an empty object, which does as long as nothing but the mail search is
  // called.
  const plane = new UserAgentPlane({
    settings: { enabled: true, port: 17_326, tokenRef: 'agent-token:0123456789abcdef' },
    verifyToken: (presented) => (presented === TOKEN ? 'user' : null),
    mail: new MailToolExecutor(store, {} as MailCalendarStore, { confirm: async () => null }, null, { evidence }),
    actionJournal: await AgentActionJournal.open(join(folder, 'actions')),
    appVersion: '1.0.0',
  });
  await plane.start();

  const byAgent: number[] = [];
  const byEngine: number[] = [];
  const writes: number[] = [];
  try {
    // The queries take turns: round 0 asks for the rare word, round 1 for the first common word,
    // round 2 for the common words together, and round 3 starts over.
    const queries = [rareWord, commonWords[0], commonWords.join(' ')];
    for (let round = 0; round < ROUNDS; round++) {
      const query = queries[round % queries.length]!;
      const search = async () => {
        const { status, body } = await callAgentPort(plane.port, 'POST /mail/search', {
          token: TOKEN,
          body: { query },
        });
        // A refusal would come back quickly and pass for a fast search.
        if (status !== 200) throw new Error(`the search was refused: ${JSON.stringify(body).slice(0, 300)}`);
      };
      byAgent.push(await timed(search));
      byEngine.push(await timed(() => engine.ask({ command: 'search_local', query })));
      // Has a name of its own, apart from the 'actions' journal that the plane writes.
      const write = () => appendToJournal(join(folder, 'bare'), 'rows', ROW);
      writes.push(await timed(() => Array.from({ length: WRITES }, write)));
    }
  } finally {
    plane.stop();
    await engine.stop();
    rmSync(folder, { recursive: true, force: true });
  }
  // The percentiles are taken separately and then added, so they need not come from the same
  // round. With 20 ms for the engine and 5 ms for the writes, the sum is 25 ms and the agent's
  // search may take 50 ms.
  const bareMs = percentile(byEngine, 0.95) + percentile(writes, 0.95);
  return [
    figure("an agent's search in 100,000 conversations, 95th percentile", percentile(byAgent, 0.95), 'ms', 2 * bareMs),
  ];
}
