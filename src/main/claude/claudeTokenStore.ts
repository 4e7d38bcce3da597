/** Keeps the user's own Claude credential, encrypted. Pages learn that there is one, and never what it is. */
import type { ClaudeAccountStatus } from '../../../bridge/claude.ts';
import { fieldsOf, isFilledText, isNonEmptyText } from '../../../bridge/values.ts';
import { createEncryptedRecord, type EncryptedRecord } from '../secrets/encryptedRecord.ts';
import type { SessionCipher } from '../secrets/sessionStore.ts';

interface CommonFields {
  label?: string;
  /** In place of the usual model. */
  model?: string;
}

export type ClaudeAccountRecord =
  | ({ kind: 'api_key'; key: string } & CommonFields)
  /** `expiresAt` in milliseconds since 1970. */
  | ({ kind: 'oauth'; accessToken: string; expiresAt?: number; scopes?: string[] } & CommonFields);

const MAX_LABEL_LENGTH = 200;
const MAX_MODEL_LENGTH = 200;

const given = <Value>(name: string, value: Value | undefined) => (value === undefined ? {} : { [name]: value });
const clamp = (value: unknown, length: number) => (isNonEmptyText(value) ? value.slice(0, length) : undefined);

export const credentialOf = (record: ClaudeAccountRecord): string =>
  record.kind === 'api_key' ? record.key : record.accessToken;

export const hasExpired = (record: ClaudeAccountRecord, now: number): boolean =>
  record.kind === 'oauth' && record.expiresAt !== undefined && record.expiresAt <= now;

/** A record from before there were kinds holds a token. */
export function parseClaudeAccountRecord(input: unknown): ClaudeAccountRecord | null {
  const { kind = 'oauth', key, accessToken, expiresAt, label, scopes, model } = fieldsOf(input);
  const common = {
    ...given('label', clamp(label, MAX_LABEL_LENGTH)),
    ...given('model', clamp(model, MAX_MODEL_LENGTH)),
  };
  if (kind === 'api_key') return isFilledText(key) ? { kind, key: key.trim(), ...common } : null;
  if (kind !== 'oauth' || !isFilledText(accessToken)) return null;
  const named = Array.isArray(scopes) ? scopes.filter(isNonEmptyText) : [];
  return {
    kind,
    accessToken,
    ...(typeof expiresAt === 'number' && Number.isFinite(expiresAt) && expiresAt > 0 && { expiresAt }),
    ...(named.length > 0 && { scopes: named }),
    ...common,
  };
}

export function statusForRecord(record: ClaudeAccountRecord | null, now: number): ClaudeAccountStatus {
  if (!record) return { state: 'absent', hasRefreshToken: false, scopeCount: 0 };
  const { kind, label, model } = record;
  const token = kind === 'oauth' ? record : undefined;
  return {
    state: hasExpired(record, now) ? 'expired' : 'present',
    kind,
    hasRefreshToken: false,
    scopeCount: token?.scopes?.length ?? 0,
    ...given('label', label),
    ...given('expiresAt', token?.expiresAt),
    ...given('model', model),
  };
}

export class ClaudeTokenStore {
  readonly filePath: string;
  readonly #record: EncryptedRecord<ClaudeAccountRecord>;
  readonly #now: () => number;

  constructor(dir: string, cipher: SessionCipher, now: () => number = Date.now) {
    this.#record = createEncryptedRecord({
      dir,
      fileName: 'tavren-mail-claude-account.enc',
      cipher,
      parse: parseClaudeAccountRecord,
      version: 2,
    });
    this.filePath = this.#record.filePath;
    this.#now = now;
  }

  /** Also one that has expired. */
  get = (): ClaudeAccountRecord | null => this.#record.read();

  /** False when nothing was stored; a file system that fails throws. */
  set = (record: unknown): boolean => this.#record.write(record);

  /** An empty one gives the usual model back. */
  setPreferredModel(model: string): boolean {
    const record = this.get();
    return record !== null && this.set({ ...record, model });
  }

  clear(): void {
    this.#record.clear();
  }

  getStatus = (): ClaudeAccountStatus => statusForRecord(this.get(), this.#now());
}
