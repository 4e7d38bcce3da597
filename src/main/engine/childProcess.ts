/** The engine's process as its supervisor sees it: three pipes, a signal, an end. */
import { spawn } from 'node:child_process';

export interface ChildOutput {
  on(event: 'data', listener: (chunk: Uint8Array) => void): unknown;
}

export interface ChildHandle {
  /** Absent when no process came to be. */
  readonly pid?: number | undefined;
  readonly stdin?: { write(bytes: Uint8Array, done?: () => void): unknown } | null;
  readonly stdout?: ChildOutput | null;
  readonly stderr?: ChildOutput | null;
  /** False when the signal could not be sent. */
  kill(signal: 'SIGTERM' | 'SIGKILL'): boolean;
  once(event: 'exit', listener: (code: number | null, signal: string | null) => void): unknown;
  on(event: 'error', listener: (error: Error) => void): unknown;
}

export type SpawnFn = (binaryPath: string, args: string[]) => ChildHandle;

export const spawnEngine: SpawnFn = (binaryPath, args) => {
  const child = spawn(binaryPath, args, { stdio: ['pipe', 'pipe', 'pipe'], windowsHide: true });
  // Writing to an engine that has just died fails on the pipe. Its exit says the same, and without a listener the
  // failure would end this process.
  // There is no pipe at all when the system has run out of files.
  (child.stdin as typeof child.stdin | undefined)?.on('error', () => {});
  return child;
};
