/**
 * Adds and removes calendar accounts, and tells each new engine of them: it keeps their passwords in memory only. A password
 * is in the vault before the engine hears of it, and out of the vault before the engine forgets it.
 */
import { unescape } from 'node:querystring';
import * as z from 'zod';
import type { CalendarAccountAnswer, RemoveCalendarAnswer } from '../../../bridge/calendar.ts';
import { CALENDAR_IPC } from '../../../bridge/channels.ts';
import { isOneOf, isRecord } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { type CalendarCredential, PUBLIC_FEED_PASSWORD } from '../../engine/calendar.ts';
import { failureText } from '../../shared/failureText.ts';
import type { Turns } from '../../shared/turns.ts';
import type { Channels } from '../channels/channels.ts';
import { lenientObject, table, trimmedText } from '../channels/schemas.ts';
import { type CalendarEngine, listAccountsFromEngine, toWriteAccount, type Verdict, verdictOf } from './accountRows.ts';
import { calendarAddConfig, CALENDAR_PROVIDERS, type CalendarProvider } from './calendarAddConfig.ts';
import { type CalendarCredentialStore, type StoredCalendarAccount, urlOfConfig } from './calendarCredentialStore.ts';
import { createCalendarLocalListHandler } from './calendarLocalRead.ts';

export interface CalendarAccountPorts {
  /** Null when no engine runs. */
  portOf(): CalendarEngine | null;
  nextId(): number;
  store: CalendarCredentialStore;
  inTurn: Turns;
}

const refuse = (reason: string) => ({ ok: false, reason }) as const;
const NO_ENGINE = refuse('engine_unavailable');

async function tellEngine(
  port: CalendarEngine,
  nextId: () => number,
  record: StoredCalendarAccount,
  mark: { is_new?: true } = {},
): Promise<Verdict> {
  const command = 'upsert_calendar_account';
  return verdictOf(await port.sendCommand({ command, request_id: nextId(), ...record, ...mark }), 'refused');
}

async function forgetInEngine(port: CalendarEngine, nextId: () => number, accountId: AccountId): Promise<Verdict> {
  const command = 'remove_calendar_account';
  return verdictOf(await port.sendCommand({ command, request_id: nextId(), account_id: accountId }), 'refused');
}

// -------------------------------------------------------------------------------------------- adding

const anyText = z.string().catch('');
const ADDITION = lenientObject({
  provider: trimmedText.transform((name) => (name === 'proton-ics' ? 'proton' : name)),
  calendarUrl: trimmedText,
  email: trimmedText,
  displayName: trimmedText,
  username: trimmedText,
  password: anyText,
  credential: z.unknown().optional(),
  writeEnabled: z.boolean().catch(false),
});
type Addition = z.output<typeof ADDITION>;

const ADDRESS = /^[^\s@]+@[^\s@]+$/;

/** Whoever has a login of their own may put it before the server's name. A password there would go where addresses go. */
function readAddress(typed: string): { url: string; login: string } | null {
  const url = URL.parse(typed);
  if (url?.protocol !== 'https:' || url.password) return null;
  const login = unescape(url.username);
  url.username = '';
  return { url: login ? url.href : typed.replace(/^https:\/*/i, 'https://'), login };
}

/** Without a username where none was given. */
function credentialOf(asked: Addition, provider: CalendarProvider, login: string): CalendarCredential | null {
  const pair = table.parse(asked.credential);
  const password = anyText.parse(pair['password']) || asked.password || anyText.parse(asked.credential);
  if (password.trim() === '') return null;
  const username = trimmedText.parse(pair['username']) || asked.username || login;
  if (provider === 'caldav') return { username, password };
  const token = password.trim();
  if (token === PUBLIC_FEED_PASSWORD) return { username, password: token };
  return { username, password: '', auth_header: /^(?:basic|bearer) /i.test(token) ? token : `Bearer ${token}` };
}

/** The same for a calendar however its address was typed, and whatever the engine is to do with it. */
function placeOf(address: unknown): string {
  const url = URL.parse(String(address));
  return url ? url.origin + url.pathname.replace(/\/+$/, '') + url.search : String(address);
}

/** Many servers know "ann" and "ann@one.example" for the same. */
function isSameLogin(one: string, other: string): boolean {
  const [first, second] = [one.toLowerCase(), other.toLowerCase()];
  return first === second || first.split('@')[0] === second || first === second.split('@')[0];
}

/**
 * Whoever adds a calendar again mends it, mostly with a new password. Another calendar under the same address, or another
 * login there, is another account, with a number in its id and, unless it was given a name, in that too.
 */
function identify(
  { provider, email, login }: { provider: CalendarProvider; email: string; login: string },
  url: string,
  stored: readonly StoredCalendarAccount[],
): { accountId: AccountId; usualName: string | null } {
  const first = `cal:${provider}:${email.toLowerCase()}`;
  const idOf = (number: number) => (number === 1 ? first : `${first}:${number}`);
  const own = new Map(stored.map((record) => [record.account.account_id, placeOf(urlOfConfig(record))]));
  let free = 1;
  while (own.has(idOf(free))) free++;
  const same = stored.find(({ account: { account_id: id }, credential }) => {
    const isOwn = id === first || id.startsWith(`${first}:`);
    return isOwn && own.get(id) === placeOf(url) && (login === '' || isSameLogin(login, credential.username));
  });
  if (same) return { accountId: same.account.account_id, usualName: null };
  return { accountId: idOf(free), usualName: free === 1 ? null : `${email} (${free})` };
}

export function createCalendarAddAccountHandler({ portOf, nextId, store, inTurn }: CalendarAccountPorts) {
  return async function addAccount(request: unknown): Promise<CalendarAccountAnswer> {
    const asked = ADDITION.parse(request);
    const { provider, email, displayName, writeEnabled } = asked;
    if (!isOneOf(CALENDAR_PROVIDERS, provider)) return refuse('unknown_provider');
    if (!asked.calendarUrl) return refuse('calendar_url_required');
    const address = readAddress(asked.calendarUrl);
    if (!address) return refuse('invalid_url');
    const { url, login } = address;
    const given = credentialOf(asked, provider, login);
    if (!given) return refuse('credential_required');
    if (!ADDRESS.test(email)) return refuse('email_required');
    const port = portOf();
    if (!port) return NO_ENGINE;

    const { accountId, usualName } = identify({ provider, email, login }, url, store.list());
    return inTurn(accountId, async () => {
      const previous = store.get(accountId);
      // Many servers know people by the part before the "@", which the engine tries next.
      const credential = { ...given, username: given.username || previous?.credential.username || email };
      const account = {
        account_id: accountId,
        provider,
        // The form only ever switches changes on; the list of calendars also switches them off.
        write_enabled: provider === 'caldav' && (writeEnabled || previous?.account.write_enabled === true),
        email,
        display_name: displayName || previous?.account.display_name || usualName,
      };
      const record = { account, config_json: JSON.stringify(calendarAddConfig(provider, url)), credential };
      const kept = store.put(record);
      if (!kept.ok) return refuse(kept.error);
      const verdict = await tellEngine(port, nextId, record, { is_new: true }).catch(() => null);
      if (verdict?.ok) return { ok: true, account: toWriteAccount(account) };

      if (previous) store.put(previous);
      else store.remove(accountId);
      if (verdict) return verdict;
      // An engine that fell silent may have taken it before.
      const undo = previous ? tellEngine(port, nextId, previous) : forgetInEngine(port, nextId, accountId);
      undo.catch(() => {});
      return NO_ENGINE;
    });
  };
}

// ------------------------------------------------------------------------------------------ removing

export function createCalendarRemoveAccountHandler({ portOf, nextId, store, inTurn }: CalendarAccountPorts) {
  return async function removeAccount(request: unknown): Promise<RemoveCalendarAnswer> {
    if (!isRecord(request)) return refuse('invalid_request');
    const accountId = trimmedText.parse(request['accountId'] ?? request['account_id']);
    if (!accountId) return refuse('account_id_required');
    const port = portOf();
    if (!port) return NO_ENGINE;
    return inTurn(accountId, async () => {
      if (!store.remove(accountId) && store.mayHold(accountId)) {
        return refuse('credential_not_removed: the encrypted calendar credential store could not be rewritten');
      }
      // Even when the engine refuses, no later one is told of an account that is half gone.
      const verdict = await forgetInEngine(port, nextId, accountId).catch(() => NO_ENGINE);
      return verdict.ok ? { ok: true, accountId } : verdict;
    });
  };
}

// ---------------------------------------------------------------------------------------- channels

/** `onChanged` runs after an account has come or gone. */
export function registerCalendarAddAccountIpc(
  ipc: Channels,
  accounts: CalendarAccountPorts,
  onChanged: () => void,
): void {
  const telling =
    <Answer extends { ok: boolean }>(change: (request: unknown) => Promise<Answer>) =>
    async (_event: unknown, request: unknown): Promise<Answer> => {
      const answer = await change(request);
      if (answer.ok) onChanged();
      return answer;
    };
  const listLocalEvents = createCalendarLocalListHandler(accounts);
  ipc.handle(CALENDAR_IPC.addAccount, telling(createCalendarAddAccountHandler(accounts)));
  ipc.handle(CALENDAR_IPC.removeAccount, telling(createCalendarRemoveAccountHandler(accounts)));
  ipc.handle(CALENDAR_IPC.listLocalEvents, (_event, request) => listLocalEvents(request));
}

// ----------------------------------------------------------------------------------- a new engine

export type CalendarReplayOutcome = { accountId: AccountId } & Verdict;

export async function replayStoredCalendarAccounts(
  port: CalendarEngine,
  nextId: () => number,
  store: Pick<CalendarCredentialStore, 'get' | 'list'>,
  inTurn: Turns,
): Promise<CalendarReplayOutcome[]> {
  const outcomes: CalendarReplayOutcome[] = [];
  for (const { account } of store.list()) {
    const accountId = account.account_id;
    const verdict = await inTurn(accountId, async () => {
      // As it is by now: it may have been switched or removed since.
      const record = store.get(accountId);
      return record ? tellEngine(port, nextId, record) : null;
    }).catch((error: unknown) => refuse(failureText(error, 'engine_unavailable')));
    if (verdict) outcomes.push({ accountId, ...verdict });
  }
  return outcomes;
}

/** The program may have ended between the two steps of a removal. Answers whether the engine still knew of such accounts. */
export async function finishRemovals(
  port: CalendarEngine,
  nextId: () => number,
  store: Pick<CalendarCredentialStore, 'mayHold'>,
  inTurn: Turns,
): Promise<boolean> {
  const listed = await listAccountsFromEngine(port, nextId);
  let isAnyGone = false;
  for (const { accountId } of listed.ok ? listed.accounts : []) {
    await inTurn(accountId, async () => {
      if (store.mayHold(accountId)) return;
      const verdict = await forgetInEngine(port, nextId, accountId).catch(() => NO_ENGINE);
      isAnyGone ||= verdict.ok;
    });
  }
  return isAnyGone;
}
