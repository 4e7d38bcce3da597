/** What pages know of one mailbox, made from a row of the main process's list or from an event of the engine. */
import type { AccountRow, DisplayNameOverrides } from '../../../bridge/accounts.ts';
import { fieldsOf, isOneOf } from '../../../bridge/values.ts';
import type { AccountId, AccountSource, OAuthProvider, SendAsIdentityWire } from '../../engine/accounts.ts';

export interface WireAccountSummary extends AccountRow {
  /** The address that signs in. */
  oauth_login_email?: string | null;
}

export type AccountKind = 'Primary' | 'Shared' | 'Delegated';

/** An address that the user may write from. The engine judges it again when something is sent. */
export interface SendAsIdentity {
  address: string;
  isDefault: boolean;
  displayName?: string;
  sendOnBehalf: boolean;
  /** Without it the provider may put the mailbox's own address in its place. */
  verified: boolean;
  signatureRef?: string;
}

export interface PlatformAccountCapabilities {
  bodyHtml: boolean;
  triage: boolean;
  send: boolean;
  move: boolean;
  delete: boolean;
}

/** By which a mailbox is found among those that are listed. */
export const accountRowId = (accountId: AccountId): string => `mailbox-${accountId}`;

export interface AccountSummary {
  accountId: AccountId;
  /** The user's own label, if there is one. */
  displayName: string;
  importedDisplayName: string | null;
  email: string;
  kind: AccountKind;
  source: AccountSource;
  sendAsIdentities: SendAsIdentity[];
  /** False while the list above is only a guess from the account's address. */
  identitiesEnumerated: boolean;
  /** Of a mailbox in the cloud. What is missing is not allowed. */
  capabilities?: Partial<PlatformAccountCapabilities>;
  oauthProvider?: OAuthProvider;
  oauthLoginEmail?: string;
  mailboxAddress?: string;
  lastSyncedAtMs?: number;
  /** Its first synchronisation has not come to its end, and some folders may not have been read. */
  isFirstSync?: true;
  route?: 'engine' | 'platform';
  writable?: boolean;
  /** Of a mailbox in the cloud whose mail is read from this computer. */
  isServedHere?: true;
  /** The engine does not hold it: whatever it said of it before is over. */
  isInCloudAlone?: true;
  /** It signs in with a password at servers that the user can edit. */
  hasOwnServers?: true;
}

/** What is said of a mailbox in the cloud. */
export const cloudConnection = ({ capabilities }: Pick<AccountSummary, 'capabilities'>): string =>
  capabilities?.send || capabilities?.triage ? 'Connected in Tavren' : 'Connected in Tavren · read-only';

type LabelSource = Pick<AccountSummary, 'accountId' | 'email' | 'importedDisplayName'>;

export const labelOf = ({ accountId, email, importedDisplayName }: LabelSource, overrides: DisplayNameOverrides) =>
  overrides[accountId] || importedDisplayName || email || accountId;

export function wireSummaryToUi(wire: WireAccountSummary, overrides: DisplayNameOverrides = {}): AccountSummary {
  const { account_id: accountId, email, source = 'local' } = wire;
  const importedDisplayName = wire.display_name?.trim() || null;
  const oauthLoginEmail = addressHint(wire.oauth_login_email);
  const mailboxAddress = addressHint(wire.mailbox_address);
  return {
    accountId,
    displayName: labelOf({ accountId, email, importedDisplayName }, overrides),
    importedDisplayName,
    email,
    kind: kindOf(wire),
    source,
    ...identitiesOf(wire),
    ...(wire.is_served_here && { isServedHere: true as const }),
    ...(source === 'platform' && wire.capabilities !== undefined && { capabilities: fieldsOf(wire.capabilities) }),
    ...(isOneOf(['google', 'm365'] as const, wire.oauth_provider) && { oauthProvider: wire.oauth_provider }),
    ...(oauthLoginEmail && { oauthLoginEmail }),
    ...(mailboxAddress && { mailboxAddress }),
    ...(typeof wire.last_synced_at_ms === 'number' && { lastSyncedAtMs: wire.last_synced_at_ms }),
    ...(wire.is_first_sync === true && { isFirstSync: true as const }),
    ...(wire.route !== undefined && { route: wire.route }),
    ...(wire.writable !== undefined && { writable: wire.writable }),
    ...(source === 'platform' && wire.provenance?.includes('engine') === false && { isInCloudAlone: true as const }),
    ...(wire.server_config && { hasOwnServers: true as const }),
  };
}

const KINDS: Partial<Record<string, AccountKind>> = { primary: 'Primary', shared: 'Shared', delegated: 'Delegated' };

function kindOf({ kind, account_id: accountId }: WireAccountSummary): AccountKind {
  return KINDS[kind ?? ''] ?? (accountId.includes('::') ? 'Shared' : 'Primary');
}

function identitiesOf(wire: WireAccountSummary): Pick<AccountSummary, 'sendAsIdentities' | 'identitiesEnumerated'> {
  // A mailbox that is read through the cloud sends nothing from here.
  if (wire.source === 'platform') return { sendAsIdentities: [], identitiesEnumerated: false };
  const enumerated = (wire.send_as_identities ?? [])
    .map(identityOf)
    // A line break in an address could bring a header of its own into a message.
    .filter(({ address }) => !/\p{Cc}/u.test(address));
  if (enumerated.length > 0) return { sendAsIdentities: enumerated, identitiesEnumerated: true };
  const own = { address: wire.email, isDefault: true, sendOnBehalf: false, verified: true };
  return { sendAsIdentities: wire.email ? [own] : [], identitiesEnumerated: false };
}

function identityOf(wire: SendAsIdentityWire): SendAsIdentity {
  const displayName = wire.display_name || wire.address.display_name;
  return {
    address: wire.address.email,
    isDefault: wire.is_default,
    sendOnBehalf: wire.send_on_behalf,
    verified: wire.verified === true,
    ...(displayName && { displayName }),
    ...(wire.signature_ref && { signatureRef: wire.signature_ref }),
  };
}

function addressHint(value: unknown): string | undefined {
  const address = typeof value === 'string' ? value.trim().toLowerCase() : '';
  return /^[^\s@]+@[^\s@]+\.[^\s@.]+$/.test(address) ? address : undefined;
}
