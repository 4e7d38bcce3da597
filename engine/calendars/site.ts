/**
 * The way to whoever serves a calendar. It goes to https alone and never leaves the site that the user has entered, so that
 * password and key reach nobody else, and whatever happens there comes to an end.
 */
import { trustSystem } from '../oauth/providers.ts';
import { strangeAnswer, timedOut, unreached } from '../server/failures.ts';
import { ServerFailure } from '../types.ts';

export interface SiteOptions {
  /** As the user has entered it. */
  address: string;
  /** What opens it, the likeliest first. The rest is only tried when that is refused: servers lock people out. */
  authorizations?: readonly string[];
  /** How long a server may be silent. */
  patienceMs?: number;
}

export interface SiteRequest {
  method?: 'OPTIONS' | 'PROPFIND' | 'REPORT' | 'PUT' | 'DELETE';
  headers?: Record<string, string>;
  body?: string;
  /** Refusals that the caller knows what to do about. The others reject. */
  expects?: readonly number[];
}

export interface SiteAnswer {
  status: number;
  /** Where it came from after all redirects. */
  url: string;
  headers: Headers;
  /** Whoever does not read it to its end leaves. */
  text: AsyncGenerator<string, void>;
  leave(): void;
}

export interface Site {
  host: string;
  /** The one that opened it. */
  accepted(): string | undefined;
  /** Rejects with `ServerFailure`, as its text does. */
  ask(url: string, request?: SiteRequest): Promise<SiteAnswer>;
}

const PATIENCE_MS = 15_000;
/** A server may have to look at thousands of events before it says the first word. */
const REPORT_PATIENCE = 4;
const ENDS_WITHIN_MS = 10 * 60_000;
/** Slower than any line: such a server only keeps others waiting. */
const SLOWEST_BYTES_PER_MS = 1;
const MOST_ANSWER_BYTES = 64 * 1024 * 1024;
const MOST_REDIRECTS = 5;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);

export function openSite({ address, authorizations = [], patienceMs = PATIENCE_MS }: SiteOptions): Site {
  const entered = URL.parse(address);
  const host = entered?.hostname ?? 'this address';
  let accepted: string | undefined;

  async function askOnce(url: URL, request: SiteRequest, authorization: string | undefined): Promise<SiteAnswer> {
    const { method = 'GET', headers, body } = request;
    const giveUp = new AbortController();
    const inTime = async <Value>(waiting: Promise<Value>, withinMs: number): Promise<Value> => {
      const timer = setTimeout(() => giveUp.abort(timedOut(host)), withinMs);
      try {
        return await waiting;
      } catch (error) {
        throw unreached(error, host);
      } finally {
        clearTimeout(timer);
      }
    };
    trustSystem();
    const asked = fetch(url, {
      method,
      redirect: 'manual',
      headers: { ...headers, ...(authorization ? { authorization } : {}) },
      ...(body === undefined ? {} : { body }),
      signal: AbortSignal.any([giveUp.signal, AbortSignal.timeout(ENDS_WITHIN_MS)]),
    });
    const response = await inTime(asked, method === 'REPORT' ? patienceMs * REPORT_PATIENCE : patienceMs);

    async function* read(): SiteAnswer['text'] {
      if (!response.body) return;
      const reader = response.body.getReader();
      const decoder = new TextDecoder();
      const startedMs = performance.now();
      let sizeBytes = 0;
      try {
        for (;;) {
          const dueMs = startedMs + patienceMs * REPORT_PATIENCE + sizeBytes / SLOWEST_BYTES_PER_MS;
          const { done, value } = await inTime(reader.read(), Math.min(patienceMs, dueMs - performance.now()));
          if (done) break;
          sizeBytes += value.length;
          if (sizeBytes > MOST_ANSWER_BYTES) throw strangeAnswer(host);
          yield decoder.decode(value, { stream: true });
        }
        yield decoder.decode();
      } finally {
        giveUp.abort();
      }
    }
    const { status, headers: told } = response;
    return { status, url: url.href, headers: told, text: read(), leave: () => giveUp.abort() };
  }

  async function follow(url: URL, request: SiteRequest, authorization: string | undefined): Promise<SiteAnswer> {
    let next: URL | null = url;
    for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
      if (!entered || !next) break;
      next.username = next.password = '';
      if (!(await isWithinSite(entered, next))) {
        throw new ServerFailure('refused', `refused: ${host} leads to another site, which gets no password`);
      }
      const answer = await askOnce(next, request, authorization);
      if (!REDIRECTS.has(answer.status)) return answer;
      answer.leave();
      next = URL.parse(answer.headers.get('location') ?? '', next);
    }
    throw new ServerFailure('refused', `refused: ${host} leads nowhere`);
  }

  return {
    host,
    accepted: () => accepted,
    async ask(address, request = {}) {
      const url = URL.parse(address);
      if (!url) throw strangeAnswer(host);
      const tries = accepted === undefined && authorizations.length > 0 ? authorizations : [accepted];
      for (const authorization of tries) {
        const answer = await follow(url, request, authorization);
        const { status } = answer;
        if (status < 300) accepted = authorization;
        if (status < 300 || request.expects?.includes(status)) return answer;
        answer.leave();
        if (status !== 401) throw refusal(host, status);
      }
      throw refusal(host, 401);
    },
  };
}

/** The same host, or another one of whoever owns its domain. */
async function isWithinSite(entered: URL, other: URL): Promise<boolean> {
  if (other.protocol !== 'https:') return false;
  if (other.hostname === entered.hostname) return true;
  // Its long list of all domains that belong to nobody is seldom needed.
  const { getDomain } = await import('tldts');
  const domainOf = ({ hostname }: URL) => getDomain(hostname, { allowPrivateDomains: true });
  return domainOf(entered) !== null && domainOf(entered) === domainOf(other);
}

export async function readWhole({ text }: SiteAnswer): Promise<string> {
  let whole = '';
  for await (const part of text) whole += part;
  return whole;
}

function refusal(host: string, status: number): ServerFailure {
  return Object.assign(refusalFor(host, status), { status });
}

function refusalFor(host: string, status: number): ServerFailure {
  if (status === 401) return new ServerFailure('auth_required', `auth_required: ${host} does not accept this sign-in`);
  if (status === 403) return new ServerFailure('refused', `refused: ${host} gives no permission for this`);
  if (status === 404 || status === 410)
    return new ServerFailure('not_found', `not_found: ${host} has no such calendar`);
  if (status === 429) return new ServerFailure('throttled', `rate limited: ${host} wants to be asked less often`);
  if (status === 507) return new ServerFailure('full', 'refused: the mailbox is full');
  if (status >= 500) return new ServerFailure('busy', `temporarily unavailable: ${host} cannot do this now`);
  return new ServerFailure('refused', `refused: ${host} does not do this`);
}
