/** What pages may ask of the user's own Claude account. */
import { CLAUDE_IPC } from '../../../bridge/channels.ts';
import type { ClaudeAiRequest, ClaudeSetTokenRequest } from '../../../bridge/claude.ts';
import { fieldsOf } from '../../../bridge/values.ts';
import type { Channels } from '../channels/channels.ts';
import { captureClaudeCredential } from './captureCredential.ts';
import type { ClaudeClient } from './claudeClient.ts';
import type { ClaudeTokenStore } from './claudeTokenStore.ts';

export function registerClaudeIpc(
  channels: Channels,
  store: ClaudeTokenStore,
  client: Pick<ClaudeClient, 'complete' | 'validateCredential'>,
): void {
  const validate: ClaudeClient['validateCredential'] = (secret, kind) => client.validateCredential(secret, kind);
  channels.handle(CLAUDE_IPC.claudeGetStatus, store.getStatus);
  channels.handle(CLAUDE_IPC.claudeClearToken, () => {
    store.clear();
    return store.getStatus();
  });
  channels.handle(CLAUDE_IPC.claudeSetToken, (_event, request) =>
    captureClaudeCredential(store, validate, readSetTokenRequest(request)),
  );
  channels.handle(CLAUDE_IPC.claudeAiComplete, async (_event, request) => {
    const asked = readAiRequest(request);
    return asked.prompt ? client.complete(asked) : { ok: false, reason: 'transport', message: 'Nothing to send.' };
  });
}

function readSetTokenRequest(raw: unknown): ClaudeSetTokenRequest {
  const { accessToken, kind, expiresAt, label, model } = fieldsOf(raw);
  return {
    accessToken: typeof accessToken === 'string' ? accessToken : '',
    ...((kind === 'api_key' || kind === 'oauth') && { kind }),
    ...(typeof expiresAt === 'number' && { expiresAt }),
    ...(typeof label === 'string' && { label }),
    ...(typeof model === 'string' && { model }),
  };
}

/** The model is the account's choice, and no page's. */
function readAiRequest(raw: unknown): ClaudeAiRequest {
  const { prompt, system, maxTokens } = fieldsOf(raw);
  return {
    prompt: typeof prompt === 'string' ? prompt : '',
    ...(typeof system === 'string' && { system }),
    ...(typeof maxTokens === 'number' && { maxTokens }),
  };
}
