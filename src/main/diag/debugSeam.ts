/** The main window as the routes for diagnostics see it. Pictures of it are mail in the clear: only their owner can read them. */
import { chmodSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { AppWindow } from '../../runtime/desktop.ts';
import { writeFileAtomicallySync } from '../files/atomicWrite.ts';
import type { ConsoleRingBuffer } from '../logs/consoleBuffer.ts';
import { readMainLogTee } from '../logs/mainLog.ts';
import { captureAfterPaintedFrame } from './capturePaintedFrame.ts';
import { capDiagEvalResult, type DebugSeam } from './handlers/debug.ts';
import { WHILE_ERASING } from './handlers/engineAnswer.ts';
import { SCREENSHOTS_FOLDER } from './screenshots.ts';
import type { UiStateStore } from './uiStateSnapshot.ts';

/**
 * Trimming counts only names that end in .png. With 20 or fewer nothing is removed, and a 21st
 * costs the oldest one.
 */
const MOST_SCREENSHOTS = 20;
export const DIAG_EVAL_TIMEOUT_MS = 5000;

export interface DebugSeamPorts {
  userData: string;
  mainWindow(): AppWindow | null;
  console: ConsoleRingBuffer;
  uiState: Pick<UiStateStore, 'latest'>;
  /**
   * When false, the returned object has no evalJs key at all, not one that refuses.
   */
  mayRunCode: boolean;
  /** No picture of it may stay. */
  isErasedMailInSight(): boolean;
  now?(): number;
}

/** A PNG says its size in its first bytes. */
const sizeOf = (png: Buffer) => ({ width: png.readUInt32BE(16), height: png.readUInt32BE(20) });

export function createDebugSeam(ports: DebugSeamPorts): DebugSeam {
  const { userData, console: lines, uiState, mayRunCode, now = Date.now } = ports;
  const folder = join(userData, SCREENSHOTS_FOLDER);

  // Asks for the window anew at each use, since it may have been closed or replaced since the last
  // call.
  function mainWindow(): AppWindow {
    const window = ports.mainWindow();
    if (!window || window.isDestroyed()) throw new Error('no_window');
    return window;
  }
  const capture = async () => captureAfterPaintedFrame(mainWindow().contents);

  // A failure in here stays here, so the picture already written is still answered with its path.
  function trim(): void {
    try {
      const shots = readdirSync(folder).filter((name) => name.endsWith('.png'));
      // Sorted as text, which is also the order of time while the millisecond counts have equally
      // many digits. Of 23 pictures, slice(0, -20) gives the 3 oldest.
      for (const name of shots.sort().slice(0, -MOST_SCREENSHOTS)) rmSync(join(folder, name), { force: true });
    } catch {
      // The next one tries again.
    }
  }

  return {
    async saveScreenshot() {
      const png = await capture();
      // Looked at after the capture, because waiting for it takes time in which erasing may begin.
      // Nothing is on the disk yet.
      if (ports.isErasedMailInSight()) throw new Error(WHILE_ERASING);
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      // mkdirSync leaves the mode of a folder that already exists as it was, so it is set again
      // each time.
      chmodSync(folder, 0o700);
      const path = join(folder, `shot-${now()}.png`);
      writeFileAtomicallySync(path, png, { mode: 0o600 });
      trim();
      return { path, bytes: png.length, ...sizeOf(png) };
    },
    async screenshotDataUrl() {
      // Nothing is written to disk here. The byte count is that of the PNG, not of the longer
      // base64 text.
      const png = await capture();
      return { dataUrl: `data:image/png;base64,${png.toString('base64')}`, bytes: png.length, ...sizeOf(png) };
    },
    consoleTail: (count) => lines.tail(count),
    mainLogTail: readMainLogTee,
    uiState: uiState.latest,
    openDevTools: () => mainWindow().openDevTools(),
    closeDevTools: () => mainWindow().closeDevTools(),
    ...(mayRunCode && {
      evalJs: async (code: string) =>
        capDiagEvalResult(await mainWindow().contents.runBeside(code, DIAG_EVAL_TIMEOUT_MS)),
    }),
  };
}
