/** The heavy part of an update: reading the feed, downloading and unpacking. `workThread.ts` runs it beside the main process. */
import { createHash } from 'node:crypto';
import { mkdir, readFile, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { writeFileAtomically } from '../files/atomicWrite.ts';
import { readFromFeed } from './feedRequests.ts';
import { judgeOffer, manifestName, type Expected, type Offer } from './offer.ts';
import { asUpdateFailure, UpdateFailure } from './updateFailure.ts';
import { unpackPackage } from './updatePackage.ts';

const LARGEST_MANIFEST_BYTES = 256 * 1024;
const LONGEST_CHECK_MS = 60_000;
/** Whoever sends slower than that keeps the program from ever asking the other origin. */
const LONGEST_DOWNLOAD_MS = 3 * 60 * 60_000;

export interface PackageOrder {
  feedUrl: string;
  offer: Offer;
  /** Keeps the download until it is installed. */
  archive: string;
  /** Where the package is unpacked, in place of what is there. */
  folder: string;
}

const inFeed = (feedUrl: string, name: string) => new URL(name, feedUrl.endsWith('/') ? feedUrl : `${feedUrl}/`);

const isOffered = (bytes: Uint8Array, { sizeBytes, sha256 }: Offer) =>
  bytes.length === sizeBytes && createHash('sha256').update(bytes).digest('hex') === sha256;

async function readKept({ archive, offer }: PackageOrder): Promise<Buffer | undefined> {
  const size = await stat(archive).then(
    (found) => found.size,
    () => undefined,
  );
  if (size !== offer.sizeBytes) return undefined;
  const bytes = await readFile(archive);
  return isOffered(bytes, offer) ? bytes : undefined;
}

async function download(order: PackageOrder): Promise<Buffer> {
  const { archive, feedUrl, offer } = order;
  const limits = { maxBytes: offer.sizeBytes, withinMs: LONGEST_DOWNLOAD_MS };
  const bytes = await readFromFeed(inFeed(feedUrl, offer.file), limits);
  if (!isOffered(bytes, offer)) throw new UpdateFailure('the download is not what was offered');
  await mkdir(dirname(archive), { recursive: true, mode: 0o700 });
  await writeFileAtomically(archive, bytes, { mode: 0o600, temporaryPath: `${archive}.part` });
  return bytes;
}

async function readOffer({ feedUrl, ...expected }: Expected & { feedUrl: string }): Promise<Offer> {
  const url = inFeed(feedUrl, manifestName(expected.channel, expected.platform));
  const manifest = await readFromFeed(url, { maxBytes: LARGEST_MANIFEST_BYTES, withinMs: LONGEST_CHECK_MS });
  return judgeOffer(manifest.toString(), expected);
}

/** Answers the fingerprint of the unpacked folder. What was checked is unpacked from memory, where nobody changes it. */
async function prepare(order: PackageOrder): Promise<string> {
  const bytes = (await readKept(order)) ?? (await download(order));
  try {
    await rm(order.folder, { recursive: true, force: true });
    return await unpackPackage(bytes, order.folder);
  } catch (error) {
    await rm(order.folder, { recursive: true, force: true });
    throw error;
  }
}

const inWords =
  <Order, Answer>(work: (order: Order) => Promise<Answer>) =>
  (order: Order) =>
    work(order).catch((error: unknown) => {
      throw asUpdateFailure(error);
    });

export const updateWork = { readOffer: inWords(readOffer), prepare: inWords(prepare) };

export type UpdateWork = typeof updateWork;

export interface UpdateJob {
  name: keyof UpdateWork;
  order: unknown;
}
