/** Makes of whatever is stored or asked for a value that can be relied on, and says what each setting is at first. */
import { isRecord } from '../../../bridge/values.ts';
import { EMPTY_REMOTE_IMAGE_RULES } from '../../data/render/remotePolicy.ts';
import { EMPTY_SIGNATURES_MAP } from '../../data/render/signatures.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { EMPTY_CLASSIC_PREFS } from './classicPrefs.ts';
import type { AgentAccessSettings, SettingsState } from './settingsState.ts';

export const AUTONOMY_LEVELS = ['observe', 'propose', 'confirm', 'auto'] as const;
export const SYNC_FREQUENCIES_SEC = [0, 15, 60, 300, 900] as const;

const MAX_LAST_IDENTITY_ACCOUNTS = 64;
const MAX_LAST_IDENTITY_ADDR_LEN = 320;
const MAX_ACCOUNT_COLORS = 256;
const MAX_ACCOUNT_ID_LEN = 512;
const MAX_SIGNATURE_LEN = 10_000;
export const AGENT_ACCESS_DEFAULT_PORT = 7326;

export const AGENT_ACCESS_DEFAULTS: AgentAccessSettings = Object.freeze({
  enabled: false,
  port: AGENT_ACCESS_DEFAULT_PORT,
  tokenRef: null,
});

export const SETTINGS_DEFAULTS: Readonly<SettingsState> = Object.freeze({
  ingestionAutoPopulate: false,
  autonomyDefault: 'confirm',
  loadRemoteImagesByDefault: true,
  remoteImageRules: EMPTY_REMOTE_IMAGE_RULES,
  signature: '',
  engineOAuthRail: true,
  signatures: EMPTY_SIGNATURES_MAP,
  onboardingCompleted: false,
  aiLocalFallback: true,
  lastIdentity: Object.freeze({}),
  agentAccess: AGENT_ACCESS_DEFAULTS,
  classicPrefs: EMPTY_CLASSIC_PREFS,
  classicPrefsMigrated: false,
  accountColors: Object.freeze({}),
  syncFrequencySec: 0,
  semanticSearch: false,
  gmailShortcuts: true,
});

/** A token never has this form, so none can come into a file that anybody may read. */
const AGENT_TOKEN_REF = /^agent-token:[\da-f]{16}$/;

export function sanitizeAgentAccess(raw: unknown): AgentAccessSettings {
  if (!isRecord(raw)) return AGENT_ACCESS_DEFAULTS;
  const { enabled, port, tokenRef: rawRef } = raw;
  const tokenRef = typeof rawRef === 'string' && AGENT_TOKEN_REF.test(rawRef) ? rawRef : null;
  const isUsable = Number.isInteger(port) && (port as number) >= 1024 && (port as number) <= 65_535;
  return Object.freeze({
    enabled: enabled === true && tokenRef !== null,
    port: isUsable ? (port as number) : AGENT_ACCESS_DEFAULT_PORT,
    tokenRef,
  });
}

/** The one plain-text signature of earlier versions. */
export function sanitizeSignature(raw: unknown): string {
  if (typeof raw !== 'string') return '';
  return raw
    .replace(/\r\n?/g, '\n')
    .replace(/[\p{Cc}](?<!\n)/gu, '')
    .replace(/\n{3,}/g, '\n\n')
    .replace(/[ \t]+$/gm, '')
    .replace(/^\n+|\n+$/g, '')
    .slice(0, MAX_SIGNATURE_LEN);
}

function tableOf(raw: unknown, most: number, valueOf: (value: string) => string | undefined) {
  const table = new Map<AccountId, string>();
  for (const [accountId, value] of isRecord(raw) ? Object.entries(raw) : []) {
    if (table.size >= most) break;
    const isAccount = accountId !== '' && accountId.length <= MAX_ACCOUNT_ID_LEN;
    const kept = isAccount && typeof value === 'string' ? valueOf(value) : undefined;
    if (kept) table.set(accountId, kept);
  }
  return Object.freeze(Object.fromEntries(table));
}

export const normalizeLastIdentityMap = (raw: unknown): SettingsState['lastIdentity'] =>
  tableOf(raw, MAX_LAST_IDENTITY_ACCOUNTS, (address) =>
    address.trim().toLowerCase().slice(0, MAX_LAST_IDENTITY_ADDR_LEN),
  );

export const normalizeAccountColors = (raw: unknown): SettingsState['accountColors'] =>
  tableOf(raw, MAX_ACCOUNT_COLORS, (color) => (/^#[\da-f]{6}$/i.test(color) ? color.toLowerCase() : undefined));
