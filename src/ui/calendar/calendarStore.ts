/**
 * What the calendar knows: the period that is looked at, what was read for it, and what was written since. The views draw this
 * state, and whoever writes an event tells it here.
 */
import type { CalendarAccountsAnswer, CalendarWriteAccount } from '../../../bridge/calendar.ts';
import type { CalendarEventWire } from '../../engine/calendar.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { createStore } from '../createStore.ts';
import { arrangePeriod, groupEventsByDay } from './arrangement.ts';
import { type AddressOf, onlyInCloud, wireToDisplayEvent } from './calendarData.ts';
import {
  boundsOfPeriod,
  clockSpanOf,
  dayKeyAt,
  daysOfPeriod,
  sameEvent,
  periodsNear,
  steppedAnchor,
  todayKey,
  type CalendarGridMode,
  type Period,
} from './calendarModel.ts';
import {
  FIRST_LIMIT,
  keepUnchanged,
  readCloud,
  READ_LIMIT,
  readLocal,
  type CloudCall,
  type CloudRead,
  type LocalCall,
  type LocalRead,
} from './calendarReads.ts';
import { createPeriodShelf, type PeriodShelf } from './periodShelf.ts';
import type { DisplayEvent } from './types.ts';
import { computerZone } from './zoneClock.ts';

/** A synchronisation of several calendars ends in a burst, which costs one read. */
export const SYNC_REFETCH_COALESCE_MS = 200;
/** Whoever points at an event reads it first, and clicks then. */
const POINTER_RESTS_MS = 5000;
/** The details of an event take longer to read, and stand where it stands. */
const DETAILS_REST_MS = 30_000;
/** Faster reads replace what is on the screen in one go, without grey shapes between. */
const PATIENCE_MS = 100;

export interface CalendarOpening {
  /** The user's last choice. */
  mode: CalendarGridMode;
  /** As they were listed last: for others, all events would be arranged anew. */
  accounts?: CalendarAccountsState;
}

/** What a build lacks is missing here too. */
export interface CalendarPorts {
  platformCalendar?: CloudCall;
  listLocalEvents?: LocalCall;
  listAccounts?(): Promise<CalendarAccountsAnswer>;
  /** What others have changed is told as news. */
  askServers?(): Promise<void>;
  onEngineEvent?(listener: (event: EngineEvent) => void): () => void;
  /** Of the user's mailboxes. */
  addressOf?: AddressOf;
  /** Only who is signed in to Tavren sees the cloud's calendars. */
  onSignInChange?(hear: () => void): () => void;
  /** Settles when the page has nothing else to do. Without it nothing is read ahead. */
  rest?: (() => Promise<unknown>) | undefined;
  /** Outlives the calendar where it is handed in: whoever opens it again sees at once what was ahead a moment ago. */
  shelf?: PeriodShelf | undefined;
  /** What it opens with, where that is handed in anew. */
  opening?: CalendarOpening;
  now?(): number;
}

export interface LoadedPeriod {
  kind: 'loaded';
  /** What was asked for: for a moment it may be another than the one that is looked at by now. */
  period: Period;
  /** Null while nothing was heard of it: nobody waits for the cloud to see what this computer has. */
  cloud: CloudRead | null;
  /** Null when there was no answer. */
  local: LocalRead | null;
  /** Whether this build has calendars on this computer. */
  localSeam: boolean;
  /** Nothing more is on its way. */
  isDone: boolean;
}

export type CalendarLoad = { kind: 'opening' } | { kind: 'loading' } | LoadedPeriod;

export type CalendarAccountsState =
  | { kind: 'loading' }
  | { kind: 'failed'; reason: string }
  | { kind: 'listed'; accounts: readonly CalendarWriteAccount[] };

export interface CalendarState extends Period {
  today: string;
  load: CalendarLoad;
  accounts: CalendarAccountsState;
  /** What writes returned, the newest first, until it was read. */
  overlay: readonly DisplayEvent[];
  /** Everything that is known of, each event once. A few may lie outside of the period. */
  events: readonly DisplayEvent[];
  selected: DisplayEvent | null;
}

export type CalendarStore = ReturnType<typeof createCalendarStore>;

/** Always the same, so that nobody takes it for news. */
const NOTHING: never[] = [];

export const listedAccounts = ({ accounts }: Pick<CalendarState, 'accounts'>): readonly CalendarWriteAccount[] =>
  accounts.kind === 'listed' ? accounts.accounts : NOTHING;

/** Neither the cloud nor this computer had an answer. Nothing can be written then. */
export const isUnavailable = ({ load }: Pick<CalendarState, 'load'>): boolean =>
  load.kind === 'loaded' && load.cloud?.ok === false && load.local === null;

/** The engine gave no answer, or died over it. When it reports something it is back, and has one. */
const lacksEngine = ({ accounts, load }: CalendarState): boolean =>
  accounts.kind !== 'listed' || (load.kind === 'loaded' && load.localSeam && !load.local);

const isSameRecord = (record: CalendarEventWire, event: DisplayEvent) =>
  record.event_id === event.eventId && record.account_id === event.account;

type Sources = [
  records: readonly CalendarEventWire[],
  ofCloud: readonly DisplayEvent[],
  overlay: CalendarState['overlay'],
  accounts: CalendarAccountsState,
];

const sourcesOf = ({ load, overlay, accounts }: CalendarState): Sources => [
  (load.kind === 'loaded' && load.local?.records) || NOTHING,
  load.kind === 'loaded' && load.cloud?.ok ? load.cloud.events : NOTHING,
  overlay,
  accounts,
];

const shownAs = new WeakMap<
  readonly CalendarEventWire[],
  { accounts: CalendarAccountsState; events: DisplayEvent[] }
>();

/** Once for each answer. */
function eventsOf(
  records: readonly CalendarEventWire[],
  accounts: CalendarAccountsState,
  addressOf?: AddressOf,
): DisplayEvent[] {
  const known = shownAs.get(records);
  if (known?.accounts === accounts) return known.events;
  const accountOf = new Map(listedAccounts({ accounts }).map((account) => [account.accountId, account]));
  const events = records.map((record) => wireToDisplayEvent(record, accountOf.get(record.account_id), addressOf));
  shownAs.set(records, { accounts, events });
  return events;
}

/** What was written wins over what was read before, and this computer's copy over the cloud's. */
function mergedEvents([records, ofCloud, written, accounts]: Sources, addressOf?: AddressOf): DisplayEvent[] {
  // Each record is there once. Mostly nothing else is, and there may be thousands.
  const kept = eventsOf(records, accounts, addressOf);
  const left = written.length > 0 ? kept.filter((event) => !written.some((other) => sameEvent(other, event))) : kept;
  const others = onlyInCloud(ofCloud, records, addressOf);
  return written.length + others.length > 0 ? [...written, ...left, ...others] : left;
}

export function createCalendarStore(given: CalendarPorts) {
  const { now = Date.now, shelf = createPeriodShelf(), ...ports } = given;
  const opening: CalendarOpening = given.opening ?? { mode: 'agenda' };
  const { snapshot, subscribe, set } = createStore<CalendarState>({
    mode: opening.mode,
    anchor: todayKey(now()),
    zone: '',
    today: todayKey(now()),
    load: { kind: 'opening' },
    accounts: opening.accounts ?? { kind: 'loading' },
    overlay: [],
    events: [],
    selected: null,
  });
  let atZone = computerZone();
  let reads = 0;
  let listings = 0;
  let patience: ReturnType<typeof setTimeout> | undefined;
  let reread: ReturnType<typeof setTimeout> | undefined;
  let pointedAtMs = -Infinity;

  function change(part: Partial<CalendarState>): void {
    const before = snapshot();
    const state = { ...before, ...part };
    const known = sourcesOf(before);
    const sources = sourcesOf(state);
    if (sources.some((source, at) => source !== known[at])) state.events = mergedEvents(sources, ports.addressOf);
    const { selected, events } = state;
    // Whoever looks at an event sees its newest version, also where a reminder led there.
    if (selected && (selected !== before.selected || events !== before.events)) {
      state.selected = events.find((event) => sameEvent(event, selected)) ?? selected;
    }
    set(state);
  }

  /** Everything that was heard so far. */
  function show(read: Omit<LoadedPeriod, 'kind' | 'localSeam'>): void {
    clearTimeout(patience);
    patience = undefined;
    const { load, overlay } = snapshot();
    const before = load.kind === 'loaded' ? load.local : null;
    const local = before && read.local ? keepUnchanged(before, read.local) : read.local;
    const isNews = (event: DisplayEvent) => !local?.records.some((record) => isSameRecord(record, event));
    // Each write begins a read of its own. What all of that lacks lies in another period, or was deleted since.
    const left = local?.isWhole ? NOTHING : overlay.filter(isNews);
    change({
      load: { kind: 'loaded', localSeam: ports.listLocalEvents !== undefined, ...read, local },
      overlay: left.length < overlay.length ? left : overlay,
    });
  }

  /** The period that is looked at. A quiet read keeps what is on the screen until it has all of it anew. */
  async function read(isQuiet: boolean): Promise<void> {
    const own = ++reads;
    const { mode, anchor, zone, load } = snapshot();
    const period = { mode, anchor, zone };
    const bounds = boundsOfPeriod(period);
    if (!isQuiet) patience ??= setTimeout(() => change({ load: { kind: 'loading' } }), PATIENCE_MS);
    let cloud = isQuiet && load.kind === 'loaded' ? load.cloud : null;
    let isCloudIn = false;
    const fromCloud = readCloud(ports.platformCalendar, bounds).then((answer) => {
      cloud = answer;
      isCloudIn = true;
    });
    let shownCount = 0;
    const firstLimit = mode === 'agenda' && !isQuiet ? FIRST_LIMIT : READ_LIMIT;
    const local = await readLocal(ports.listLocalEvents, bounds, firstLimit, async (part) => {
      // Each time all of it is drawn anew, so each time it at least doubles.
      if (own === reads && !isQuiet && part.records.length >= 2 * shownCount) {
        shownCount = part.records.length;
        show({ period, cloud, local: part, isDone: false });
        // What is there is painted before more comes.
        await ports.rest?.();
      }
      return own === reads;
    });
    if (own !== reads) return;
    if (local && local.records.length > 0 && !isCloudIn) show({ period, cloud, local, isDone: false });
    await fromCloud;
    if (own !== reads) return;
    show({ period, cloud, local, isDone: true });
    if (!local) return;
    shelf.put(bounds, { cloud, local });
    await readAhead(own, period);
  }

  /** Where most people go next, for as long as nobody goes anywhere. */
  async function readAhead(own: number, period: Period): Promise<void> {
    for (const near of periodsNear(period)) {
      const bounds = boundsOfPeriod(near);
      if (!ports.rest || shelf.has(bounds)) continue;
      await ports.rest();
      const local = await readLocal(
        own === reads ? ports.listLocalEvents : undefined,
        bounds,
        READ_LIMIT,
        () => own === reads,
      );
      if (own !== reads || !local) return;
      shelf.put(bounds, { cloud: null, local });
      await ports.rest();
      if (own === reads) arrangePeriod(eventsOf(local.records, snapshot().accounts, ports.addressOf), near);
    }
  }

  function look(part: Partial<Period & Pick<CalendarState, 'today'>>): void {
    const { load, mode, anchor, zone } = { ...snapshot(), ...part };
    const period = { mode, anchor, zone };
    const known = shelf.find(boundsOfPeriod(period));
    if (!known || known.local.records.length === 0) {
      change({ ...part, selected: null });
      return void read(false);
    }
    // What the cloud refuses for one period it refuses for the next.
    const refusal = load.kind === 'loaded' && load.cloud?.ok === false ? load.cloud : null;
    change({
      ...part,
      selected: null,
      load: {
        kind: 'loaded',
        period,
        localSeam: true,
        isDone: true,
        local: known.local,
        cloud: known.cloud ?? refusal,
      },
    });
    void readOnceShown();
  }

  /** What is there already is painted before anything else is asked for. */
  async function readOnceShown(): Promise<void> {
    const own = ++reads;
    if (ports.rest) await ports.rest();
    if (own === reads) await read(true);
  }

  /** Whoever has changed something sees it wherever they go. */
  function readAnew(): void {
    shelf.clear();
    // Where nothing stands yet, the first events need not wait for the last.
    void read(snapshot().events.length > 0);
  }

  async function listAccounts(): Promise<void> {
    const own = ++listings;
    const answer = await ports.listAccounts?.().catch(() => undefined);
    if (own !== listings) return;
    const accounts: CalendarAccountsState = answer?.ok
      ? { kind: 'listed', accounts: answer.accounts }
      : { kind: 'failed', reason: answer?.reason ?? 'bad_response' };
    if (JSON.stringify(accounts) !== JSON.stringify(snapshot().accounts)) change({ accounts });
  }

  function hear(event: EngineEvent): void {
    const isForAccounts = event.event === 'calendar_accounts_changed';
    if (isForAccounts) void listAccounts();
    const isNews =
      event.event === 'calendar_sync_status' &&
      ((event.state === 'ok' && !event.is_unchanged) || lacksEngine(snapshot()));
    if (!isForAccounts && !isNews) return;
    reread ??= setTimeout(takeNews, SYNC_REFETCH_COALESCE_MS);
  }

  /** What others have changed moves no event under the pointer. */
  function takeNews(): void {
    const { events, selected } = snapshot();
    const restMs = selected ? DETAILS_REST_MS : POINTER_RESTS_MS;
    const isPointedAt = events.length > 0 && performance.now() - pointedAtMs < restMs;
    reread = isPointedAt ? setTimeout(takeNews, SYNC_REFETCH_COALESCE_MS) : undefined;
    if (isPointedAt) return;
    if (snapshot().accounts.kind !== 'listed') void listAccounts();
    readAnew();
  }

  return {
    snapshot,
    subscribe,
    read,
    listAccounts,

    /** Whoever looks at today sees the next day from midnight on, and travellers the clock of where they are. */
    followClock(nowMs: number): void {
      const { anchor, today, zone, events } = snapshot();
      const next = todayKey(nowMs, zone);
      const hasMoved = zone === '' && computerZone() !== atZone;
      if (next === today && !hasMoved) return;
      atZone = computerZone();
      // The same events stand elsewhere by another clock.
      change({ today: next, events: [...events], ...(anchor === today && { anchor: next }) });
      if (hasMoved || anchor === today) readAnew();
    },

    /** For as long as the calendar is open. */
    attend(): () => void {
      const endings = [ports.onEngineEvent?.(hear), ports.onSignInChange?.(readAnew)];
      void listAccounts();
      look({});
      ports.askServers?.().catch(() => {});
      return () => {
        const ahead = boundsOfPeriod({ mode: opening.mode, anchor: snapshot().today, zone: '' });
        shelf.keepOnly(ahead);
        const { accounts } = snapshot();
        if (accounts.kind === 'listed') opening.accounts = accounts;
        endings.forEach((end) => end?.());
        clearTimeout(reread);
        clearTimeout(patience);
        reread = patience = undefined;
        // What is still on its way comes too late.
        reads += 1;
      };
    },

    /** The pointer is at work among the events. */
    point: (): void => void (pointedAtMs = performance.now()),
    letGo: (): void => void (pointedAtMs = -Infinity),

    setMode(mode: CalendarGridMode): void {
      opening.mode = mode;
      look({ mode });
    },
    setZone(zone: string): void {
      const { anchor, today } = snapshot();
      const next = todayKey(now(), zone);
      look({ zone, today: next, ...(anchor === today && { anchor: next }) });
    },
    /** Opens a day by itself. */
    openDay: (anchor: string): void => look({ mode: 'day', anchor }),
    openAgenda: (anchor: string): void => look({ mode: 'agenda', anchor }),
    step(steps: -1 | 1): void {
      const { mode, anchor } = snapshot();
      look({ anchor: steppedAnchor(mode, anchor, steps) });
    },
    goToToday: (): void => look({ anchor: snapshot().today }),

    /** Null closes the details; the keyboard then goes back to the event. */
    select: (selected: DisplayEvent | null): void => change({ selected }),
    /** Opens it where it takes place. Whoever looks there already stays. */
    show(event: DisplayEvent): void {
      const period = snapshot();
      const isShown = groupEventsByDay([event], daysOfPeriod(period), period.zone).some(
        ({ events }) => events.length > 0,
      );
      const span = clockSpanOf(event, period.zone);
      if (span && !isShown) look({ anchor: dayKeyAt(span.fromMs) });
      change({ selected: event });
    },
    /** After a write, with what it returned. The read that follows also brings what else it has changed. */
    putInOverlay(event: DisplayEvent): void {
      const others = snapshot().overlay.filter((written) => !sameEvent(written, event));
      change({ overlay: [event, ...others] });
      readAnew();
    },
    /** After a deletion: it leaves the screen at once. */
    forget(event: DisplayEvent): void {
      const { load, overlay, selected } = snapshot();
      change({
        selected: selected && sameEvent(selected, event) ? null : selected,
        overlay: overlay.filter((written) => !sameEvent(written, event)),
        ...(load.kind === 'loaded' && {
          load: {
            ...load,
            local: load.local && {
              ...load.local,
              records: load.local.records.filter((record) => !isSameRecord(record, event)),
            },
            cloud: load.cloud?.ok
              ? { ...load.cloud, events: load.cloud.events.filter((other) => !sameEvent(other, event)) }
              : load.cloud,
          },
        }),
      });
      readAnew();
    },
    /** After its writes were switched on or off. */
    putAccount(account: CalendarWriteAccount): void {
      const { accounts: known } = snapshot();
      if (known.kind !== 'listed') return;
      const accounts = known.accounts.map((other) => (other.accountId === account.accountId ? account : other));
      change({ accounts: { kind: 'listed', accounts } });
    },
  };
}
