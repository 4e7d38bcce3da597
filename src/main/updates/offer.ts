/**
 * What a feed offers, and the proof that it comes from us. The feed's server may be anybody's: what counts is the
 * signature over the version, its channel, its platform, and the size and digest of its package.
 */
import { createPublicKey, sign, verify, type KeyObject } from 'node:crypto';
import * as z from 'zod';
import { perhaps } from '../channels/schemas.ts';
import { UpdateFailure } from './updateFailure.ts';
import { isVersion } from './versions.ts';

const SIGNED = {
  version: z.string().refine(isVersion),
  channel: z.string(),
  platform: z.string(),
  sizeBytes: z.int().positive(),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
};

const OFFER = z.object({
  ...SIGNED,
  /** Lies beside the feed's manifest. */
  file: z.string().regex(/^[A-Za-z0-9][A-Za-z0-9._-]*$/),
  releaseNotes: perhaps(z.string()),
  signature: z.base64(),
});

export type Offer = z.output<typeof OFFER>;
export type SignedFacts = Pick<Offer, keyof typeof SIGNED>;

export const platformName = (platform: NodeJS.Platform, arch: string): string => `${platform}-${arch}`;

/** The manifest of a feed, for one channel and one platform. */
export const manifestName = (channel: string, platform: string): string => `${channel}-${platform}.json`;

const signedBytes = ({ version, channel, platform, sizeBytes, sha256 }: SignedFacts) =>
  Buffer.from(JSON.stringify([version, channel, platform, sizeBytes, sha256]));

export const signOffer = (facts: SignedFacts, privateKey: KeyObject): string =>
  sign(null, signedBytes(facts), privateKey).toString('base64');

/** As it stands in the build's manifest. */
export const publicKeyText = (key: KeyObject): string =>
  createPublicKey(key).export({ type: 'spki', format: 'der' }).toString('base64');

function readPublicKey(text: string): KeyObject {
  const key = createPublicKey({ key: Buffer.from(text, 'base64'), format: 'der', type: 'spki' });
  // Other kinds would let the signature choose how it is checked.
  if (key.asymmetricKeyType !== 'ed25519') throw new Error('tavrenBuild.updateKey is no Ed25519 key');
  return key;
}

export interface Expected {
  channel: string;
  platform: string;
  publicKey: string;
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Throws an `UpdateFailure` for whatever is not meant for this program. */
export function judgeOffer(text: string, { channel, platform, publicKey }: Expected): Offer {
  const offer = OFFER.safeParse(parseJson(text)).data;
  if (!offer) throw new UpdateFailure('the server answers with something else than updates');
  if (!verify(null, signedBytes(offer), readPublicKey(publicKey), Buffer.from(offer.signature, 'base64'))) {
    throw new UpdateFailure('the offered update was not signed by the makers of Tavren Mail');
  }
  if (offer.platform !== platform) throw new UpdateFailure('the offered update is for another system');
  if (offer.channel !== channel) throw new UpdateFailure('the offered update is for another channel');
  return offer;
}
