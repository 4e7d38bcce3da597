/** What a route of the stand-in cloud is told, and what it may answer. */

export interface Ask {
  /** The address of who is signed in; empty where nobody need be. */
  person: string;
  /** The token that came with it, whatever it is good for. */
  bearer: string;
  /** What stands where the route says ":id". */
  path: Record<string, string>;
  query: URLSearchParams;
  /** The JSON that was sent; an empty object without any. */
  body: unknown;
}

export interface Answer {
  status: number;
  /** Goes out as JSON, unless it is a text, which is a page, or bytes, or a stream whose pieces leave one by one. */
  body?: unknown;
  headers?: Record<string, string>;
}

/** By method and path, such as "GET /api/v1/messages/:id". Of several that fit, the first answers. */
export type Routes = Record<string, (ask: Ask) => Answer | Promise<Answer>>;

export interface Family {
  /** For who is signed in; others get a 401. */
  routes?: Routes;
  /** For everybody: they look at the bearer themselves, if at all. */
  openRoutes?: Routes;
}

export const inEnvelope = (data: unknown, status = 200): Answer => ({ status, body: { data, meta: { path: '/' } } });
export const refusal = (status: number, error: string): Answer => ({ status, body: { error } });
export const page = (said: string, status = 200): Answer => ({ status, body: said });
