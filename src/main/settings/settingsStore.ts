/**
 * The application's settings in the shared file. Every value is judged again whenever it is read or written, so a
 * damaged one counts as its default, and whoever writes is told what is stored and not what was asked for.
 */
import {
  EMPTY_SIGNATURE,
  isEmptySignature,
  normalizeAccountSignature,
  normalizeSignaturesMap,
  pruneSignaturesMap,
  resolveSignature,
  type AccountSignature,
  type SignaturesMap,
} from '../../data/render/signatures.ts';
import { accountIdForEmail, type AccountId } from '../../engine/accounts.ts';
import { namesIn, stateOf } from '../../shared/settings/setting.ts';
import { SETTINGS, SETTINGS_DEFAULTS, type SettingsState } from '../../shared/settings/settingsFields.ts';
import { table } from '../channels/schemas.ts';
import type { PersistentStore } from './persistentStore.ts';

type Field = keyof SettingsState;
const FIELDS = namesIn(SETTINGS);

const keyOf = (field: Field) => `settings.${field}`;

export class SettingsStore {
  readonly #store: PersistentStore;

  constructor(store: PersistentStore) {
    this.#store = store;
  }

  getAll(): SettingsState {
    return stateOf(SETTINGS, (field) => this.#read(field));
  }

  /** Whether the user has ever chosen. */
  isChosen(field: Field): boolean {
    return this.#store.get(keyOf(field), undefined) !== undefined;
  }

  /** As it stands in the file: there are settings whose damaged value must not count as the default. */
  stored(field: Field, fallback: unknown): unknown {
    return this.#store.get(keyOf(field), fallback);
  }

  /** Only the fields that the patch has are written, whatever their value. */
  setPartial(patch: unknown): SettingsState {
    const fields = table.parse(patch);
    for (const field of FIELDS) if (field in fields) this.#write(field, fields[field]);
    return this.getAll();
  }

  // For callers that know a setting by its name. A new one needs none of these: a patch reaches it.
  setIngestionAutoPopulate = this.#setterOf('ingestionAutoPopulate');
  setAutonomyDefault = this.#setterOf('autonomyDefault');
  setLoadRemoteImagesByDefault = this.#setterOf('loadRemoteImagesByDefault');
  setRemoteImageRules = this.#setterOf('remoteImageRules');
  setSignature = this.#setterOf('signature');
  setSignatures = this.#setterOf('signatures');
  setEngineOAuthRail = this.#setterOf('engineOAuthRail');
  setOnboardingCompleted = this.#setterOf('onboardingCompleted');
  setAiLocalFallback = this.#setterOf('aiLocalFallback');
  setLastIdentityMap = this.#setterOf('lastIdentity');
  setAgentAccess = this.#setterOf('agentAccess');
  setClassicPrefs = this.#setterOf('classicPrefs');
  setClassicPrefsMigrated = this.#setterOf('classicPrefsMigrated');
  setAccountColors = this.#setterOf('accountColors');
  setSyncFrequency = this.#setterOf('syncFrequencySec');
  setSemanticSearch = this.#setterOf('semanticSearch');
  setGmailShortcuts = this.#setterOf('gmailShortcuts');

  /** Without an account, the signature of all that have none of their own. */
  setAccountSignature(accountId: AccountId | null | undefined, value: unknown): SettingsState {
    const map = this.resolveSignatures();
    const signature = normalizeAccountSignature(value);
    if (!accountId) return this.setSignatures({ ...map, default: signature });
    const { [accountId]: _, ...others } = map.accounts;
    const accounts = isEmptySignature(signature) ? others : { ...map.accounts, [accountId]: signature };
    return this.setSignatures({ ...map, accounts });
  }

  setLastIdentity(accountId: unknown, address: unknown): SettingsState {
    if (typeof accountId !== 'string' || !accountId.trim()) return this.getAll();
    const identity = typeof address === 'string' ? address.trim().toLowerCase() : '';
    return this.setLastIdentityMap({ ...this.#read('lastIdentity'), [accountId]: identity });
  }

  signatureFor(accountId?: AccountId | null): AccountSignature {
    return resolveSignature(this.resolveSignatures(), accountId ?? undefined);
  }

  /** Someone who has only the older plain text finds it as the signature of all mailboxes. */
  resolveSignatures(): SignaturesMap {
    const map = normalizeSignaturesMap(this.#store.get(keyOf('signatures'), undefined));
    const isUntouched =
      isEmptySignature(map.default) &&
      Object.keys(map.accounts).length === 0 &&
      Object.keys(map.identities).length === 0;
    const older = isUntouched ? normalizeAccountSignature(this.#read('signature')) : EMPTY_SIGNATURE;
    return isEmptySignature(older) ? map : Object.freeze({ ...map, default: older });
  }

  /** Forgets what belongs to accounts and addresses that are gone. */
  pruneForAccounts(accountIds: unknown, identityAddresses: unknown): SettingsState {
    if (!Array.isArray(accountIds) || !Array.isArray(identityAddresses)) throw new TypeError('invalid_request');
    const textsOf = (list: unknown[]) =>
      new Set(list.filter((one): one is string => typeof one === 'string' && one !== ''));
    const live = textsOf(accountIds);
    const map = this.resolveSignatures();
    const pruned = pruneSignaturesMap(map, live, textsOf(identityAddresses));
    if (pruned !== map) this.setSignatures(pruned);
    const identities = Object.entries(this.#read('lastIdentity'));
    const kept = identities.filter(([accountId]) => live.has(accountId));
    if (kept.length < identities.length) this.setLastIdentityMap(Object.fromEntries(kept));
    return this.getAll();
  }

  /** The mailbox goes on under another id. What is set for that one already stays. */
  moveAccount(from: AccountId, to: AccountId): void {
    const { lastIdentity, accountColors, classicPrefs } = this.getAll();
    const signatures = this.resolveSignatures();
    const moved = <Value>({ [from]: value, ...others }: Readonly<Record<AccountId, Value>>) =>
      ({ [to]: value, ...others }) as Record<AccountId, Value>;
    if (from in signatures.accounts) this.setSignatures({ ...signatures, accounts: moved(signatures.accounts) });
    if (from in lastIdentity) this.setLastIdentityMap(moved(lastIdentity));
    if (from in accountColors) this.setAccountColors(moved(accountColors));
    const { pinnedFolderKeys } = classicPrefs;
    const isOfOld = (key: string) => key.startsWith(`${from}::`);
    if (pinnedFolderKeys.some(isOfOld)) {
      const keys = pinnedFolderKeys.map((key) => (isOfOld(key) ? to + key.slice(from.length) : key));
      this.setClassicPrefs({ ...classicPrefs, pinnedFolderKeys: keys });
    }
  }

  /** Forgets what was set for a mailbox, for its address, and for the others that go with it. */
  forgetAccount(accountId: AccountId, otherAddresses: readonly string[] = []): void {
    const { signatures, lastIdentity, accountColors, classicPrefs } = this.getAll();
    const isOther = (id: AccountId) => id !== accountId;
    this.pruneForAccounts(
      [...Object.keys(signatures.accounts), ...Object.keys(lastIdentity)].filter(isOther),
      Object.keys(signatures.identities).filter(
        (address) => isOther(accountIdForEmail(address)) && !otherAddresses.includes(address),
      ),
    );
    const { [accountId]: color, ...otherColors } = accountColors;
    if (color !== undefined) this.setAccountColors(otherColors);
    const { pinnedFolderKeys } = classicPrefs;
    const otherKeys = pinnedFolderKeys.filter((key) => !key.startsWith(`${accountId}::`));
    if (otherKeys.length < pinnedFolderKeys.length) {
      this.setClassicPrefs({ ...classicPrefs, pinnedFolderKeys: otherKeys });
    }
  }

  reset(): void {
    for (const field of FIELDS) this.#store.set(keyOf(field), SETTINGS_DEFAULTS[field]);
  }

  #read<Name extends Field>(field: Name): SettingsState[Name] {
    if (field === 'signatures') return this.resolveSignatures() as SettingsState[Name];
    return SETTINGS[field].read(this.#store.get(keyOf(field), undefined));
  }

  #write(field: Field, raw: unknown): void {
    const { read, refuses } = SETTINGS[field];
    if (refuses?.(raw)) return;
    const value = read(raw);
    if (field === 'signature') {
      const map = this.resolveSignatures();
      this.#store.set(keyOf('signature'), value);
      this.#store.set(keyOf('signatures'), { ...map, default: normalizeAccountSignature(value) });
      return;
    }
    this.#store.set(keyOf(field), value);
    // A signature that was taken away must not come back from the older text.
    if (field === 'signatures' && isEmptySignature((value as SignaturesMap).default)) {
      this.#store.set(keyOf('signature'), '');
    }
  }

  #setterOf(field: Field) {
    return (value: unknown): SettingsState => {
      this.#write(field, value);
      return this.getAll();
    };
  }
}
