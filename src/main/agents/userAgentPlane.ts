/**
 * The port for the user's own agents on this computer. Whoever has the token reaches the routes of `agentRoutes.ts`, and all
 * mail through the one executor that also serves the assistant: its questions, limits and kill switch hold here too.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import type { AgentAuditQuery } from '../../../bridge/agentAccess.ts';
import { failureText } from '../../shared/failureText.ts';
import type { AgentAccessSettings } from '../../shared/settings/settingsFields.ts';
import type { AgentActionJournal, AgentCaller } from './actionJournal.ts';
import type { AutomationHealthReport } from '../diag/automationHealth.ts';
import { AGENT_ROUTES, compileAgentRoutes, routeKey, scopeSatisfies, type AgentScope } from './agentRoutes.ts';
import {
  AGENT_BIND_HOST,
  defaultAgentBind,
  keepConnection,
  readArguments,
  refusal,
  respond,
  type AgentBindFn,
  type AgentBoundServer,
  type Answer,
} from './loopbackServer.ts';
import { createPortOwners } from './portOwners.ts';
import { argumentsOf } from './routeArguments.ts';
import type { AgentSendJournal } from './sendJournal.ts';
import { createStrangers } from './strangers.ts';
import { runTool, type AgentMailSeam } from './toolCalls.ts';

/** So many ports after the preferred one are tried before any other. */
export const PORT_PROBE_SPAN = 10;
/**
 * How many requests `recentActivity` remembers when no `auditLimit` is given.
 */
export const AGENT_AUDIT_LIMIT = 200;
export const AGENT_SESSION_HEADER = 'x-agent-session';
/**
 * The value ends up in the log, so its length and characters are limited. One that doesn't fit is
 * treated as if no session had been named, and the call goes on.
 */
export const AGENT_SESSION_PATTERN = /^[\w.:-]{1,128}$/;

/**
 * Gets what follows `Bearer `; null turns the caller away.
 */
export type AgentVerifyToken = (presented: string) => AgentScope | null;

/**
 * Optional parts either have a default, such as the clock and `bind`, or leave their routes
 * answering 503, such as `health` and the two journals.
 */
export interface UserAgentPlaneOptions {
  settings: AgentAccessSettings;
  verifyToken: AgentVerifyToken;
  /** Null without a way to mail. */
  mail: AgentMailSeam | null;
  sendJournal?: AgentSendJournal | null;
  actionJournal?: AgentActionJournal | null;
  health?: () => Promise<Pick<AutomationHealthReport, 'reasons' | 'status'>>;
  appVersion: string;
  bind?: AgentBindFn;
  /** Gets ports and failures, nothing that a caller has sent. */
  log?: (line: string) => void;
  now?: () => number;
  delay?: (ms: number) => Promise<unknown>;
  auditLimit?: number;
}

/**
 * Kept in memory alone; the lasting record of the same request goes to the action journal.
 */
export interface AuditRingEntry {
  at: number;
  method: string;
  /** Without its query. */
  path: string;
  tool: string | null;
  /**
   * Null for a caller who was not let in.
   */
  scope: AgentScope | null;
  outcome: string;
  status: number;
}

/** One request, as far as it has come. */
interface Call {
  method: string;
  path: string;
  query: URLSearchParams;
  /**
   * Null until a route is found, and for a route that the plane answers itself.
   */
  tool: string | null;
  /**
   * Begins without actor and scope. `#admit` fills both in on this same object, and `#record`
   * reads them at the end.
   */
  caller: AgentCaller & { scope: AgentScope | null };
  /**
   * Set through `onBegun`, so the request's entry points to its action even when the tool breaks.
   */
  actionId: string | null;
}

/**
 * The abort reason for a closed connection. An abort with any other reason comes from `stop` or
 * `renew`, and `#answer` has to tell the two apart.
 */
const CALLER_GONE = 'the caller has gone';
const UNAUTHORIZED = refusal(
  401,
  'unauthorized',
  'this needs the token from the settings of Tavren Mail, as "Authorization: Bearer TOKEN"',
);
const NOT_FOUND = refusal(404, 'not_found', 'there is no such route; GET /health lists all that are');
const NO_AUDIT_LOG = refusal(503, 'mail_unavailable', 'the durable audit log is unavailable');

/**
 * Can be started and stopped repeatedly. A request comes in at `#serve` and has to pass `#admit`;
 * then `#turnAway` slows and refuses it, or `#answer` finds the route and runs it. Requests share
 * the settings, the count of strangers and the set of running calls, which is how `stop` and
 * `renew` reach what is under way.
 */
export class UserAgentPlane {
  readonly #options: UserAgentPlaneOptions;
  readonly #routes = compileAgentRoutes();
  readonly #owners = createPortOwners();
  readonly #now: () => number;
  readonly #log: (line: string) => void;
  #settings: AgentAccessSettings;
  #server: AgentBoundServer | null = null;
  #strangers: ReturnType<typeof createStrangers>;
  /** What is being answered, each with what ends it. */
  readonly #running = new Set<AbortController>();
  #ring: AuditRingEntry[] = [];
  /**
   * Nothing sets this back, so one lost entry shows in the health read for as long as this object
   * lives, through a stop and a new start.
   */
  #auditWriteFailures = 0;

  constructor(options: UserAgentPlaneOptions) {
    this.#options = options;
    this.#settings = options.settings;
    this.#now = options.now ?? Date.now;
    this.#log = options.log ?? (() => {});
    // Reads `#options` and `#now`, so it has to come after both.
    this.#strangers = this.#meetAnew();
  }

  get enabled(): boolean {
    return this.#settings.enabled;
  }

  get port(): number | null {
    return this.#server?.port ?? null;
  }

  get listening(): boolean {
    return this.#server !== null;
  }

  routes = () => AGENT_ROUTES;

  /** The oldest first. */
  recentActivity = (): AuditRingEntry[] => [...this.#ring];

  /**
   * Tries the preferred port, then those after it, then 0, with which the system chooses. For 7326
   * that is 7326 to 7336 and then 0; for 65530 the row ends at 65535, the highest port there is.
   * True as well when it is already listening.
   */
  async start(): Promise<boolean> {
    if (!this.enabled) {
      this.#log('agent access disabled — user-agent plane not started');
      return false;
    }
    if (this.#server) return true;
    const { port: preferred } = this.#settings;
    const bind = this.#options.bind ?? defaultAgentBind;
    const last = Math.min(preferred + PORT_PROBE_SPAN, 65_535);
    const near = Array.from({ length: last - preferred + 1 }, (_, index) => preferred + index);
    let failure: unknown;
    for (const candidate of [...near, 0]) {
      try {
        this.#server = await bind((request, response) => void this.#serve(request, response), candidate);
      } catch (error) {
        // Whatever the error was, the next port is tried; the last one is kept for the log in case
        // none works.
        failure = error;
        continue;
      }
      // Taken from the server and not from `candidate`, which is 0 when the system has chosen.
      const { port } = this.#server;
      const busy = port === preferred ? '' : ` (preferred ${preferred} was in use)`;
      this.#log(`user-agent plane listening on http://${AGENT_BIND_HOST}:${port}${busy}`);
      return true;
    }
    this.#log(`user-agent plane could not bind any port near ${preferred}: ${failureText(failure, 'unknown error')}`);
    return false;
  }

  /** Nothing that an agent has begun goes on after this, and nobody gets an answer. */
  stop(): void {
    this.#endCalls();
    if (this.#server) this.#log(`user-agent plane stopped on port ${this.#server.port}`);
    this.#server?.close();
    this.#server = null;
    // The next start begins without the failures counted in this run.
    this.#strangers = this.#meetAnew();
  }

  /** The same port with another token: what was begun with the one before ends. */
  renew(settings: AgentAccessSettings): void {
    // With the same reference nothing is ended. A call under way keeps the reference it was
    // admitted with, since `#admit` has copied it.
    if (settings.tokenRef !== this.#settings.tokenRef) this.#endCalls();
    this.#settings = settings;
  }

  #endCalls(): void {
    for (const ending of this.#running) ending.abort();
  }

  #meetAnew() {
    // `ref: false` keeps a stranger's wait from holding the process open.
    const delay = this.#options.delay ?? ((ms: number) => wait(ms, undefined, { ref: false }));
    return createStrangers({ now: this.#now, delay });
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = '', url = '', headers } = request;
    // Cut by hand and not normalised, so "/mail/../health" stays as it is and finds no route. Of
    // "/audit/log?since=5" the part from the question mark on becomes the query.
    const [path = ''] = url.split('?', 1);
    const session = headers[AGENT_SESSION_HEADER];
    // Node joins a repeated header with a comma and a space, which the pattern turns down.
    const sessionId = typeof session === 'string' && AGENT_SESSION_PATTERN.test(session) ? session : null;
    const call: Call = {
      method,
      path,
      query: new URLSearchParams(url.slice(path.length)),
      tool: null,
      caller: { actor: null, scope: null, sessionId },
      actionId: null,
    };
    const ending = new AbortController();
    // From here on `stop` and `renew` can end this call, until `finally` takes it out again.
    this.#running.add(ending);
    // Nobody would hear what came of it, and the user would be asked for nothing.
    response.once('close', () => {
      // `close` also follows an answer that was sent in full; `writableFinished` tells that from a
      // caller who left early.
      if (!response.writableFinished) ending.abort(CALLER_GONE);
    });
    try {
      const stranger = await this.#admit(request, call);
      if (stranger) await this.#turnAway(call, stranger, response);
      else await this.#answer(request, call, response, ending.signal);
    } catch (error) {
      this.#log(`user-agent plane handler error: ${failureText(error, 'unknown')}`);
      // The caller gets no detail, which is in the log. Once headers have gone out, no other
      // answer can be begun.
      if (!response.headersSent) await this.#end(call, refusal(500, 'internal', 'internal error'), response);
    } finally {
      this.#running.delete(ending);
    }
  }

  /** Answers why somebody may not come in. The token is looked at last: a page or another user may have got hold of it. */
  async #admit({ headers, socket }: IncomingMessage, { caller }: Call): Promise<Answer | null> {
    // Its presence is enough, whatever it says; even "null" is turned away.
    if (headers.origin !== undefined) return refusal(403, 'forbidden_origin', 'web pages have no access');
    // Asks for the exact address and port, so a name that leads to this computer fails, and
    // "localhost" with it.
    if (headers.host !== `${AGENT_BIND_HOST}:${this.port}`) {
      return refusal(403, 'forbidden_host', `call this by its address, ${AGENT_BIND_HOST}, and its port`);
    }
    const owner = await this.#owners.ofCaller(socket);
    // Just these two findings turn a caller away here; with any other the token decides.
    if (owner === 'somebody_else' || owner === 'nobody') {
      return refusal(403, 'forbidden_user', 'only programs of the user who runs Tavren Mail have access');
    }
    const { authorization = '' } = headers;
    const scope = authorization.startsWith('Bearer ') ? this.#options.verifyToken(authorization.slice(7)) : null;
    if (scope === null) return UNAUTHORIZED;
    // A valid call sets the slowdown back, so the next failed one is answered without a wait.
    this.#strangers.greet();
    keepConnection(socket);
    caller.scope = scope;
    // The reference and not the token, because this goes into the journals.
    caller.actor = this.#settings.tokenRef;
    return null;
  }

  /**
   * `meet` decides both how long this caller waits and whether it leaves a row: one of its own
   * with the real outcome, a shared one as `auth_backoff`, or none. It doesn't go through `#end`,
   * which would record every one.
   */
  async #turnAway(call: Call, answer: Answer, response: ServerResponse): Promise<void> {
    const { row, turn } = this.#strangers.meet();
    await turn;
    if (row !== 'none') this.#record(call, row === 'own' ? answer.outcome : 'auth_backoff', answer.status);
    await respond(response, answer.status, answer.error, answer.message);
  }

  async #answer(request: IncomingMessage, call: Call, response: ServerResponse, signal: AbortSignal): Promise<void> {
    // The signal is looked at once the answer is there, so a token replaced while the tool ran
    // gets no result. For a caller who has gone, the true outcome is kept for the log.
    const answer = await this.#answerTo(request, call, signal);
    // Whatever it says was meant for a token that is worth nothing any more.
    await this.#end(call, signal.aborted && signal.reason !== CALLER_GONE ? UNAUTHORIZED : answer, response);
  }

  #end(call: Call, { status, outcome, error, message, body }: Answer, response: ServerResponse): Promise<void> {
    // Recorded before it is sent, so an agent that has its answer can already find the request in
    // the log.
    this.#record(call, outcome, status);
    return respond(response, status, error, message, body);
  }

  async #answerTo(request: IncomingMessage, call: Call, signal: AbortSignal): Promise<Answer> {
    const { caller } = call;
    const { actor, scope } = caller;
    const route = this.#routes.get(routeKey(call.method, call.path));
    if (!route) return NOT_FOUND;
    // Set before the scope is checked, so that a denied call is recorded with its tool.
    call.tool = route.tool;
    if (actor === null || scope === null || !scopeSatisfies(scope, route.minScope)) {
      return refusal(403, 'scope_denied', 'this token is not enough for that');
    }
    if (route.tool === null) return this.#answerItself(route.path, call);
    const body = route.method === 'POST' ? await readArguments(request) : { args: {} };
    if ('refused' in body) return body.refused;
    // The token may have been replaced while the body came in. After this point the tool's run
    // begins.
    if (signal.aborted) return UNAUTHORIZED;
    const { mail, actionJournal = null, sendJournal = null } = this.#options;
    return runTool(
      {
        tool: route.tool,
        args: body.args,
        caller: { ...caller, actor },
        signal,
        onBegun(actionId) {
          call.actionId = actionId;
        },
      },
      { mail, actionJournal, sendJournal, log: this.#log, now: this.#now },
    );
  }

  /**
   * For routes without a tool. A path listed among the routes but without a case here would be
   * answered as not found.
   */
  #answerItself(path: string, call: Call): Answer | Promise<Answer> {
    const { actionJournal, sendJournal, appVersion } = this.#options;
    const ok = (body: object): Answer => ({ status: 200, outcome: 'ok', body });
    switch (path) {
      case '/health': {
        const { scope } = call.caller;
        // Adds to each route what it takes, so an agent can learn every call from this one answer.
        const routes = AGENT_ROUTES.map((route) => ({ ...route, takes: argumentsOf(route.path) }));
        return ok({ ok: true, tier: 'local', scope, appVersion, port: this.port, routes });
      }
      case '/mail/send_receipts':
        if (!sendJournal) return refusal(503, 'mail_unavailable', 'the send journal is unavailable');
        return ok({ receipts: sendJournal.recent() });
      case '/audit/actions':
        return actionJournal ? ok({ receipts: actionJournal.recent() }) : NO_AUDIT_LOG;
      case '/audit/log':
        return this.#serveAuditLog(call.query);
      case '/status/health':
        return this.#serveHealth();
      default:
        return NOT_FOUND;
    }
  }

  #serveAuditLog(parameters: URLSearchParams): Answer {
    const { actionJournal } = this.#options;
    if (!actionJournal) return NO_AUDIT_LOG;
    const query = parseAuditQuery(parameters);
    if (!query) {
      const message = 'since and limit must be non-negative integers; tool must be a tool name';
      return refusal(400, 'bad_request', message);
    }
    try {
      return { status: 200, outcome: 'ok', body: actionJournal.query(query) };
    } catch {
      return refusal(503, 'mail_unavailable', 'the durable audit log could not be read', 'internal');
    }
  }

  /**
   * A healthy report after a lost entry goes out as `degraded` with one more reason, still with
   * 200. A status that is already worse stays as it is, and just `unhealthy` makes it a 503.
   */
  async #serveHealth(): Promise<Answer> {
    const { health } = this.#options;
    if (!health) {
      const message = 'the automation health read is not available';
      return refusal(503, 'health_unavailable', message, 'mail_unavailable');
    }
    let report: Awaited<ReturnType<typeof health>>;
    try {
      report = await health();
    } catch {
      // A read that throws is answered as missing health and doesn't reach the general handler,
      // which would say `internal`.
      return refusal(503, 'health_unavailable', 'the automation health read failed', 'internal');
    }
    const auditWriteFailures = this.#auditWriteFailures;
    const hasFailed = auditWriteFailures > 0;
    const status = hasFailed && report.status === 'healthy' ? 'degraded' : report.status;
    const reasons = [...report.reasons, ...(hasFailed ? ['audit_request_write_failed'] : [])];
    const isUnhealthy = status === 'unhealthy';
    return {
      status: isUnhealthy ? 503 : 200,
      outcome: isUnhealthy ? 'unhealthy' : 'ok',
      body: { ...report, status, reasons, plane: { auditWriteFailures } },
    };
  }

  /** A log that can't be written changes no answer; `/status/health` tells of it. */
  #record({ method, path, tool, caller, actionId }: Call, outcome: string, status: number): void {
    // Goes into memory before the journal is tried, so `recentActivity` has the request even when
    // the journal can't be written.
    this.#ring.push({ at: this.#now(), method, path, tool, scope: caller.scope, outcome, status });
    this.#ring = this.#ring.slice(-(this.#options.auditLimit ?? AGENT_AUDIT_LIMIT));
    try {
      this.#options.actionJournal?.recordRequest({ method, path, tool, caller, outcome, status, actionId });
    } catch {
      this.#auditWriteFailures += 1;
    }
  }
}

/** Null when one of them means nothing. */
function parseAuditQuery(parameters: URLSearchParams): AgentAuditQuery | null {
  const query: AgentAuditQuery = {};
  for (const name of ['since', 'limit'] as const) {
    const value = parameters.get(name);
    if (value === null) continue;
    // Fifteen digits stay within what a number holds exactly. A sign, a point or an empty value is
    // turned down, so "-1" makes the whole query null instead of being ignored.
    if (!/^\d{1,15}$/.test(value)) return null;
    query[name] = Number(value);
  }
  const tool = parameters.get('tool');
  if (tool === null) return query;
  return /^[a-z_]{1,64}$/.test(tool) ? { ...query, tool } : null;
}

/** The only way to a plane. Null when it is off or can't listen. */
export async function maybeStartUserAgentPlane(options: UserAgentPlaneOptions): Promise<UserAgentPlane | null> {
  if (!options.settings.enabled) return null;
  const plane = new UserAgentPlane(options);
  // A plane that found no port is dropped, so whoever gets one has a plane that is listening.
  return (await plane.start()) ? plane : null;
}
