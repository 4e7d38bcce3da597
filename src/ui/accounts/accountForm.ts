/**
 * What the user types to reach a mailbox with a password, and the rules by which it becomes an account's configuration.
 * A form that breaks a rule gives none, so nothing half-finished is ever sent.
 */
import type { AccountRow } from '../../../bridge/accounts.ts';
import { isRecord } from '../../../bridge/values.ts';
import {
  accountIdForEmail,
  type AccountConfig,
  type AccountId,
  type AccountTrustWire,
  type ProxyWire,
  type ServerConfig,
} from '../../engine/accounts.ts';
import { expandIpv6, isLoopbackLiteral, parseAccountTrust, parsePemCertificates } from '../../shared/accountTrust.ts';
import {
  emailDomain,
  lookupProviderPresetByDomain,
  lookupProviderPresetById,
  MANUAL_PRESET_ID,
  PROVIDER_PRESETS,
  type ProviderPreset,
} from '../../shared/providerPresets.ts';

export const LEGS = ['imap', 'smtp'] as const;
export type Leg = (typeof LEGS)[number];

export interface ServerFields {
  host: string;
  port: string;
  /** "none" is never offered; it stands only for what an account brought along, and is refused. */
  security: ServerConfig['security'];
  /** Null follows the address. */
  username: string | null;
  /** Null follows the incoming server's password. */
  password: string | null;
}

export interface ProxyFields {
  kind: ProxyWire['kind'] | 'none';
  host: string;
  port: string;
  username: string;
  password: string;
}

export interface AccountForm {
  email: string;
  displayName: string;
  presetId: string;
  /** What the address filled in, a change of the address may take back. */
  isPresetFromAddress: boolean;
  imap: ServerFields;
  smtp: ServerFields;
  /** SHA-256 of the certificates that the user confirmed, as hex. */
  pins: Partial<Record<Leg, string>>;
  customCa: string;
  proxy: ProxyFields;
}

const NO_PROXY: ProxyFields = { kind: 'none', host: '', port: '', username: '', password: '' };

export const BLANK_FORM: AccountForm = {
  email: '',
  displayName: '',
  presetId: MANUAL_PRESET_ID,
  isPresetFromAddress: false,
  imap: { host: '', port: '993', security: 'tls', username: null, password: '' },
  smtp: { host: '', port: '465', security: 'tls', username: null, password: null },
  pins: {},
  customCa: '',
  proxy: NO_PROXY,
};

export const usernameOf = (form: AccountForm, leg: Leg) => form[leg].username ?? form.email.trim();
export const passwordOf = (form: AccountForm, leg: Leg) => form[leg].password ?? form.imap.password ?? '';

export function withoutPasswords(form: AccountForm): AccountForm {
  const { imap, smtp, proxy } = form;
  return {
    ...form,
    imap: { ...imap, password: '' },
    // Null follows the other one.
    smtp: { ...smtp, password: smtp.password && '' },
    proxy: { ...proxy, password: '' },
  };
}

export function changeServer(form: AccountForm, leg: Leg, change: Partial<ServerFields>): AccountForm {
  return { ...form, [leg]: { ...form[leg], ...change } };
}

export function choosePreset(form: AccountForm, presetId: string): AccountForm {
  const preset = lookupProviderPresetById(presetId);
  if (!preset) return { ...form, presetId: MANUAL_PRESET_ID, isPresetFromAddress: false };
  return { ...withServersOf(form, preset), presetId, isPresetFromAddress: false };
}

export function changeEmail(form: AccountForm, email: string): AccountForm {
  const changed = { ...form, email };
  if (hasOwnServers(form)) return changed;
  const preset = lookupProviderPresetByDomain(email);
  if (preset?.id === form.presetId) return changed;
  if (preset) return { ...withServersOf(changed, preset), presetId: preset.id, isPresetFromAddress: true };
  // On the way to "ann@mail.company.example" the address was once "ann@mail.com": those servers must not stay.
  return form.isPresetFromAddress
    ? { ...withServersOf(changed, BLANK_FORM), presetId: MANUAL_PRESET_ID, isPresetFromAddress: false }
    : changed;
}

type Endpoints = Record<Leg, { host: string; port: number | string; security: ServerConfig['security'] }>;

function withServersOf(form: AccountForm, servers: Endpoints): AccountForm {
  const from = (leg: Leg) => {
    const { host, port, security } = servers[leg];
    return { ...form[leg], host, port: String(port), security };
  };
  return { ...form, imap: from('imap'), smtp: from('smtp') };
}

const standsFor = (form: AccountForm, servers: Endpoints) =>
  LEGS.every((leg) => {
    const { host, port, security } = servers[leg];
    return form[leg].host === host && form[leg].port === String(port) && form[leg].security === security;
  });

/** Whether the user typed servers of their own, which no address may replace. */
const hasOwnServers = (form: AccountForm) => !standsFor(form, lookupProviderPresetById(form.presetId) ?? BLANK_FORM);

/** The row that the form shows as chosen, unless the user typed the servers. */
export function presetOf(form: AccountForm): ProviderPreset | null {
  return lookupProviderPresetById(form.presetId);
}

/** Fills the form with what the main process tells of an account; the passwords stay blank. */
export function formOfAccount({ email, display_name, server_config, trust }: AccountRow): AccountForm {
  const form: AccountForm = {
    ...BLANK_FORM,
    email,
    displayName: display_name ?? '',
    pins: { imap: trust?.imap_loopback_cert_sha256, smtp: trust?.smtp_loopback_cert_sha256 },
    customCa: trust?.custom_ca_pem ?? '',
    proxy: trust?.proxy ? proxyFieldsOf(trust.proxy) : NO_PROXY,
  };
  if (!server_config) return form;
  const { imap, smtp } = server_config;
  const filled = withServersOf(form, server_config);
  const preset = PROVIDER_PRESETS.find((row) => standsFor(filled, row));
  return {
    ...filled,
    presetId: preset?.id ?? MANUAL_PRESET_ID,
    imap: { ...filled.imap, username: imap.username },
    smtp: { ...filled.smtp, username: smtp.username },
  };
}

/**
 * Puts what is stored of an account into a form that the user may have changed since it was opened. What they typed
 * stays, and a provider that they chose keeps its servers.
 */
export function fillInStored(form: AccountForm, opened: AccountForm, stored: AccountForm): AccountForm {
  const filled = withoutLoss(form, opened, stored);
  return form.presetId === opened.presetId ? filled : withServersOf(filled, form);
}

function withoutLoss<Fields extends object>(typed: Fields, opened: Fields, stored: Fields): Fields {
  const merged = { ...stored };
  for (const name of Object.keys({ ...stored, ...typed }) as (keyof Fields)[]) {
    const [now, before, next] = [typed[name], opened[name], stored[name]];
    if (isRecord(now) && isRecord(before) && isRecord(next)) merged[name] = withoutLoss(now, before, next);
    else if (now !== before) merged[name] = now;
  }
  return merged;
}

const proxyFieldsOf = ({ kind, host, port, username = '', password = '' }: ProxyWire): ProxyFields => ({
  kind,
  host,
  port: String(port),
  username,
  password,
});

/** Also the names of the form's controls, so that a fault leads to the place where it can be mended. */
export type FieldName =
  | 'email'
  | 'displayName'
  | `${Leg}.${keyof ServerFields}`
  | 'customCa'
  | `proxy.${Exclude<keyof ProxyFields, 'kind'>}`;

export type FieldFaults = Partial<Record<FieldName, string>>;

const ADDRESS = /^[^\s@<>,;]+@[^\s@<>,;]+$/;
const CONTROL = /\p{Cc}/u;

export const isEmailAddress = (email: string) => ADDRESS.test(email.trim());

export function emailFault(email: string): string | undefined {
  if (email.trim() === '') return 'Enter your email address.';
  if (emailDomain(email) === null) return 'Enter the whole address, with the part after the @.';
  return isEmailAddress(email) ? undefined : 'This is not a single email address.';
}

function hostFault(typed: string): string | undefined {
  const host = typed.trim();
  if (host === '') return 'Enter the server’s name.';
  if (host.includes('://')) return `Enter the name alone, without “${host.slice(0, host.indexOf('://') + 3)}”.`;
  if (/[\s\p{Cc}/@?#]/u.test(host)) return 'A server’s name has no spaces and none of / @ ? #';
  if (host.includes(':') && !expandIpv6(host)) return 'Enter the port in its own field.';
  return undefined;
}

function portFault(port: string): string | undefined {
  const isPort = /^\d{1,5}$/.test(port.trim()) && Number(port) >= 1 && Number(port) <= 65_535;
  return isPort ? undefined : 'A port is a number from 1 to 65535.';
}

function usernameFault(username: string): string | undefined {
  if (username.trim() === '') return 'Enter the username.';
  return CONTROL.test(username) ? 'A username has no line breaks.' : undefined;
}

/**
 * With `stored`, a proxy password left blank means the one that the account already has. So does the mailbox's own where
 * nothing but the user's name was changed.
 */
export function faultsOf(form: AccountForm, stored?: Omit<StoredAccount, 'accountId'>): FieldFaults {
  const needsPassword = !stored?.form || !isOnlyRenamed(form, stored.form);
  const faults: FieldFaults = {
    email: emailFault(form.email),
    displayName: CONTROL.test(form.displayName) ? 'A name has no line breaks.' : undefined,
    customCa: customCaFault(form.customCa),
    ...proxyFaults(form, stored?.trust),
  };
  for (const leg of LEGS) {
    const { host, port, security, username, password } = form[leg];
    faults[`${leg}.host`] = hostFault(host);
    faults[`${leg}.port`] = portFault(port);
    if (security === 'none') {
      faults[`${leg}.security`] = 'Choose TLS or STARTTLS: without them anyone on the way can read your password.';
    }
    // What follows another field is mended there.
    if (username !== null) faults[`${leg}.username`] = usernameFault(username);
    if (needsPassword && password?.trim() === '') faults[`${leg}.password`] = 'Enter the app password.';
  }
  return Object.fromEntries(Object.entries(faults).filter(([, fault]) => fault !== undefined));
}

function customCaFault(pem: string): string | undefined {
  if (pem.trim() === '') return undefined;
  const parsed = parsePemCertificates(pem);
  return parsed.ok ? undefined : parsed.reason;
}

function proxyFaults(form: AccountForm, stored: AccountTrustWire | undefined): FieldFaults {
  if (form.proxy.kind === 'none') return {};
  const host = hostFault(form.proxy.host);
  const port = portFault(form.proxy.port);
  if (host || port) return { 'proxy.host': host, 'proxy.port': port };
  const parsed = parseAccountTrust({ proxy: proxyOf(form.proxy) }, hostsOf(form), stored, {
    blankPasswordMeansRetain: true,
  });
  if (parsed.ok) return {};
  return {
    [form.proxy.username !== '' && form.proxy.password === '' ? 'proxy.password' : 'proxy.username']: parsed.reason,
  };
}

const hostsOf = ({ imap, smtp }: AccountForm) => ({ imap: imap.host.trim(), smtp: smtp.host.trim() });

function proxyOf({ kind, host, port, username, password }: ProxyFields): ProxyWire | undefined {
  if (kind === 'none') return undefined;
  const login = username === '' && password === '' ? {} : { username, password };
  return { kind, host: host.trim(), port: Number(port), ...login };
}

function trustOf(form: AccountForm): AccountTrustWire | undefined {
  const hosts = hostsOf(form);
  const pinOf = (leg: Leg) => (isLoopbackLiteral(hosts[leg]) ? form.pins[leg] : undefined);
  const [imapPin, smtpPin, proxy] = [pinOf('imap'), pinOf('smtp'), proxyOf(form.proxy)];
  const trust: AccountTrustWire = {
    ...(imapPin && { imap_loopback_cert_sha256: imapPin }),
    ...(smtpPin && { smtp_loopback_cert_sha256: smtpPin }),
    ...(form.customCa.trim() && { custom_ca_pem: form.customCa }),
    ...(proxy && { proxy }),
  };
  return Object.keys(trust).length > 0 ? trust : undefined;
}

export interface StoredAccount {
  /** An edit keeps the account's id, so that it never becomes a second mailbox. */
  accountId: AccountId;
  trust?: AccountTrustWire;
  /** What the form held when it was filled in. Absent while that is unknown. */
  form?: AccountForm;
}

export function accountConfigOf(form: AccountForm, stored?: StoredAccount): AccountConfig | null {
  return Object.keys(faultsOf(form, stored)).length > 0 ? null : configOf(form, stored?.accountId);
}

function isOnlyRenamed(form: AccountForm, stored: AccountForm): boolean {
  const [now, before] = [form, stored].map((each) => JSON.stringify(configOf({ ...each, displayName: '' })));
  return now === before;
}

function configOf(form: AccountForm, accountId?: AccountId): AccountConfig {
  const email = form.email.trim();
  const serverOf = (leg: Leg): ServerConfig => ({
    host: form[leg].host.trim(),
    port: Number(form[leg].port),
    security: form[leg].security,
    username: usernameOf(form, leg).trim(),
    password: passwordOf(form, leg),
  });
  const trust = trustOf(form);
  return {
    account_id: accountId ?? accountIdForEmail(email),
    email,
    display_name: form.displayName.trim() || null,
    imap: serverOf('imap'),
    smtp: serverOf('smtp'),
    ...(trust && { trust }),
  };
}
