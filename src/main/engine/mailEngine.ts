/** The mail engine of this computer: where its program and its store lie, and how it is started and ended. */
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { LetterName } from '../../engine/events.ts';
import { encodeJsonFrame } from '../../engine/frames.ts';
import { QUEUE_FILE, SURVIVORS_SUFFIX } from '../../engine/storeFiles.ts';
import type { Desktop } from '../../runtime/desktop.ts';
import { EMBEDDINGS_FILE, LETTER_FOLDERS } from '../secrets/encryptedMail.ts';
import { spawnEngine } from './childProcess.ts';
import type { Channels } from '../channels/channels.ts';
import { registerEngineRestartChannel, registerOfflineOpsIpc, startAnew } from './channels.ts';
import { resolveEngineBinary } from './engineBinary.ts';
import { buildOfflineOpsEnginePort } from './offlineOps.ts';
import { StoreKeyCustodian } from '../secrets/storeKey.ts';
import { EngineSupervisor } from './supervisor.ts';
import { EngineLog } from '../logs/engineLog.ts';

/** Longer than the supervisor waits before it ends a stubborn engine by force. A dead disk can hold one longer. */
const LONGEST_END_MS = 6000;
/** Mostly a moment. A damaged store is examined first. */
const LONGEST_FAREWELL_MS = 60_000;

export interface MailEnginePorts {
  desktop: Pick<Desktop, 'isPackaged' | 'keychain' | 'paths' | 'platform' | 'unlockAgain'>;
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
  const databases = [storePath, join(paths.userData, QUEUE_FILE)];
  const survivors = databases.map((path) => path + SURVIVORS_SUFFIX);
  const storeKey = new StoreKeyCustodian({
    dir: paths.userData,
    cipher: keychain,
    protectedFiles: [...databases, ...survivors, join(paths.userData, EMBEDDINGS_FILE)],
    sealedFolders: LETTER_FOLDERS.map((name) => join(paths.userData, name)),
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
    logPath: log.path,
    /** Empty where there is none. */
    programPath(): string {
      try {
        return findProgram();
      } catch {
        return '';
      }
    },
    storeKey,
    start: () => supervisor.start(),
    /** The keychain is there after all. */
    startUnlocked(): void {
      if (supervisor.status().phase === 'failed') startAnew(supervisor);
    },
    registerChannels(channels: Channels): void {
      registerEngineRestartChannel(channels, supervisor, desktop.unlockAgain);
      const port = buildOfflineOpsEnginePort({
        sendCommand: (command) => supervisor.sendCommand(command),
        nextRequestId: () => supervisor.nextRequestId(),
        // One that has crashed is there, and may hold failures that nobody has seen.
        available: isInstalled,
      });
      registerOfflineOpsIpc(channels, { port });
    },
    /**
     * Between the end of the engine and the deletion of its files: has written down what survives that, which the next
     * engine takes up. Answers whether it could.
     */
    async writeSurvivors(openLetters: readonly LetterName[]): Promise<boolean> {
      if (!storeKey.load().ok) {
        // Nobody can read them any more, and they would keep a new key from being made.
        for (const path of survivors) rmSync(path, { force: true });
        return false;
      }
      const child = spawnEngine(findProgram(), ['--db', storePath, '--survivors']);
      const ended = new Promise<boolean>((done) => {
        child.once('exit', (code) => done(code === 0));
        child.on('error', () => done(false));
      });
      child.stderr?.on('data', (chunk) => log.write(chunk));
      const key = storeKey.bootstrapFrame();
      child.stdin?.write(key, () => key.fill(0));
      child.stdin?.write(encodeJsonFrame(openLetters));
      const isWritten = await Promise.race([ended, wait(LONGEST_FAREWELL_MS, false, { ref: false })]);
      if (isWritten) return true;
      child.kill('SIGKILL');
      await ended;
      // Where the file itself is gone, an earlier erase has left them, and there is nothing else.
      for (const path of databases.filter(existsSync)) rmSync(path + SURVIVORS_SUFFIX, { force: true });
      return false;
    },
    /** Resolves when the process is gone, so that quitting leaves none behind. */
    async stop(): Promise<void> {
      supervisor.stop();
      await Promise.race([supervisor.ended(), wait(LONGEST_END_MS, undefined, { ref: false })]);
      // Its last words may still lie in the pipe, and with them a sign-in that was just renewed.
      await wait(0);
      log.flush();
    },
  };
}
