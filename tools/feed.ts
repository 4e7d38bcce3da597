/**
 * `npm run feed -- FOLDER [--channel NAME] [--notes FILE]`: packs what `npm run build -- --packaged` has made and signs it.
 * The folder then holds what both update origins serve. `TAVREN_UPDATE_KEY` holds the private key, or
 * `TAVREN_UPDATE_KEY_FILE` names its file; `openssl genpkey -algorithm ed25519` makes one. It never lies in the repository.
 */
import { createHash, createPrivateKey, type KeyObject } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { create } from 'tar';
import { parseBuildConfig } from '../src/main/build/buildConfig.ts';
import { CURRENT_FILE } from '../src/main/updates/installation.ts';
import { manifestName, platformName, publicKeyText, signOffer, type Offer } from '../src/main/updates/offer.ts';
import { DEFAULT_UPDATE_CHANNEL } from '../src/main/updates/updateConfig.ts';
import { checkSecondaryUpdateOrigin, isSafeFeedUrl } from '../src/main/updates/updateOrigins.ts';
import { root } from './steps.ts';

export interface FeedOrder {
  /** The folder of one version, as the build has made it. */
  version: string;
  /** Where the feed is written. */
  feed: string;
  privateKey: KeyObject;
  channel?: string;
  releaseNotes?: string;
}

/** Whoever installs a release must be able to get the next one. */
function refuseDeadEnd(manifest: unknown, privateKey: KeyObject): void {
  const { updateKey, updateOrigins } = parseBuildConfig(manifest);
  const { primary = '', secondary = '' } = updateOrigins;
  const ownKey = publicKeyText(privateKey);
  if (updateKey !== ownKey) throw new Error(`tavrenBuild.updateKey in package.json must be "${ownKey}" for this key`);
  if (!isSafeFeedUrl(primary)) throw new Error('tavrenBuild.updateOrigins.primary in package.json is no https URL');
  const refusal = checkSecondaryUpdateOrigin(primary, secondary);
  if (refusal) throw new Error(`tavrenBuild.updateOrigins.secondary in package.json: ${refusal}`);
}

export async function makeFeed(order: FeedOrder): Promise<Offer> {
  const { version: folder, feed, privateKey, channel = DEFAULT_UPDATE_CHANNEL, releaseNotes } = order;
  const manifest = JSON.parse(readFileSync(join(folder, 'app', 'package.json'), 'utf8')) as { version: string };
  refuseDeadEnd(manifest, privateKey);
  const platform = platformName(process.platform, process.arch);
  const file = `tavren-mail-${manifest.version}-${platform}.tar.gz`;
  mkdirSync(feed, { recursive: true });
  await create({ file: join(feed, file), cwd: folder, gzip: true, portable: true, strict: true }, readdirSync(folder));
  const bytes = readFileSync(join(feed, file));
  const sha256 = createHash('sha256').update(bytes).digest('hex');
  const facts = { version: manifest.version, channel, platform, sizeBytes: bytes.length, sha256 };
  const offer: Offer = { ...facts, file, releaseNotes, signature: signOffer(facts, privateKey) };
  writeFileSync(join(feed, manifestName(channel, platform)), `${JSON.stringify(offer, null, 2)}\n`);
  return offer;
}

function readPrivateKey({ TAVREN_UPDATE_KEY, TAVREN_UPDATE_KEY_FILE }: NodeJS.ProcessEnv): KeyObject {
  const text = TAVREN_UPDATE_KEY ?? (TAVREN_UPDATE_KEY_FILE && readFileSync(TAVREN_UPDATE_KEY_FILE, 'utf8'));
  if (!text) throw new Error('Neither TAVREN_UPDATE_KEY nor TAVREN_UPDATE_KEY_FILE gives the key to sign with');
  return createPrivateKey(text);
}

if (import.meta.main) {
  const { positionals, values } = parseArgs({
    allowPositionals: true,
    options: { channel: { type: 'string' }, notes: { type: 'string' } },
  });
  const [feed] = positionals;
  if (!feed) throw new Error('Name the folder of the feed: npm run feed -- FOLDER');
  const packaged = join(root, 'packaged');
  const offer = await makeFeed({
    version: join(packaged, readFileSync(join(packaged, CURRENT_FILE), 'utf8').trim()),
    feed,
    privateKey: readPrivateKey(process.env),
    channel: values.channel,
    releaseNotes: values.notes && readFileSync(values.notes, 'utf8'),
  });
  console.log(`${offer.file} is signed and lies in ${feed}`);
}
