/** Starts other programs with their arguments as a list, never through a shell. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';

export interface Outcome {
  /** Null when the program could not be started or was ended. */
  exitCode: number | null;
  output: string;
  errorText: string;
}

export interface RunOptions {
  timeoutMs?: number;
  signal?: AbortSignal | undefined;
  env?: NodeJS.ProcessEnv;
  /** What the program reads. */
  input?: Buffer;
  onOutput?: (text: string) => void;
}

export type RunProgram = typeof runProgram;

export function runProgram(program: string, args: string[], options: RunOptions = {}): Promise<Outcome> {
  return new Promise((done) => {
    const child = spawn(program, args, {
      stdio: [options.input ? 'pipe' : 'ignore', 'pipe', 'pipe'],
      ...(options.timeoutMs ? { timeout: options.timeoutMs } : {}),
      ...(options.signal ? { signal: options.signal } : {}),
      ...(options.env ? { env: { ...process.env, ...options.env } } : {}),
    });
    // Whoever stops reading says why as it ends.
    child.stdin?.on('error', () => {}).end(options.input);
    let output = '';
    let errorText = '';
    child.stdout!.setEncoding('utf8').on('data', (text: string) => {
      output += text;
      options.onOutput?.(text);
    });
    child.stderr!.setEncoding('utf8').on('data', (text: string) => (errorText += text));
    child.on('error', (error) => done({ exitCode: null, output, errorText: error.message }));
    child.on('close', (exitCode) => done({ exitCode, output, errorText }));
  });
}

/** Whoever refuses has done so by then; what still runs is at work for the user. */
const REFUSED_WITHIN_MS = 2000;

/**
 * Starts a program that the user goes on to work with, also after this process has ended. Gives its exit code if it
 * ends at once, null while it runs, and rejects when there is no such program.
 */
export function startProgram(program: string, args: string[], env: NodeJS.ProcessEnv): Promise<number | null> {
  return new Promise((done, fail) => {
    const child = spawn(program, args, { stdio: 'ignore', detached: true, env });
    const timer = setTimeout(() => done(null), REFUSED_WITHIN_MS);
    child.unref();
    child.on('error', fail);
    child.on('exit', (exitCode) => {
      clearTimeout(timer);
      done(exitCode);
    });
  });
}

/**
 * Starts this application anew, without the links and files that it was given. Rejects when the system refuses.
 * `launcher` is the program that users start, where it is another one.
 */
export async function startAgain(launcher: string | undefined, argv: readonly string[] = []): Promise<void> {
  const program = launcher ?? process.execPath;
  const itself = launcher ? [] : [...process.execArgv, ...process.argv.slice(1, 2)];
  const env = { ...process.env, PATH: process.env['TAVREN_USER_PATH'] ?? process.env['PATH'] };
  const next = spawn(program, [...itself, ...argv], { stdio: 'ignore', detached: true, env });
  await once(next, 'spawn');
  next.unref();
}
