/** Files on their way to where the user wants them. Some take minutes, which the window tells, and nobody quits unasked. */
import { basename } from 'node:path';
import type { FilesBeingSaved } from '../../../bridge/export.ts';
import type { ExportDialogs } from './exportDialogs.ts';

export type SavesUnderWay = ReturnType<typeof createSavesUnderWay>;

export function createSavesUnderWay(tell: (files: FilesBeingSaved) => void) {
  const all = new Set<{ name: string; isTold: boolean; outcome: Promise<boolean> }>();
  const snapshot = (): FilesBeingSaved => ({
    count: all.size,
    told: [...all].flatMap(({ name, isTold }) => (isTold ? name : [])),
  });
  const tellAll = () => tell(snapshot());

  return {
    snapshot,
    names: (): string[] => [...all].map(({ name }) => name),
    /** Settles once nothing is under way any more: whether all that was lies on the disk. */
    async ended(): Promise<boolean> {
      let isWell = true;
      while (all.size > 0) {
        const outcomes = await Promise.all(Array.from(all, ({ outcome }) => outcome));
        isWell &&= !outcomes.includes(false);
      }
      return isWell;
    },

    /** A save begins when its place is chosen. `isTold` is false for one that has its own words in the window. */
    async follow<Deps extends { dialog: ExportDialogs }, Answer extends { ok: boolean }>(
      deps: Deps,
      save: (deps: Deps) => Promise<Answer>,
      isTold = true,
    ): Promise<Answer> {
      const outcome = Promise.withResolvers<boolean>();
      let isSaved = false;
      const begin = (name: string) => {
        all.add({ name, isTold, outcome: outcome.promise });
        tellAll();
      };
      const { showSaveDialog, showOpenDialog } = deps.dialog;
      const dialog: ExportDialogs = {
        async showSaveDialog(options) {
          const path = await showSaveDialog(options);
          if (path) begin(basename(path));
          return path;
        },
        async showOpenDialog(options) {
          const paths = await showOpenDialog(options);
          if (paths?.[0]) begin(`Files in ${basename(paths[0])}`);
          return paths;
        },
      };
      try {
        const answer = await save({ ...deps, dialog });
        isSaved = answer.ok;
        return answer;
      } finally {
        for (const one of all) if (one.outcome === outcome.promise) all.delete(one);
        tellAll();
        outcome.resolve(isSaved);
      }
    },
  };
}
