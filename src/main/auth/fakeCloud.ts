/** A cloud for tests: answers from a table, notes what it was asked, and hands both over as the client that everybody uses. */
import type { CloudAnswer, CloudRequest } from './cloudRequests.ts';
import { createPlatformApiClient } from './platformApiClient.ts';

/** A status with its body, or how the line broke. */
export type FakeAnswer = { status: number; body?: unknown; retryAfter?: string; isForeign?: true } | string;

/** By the beginning of "GET /api/v1/…"; the longest that fits counts. */
export type FakeRoutes = Record<string, FakeAnswer | ((request: CloudRequest) => FakeAnswer)>;

export const ok = (data: unknown): FakeAnswer => ({ status: 200, body: { data, meta: {} } });

export function createFakeCloud(routes: FakeRoutes) {
  const asked: string[] = [];
  const bodies: unknown[] = [];
  const session: { jwt: string | null; isOutage?: boolean } = { jwt: 'jwt' };

  async function ask(request: CloudRequest): Promise<CloudAnswer> {
    const line = `${request.method} ${request.path}`;
    asked.push(line);
    if (request.body) bodies.push(structuredClone(request.body));
    const [route] = Object.keys(routes)
      .filter((beginning) => line.startsWith(beginning))
      .sort((one, other) => other.length - one.length);
    const found = route === undefined ? { status: 404 } : routes[route]!;
    const answer = typeof found === 'function' ? found(request) : found;
    if (typeof answer === 'string') return { isAnswered: false, cause: answer };
    const { status, body, retryAfter, isForeign } = answer;
    const headers = new Headers(retryAfter === undefined ? {} : { 'retry-after': retryAfter });
    const fault = { fault: 'bad_response', ...(isForeign && { isForeign }) };
    return { isAnswered: true, status, headers, body, ...(body === undefined && fault) };
  }

  const api = createPlatformApiClient({
    ask,
    getJwt: () => session.jwt,
    isSignedOut: () => !session.isOutage,
    env: {},
    log: () => {},
  });
  return { api, asked, bodies, routes, session };
}
