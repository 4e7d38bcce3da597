/** Asks Claude on the user's own credential. No answer, error or log line ever holds that. */
import type { ClaudeAiRequest, ClaudeAiResult, ClaudeCredentialKind } from '../../../bridge/claude.ts';
import { fieldsOf, isFilledText, isNonEmptyText } from '../../../bridge/values.ts';
import { causeOf, SENDABLE_TOKEN } from '../auth/cloudRequests.ts';
import { CLAUDE_API_URL } from '../build/serviceUrl.ts';
import { type ClaudeAccountRecord, credentialOf, hasExpired } from './claudeTokenStore.ts';

export interface ClaudeHttpRequest {
  url: string;
  headers: Record<string, string>;
  body: string;
}

export interface ClaudeHttpResponse {
  status: number;
  text(): Promise<string>;
  /** The lines of the body as they arrive. */
  stream?(): AsyncIterable<string>;
}

export type ClaudeHttpTransport = (request: ClaudeHttpRequest) => Promise<ClaudeHttpResponse>;

export type CredentialVerdict = { ok: true } | { ok: false; reason: string; message: string };

type Question = ClaudeAiRequest & { model?: string };
type Refusal = Extract<ClaudeAiResult, { ok: false }>;

export const OAUTH_BETA_HEADER = 'oauth-2025-04-20';
/** No other place names a model. */
export const DEFAULT_CLAUDE_MODEL = 'claude-sonnet-5';
const API_VERSION = '2023-06-01';
const DEFAULT_MAX_TOKENS = 4096;
const LONGEST_ANSWER_MS = 2 * 60_000;
/** Far more than anybody asks for, with all the thinking before it. */
const LONGEST_ANSWER_BYTES = 4 * 1024 * 1024;

export function resolveClaudeModel(settingsModel?: string, env: Record<string, unknown> = process.env): string {
  return [env['TAVREN_CLAUDE_MODEL'], settingsModel].find(isFilledText)?.trim() ?? DEFAULT_CLAUDE_MODEL;
}

export const buildOAuthHeaders = (token: string): Record<string, string> => ({
  authorization: `Bearer ${token}`,
  'anthropic-beta': OAUTH_BETA_HEADER,
  'anthropic-version': API_VERSION,
});

const headersFor = (secret: string, kind: ClaudeCredentialKind): Record<string, string> =>
  kind === 'oauth' ? buildOAuthHeaders(secret) : { 'x-api-key': secret, 'anthropic-version': API_VERSION };

export function buildMessagesBody({ prompt, system, maxTokens, model }: Question, isStream = false): string {
  return JSON.stringify({
    model: model ?? resolveClaudeModel(),
    max_tokens: maxTokens ?? DEFAULT_MAX_TOKENS,
    thinking: { type: 'adaptive' },
    messages: [{ role: 'user', content: prompt }],
    ...(isNonEmptyText(system) && { system }),
    ...(isStream && { stream: true }),
  });
}

const refuse = (reason: string, message: string): Refusal => ({ ok: false, reason, message });

export class ClaudeClient {
  readonly #read: () => ClaudeAccountRecord | null;
  readonly #transport: ClaudeHttpTransport;
  readonly #origin: () => string;

  constructor(
    readRecord: () => ClaudeAccountRecord | null,
    transport: ClaudeHttpTransport = fetchClaudeTransport,
    origin: () => string = () => CLAUDE_API_URL,
  ) {
    this.#read = readRecord;
    this.#transport = transport;
    this.#origin = origin;
  }

  isConnected = (): boolean => this.#read() !== null;

  complete(request: ClaudeAiRequest): Promise<ClaudeAiResult> {
    return this.#ask(request, false, async (response) => extractTextFromMessage(await response.text()));
  }

  stream(request: ClaudeAiRequest, onDelta: (text: string) => void): Promise<ClaudeAiResult> {
    return this.#ask(request, true, (response) =>
      consumeMessageStream(response.stream?.() ?? linesOf(response), onDelta),
    );
  }

  async validateCredential(secret: string, kind: ClaudeCredentialKind): Promise<CredentialVerdict> {
    if (!isFilledText(secret)) return refuse('auth', 'There is no credential to try.');
    // Whatever Claude says to it: that it was asked is enough.
    const sent = await this.#post(
      headersFor(secret, kind),
      buildMessagesBody({ prompt: 'Hello', maxTokens: 16 }),
      secret,
    );
    return 'ok' in sent ? sent : { ok: true };
  }

  validateToken = (token: string): Promise<CredentialVerdict> => this.validateCredential(token, 'oauth');

  async #ask(
    request: ClaudeAiRequest,
    isStream: boolean,
    read: (response: ClaudeHttpResponse) => Promise<SaidByClaude>,
  ): Promise<ClaudeAiResult> {
    const record = this.#read();
    if (!record) return refuse('not_connected', 'No Claude account is connected.');
    if (hasExpired(record, Date.now())) {
      return refuse('auth', 'Your Claude token has expired. Reconnect your account in the settings.');
    }
    const secret = credentialOf(record);
    const body = buildMessagesBody({ ...request, model: resolveClaudeModel(record.model) }, isStream);
    const response = await this.#post(headersFor(secret, record.kind), body, secret);
    if ('ok' in response) return response;
    try {
      const { text, stopReason } = await read(response);
      // Its thinking uses the same budget, so that little or nothing may be left to say.
      if (isNonEmptyText(stopReason) && stopReason !== 'end_turn')
        return refuse('http', 'Claude broke off its answer.');
      return isFilledText(text) ? { ok: true, text } : refuse('http', 'Claude gave no answer.');
    } catch (error) {
      return refuse('transport', unreachable(error, secret));
    }
  }

  async #post(headers: Record<string, string>, body: string, secret: string): Promise<ClaudeHttpResponse | Refusal> {
    // The platform would repeat the whole header in its error.
    if (!SENDABLE_TOKEN.test(secret)) return refuse('auth', 'This credential can’t be used. Reconnect your account.');
    try {
      const request = { url: `${this.#origin().replace(/\/+$/, '')}/v1/messages`, headers, body };
      const response = await this.#transport(request);
      const { status } = response;
      if (status === 200) return response;
      if (status === 401 || status === 403) return refuse('auth', 'Claude refused this credential.');
      return refuse('http', await faultText(response));
    } catch (error) {
      return refuse('transport', unreachable(error, secret));
    }
  }
}

/** Claude's own words may repeat anything, and are only searched for what the user can do about it. */
async function faultText(response: ClaudeHttpResponse): Promise<string> {
  const { status } = response;
  const said = status === 400 ? await response.text().catch(() => '') : '';
  if (status === 402 || /credit balance/i.test(said)) return 'Your Claude account has no credit left.';
  if (status === 429 || status === 529) return 'Claude is busy. Try again in a moment.';
  return `Claude answered with an error (${status}).`;
}

function unreachable(error: unknown, secret: string): string {
  const cause = error instanceof Error ? causeOf(error) : '';
  return cause && !cause.includes(secret) ? `Could not reach Claude: ${cause}` : 'Could not reach Claude.';
}

interface SaidByClaude {
  text: string;
  stopReason?: unknown;
}

export function extractTextFromMessage(json: string): SaidByClaude {
  const { content, stop_reason: stopReason } = fieldsOf(parsed(json));
  const blocks = Array.isArray(content) ? content.map(fieldsOf) : [];
  const text = blocks.map(({ type, text: said }) => (type === 'text' && typeof said === 'string' ? said : '')).join('');
  return { text, stopReason };
}

export async function consumeMessageStream(
  lines: AsyncIterable<string>,
  onDelta: (text: string) => void,
): Promise<SaidByClaude> {
  let text = '';
  let stopReason: unknown;
  for await (const line of lines) {
    const said = /^data:(.*)$/.exec(line.trim())?.[1]?.trim();
    if (!said || said === '[DONE]') continue;
    const { type, delta } = fieldsOf(parsed(said));
    const { type: sort, text: piece, stop_reason: reason } = fieldsOf(delta);
    if (type === 'message_delta') stopReason = reason;
    if (type !== 'content_block_delta' || sort !== 'text_delta' || typeof piece !== 'string') continue;
    text += piece;
    onDelta(piece);
  }
  return { text, stopReason };
}

function parsed(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}

async function* linesOf(response: ClaudeHttpResponse): AsyncGenerator<string> {
  yield* (await response.text()).split('\n');
}

async function* withinLimit(body: AsyncIterable<Uint8Array> | null): AsyncGenerator<Uint8Array> {
  let size = 0;
  for await (const chunk of body ?? []) {
    size += chunk.byteLength;
    if (size > LONGEST_ANSWER_BYTES) throw new Error('its answer has no end');
    yield chunk;
  }
}

export async function* decodeSseLines(body: AsyncIterable<Uint8Array> | null): AsyncGenerator<string> {
  if (!body) return;
  const decoder = new TextDecoder();
  let rest = '';
  for await (const chunk of body) {
    const pieces = (rest + decoder.decode(chunk, { stream: true })).split('\n');
    rest = pieces.pop()!;
    yield* pieces;
  }
  rest += decoder.decode();
  if (rest) yield rest;
}

export const fetchClaudeTransport: ClaudeHttpTransport = async ({ url, headers, body }) => {
  const response = await fetch(url, {
    method: 'POST',
    headers: { ...headers, 'content-type': 'application/json' },
    body,
    // The credential would go along.
    redirect: 'manual',
    signal: AbortSignal.timeout(LONGEST_ANSWER_MS),
  });
  const received = withinLimit(response.body);
  return {
    status: response.status,
    text: async () => Buffer.concat(await Array.fromAsync(received)).toString(),
    stream: () => decodeSseLines(received),
  };
};
