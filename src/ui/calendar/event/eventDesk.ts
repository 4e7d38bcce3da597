/**
 * Where events are written, changed, deleted and answered. It holds what is open for that, and tells the calendar what came of
 * it. Nothing here begins by itself: every change starts with a click.
 */
import type { CalendarChangeAnswer, CalendarWriteAccount } from '../../../../bridge/calendar.ts';
import type { CalendarResponse } from '../../../../bridge/sending.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import { CALENDAR_REFUSALS, type CalendarEventWire } from '../../../engine/calendar.ts';
import { createTurns } from '../../../shared/turns.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { typedAhead } from '../../composer/typedAhead.ts';
import { createStore } from '../../createStore.ts';
import { claimFocus, isWriting } from '../../focus.ts';
import { stayIn } from '../../place.ts';
import { toasts } from '../../toast/toasts.ts';
import { watchUnsaved } from '../../unsavedWork.ts';
import { isWritable, ownGuest, wireToDisplayEvent } from '../calendarData.ts';
import { isInPeriod, sameEvent, titleOf } from '../calendarModel.ts';
import { listedAccounts, type CalendarStore } from '../calendarStore.ts';
import { findRecord, seriesOf } from '../findEvent.ts';
import type { DisplayEvent } from '../types.ts';
import { computerZone, timeZoneSupported } from '../zoneClock.ts';
import { mintWriteIntent, sendWrite, writeBridgeOf, writeErrorCopy, type CalendarWrite } from './calendarWrites.ts';
import { draftOfEvent, type InitialDraft, type SanitizeComposerResult } from './composerDraft.ts';
import { isBegun, type WrittenFields } from './useComposerDraft.ts';
import { nameOfBegun, waitingEvents } from './waitingEvents.ts';

export interface OpenComposer {
  mode: 'create' | 'edit';
  initial: InitialDraft;
  written: WrittenFields;
}

/** What can be on its way to its server. */
type Changed = OpenComposer | DisplayEvent;
/** Each fault is told where its click was: in the composer, beside the calendars, or with the event. */
export type DeskPlace = 'access' | Changed;

export interface EventDeskState {
  composer: OpenComposer | null;
  /** The user is asked whether it is to go. */
  deleting: DisplayEvent | null;
  /** Whose changes are on their way, or wait for their turn. */
  busy: readonly Changed[];
  fault: { place: DeskPlace; text: string } | null;
  /** Its details are about to open by themselves. */
  justSaved: DisplayEvent | null;
}

const NOT_WIRED = 'Calendar write is unavailable (bridge not wired).';
const NO_TOKEN = 'Could not confirm this change (no intent token).';
const WRITES_OFF = 'Read-only — enable writes for this calendar first.';

const STILL_SAVING =
  'Nothing was changed: another change of this event or its series is still being saved. Try again in a moment.';

const LAID_OVER =
  'Somebody else has changed this event, so nothing was saved yet. Your changes now stand in their version: save again to keep both.';
const MAY_HAVE_CHANGED: ReadonlySet<string> = new Set([
  CALENDAR_REFUSALS.changed,
  CALENDAR_REFUSALS.gone,
  CALENDAR_REFUSALS.unsure,
]);

function newEventId(now: number): string {
  const random = Array.from(crypto.getRandomValues(new Uint8Array(8)), (byte) => (byte % 36).toString(36)).join('');
  return `evt-${now.toString(36)}-${random}`;
}

export const isEvent = (place: DeskPlace): place is DisplayEvent => typeof place === 'object' && 'eventId' in place;

/** None for a new one. */
const eventOf = (place: Changed): DisplayEvent | undefined => (isEvent(place) ? place : place.initial.original);

const isOfSameSeries = (one: DisplayEvent, other: DisplayEvent): boolean =>
  one.repeats && one.account === other.account && seriesOf(one) === seriesOf(other);

const morningOf = (day: string) => ({ startLocal: `${day}T09:00`, endLocal: `${day}T10:00` });

export type EventDesk = ReturnType<typeof createEventDesk>;

export function createEventDesk(calendar: CalendarStore, now: () => number = Date.now) {
  const { snapshot, subscribe, set } = createStore<EventDeskState>({
    composer: null,
    deleting: null,
    busy: [],
    fault: null,
    justSaved: null,
  });
  const change = (part: Partial<EventDeskState>) => set({ ...snapshot(), ...part });
  let viewers = 0;
  /** A server gets one change at a time. */
  const inTurn = createTurns();
  function isInSight(place: DeskPlace): boolean {
    const { selected } = calendar.snapshot();
    if (viewers === 0) return false;
    if (isEvent(place)) return selected !== null && sameEvent(selected, place);
    return place === 'access' || snapshot().composer === place;
  }
  function fail(place: DeskPlace, text: string): void {
    if (isInSight(place)) return change({ fault: { place, text } });
    // Whoever went on meanwhile would take it for done.
    toasts.danger(isEvent(place) ? `${titleOf(place)}: ${text}` : text);
  }
  const bridge = () => writeBridgeOf(getBridge());
  const accountOf = (accountId: AccountId | null): CalendarWriteAccount | undefined =>
    listedAccounts(calendar.snapshot()).find((account) => account.accountId === accountId);
  /** By its name: what is written by this clock stays so when the computer travels on meanwhile. */
  function zoneToWriteIn(): string {
    const zone = calendar.snapshot().zone || computerZone();
    return timeZoneSupported(zone) ? zone : '';
  }
  /** The next event most likely goes where the last one went. */
  let lastAccountId: AccountId | undefined;

  /** Done exactly as the user has confirmed it, or told why not. */
  async function carryOut(
    place: Changed,
    operationId: string,
    write: CalendarWrite,
  ): Promise<CalendarChangeAnswer | null> {
    const wired = bridge();
    if (!wired) return (fail(place, NOT_WIRED), null);
    const intentToken = await mintWriteIntent(operationId, write, wired);
    if (!intentToken) return (fail(place, NO_TOKEN), null);
    const answer = await inTurn(write.accountId, () => sendWrite(wired, write, { operationId, intentToken }));
    if (answer.ok) return answer;
    const changed = eventOf(place);
    // Its details would go on offering to change it.
    if (changed && answer.reason === CALENDAR_REFUSALS.gone) calendar.forget(changed);
    fail(place, writeErrorCopy(answer.reason));
    // The calendar shows what is true by now.
    if (MAY_HAVE_CHANGED.has(answer.reason)) void calendar.read(true);
    return answer;
  }

  const removed = new WeakSet<Changed>();
  /** A change of one meeting makes another version of its whole series. Only deletions go on from each other. */
  function isBeingChanged(event: DisplayEvent, isDeletion = false): boolean {
    return snapshot().busy.some((place) => {
      const other = eventOf(place);
      if (!other) return false;
      return sameEvent(event, other) || (isOfSameSeries(event, other) && !(isDeletion && removed.has(place)));
    });
  }

  /** `failure` is told when it breaks off. */
  async function begin(place: Changed, failure: string, work: () => Promise<void>): Promise<void> {
    const { busy } = snapshot();
    // The second click of two means the same.
    if (busy.includes(place)) return;
    const event = eventOf(place);
    if (event && isBeingChanged(event, removed.has(place))) return fail(place, STILL_SAVING);
    change({ busy: [...busy, place], fault: null });
    try {
      await work();
    } catch {
      fail(place, failure);
    } finally {
      removed.delete(place);
      change({ busy: snapshot().busy.filter((other) => other !== place) });
    }
  }

  /** Whoever looks at it sees its newest version. */
  function take(record: CalendarEventWire | null, accountId: AccountId): DisplayEvent | null {
    const event = record && wireToDisplayEvent(record, accountOf(accountId));
    if (event) calendar.putInOverlay(event);
    else void calendar.read(true);
    return event;
  }

  /** The composer leaves, and the event that it has written opens in its place. */
  function showSaved(record: CalendarEventWire | null, accountId: AccountId): void {
    // Whoever has changed it from its details goes on there; whoever plans, among the days.
    const isFromDetails = snapshot().composer?.mode === 'edit' && calendar.snapshot().selected !== null;
    change({ composer: null });
    const event = take(record, accountId);
    if (!event) return;
    if (!isFromDetails) change({ justSaved: event });
    calendar.show(event);
  }

  /** The hours of an event without a zone go along with the computer, also in its open composer. */
  calendar.subscribe(() => {
    const { composer, busy } = snapshot();
    const original = composer?.initial.original;
    if (!original || busy.includes(composer)) return;
    const isIts = (event: DisplayEvent) => sameEvent(event, original) && event.etag === original.etag;
    const event = calendar.snapshot().events.find(isIts);
    if (!event || event.startTime === original.startTime) return;
    change({ composer: { ...composer, initial: draftOfEvent(event, zoneToWriteIn()) } });
  });

  const unsaved = () => {
    const { composer, busy } = snapshot();
    const all = composer && !busy.includes(composer) ? [...busy, composer] : busy;
    return all.flatMap((each) => (!isEvent(each) && isBegun(each.written) ? [nameOfBegun(each)] : []));
  };

  function setAside(): void {
    const { composer, busy } = snapshot();
    // What is on its way waits for nobody, unless that fails.
    if (composer && !busy.includes(composer) && isBegun(composer.written)) waitingEvents.add(composer);
    if (composer) change({ composer: null, fault: null });
  }

  /** As it is stored by now, near its old time or wherever it has been moved to. */
  async function newestVersion(event: DisplayEvent): Promise<DisplayEvent | undefined> {
    const { eventId, account, etag, localAccountId } = event;
    const isNewest = (record: CalendarEventWire) =>
      record.event_id === eventId && record.account_id === account && record.etag !== etag;
    const newest = await findRecord(getBridge().calendar.listLocalEvents, event, isNewest);
    return newest ? wireToDisplayEvent(newest, accountOf(localAccountId)) : undefined;
  }

  /** Somebody else was faster. What the user has changed is laid over their version, and saving again keeps both. */
  async function layOverNewest(composer: OpenComposer): Promise<void> {
    const { initial } = composer;
    const newest = initial.original && (await newestVersion(initial.original));
    if (!newest || snapshot().composer !== composer) return;
    const next = { ...composer, initial: draftOfEvent(newest, initial.zone ?? '') };
    change({ composer: next, fault: { place: next, text: LAID_OVER } });
  }

  /** Null, and a sentence, for an event that can't be changed from here. */
  function accountToChange(event: DisplayEvent, isWhat: string): CalendarWriteAccount | null {
    const account = accountOf(event.localAccountId);
    if (!account || !bridge()) {
      return (fail(event, `${isWhat} is only available for local CalDAV events with writes enabled.`), null);
    }
    return isWritable(account) && !event.isReadOnly ? account : (fail(event, WRITES_OFF), null);
  }

  function goOnWith(begun: OpenComposer): void {
    if (snapshot().composer) return;
    waitingEvents.remove(begun);
    change({ composer: begun, fault: null });
  }

  /** What was thrown away by a slip can be had back. */
  function offerAgain(event: OpenComposer): void {
    if (!isBegun(event.written)) return;
    toasts.info(event.mode === 'edit' ? 'Your changes were discarded.' : 'The event was discarded.', {
      undo: {
        onUndo() {
          waitingEvents.add(event);
          if (viewers > 0) goOnWith(event);
          else toasts.info(`“${nameOfBegun(event)}” waits in the calendar, not saved.`);
        },
      },
    });
  }

  return {
    snapshot,
    subscribe,
    /** For as long as what it says can be seen. */
    attend(): () => void {
      watchUnsaved(unsaved);
      viewers++;
      return () => {
        viewers--;
        if (viewers === 0) setAside();
      };
    },
    /** The details of an event have opened. True if they did so because it was saved, and not by a click. */
    beginDetails(event: DisplayEvent): boolean {
      const { justSaved } = snapshot();
      // What was told of it before is old by now.
      change({ justSaved: null, fault: null });
      return justSaved !== null && sameEvent(justSaved, event);
    },
    isWired: (): boolean => bridge() !== null,

    /** False where no calendar takes one. While nobody knows, as when the engine starts again, it can be written all the same. */
    openNew(wantedDay?: string): boolean {
      const { accounts, today, ...period } = calendar.snapshot();
      const writable = listedAccounts({ accounts }).filter(isWritable);
      const account = writable.find((each) => each.accountId === lastAccountId) ?? writable[0];
      if ((accounts.kind === 'listed' && !account) || snapshot().composer || !bridge()) return false;
      const accountId = account?.accountId ?? '';
      // Whoever looks at other days plans something for them.
      const day = wantedDay ?? (isInPeriod(today, period) ? today : period.anchor);
      const times = day === today ? {} : morningOf(day);
      const initial = { accountId, eventId: newEventId(now()), zone: zoneToWriteIn(), ...times };
      typedAhead.arrive();
      change({ composer: { mode: 'create', initial, written: {} }, fault: null });
      return true;
    },
    openEdit(event: DisplayEvent): void {
      if (!accountToChange(event, 'Editing')) return;
      const isIts = ({ initial: { original } }: OpenComposer) => original && sameEvent(original, event);
      const begun = waitingEvents.snapshot().find(isIts);
      if (begun) return goOnWith(begun);
      const initial = draftOfEvent(event, zoneToWriteIn());
      change({ composer: { mode: 'edit', initial, written: {} }, fault: null });
    },
    closeComposer(): void {
      const { composer } = snapshot();
      change({ composer: null, fault: null });
      if (composer) offerAgain(composer);
    },
    /** Something else takes its place. What was written waits. */
    setAside,
    goOnWith,
    /** Of those that wait. */
    discard(event: OpenComposer): void {
      waitingEvents.remove(event);
      offerAgain(event);
    },

    async save({ accountId, eventId = '', event }: SanitizeComposerResult): Promise<void> {
      const { composer } = snapshot();
      if (!composer) return;
      await begin(composer, 'Could not save the event.', async () => {
        const { holds, fulfil } = claimFocus();
        const isStillThere = stayIn(() => snapshot().composer);
        const isEdit = composer.mode === 'edit';
        const write: CalendarWrite = isEdit
          ? { op: 'update', accountId, eventId, event }
          : { op: 'create', accountId, event };
        const name = isEdit ? `cal-update:${accountId}:${eventId || 'x'}` : `cal-create:${accountId}`;
        let answer: CalendarChangeAnswer | null = null;
        try {
          answer = await carryOut(composer, `${name}:${now()}`, write);
        } finally {
          if (!answer?.ok && !isStillThere()) waitingEvents.add(composer);
        }
        if (answer?.ok) {
          lastAccountId = accountId;
          const { event: record } = answer;
          if (isStillThere()) {
            // The composer goes from under the hands of whoever types on.
            if (!holds()) typedAhead.interrupt(isWriting());
            return fulfil(() => showSaved(record, accountId));
          }
          take(record, accountId);
          toasts.success(`“${event.subject}” is saved.`);
        } else if (isEdit && answer?.reason === CALENDAR_REFUSALS.changed) await layOverNewest(composer);
      });
    },

    askToDelete(event: DisplayEvent): void {
      if (accountToChange(event, 'Delete')) change({ deleting: event, fault: null });
    },
    keep: (): void => change({ deleting: null }),
    remove(event: DisplayEvent): Promise<void> {
      change({ deleting: null });
      if (isBeingChanged(event, true)) return Promise.resolve(fail(event, STILL_SAVING));
      removed.add(event);
      return begin(event, 'Could not delete the event.', async () => {
        const { eventId, etag } = event;
        const accountId = event.localAccountId!;
        const operationId = `cal-delete:${accountId}:${eventId}:${now()}`;
        const answer = await carryOut(event, operationId, { op: 'delete', accountId, eventId, etag });
        if (answer?.ok) calendar.forget(event);
      });
    },

    isBeingChanged,
    answer(event: DisplayEvent, response: CalendarResponse): Promise<void> {
      const account = accountToChange(event, 'RSVP');
      if (!account) return Promise.resolve();
      return begin(event, 'Could not send RSVP.', async () => {
        const { accountId } = account;
        const email = ownGuest(event, account)?.email ?? account.email;
        const { eventId } = event;
        const operationId = `cal-rsvp:${accountId}:${eventId}:${response}:${now()}`;
        const write = { op: 'rsvp', accountId, eventId, response, ...(email && { attendeeEmail: email }) } as const;
        const answer = await carryOut(event, operationId, write);
        if (answer?.ok) take(answer.event, accountId);
      });
    },

    async switchWrites(accountId: AccountId, writeEnabled: boolean): Promise<void> {
      const wired = bridge();
      const account = accountOf(accountId);
      if (!wired) return fail('access', NOT_WIRED);
      if (!account) return;
      if (writeEnabled && account.readOnlyProvider) {
        return fail('access', 'This calendar provider is read-only (e.g. Proton).');
      }
      change({ fault: null });
      try {
        const answer = await wired.setWriteEnabled({ accountId, writeEnabled });
        if (answer.ok) calendar.putAccount({ ...(accountOf(accountId) ?? account), writeEnabled });
        else fail('access', writeErrorCopy(answer.reason));
      } catch {
        fail('access', 'Could not update write permission.');
      }
    },
  };
}

const desks = new WeakMap<CalendarStore, EventDesk>();

/** The one that belongs to this calendar. */
export function eventDeskOf(calendar: CalendarStore): EventDesk {
  const desk = desks.get(calendar) ?? createEventDesk(calendar);
  desks.set(calendar, desk);
  return desk;
}
