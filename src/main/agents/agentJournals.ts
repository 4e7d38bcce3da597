/**
 * The journals of what agents and the assistant do, open once for the whole program, whoever writes into them. One that
 * somebody has changed does not open, and holds back what would have to be written there, until the user begins a new one.
 */
import { existsSync, renameSync } from 'node:fs';
import { failureText } from '../../shared/failureText.ts';
import { AgentActionJournal } from './actionJournal.ts';
import { AgentSendJournal } from './sendJournal.ts';

export interface AgentJournalsPorts {
  /** Where the journal of sends lies. The other one lies beside it. */
  path: string;
  log?: ((line: string) => void) | undefined;
  now?: (() => number) | undefined;
}

/** Null where it can't be trusted or written. */
export interface Journals {
  sends: AgentSendJournal | null;
  actions: AgentActionJournal | null;
}

export type AgentJournals = ReturnType<typeof createAgentJournals>;

export function createAgentJournals({ path, log = () => {}, now = Date.now }: AgentJournalsPorts) {
  const actionPath = `${path}.actions`;
  const journals: Journals = { sends: null, actions: null };
  const names = { sends: 'agent send journal', actions: 'agent action journal' };
  const faults = new Map<keyof Journals, string>();
  let lastTurn: Promise<unknown> = Promise.resolve();

  async function open<Name extends keyof Journals>(name: Name, read: () => Promise<Journals[Name]>): Promise<void> {
    if (journals[name]) return;
    try {
      journals[name] = await read();
      faults.delete(name);
    } catch (error) {
      const reason = failureText(error, 'unknown');
      faults.set(name, reason);
      log(`${names[name]} unavailable: ${reason}`);
    }
  }

  async function openBoth(): Promise<Readonly<Journals>> {
    await open('sends', async () => new AgentSendJournal(path, now));
    await open('actions', () => AgentActionJournal.open(actionPath, now));
    return { ...journals };
  }

  function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const turn = lastTurn.then(work);
    lastTurn = turn.catch(() => {});
    return turn;
  }

  return {
    actionPath,
    /** What is not open yet is tried again. */
    open: () => inTurn(openBoth),
    current: (): Readonly<Journals> => journals,
    /** Why one of them did not open when it was needed. */
    fault: (): string | null => faults.values().next().value ?? null,

    /** Keeps those that do not open under another name, and begins them anew. */
    replaceUnusable: () =>
      inTurn(async () => {
        await openBoth();
        const files = { sends: [path], actions: [actionPath, `${actionPath}.1`] };
        for (const file of [...faults.keys()].flatMap((name) => files[name])) {
          if (existsSync(file)) renameSync(file, `${file}.unusable-${now()}`);
        }
        await openBoth();
      }),
  };
}
