/**
 * Reads which mailboxes the signed-in user has linked in the Tavren cloud, and what each of them may do there. A list that
 * could not be read is never an empty one.
 */
import * as z from 'zod';
import type { AccountRow } from '../../../bridge/accounts.ts';
import { fieldsOf, isRecord } from '../../../bridge/values.ts';
import { type PlatformAccountsUnavailableReason } from '../accounts/inventory.ts';
import type { PlatformApiClient } from '../auth/platformApiClient.ts';
import { listOf, perhaps, trimmedName, trimmedText } from '../channels/schemas.ts';

export const PROVIDERS_PATH = '/api/v1/providers';

/** Only what the cloud grants in so many words. */
export interface PlatformAccountCapabilities {
  bodyHtml: boolean;
  send: boolean;
  triage: boolean;
  move: boolean;
  delete: boolean;
}

export type PlatformAccountSummary = AccountRow & { capabilities: PlatformAccountCapabilities };

export type PlatformAccountsResult =
  | { ok: true; accounts: PlatformAccountSummary[] }
  /** `detail` is for logs. */
  | { ok: false; reason: PlatformAccountsUnavailableReason; detail: string };

const PROVIDER_ROW = z.object({
  // Only these make an id under which the mailbox is found again.
  id: z.int().nonnegative(),
  provider: trimmedText.transform((name) => name.toLowerCase()),
  account_email: trimmedText,
  display_name: perhaps(trimmedName),
  mail_capabilities: z.unknown().optional(),
  /** Of a cloud that does not know the one above. */
  capabilities: z.unknown().optional(),
});
/** Nobody has as many. Each would be listed and read, for a fault of the cloud. */
const MOST_ROWS = 200;
const PROVIDER_ROWS = listOf(PROVIDER_ROW);

/** Whatever the user has linked, also what holds no mail. */
export type ProviderRow = z.output<typeof PROVIDER_ROW>;

/** Its refusals are those of the cloud's client. */
export async function readProviderRows(
  api: Pick<PlatformApiClient, 'get'>,
): Promise<{ ok: true; rows: ProviderRow[] } | { ok: false; reason: string; retryAfterSeconds?: number | null }> {
  const answer = await api.get(PROVIDERS_PATH);
  if (!answer.ok) return answer;
  const { items } = fieldsOf(answer.data);
  return Array.isArray(items) && items.length <= MOST_ROWS
    ? { ok: true, rows: PROVIDER_ROWS.parse(items) }
    : { ok: false, reason: 'bad_response' };
}

const CHANNEL_TYPES: Partial<Record<string, string>> = { google: 'gmail', m365: 'email', proton: 'proton' };

/** Under which the cloud files a provider's messages; null for one that has no mail. */
export const channelTypeForProvider = (provider: string): string | null =>
  Object.hasOwn(CHANNEL_TYPES, provider) ? CHANNEL_TYPES[provider]! : null;

export const isMailProvider = (provider: string): boolean => channelTypeForProvider(provider) !== null;

export function parseCapabilities(value: unknown): PlatformAccountCapabilities {
  const granted = fieldsOf(value);
  const isGranted = (name: keyof PlatformAccountCapabilities) => granted[name] === true;
  return {
    bodyHtml: isGranted('bodyHtml'),
    send: isGranted('send'),
    triage: isGranted('triage'),
    move: isGranted('move'),
    delete: isGranted('delete'),
  };
}

export function resolveCapabilities(
  row: Pick<ProviderRow, 'mail_capabilities' | 'capabilities'>,
): PlatformAccountCapabilities {
  if (!isRecord(row.mail_capabilities)) return parseCapabilities(row.capabilities);
  const { html, send, triage } = row.mail_capabilities;
  return parseCapabilities({ bodyHtml: html, send, triage, move: triage });
}

export function mapPlatformAccount(row: ProviderRow): PlatformAccountSummary {
  const { id, provider, account_email: email, display_name: name } = row;
  return {
    account_id: `platform:${id}`,
    email,
    display_name: name ?? (email || null),
    source: 'platform',
    capabilities: resolveCapabilities(row),
    oauth_provider: provider === 'google' || provider === 'm365' ? provider : null,
  };
}

export function classifyPlatformReadFailure(reason: string): PlatformAccountsUnavailableReason {
  if (reason === 'no_jwt') return 'no_jwt';
  if (reason.startsWith('network:')) return 'network';
  return /^http_\d+$/.test(reason) ? 'http' : 'bad_response';
}

export class PlatformAccountSource {
  readonly #api: Pick<PlatformApiClient, 'get'>;

  constructor(api: Pick<PlatformApiClient, 'get'>) {
    this.#api = api;
  }

  async listResult(): Promise<PlatformAccountsResult> {
    const read = await readProviderRows(this.#api);
    if (!read.ok) return { ok: false, reason: classifyPlatformReadFailure(read.reason), detail: read.reason };
    const mailboxes = read.rows.filter((row) => row.account_email !== '' && isMailProvider(row.provider));
    return { ok: true, accounts: mailboxes.map(mapPlatformAccount) };
  }
}
