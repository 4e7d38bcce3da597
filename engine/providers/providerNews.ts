/**
 * What providers know of their users beside mail: as whom they may send, which labels they have hidden, the people in
 * their address books, and their calendars.
 * It is read once an account has come online, and again and again from then on.
 */
import { isDeepStrictEqual } from 'node:util';
import { standaloneOf } from '../oauth/providers.ts';
import { keptSettings } from '../store/accountSettings.ts';
import { saveProviderContacts } from '../store/providerContacts.ts';
import { createSql } from '../store/statements.ts';
import { type AccountSession, type Engine, ServerFailure } from '../types.ts';
import { readAddressBook } from './addressBooks.ts';
import { calendarNews } from './calendarNews.ts';
import { readCapability } from './capability.ts';
import { readIdentities } from './googleIdentities.ts';
import { readLabels } from './googleRules.ts';
import { openRoad } from './road.ts';

export interface ProviderNews {
  pauseMs: number;
  retryMs: number;
  /** It is read also each time that the account has come online again. */
  isWantedOnReturn?: true;
  /** It is read also when the user wants to see what others have changed in calendars. */
  isOfCalendars?: true;
  /** Rejects with what went wrong. Nobody may hear of an account that is no longer current. */
  read(session: AccountSession): Promise<void>;
  stop?(): void;
}

export type IsCurrent = (session: AccountSession) => boolean;

const MINUTE_MS = 60_000;
const PACE = { pauseMs: 60 * MINUTE_MS, retryMs: 5 * MINUTE_MS };
/** A large address book comes in many pages. */
const READING_MS = 10 * MINUTE_MS;

const sendAsNews = ({ accounts }: Engine, isCurrent: IsCurrent): ProviderNews => ({
  ...PACE,
  async read(session) {
    const road = openRoad(session, READING_MS);
    if (road?.provider !== 'google') return;
    const identities = await readIdentities(road);
    if (isCurrent(session)) accounts.showSendAs(session.config.account_id, identities);
  },
});

/** The list of folders is made anew with them. */
function labelNews({ database }: Engine, isCurrent: IsCurrent): ProviderNews {
  const settings = keptSettings(database);
  return {
    ...PACE,
    isWantedOnReturn: true,
    async read(session) {
      const { account_id } = session.config;
      const road = openRoad(session, READING_MS);
      if (road?.provider !== 'google') return;
      const hidden = (await readLabels(road)).filter((label) => label.labelListVisibility === 'labelHide');
      const hidden_labels = hidden.map(({ name }) => name).toSorted();
      if (!isCurrent(session) || isDeepStrictEqual(settings.read(account_id).hidden_labels, hidden_labels)) return;
      settings.change(account_id, { hidden_labels });
      // Without a connection the next one does it.
      void session.synchronise().catch(() => {});
    },
  };
}

function contactNews({ database, emit, now }: Engine, isCurrent: IsCurrent): ProviderNews {
  const sql = createSql(database);
  return {
    ...PACE,
    async read(session) {
      const { account_id, mailbox_address: sharedMailbox } = session.config;
      const road = openRoad(session, READING_MS);
      if (!road || sharedMailbox) return;
      const takeOver = async (onAnswer: () => void) => {
        const contacts = await readAddressBook(road, onAnswer);
        let hasChanged = false;
        for await (const isNews of saveProviderContacts(database, sql, account_id, contacts)) {
          hasChanged ||= isNews;
          if (!isCurrent(session)) break;
        }
        if (hasChanged) emit({ event: 'contacts_changed', account_id });
      };
      await readCapability(takeOver, now, (news) => {
        if (!isCurrent(session)) return;
        emit({ event: 'provider_capability_status', account_id, capability: 'contacts', ...news });
      });
    },
  };
}

export function followProviders(engine: Engine) {
  const { accounts, steadyNow, after, log } = engine;
  const waiting = new Map<string, () => void>();
  const ofCalendars = new Map<string, () => void>();
  let hasEnded = false;
  const isCurrent: IsCurrent = (session) => !hasEnded && accounts.get(session.config.account_id) === session;
  const subjects = [sendAsNews, labelNews, contactNews, calendarNews].map((create) => create(engine, isCurrent));

  function follow(
    session: AccountSession,
    { read, pauseMs, retryMs, isWantedOnReturn, isOfCalendars }: ProviderNews,
    key: string,
  ): void {
    let isReading = false;
    let readAtMs = -Infinity;
    let isWelcome = false;

    async function look(): Promise<void> {
      if (isReading || !isCurrent(session)) return;
      isReading = true;
      waiting.get(key)?.();
      let isRead = false;
      try {
        await read(session);
        isRead = true;
        readAtMs = steadyNow();
        isWelcome = true;
      } catch (error) {
        // Who was told to wait does.
        isWelcome = error instanceof ServerFailure && !['auth_required', 'throttled'].includes(error.kind);
        const isExpected = error instanceof ServerFailure || !isCurrent(session);
        if (!isExpected) log(`what a provider knows was not taken over: ${(error as Error).name}`);
      }
      isReading = false;
      if (!isCurrent(session)) return;
      const cancel = after(isRead ? pauseMs : retryMs, () => void look());
      waiting.set(key, cancel);
    }

    if (isOfCalendars) ofCalendars.set(key, () => isWelcome && void look());
    const stopListening = session.onOnline(async () => {
      if (!isWantedOnReturn) stopListening();
      // Some lines break all the time.
      if (steadyNow() - readAtMs > MINUTE_MS) void look();
    });
  }

  const stopFollowing = accounts.onStarted((session) => {
    if (!standaloneOf(session.config)) return;
    const { account_id } = session.config;
    for (const [index, subject] of subjects.entries()) follow(session, subject, `${index} ${account_id}`);
  });

  return {
    lookAtCalendars(): void {
      for (const look of ofCalendars.values()) look();
    },
    stop(): void {
      hasEnded = true;
      stopFollowing();
      for (const { stop } of subjects) stop?.();
      for (const cancel of waiting.values()) cancel();
    },
  };
}
