/** Where somebody goes on when conversations leave the list, put away by them or gone by themselves. */
import type { ThreadRowVM } from '../../message/viewModels.ts';
import type { ThreadListStore } from './listState.ts';

export interface ListInUse {
  /** As they were shown until now. */
  rows: readonly ThreadRowVM[];
  list: ThreadListStore;
  openId: string | null;
  open(row: ThreadRowVM): void;
  close(): void;
}

/** They have been put away. Whoever was reading one of them reads on with the next. */
export function goOnWithout(goneIds: readonly string[], { rows, list, openId, open, close }: ListInUse): void {
  const gone = new Set(goneIds);
  const { cursorId, isByKeyboard, selected } = list.snapshot();
  const left = [...selected].filter((threadId) => !gone.has(threadId));
  // The next key must not act on what has just been put away, nor select from there.
  if (left.length === 0) list.clearSelection();
  else if (left.length < selected.size) list.selectAll(left);

  const placeOf = (wantedId: string | null) => rows.findIndex(({ threadId }) => threadId === wantedId);
  const isReadGone = openId !== null && gone.has(openId);
  // Whoever has looked ahead in the list still reads what comes next.
  const isFromRead = isReadGone && !gone.has(cursorId ?? openId);
  const markedAt = placeOf(isFromRead ? openId : (cursorId ?? openId));
  const place = markedAt < 0 ? list.place() : markedAt;
  const next = rowAfter(rows, place, gone, list);
  // Nothing here follows what was opened from elsewhere.
  const readsOn = isReadGone && (cursorId === openId || placeOf(openId) >= 0);
  const isCursorGone = gone.has(cursorId ?? rows[place]?.threadId ?? '');
  if (next && (isCursorGone || readsOn)) list.moveTo(next.threadId, isByKeyboard);
  if (next && readsOn) open(next);
  else if (isReadGone) close();
}

/** The next row that stays, or else the one before. */
function rowAfter(
  rows: readonly ThreadRowVM[],
  place: number,
  gone: ReadonlySet<string>,
  list: ThreadListStore,
): ThreadRowVM | undefined {
  const stays = ({ threadId }: ThreadRowVM) => !gone.has(threadId);
  const { threadId } = rows[place] ?? {};
  const isCursorGone = threadId !== undefined && threadId === list.snapshot().cursorId && gone.has(threadId);
  const from = isCursorGone ? placeAfter(rows, place, list) : place;
  return rows.slice(from).find(stays) ?? rows.slice(0, from).findLast(stays);
}

/** What followed a row that has gone from between its neighbours to another place of the list. */
export function followerOfMoved(
  before: readonly ThreadRowVM[],
  after: readonly ThreadRowVM[],
  threadId: string,
): string | undefined {
  const placeIn = (rows: readonly ThreadRowVM[], id: string) => rows.findIndex((row) => row.threadId === id);
  const was = placeIn(before, threadId);
  const is = placeIn(after, threadId);
  const [previousId, nextId] = [before[was - 1]?.threadId, before[was + 1]?.threadId];
  if (was < 0 || is < 0 || previousId === undefined || nextId === undefined) return undefined;
  if (after[is - 1]?.threadId === previousId || after[is + 1]?.threadId === nextId) return undefined;
  return after[placeIn(after, nextId) - 1]?.threadId === previousId ? nextId : undefined;
}

/** Where the row would be that stood at `place` and has gone. */
export function placeOfGone(before: readonly ThreadRowVM[], after: readonly ThreadRowVM[], place: number): number {
  const places = new Map(after.map(({ threadId }, index) => [threadId, index]));
  const placeOf = ({ threadId }: ThreadRowVM) => places.get(threadId);
  const next = before.slice(place).find((row) => placeOf(row) !== undefined);
  if (next) return placeOf(next)!;
  const previous = before.slice(0, place).findLast((row) => placeOf(row) !== undefined);
  return previous ? placeOf(previous)! + 1 : 0;
}

/** Where the row is that follows the cursor's one for whoever goes on from there. */
export function placeAfter(rows: readonly ThreadRowVM[], cursorAt: number, list: ThreadListStore): number {
  const { followerId } = list.snapshot();
  const place = followerId === null ? -1 : rows.findIndex(({ threadId }) => threadId === followerId);
  return place < 0 ? cursorAt + 1 : place;
}
