/** Files on their way to where the user wants them. Some take minutes, which the window tells, and nobody quits unasked. */
import { basename } from 'node:path';
import type { ExportDialogs } from './exportDialogs.ts';

export type SavesUnderWay = ReturnType<typeof createSavesUnderWay>;

/** `tell` gets the names of all that the window shows. */
export function createSavesUnderWay(tell: (names: readonly string[]) => void) {
  const all = new Set<{ name: string; isTold: boolean }>();
  let ended = Promise.withResolvers<void>();
  const tellNames = () => tell([...all].flatMap(({ name, isTold }) => (isTold ? name : [])));

  return {
    names: (): string[] => [...all].map(({ name }) => name),
    /** Settles once nothing is under way any more. */
    ended: (): Promise<void> => ended.promise,

    /** A save begins when its place is chosen. `isTold` is false for one that has its own words in the window. */
    async follow<Deps extends { dialog: ExportDialogs }, Answer>(
      deps: Deps,
      save: (deps: Deps) => Promise<Answer>,
      isTold = true,
    ): Promise<Answer> {
      const own: { name: string; isTold: boolean }[] = [];
      const begin = (name: string) => {
        const begun = { name, isTold };
        if (all.size === 0) ended = Promise.withResolvers();
        own.push(begun);
        all.add(begun);
        tellNames();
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
        return await save({ ...deps, dialog });
      } finally {
        own.forEach((one) => all.delete(one));
        tellNames();
        if (all.size === 0) ended.resolve();
      }
    },
  };
}
