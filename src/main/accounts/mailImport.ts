/** Lets the user bring old mail into an account. The engine does the work; its progress reaches the page as events. */
import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import type { CancelImportResult, ImportSourceSelection, StartImportResult } from '../../../bridge/accounts.ts';
import { IPC } from '../../../bridge/channels.ts';
import { isFilledText } from '../../../bridge/values.ts';
import { isPlatformShapedAccountId, type AccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import type { Dialogs } from '../../runtime/desktop.ts';
import { failureText } from '../../shared/failureText.ts';
import type { Channels } from '../channels/channels.ts';
import { unexpectedAnswer } from '../engine/ports.ts';
import type { PathNotice } from '../settings/pathNotice.ts';
import type { EngineInventoryPort } from './inventory.ts';

export interface ImportEnginePort {
  available(): boolean;
  nextRequestId(): number;
  /** Returns at once: an import may take hours. */
  dispatchStartImport(request: { requestId: number; accountId: AccountId; source: string }): void;
  cancelImport(request: { requestId: number; accountId: AccountId }): Promise<CancelImportResult>;
  /** Into the mailboxes of one person there. Null when it does not say. */
  importedIntoCloud(request: { requestId: number; person: string }): Promise<number | null>;
}

export interface ImportEngine extends EngineInventoryPort {
  /** Resolves once the engine's process that is there now, if any, has gone. */
  ended(): Promise<void>;
}

export interface ImportReports {
  /** Shows an event of our own to the window. */
  publish(event: EngineEvent): void;
  logError(line: string): void;
  /** What is not here as a whole: whoever deletes the old file would lose the rest. */
  unfinished: Pick<PathNotice, 'add' | 'remove'>;
}

const ENGINE_ENDED =
  'The mail engine stopped before the import was complete. Import the same mail again to go on where it stopped.';

export function buildImportEnginePort(
  engine: ImportEngine,
  { publish, logError, unfinished }: ImportReports,
): ImportEnginePort {
  /** Says what the engine can't say any more. The page begins to listen once it has the answer to its start. */
  const reportEnd = (requestId: number) =>
    void setImmediate(publish, { event: 'task_result', request_id: requestId, ok: false, error: ENGINE_ENDED });

  return {
    available: () => engine.available(),
    nextRequestId: () => engine.nextRequestId(),
    dispatchStartImport({ requestId, accountId, source }) {
      unfinished.add(source);
      const stopListening = engine.onEvent((event) => {
        if (event.event !== 'task_result' || event.request_id !== requestId) return;
        stopListening();
        // An engine that is being stopped ends it before its end.
        if (engine.available()) unfinished.remove(source);
      });
      let isHandedOver = false;
      // Of an import that has ended by then, nobody waits for the end any more.
      void engine.ended().then(() => reportEnd(requestId));
      engine
        .sendCommand({ command: 'start_import', request_id: requestId, account_id: accountId, source })
        .catch((error: unknown) => {
          // Later it only says that nobody waits for the end of the import any more.
          if (isHandedOver) return;
          const detail = failureText(error, 'unknown error');
          logError(
            `[accountsIpc] start_import request_id=${requestId} was ACCEPTED to the renderer but never reached the engine: ${detail}`,
          );
          reportEnd(requestId);
        });
      setImmediate(() => (isHandedOver = true));
    },
    async cancelImport({ requestId, accountId }) {
      const answer = await engine.sendCommand({
        command: 'cancel_import',
        request_id: requestId,
        account_id: accountId,
      });
      if (answer.event !== 'task_result') return { ok: false, error: unexpectedAnswer(answer) };
      return answer.ok ? { ok: true } : { ok: false, error: failureText(answer.error, 'cancel_import failed') };
    },
    async importedIntoCloud({ requestId, person }) {
      const answer = await engine
        .sendCommand({ command: 'list_only_here', request_id: requestId, person })
        .catch(() => null);
      return answer?.event === 'only_here' ? answer.imported_into_cloud : null;
    },
  };
}

const NO_ACCOUNT = 'Nothing to import into: missing account. Choose the mailbox that the mail belongs to.';
const NO_SOURCE = 'Nothing to import: missing source. Choose a file or a folder.';
const IN_CLOUD = 'Mail can be imported only into mailboxes on this device, and this one lies in the Tavren cloud.';
const SWITCH_FIRST = ' “Switch to on-device” in Settings › Accounts brings it here.';
const NO_ENGINE = 'Mail engine unavailable. Try again in a moment.';

export interface MailImportPorts {
  /** Whether a mailbox in the cloud can be moved onto this device. */
  canMoveHere?(accountId: AccountId): boolean;
  /** Whose mailboxes in the cloud show here; empty for nobody's. */
  cloudUser?(): string;
  engine?: ImportEnginePort | undefined;
  showOpenDialog?: Dialogs['showOpenDialog'];
  isDirectory?(path: string): Promise<boolean>;
}

export function createMailImport(ports: MailImportPorts) {
  const { canMoveHere, cloudUser, engine, showOpenDialog, isDirectory = isFolder } = ports;
  return {
    async pickImportSource(kind?: unknown): Promise<ImportSourceSelection | null> {
      const files = kind !== 'folder';
      const chosen = await showOpenDialog?.({
        title: files ? 'Choose mail to import' : 'Choose a folder of mail to import',
        message: files
          ? 'Pick an mbox or .eml file, or a maildir / folder of .eml files.'
          : 'Pick a maildir, or a folder of .eml or mbox files.',
        files,
        folders: true,
        ...(files && {
          // Mail programs keep an mbox also under a folder's bare name, such as "Inbox".
          filters: [
            { name: 'All files', extensions: ['*'] },
            { name: 'Mail', extensions: ['mbox', 'eml', 'mbx'] },
          ],
        }),
      }).catch(() => null);
      const path = chosen?.[0];
      if (!isFilledText(path)) return null;
      // The engine judges a bad path itself.
      return { path, label: basename(path), isDirectory: await isDirectory(path).catch(() => false) };
    },

    startImport(accountId: unknown, source: unknown): StartImportResult {
      if (!isFilledText(accountId)) return { accepted: false, error: NO_ACCOUNT };
      if (!isFilledText(source)) return { accepted: false, error: NO_SOURCE };
      if (isPlatformShapedAccountId(accountId)) {
        return { accepted: false, error: IN_CLOUD + (canMoveHere?.(accountId) ? SWITCH_FIRST : '') };
      }
      if (!engine?.available()) return { accepted: false, error: NO_ENGINE };
      const requestId = engine.nextRequestId();
      engine.dispatchStartImport({ requestId, accountId, source });
      return { accepted: true, requestId };
    },

    async cancelImport(accountId: unknown): Promise<CancelImportResult> {
      if (!isFilledText(accountId)) return { ok: false, error: NO_ACCOUNT };
      if (!engine?.available()) return { ok: false, error: NO_ENGINE };
      try {
        return await engine.cancelImport({ requestId: engine.nextRequestId(), accountId });
      } catch (error) {
        return { ok: false, error: failureText(error, 'engine cancel_import dispatch failed') };
      }
    },

    async importedIntoCloud(): Promise<number | null> {
      if (!engine?.available()) return null;
      return engine.importedIntoCloud({ requestId: engine.nextRequestId(), person: cloudUser?.() ?? '' });
    },
  };
}

const isFolder = async (path: string) => (await stat(path)).isDirectory();

export function registerMailImportChannels(channels: Channels, ports: MailImportPorts): void {
  const { pickImportSource, startImport, cancelImport, importedIntoCloud } = createMailImport(ports);
  channels.handle(IPC.accountsPickImportSource, (_event, kind) => pickImportSource(kind));
  channels.handle(IPC.accountsStartImport, (_event, accountId, source) => startImport(accountId, source));
  channels.handle(IPC.accountsCancelImport, (_event, accountId) => cancelImport(accountId));
  channels.handle(IPC.accountsImportedIntoCloud, importedIntoCloud);
}
