/** What the Digest says when the assistant has nothing to show. */
import type { ConnectorError } from '../../connector/connector.ts';
import type { Entitlement } from '../../connector/session.ts';

/**
 * Being a Record over Entitlement, this stops compiling when an entitlement is added without a
 * name here.
 */
export const PLATFORM_NAMES: Record<Entitlement, string> = { tavren: 'Tavren', ostrel: 'Ostrel', kelvo: 'Kelvo' };

/**
 * The switch has no default, so each kind needs its own case; only the last two pass the
 * connector's message through unchanged.
 */
export function briefFailureText(error: ConnectorError): string {
  switch (error.kind) {
    case 'unauthorized':
      return 'Your session expired. Sign in again.';
    case 'forbidden':
      return `This needs the ${error.missing} entitlement, which isn’t active.`;
    case 'rate_limited':
      return 'Tavren is catching up. Try again in a moment.';
    case 'upstream':
    case 'invalid_request':
      return error.message;
  }
}
