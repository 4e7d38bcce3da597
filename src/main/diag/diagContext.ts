/** What the routes for diagnostics read of the running program. Nothing of it sends, and nothing of it is a secret. */
import type { AccountSummary } from '../../engine/accounts.ts';
import type { PlatformListResult } from '../accounts/inventory.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import type { SupervisorStatus } from '../engine/supervisor.ts';
import type { LiveReaderHost } from '../reader/liveReaderHost.ts';
import type { DiagRouterImpl } from './router.ts';

export interface DiagAuthState {
  signedIn: boolean;
  platformSessionUsable?: boolean;
  email?: string;
}

export interface DiagFlags {
  engineOAuthRail: boolean;
  requireLiveSource: boolean;
  debugEngineRail: boolean;
  debugPlatformApi: boolean;
}

export interface DiagContext {
  status(): Omit<SupervisorStatus, 'totalRestarts'> & { totalRestarts?: number };
  supervisor: Pick<EngineCommandPort, 'onEvent' | 'sendCommand'>;
  engineRequestId(): number;
  /** Resolves once the engine was asked to start again. */
  engineRestart(): Promise<void>;
  engineLogPath: string;
  reader: Pick<
    LiveReaderHost,
    | 'ensureLive'
    | 'getInitialPage'
    | 'getThreadMessages'
    | 'isLive'
    | 'listThreads'
    | 'openError'
    | 'search'
    | 'sourceMode'
  >;
  folderCounts(): Promise<unknown[]>;
  /** Each fails where it can't be read. None of them answers with an empty list then. */
  accounts: {
    engineList(): Promise<AccountSummary[]>;
    platformList(): Promise<PlatformListResult>;
    nativeList(): AccountSummary[];
  };
  authState(): DiagAuthState;
  appVersion: string;
  /** Epoch milliseconds. */
  startedAtMs: number;
  env: DiagFlags & { dbPath: string; engineBinaryPath: string };
  /** How many confirmations of the user are not used up yet. */
  intentNonceCount(): number;
  /** All mail here is being deleted: nobody may open its files now. */
  isErasing(): boolean;
}

/** Adds the routes of one subject. */
export type DiagHandler = (router: DiagRouterImpl, context: DiagContext) => void;
