/**
 * What the calendar knows: the period that is looked at, what was read for it, and what was written since. The views draw this
 * state, and whoever writes an event tells it here.
 */
import type {
  CalendarAccountsAnswer,
  CalendarPeriod,
  CalendarWriteAccount,
  LocalEventsAnswer,
  PlatformCalendarAnswer,
} from '../../../bridge/calendar.ts';
import type { CalendarEventWire } from '../../engine/calendar.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { createStore } from '../createStore.ts';
import { platformToDisplayEvent, syncSnapshotOf, wireToDisplayEvent, type CalendarSyncs } from './calendarData.ts';
import {
  boundsOfPeriod,
  sameEvent,
  steppedAnchor,
  todayKey,
  type CalendarGridMode,
  type Period,
} from './calendarModel.ts';
import type { DisplayEvent } from './types.ts';

/** The most that one read brings. As many may mean that there are more. */
export const READ_LIMIT = 5000;
/** A synchronisation of several calendars ends in a burst, which costs one read. */
export const SYNC_REFETCH_COALESCE_MS = 300;
/** Faster reads replace what is on the screen in one go, without grey shapes between. */
const PATIENCE_MS = 100;

/** What a build lacks is missing here too. */
export interface CalendarPorts {
  platformCalendar?(period: CalendarPeriod): Promise<PlatformCalendarAnswer>;
  listLocalEvents?(period: CalendarPeriod): Promise<LocalEventsAnswer>;
  listAccounts?(): Promise<CalendarAccountsAnswer>;
  onEngineEvent?(listener: (event: EngineEvent) => void): () => void;
  now?(): number;
}

export interface LoadedPeriod {
  kind: 'loaded';
  /** What was asked for: for a moment it may be another than the one that is looked at by now. */
  period: Period;
  cloud: { ok: true; events: readonly DisplayEvent[] } | { ok: false; reason: string };
  /** Null when there was no answer. */
  local: readonly CalendarEventWire[] | null;
  /** Whether this build has calendars on this computer. */
  localSeam: boolean;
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
  load.kind === 'loaded' && !load.cloud.ok && load.local === null;

const keyOf = ({ account, eventId }: Pick<DisplayEvent, 'account' | 'eventId'>) => `${account}\n${eventId}`;
const isSameRecord = (record: CalendarEventWire, event: DisplayEvent) =>
  record.event_id === event.eventId && record.account_id === event.account;

/** What was written wins over what was read before, and this computer's copy over the cloud's. */
function mergedEvents({ load, overlay, accounts }: Pick<CalendarState, 'load' | 'overlay' | 'accounts'>) {
  const accountOf = new Map(listedAccounts({ accounts }).map((account) => [account.accountId, account]));
  const events = new Map<string, DisplayEvent>();
  const add = (event: DisplayEvent) => {
    const key = keyOf(event);
    if (!events.has(key) && !Number.isNaN(Date.parse(event.startTime))) events.set(key, event);
  };
  for (const { event } of overlay) add(event);
  if (load.kind === 'loaded') {
    for (const record of load.local ?? []) add(wireToDisplayEvent(record, accountOf.get(record.account_id)));
    if (load.cloud.ok) load.cloud.events.forEach(add);
  }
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
  let reads = 0;
  let patience: ReturnType<typeof setTimeout> | undefined;
  let reread: ReturnType<typeof setTimeout> | undefined;

  function change(part: Partial<CalendarState>): void {
    const state = { ...snapshot(), ...part };
    if (part.load || part.overlay || part.accounts) {
      state.events = mergedEvents(state);
      const { selected } = state;
      // Whoever looks at an event sees its newest version.
      if (selected) state.selected = state.events.find((event) => sameEvent(event, selected)) ?? selected;
    }
    set(state);
  }

  async function readCloud(bounds: CalendarPeriod): Promise<LoadedPeriod['cloud']> {
    try {
      const answer = await ports.platformCalendar?.(bounds);
      if (answer?.ok) return { ok: true, events: answer.events.map(platformToDisplayEvent) };
      return { ok: false, reason: answer?.reason ?? 'bad_response' };
    } catch {
      return { ok: false, reason: 'bad_response' };
    }
  }

  async function readLocal(bounds: CalendarPeriod): Promise<LoadedPeriod['local']> {
    try {
      const answer = await ports.listLocalEvents?.(bounds);
      return answer?.ok ? answer.events : null;
    } catch {
      return null;
    }
  }

  /** The period that is looked at. A quiet read keeps what is on the screen until it has an answer. */
  async function read(isQuiet: boolean): Promise<void> {
    const own = ++reads;
    const { mode, anchor, zone } = snapshot();
    const period = { mode, anchor, zone };
    if (!isQuiet) patience ??= setTimeout(() => change({ load: { kind: 'loading' } }), PATIENCE_MS);
    const bounds = { ...boundsOfPeriod(period), limit: READ_LIMIT };
    const [cloud, local] = await Promise.all([readCloud(bounds), readLocal(bounds)]);
    if (own !== reads) return;
    clearTimeout(patience);
    patience = undefined;
    const overlay = snapshot().overlay.filter(
      ({ event, readsBefore }) => readsBefore >= own || !local?.some((record) => isSameRecord(record, event)),
    );
    change({
      load: { kind: 'loaded', period, cloud, local, localSeam: ports.listLocalEvents !== undefined },
      overlay,
    });
  }

  function look(part: Partial<Period & Pick<CalendarState, 'today'>>): void {
    change({ ...part, selected: null });
    void read(false);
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
      void read(true);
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
      void read(true);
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
            local: load.local?.filter((record) => !isSameRecord(record, event)) ?? null,
            cloud: load.cloud.ok
              ? { ok: true, events: load.cloud.events.filter((other) => !sameEvent(other, event)) }
              : load.cloud,
          },
        }),
      });
      void read(true);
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
