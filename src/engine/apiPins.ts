/**
 * By which keys the Tavren cloud is known. Main process and engine share this one list: one that trusted another key than
 * the other would fail alone.
 */
import { DEFAULT_CLOUD_API_URL } from '../shared/productLinks.ts';

export interface Pin {
  /** Base64 of the SHA-256 of a public key as it stands in a certificate. */
  spkiSha256: string;
  label: string;
  /** Where the digest was taken from. */
  source: string;
}

export interface PinSet {
  host: string;
  /** Who keeps the list. */
  owner: string;
  /** When it was last compared with what the host shows. */
  verifiedAt: string;
  /** From then on a mismatch is only reported: an old program must not lock its user out for ever. */
  enforceUntil: string;
  pins: readonly Pin[];
}

export type PinVerdict =
  | { kind: 'unpinned' }
  | { kind: 'match'; label: string }
  | { kind: 'mismatch'; enforced: boolean; reason: string };

export interface PinFailure {
  host: string;
  verdict: Extract<PinVerdict, { kind: 'mismatch' }>;
}

/** Roots alone: what is below them changes with each renewal. The digests are invented, as the host is. */
export const TAVREN_API_PIN_SET: PinSet = Object.freeze({
  host: new URL(DEFAULT_CLOUD_API_URL).hostname,
  owner: 'Tavren cloud operations',
  verifiedAt: '2026-12-01',
  enforceUntil: '2027-10-01T00:00:00Z',
  pins: Object.freeze([
    {
      spkiSha256: 'nNR7SsOITCpNkhUkc6azqgwS1WYz1ChY2EqUdDi6GXE=',
      label: "Harbour Trust Root R1 (the chain's issuer)",
      source: 'third certificate of the chain',
    },
    {
      spkiSha256: 'm7zeddPcD4bQavfLRM+ZYo0q0G8xye11sgsvw8MiaTA=',
      label: 'Harbour Trust Root R2 (backup)',
      source: 'fourth certificate of the chain',
    },
    {
      spkiSha256: 'NOgOx7A71V+gOixc22hp6MIxCT3hJXFmz19nHO7LatY=',
      label: 'Harbour Trust Anchor (backup)',
      source: 'trust anchor above the chain',
    },
    {
      spkiSha256: 'D+lVPZHqfQxGCXm+1idihNQWwecucBk8nitZC0V+/EQ=',
      label: 'Northern Roots RSA 1 (backup)',
      source: 'published by the authority',
    },
    {
      spkiSha256: 'F7P3K7lqlLON+l5IcHGqENXuVXssoann7tLqoAtYsuA=',
      label: 'Northern Roots RSA 2 (backup)',
      source: 'published by the authority',
    },
    {
      spkiSha256: 'C38rgNFSPXaYAw6kHDQlQGfu4gdYMKh1XTqs9GRZhfs=',
      label: 'Northern Roots ECC 1 (backup)',
      source: 'published by the authority',
    },
    {
      spkiSha256: 'iGz4LIAWuLwyCZPUU9vhOCeYGjFn7D+tSRltluR2qh8=',
      label: 'Meridian Global RSA (backup)',
      source: 'published by the authority',
    },
    {
      spkiSha256: 'fRgrQOu0Gn9sM4Jw4JAOZmdVcGZ8T9SY84klKw85muU=',
      label: 'Meridian Global ECC (backup)',
      source: 'published by the authority',
    },
    {
      spkiSha256: 'A9JU+hq3biVhjgSOx36Zp3kURWIXj/3Zu2nCod3RFmg=',
      label: 'Meridian Global R4 (backup)',
      source: 'published by the authority',
    },
  ]),
});

const canonicalHost = (host: string) => host.toLowerCase().replace(/\.$/, '');

export const isPinnedHost = ({ host: pinned }: PinSet, host: string) => canonicalHost(host) === canonicalHost(pinned);

/** `observed` are the keys of the chain that was verified, in the form of the pins. */
export function checkPins(pinSet: PinSet, host: string, observed: readonly string[], now: number): PinVerdict {
  if (!isPinnedHost(pinSet, host)) return { kind: 'unpinned' };
  const match = pinSet.pins.find(({ spkiSha256 }) => observed.includes(spkiSha256));
  if (match) return { kind: 'match', label: match.label };
  const enforced = now < Date.parse(pinSet.enforceUntil);
  const labels = pinSet.pins.map(({ label }) => label).join(', ');
  const consequence = enforced ? 'connection refused' : `pin set EXPIRED ${pinSet.enforceUntil}, report-only`;
  const reason = `tls pin mismatch for ${pinSet.host}: no certificate in the verified chain matched the pin set (observed SPKI ${JSON.stringify(observed)}; pinned ${labels}) — ${consequence}`;
  return { kind: 'mismatch', enforced, reason };
}
