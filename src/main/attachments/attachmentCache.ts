/**
 * Files that were opened once, kept within a budget for each account, so that they open again without the mail server.
 * What lies on the disk is sealed: mail is readable on this computer only through the application.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AccountId } from '../../engine/accounts.ts';
import { writeFileAtomicallySync } from '../files/atomicWrite.ts';
import { hashedName } from '../files/hashedName.ts';
import type { Seal } from '../secrets/storeKey.ts';

/**
 * Holds a folder for each account, and in it the manifest and one sealed file per attachment.
 */
export const ATTACHMENT_CACHE_FOLDER = 'attachment-cache';
export const DEFAULT_ATTACHMENT_CACHE_BUDGET_BYTES = 250 * 1024 * 1024;
const MANIFEST_FILE = 'manifest.json';

export interface AttachmentCacheKey {
  accountId: AccountId;
  messageId: string;
  attachmentId: string;
}

/**
 * What the manifest knows of one file. The key is also the file's name on the disk, and bytes is
 * the size before sealing, which is what the budget counts.
 */
interface ManifestEntry {
  key: string;
  messageId: string;
  attachmentId: string;
  bytes: number;
  storedAtMs: number;
  filename: string;
  mime: string;
}

interface Manifest {
  entries: ManifestEntry[];
}

interface Failure {
  ok: false;
  reason: string;
}

const failure = (reason: string): Failure => ({ ok: false, reason });
/**
 * The error's own message wins; the fixed code serves only for an error without one or for
 * something thrown that is no error.
 */
const reasonOf = (error: unknown, otherwise: string) =>
  failure(error instanceof Error && error.message ? error.message : otherwise);

/** The user-data folder, and how its files are sealed. */
export interface CachePlace {
  userData: string;
  seal: Seal;
}

/**
 * A blank account id has no folder. Callers must stop there, or they would work on a folder that
 * belongs to no account.
 */
const accountCacheDir = (userData: string, accountId: AccountId) =>
  accountId.trim() ? join(userData, ATTACHMENT_CACHE_FOLDER, hashedName(accountId)) : undefined;

/**
 * The pair is hashed as JSON so that the border between the ids counts: 'a' with 'bc' and 'ab'
 * with 'c' would be the same when simply joined.
 */
const fileKey = (messageId: string, attachmentId: string) => hashedName(JSON.stringify([messageId, attachmentId]));

/**
 * Zero passes, while NaN, infinity and negative numbers don't: they would upset the sums of the
 * eviction.
 */
const isCount = (value: unknown) => typeof value === 'number' && Number.isFinite(value) && value >= 0;

function isEntry(value: unknown): value is ManifestEntry {
  if (typeof value !== 'object' || value === null) return false;
  const entry = value as Record<string, unknown>;
  return (
    ['key', 'messageId', 'attachmentId', 'filename', 'mime'].every((field) => typeof entry[field] === 'string') &&
    isCount(entry['bytes']) &&
    typeof entry['storedAtMs'] === 'number'
  );
}

/**
 * Having no manifest is the normal state of a new account and gives an empty list. One that exists
 * but can't be read, opened or understood is a failure, so that nobody takes it for an empty cache
 * and writes over it.
 */
export function readManifest(folder: string, seal: Seal): { ok: true; manifest: Manifest } | Failure {
  const path = join(folder, MANIFEST_FILE);
  if (!existsSync(path)) return { ok: true, manifest: { entries: [] } };
  let sealed: Buffer;
  try {
    sealed = readFileSync(path);
  } catch (error) {
    return reasonOf(error, 'cache_index_unreadable');
  }
  try {
    const manifest = JSON.parse(Buffer.from(seal.open(sealed)).toString('utf8')) as Manifest | null;
    // One bad entry spoils the whole manifest, since sizes and keys are used later without another
    // look.
    if (Array.isArray(manifest?.entries) && manifest.entries.every(isEntry)) return { ok: true, manifest };
  } catch {
    // Sealed by another key, or no JSON
  }
  return failure('cache_index_corrupt');
}

/**
 * Turns the ids into a folder and a file name without touching the disk, so its two refusals speak
 * of the request and not of the cache's state.
 */
function checkedPlace(userData: string, { accountId, messageId, attachmentId }: AttachmentCacheKey) {
  const folder = accountCacheDir(userData, accountId);
  if (!folder) return failure('bad_account');
  if (!messageId || !attachmentId) return failure('bad_key');
  return { ok: true, folder, key: fileKey(messageId, attachmentId) } as const;
}

export type CacheLookup =
  | { ok: true; hit: false }
  | { ok: true; hit: true; bytes: Uint8Array; meta: Pick<ManifestEntry, 'filename' | 'mime' | 'storedAtMs'> }
  | Failure;

/**
 * A miss is a good answer with hit false. A failure means that the manifest and the files disagree
 * or can't be read, which the read-through below answers by emptying the account's cache.
 */
export function getCachedAttachment({ userData, seal }: CachePlace, wanted: AttachmentCacheKey): CacheLookup {
  const place = checkedPlace(userData, wanted);
  if (!place.ok) return place;
  const read = readManifest(place.folder, seal);
  if (!read.ok) return read;
  const entry = read.manifest.entries.find(({ key }) => key === place.key);
  if (!entry) return { ok: true, hit: false };
  const path = join(place.folder, place.key);
  if (!existsSync(path)) return failure('cache_missing');
  let bytes: Uint8Array;
  try {
    bytes = seal.open(readFileSync(path));
  } catch (error) {
    return reasonOf(error, 'cache_unreadable');
  }
  // Compared after opening, because the manifest holds the unsealed size.
  if (bytes.length !== entry.bytes) return failure('cache_size_mismatch');
  const { filename, mime, storedAtMs } = entry;
  return { ok: true, hit: true, bytes, meta: { filename, mime, storedAtMs } };
}

/**
 * Adds or replaces one file and makes room by dropping the oldest. The order on the disk is the
 * new file, then the manifest, then the removal of the evicted ones, so that a manifest never
 * names a file that was not yet written.
 */
export function putCachedAttachment(
  { userData, seal }: CachePlace,
  wanted: AttachmentCacheKey,
  bytes: Uint8Array,
  meta: { filename: string; mime: string },
  budgetBytes: number,
  nowMs = Date.now(),
): { ok: true; bytes: number; evicted: number } | Failure {
  const place = checkedPlace(userData, wanted);
  if (!place.ok) return place;
  if (!isCount(budgetBytes)) return failure('bad_budget');
  // Checked before anything is evicted: a file that can't fit even alone must not empty the cache
  // for nothing.
  if (bytes.length > budgetBytes) return failure('exceeds_budget');
  const read = readManifest(place.folder, seal);
  if (!read.ok) return read;

  // An earlier copy of the same file is left out, so its size isn't counted twice. The rest go by
  // the time of storing; reading a file doesn't make it younger.
  const kept = read.manifest.entries.filter(({ key }) => key !== place.key).sort((a, b) => a.storedAtMs - b.storedAtMs);
  const evicted: ManifestEntry[] = [];
  let used = kept.reduce((sum, entry) => sum + entry.bytes, 0);
  // With a budget of 100, files of 40 and 40 and a new one of 50, the sum of 130 is too much. The
  // oldest goes, and 40 and 50 fit.
  while (used + bytes.length > budgetBytes && kept[0]) {
    used -= kept[0].bytes;
    evicted.push(kept.shift()!);
  }

  const { messageId, attachmentId } = wanted;
  const entry = { key: place.key, messageId, attachmentId, bytes: bytes.length, storedAtMs: nowMs, ...meta };
  const path = join(place.folder, place.key);
  const partial = `${path}.partial`;
  let isRenamed = false;
  try {
    mkdirSync(place.folder, { recursive: true, mode: 0o700 });
    writeFileSync(partial, seal.seal(bytes), { mode: 0o600 });
    // The mode given when writing counts only for a file that is created; a partial one left by an
    // earlier attempt would keep its old mode.
    chmodSync(partial, 0o600);
    // Renaming puts the whole file in place at once, so a write that breaks off leaves nothing
    // under the final name.
    renameSync(partial, path);
    isRenamed = true;
    const manifest = Buffer.from(JSON.stringify({ entries: [...kept, entry] }));
    writeFileAtomicallySync(join(place.folder, MANIFEST_FILE), seal.seal(manifest), { mode: 0o600 });
  } catch (error) {
    // Once renamed, the new file must go too if the manifest couldn't be written, as no manifest
    // describes it.
    for (const left of [partial, ...(isRenamed ? [path] : [])]) rmSync(left, { force: true });
    return reasonOf(error, 'cache_write_failed');
  }
  // Only now, when the manifest no longer names them. Stopping halfway leaves a spare file rather
  // than an entry without one.
  for (const { key } of evicted) rmSync(join(place.folder, key), { force: true });
  return { ok: true, bytes: bytes.length, evicted: evicted.length };
}

export interface FetchedAttachment {
  bytes: Uint8Array;
  filename: string;
  mime: string;
}

/** A cache that cannot be read must not keep the file from the user: it is emptied, and the server asked again. */
export async function readThroughAttachmentCache(
  place: CachePlace,
  wanted: AttachmentCacheKey,
  budgetBytes: number,
  fetchBytes: () => Promise<({ ok: true } & FetchedAttachment) | Failure>,
): Promise<
  { ok: true; bytes: Uint8Array; source: 'cache' | 'network'; cached: boolean; cacheError?: string } | Failure
> {
  const found = getCachedAttachment(place, wanted);
  if (found.ok && found.hit) return { ok: true, bytes: found.bytes, source: 'cache', cached: true };
  if (!found.ok) {
    // These concern the request itself, so neither emptying the cache nor asking the server would
    // help.
    if (found.reason === 'bad_account' || found.reason === 'bad_key') return found;
    clearAttachmentCacheAccount(place.userData, wanted.accountId);
  }
  const fetched = await fetchBytes();
  if (!fetched.ok) return fetched;
  const { bytes, filename, mime } = fetched;
  // A failure to store doesn't fail the reading: the user gets the bytes, with cached false and
  // the reason in cacheError.
  const stored = putCachedAttachment(place, wanted, bytes, { filename, mime }, budgetBytes);
  return {
    ok: true,
    bytes,
    source: 'network',
    cached: stored.ok,
    ...(!stored.ok && { cacheError: stored.reason }),
  };
}

export function clearAttachmentCacheAccount(userData: string, accountId: AccountId): { ok: true } | Failure {
  const folder = accountCacheDir(userData, accountId);
  if (!folder) return failure('bad_account');
  rmSync(folder, { recursive: true, force: true });
  return { ok: true };
}

/**
 * For all accounts at once. A folder that doesn't exist is no error.
 */
export const clearAttachmentCache = (userData: string): void =>
  rmSync(join(userData, ATTACHMENT_CACHE_FOLDER), { recursive: true, force: true });
