/**
 * Keeps every calendar account with its password, encrypted: the engine forgets passwords when it ends. Also keeps whether
 * the user lets the calendar be changed, so that a new engine is not told otherwise.
 */
import * as z from 'zod';
import { isFilledText } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import {
  CALDAV_CONFIG_URL_KEY,
  type CalendarAccountWire,
  type CalendarCredential,
  PROTON_CONFIG_URL_KEY,
} from '../../engine/calendar.ts';
import { failureText } from '../../shared/failureText.ts';
import { filledText } from '../channels/schemas.ts';
import {
  EncryptedRecordVault,
  type EnvelopeCipher,
  type Unreadable,
  type VaultWriteOutcome,
} from '../secrets/recordVault.ts';
import { CALENDAR_PROVIDERS } from './calendarAddConfig.ts';

/** All that a new engine has to be told of a calendar account. */
export interface StoredCalendarAccount {
  account: CalendarAccountWire;
  /** For Proton it holds the link, which is as good as a password. */
  config_json: string;
  credential: CalendarCredential;
}

const textOrNull = z.string().nullish().default(null);

const RECORD = z.object({
  account: z.object({
    account_id: filledText,
    provider: z.enum(CALENDAR_PROVIDERS),
    write_enabled: z.boolean().default(false),
    email: textOrNull,
    display_name: textOrNull,
  }),
  config_json: z.string(),
  credential: z.object({ username: z.string(), password: z.string(), auth_header: textOrNull }),
});

const CONFIG = z.record(z.string(), z.unknown());

function parseConfig(text: string): Record<string, unknown> {
  try {
    return CONFIG.safeParse(JSON.parse(text)).data ?? {};
  } catch {
    return {};
  }
}

const isSecureUrl = (url: unknown): url is string => typeof url === 'string' && url.startsWith('https://');

/** Where the calendar lies. */
export function urlOfConfig({ account, config_json }: Pick<StoredCalendarAccount, 'account' | 'config_json'>): unknown {
  const config = parseConfig(config_json);
  const own = account.provider === 'proton' ? config[PROTON_CONFIG_URL_KEY] : undefined;
  return own ?? config[CALDAV_CONFIG_URL_KEY];
}

/** The one judge of what comes from the file and of what is to go there. */
export function parseStoredCalendarAccount(value: unknown): StoredCalendarAccount | null {
  const { data } = RECORD.safeParse(value);
  if (!data) return null;
  const { username, password, auth_header: authHeader } = data.credential;
  const isProton = data.account.provider === 'proton';
  const hasCredential = isProton
    ? isFilledText(authHeader) || password !== ''
    : isFilledText(username) && password !== '';
  const url = urlOfConfig(data);
  if (!hasCredential || !isSecureUrl(url)) return null;
  // Early records of Proton's have the key of the other provider, which the engine does not read there.
  const isOldForm = isProton && parseConfig(data.config_json)[PROTON_CONFIG_URL_KEY] !== url;
  return {
    account: { ...data.account, write_enabled: !isProton && data.account.write_enabled },
    config_json: isOldForm ? JSON.stringify({ [PROTON_CONFIG_URL_KEY]: url }) : data.config_json,
    credential: { username, password, ...(authHeader && { auth_header: authHeader }) },
  };
}

export class CalendarCredentialStore {
  readonly #vault: EncryptedRecordVault<StoredCalendarAccount>;
  readonly #cipher: EnvelopeCipher;

  constructor(dir: string, cipher: EnvelopeCipher) {
    this.#cipher = cipher;
    this.#vault = new EncryptedRecordVault({
      dir,
      fileName: 'tavren-mail-calendar-credentials.enc',
      cipher,
      bodyKey: 'calendars',
      nouns: {
        envelope: 'calendar credential',
        bodyPhrase: 'a calendar',
        records: 'calendar accounts',
        advice:
          'Your saved calendar accounts have NOT been changed — writing now would replace them. Move that file aside to start fresh, or restore it on the machine whose keychain wrote it.',
      },
      parseRecord(key, raw) {
        const record = parseStoredCalendarAccount(raw);
        return record?.account.account_id === key ? record : null;
      },
    });
  }

  get filePath(): string {
    return this.#vault.filePath;
  }

  /** Adds an account or replaces the one of the same id. */
  put(value: unknown): VaultWriteOutcome {
    const record = parseStoredCalendarAccount(value);
    if (!record) return { ok: false, error: 'invalid calendar account record' };
    if (!this.#cipher.isEncryptionAvailable()) {
      return {
        ok: false,
        error: 'OS encryption is unavailable — refusing to store the calendar credential in plaintext',
      };
    }
    try {
      return this.#vault.upsert(record.account.account_id, record);
    } catch (error) {
      return {
        ok: false,
        error: `the calendar credential could not be stored: ${failureText(error, 'unknown error')}`,
      };
    }
  }

  /** With its password: for the engine alone. */
  get(accountId: AccountId): StoredCalendarAccount | null {
    return this.#vault.entries().get(accountId) ?? null;
  }

  list(): StoredCalendarAccount[] {
    return [...this.#vault.entries().values()].sort((one, other) =>
      one.account.account_id.localeCompare(other.account.account_id),
    );
  }

  /** What the next engine will be told. An account that is not kept here has nothing to be told. */
  setWriteEnabled(accountId: AccountId, isEnabled: boolean): VaultWriteOutcome {
    const read = this.#vault.readState();
    const record = read.value.get(accountId);
    if (record) return this.put({ ...record, account: { ...record.account, write_enabled: isEnabled } });
    // It may be among what could not be read today, and come back with the old word.
    const refusal = this.#vault.writeRefusal(read);
    return refusal === null ? { ok: true } : { ok: false, error: refusal };
  }

  /** Whether the file may still hold the account, also where it cannot be read. */
  mayHold(accountId: AccountId): boolean {
    const read = this.#vault.readState();
    return read.value.has(accountId) || this.#vault.writeRefusal(read) !== null;
  }

  unreadable(): Unreadable | null {
    return this.#vault.unreadable();
  }

  setAside(): void {
    this.#vault.setAside();
  }

  /** True only when a record has gone. */
  remove(accountId: AccountId): boolean {
    try {
      return this.#vault.removeEntry(accountId);
    } catch {
      return false;
    }
  }
}
