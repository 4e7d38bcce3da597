/** How the fields of the event composer change together: an event keeps its length, and one that others have changed keeps both. */
import { shiftDayKey } from '../calendarModel.ts';
import { DAY_MS, MINUTE_MS } from '../zoneClock.ts';
import { parseAttendeeText, tokensOf } from './attendeeText.ts';
import type { ComposerDraft } from './composerDraft.ts';
import { clockMsBetween, isLocalDate, isLocalMoment, movedLocal } from './localMoments.ts';

const HOUR_MS = 60 * MINUTE_MS;

/** An event that is moved lasts as long as before, and none ends before it starts. */
export function withStart(draft: ComposerDraft, startLocal: string): ComposerDraft {
  const { zone, endLocal: end } = draft;
  if (draft.allDay) {
    const days = clockMsBetween(`${draft.startLocal}T00:00`, `${startLocal}T00:00`) / DAY_MS;
    const moved = isLocalDate(end) ? shiftDayKey(end, days) : end;
    return { ...draft, startLocal, endLocal: moved < startLocal && isLocalDate(startLocal) ? startLocal : moved };
  }
  const moved = movedLocal(end, clockMsBetween(draft.startLocal, startLocal), zone);
  const isBefore = isLocalMoment(startLocal) && moved < startLocal;
  return { ...draft, startLocal, endLocal: isBefore ? movedLocal(startLocal, HOUR_MS, zone) : moved };
}

/** `timed` has the hours for an event that had none. */
export function withAllDay(
  draft: ComposerDraft,
  allDay: boolean,
  timed: Pick<ComposerDraft, 'startLocal' | 'endLocal'>,
): ComposerDraft {
  const { zone } = draft;
  if (allDay) {
    const startLocal = draft.startLocal.slice(0, 10);
    // Midnight belongs to the day that it ends.
    const lastDay = movedLocal(draft.endLocal, -MINUTE_MS, zone).slice(0, 10);
    return { ...draft, allDay, startLocal, endLocal: lastDay < startLocal ? startLocal : lastDay };
  }
  const startLocal = `${draft.startLocal}${timed.startLocal.slice(10)}`;
  const endLocal = `${draft.endLocal || draft.startLocal}${timed.endLocal.slice(10)}`;
  return {
    ...draft,
    allDay,
    startLocal,
    endLocal: endLocal < startLocal ? movedLocal(endLocal, DAY_MS, zone) : endLocal,
  };
}

/** Who was typed, by address. What is none stands for itself. */
function guestsIn(text: string): Map<string, string> {
  return new Map(
    tokensOf(text).map((token) => [parseAttendeeText(token).attendees[0]?.email.toLowerCase() ?? token, token]),
  );
}

/** Takes away whom the user took away, and adds whom the user added. */
function mergedGuests(mine: string, base: string, newest: string): string {
  const [own, before, now] = [guestsIn(mine), guestsIn(base), guestsIn(newest)];
  const kept = [...now].filter(([address]) => own.has(address) || !before.has(address));
  const added = [...own].filter(([address]) => !before.has(address) && !now.has(address));
  return [...kept, ...added].map(([, token]) => token).join('\n');
}

export type MergedField = 'title' | 'location' | 'notes' | 'times';

/** Fields that the user has not touched take the newest text. `disputed` are those that both have changed. */
export function laidOverNewest(
  mine: ComposerDraft,
  base: ComposerDraft,
  newest: ComposerDraft,
): { draft: ComposerDraft; disputed: MergedField[] } {
  const disputed: MergedField[] = [];
  const isMine = (field: MergedField, textOf: (draft: ComposerDraft) => string): boolean => {
    const [own, before, now] = [textOf(mine), textOf(base), textOf(newest)];
    if (own !== before && now !== before && now !== own) disputed.push(field);
    return own !== before;
  };
  const pick = (field: 'title' | 'location' | 'notes') =>
    isMine(field, (draft) => draft[field]) ? mine[field] : newest[field];
  const { startLocal, endLocal, allDay } = isMine('times', (draft) => `${draft.startLocal} ${draft.endLocal}`)
    ? mine
    : newest;
  const draft = {
    ...newest,
    title: pick('title'),
    location: pick('location'),
    notes: pick('notes'),
    startLocal,
    endLocal,
    allDay,
    attendeesText: mergedGuests(mine.attendeesText, base.attendeesText, newest.attendeesText),
  };
  return { draft, disputed };
}
