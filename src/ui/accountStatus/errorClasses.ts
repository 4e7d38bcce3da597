/** What kind of fault an account's user is told of, and the words for a certificate that is at fault. */
import { failureKind, likelyKind, type FailureKind, TLS_FAULT_MARKERS } from '../../engine/failures.ts';

export { TLS_FAULT_MARKERS };
export type ErrorClass = 'tls_error' | 'auth_expired' | 'throttled' | 'offline' | 'config_error';

const CLASSES: Partial<Record<FailureKind, ErrorClass>> = {
  tls: 'tls_error',
  auth_required: 'auth_expired',
  throttled: 'throttled',
  busy: 'throttled',
  offline: 'offline',
  full: 'config_error',
  not_found: 'config_error',
};

/** What the engine puts before the words of the connection itself. */
export const PROVIDER_ERROR_PREFIXES = [
  'authentication failed or token expired:',
  'network error:',
  'provider rejected the request:',
];

const holdsAny = (text: string, markers: readonly string[]) => markers.some((marker) => text.includes(marker));

export const isTlsFaultMessage = (message: string) => likelyKind(message) === 'tls';

export const classifyErrorMessage = (message: string): ErrorClass =>
  CLASSES[failureKind(message)] ?? CLASSES[likelyKind(message)] ?? 'config_error';

/** An error that was wrapped several times loses every wrapping. */
export function stripProviderErrorPrefix(raw: string): string {
  const text = raw.trim();
  const prefix = PROVIDER_ERROR_PREFIXES.find((known) => text.toLowerCase().startsWith(known));
  return prefix ? stripProviderErrorPrefix(text.slice(prefix.length)) : text;
}

const HOST_PATTERNS = [
  /tls pin mismatch for\s+([\w.-]+)/i,
  /tls handshake with\s+([\w.-]+)/i,
  /(?:no peer certificate chain (?:available )?for|could not extract spki for|pin table for)\s+([\w.-]+)/i,
  /tls pin: refusing to connect to\s+([\w.-]+)/i,
];

export function tlsFaultHost(raw: string): string | null {
  for (const pattern of HOST_PATTERNS) {
    const host = pattern.exec(raw)?.[1]?.replace(/\.+$/, '');
    if (host?.includes('.')) return host;
  }
  return null;
}

/** Claims of the certificate only what the connection's own words say. */
export function tlsHeadline(raw: string): string {
  // The wrapping itself speaks of something that expired.
  const words = stripProviderErrorPrefix(raw).toLowerCase();
  const says = (...markers: string[]) => holdsAny(words, markers);
  const host = tlsFaultHost(raw);
  const where = host ? ` for ${host}` : '';

  if (says('tls pin mismatch')) return `The security certificate${where} doesn’t match the one Tavren Mail trusts`;
  if (says('starttls rejected')) return `The mail server${where} refused to start an encrypted connection`;
  // Without a certificate none of its properties can be at fault.
  if (says('no peer certificate chain')) return `The mail server${where} presented no security certificate at all`;
  if (says('notvalidforname', 'hostname mismatch', 'host name mismatch')) {
    return `The security certificate${where} was issued for a different server name`;
  }
  if (says('certexpired') || (says('certificate') && says('expired'))) {
    return `The mail server’s security certificate${where} has expired`;
  }
  if (says('certnotyetvalid')) return `The mail server’s security certificate${where} is not valid yet`;
  if (says('certrevoked')) return `The mail server’s security certificate${where} has been revoked`;
  if (says('unknownissuer', 'self-signed', 'self signed')) {
    return `The security certificate${where} isn’t from a trusted authority`;
  }
  if (says('tls pin')) {
    return `Tavren Mail couldn’t complete its certificate check${where}, so the connection was refused`;
  }
  return `Tavren Mail couldn’t verify the secure connection${where}`;
}

export function tlsAdvice(raw: string): string {
  const host = tlsFaultHost(raw);
  const server = host ? `“${host}”` : 'this mail server';
  return `Signing in again won’t help — this is the server’s certificate, not your password. Mail for this account is paused until the connection to ${server} can be verified. If you did not expect this, treat the network as untrusted and send these details to whoever runs your mail.`;
}
