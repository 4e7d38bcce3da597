/** What the connection's line says, in one place: of all that may be wrong at once it names what the user can rely on. */
import type { TavrenSessionLapse } from '../../../bridge/auth.ts';
import { isBeingRetried } from '../tavrenSession/tavrenSession.ts';
import type { ConnectionState } from './readThroughConnection.ts';

export type BannerState = 'offline' | 'reconnecting' | 'unreachable' | 'rejected';

export interface BannerFacts {
  lapse: TavrenSessionLapse | null;
  connection: ConnectionState;
  /** Mailboxes that are read through the cloud; unknown counts as some. */
  hasPlatformAccounts: boolean | undefined;
  /** The session was there, and the main process has said since that it is gone. */
  isSignedOut: boolean;
}

export function bannerStateOf({
  lapse,
  connection,
  hasPlatformAccounts,
  isSignedOut,
}: BannerFacts): BannerState | null {
  // Without a network nobody can sign in, and every renewal fails: it explains the rest.
  if (connection === 'offline') return 'offline';
  if (lapse) return isBeingRetried(lapse) ? 'unreachable' : 'rejected';
  if (isSignedOut) return 'rejected';
  // Without such a mailbox nothing would ever tell that the connection is back.
  return connection === 'reconnecting' && hasPlatformAccounts !== false ? 'reconnecting' : null;
}

/** In local time, as HH:MM. */
export function formatLastTry(atMs: number): string {
  const at = new Date(atMs);
  return [at.getHours(), at.getMinutes()].map((part) => String(part).padStart(2, '0')).join(':');
}
