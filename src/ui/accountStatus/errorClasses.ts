/** What kind of fault an account's user is told of, and the words for a certificate that is at fault. */
import {
  type FailureKind,
  failureKind,
  likelyKind,
  type TlsFault,
  tlsFault,
  tlsFaultHost,
} from '../../engine/failures.ts';

export {
  PROVIDER_ERROR_PREFIXES,
  stripProviderErrorPrefix,
  TLS_FAULT_MARKERS,
  tlsFaultHost,
} from '../../engine/failures.ts';
/**
 * Each of these is also an AccountHealthKind, which lets classifySyncState report a class directly
 * as the kind of health.
 */
export type ErrorClass = 'tls_error' | 'auth_expired' | 'throttled' | 'offline' | 'config_error';

/**
 * A kind that is left out yields undefined, and classifyErrorMessage then moves on to its next
 * guess. Since busy shares a class with throttled, whoever must word them apart has to ask
 * failureKind again, as classifySyncState does.
 */
const CLASSES: Partial<Record<FailureKind, ErrorClass>> = {
  tls: 'tls_error',
  auth_required: 'auth_expired',
  throttled: 'throttled',
  busy: 'throttled',
  offline: 'offline',
  full: 'config_error',
  not_found: 'config_error',
};

/**
 * Asks likelyKind alone, whereas classifyErrorMessage lets failureKind speak first, so the two
 * need not agree on a message.
 */
export const isTlsFaultMessage = (message: string) => likelyKind(message) === 'tls';

/**
 * The order matters: likelyKind is consulted only when failureKind names a kind without a class,
 * and config_error takes whatever neither can place.
 */
export const classifyErrorMessage = (message: string): ErrorClass =>
  CLASSES[failureKind(message)] ?? CLASSES[likelyKind(message)] ?? 'config_error';

/**
 * Each text holds {where} once, directly after a word and without a space, because tlsHeadline
 * supplies the space together with the host.
 */
const HEADLINES: Record<TlsFault, string> = {
  other_certificate: 'The security certificate{where} doesn’t match the one Tavren Mail trusts',
  no_starttls: 'The mail server{where} refused to start an encrypted connection',
  no_certificate: 'The mail server{where} presented no security certificate at all',
  other_name: 'The security certificate{where} was issued for a different server name',
  expired: 'The mail server’s security certificate{where} has expired',
  not_yet_valid: 'The mail server’s security certificate{where} is not valid yet',
  revoked: 'The mail server’s security certificate{where} has been revoked',
  unknown_issuer: 'The security certificate{where} isn’t from a trusted authority',
  unchecked: 'Tavren Mail couldn’t complete its certificate check{where}, so the connection was refused',
  unknown: 'Tavren Mail couldn’t verify the secure connection{where}',
};

export function tlsHeadline(raw: string): string {
  const host = tlsFaultHost(raw);
  // With the host mail.example, "certificate{where} has expired" becomes "certificate for
  // mail.example has expired"; without a host the mark vanishes and leaves no double space.
  return HEADLINES[tlsFault(raw)].replace('{where}', host ? ` for ${host}` : '');
}

export function tlsAdvice(raw: string): string {
  const host = tlsFaultHost(raw);
  const server = host ? `“${host}”` : 'this mail server';
  return `Signing in again won’t help — this is the server’s certificate, not your password. Mail for this account is paused until the connection to ${server} can be verified. If you did not expect this, treat the network as untrusted and send these details to whoever runs your mail.`;
}
