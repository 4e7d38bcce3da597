/** Which signature a provider keeps, and what may be said of a copy: only what the provider itself has confirmed. */
import type { AccountSummary, SendAsIdentity } from '../../accountsHub/accountRecord.ts';
import type { Feedback } from '../../design/FeedbackLine.tsx';
import { bareAddress, type SigTarget } from './signatureTargets.ts';

export interface ServerIdentity {
  address: string;
  /** What the provider last said that it holds. */
  signatureRef?: string;
}

export function serverIdentityOf(
  { email, sendAsIdentities }: AccountSummary,
  target: Exclude<SigTarget, { kind: 'default' }>,
): ServerIdentity | null {
  const wanted = target.kind === 'identity' ? bareAddress(target.address) : undefined;
  const isWanted = ({ address, isDefault }: SendAsIdentity) =>
    wanted === undefined ? isDefault : bareAddress(address) === wanted;
  const identity = sendAsIdentities.find(isWanted) ?? (wanted === undefined ? sendAsIdentities[0] : undefined);
  const address = (identity?.address ?? (target.kind === 'identity' ? target.address : email)).trim();
  return address ? { address, ...(identity?.signatureRef && { signatureRef: identity.signatureRef }) } : null;
}

/** Why the provider of this mailbox takes no signature, or null when it may. */
export function noServerSignatureReason({ oauthProvider, source, writable }: AccountSummary): string | null {
  if (source === 'platform') return 'This mailbox is connected in Tavren, which keeps no signatures.';
  if (writable === false) return 'Tavren Mail can only read this mailbox.';
  if (oauthProvider === 'm365') return 'Microsoft lets no other program set the signature that it keeps.';
  return oauthProvider ? null : 'Its mail server keeps no signatures.';
}

export type ServerSignaturePhase = 'idle' | 'pushing' | 'ok' | 'error' | 'mismatch' | 'unverified';

/** What the provider holds after a write that it accepted, beside what it held before. */
export function readBackPhase(sent: string, before = '', after = ''): ServerSignaturePhase {
  // The same answer as before may be an old one.
  if (after === before) return 'unverified';
  return after === sent ? 'ok' : 'mismatch';
}

export function serverSignatureFeedback(phase: ServerSignaturePhase, reason: string): Feedback | null {
  switch (phase) {
    case 'ok':
      return { isFault: false, text: 'Server signature updated' };
    case 'mismatch':
      return { isFault: true, text: 'The server still reports a different signature.' };
    case 'unverified':
      return {
        isFault: false,
        text: 'The provider took the signature, but the server copy could not be read back to confirm it.',
      };
    case 'error':
      return { isFault: true, text: `The server copy was not changed: ${reason}` };
    case 'idle':
    case 'pushing':
      return null;
  }
}
