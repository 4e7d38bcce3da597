/**
 * The one road to the interfaces that Google and Microsoft have beside their mail servers. It signs in, ends whatever
 * happens there, and asks again where that can do no harm.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import * as z from 'zod/mini';
import type { OAuthProvider } from '../../src/engine/accounts.ts';
import { PROVIDER_REFUSALS } from '../../src/engine/failures.ts';
import { standaloneOf, trustSystem } from '../oauth/providers.ts';
import { isLostAnswer, readableWords, strangeAnswer, unreached } from '../server/failures.ts';
import { signedIn } from '../server/signedIn.ts';
import { type AccessToken, type AccountSession, ServerFailure } from '../types.ts';

export interface Request {
  /** GET, unless something else is said. */
  method?: 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  body?: object;
  headers?: Record<string, string>;
}

export interface Road {
  provider: OAuthProvider;
  /** Where the mailbox lies: nobody else's is meant by "me". */
  mailbox: string;
  /** Rejects with `ServerFailure`, also when the answer has another shape. */
  ask<Shape extends z.ZodMiniType>(address: string, shape: Shape, request?: Request): Promise<z.infer<Shape>>;
  /** Rejects where the user has not allowed it, as far as the provider tells that. */
  requireScope(scope: string): Promise<void>;
}

/** For answers of which only the success matters. */
export const ANYTHING = z.unknown();

const INTERFACES = {
  google: { name: 'Gmail', origins: ['gmail', 'people', 'www'].map((name) => `https://${name}.googleapis.com`) },
  m365: { name: 'Graph', origins: ['https://graph.microsoft.com'] },
};

const ANSWER_MS = 8000;
/** A page of a thousand people takes about one. */
const MOST_ANSWER_BYTES = 32 * 1024 * 1024;
const ATTEMPTS = 3;
const FIRST_PAUSE_MS = 400;

export const notGranted = () =>
  new ServerFailure(
    'refused',
    `unsupported by this provider: the permission for this was not granted; ${PROVIDER_REFUSALS.needs_oauth_grant}`,
    'not_granted',
  );

export const isNotGranted = (error: unknown) => error instanceof ServerFailure && error.why === 'not_granted';

const REASON = z.object({ reason: z.optional(z.string()) });
const ERROR = z.object({
  error: z.object({
    code: z.optional(z.union([z.string(), z.number()])),
    message: z.optional(z.string()),
    errors: z.optional(z.array(REASON)),
    details: z.optional(z.array(REASON)),
  }),
});

/** Undefined for an account whose provider has no such interface. After `withinMs` all that is asked on it fails. */
export function openRoad({ config, tokens }: AccountSession, withinMs: number): Road | undefined {
  const oauth = standaloneOf(config);
  if (!oauth || !tokens) return undefined;
  const { provider } = oauth;
  const { name, origins } = INTERFACES[provider];
  const end = AbortSignal.timeout(withinMs);
  const endsAtMs = performance.now() + withinMs;

  async function askOnce(address: string, { method, body, headers }: Request, token: AccessToken): Promise<unknown> {
    const url = URL.parse(address);
    // Pages of a list name the next one themselves.
    if (!url || !origins.includes(url.origin)) throw strangeAnswer(name);
    // An id like this leads to something else than it should name.
    if (/\/\.\.?(?=[/?]|$)/.test(address)) throw new ServerFailure('not_found', `not_found: ${name} has no such thing`);
    trustSystem();
    let status: number;
    let text: string | undefined;
    let retryAfter: string | null;
    try {
      const response = await fetch(url, {
        method: method ?? 'GET',
        redirect: 'error',
        headers: {
          authorization: `Bearer ${token.text}`,
          ...(body ? { 'content-type': 'application/json' } : {}),
          ...headers,
        },
        ...(body ? { body: JSON.stringify(body) } : {}),
        signal: AbortSignal.any([end, AbortSignal.timeout(ANSWER_MS)]),
      });
      status = response.status;
      retryAfter = response.headers.get('retry-after');
      text = await readText(response);
    } catch (error) {
      throw unreached(error, url.hostname);
    }
    // A refusal may quote what it was asked, and its words are shown and logged.
    const answer = text === undefined ? undefined : parsed(text.replaceAll(token.text, '…'));
    if (status >= 200 && status < 300) {
      if (answer === undefined || errorIn(answer)) throw strangeAnswer(name);
      return answer;
    }
    throw Object.assign(refusalOf(name, status, answer, retryAfter), { status });
  }

  async function ask(address: string, request: Request): Promise<unknown> {
    for (let attempt = 1; ; attempt++) {
      try {
        return await signedIn(tokens!.forInterface, (token) => askOnce(address, request, token!));
      } catch (error) {
        const isThrottled = error instanceof ServerFailure && error.kind === 'throttled';
        // What creates something is never asked for twice unless it was certainly refused.
        const mayRepeat = isThrottled || (isLostAnswer(error) && request.method !== 'POST');
        const pauseMs = Math.max(FIRST_PAUSE_MS * 2 ** attempt, (error as Refusal).retryAfterMs ?? 0);
        const isTooLate = performance.now() + pauseMs > endsAtMs;
        if (!mayRepeat || attempt === ATTEMPTS || isTooLate) throw error;
        await sleep(pauseMs);
      }
    }
  }

  return {
    provider,
    mailbox: encodeURIComponent(config.mailbox_address || 'me'),
    async ask(address, shape, request = {}) {
      const read = shape.safeParse(await ask(address, request));
      if (!read.success) throw strangeAnswer(name);
      return read.data;
    },
    async requireScope(scope) {
      const { scopes } = await tokens.forInterface.current();
      if (scopes && !scopes.some((known) => nameOf(known) === nameOf(scope))) throw notGranted();
    },
  };
}

/** Microsoft may leave out where a scope belongs. */
const nameOf = (scope: string) => scope.slice(scope.lastIndexOf('/') + 1).toLowerCase();

interface Refusal extends ServerFailure {
  retryAfterMs?: number;
}

/** Undefined for one that has no end in sight: it would fill the memory. */
async function readText({ body }: Response): Promise<string | undefined> {
  const chunks: Uint8Array[] = [];
  let sizeBytes = 0;
  for await (const chunk of body ?? []) {
    sizeBytes += chunk.length;
    if (sizeBytes > MOST_ANSWER_BYTES) return undefined;
    chunks.push(chunk);
  }
  return new TextDecoder().decode(Buffer.concat(chunks));
}

/** Nothing is an answer too, to a deletion for example. */
function parsed(text: string): unknown {
  if (!text.trim()) return null;
  try {
    return JSON.parse(text) as unknown;
  } catch {
    return undefined;
  }
}

const RATE = /rateLimit|quota|throttl/i;
/** What each of them says when the user has not allowed it. */
const NO_SCOPE = new Set([
  'insufficientPermissions',
  'ACCESS_TOKEN_SCOPE_INSUFFICIENT',
  'ErrorAccessDenied',
  'Authorization_RequestDenied',
]);

const errorIn = (answer: unknown) => ERROR.safeParse(answer).data?.error;

export function refusalOf(
  name: string,
  status: number,
  answer: unknown,
  retryAfter: string | null = null,
): ServerFailure {
  const error = errorIn(answer);
  const given = [...(error?.errors ?? []), ...(error?.details ?? [])].map(({ reason }) => reason);
  const reasons = [error?.code, ...given].map(String);
  const words = `${name} HTTP ${status}${error?.message ? `: ${readableWords(error.message)}` : ''}`;
  if (status === 401) return new ServerFailure('auth_required', `auth_required: ${words}`);
  if (status === 429 || (status === 403 && reasons.some((reason) => RATE.test(reason)))) {
    const failure: Refusal = new ServerFailure('throttled', `rate limited: ${words}`);
    if (Number(retryAfter) > 0) failure.retryAfterMs = Number(retryAfter) * 1000;
    return failure;
  }
  if (status === 403 && reasons.some((reason) => NO_SCOPE.has(reason))) return notGranted();
  if (status === 404 || status === 410) return new ServerFailure('not_found', `not_found: ${words}`);
  if (status >= 500) return new ServerFailure('busy', `temporarily unavailable: ${words}`);
  return new ServerFailure('refused', `provider rejected the request: ${words}`);
}
