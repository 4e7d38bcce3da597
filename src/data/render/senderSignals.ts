/** What a message says of its own sender. All of it can be forged: it is shown, and never a reason to trust. */
import type { EmailAddress } from '../../engine/mail.ts';
import { readInOrder } from '../../shared/readInOrder.ts';

const VERDICTS = ['pass', 'fail', 'softfail', 'neutral', 'none', 'temperror', 'permerror', 'policy'] as const;
export type AuthenticationVerdict = (typeof VERDICTS)[number] | 'unknown';

export interface AuthenticationResults {
  spf: AuthenticationVerdict;
  dkim: AuthenticationVerdict;
  dmarc: AuthenticationVerdict;
}

export function parseAuthenticationResults(header: string | null | undefined): AuthenticationResults {
  const verdictOf = (method: string): AuthenticationVerdict => {
    const [, verdict] =
      new RegExp(`(?:^|[\\s;])${method}\\s*=\\s*(${VERDICTS.join('|')})(?![\\w-])`, 'i').exec(header ?? '') ?? [];
    return (verdict?.toLowerCase() as AuthenticationVerdict | undefined) ?? 'unknown';
  };
  return { spf: verdictOf('spf'), dkim: verdictOf('dkim'), dmarc: verdictOf('dmarc') };
}

/** The name poses as another address than the one that the message comes from. */
export function isSpoofedDisplayName(displayName: string | null | undefined, email: string): boolean {
  // Wide letters look like others, and so does an "@".
  const name = (displayName ?? '').normalize('NFKC').toLowerCase();
  // Word by word: a name may be as long as its sender likes.
  const posed = name.split(/[\s<>"'()[\],;:]+/).filter((word) => /.@[^@]*[^@.]\.[^@.]/.test(word));
  return posed.some((address) => address !== email.trim().toLowerCase());
}

/** So a list tells whose letter it sends on, from its own address: "'anna@harbour.example' via Team". */
const SENT_ON = /^'?[^\s'@]+@[^\s'@]+'? via [^@]+$/i;

/** The name by which a person may be shown; empty where they have none, or one that poses as somebody else's address. */
export function honestName({ display_name: name, email }: EmailAddress): string {
  const shown = readInOrder(name ?? '').trim();
  // The owner of a mailbox in the cloud has its id in place of an address.
  const isPosed = email.includes('@') && isSpoofedDisplayName(shown, email);
  return isPosed && !SENT_ON.test(shown) ? '' : shown;
}

/** The same for somebody to write to: that is the list, and not whose letter it once sent on. */
export function recipientName(person: EmailAddress): string {
  const name = honestName(person);
  return SENT_ON.test(name) ? '' : name;
}

const domainOf = (email: string) =>
  email
    .slice(email.lastIndexOf('@') + 1)
    .trim()
    .toLowerCase();

/** Whether someone outside the user's own domains writes. Nobody is outside while those are unknown. */
export function assessExternalSender(email: string, ownAddresses: readonly string[]): boolean {
  const own = ownAddresses.map(domainOf).filter(Boolean);
  return own.length > 0 && !own.includes(domainOf(email));
}
