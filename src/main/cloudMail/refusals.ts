/** What did not work in the cloud, as callers are told. */
import type { PlatformRefusal } from '../../../bridge/cloud.ts';

/** Whoever is asked to wait for longer would keep a letter back for a server's mistake. */
const LONGEST_WAIT_SECONDS = 3600;

/** `detail` is what lies beneath: "no_jwt", "network:timeout"… */
export const refusal = (
  reason: string,
  { detail, retryAfterSeconds }: { detail?: string; retryAfterSeconds?: number | null } = {},
): PlatformRefusal => ({
  ok: false,
  reason,
  ...(detail !== undefined && detail !== reason && { detail }),
  ...(retryAfterSeconds != null && { retryAfterSeconds: Math.min(retryAfterSeconds, LONGEST_WAIT_SECONDS) }),
});
