/** Tells a send that failed for want of a connection from one that must not be tried again by itself. */

const MAY_HAVE_LEFT = ['[send-uncertain]', 'post_transport', 'post_send'];
/** A time-out, too many requests, and gateways without the server behind them: all of them pass. */
const PASSING_STATUS = /^http_(?:408|429|502|503|504)(?!\d)/;

export function isConnectivityFailure(reason: unknown): boolean {
  if (typeof reason !== 'string' || MAY_HAVE_LEFT.some((sign) => reason.includes(sign))) return false;
  return (
    reason.startsWith('network:') ||
    reason === 'pre_transport' ||
    reason === 'engine_unavailable' ||
    PASSING_STATUS.test(reason)
  );
}
