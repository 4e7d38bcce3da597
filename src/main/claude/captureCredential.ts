/** Takes a credential that the user has pasted: it is tried first, and kept only if Claude takes it. */
import type { ClaudeCredentialKind, ClaudeSetTokenRequest, ClaudeSetTokenResult } from '../../../bridge/claude.ts';
import { SENDABLE_TOKEN } from '../auth/cloudRequests.ts';
import type { CredentialVerdict } from './claudeClient.ts';
import type { ClaudeTokenStore } from './claudeTokenStore.ts';

const SETUP_TOKEN = /^sk-ant-oat/;

const detectKind = (secret: string): ClaudeCredentialKind => (SETUP_TOKEN.test(secret) ? 'oauth' : 'api_key');

export async function captureClaudeCredential(
  store: Pick<ClaudeTokenStore, 'getStatus' | 'set' | 'setPreferredModel'>,
  validate: (secret: string, kind: ClaudeCredentialKind) => Promise<CredentialVerdict>,
  { accessToken, kind, expiresAt, label = '', model }: ClaudeSetTokenRequest,
): Promise<ClaudeSetTokenResult> {
  const refuse = (reason: string, message: string) => ({ ok: false, reason, message }) as const;
  const secret = accessToken.trim();
  if (!secret) {
    if (model === undefined) {
      return refuse('invalid', 'Paste your Anthropic API key or Claude setup token to connect.');
    }
    if (store.setPreferredModel(model.trim())) return { ok: true, status: store.getStatus() };
    return refuse('invalid', 'Connect an API key or Claude setup token before setting a model.');
  }
  if (!SENDABLE_TOKEN.test(secret)) {
    return refuse(
      'invalid',
      'There is a blank, a line break or another sign in it that no key has. Copy it again, in one piece.',
    );
  }
  const sort = kind ?? detectKind(secret);
  const verdict = await validate(secret, sort);
  if (!verdict.ok) return verdict;
  const isStored = store.set({
    ...(sort === 'api_key' ? { kind: sort, key: secret } : { kind: sort, accessToken: secret, expiresAt }),
    label: label.trim(),
    model: model?.trim(),
  });
  if (isStored) return { ok: true, status: store.getStatus() };
  return refuse('store', 'This OS could not encrypt the token for storage, so it was not saved.');
}
