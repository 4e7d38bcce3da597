/** An agent for tests. It can also say what no browser and no `fetch` would let it. */
import { request, type IncomingHttpHeaders } from 'node:http';
import { json } from 'node:stream/consumers';

export interface AgentCall {
  token?: string;
  /** Text goes as it is. */
  body?: unknown;
  /** `undefined` leaves one out that would be sent. */
  headers?: Record<string, string | undefined>;
}

export interface AgentAnswer {
  status: number;
  headers: IncomingHttpHeaders;
  body: Record<string, unknown>;
}

/** `route` is "POST /mail/search". */
export function callAgentPort(port: number | null, route: string, call: AgentCall = {}): Promise<AgentAnswer> {
  const [method = '', path = ''] = route.split(' ');
  const { token, body, headers = {} } = call;
  const { promise: answer, resolve, reject } = Promise.withResolvers<AgentAnswer>();
  const all = {
    host: `127.0.0.1:${port}`,
    ...(token !== undefined && { authorization: `Bearer ${token}` }),
    ...headers,
  };
  const sent = Object.fromEntries(Object.entries(all).filter(([, value]) => value !== undefined));
  const asked = request({ host: '127.0.0.1', port, method, path, headers: sent, setHost: false, agent: false });
  asked.once('error', reject);
  asked.once('response', (response) => {
    const { statusCode: status = 0, headers: answered } = response;
    json(response)
      .then((said) => resolve({ status, headers: answered, body: said as AgentAnswer['body'] }))
      .catch(reject);
  });
  asked.end(body === undefined || typeof body === 'string' ? body : JSON.stringify(body));
  return answer;
}
