/**
 * What providers know of their users beside mail: as whom they may send, and the people in their address books. It is read
 * once an account has come online, and every hour from then on.
 */
import { saveProviderContacts } from '../store/providerContacts.ts';
import { createSql } from '../store/statements.ts';
import { type AccountSession, type Engine, ServerFailure, type ServerFailureKind } from '../types.ts';
import { readAddressBook } from './addressBooks.ts';
import { readIdentities } from './googleIdentities.ts';
import { isNotGranted, openRoad } from './road.ts';

const PAUSE_MS = 60 * 60_000;
const RETRY_MS = 5 * 60_000;
/** A large address book comes in many pages. */
const READING_MS = 10 * 60_000;

/** By these words the windows tell what the user can do about it. */
const ERROR_CLASSES: Partial<Record<ServerFailureKind, string>> = { auth_required: 'auth', offline: 'network' };

/** Returns what ends it. */
export function followProviders({ accounts, database, emit, now, after, log }: Engine): () => void {
  const sql = createSql(database);
  const waiting = new Map<string, () => void>();
  let hasEnded = false;
  const isCurrent = (session: AccountSession) => !hasEnded && accounts.get(session.config.account_id) === session;

  async function readSendAs(session: AccountSession): Promise<void> {
    const road = openRoad(session, READING_MS);
    if (road?.provider !== 'google') return;
    const identities = await readIdentities(road);
    if (isCurrent(session)) accounts.showSendAs(session.config.account_id, identities);
  }

  async function readContacts(session: AccountSession): Promise<void> {
    const { account_id, mailbox_address: sharedMailbox } = session.config;
    const road = openRoad(session, READING_MS);
    if (!road || sharedMailbox) return;
    const tell = (state: string, more: { last_ok_ms?: number; error_class?: string } = {}) => {
      if (isCurrent(session)) {
        emit({ event: 'provider_capability_status', account_id, capability: 'contacts', state, ...more });
      }
    };
    try {
      let isGranted = false;
      const contacts = await readAddressBook(road, () => {
        // Only an answer proves that the user has allowed it.
        if (!isGranted) tell('syncing');
        isGranted = true;
      });
      let hasChanged = false;
      for await (const isNews of saveProviderContacts(database, sql, account_id, contacts)) {
        hasChanged ||= isNews;
        if (!isCurrent(session)) break;
      }
      if (hasChanged && !hasEnded) emit({ event: 'contacts_changed', account_id });
      tell('ok', { last_ok_ms: now() });
    } catch (error) {
      if (isNotGranted(error)) return tell('not_connected');
      if (error instanceof ServerFailure) tell('error', { error_class: ERROR_CLASSES[error.kind] ?? error.kind });
      throw error;
    }
  }

  async function look(session: AccountSession): Promise<void> {
    const results = await Promise.allSettled([readSendAs(session), readContacts(session)]);
    if (!isCurrent(session)) return;
    const failures = results.flatMap((result) => (result.status === 'rejected' ? [result.reason as Error] : []));
    for (const failure of failures) {
      if (!(failure instanceof ServerFailure)) log(`what a provider knows was not taken over: ${failure.name}`);
    }
    const { account_id } = session.config;
    waiting.get(account_id)?.();
    waiting.set(
      account_id,
      after(failures.length > 0 ? RETRY_MS : PAUSE_MS, () => void look(session)),
    );
  }

  const stopFollowing = accounts.onStarted((session) => {
    if (!session.tokens) return;
    const stopListening = session.onOnline(async () => {
      stopListening();
      void look(session);
    });
  });

  return () => {
    hasEnded = true;
    stopFollowing();
    for (const cancel of waiting.values()) cancel();
  };
}
