/** Keeps the time of the newest mail of each account that only the cloud reads, so that a restart announces nothing twice. */
import nodeFs from 'node:fs';
import { join } from 'node:path';
import { fieldsOf } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { failureText } from '../../shared/failureText.ts';

export const WATERMARK_FILE_NAME = 'tavren-mail-arrivals.json';
export const WATERMARK_MAX_ENTRIES = 1000;
export const WATERMARK_MAX_ID_LEN = 512;

const MODE = 0o600;

export type Watermarks = Readonly<Record<AccountId, number>>;

export interface WatermarkStore {
  loadAll(): Watermarks;
  save(accountId: AccountId, watermarkMs: number): void;
  forget(accountId: AccountId): void;
}

type Files = Pick<typeof nodeFs, 'readFileSync' | 'writeFileSync' | 'mkdirSync' | 'chmodSync'>;

/**
 * JSON would write NaN and Infinity as null, and zero or less is no time of a mail, so none of
 * these gets into the file or out of it.
 */
export const isWatermark = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0;

/**
 * Holds on reading and on writing alike: an id of 512 characters is kept, one of 513 or an empty
 * one is passed over.
 */
const isNameable = (accountId: string) => accountId.length > 0 && accountId.length <= WATERMARK_MAX_ID_LEN;

export function createFileWatermarkStore(
  dir: string,
  { fs = nodeFs, log = (line) => console.warn(line) }: { fs?: Files; log?: (line: string) => void } = {},
): WatermarkStore {
  const path = join(dir, WATERMARK_FILE_NAME);

  /** At worst the next list of each account is taken for a first one. */
  function loadAll(): Watermarks {
    let content: unknown;
    try {
      content = JSON.parse(fs.readFileSync(path, 'utf8'));
    } catch {
      return Object.freeze({});
    }
    // Entries are judged one by one, so a damaged value costs its own account the watermark and
    // leaves the others.
    const valid = Object.entries(fieldsOf(content)).filter(
      (entry): entry is [string, number] => isNameable(entry[0]) && isWatermark(entry[1]),
    );
    // The cut comes after the filter: entries that are not valid take no place among the 1000.
    return Object.freeze(Object.fromEntries(valid.slice(0, WATERMARK_MAX_ENTRIES)));
  }

  function write(watermarks: Watermarks): void {
    try {
      fs.mkdirSync(dir, { recursive: true });
      fs.writeFileSync(path, JSON.stringify(watermarks), { mode: MODE });
      // The mode above is only for a file that is new.
      fs.chmodSync(path, MODE);
    } catch (error) {
      // A failed write ends here as a line in the log, so save and forget don't throw for a full
      // disk or a missing right.
      log(`[notifications] could not persist arrival watermark: ${failureText(error, 'unknown error')}`);
    }
  }

  return {
    loadAll,
    save(accountId, watermarkMs) {
      if (!isNameable(accountId) || !isWatermark(watermarkMs)) return;
      // The file is read anew for each change, since nothing is held in memory between calls.
      const watermarks = loadAll();
      // An equal time costs no write. A lower one does replace a higher one: nothing here compares
      // which is newer.
      if (watermarks[accountId] !== watermarkMs) write({ ...watermarks, [accountId]: watermarkMs });
    },
    forget(accountId) {
      // An account without a valid entry comes out as undefined, and then the file is left
      // untouched.
      const { [accountId]: forgotten, ...others } = loadAll();
      if (forgotten !== undefined) write(others);
    },
  };
}
