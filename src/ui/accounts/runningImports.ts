/** Imports of mail go on when their dialog is closed: here they are found again, and their end is told. */
import type { AccountId } from '../../engine/accounts.ts';
import { createStore } from '../createStore.ts';
import { shownFailure } from '../shownFailure.ts';
import { toasts } from '../toast/toasts.ts';
import { type ImportCounts, type ImportProgressTick, WantedEnd } from './importProgress.ts';
import type { ImportRunner, StartImport } from './importRunner.ts';
import type { ImportSource } from './importSource.ts';

export interface RunningImport {
  source: ImportSource;
  /** Undefined until the engine has told something. */
  lastTick: ImportProgressTick | undefined;
  /** For one more viewer, whose leaving ends nothing. */
  watch(): ImportRunner;
}

/** Whoever waited for hours may be elsewhere at the moment of the end. */
const LASTING = { durationMs: Infinity };

const running = createStore<ReadonlyMap<AccountId, RunningImport>>(new Map());
export const runningImports = { snapshot: running.snapshot, subscribe: running.subscribe };

function change(accountId: AccountId, entry: RunningImport | undefined): void {
  const imports = new Map(running.snapshot());
  if (entry) imports.set(accountId, entry);
  else imports.delete(accountId);
  running.set(imports);
}

export function keepingImports(accountId: AccountId, mailbox: string, start: StartImport): StartImport {
  return async (source) => {
    const runner = await start(source);
    const viewers = new Set<object>();
    const watch = (): ImportRunner => {
      const viewer = {};
      viewers.add(viewer);
      return { ...runner, dispose: () => void viewers.delete(viewer) };
    };
    let entry: RunningImport = { source, lastTick: undefined, watch };
    change(accountId, entry);
    runner.subscribe((lastTick) => change(accountId, (entry = { ...entry, lastTick })));

    const end = (tell: () => void) => {
      change(accountId, undefined);
      if (viewers.size === 0) tell();
      runner.dispose?.();
    };
    runner.done.then(
      (counts) => end(() => toasts.success(`Import into ${mailbox} complete: ${countsText(counts)}.`, LASTING)),
      (error: unknown) =>
        end(() => {
          const reason = shownFailure(error, 'no reason was given');
          if (error instanceof WantedEnd) toasts.info(reason, LASTING);
          else toasts.danger(`The import into ${mailbox} ended early. ${reason}`, LASTING);
        }),
    );
    return watch();
  };
}

const countsText = ({ imported, skipped, failed }: ImportCounts) =>
  `${imported} imported, ${skipped} skipped, ${failed} failed`;
