/** What the user has confirmed: the digest of a message, under a token that is good once. */
import type { Engine } from '../types.ts';
import { sha256Hex } from '../system/digest.ts';

/** A confirmation lives for a minute; a day covers every clock that was set. */
const MEMORY_MS = 24 * 60 * 60 * 1000;

export interface Intent {
  token: string;
  /** Of the confirmed bytes. */
  sha256: string;
}

/** Reads "<token>;sha256=<digest>". */
export function parseIntent(text: unknown): Intent | undefined {
  const [, token, sha256] = /^(.+);sha256=([0-9a-f]{64})$/.exec(String(text)) ?? [];
  return token && sha256 ? { token, sha256 } : undefined;
}

export type Intents = ReturnType<typeof createIntents>;

export function createIntents({ queue, now }: Pick<Engine, 'queue' | 'now'>) {
  const forgetOld = queue.prepare('DELETE FROM spent_intent WHERE spent_ms < ?');
  const spend = queue.prepare('INSERT OR IGNORE INTO spent_intent VALUES (?, ?)');
  return {
    /** Uses it up, and answers whether it was still good. */
    spend({ token }: Pick<Intent, 'token'>): boolean {
      forgetOld.run(now() - MEMORY_MS);
      return spend.run(sha256Hex(Buffer.from(token)), now()).changes > 0;
    },
  };
}
