/** What pages may ask of the mail engine itself. */
import { IPC } from '../../../bridge/channels.ts';
import type { Channels } from '../channels/channels.ts';
import { eraseSendBarrierHeld } from '../letters/eraseSendBarrier.ts';
import { dismissOfflineOp, listOfflineOps, type OfflineOpsEnginePort } from './offlineOps.ts';
import type { EngineSupervisor } from './supervisor.ts';
import type { createEnsureThreadBodiesHandler } from './threadBodies.ts';

export interface OfflineOpsIpcDeps {
  port?: OfflineOpsEnginePort;
}

/**
 * Both channels are registered even without a port. It is passed on as it is, so listOfflineOps
 * and dismissOfflineOp have to deal with its absence.
 */
export function registerOfflineOpsIpc(channels: Channels, { port }: OfflineOpsIpcDeps): void {
  channels.handle(IPC.offlineOpsList, () => listOfflineOps(port));
  channels.handle(IPC.offlineOpsDismiss, (_event, accountId, opId) => dismissOfflineOp(port, accountId, opId));
}

/** Also where it had given up. */
export function startAnew(supervisor: Pick<EngineSupervisor, 'stop' | 'reset' | 'start'>): void {
  // Its files are being deleted, and then it starts by itself.
  if (eraseSendBarrierHeld()) return;
  // The three calls follow each other directly, and none of their results is looked at.
  supervisor.stop();
  supervisor.reset();
  supervisor.start();
}

export function registerEngineRestartChannel(
  channels: Channels,
  supervisor: Parameters<typeof startAnew>[0],
  unlockAgain: () => Promise<void>,
): void {
  channels.handle(IPC.engineRestart, async () => {
    // If unlocking fails, the page's request fails with it and the engine is left as it was.
    await unlockAgain();
    // While the erase barrier is held this does nothing, yet the page's request still succeeds.
    startAnew(supervisor);
  });
}

export function registerThreadBodiesChannel(
  channels: Channels,
  ensureThreadBodies: ReturnType<typeof createEnsureThreadBodiesHandler>,
): void {
  // Only the thread's id is passed on, and the page gets the handler's own result.
  channels.handle(IPC.ensureThreadBodies, (_event, threadId) => ensureThreadBodies(threadId));
}
