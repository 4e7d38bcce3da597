/** The system's print queues, worked through its own programs `lpstat` and `lp`. */
import type { RunProgram } from './programs.ts';

export interface PrintQueues {
  names: string[];
  /** The one that the user or the system prefers. */
  preferred: string | undefined;
}

export interface PrintChoice {
  printer: string;
  copies: number;
  /** As in "1-3,5"; empty for all. */
  pages: string;
}

/** Its answers are read in English. */
const env = { LC_ALL: 'C' };

/** None also where the system has no such programs. */
export async function readPrintQueues(run: RunProgram): Promise<PrintQueues> {
  const [all, preferred] = await Promise.all([
    run('lpstat', ['-e'], { env, timeoutMs: 10_000 }),
    run('lpstat', ['-d'], { env, timeoutMs: 10_000 }),
  ]);
  const names = all.exitCode === 0 ? all.output.split('\n').filter((line) => /^\S+$/.test(line)) : [];
  const [, name] = /^system default destination: (\S+)$/m.exec(preferred.output) ?? [];
  return { names, preferred: name };
}

/** Hands the document over without a file in between. The system's refusal as text, or the empty string. */
export async function printOnQueue(run: RunProgram, pdf: Buffer, title: string, choice: PrintChoice): Promise<string> {
  const { printer, copies, pages } = choice;
  const args = ['-d', printer, '-n', String(copies), '-t', title, ...(pages ? ['-P', pages] : [])];
  const { exitCode, errorText } = await run('lp', args, { env, input: pdf });
  return exitCode === 0 ? '' : errorText.trim() || `exit code ${exitCode}`;
}
