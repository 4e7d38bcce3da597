/** Keeps what makes Tavren Mail known to the providers, encrypted, so that a start without a shell finds it too. */
import { isFilledText } from '../../../../bridge/values.ts';
import type { EnvelopeCipher, VaultWriteOutcome } from '../../secrets/recordVault.ts';
import { refuseSecret, SecretRecords } from '../../secrets/secretRecords.ts';
import { PROVIDER_SOURCES } from './clientConfig.ts';

const { google, m365 } = PROVIDER_SOURCES;
/**
 * The only keys this store takes or gives. Microsoft has no secret here, since its entry names
 * none.
 */
export const STANDALONE_KEYCHAIN_KEYS: readonly string[] = [
  google.clientIdKeychain,
  google.clientSecretKeychain,
  m365.clientIdKeychain,
];
const MAX_VALUE_LENGTH = 4096;

export const isStorableSecretKey = (key: unknown) => (STANDALONE_KEYCHAIN_KEYS as readonly unknown[]).includes(key);
const isStorableValue = (value: unknown): value is string => isFilledText(value) && value.length <= MAX_VALUE_LENGTH;

export class OAuthSecretStore extends SecretRecords<string> {
  constructor(dir: string, cipher: EnvelopeCipher) {
    const options = {
      dir,
      fileName: 'tavren-mail-oauth-secrets.enc',
      cipher,
      bodyKey: 'secrets',
      nouns: {
        envelope: 'secret',
        bodyPhrase: 'a secret',
        records: 'secrets',
        advice: 'Stored secrets have NOT been changed — writing now would replace them.',
      },
      // What is read from the file has to pass the same test as what is put, so a value over 4096
      // characters is turned down here too.
      parseRecord: (_key: string, raw: unknown) => (isStorableValue(raw) ? raw : null),
    };
    super(options, "the system's keychain is unavailable");
  }

  /**
   * Both checks come before keep, so a refused call changes nothing stored.
   */
  put(key: string, value: unknown): VaultWriteOutcome {
    if (!isStorableSecretKey(key)) return refuseSecret('this key is not kept here');
    if (!isStorableValue(value)) return refuseSecret('the value is empty, too long or no text');
    return this.keep(key, value);
  }

  /**
   * A key outside the list gives null, even if the file should hold a record for it.
   */
  override get(key: string): string | null {
    return isStorableSecretKey(key) ? super.get(key) : null;
  }
}

export interface SecretSource {
  envVar: string;
  key: string;
}

/**
 * Only the Google secret is copied. Client ids from the environment are not, so a start without
 * them falls to the other sources.
 */
export const STANDALONE_SECRET_SOURCES: readonly SecretSource[] = [
  { envVar: google.clientSecretEnv, key: google.clientSecretKeychain },
];

/** Never holds the value. */
export interface SecretMigrationResult extends SecretSource {
  status: 'absent' | 'unchanged' | 'refused' | 'seeded' | 'updated';
  error?: string;
}

/** What the environment says keeps its precedence; the copy serves the starts without it. */
export function migrateOAuthSecretsFromEnv(
  store: Pick<OAuthSecretStore, 'get' | 'put'>,
  env: Readonly<Record<string, string | undefined>>,
  sources = STANDALONE_SECRET_SOURCES,
): SecretMigrationResult[] {
  // With an empty store, 'first-s' is seeded, a second run with it is unchanged, and 'second-s' is
  // then updated. The stored value is read before put, since afterwards a first copy and a changed
  // one would look alike.
  return sources.map((source) => {
    const value = env[source.envVar];
    if (!isFilledText(value)) return { ...source, status: 'absent' };
    const stored = store.get(source.key);
    // An equal value is not written again. The comparison is exact, so blanks around the value
    // count as a change.
    if (stored === value) return { ...source, status: 'unchanged' };
    const outcome = store.put(source.key, value);
    if (!outcome.ok) return { ...source, status: 'refused', error: outcome.error };
    return { ...source, status: stored === null ? 'seeded' : 'updated' };
  });
}

/** What the log says of it; null where nothing has happened. */
export function secretMigrationLine({ key, envVar, status, error }: SecretMigrationResult): string | null {
  const tag = '[tavren-mail][oauth-secret]';
  if (status === 'absent' || status === 'unchanged') return null;
  // An empty error also falls back to 'store refused', which ?? would let through.
  return status === 'refused'
    ? `${tag} could NOT move ${key} into the OS keychain (${error || 'store refused'}) — it stays env-only for this launch, and a launch without the env will fail closed`
    : `${tag} ${status} ${key} from ${envVar} → encrypted at rest (OS keychain)`;
}
