/**
 * The port for whoever helps: a developer, or a program that tries this one out, reads the live state and does a few safe
 * things. Without a gate that was opened for this start there is no port, no token and no file. Nothing here sends mail.
 */
import { randomBytes } from 'node:crypto';
import { createServer, type IncomingMessage, type RequestListener, type ServerResponse } from 'node:http';
import type { Socket } from 'node:net';
import { join } from 'node:path';
import { failureText } from '../../shared/failureText.ts';
import type { DiagContext } from './diagContext.ts';
import { diagShouldStart, type DiagEnv } from './gate.ts';
import { registerAccounts } from './handlers/accounts.ts';
import { registerConfig } from './handlers/config.ts';
import { makeRegisterDebug, type DebugSeam } from './handlers/debug.ts';
import { makeRegisterDryRun, type CalendarSeam } from './handlers/dryRun.ts';
import { registerEngine } from './handlers/engine.ts';
import { registerEvents } from './handlers/events.ts';
import { registerHealth } from './handlers/health.ts';
import { makeRegisterMailAct, type MailActSeam } from './handlers/mailAct.ts';
import { registerRail, type RailPlatformApi } from './handlers/rail.ts';
import { registerReader } from './handlers/reader.ts';
import { HANDSHAKE_FILE, removeHandshakeFile, writeHandshakeFile } from './handshake.ts';
import { BadDiagRequest, DiagRouterImpl, requireAuth, sendError, type DiagRoute } from './router.ts';

/** Above what any route takes, so that each can say by itself what is too much. */
export const MAX_BODY_BYTES = 1024 * 1024;
const HOST = '127.0.0.1';
/** Whoever asks is on this computer, and quick. */
const LONGEST_HEADERS_MS = 5000;
const LONGEST_BODY_MS = 30_000;
const MOST_CONNECTIONS = 256;
const LONGEST_NOTED_PATH = 160;

export interface BoundServer {
  port: number;
  /** Ends every connection, also those that wait for events. */
  close(): void;
}

export type DiagBind = (onRequest: RequestListener, port?: number) => Promise<BoundServer>;

export interface ControlPlaneOptions {
  ctx: DiagContext;
  isPackaged: boolean;
  env: DiagEnv;
  userDataDir: string;
  bind?: DiagBind;
  generateToken?(): string;
  log?: { note(line: string): void };
  writeHandshake?(path: string, contents: string): void;
  removeHandshake?(path: string): void;
  packagedConsent?: boolean;
  railPlatformApi?: RailPlatformApi | null;
  calendarSource?: CalendarSeam | null;
  debug?: DebugSeam | null;
  mailAct?: MailActSeam | null;
}

/** Zero for any that is free. */
export function diagListenPort(env: DiagEnv): number {
  const text = env['TAVREN_MAIL_DIAG_PORT'] ?? '';
  const port = /^\d{1,5}$/.test(text) ? Number(text) : 0;
  return port <= 65_535 ? port : 0;
}

export const defaultBind: DiagBind = async (onRequest, port = 0) => {
  const server = createServer({ connectionsCheckingInterval: 1000 }, onRequest);
  server.headersTimeout = LONGEST_HEADERS_MS;
  server.maxConnections = MOST_CONNECTIONS;
  // Nobody who waits for his answers has a second one on the way, and thousands behind one another would hold the program.
  server.maxRequestsPerSocket = 1;
  server.on('dropRequest', (_request, socket) => socket.destroy());
  const connections = new Set<Socket>();
  server.on('connection', (socket) => {
    connections.add(socket);
    socket.once('close', () => connections.delete(socket));
  });
  await new Promise<void>((listening, fail) => {
    // Stays: nothing that this port meets later may end the program.
    server.on('error', fail);
    server.listen(port, HOST, listening);
  });
  const close = () => {
    server.close();
    for (const socket of connections) socket.destroy();
  };
  const address = server.address();
  if (address === null || typeof address === 'string') {
    close();
    throw new Error('DCP bind: no AddressInfo from listen()');
  }
  return { port: address.port, close };
};

export class ControlPlane {
  readonly #options: ControlPlaneOptions;
  readonly #router = new DiagRouterImpl();
  #server: BoundServer | null = null;
  #token: string | null = null;

  constructor(options: ControlPlaneOptions) {
    this.#options = options;
    this.#registerHandlers(options.ctx);
  }

  get enabled(): boolean {
    const { env, isPackaged, packagedConsent } = this.#options;
    return diagShouldStart({ env, isPackaged, packagedConsent: packagedConsent === true });
  }

  get handshakePath(): string {
    return join(this.#options.userDataDir, HANDSHAKE_FILE);
  }

  get port(): number | null {
    return this.#server?.port ?? null;
  }

  get bearerToken(): string | null {
    return this.#token;
  }

  routes = (): readonly DiagRoute[] => this.#router.routes();

  /** True when it listens. */
  async start(): Promise<boolean> {
    if (!this.enabled) {
      this.#note('diag control plane disabled (gate closed) — not starting');
      return false;
    }
    if (this.#server) return true;
    const { bind = defaultBind, env, isPackaged, writeHandshake = writeHandshakeFile } = this.#options;
    const token = (this.#options.generateToken ?? newToken)();
    const answer = (request: IncomingMessage, response: ServerResponse) =>
      void this.#handle(request, response).catch((error: unknown) => {
        if (response.headersSent) return void response.destroy();
        sendError(response, 500, 'internal', failureText(error, 'the request failed')).catch(() => {});
      });
    // Whoever starts a packaged program must not know beforehand where it listens.
    const server = await bind(answer, isPackaged ? 0 : diagListenPort(env));
    this.#token = token;
    this.#server = server;
    try {
      writeHandshake(this.handshakePath, JSON.stringify({ port: server.port, token }));
    } catch (error) {
      this.stop();
      throw error;
    }
    this.#note(`diag control plane listening on ${HOST}:${server.port} — handshake ${this.handshakePath} (0600)`);
    return true;
  }

  stop(): void {
    const server = this.#server;
    this.#server = null;
    this.#token = null;
    if (!server) return;
    server.close();
    try {
      (this.#options.removeHandshake ?? removeHandshakeFile)(this.handshakePath);
    } catch (error) {
      const name = error instanceof Error ? error.name : 'error';
      this.#note(`diag handshake removal failed (stop): ${name}`);
    }
  }

  #registerHandlers(context: DiagContext): void {
    const { railPlatformApi = null, calendarSource = null, debug = null, mailAct = null } = this.#options;
    const registrars = [
      registerHealth,
      registerEngine,
      registerAccounts,
      registerReader,
      registerRail(railPlatformApi),
      registerConfig,
      makeRegisterDryRun(calendarSource),
      registerEvents,
      makeRegisterDebug(debug),
      makeRegisterMailAct(mailAct),
    ];
    for (const register of registrars) register(this.#router, context);
  }

  #note(line: string): void {
    this.#options.log?.note(line);
  }

  async #handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = 'GET', url = '/' } = request;
    // Behind the name of this computer nothing can pass for another one, as after "//".
    const { pathname, searchParams: query } = new URL(`http://${HOST}${url.startsWith('/') ? '' : '/'}${url}`);
    const shownPath = pathname.length > LONGEST_NOTED_PATH ? `${pathname.slice(0, LONGEST_NOTED_PATH)}…` : pathname;
    const note = (outcome: string) => this.#note(`diag ${method} ${shownPath} → ${outcome}`);
    const refuse = (outcome: string, ...answer: [status: number, error: string, message: string]) => {
      note(outcome);
      // Whatever else it wants to say is not taken in.
      response.setHeader('connection', 'close');
      return sendError(response, ...answer);
    };
    if (this.#token === null || !requireAuth(request, this.#token)) {
      return refuse('401 (auth)', 401, 'unauthorized', 'missing or invalid bearer token');
    }
    try {
      const found = this.#router.match(method, pathname);
      if (!found) return await refuse('404', 404, 'not_found', `no diag route for ${method} ${pathname}`);
      const body = method === 'GET' ? '' : await readBody(request);
      if (body === undefined) {
        return await refuse('413 (body)', 413, 'body_too_large', `request body exceeds ${MAX_BODY_BYTES} bytes`);
      }
      note('handler');
      await found.handler(request, response, { params: found.params, query, body });
    } catch (error) {
      if (!(error instanceof BadDiagRequest)) throw error;
      await refuse('400', 400, 'bad_request', error.message);
    }
  }
}

const newToken = () => randomBytes(32).toString('base64url');

/** Undefined for one that is too large: its rest is never taken in. */
async function readBody(request: IncomingMessage): Promise<string | undefined> {
  const parts: Buffer[] = [];
  let sizeBytes = 0;
  const patience = setTimeout(() => request.destroy(new Error('too slow')), LONGEST_BODY_MS);
  try {
    for await (const part of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
      sizeBytes += part.length;
      if (sizeBytes > MAX_BODY_BYTES) return undefined;
      parts.push(part);
    }
  } catch {
    throw new BadDiagRequest('could not read request body');
  } finally {
    clearTimeout(patience);
  }
  return Buffer.concat(parts).toString();
}
