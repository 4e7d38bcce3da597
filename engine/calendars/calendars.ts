/**
 * The calendar accounts that the user has connected. Their rows outlive the engine; what signs in there is in memory only, and
 * comes anew from the main process after each start.
 */
import { isDeepStrictEqual } from 'node:util';
import {
  ADDRESS_MARKS,
  CALDAV_CONFIG_URL_KEY,
  type CalendarAccountRow,
  type CalendarAccountWire,
  PROTON_CONFIG_URL_KEY,
} from '../../src/engine/calendar.ts';
import type { Command } from '../../src/engine/commands.ts';
import { createTurns } from '../../src/shared/turns.ts';
import { sha256Hex } from '../system/digest.ts';
import { within } from '../server/imapClient.ts';
import type { CalendarStore } from '../store/calendars.ts';
import { type Engine, ServerFailure } from '../types.ts';
import { type CalendarSession, createCalendarSession } from './calendarSession.ts';
import { type CalendarAccess, openCalendarSource } from './calendarSource.ts';
import type { EventKeeper } from './eventKeeper.ts';

/**
 * Holds a session in memory for each account that can sign in, beside the row in the store.
 * `upsert` works out address and credential, opens a source with them, and replaces the running
 * session only when something about signing in has changed. `upsert` and `remove` go through
 * `inTurn` under the account's id, because both touch the row and the `running` map. `look`,
 * `networkChanged` and `stop` take no turn, so `upsert` has to check after its wait whether
 * everything was stopped.
 */
export interface CalendarsPorts {
  engine: Pick<Engine, 'emit' | 'now' | 'after' | 'log'>;
  store: CalendarStore;
  keeper: EventKeeper;
}

/** Less than the main process waits. */
const ANSWER_MS = 25_000;

const ADDRESS_KEYS = { caldav: CALDAV_CONFIG_URL_KEY, proton: PROTON_CONFIG_URL_KEY };

function addressOf({ provider }: CalendarAccountWire, configJson: string): string | undefined {
  try {
    // The parsed text may be `null`, hence the `?.`. The address comes back as it is spelled, so
    // for `upsert` one more slash at its end already makes another address.
    const url = (JSON.parse(configJson) as Record<string, unknown> | null)?.[ADDRESS_KEYS[provider]];
    return typeof url === 'string' && URL.parse(url)?.protocol === 'https:' ? url : undefined;
  } catch {
    return undefined;
  }
}

interface Running {
  access: CalendarAccess;
  session: CalendarSession;
}

export function createCalendars({ engine, store, keeper }: CalendarsPorts) {
  const running = new Map<string, Running>();
  /** By account. */
  const inTurn = createTurns();
  let isStopped = false;

  // Does nothing for an account without a session, so callers need not look first.
  function stop(accountId: string): void {
    running.get(accountId)?.session.stop();
    running.delete(accountId);
  }

  async function upsert({ account, config_json, credential: given, is_new }: Command<'upsert_calendar_account'>) {
    const { account_id: accountId, provider, email } = account;
    const known = store.accounts.get(accountId);
    // An empty text counts as none given, so the stored configuration goes on.
    const configJson = config_json || known?.configJson;
    if (configJson === undefined) throw new ServerFailure('not_found', 'not_found: unknown calendar account');
    const url = addressOf(account, configJson);
    if (url === undefined) throw new ServerFailure('refused', 'refused: a calendar needs an address with https');

    const present = running.get(accountId)?.access;
    // A command without a credential goes on with the one in memory. After a start there is none:
    // `access` is then undefined, and the row is saved without a session.
    const credential = given ?? present?.credential;
    const access = credential && { provider, url, email, credential };
    // Only a digest of the user name is stored, enough to notice another user after a restart. It
    // stays null until a credential has been given once.
    const login = given ? sha256Hex(given.username) : (known?.login ?? null);
    // True where the calendars kept so far belong to something else: another address, another user
    // name, or a full address added anew. A stored login of null proves nothing, so it does not
    // count as a difference.
    const isOther =
      known !== undefined &&
      (url !== addressOf(known.account, known.configJson) ||
        (known.login !== null && login !== known.login) ||
        (is_new === true && url.includes(ADDRESS_MARKS.full)));
    // Where nothing that signs in differs, only the row is written and the session runs on. This
    // also holds when both are undefined, for an account that still waits for its credential.
    if (!is_new && !isOther && isDeepStrictEqual(access, present))
      return store.accounts.save(account, configJson, login);

    // What was found for one address and user says nothing about another, so the search starts
    // over for those.
    let place = isOther || is_new ? undefined : known?.place;
    const source =
      access &&
      openCalendarSource(access, place, (found) => {
        // The place may turn up while `list` below is running, before the row is saved. It is kept
        // here so that it can be noted once more after the save.
        place = found;
        store.accounts.notePlace(accountId, found);
      });
    // Whoever adds a calendar hears at once what is wrong with it.
    if (is_new && !source) throw new ServerFailure('auth_required', 'auth_required: a calendar needs a password');
    // Asked before anything is stopped or given up: if the list fails, the error leaves here and a
    // session already running goes on. The answer is handed to the new session as `served`.
    const served = is_new && source ? await within(ANSWER_MS, source.list(), new URL(url).hostname) : undefined;
    // `stop` may have been called during the wait. Without this check a session would start that
    // nobody ends.
    if (isStopped) return;
    // The old session ends before its calendars are given up and before another takes its id in
    // `running`.
    stop(accountId);
    if (isOther) store.giveUpCalendars(accountId);
    store.accounts.save(account, configJson, login);
    if (place) store.accounts.notePlace(accountId, place);
    if (access && source) {
      const session = createCalendarSession({ engine, store, keeper }, accountId, source, served);
      running.set(accountId, { access, session });
    }
    if (isOther) void keeper.tidy();
  }

  return {
    list: (): CalendarAccountRow[] =>
      store.accounts.all().map(({ account, sendsInvitations, place }) => ({
        ...account,
        ...(sendsInvitations === undefined ? {} : { sends_invitations: sendsInvitations }),
        ...(place?.addresses?.length ? { addresses: [...place.addresses] } : {}),
      })),

    upsert: (command: Command<'upsert_calendar_account'>) => inTurn(command.account.account_id, () => upsert(command)),

    /** Answers whether it was known. */
    remove: (accountId: string) =>
      inTurn(accountId, async () => {
        // Taken in turn with `upsert`, so that an account being added is not removed halfway. The
        // session ends first, then its calendars and the row go.
        stop(accountId);
        store.giveUpCalendars(accountId);
        const isKnown = store.accounts.remove(accountId);
        void keeper.tidy();
        return isKnown;
      }),

    // Undefined too for an account that has a row but no credential yet.
    session: (accountId: string): CalendarSession | undefined => running.get(accountId)?.session,

    look(): void {
      for (const { session } of running.values()) session.lookIfWelcome();
    },

    networkChanged(): void {
      for (const { session } of running.values()) session.networkChanged();
    },

    stop(): void {
      // Set before the sessions end, for an `upsert` that is still waiting for its server. Nothing
      // sets it back.
      isStopped = true;
      // The call reaches the function above, not this method. Deleting from a `Map` while walking
      // its keys is allowed, and the remaining ones are still visited.
      for (const accountId of running.keys()) stop(accountId);
    },
  };
}
