/** What the application remembers for the user. Each setting stands in the table `SETTINGS`, and nowhere else. */
import { isRecord } from '../../../bridge/values.ts';
import { normaliseRemoteImageRules } from '../../data/render/remotePolicy.ts';
import { normalizeSignaturesMap } from '../../data/render/signatures.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { AutonomyLevel } from '../../engine/commands.ts';
import { normalizeClassicPrefs } from './classicPrefs.ts';
import { defaultsOf, oneOf, settingsTable, yesOrNo, type StateOf } from './setting.ts';

const AUTONOMY_LEVELS: readonly AutonomyLevel[] = ['observe', 'propose', 'confirm', 'auto'];
export const SYNC_FREQUENCIES_SEC = [0, 15, 60, 300, 900] as const;

const MAX_LAST_IDENTITY_ACCOUNTS = 64;
const MAX_LAST_IDENTITY_ADDR_LEN = 320;
const MAX_ACCOUNT_COLORS = 256;
const MAX_ACCOUNT_ID_LEN = 512;
const MAX_SIGNATURE_LEN = 10_000;
export const AGENT_ACCESS_DEFAULT_PORT = 7326;

/** How programs on this computer may reach the mail. The secret that lets them in is never part of it. */
export interface AgentAccessSettings {
  readonly enabled: boolean;
  readonly port: number;
  readonly tokenRef: string | null;
}

export const AGENT_ACCESS_DEFAULTS: AgentAccessSettings = Object.freeze({
  enabled: false,
  port: AGENT_ACCESS_DEFAULT_PORT,
  tokenRef: null,
});

/** A token never has this form, so none can come into a file that anybody may read. */
export const isAgentTokenRef = (value: unknown): value is string =>
  typeof value === 'string' && /^agent-token:[\da-f]{16}$/.test(value);

export const sanitizeAgentPort = (port: unknown): number =>
  Number.isInteger(port) && (port as number) >= 1024 && (port as number) <= 65_535
    ? (port as number)
    : AGENT_ACCESS_DEFAULT_PORT;

export function sanitizeAgentAccess(raw: unknown): AgentAccessSettings {
  if (!isRecord(raw)) return AGENT_ACCESS_DEFAULTS;
  const { enabled, port, tokenRef: rawRef } = raw;
  const tokenRef = isAgentTokenRef(rawRef) ? rawRef : null;
  return Object.freeze({
    enabled: enabled === true && tokenRef !== null,
    port: sanitizeAgentPort(port),
    tokenRef,
  });
}

function sanitizeSignature(raw: unknown): string {
  if (typeof raw !== 'string') return '';
  return raw
    .replace(/\r\n?/g, '\n')
    .replace(/[\p{Cc}](?<!\n)/gu, '')
    .replace(/\n{3,}/g, '\n\n')
    .replace(/[ \t]+$/gm, '')
    .replace(/^\n+|\n+$/g, '')
    .slice(0, MAX_SIGNATURE_LEN);
}

function tableOf(
  raw: unknown,
  most: number,
  valueOf: (value: string) => string | undefined,
): Readonly<Record<AccountId, string>> {
  const table = new Map<AccountId, string>();
  for (const [accountId, value] of isRecord(raw) ? Object.entries(raw) : []) {
    if (table.size >= most) break;
    const isAccount = accountId !== '' && accountId.length <= MAX_ACCOUNT_ID_LEN;
    const kept = isAccount && typeof value === 'string' ? valueOf(value) : undefined;
    if (kept) table.set(accountId, kept);
  }
  return Object.freeze(Object.fromEntries(table));
}

const normalizeLastIdentityMap = (raw: unknown) =>
  tableOf(raw, MAX_LAST_IDENTITY_ACCOUNTS, (address) =>
    address.trim().toLowerCase().slice(0, MAX_LAST_IDENTITY_ADDR_LEN),
  );

const normalizeAccountColors = (raw: unknown) =>
  tableOf(raw, MAX_ACCOUNT_COLORS, (color) => (/^#[\da-f]{6}$/i.test(color) ? color.toLowerCase() : undefined));

/** In the order in which a patch is carried out: the signatures have the last word over the older one. */
export const SETTINGS = settingsTable({
  /** Whether mailboxes that are linked in the cloud are listed here. */
  ingestionAutoPopulate: yesOrNo(false),
  autonomyDefault: oneOf(AUTONOMY_LEVELS, 'confirm'),
  loadRemoteImagesByDefault: yesOrNo(true),
  remoteImageRules: { read: normaliseRemoteImageRules },
  /** The one plain-text signature of earlier versions. */
  signature: { read: sanitizeSignature },
  signatures: { read: normalizeSignaturesMap },
  engineOAuthRail: yesOrNo(true),
  onboardingCompleted: yesOrNo(false),
  aiLocalFallback: yesOrNo(true),
  /** The address that each account last sent from. */
  lastIdentity: { read: normalizeLastIdentityMap },
  agentAccess: { read: sanitizeAgentAccess },
  classicPrefs: { read: normalizeClassicPrefs },
  classicPrefsMigrated: yesOrNo(false),
  accountColors: { read: normalizeAccountColors },
  /** Zero leaves the pace to the mail engine. */
  syncFrequencySec: oneOf<number>(SYNC_FREQUENCIES_SEC, 0),
  semanticSearch: yesOrNo(false),
  gmailShortcuts: yesOrNo(true),
});

export type SettingsState = StateOf<typeof SETTINGS>;

export const SETTINGS_DEFAULTS = defaultsOf(SETTINGS);
