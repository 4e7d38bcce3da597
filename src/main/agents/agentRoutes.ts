/**
 * All that programs on this computer can reach. What does not stand here does not exist for them. Each route names its
 * tool, so a caller chooses the arguments and never the tool.
 */

/** Only tokens of users are made. A companion, once there is one, may do more. */
export type AgentScope = 'user' | 'companion';
export const SCOPE_RANK: Readonly<Record<AgentScope, number>> = { user: 1, companion: 2 };
export const scopeSatisfies = (held: AgentScope, required: AgentScope): boolean =>
  SCOPE_RANK[held] >= SCOPE_RANK[required];

export type AgentMethod = 'GET' | 'POST';

export interface AgentRoute {
  readonly method: AgentMethod;
  /** Exactly so: nothing in it varies. */
  readonly path: string;
  /** Null where the port itself answers, without touching mail. */
  readonly tool: string | null;
  readonly minScope: AgentScope;
}

const route = (method: AgentMethod, path: string, tool: string | null = null): AgentRoute =>
  Object.freeze({ method, path, tool, minScope: 'user' });

export const AGENT_ROUTES: readonly AgentRoute[] = Object.freeze([
  route('GET', '/health'),
  route('GET', '/accounts/list', 'mail_list_accounts'),
  route('POST', '/mail/list_threads', 'mail_list_threads'),
  route('POST', '/mail/get_thread', 'mail_get_thread'),
  route('POST', '/mail/search', 'mail_search_local'),
  route('POST', '/mail/mark_read', 'mail_mark_read'),
  route('POST', '/mail/flag', 'mail_flag'),
  route('POST', '/mail/archive', 'mail_archive'),
  route('POST', '/mail/move', 'mail_move'),
  route('POST', '/mail/send_draft', 'mail_send_draft'),
  route('GET', '/mail/send_receipts'),
  route('GET', '/audit/actions'),
  route('GET', '/mail/domain_send_capability', 'mail_domain_send_capability'),
  route('POST', '/mail/send_domain', 'mail_send_domain'),
  route('POST', '/mail/send_delivery', 'mail_send_delivery'),
  route('POST', '/mail/quarantine', 'mail_quarantine'),
  route('GET', '/audit/log'),
  route('GET', '/status/health'),
  route('POST', '/mail/extract_attachment', 'mail_extract_attachment'),
  route('POST', '/mail/export_raw', 'mail_export_raw'),
  route('POST', '/mail/timeline', 'mail_message_timeline'),
  route('POST', '/mail/was_sent', 'mail_was_sent'),
  route('POST', '/mail/prove_never_sent', 'mail_prove_never_sent'),
  route('POST', '/mail/wait_for_otp', 'mail_wait_for_otp'),
]);

export const routeKey = (method: string, pathname: string): string => `${method} ${pathname}`;

export const compileAgentRoutes = (routes = AGENT_ROUTES): ReadonlyMap<string, AgentRoute> =>
  new Map(routes.map((one) => [routeKey(one.method, one.path), one]));
