/*
 * Turns each kind of connector error into words for the user, preferring the error's own message
 * for two kinds.
 */
import type { ConnectorError } from '../../connector/connector.ts';

/** Why the assistant has no answer, in a sentence or two. */
export function assistantFailureText(error: ConnectorError): string {
  switch (error.kind) {
    case 'unauthorized':
      return 'Your session expired. Sign in again.';
    case 'forbidden':
      return `This needs the ${error.missing} entitlement, which isn’t active.`;
    case 'rate_limited':
      return 'Tavren is catching up. Try again in a moment.';
    case 'upstream':
      // An empty message also gets the fallback, which ?? would let through.
      return error.message || 'Tavren can’t be reached right now.';
    case 'invalid_request':
      return error.message || 'That request wasn’t valid.';
  }
}
