/**
 * What a page may ask of a sign-in on this device. It names an address or an account; whom that account belongs to, and
 * what is asked of the provider, is decided here.
 */
import {
  type ConnectStandaloneResult,
  STANDALONE_CAPABILITIES,
  type StandaloneCapability,
} from '../../../../bridge/accounts.ts';
import { isFilledText, isOneOf } from '../../../../bridge/values.ts';
import type { AccountId, OAuthProvider } from '../../../engine/accounts.ts';
import { failureText } from '../../../shared/failureText.ts';
import { table } from '../../channels/schemas.ts';
import type { StandaloneAccountRecord } from '../standaloneStore.ts';
import { standaloneAccountIdFor } from './standaloneConfig.ts';

/**
 * For a mailbox that signs in again, the identity comes from its stored record; for a new one,
 * from the page's checked input. loginHint is the address of the person who signs in, also where
 * mailboxAddress names a shared mailbox.
 */
export interface StandaloneConnectRequest {
  provider: OAuthProvider;
  email: string;
  displayName: string | null;
  mailboxAddress?: string | undefined;
  capabilities?: StandaloneCapability[] | undefined;
  loginHint: string;
  /** The mailbox is another account's until now, whose mail the new one gets before it reads any itself. */
  takesOver?: AccountId | undefined;
}

const PROVIDERS: readonly OAuthProvider[] = ['m365', 'google'];

const textOf = (value: unknown) => (isFilledText(value) ? value : undefined);
const isSameText = (one: string, other: string) => one.trim().toLowerCase() === other.trim().toLowerCase();

/** Absent when nothing known was asked for. */
export function parseStandaloneCapabilities(value: unknown): StandaloneCapability[] | undefined {
  // Anything but an array counts as an empty list, and unknown entries drop out without an error.
  // Two equal known entries and one unknown one give a list of one.
  const asked = Array.isArray(value) ? value.filter((each) => isOneOf(STANDALONE_CAPABILITIES, each)) : [];
  return asked.length > 0 ? [...new Set(asked)] : undefined;
}

/** A page can only guess the provider of a company's domain. */
export const resolveStandaloneProvider = <Provider>(
  provider: Provider,
  email: string,
  stored: readonly StandaloneAccountRecord[],
): Provider | OAuthProvider => stored.find((record) => isSameText(record.email, email))?.provider ?? provider;

export interface ConnectRequestPorts {
  connect(request: StandaloneConnectRequest): Promise<ConnectStandaloneResult>;
  stored(): StandaloneAccountRecord[];
}

export function createConnectStandaloneIpcHandler({ connect, stored }: ConnectRequestPorts) {
  function requestOf(input: Record<string, unknown>): StandaloneConnectRequest | string {
    const capabilities = parseStandaloneCapabilities(input['capabilities']);
    const { reconsentAccountId, provider: guess, email, displayName, mailboxAddress } = input;
    const records = stored();
    if (reconsentAccountId != null) {
      const record = records.find(({ accountId }) => accountId === reconsentAccountId);
      if (!record) return 'This mailbox is not connected by signing in.';
      // A field the page left out is no contradiction. One it did send has to be text and match
      // the record, so a number counts as another mailbox.
      const isOther = (named: unknown, own: string) =>
        named != null && !(typeof named === 'string' && isSameText(named, own));
      // The id is derived anew, so a record whose id does not fit its own address is refused too.
      // A page that names a shared mailbox for a record without one fails as well.
      if (
        standaloneAccountIdFor(record) !== record.accountId ||
        isOther(email, record.email) ||
        isOther(mailboxAddress, record.mailboxAddress ?? '') ||
        isOther(guess, record.provider)
      ) {
        return 'This sign-in is for another mailbox.';
      }
      // capabilities stands after the spread, so what this request asks for counts. A displayName
      // from the page is not used here.
      const { accountId: _, ...identity } = record;
      return { ...identity, capabilities, loginHint: record.email };
    }
    if (!isFilledText(email)) return 'This is no mail address.';
    // Resolved before it is checked: for an address already stored, its stored provider replaces
    // even a guess that is not in PROVIDERS.
    const provider = resolveStandaloneProvider(guess, email, records);
    if (!isOneOf(PROVIDERS, provider)) return 'This provider is not known.';
    return {
      provider,
      email,
      displayName: textOf(displayName) ?? null,
      mailboxAddress: textOf(mailboxAddress),
      capabilities,
      loginHint: email.trim(),
    };
  }

  return async (input: unknown): Promise<ConnectStandaloneResult> => {
    const fields = table.parse(input);
    // A refusal has to name a provider before one is settled, so an unknown or absent guess is
    // reported as m365. Once the request stands, its own provider takes over for later failures.
    let provider: OAuthProvider = isOneOf(PROVIDERS, fields['provider']) ? fields['provider'] : 'm365';
    try {
      const request = requestOf(fields);
      if (typeof request === 'string') return { ok: false, provider, reason: 'invalid_request', detail: request };
      ({ provider } = request);
      // Without the await a rejected connect would get past the catch and reach the caller as an
      // error instead of an answer.
      return await connect(request);
    } catch (error) {
      return { ok: false, provider, reason: 'engine_unavailable', detail: failureText(error, 'The sign-in failed') };
    }
  };
}
