/** The mail engine of this computer: where its program and its store lie, and how it is started and ended. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Desktop } from '../runtime/desktop.ts';
import { spawnEngine } from './engine/childProcess.ts';
import type { Channels } from './channels/channels.ts';
import { registerEngineRestartChannel, registerOfflineOpsIpc } from './engine/channels.ts';
import { resolveEngineBinary } from './engine/engineBinary.ts';
import { buildOfflineOpsEnginePort } from './engine/offlineOps.ts';
import { StoreKeyCustodian } from './engine/storeKey.ts';
import { EngineSupervisor } from './engine/supervisor.ts';
import { EngineLog } from './engineLog.ts';

/** Longer than the supervisor waits before it ends a stubborn engine by force. A dead disk can hold one longer. */
const LONGEST_END_MS = 6000;

export interface MailEnginePorts {
  desktop: Pick<Desktop, 'isPackaged' | 'keychain' | 'paths' | 'platform'>;
  /** The repository, in development. */
  developmentRoot: string | undefined;
  /** Runs after each start of the engine, which knows no accounts then. */
  replayAccounts(): void;
  /** The engine could not use the store and has begun a new one. */
  onStoreReplaced(): void;
}

export type MailEngine = ReturnType<typeof createMailEngine>;

export function createMailEngine({ desktop, developmentRoot, replayAccounts, onStoreReplaced }: MailEnginePorts) {
  const { isPackaged, keychain, paths, platform } = desktop;
  const storePath = join(paths.userData, 'tavren-mail-store.sqlite');
  const storeKey = new StoreKeyCustodian({
    dir: paths.userData,
    cipher: keychain,
    protectedFiles: [storePath, join(paths.userData, 'tavren-mail-opqueue.sqlite')],
  });
  /** Looked for anew each time: a build or a repair may have brought it since. */
  const findProgram = () =>
    resolveEngineBinary({
      isPackaged,
      resourcesDir: paths.resources,
      developmentRoot,
      platform,
      exists: existsSync,
    });
  const isInstalled = () => {
    try {
      return Boolean(findProgram());
    } catch {
      return false;
    }
  };
  const log = new EngineLog({ dir: paths.logs, fileName: 'engined.log' });
  const supervisor = new EngineSupervisor({
    binaryPath: findProgram,
    dbPath: storePath,
    spawn: spawnEngine,
    log,
    storeKey,
    onSpawned: replayAccounts,
    onStoreReplaced,
  });

  return {
    supervisor,
    storePath,
    storeKey,
    start: () => supervisor.start(),
    registerChannels(channels: Channels): void {
      registerEngineRestartChannel(channels, supervisor);
      const port = buildOfflineOpsEnginePort({
        sendCommand: (command) => supervisor.sendCommand(command),
        nextRequestId: () => supervisor.nextRequestId(),
        // One that has crashed is there, and may hold failures that nobody has seen.
        available: isInstalled,
      });
      registerOfflineOpsIpc(channels, { port });
    },
    /** Resolves when the process is gone, so that quitting leaves none behind. */
    async stop(): Promise<void> {
      supervisor.stop();
      await Promise.race([supervisor.ended(), wait(LONGEST_END_MS, undefined, { ref: false })]);
      log.flush();
    },
  };
}
