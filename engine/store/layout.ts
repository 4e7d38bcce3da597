/**
 * Brings the tables of a database file up to date. A file of an earlier version is taken over in small steps.
 *
 * To change a table, of the store in `schema.ts` or of the queue in `outbound/queueDatabase.ts`:
 * 1. Write it there as a new file shall have it. An added column stands last in its table.
 * 2. Add a step with the next number, which does the same to the files that people have.
 * A step that has been published stays as it is for good. Rows saved from a damaged file go into the tables of today
 * without the steps, so an added column has a default that is right for them.
 */
import type { KeyedDatabase } from './open.ts';

type Change = string | ((db: KeyedDatabase) => void);

export interface Layout {
  /** All tables of today, for a new file. */
  tables: string;
  /** What leads from one layout to the next, under the number of the next. A file keeps its own as `user_version`. */
  steps: Readonly<Record<number, Change>>;
}

const numbersOf = ({ steps }: Layout) => Object.keys(steps).map(Number);

export const latestLayout = (layout: Layout): number => numbersOf(layout).at(-1)!;

export const layoutOf = (db: KeyedDatabase) => db.pragma('user_version', { simple: true }) as number;

/** Answers whether it could: a file may hold tables of somebody else. One from the future is not for here. */
export function bringUpToDate(db: KeyedDatabase, layout: Layout): boolean {
  const take = (change: Change, number: number) =>
    db
      .transaction(() => {
        if (typeof change === 'string') db.exec(change);
        else change(db);
        db.pragma(`user_version = ${number}`);
      })
      .immediate();
  const found = layoutOf(db);
  const numbers = numbersOf(layout);
  if (!db.prepare('SELECT 1 FROM sqlite_schema').get()) take(layout.tables, latestLayout(layout));
  else if (found < numbers[0]! - 1) return false;
  else for (const number of numbers) if (number > found) take(layout.steps[number]!, number);
  return true;
}
