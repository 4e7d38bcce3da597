/** Connects mailboxes by signing in with their provider: through the cloud service, or directly on this device. */
import * as z from 'zod';
import type {
  ConnectableProvider,
  ConnectProviderResult,
  ConnectStandaloneResult,
  StandaloneConnectInput,
} from '../../../bridge/accounts.ts';
import { IPC } from '../../../bridge/channels.ts';
import type { OAuthProvider } from '../../engine/accounts.ts';
import { isOneOf } from '../../../bridge/values.ts';
import { failureText } from '../../shared/failureText.ts';
import { filledText, perhaps, present, table } from '../channels/schemas.ts';
import type { Channels } from '../channels/channels.ts';
import { isMailboxAddress } from '../../shared/mailboxAddress.ts';

/**
 * Wider than what can be connected directly on this device: 'proton' is accepted here but not by
 * STANDALONE_INPUT.
 */
const CONNECTABLE_PROVIDERS: readonly ConnectableProvider[] = ['m365', 'google', 'proton'];

/**
 * There is no kind for another mailbox that is allowed: a request either means the user's own or
 * is turned down with a reason.
 */
export type ThroughTavrenMailboxDecision =
  | { kind: 'primary' }
  | { kind: 'reject'; detail: 'invalid_mailbox_address' | 'shared_mailbox_not_supported_on_this_path' };

/** The cloud opens nothing but the user's own mailbox. */
export function decideThroughTavrenMailbox(value: unknown): ThroughTavrenMailboxDecision {
  // The user's own mailbox is meant by leaving the address out. Any address that is given leads to
  // a rejection, even if it should be the user's own, because nothing here compares it.
  if (value === undefined || value === null || value === '') return { kind: 'primary' };
  const isAddress = typeof value === 'string' && isMailboxAddress(value.trim());
  return {
    kind: 'reject',
    detail: isAddress ? 'shared_mailbox_not_supported_on_this_path' : 'invalid_mailbox_address',
  };
}

/**
 * A failure may come as an answer or as a rejected promise; the handler below turns the second
 * into the first.
 */
export interface ProviderConnector {
  connect(provider: ConnectableProvider): Promise<ConnectProviderResult>;
}

export interface ConnectPorts {
  /** Absent without a cloud service. */
  providerConnector?: ProviderConnector;
  /** Absent while no client for sign-ins on this device exists. */
  connectStandalone?: (input: unknown) => Promise<ConnectStandaloneResult>;
  /**
   * Asked separately for each provider. Without this port both count as not configured.
   */
  isStandaloneConfigured?: (provider: OAuthProvider) => Promise<boolean>;
}

/**
 * Absent ports get defaults or are checked at the call, so all three channels are registered
 * whichever ports exist, and a page gets a reason where something is lacking.
 */
export function registerMailboxAwareConnectHandlers(
  channels: Channels,
  { providerConnector, connectStandalone = notConfigured, isStandaloneConfigured = async () => false }: ConnectPorts,
): void {
  channels.handle(IPC.accountsConnectProvider, async (_event, provider, options): Promise<ConnectProviderResult> => {
    // The order of the checks decides the reason given: first the provider, then the mailbox, then
    // the connector. A shared address is therefore reported as such even without a cloud service.
    if (!isOneOf(CONNECTABLE_PROVIDERS, provider)) return { ok: false, provider: 'm365', reason: 'unknown_provider' };
    const failed = (detail: string) => ({ ok: false as const, provider, reason: 'connect_failed' as const, detail });
    const mailbox = decideThroughTavrenMailbox(table.parse(options)['mailboxAddress']);
    if (mailbox.kind === 'reject') return failed(mailbox.detail);
    if (!providerConnector) return failed('connector_unavailable');
    try {
      // The await is needed: without it a rejected promise would leave the try block and never
      // reach the catch below.
      return await providerConnector.connect(provider);
    } catch (error) {
      return failed(failureText(error, 'connect failed'));
    }
  });
  // The input goes on unparsed, so whatever serves as connectStandalone has to judge it, as
  // notConfigured does.
  channels.handle(IPC.accountsConnectStandalone, (_event, input) => connectStandalone(input));
  channels.handle(IPC.accountsStandaloneConfigured, async () => {
    // Both are asked at the same time, and if either question fails, the whole call fails.
    const [google, m365] = await Promise.all([isStandaloneConfigured('google'), isStandaloneConfigured('m365')]);
    return { google, m365 };
  });
}

/**
 * zod drops keys that the object does not name, so a page cannot pass further fields along with
 * the identity.
 */
const STANDALONE_INPUT = z
  .object({
    provider: z.enum(['m365', 'google']),
    email: filledText,
    displayName: perhaps(z.string().nullable()),
  })
  .transform(present);

/** The identity alone; nothing else that a page sent is carried on. */
export function parseStandaloneInput(
  value: unknown,
): Pick<StandaloneConnectInput, 'provider' | 'email' | 'displayName'> | null {
  // A failed parse has no data, which becomes null here; nothing is thrown.
  return STANDALONE_INPUT.safeParse(value).data ?? null;
}

/**
 * Judges the input even though it cannot connect, so that a malformed request is told apart from a
 * missing client. A good one for 'google' is answered with 'google' and 'not_configured', a bad
 * one with 'm365' and 'invalid_request'.
 */
async function notConfigured(value: unknown): Promise<ConnectStandaloneResult> {
  const input = parseStandaloneInput(value);
  return input
    ? { ok: false, provider: input.provider, reason: 'not_configured' }
    : { ok: false, provider: 'm365', reason: 'invalid_request' };
}
