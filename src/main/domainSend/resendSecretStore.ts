/** The key of the user's Resend account, encrypted by the keychain. Only the client that asks Resend gets to see it. */
import type { EnvelopeCipher, VaultWriteOutcome } from '../secrets/recordVault.ts';
import { refuseSecret, SecretRecords } from '../secrets/secretRecords.ts';
import { isWritable } from '../secrets/storeRead.ts';

export const MAX_KEY_LENGTH = 4096;
const RECORD = 'resend_api_key';

function parseKey(raw: unknown): string | null {
  const key = typeof raw === 'string' ? raw.trim() : '';
  return key && key.length <= MAX_KEY_LENGTH ? key : null;
}

export interface ResendKeyState {
  configured: boolean;
  /** Why nobody can say whether there is a key. */
  error: string | null;
}

export class ResendSecretStore extends SecretRecords<string> {
  constructor(dir: string, cipher: EnvelopeCipher) {
    const options = {
      dir,
      fileName: 'tavren-mail-resend-secret.enc',
      cipher,
      bodyKey: 'secrets',
      nouns: {
        envelope: 'Resend secret',
        bodyPhrase: 'a Resend secret',
        records: 'Resend secrets',
        advice: 'The stored Resend key has NOT been changed.',
      },
      parseRecord: (name: string, raw: unknown) => (name === RECORD ? parseKey(raw) : null),
    };
    super(options, 'OS keychain encryption is unavailable');
  }

  override get(): string | null {
    return super.get(RECORD);
  }

  state(): ResendKeyState {
    const read = this.vault.readState();
    if (isWritable(read)) return { configured: read.value.has(RECORD), error: null };
    return { configured: false, error: `the stored Resend key could not be read: ${read.reason}` };
  }

  put(value: unknown): VaultWriteOutcome {
    const key = parseKey(value);
    return key ? this.keep(RECORD, key) : refuseSecret('invalid Resend API key');
  }

  /** False when nothing has gone, also where the file can't be read: that is never written over. */
  override remove(): boolean {
    return super.remove(RECORD);
  }
}
