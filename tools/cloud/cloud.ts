/**
 * Stands in for the Tavren cloud, with real mail behind it. A test changes it while the program runs, and makes it answer
 * badly:
 *
 *     const { cloud } = await startProviders();
 *     cloud.faults['PATCH /api/v1/mail/triage'] = { status: 429, retryAfter: '5' }; // from now on; 'none' ends it
 *     cloud.faults['POST /api/v1/messages'] = ['none', 'cut_after'];                // the next one, and the one after it
 *     cloud.asked('GET /api/v1/providers').length;                                  // with headers and body of each
 *
 * Each family of routes has its file and its line in `families` below. What it returns beside its routes is for tests, here
 * `cloud.weather.isRaining`:
 *
 *     export function createWeather({ secret }: Frame) {
 *       const weather = { isRaining: false, routes: { 'GET /api/v1/weather/:town': () => inEnvelope(weather.isRaining) } };
 *       return weather;
 *     }
 */
import { randomBytes } from 'node:crypto';
import type { IncomingHttpHeaders, IncomingMessage, RequestListener, ServerResponse } from 'node:http';
import type { Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { createCalendars } from './calendars.ts';
import { createCapabilities } from './capabilities.ts';
import { answerBadly, type Fault } from './faults.ts';
import { createChat } from './chat.ts';
import { createForwarding } from './forwarding.ts';
import { createLinkedMail, NoMail } from './linkedMail.ts';
import { createMailboxes, type SignInProviders } from './mailboxes.ts';
import { createMessages } from './messages.ts';
import { createPushRelay } from './pushRelay.ts';
import { createRecipients } from './recipients.ts';
import { refusal, type Answer, type Family, type Routes } from './routes.ts';
import { createSending } from './sending.ts';
import { createSignIn } from './signIn.ts';
import { createSorting } from './sorting.ts';
import { createSurfaces } from './surfaces.ts';

export interface CloudBehaviour {
  /**
   * Of the whole cloud: `gone` takes no connection; `silent` takes what it is sent and never answers; `failing` says 503;
   * `garbled` says what is no JSON.
   */
  conduct: 'well' | 'gone' | 'silent' | 'failing' | 'garbled';
  delayMs: number;
  /** How long a new token lives. */
  tokenSeconds: number;
  /** What its users may do there, as their tokens tell. Without it they tell nothing. */
  entitlements?: string[];
  /** What the user does on the page that links a device. */
  linkPage: 'approve' | 'decline' | 'leave';
}

export interface CloudRequest {
  /** As the cloud names it, "GET /api/v1/messages/:id"; one that it does not know goes by its path. */
  route: string;
  /** With its query. */
  path: string;
  headers: IncomingHttpHeaders;
  body: string;
  atMs: number;
  /** Of the answer; nothing while there is none. */
  status?: number;
}

/** What the families share. */
export interface Frame {
  origin: string;
  behaviour: CloudBehaviour;
  /** Every token and code that it gave out, for a search in places where none may be. */
  secrets: Set<string>;
  /** A new one. */
  secret(prefix: string): string;
}

export type StandInCloud = ReturnType<typeof createStandInCloud>;

export function createStandInCloud(origin: string, providers: SignInProviders, folder = tmpdir()) {
  const behaviour: CloudBehaviour = { conduct: 'well', delayMs: 0, tokenSeconds: 900, linkPage: 'approve' };
  const secrets = new Set<string>();
  const frame: Frame = {
    origin,
    behaviour,
    secrets,
    secret(prefix) {
      const made = `${prefix}-${randomBytes(24).toString('base64url')}`;
      secrets.add(made);
      return made;
    },
  };
  const signIn = createSignIn(frame);
  const mailboxes = createMailboxes(providers);
  const mail = createLinkedMail();
  const families = {
    signIn,
    mailboxes,
    forwarding: createForwarding(mailboxes, folder),
    messages: createMessages(frame, mailboxes, mail),
    sorting: createSorting(mailboxes, mail),
    sending: createSending(frame, mailboxes),
    chat: createChat(),
    surfaces: createSurfaces(signIn),
    pushRelay: createPushRelay(frame, providers),
    // Behind the relay, whose addresses look like theirs.
    capabilities: createCapabilities(frame),
    calendars: createCalendars(),
    recipients: createRecipients(),
  };

  const faults: Record<string, Fault | Fault[]> = {};
  const requests: CloudRequest[] = [];
  const busyLines = new Set<Socket>();
  const known = Object.values<Family>(families).flatMap(({ routes = {}, openRoutes = {} }) => [
    ...listed(routes, false),
    ...listed(openRoutes, true),
  ]);

  /** Nothing where the line is to be cut. */
  async function answer(request: IncomingMessage, isOver: AbortSignal): Promise<Answer | undefined> {
    const { method, headers, url = '/' } = request;
    const address = new URL(url, origin);
    const found = known.find((route) => route.method === method && route.pattern.test({ pathname: address.pathname }));
    const route = found?.name ?? `${method} ${address.pathname}`;
    const entry: CloudRequest = { route, path: url, headers, body: '', atMs: Date.now() };
    requests.push(entry);
    entry.body = await text(request);
    if (behaviour.conduct === 'silent') return new Promise(() => {});
    await sleep(behaviour.delayMs);

    const work = async (): Promise<Answer> => {
      if (!found) return refusal(404, 'not_found');
      const bearer = headers.authorization?.replace(/^Bearer /, '') ?? '';
      const person = signIn.personOf(bearer) ?? '';
      if (!found.isOpen && !person) return refusal(401, 'unauthorized');
      const path = found.pattern.exec({ pathname: address.pathname })!.pathname.groups as Record<string, string>;
      const body = entry.body ? (JSON.parse(entry.body) as unknown) : {};
      try {
        return await found.answer({ person, bearer, path, query: address.searchParams, body });
      } catch (error) {
        if (error instanceof NoMail) return refusal(403, 'grant_ended');
        throw error;
      }
    };
    const result = await answerBadly(faultOf(route), work, isOver);
    entry.status = result?.status;
    return result;
  }

  function faultOf(route: string): Fault {
    if (behaviour.conduct === 'gone') return 'cut_before';
    if (behaviour.conduct === 'failing') return { status: 503 };
    if (behaviour.conduct === 'garbled') return 'garbled';
    const ordered = faults[route] ?? 'none';
    return Array.isArray(ordered) ? (ordered.shift() ?? 'none') : ordered;
  }

  async function respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const over = new AbortController();
    response.on('close', () => over.abort());
    busyLines.add(request.socket);
    try {
      const result = await answer(request, over.signal);
      if (result) await write(response, result);
      else request.socket.destroy();
    } catch (error) {
      // Whoever hangs up in mid-sentence is no fault of the cloud.
      if (!request.socket.destroyed) throw error;
    } finally {
      busyLines.delete(request.socket);
    }
  }

  return {
    ...families,
    behaviour,
    secrets,
    /** By route: what goes wrong from now on, or with its next requests, one after the other. */
    faults,
    /** All of them, in the order in which they came. */
    requests,
    asked: (route: string) => requests.filter((request) => request.route === route),
    /** Cuts every line on which somebody waits for an answer, wherever its work is at this moment. */
    cutLines() {
      for (const socket of busyLines) socket.destroy();
    },
    close: async () => families.forwarding.server?.remove(),
    listener: ((request, response) => void respond(request, response)) satisfies RequestListener,
  };
}

const listed = (routes: Routes, isOpen: boolean) =>
  Object.entries(routes).map(([name, answer]) => {
    const [method, pathname] = name.split(' ');
    return { name, method, pattern: new URLPattern({ pathname }), answer, isOpen };
  });

async function write(response: ServerResponse, { status, body, headers }: Answer): Promise<void> {
  const isStream = typeof body === 'object' && body !== null && Symbol.asyncIterator in body;
  const isAsItIs = typeof body === 'string' || Buffer.isBuffer(body);
  response.writeHead(status, { 'content-type': isAsItIs ? 'text/html' : 'application/json', ...headers });
  if (isStream) await pipeline(Readable.from(body as AsyncIterable<string>), response);
  else response.end(isAsItIs || body === undefined ? body : JSON.stringify(body));
}
