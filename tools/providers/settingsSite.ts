/**
 * The interface through which a provider's users change the settings of their mailboxes: who may, for which mailbox,
 * and how it answers on a bad day. What it holds may be read and changed at any time:
 *
 *     providers.google.settings.mailbox('alice@gmail.com').filters.length;
 *     Object.assign(providers.google.settings.behaviour, { conduct: 'cut', times: 1, which: /^POST .*filters/ });
 */
import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import type { IdentityProvider } from './identityProvider.ts';

export interface SettingsBehaviour {
  /**
   * `silent` never answers; `page` says 200 with HTML; `refusal as 200` puts an error where the result belongs; `busy`
   * says 429; `forgetful` reports success and keeps nothing; `cut` does what it is asked and loses the line.
   */
  conduct: 'well' | 'silent' | 'page' | 'refusal as 200' | 'busy' | 'forgetful' | 'cut';
  /** The conduct concerns only these, as "POST /v1.0/me/contacts", */
  which: RegExp;
  /** and only so many of them. */
  times: number;
  delayMs: number;
  retryAfterSeconds: number;
}

export interface Answer {
  status: number;
  /** Goes out as JSON, unless it is a text, which is a page. */
  body?: unknown;
  headers?: Record<string, string>;
}

export interface Call {
  /** What the route's pattern has named. */
  named: Record<string, string | undefined>;
  query: URLSearchParams;
  body: Record<string, unknown>;
  url: URL;
  headers: IncomingHttpHeaders;
}

type Asked = Pick<Call, 'url' | 'headers' | 'body'> & { method: string };
interface BatchedRequest {
  id: string;
  method: string;
  url: string;
  headers?: Record<string, string>;
  body?: Record<string, unknown>;
}
type Holder = NonNullable<Awaited<ReturnType<IdentityProvider['holder']>>>;

export interface Route<Mailbox> {
  /** A method and a path. The name `user` in it says whose mailbox is meant, where it is not the caller's own. */
  at: RegExp;
  /** A token must have one of them. */
  scopes: string[];
  answer(mailbox: Mailbox, call: Call): Answer;
}

export interface SettingsKind<Mailbox> {
  /** Fits the scopes of its tokens, not those of tokens for the provider's other interfaces. */
  audience: RegExp;
  newMailbox(address: string): Mailbox;
  /** Takes many requests in one, each with a conduct of its own. */
  batch?: { at: string; root: string; most: number };
  routes: Route<Mailbox>[];
  refusals: Record<'noToken' | 'badToken' | 'noScope' | 'notYours' | 'noSuchPath' | 'noJson' | 'busy', Answer>;
}

export interface SettingsSite<Mailbox> {
  behaviour: SettingsBehaviour;
  /** What it holds of a mailbox, to look at and to change. */
  mailbox(address: string): Mailbox;
  /** Each request as "POST /v1.0/me/contacts 201", in the order of the answers. */
  answered: string[];
  /** How many requests it is silent on, and whose asker still waits. */
  unanswered: number;
  callback(request: IncomingMessage, response: ServerResponse): Promise<void>;
}

export function createSettingsSite<Mailbox extends object>(
  kind: SettingsKind<Mailbox>,
  identity: IdentityProvider,
  mayOpen: (address: string, caller: string) => boolean,
): SettingsSite<Mailbox> {
  const { refusals } = kind;
  const behaviour: SettingsBehaviour = {
    conduct: 'well',
    which: /^/,
    times: Infinity,
    delayMs: 0,
    retryAfterSeconds: 1,
  };
  const mailboxes = new Map<string, Mailbox>();
  const answered: string[] = [];
  const mailbox = (address: string) => {
    const key = address.toLowerCase();
    if (!mailboxes.has(key)) mailboxes.set(key, kind.newMailbox(key));
    return mailboxes.get(key)!;
  };

  function conductFor(asked: string): SettingsBehaviour['conduct'] {
    if (!behaviour.which.test(asked) || behaviour.times <= 0) return 'well';
    behaviour.times--;
    return behaviour.conduct;
  }

  async function answer(request: IncomingMessage, conduct: SettingsBehaviour['conduct']): Promise<Answer> {
    const url = new URL(request.url!, `https://${request.headers.host}`);
    const sent = await text(request);
    const { retryAfterSeconds } = behaviour;
    if (conduct === 'page') return { status: 200, body: '<html><title>Welcome to this hotel</title></html>' };
    if (conduct === 'refusal as 200') return { ...refusals.busy, status: 200 };
    if (conduct === 'busy') return { ...refusals.busy, headers: { 'retry-after': `${retryAfterSeconds}` } };

    const token = /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1];
    if (!token) return refusals.noToken;
    const holder = await identity.holder(token);
    if (!holder?.scopes.some((scope) => kind.audience.test(scope))) return refusals.badToken;
    let body: unknown = {};
    try {
      if (sent) body = JSON.parse(sent);
    } catch {
      return refusals.noJson;
    }
    if (typeof body !== 'object' || !body || Array.isArray(body)) return refusals.noJson;
    const { method, headers } = request;
    const one = { method: method!, url, headers, body: body as Call['body'] };
    return kind.batch?.at === `${method} ${url.pathname}`
      ? answerBatch(kind.batch, one, holder)
      : answerOne(one, holder, conduct);
  }

  function answerBatch({ root, most }: NonNullable<typeof kind.batch>, { url, body }: Asked, holder: Holder): Answer {
    const requests = (body.requests ?? []) as BatchedRequest[];
    if (requests.length === 0 || requests.length > most) return refusals.noJson;
    const responses = requests.map(({ id, method, url: path, headers = {}, body: own = {} }) => {
      const asked = `${method} ${root}${path.replace(/\?.*/, '')}`;
      const conduct = conductFor(asked);
      const lowerCase = Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));
      const one = { method, url: new URL(root + path, url), headers: lowerCase, body: own };
      const result = conduct === 'busy' ? refusals.busy : answerOne(one, holder, conduct);
      answered.push(`${asked} ${result.status}`);
      return { id, ...result };
    });
    // They come in any order.
    return { status: 200, body: { responses: responses.toReversed() } };
  }

  function answerOne({ method, url, headers, body }: Asked, holder: Holder, conduct: string): Answer {
    const asked = `${method} ${url.pathname}`;
    const route = kind.routes.find(({ at }) => at.test(asked));
    if (!route) return refusals.noSuchPath;
    if (!holder.scopes.some((scope) => route.scopes.includes(scope))) return refusals.noScope;
    const groups = Object.entries(route.at.exec(asked)!.groups ?? {});
    const named = Object.fromEntries(groups.map(([name, value]) => [name, value && decodeURIComponent(value)]));
    const address = !named.user || named.user === 'me' ? holder.address : named.user;
    if (!mayOpen(address.toLowerCase(), holder.address)) return refusals.notYours;
    const held = mailbox(address);
    const before = conduct === 'forgetful' ? structuredClone(held) : undefined;
    const result = route.answer(held, { named, query: url.searchParams, body, url, headers });
    if (before) Object.assign(held, before);
    return result;
  }

  const site: SettingsSite<Mailbox> = {
    behaviour,
    mailbox,
    answered,
    unanswered: 0,
    async callback(request, response) {
      const asked = `${request.method} ${request.url!.replace(/\?.*/, '')}`;
      const conduct = conductFor(asked);
      if (conduct === 'silent') {
        site.unanswered++;
        return void response.on('close', () => site.unanswered--);
      }
      await sleep(behaviour.delayMs);
      const { status, body, headers } = await answer(request, conduct);
      answered.push(`${asked} ${status}`);
      if (conduct === 'cut') return void request.socket.destroy();
      const isPage = typeof body === 'string';
      response.writeHead(status, { 'content-type': isPage ? 'text/html' : 'application/json', ...headers });
      response.end(isPage || body === undefined ? body : JSON.stringify(body));
    },
  };
  return site;
}

/** The first field of `value` that an interface does not have. */
export const unknownField = (value: unknown, known: readonly string[]): string | undefined =>
  Object.keys(value ?? {}).find((name) => !known.includes(name));
