/** When a sign-in is renewed, and how long after a failure it is tried again. */

const REFRESH_LEAD_SECONDS = 60;
/** Under every delay, so that a token of a few seconds makes no storm. */
const MIN_REFRESH_DELAY_SECONDS = 5;
const FIRST_RETRY_SECONDS = 5;
const LONGEST_RETRY_SECONDS = 300;

export const renewalDelayMs = (lifetimeSeconds: number): number =>
  Math.max(MIN_REFRESH_DELAY_SECONDS, lifetimeSeconds - REFRESH_LEAD_SECONDS) * 1000;

/** At the end and not before it: until then the token works. */
export const expiryDelayMs = (lifetimeSeconds: number): number =>
  Math.max(MIN_REFRESH_DELAY_SECONDS, lifetimeSeconds) * 1000;

/** The first attempt is 1. */
export const renewalRetryDelaySeconds = (attempt: number): number =>
  Math.min(LONGEST_RETRY_SECONDS, FIRST_RETRY_SECONDS * 2 ** (attempt - 1));
