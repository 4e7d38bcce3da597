/**
 * One record in a file of its own, encrypted by the keychain. Whatever is wrong with the file reads as "no record": what
 * lies here can be had again by signing in.
 */
import { readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { removeSecretFile, writeSecretFileAtomic } from '../files/atomicWrite.ts';
import type { EnvelopeCipher } from './recordVault.ts';

const FIRST_VERSION = 1;

export interface EncryptedRecordOptions<Value> {
  dir: string;
  fileName: string;
  cipher: EnvelopeCipher;
  /** Null for what is no such record. */
  parse(raw: unknown): Value | null;
  /** Of what is written; the first one is read as well. */
  version?: number;
}

export type EncryptedRecord<Value> = ReturnType<typeof createEncryptedRecord<Value>>;

export function createEncryptedRecord<Value>({
  dir,
  fileName,
  cipher,
  parse,
  version = FIRST_VERSION,
}: EncryptedRecordOptions<Value>) {
  const filePath = resolve(join(dir, fileName));
  return {
    filePath,
    canPersist: (): boolean => cipher.isEncryptionAvailable(),

    read(): Value | null {
      try {
        const { v, payload } = JSON.parse(readFileSync(filePath, 'utf8')) as Record<string, unknown>;
        if ((v !== version && v !== FIRST_VERSION) || typeof payload !== 'string') return null;
        return parse(JSON.parse(cipher.decryptString(Buffer.from(payload, 'base64'))));
      } catch {
        return null;
      }
    },

    /** False when nothing was stored; a file system or keychain that fails throws. The earlier record stays in both cases. */
    write(record: unknown): boolean {
      const valid = parse(record);
      if (valid === null || !cipher.isEncryptionAvailable()) return false;
      const payload = cipher.encryptString(JSON.stringify(valid)).toString('base64');
      writeSecretFileAtomic(dir, filePath, JSON.stringify({ v: version, payload }));
      return true;
    },

    clear: (): void => removeSecretFile(filePath),
  };
}
