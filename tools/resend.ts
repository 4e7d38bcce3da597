/**
 * Stands in for Resend, on the port of this computer that `TAVREN_RESEND_URL` names to the program:
 *
 *     const resend = await startResend();
 *     resend.domains.push(domainOf('harbour.example'));
 *     resend.emails.at(-1); // the last letter that it has taken
 *     resend.faults['POST /emails'] = 'cut_after'; // it takes the letter, and nobody hears of it
 *     await resend.close();
 *
 * It takes `resend.key`, and `resend.sendingKey` only for letters. A repeat with the same key of its own is the same letter.
 */
import { randomUUID } from 'node:crypto';
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { isDeepStrictEqual } from 'node:util';
import { answerBadly, type Fault } from './cloud/faults.ts';
import type { Answer } from './cloud/routes.ts';

export interface ResendDomain {
  id: string;
  name: string;
  status: string;
  capabilities: { sending: 'enabled' | 'disabled'; receiving: 'enabled' | 'disabled' };
  records: { record: string; status: string }[];
}

export interface TakenEmail {
  id: string;
  /** As it was posted. */
  fields: Record<string, unknown>;
  /** What has become of it, in Resend's word. */
  event: string;
}

export interface ResendCall {
  /**
   * Method and first part of the path, without the id: a call for "/domains/123" is noted as "GET
   * /domains", like the list itself.
   */
  route: string;
  headers: IncomingHttpHeaders;
}

export const domainOf = (name: string, status = 'verified', records: ResendDomain['records'] = []): ResendDomain => ({
  id: randomUUID(),
  name,
  status,
  capabilities: { sending: 'enabled', receiving: 'disabled' },
  records,
});

/**
 * The status stands twice, on the HTTP answer and as statusCode in its body.
 */
const refuse = (status: number, name: string, message: string): Answer => ({
  status,
  body: { statusCode: status, name, message },
});

const ADDRESS = /^(?:[^<>]*<)?[^\s<>@]+@([^\s<>@]+)>?$/;

export async function startResend() {
  const [key, sendingKey] = ['re_of_this_test_all', 're_of_this_test_send'];
  const domains: ResendDomain[] = [];
  const emails: TakenEmail[] = [];
  // Every call whose body has arrived in full, in order, including those that are then refused or
  // spoilt by a fault.
  const asked: ResendCall[] = [];
  /** By method and first part of the path, as in "GET /domains". */
  const faults: Partial<Record<string, Fault>> = {};
  // Holds only letters that were taken. A refused one leaves its key unused, so it may be posted
  // again under that key with other fields.
  const idempotent = new Map<string, TakenEmail>();

  function listDomains(query: URLSearchParams): Answer {
    // Starts behind the domain named by `after`. Without one, findIndex gives -1 and the list
    // starts at 0; an unknown id does the same. With 45 domains, the id at index 19 and a limit of
    // 20, the page runs from 20 up to 40 and has_more is true.
    const from = domains.findIndex(({ id }) => id === query.get('after')) + 1;
    const end = from + Number(query.get('limit') ?? 20);
    // What each needs to be verified stands only in its own answer.
    const data = domains.slice(from, end).map((domain) => ({ ...domain, records: undefined }));
    // `records` is undefined here, and JSON.stringify leaves such fields out of the answer.
    return { status: 200, body: { object: 'list', has_more: end < domains.length, data } };
  }

  function take(fields: Record<string, unknown>, repeatKey: string | undefined): Answer {
    // Looks for a repeat before any other check, so a letter once taken gets its first id again
    // even if its domain has lost its verification since.
    const before = repeatKey === undefined ? undefined : idempotent.get(repeatKey);
    if (before && !isDeepStrictEqual(before.fields, fields)) {
      return refuse(409, 'invalid_idempotent_request', 'This idempotency key was used with another payload.');
    }
    if (before) return { status: 200, body: { id: before.id } };
    const [, domain] = ADDRESS.exec(String(fields['from'])) ?? [];
    if (!domain) return refuse(422, 'validation_error', `Invalid \`from\` field: ${String(fields['from'])}`);
    // The sender's domain is lowered, the names in `domains` are not: enter those in lower case. A
    // domain that isn't in the list is refused just like an unverified one.
    if (domains.find(({ name }) => name === domain.toLowerCase())?.status !== 'verified') {
      return refuse(403, 'validation_error', `The ${domain} domain is not verified.`);
    }
    if (!fields['html'] && !fields['text']) return refuse(422, 'missing_required_field', 'Missing `html` or `text`.');
    // The list and the map share this one object, so an `event` changed through `emails` shows in
    // the next GET for that letter.
    const email = { id: randomUUID(), fields, event: 'sent' };
    emails.push(email);
    if (repeatKey !== undefined) idempotent.set(repeatKey, email);
    return { status: 200, body: { id: email.id } };
  }

  function answer(
    route: string,
    id: string | undefined,
    query: URLSearchParams,
    headers: IncomingHttpHeaders,
    sent: string,
  ) {
    // The checks run from general to particular: user agent, key present, key known, then what the
    // key may do. The first that fails decides the answer.
    const bearer = headers.authorization?.replace(/^Bearer /, '');
    if (!headers['user-agent']) return refuse(403, 'security_error', 'A user agent is required.');
    if (!bearer) return refuse(401, 'missing_api_key', 'Missing API key in the authorization header.');
    if (bearer !== key && bearer !== sendingKey) return refuse(400, 'validation_error', 'API key is invalid');
    // Must stand before the check for the sending key, which turns everything else away.
    if (route === 'POST /emails') return take(JSON.parse(sent), headers['idempotency-key'] as string | undefined);
    if (bearer === sendingKey) {
      return refuse(401, 'restricted_api_key', 'This API key is restricted to only send emails');
    }
    // "/domains" has no third part, so `id` is undefined and the list is meant. With an id, one
    // domain is looked up, and an unknown one falls through to 404.
    if (route === 'GET /domains' && id === undefined) return listDomains(query);
    const domain = domains.find((one) => one.id === id);
    if (route === 'GET /domains' && domain) return { status: 200, body: { object: 'domain', ...domain } };
    const email = emails.find((one) => one.id === id);
    if (route === 'GET /emails' && email) {
      return { status: 200, body: { object: 'email', id, ...email.fields, last_event: email.event } };
    }
    return refuse(404, 'not_found', 'Not found');
  }

  const server = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://resend.test');
    const [, first, id] = pathname.split('/');
    const route = `${request.method} /${first}`;
    // Fires whenever the response closes, be it finished or left by the caller, and is passed on
    // as the signal for a fault still under way.
    const isOver = new AbortController();
    response.on('close', () => isOver.abort());
    void text(request)
      .then((sent) => {
        asked.push({ route, headers: request.headers });
        // Being async, it turns a throw, as from JSON.parse on a malformed body, into a rejected
        // promise.
        const work = async () => answer(route, id, searchParams, request.headers, sent);
        // Faults are looked up at each call, so setting or clearing one counts from the next
        // request on.
        return answerBadly(faults[route] ?? 'none', work, isOver.signal);
      })
      .then(
        (answered) => (answered ? write(response, answered) : void response.destroy()),
        () => void response.destroy(),
      );
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    key,
    sendingKey,
    domains,
    emails,
    asked,
    faults,
    async close() {
      // Clients keep connections open for reuse, and server.close would wait for them.
      server.closeAllConnections();
      await new Promise((closed) => server.close(closed));
    },
  };
}

/**
 * Sends one of three kinds of body: an object as JSON, a string as a page, an async iterable piece
 * by piece.
 */
async function write(response: ServerResponse, { status, body, headers = {} }: Answer): Promise<void> {
  // The string is tested first because `in` throws on anything but an object.
  const isJson = typeof body !== 'string' && !(Symbol.asyncIterator in (body as object));
  // The answer's own headers come last, so they can replace the content type.
  response.writeHead(status, { 'content-type': isJson ? 'application/json' : 'text/html', ...headers });
  if (isJson) return void response.end(JSON.stringify(body));
  if (typeof body === 'string') return void response.end(body);
  // Once the caller has gone, nothing more is written, yet the loop still follows the source to
  // its end.
  for await (const piece of body as AsyncIterable<string>) if (!response.destroyed) response.write(piece);
  response.end();
}
