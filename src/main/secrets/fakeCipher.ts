/** A keychain for tests: unreadable to the eye, and readable only with the same key. */
import type { EnvelopeCipher } from './recordVault.ts';

export interface FakeCipher extends EnvelopeCipher {
  isAvailable: boolean;
  key: string;
}

export function createFakeCipher(key = 'key of this computer'): FakeCipher {
  // XOR with the same byte undoes itself, so one function both masks and unmasks: 0x61 becomes
  // 0x3b, and 0x3b becomes 0x61 again.
  const mask = (bytes: Uint8Array) => Buffer.from(bytes.map((byte) => byte ^ 0x5a));
  const cipher: FakeCipher = {
    isAvailable: true,
    key,
    isEncryptionAvailable: () => cipher.isAvailable,
    encryptString: (text) => mask(Buffer.from(`${cipher.key}\n${text}`)),
    decryptString(bytes) {
      const text = mask(bytes).toString();
      // The key stands before the text, so setting another `key` makes earlier records throw here.
      if (!text.startsWith(`${cipher.key}\n`)) throw new Error('encrypted with another key');
      return text.slice(cipher.key.length + 1);
    },
  };
  return cipher;
}
