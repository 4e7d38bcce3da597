/** Gives messages a category of Microsoft's, or takes it from them, through the interface beside the mail server. */
import { folderKey } from '../../src/engine/mail.ts';
import type { MailTask } from '../../src/engine/tasks.ts';
import { CHANGED_MEANWHILE, findLetters, saveCategories } from '../providers/microsoftCategories.ts';
import { openRoad } from '../providers/road.ts';
import { createSql } from '../store/statements.ts';
import { ServerFailure, type AccountSession, type Engine } from '../types.ts';
import type { Failures } from './messageChanges.ts';
import type { createWaitingChanges, WaitingChange } from './waitingChanges.ts';

/** Hundreds of letters take many questions. */
const WORK_MS = 5 * 60_000;
/** The last one only tells what became of the change before it. */
const MOST_LOOKS = 4;

/**
 * These failures are shared objects, and `NOT_KEPT` is later recognised by identity, so it must
 * not be made anew for each change.
 */
const NO_CATEGORIES = new ServerFailure('refused', 'unsupported: this mailbox has no categories');
const NOT_FOUND = new ServerFailure('not_found', 'not_found: Microsoft does not find this message');
const NOT_KEPT = new ServerFailure('refused', 'refused: Microsoft reported success, but it did not keep the category');

interface Wanted {
  change: WaitingChange;
  messageId: string;
  /** Copies that stay as they are. */
  spared: Set<string>;
  /** Why it is not done yet. */
  failure: ServerFailure;
}

export type CategoryTask = MailTask<'add_label' | 'remove_label'>;

/**
 * Works in rounds of looking and saving. An operation that is absent from the returned map is
 * done.
 */
export function createCategoryChanges(
  { database }: Pick<Engine, 'database'>,
  { noteEarlier, earlierOf }: Pick<ReturnType<typeof createWaitingChanges>, 'noteEarlier' | 'earlierOf'>,
) {
  const sql = createSql(database);
  const headerOf = (messageId: string) =>
    sql('SELECT message_id_header FROM message WHERE message_id = ?').pluck().get(messageId) as
      | string
      | null
      | undefined;

  /** Says of each change that is not done why. Rejects when the interface cannot be asked. */
  return async (session: AccountSession, task: CategoryTask, changes: WaitingChange[]): Promise<Failures> => {
    const failures: Failures = new Map();
    const road = openRoad(session, WORK_MS);
    // Other mailboxes get an answer for each change and not a rejection, since asking again would
    // not give them categories.
    if (road?.provider !== 'm365') return new Map(changes.map(({ opId }) => [opId, NO_CATEGORIES]));

    const isGiven = task.op === 'add_label';
    const name = folderKey(task.label);
    // Compared without regard to case, so "work" on a letter counts as "Work".
    const isIt = (category: string) => category.toLowerCase() === name.toLowerCase();
    let left: Wanted[] = [];
    for (const change of changes) {
      // Letters are looked for by their Message-ID header, so a change whose message is gone or
      // has no such header cannot be carried out.
      const messageId = headerOf(change.messageId);
      if (messageId) left.push({ change, messageId, spared: new Set(earlierOf(change)), failure: NOT_FOUND });
      else failures.set(change.opId, NOT_FOUND);
    }

    for (let look = 1; left.length > 0; look++) {
      const found = await findLetters(
        road,
        left.map(({ messageId }) => messageId),
      );
      // Answers are matched to `left` by position. What cannot be found, or fails to be looked up,
      // gets its failure here and drops out of the later steps.
      const seen = left.flatMap((wanted, index) => {
        const letters = found[index]!;
        if (!(letters instanceof ServerFailure) && letters.length > 0) return [{ wanted, letters }];
        failures.set(wanted.change.opId, letters instanceof ServerFailure ? letters : NOT_FOUND);
        return [];
      });
      // Must come before the first save: afterwards, copies that this change has marked would look
      // as if they had had the category before. An empty list counts as noted, so a later look
      // does not overwrite it.
      const fresh = isGiven ? seen.filter(({ wanted }) => !wanted.change.earlier) : [];
      for (const { wanted, letters } of fresh) {
        wanted.change.earlier = letters.filter(({ categories }) => categories.some(isIt)).map(({ id }) => id);
      }
      if (fresh.length > 0) noteEarlier(fresh.map(({ wanted }) => wanted.change));

      // When giving, the letters without the category are wrong; when taking, those that still
      // have it. A message with two wrong copies yields two entries, which the set below joins
      // into one.
      const wrong = seen.flatMap(({ wanted, letters }) =>
        letters
          .filter(({ id, categories }) => !wanted.spared.has(id) && categories.some(isIt) !== isGiven)
          .map((letter) => ({ wanted, letter })),
      );
      left = [...new Set(wrong.map(({ wanted }) => wanted))];
      // With four looks there are at most three saves. The last look has already renewed `left`,
      // so only changes that are still wrong are reported as failed.
      if (look === MOST_LOOKS) break;
      const answers = await saveCategories(
        road,
        wrong.map(({ letter }) => {
          // The saved list replaces the whole one, so the other categories must go along. Any
          // spelling of this one is taken out first: giving "Work" to ["Red", "work"] saves
          // ["Red", "Work"], not both spellings.
          const others = letter.categories.filter((category) => !isIt(category));
          return { ...letter, categories: isGiven ? [...others, name] : others };
        }),
      );
      for (const [index, { wanted }] of wrong.entries()) {
        // No failure in the answer is only a claim of success. It stays `NOT_KEPT` until the next
        // look finds the category as wanted.
        const failure = answers[index] ?? NOT_KEPT;
        wanted.failure = failure;
        // The next look tells whether it was kept, and takes over what another program has changed.
        if (failure !== NOT_KEPT && failure !== CHANGED_MEANWHILE) failures.set(wanted.change.opId, failure);
      }
      // One copy that fails for another reason ends the whole change, even if its other copies
      // were saved.
      left = left.filter(({ change }) => !failures.has(change.opId));
    }
    for (const { change, failure } of left) failures.set(change.opId, failure);
    return failures;
  };
}
