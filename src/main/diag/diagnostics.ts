/** Opens the port for others where they may look in. Nothing of that port is loaded while it stays closed. */
import { join } from 'node:path';
import type { AccountSummary } from '../../engine/accounts.ts';
import { failureText } from '../../shared/failureText.ts';
import type { AppWindow, Desktop, Unsubscribe } from '../../runtime/desktop.ts';
import type { CloudSignIn } from '../auth/cloudSignIn.ts';
import type { CloudAccounts } from '../cloudAccounts/cloudAccounts.ts';
import type { MailEngine } from '../engine/mailEngine.ts';
import type { MailToolRunner } from '../auth/toolRequest.ts';
import type { MailReader } from '../reader/mailReader.ts';
import type { Admission } from './admission.ts';
import { ConsoleRingBuffer } from '../logs/consoleBuffer.ts';
import type { ControlPlane } from './controlPlane.ts';
import type { DiagFlags } from './diagContext.ts';
import { HANDSHAKE_FILE, removeHandshakeFile } from './handshake.ts';
import type { CalendarSeam } from './handlers/dryRun.ts';
import type { UiStateStore } from './uiStateSnapshot.ts';

export interface DiagnosticsPorts {
  desktop: Pick<Desktop, 'isPackaged' | 'paths'>;
  env: NodeJS.ProcessEnv;
  admission: Admission;
  version: string;
  engine: MailEngine;
  reader: Pick<MailReader, 'store'>;
  cloud: Pick<CloudSignIn, 'api' | 'runtime'>;
  cloudAccounts: Pick<CloudAccounts, 'isWished' | 'source'>;
  /** Throws where the file can't be read. */
  nativeAccounts(): AccountSummary[];
  flags(): DiagFlags;
  calendars: CalendarSeam;
  intentCount(): number;
  isErasing(): boolean;
  isErasedMailInSight(): boolean;
  /** The assistant's. */
  tools: MailToolRunner;
  mainWindow(): AppWindow | null;
  uiState: UiStateStore;
}

/** In characters. */
const LONGEST_LINE = 8192;
/** A copy: a mere part would keep all of a long text in memory. */
const cut = (text: string) =>
  text.length > LONGEST_LINE ? `${Buffer.from(text.slice(0, LONGEST_LINE)).toString()}…` : text;

export function createDiagnostics(ports: DiagnosticsPorts) {
  const { admission, env } = ports;
  const { isPackaged, paths } = ports.desktop;
  const startedAtMs = Date.now();
  const windowLines = new ConsoleRingBuffer();
  let plane: ControlPlane | undefined;

  async function load(): Promise<ControlPlane> {
    const [{ ControlPlane }, { createDebugSeam }, { createDiagContext }, { EngineLog }] = await Promise.all([
      import('./controlPlane.ts'),
      import('./debugSeam.ts'),
      import('./runningProgram.ts'),
      import('../logs/engineLog.ts'),
    ]);
    const { debug, eval: mayRunCode, writes } = admission.tiers();
    // Of its own: whoever knocks must not push out what the engine says.
    const log = new EngineLog({ dir: paths.logs, fileName: 'diag.log' });
    return new ControlPlane({
      ctx: createDiagContext({ ...ports, startedAtMs }),
      isPackaged,
      env,
      userDataDir: paths.userData,
      log: { note: (line) => log.write(`[${new Date().toISOString()}] ${line}\n`) },
      packagedConsent: admission.hasConsent(),
      railPlatformApi: ports.cloud.api,
      calendarSource: ports.calendars,
      debug: debug
        ? createDebugSeam({
            userData: paths.userData,
            mainWindow: ports.mainWindow,
            console: windowLines,
            uiState: ports.uiState,
            mayRunCode,
            isErasedMailInSight: ports.isErasedMailInSight,
          })
        : null,
      mailAct: writes ? ports.tools : null,
    });
  }

  return {
    async start(): Promise<void> {
      try {
        // One that was killed could not take it along.
        removeHandshakeFile(join(paths.userData, HANDSHAKE_FILE));
        if (!admission.isOpen()) return;
        plane = await load();
        await plane.start();
      } catch (error) {
        console.warn(`[tavren-mail][diag] not started: ${failureText(error, 'unknown error')}`);
      }
    },
    stop: (): void => plane?.stop(),

    /** Its console can carry mail, so it is heard only where somebody may read it. */
    followWindow: ({ contents }: AppWindow): Unsubscribe =>
      admission.isWindowWatched()
        ? contents.on('console', (line) => windowLines.push({ ts: Date.now(), ...line, message: cut(line.message) }))
        : () => {},
  };
}
