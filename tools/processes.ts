/** Finds the programs that run for a profile, by its folder in their command lines. */
import { execFileSync } from 'node:child_process';

const linesWith = (text: string) =>
  execFileSync('ps', ['-eo', 'pid,args'], { encoding: 'utf8' })
    .split('\n')
    .filter((line) => line.includes(text));

/** Each with its number and its arguments. */
export const processesOf = (userData: string): string[] => linesWith(userData);

export function enginePid(userData: string): number | undefined {
  const [engine] = linesWith(`--db ${userData}`);
  return engine === undefined ? undefined : Number.parseInt(engine, 10);
}

/** Each pid with that of its parent. One that has ended may still be listed as long as nobody asks for its outcome. */
export function runningPrograms(): Map<number, number> {
  const lines = execFileSync('ps', ['-eo', 'stat=,pid=,ppid='], { encoding: 'utf8' }).matchAll(
    /^(?!Z)\S+ +(\d+) +(\d+)$/gm,
  );
  return new Map(Array.from(lines, ([, pid, parent]) => [Number(pid), Number(parent)]));
}
