/** Mailboxes and an engine's verdicts, for tests of the account services. */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AccountConfig } from '../../engine/accounts.ts';
import type { AccountsEnginePort, AccountsTaskResult } from '../engine/ports.ts';
import { createFakeCipher } from '../secrets/fakeCipher.ts';
import { AccountCredentialStore } from './credentialStore.ts';

export function accountOf(
  name: string,
  { password = 'good', ...fields }: Partial<AccountConfig> & { password?: string } = {},
) {
  const server = { host: 'mail.example', security: 'tls', username: name, password } as const;
  const config: AccountConfig = {
    account_id: `acc:${name}@mail.example`,
    email: `${name}@mail.example`,
    display_name: null,
    imap: { ...server, port: 993 },
    smtp: { ...server, port: 465 },
    ...fields,
  };
  return config;
}

/**
 * The store is the real one, writing to a fresh temporary directory; only the cipher is fake. It
 * is returned too, so that a test can change the key or lock the keychain.
 */
export function createFakeStore(...accounts: AccountConfig[]) {
  const dir = mkdtempSync(join(tmpdir(), 'accounts-'));
  const cipher = createFakeCipher();
  const store = new AccountCredentialStore(dir, cipher);
  for (const account of accounts) store.add(account);
  return { dir, cipher, store };
}

export type Verdict = AccountsTaskResult | Promise<AccountsTaskResult> | Error;
const ACCEPTED: Verdict = { ok: true, error: null };

/** An engine that says what the test wants, also later; an error stands for one that could not be asked. */
export function createFakeEngine(verdicts: Record<string, Verdict> = {}) {
  const asked: string[] = [];
  // A verdict that the test left out is undefined, so the default applies and the engine accepts.
  const answer = async (what: string, verdict: Verdict = ACCEPTED) => {
    // Noted before the verdict falls, so calls that fail are in the list as well.
    asked.push(what);
    if (verdict instanceof Error) throw verdict;
    return verdict;
  };
  const engine: AccountsEnginePort = {
    testAccount: (config) => answer(`test ${config.imap.password}`, verdicts['test']),
    addAccount: (config) => answer(`add ${config.imap.password}`, verdicts['add']),
    removeAccount: (accountId) => answer(`remove ${accountId}`, verdicts['remove']),
  };
  return { asked, engine };
}
