/** What the latest check for updates found. It outlives the process, and what can't be read is never taken for good news. */
import { readFileSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import * as z from 'zod';
import { failureText } from '../../shared/failureText.ts';
import { writeFileAtomically } from '../files/atomicWrite.ts';

export const LAST_UPDATE_CHECK_FILENAME = 'last-update-check.json';

const RECORD = z.object({
  at: z.number(),
  outcome: z.enum(['up-to-date', 'update-available', 'downloaded', 'error']),
  detail: z.string(),
});

/** `at` in milliseconds since the epoch; `detail` is the version, or what went wrong. */
export type LastUpdateCheck = z.output<typeof RECORD>;

type Log = (line: string) => void;

export const parseLastUpdateCheck = (raw: unknown): LastUpdateCheck | undefined => RECORD.safeParse(raw).data;

let latest: LastUpdateCheck | undefined;

export const getLastUpdateCheck = (): LastUpdateCheck | undefined => latest;

export const setLastUpdateCheck = (record: LastUpdateCheck | undefined): void => void (latest = record);

export function loadLastUpdateCheck(dir: string, log: Log): LastUpdateCheck | undefined {
  const refuse = (what: string) => log(`[auto-update] lastUpdateCheck ${what} — not treating as empty`);
  let text: string;
  try {
    text = readFileSync(join(dir, LAST_UPDATE_CHECK_FILENAME), 'utf8');
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code !== 'ENOENT') refuse(`unreadable (${code ?? 'io'})`);
    return undefined;
  }
  let raw: unknown;
  try {
    raw = JSON.parse(text);
  } catch {
    refuse('is not valid JSON');
    return undefined;
  }
  const record = parseLastUpdateCheck(raw);
  if (!record) refuse('has an unrecognised shape');
  return record;
}

export async function persistLastUpdateCheck(dir: string, record: LastUpdateCheck, log: Log): Promise<void> {
  const path = join(dir, LAST_UPDATE_CHECK_FILENAME);
  try {
    await mkdir(dir, { recursive: true });
    await writeFileAtomically(path, JSON.stringify(record), { mode: 0o600, temporaryPath: `${path}.tmp` });
  } catch (error) {
    log(`[auto-update] failed to persist lastUpdateCheck: ${failureText(error, 'unknown error')}`);
  }
}

export function formatLastUpdateCheckLine(record: LastUpdateCheck | undefined): string {
  if (!record) return 'Updates: not checked yet this install.';
  // By the clock of the lists. A formatter would throw at a damaged record, whose number may be no time.
  const when = new Date(record.at).toLocaleString(undefined, {
    dateStyle: 'medium',
    timeStyle: 'short',
    hourCycle: 'h23',
  });
  switch (record.outcome) {
    case 'up-to-date':
      return `Updates: last checked ${when} — up to date.`;
    case 'update-available':
      return `Updates: last checked ${when} — update found (downloading).`;
    case 'downloaded':
      return `Updates: last checked ${when} — update downloaded, ready to install.`;
    case 'error':
      return `Updates: last check FAILED (${when}): ${record.detail}`;
  }
}
