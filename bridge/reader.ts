/** What pages ask of the mail on this computer, and what they get. */
import type { AccountId } from '../src/engine/accounts.ts';
import type { OfflineOpFailure } from '../src/engine/events.ts';

export type * from '../src/data/readerPort.ts';
export type * from '../src/data/sendJournal.ts';
export type * from '../src/data/threadLists.ts';

export type EnsureThreadBodiesResult =
  | { ok: true; fetched: number; pending: number }
  | { ok: false; reason: 'unsupported' | 'offline' | 'auth_required' | 'not_found' | 'error'; message: string };

/** Changes made offline that the provider refused for good. */
export type ListOfflineOpsResult =
  | { ok: true; ops: OfflineOpFailure[] }
  | { ok: false; reason: 'no_engine' | 'read_failed'; error: string };

export type DismissOfflineOpResult = { ok: true } | { ok: false; error: string };

export type AccountRoutes = Record<AccountId, { route: 'engine' | 'platform'; writable: boolean }>;
