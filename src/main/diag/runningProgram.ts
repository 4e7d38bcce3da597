/** The running program, as the routes for diagnostics read it. */
import { setTimeout as wait } from 'node:timers/promises';
import type { AccountSummary } from '../../engine/accounts.ts';
import type { PlatformListResult } from '../accounts/inventory.ts';
import { startAnew } from '../engine/channels.ts';
import type { DiagContext } from './diagContext.ts';
import type { DiagnosticsPorts } from './diagnostics.ts';

/** Whoever looks in because the engine hangs is to hear that soon. */
const LONGEST_LIST_MS = 5000;

/**
 * The version, start time and engine log path are read once here, whereas `status`, `folderCounts`
 * and `env` ask anew on every use, so a route sees the engine as it is then.
 */
export function createDiagContext(ports: DiagnosticsPorts & { startedAtMs: number }): DiagContext {
  const { engine, reader, cloud, cloudAccounts, flags } = ports;
  const { supervisor } = engine;

  // Takes the undefined of the timer as the sign that the engine kept silent. Losing the race
  // doesn't withdraw the command; its answer is merely no longer waited for here. The timer is not
  // cancelled when the engine wins, so `ref: false` keeps it from holding the process open for up
  // to 5 seconds.
  async function engineList(): Promise<AccountSummary[]> {
    const answer = await Promise.race([
      supervisor.sendCommand({ command: 'list_accounts', request_id: supervisor.nextRequestId() }),
      wait(LONGEST_LIST_MS, undefined, { ref: false }),
    ]);
    if (!answer) throw new Error(`list_accounts failed: no answer within ${LONGEST_LIST_MS} ms`);
    if (answer.event === 'accounts') return answer.accounts;
    // An answer of another kind becomes an error that names its event, so callers get a list or a
    // throw.
    const why = answer.event === 'error' ? answer.message : `unexpected event '${answer.event}'`;
    throw new Error(`list_accounts failed: ${why}`);
  }

  // A failed read with reason `no_jwt` passes through even if the cloud isn't wished for; other
  // failures then become an empty list.
  async function platformList(): Promise<PlatformListResult> {
    const read = await cloudAccounts.source.listResult();
    // The cloud isn't asked for mailboxes that nobody wants here, which is no failure.
    const isUnasked = !read.ok && read.reason !== 'no_jwt' && !cloudAccounts.isWished();
    return isUnasked ? { ok: true, accounts: [] } : read;
  }

  return {
    status: () => supervisor.status(),
    supervisor,
    engineRequestId: () => supervisor.nextRequestId(),
    engineRestart: async () => startAnew(supervisor),
    engineLogPath: engine.logPath,
    reader: reader.store(),
    folderCounts: () => reader.store().folderCounts(),
    accounts: { engineList, platformList, nativeList: ports.nativeAccounts },
    authState: cloud.runtime.authState,
    appVersion: ports.version,
    startedAtMs: ports.startedAtMs,
    // A getter, since `flags()` and the engine's path may give something else at the next read.
    get env() {
      return { ...flags(), dbPath: engine.storePath, engineBinaryPath: engine.programPath() };
    },
    intentNonceCount: ports.intentCount,
    isErasing: ports.isErasing,
  };
}
