/**
 * Keeps the one token that lets a program on this computer in. It leaves here once, when it is made; settings and logs name
 * it by its reference, which opens nothing.
 */
import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { isRecord } from '../../../bridge/values.ts';
import { failureText } from '../../shared/failureText.ts';
import { isAgentTokenRef } from '../../shared/settings/settingsFields.ts';
import { EncryptedRecordVault, type EnvelopeCipher } from '../secrets/recordVault.ts';
import { SCOPE_RANK, type AgentScope } from './agentRoutes.ts';

/** 32 random bytes in base64url. */
export const AGENT_TOKEN_LENGTH = 43;
/**
 * 30 days, which is 2,592,000,000 milliseconds.
 */
export const AGENT_TOKEN_MAX_AGE_MS = 30 * 24 * 60 * 60_000;
export const AGENT_TOKEN_NO_ENCRYPTION_ERROR =
  'No token was made: this computer’s keychain is not available, and Tavren Mail keeps tokens nowhere else.';

export interface AgentTokenRecord {
  token: string;
  scope: AgentScope;
  /** In epoch milliseconds; 0 when unknown. */
  createdAt: number;
}

export type MintResult = { ok: true; token: string; ref: string } | { ok: false; error: string };

/**
 * Answers null for a record that does not fit. A missing or non-finite createdAt becomes 0
 * instead; such a record is kept, but verify refuses its token.
 */
export function parseTokenRecord(key: string, raw: unknown): AgentTokenRecord | null {
  if (!isAgentTokenRef(key) || !isRecord(raw)) return null;
  const { token, scope, createdAt } = raw;
  if (typeof token !== 'string' || token.length !== AGENT_TOKEN_LENGTH) return null;
  // Looks at own keys only, so a name every object inherits, such as "toString", is not taken for
  // a scope.
  if (typeof scope !== 'string' || !Object.hasOwn(SCOPE_RANK, scope)) return null;
  return { token, scope: scope as AgentScope, createdAt: Number.isFinite(createdAt) ? (createdAt as number) : 0 };
}

/** Takes as long for texts that differ at once as for equal ones. */
export function constantTimeEqual(a: string, b: string): boolean {
  // Starts from the lengths, because the loop repeats the shorter text: "ab" and "abab" agree at
  // each index, but 2 ^ 4 = 6 still makes them differ.
  let difference = a.length ^ b.length;
  const length = Math.max(a.length, b.length);
  for (let index = 0; index < length; index += 1) {
    // Differences are gathered and not returned early, so the loop runs to the longer length
    // wherever the texts part. For an empty text the index is NaN and so is the character code,
    // which becomes 0.
    difference |= (a.charCodeAt(index % a.length) || 0) ^ (b.charCodeAt(index % b.length) || 0);
  }
  return difference === 0;
}

export class AgentTokenStore {
  readonly #dir: string;
  readonly #cipher: EnvelopeCipher;
  readonly #now: () => number;
  readonly #vault: EncryptedRecordVault<AgentTokenRecord>;

  constructor(dir: string, cipher: EnvelopeCipher, now: () => number = Date.now) {
    this.#dir = dir;
    this.#cipher = cipher;
    this.#now = now;
    this.#vault = new EncryptedRecordVault({
      dir,
      fileName: 'tavren-mail-agent-token.enc',
      cipher,
      bodyKey: 'tokens',
      nouns: {
        envelope: 'agent token',
        bodyPhrase: 'an agent token',
        records: 'agent tokens',
        advice: 'Make a new token in the settings.',
      },
      parseRecord: parseTokenRecord,
    });
  }

  get filePath(): string {
    return this.#vault.filePath;
  }

  isEncryptionAvailable = (): boolean => this.#cipher.isEncryptionAvailable();

  /** The token before it opens nothing from now on. After a refusal it still does. */
  mint(scope: AgentScope = 'user'): MintResult {
    // Refuses before anything is replaced, so the earlier token stays.
    if (!this.isEncryptionAvailable()) return { ok: false, error: AGENT_TOKEN_NO_ENCRYPTION_ERROR };
    const token = randomBytes(32).toString('base64url');
    const ref = `agent-token:${randomBytes(8).toString('hex')}`;
    try {
      // The map holds just this one entry and takes the place of all the records, which is what
      // ends the earlier token.
      this.#vault.replace(new Map([[ref, { token, scope, createdAt: this.#now() }]]), { preserving: false });
    } catch (error) {
      return { ok: false, error: `No token was made, because it could not be kept: ${failureText(error, 'unknown')}` };
    }
    return { ok: true, token, ref };
  }

  verify(presented: string): AgentScope | null {
    const record = this.#active()?.[1];
    if (!record || !constantTimeEqual(presented, record.token)) return null;
    // The age has to be below the limit: at exactly 30 days the token is refused. A time of 0
    // means its age is unknown, and it is refused too.
    const isFresh = record.createdAt !== 0 && this.#now() - record.createdAt < AGENT_TOKEN_MAX_AGE_MS;
    return isFresh ? record.scope : null;
  }

  revokeAll(): void {
    this.#vault.purge();
  }

  /**
   * Tells whether a record is stored, not whether verify would still accept it: an expired token
   * counts as well.
   */
  hasToken = (): boolean => this.#active() !== undefined;

  activeRef = (): string | null => this.#active()?.[0] ?? null;

  /**
   * Null without a token and also when its creation time is unknown. After expiry it goes on
   * answering the time that has passed.
   */
  activeExpiry(): number | null {
    const createdAt = this.#active()?.[1].createdAt;
    return createdAt ? createdAt + AGENT_TOKEN_MAX_AGE_MS : null;
  }

  /** Beside it lies the log of what agents did. */
  sendJournalPath = (): string => join(this.#dir, 'tavren-mail-agent-sends.jsonl');

  /**
   * mint stores a single entry, so the first one is the active one. It is undefined when there is
   * none.
   */
  #active(): [ref: string, record: AgentTokenRecord] | undefined {
    return this.#vault.entries().entries().next().value;
  }
}
