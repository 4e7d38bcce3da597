/**
 * What the calendar knows: the period that is looked at, what was read for it, and what was written since. The views draw this
 * state, and whoever writes an event tells it here.
 */
import type { CalendarAccountsAnswer, CalendarWriteAccount } from '../../../bridge/calendar.ts';
import type { CalendarEventWire } from '../../engine/calendar.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { createStore } from '../createStore.ts';
import { syncSnapshotOf, wireToDisplayEvent, type CalendarSyncs } from './calendarData.ts';
import {
  boundsOfPeriod,
  sameEvent,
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
import { createPeriodShelf } from './periodShelf.ts';
import type { DisplayEvent } from './types.ts';

/** A synchronisation of several calendars ends in a burst, which costs one read. */
export const SYNC_REFETCH_COALESCE_MS = 200;
/** Faster reads replace what is on the screen in one go, without grey shapes between. */
const PATIENCE_MS = 100;

/** What a build lacks is missing here too. */
export interface CalendarPorts {
  platformCalendar?: CloudCall;
  listLocalEvents?: LocalCall;
  listAccounts?(): Promise<CalendarAccountsAnswer>;
  onEngineEvent?(listener: (event: EngineEvent) => void): () => void;
  /** Settles when the page has nothing else to do. Without it nothing is read ahead. */
  rest?: (() => Promise<unknown>) | undefined;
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
  /** What writes returned, the newest first, until a read that began after them has it too. */
  overlay: readonly { event: DisplayEvent; readsBefore: number }[];
  /** Everything that is known of, each event once: also such as lie outside of the period. */
  events: readonly DisplayEvent[];
  selected: DisplayEvent | null;
  syncs: CalendarSyncs;
}

export type CalendarStore = ReturnType<typeof createCalendarStore>;

export const listedAccounts = ({ accounts }: Pick<CalendarState, 'accounts'>): readonly CalendarWriteAccount[] =>
  accounts.kind === 'listed' ? accounts.accounts : [];

/** Neither the cloud nor this computer had an answer. Nothing can be written then. */
export const isUnavailable = ({ load }: Pick<CalendarState, 'load'>): boolean =>
  load.kind === 'loaded' && load.cloud?.ok === false && load.local === null;

const keyOf = ({ account, eventId }: Pick<DisplayEvent, 'account' | 'eventId'>) => `${account}\n${eventId}`;
const isSameRecord = (record: CalendarEventWire, event: DisplayEvent) =>
  record.event_id === event.eventId && record.account_id === event.account;

type Sources = [
  records: readonly CalendarEventWire[],
  ofCloud: readonly DisplayEvent[],
  overlay: CalendarState['overlay'],
  accounts: CalendarAccountsState,
];

const NOTHING: never[] = [];

const sourcesOf = ({ load, overlay, accounts }: CalendarState): Sources => [
  (load.kind === 'loaded' && load.local?.records) || NOTHING,
  load.kind === 'loaded' && load.cloud?.ok ? load.cloud.events : NOTHING,
  overlay,
  accounts,
];

/** What was written wins over what was read before, and this computer's copy over the cloud's. */
function mergedEvents([records, ofCloud, overlay, accounts]: Sources): DisplayEvent[] {
  const accountOf = new Map(listedAccounts({ accounts }).map((account) => [account.accountId, account]));
  const events = new Map<string, DisplayEvent>();
  const add = (event: DisplayEvent) => {
    const key = keyOf(event);
    if (!events.has(key) && !Number.isNaN(Date.parse(event.startTime))) events.set(key, event);
  };
  for (const { event } of overlay) add(event);
  for (const record of records) add(wireToDisplayEvent(record, accountOf.get(record.account_id)));
  ofCloud.forEach(add);
  return [...events.values()];
}

export function createCalendarStore({ now = Date.now, ...ports }: CalendarPorts) {
  const { snapshot, subscribe, set } = createStore<CalendarState>({
    mode: 'agenda',
    anchor: todayKey(now()),
    zone: '',
    today: todayKey(now()),
    load: { kind: 'opening' },
    accounts: { kind: 'loading' },
    overlay: [],
    events: [],
    selected: null,
    syncs: new Map(),
  });
  const shelf = createPeriodShelf();
  let reads = 0;
  let patience: ReturnType<typeof setTimeout> | undefined;
  let reread: ReturnType<typeof setTimeout> | undefined;

  function change(part: Partial<CalendarState>): void {
    const before = snapshot();
    const state = { ...before, ...part };
    const known = sourcesOf(before);
    const sources = sourcesOf(state);
    if (sources.some((source, at) => source !== known[at])) {
      state.events = mergedEvents(sources);
      const { selected } = state;
      // Whoever looks at an event sees its newest version.
      if (selected) state.selected = state.events.find((event) => sameEvent(event, selected)) ?? selected;
    }
    set(state);
  }

  /** Everything that was heard so far. */
  function show(own: number, read: Omit<LoadedPeriod, 'kind' | 'localSeam'>): void {
    clearTimeout(patience);
    patience = undefined;
    const { load, overlay } = snapshot();
    const before = load.kind === 'loaded' ? load.local : null;
    const local = before && read.local ? keepUnchanged(before, read.local) : read.local;
    const isNews = (event: DisplayEvent) => !local?.records.some((record) => isSameRecord(record, event));
    const left = overlay.filter(({ event, readsBefore }) => readsBefore >= own || isNews(event));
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
    const local = await readLocal(ports.listLocalEvents, bounds, firstLimit, (part) => {
      if (own !== reads) return false;
      // Each time all of it is drawn anew, so each time it at least doubles.
      if (!isQuiet && part.records.length >= 2 * shownCount) {
        shownCount = part.records.length;
        show(own, { period, cloud, local: part, isDone: false });
      }
      return true;
    });
    if (own !== reads) return;
    if (local && local.records.length > 0 && !isCloudIn) show(own, { period, cloud, local, isDone: false });
    await fromCloud;
    if (own !== reads) return;
    show(own, { period, cloud, local, isDone: true });
    if (!local) return;
    shelf.put(bounds, { cloud, local });
    await readAhead(own, period);
  }

  /** Where most people go next, for as long as nobody goes anywhere. */
  async function readAhead(own: number, period: Period): Promise<void> {
    const { mode, anchor } = period;
    const next: Period[] = [
      { ...period, mode: 'month' },
      { ...period, anchor: steppedAnchor(mode, anchor, 1) },
      { ...period, anchor: steppedAnchor(mode, anchor, -1) },
    ];
    for (const bounds of next.map(boundsOfPeriod)) {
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
    void read(true);
  }

  /** Whoever has changed something sees it wherever they go. */
  function readAnew(): void {
    shelf.clear();
    // Where nothing stands yet, the first events need not wait for the last.
    void read(snapshot().events.length > 0);
  }

  async function listAccounts(): Promise<void> {
    try {
      const answer = await ports.listAccounts?.();
      if (answer?.ok) change({ accounts: { kind: 'listed', accounts: answer.accounts } });
      else change({ accounts: { kind: 'failed', reason: answer?.reason ?? 'bad_response' } });
    } catch {
      change({ accounts: { kind: 'failed', reason: 'bad_response' } });
    }
  }

  function hear(event: EngineEvent): void {
    if (event.event !== 'calendar_sync_status') return;
    change({ syncs: new Map(snapshot().syncs).set(event.calendar_account_id, syncSnapshotOf(event)) });
    if (event.state !== 'ok') return;
    reread ??= setTimeout(() => {
      reread = undefined;
      readAnew();
    }, SYNC_REFETCH_COALESCE_MS);
  }

  return {
    snapshot,
    subscribe,
    read,
    listAccounts,

    /** Whoever looks at today sees the next day from midnight on. */
    followClock(nowMs: number): void {
      const { anchor, today, zone } = snapshot();
      const next = todayKey(nowMs, zone);
      if (next === today) return;
      change({ today: next, ...(anchor === today && { anchor: next }) });
      if (anchor === today) void read(true);
    },

    /** For as long as the calendar is open. */
    attend(): () => void {
      const leave = ports.onEngineEvent?.(hear);
      void listAccounts();
      void read(false);
      return () => {
        leave?.();
        clearTimeout(reread);
        clearTimeout(patience);
        reread = patience = undefined;
        // What is still on its way comes too late.
        reads += 1;
      };
    },

    setMode: (mode: CalendarGridMode): void => look({ mode }),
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
    /** After a write, with what it returned. The read that follows also brings what else it has changed. */
    putInOverlay(event: DisplayEvent): void {
      const others = snapshot().overlay.filter((written) => !sameEvent(written.event, event));
      change({ overlay: [{ event, readsBefore: reads }, ...others] });
      readAnew();
    },
    /** After a deletion: it leaves the screen at once. */
    forget(event: DisplayEvent): void {
      const { load, overlay } = snapshot();
      change({
        selected: null,
        overlay: overlay.filter((written) => !sameEvent(written.event, event)),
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
      const accounts = listedAccounts(snapshot()).map((other) =>
        other.accountId === account.accountId ? account : other,
      );
      change({ accounts: { kind: 'listed', accounts } });
    },
  };
}
