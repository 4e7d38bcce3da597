/** What all uses of Microsoft's interface share. */
import * as z from 'zod/mini';
import { refusalOf, type Request, type Road } from './road.ts';
import type { ServerFailure } from '../types.ts';

const GRAPH = 'https://graph.microsoft.com/v1.0';

/** Where the mailbox lies. */
export const graphOf = ({ mailbox }: Road) => (mailbox === 'me' ? `${GRAPH}/me` : `${GRAPH}/users/${mailbox}`);

/** A list that goes in circles ends too. */
const MOST_PAGES = 1000;

/** The parts of a list, to its end. */
export async function* graphPages<Item extends z.ZodMiniType>(
  road: Road,
  address: string,
  item: Item,
  headers: Record<string, string> = {},
): AsyncGenerator<z.infer<Item>[]> {
  const page = z.object({ value: z.array(item), '@odata.nextLink': z.optional(z.string()) });
  let next: string | undefined = address;
  for (let count = 0; next !== undefined && count < MOST_PAGES; count++) {
    const read: z.infer<typeof page> = await road.ask(next, page, { headers });
    yield read.value;
    next = read['@odata.nextLink'];
  }
}

export async function readAll<Item extends z.ZodMiniType>(
  ...list: Parameters<typeof graphPages<Item>>
): Promise<z.infer<Item>[]> {
  const all: z.infer<Item>[] = [];
  for await (const items of graphPages(...list)) all.push(...items);
  return all;
}

/** How many questions it takes at once. */
const MOST_AT_ONCE = 20;

const ANSWERS = z.object({
  responses: z.array(z.object({ id: z.string(), status: z.number(), body: z.optional(z.unknown()) })),
});

export type Answered = { body: unknown } | { status: number; failure: ServerFailure };

/** Asks many questions in few requests. Each is answered for itself, in their order. */
export async function askGraph(
  road: Road,
  questions: (Omit<Request, 'method'> & { method: string; address: string })[],
): Promise<Answered[]> {
  const all: Answered[] = [];
  for (let at = 0; at < questions.length; at += MOST_AT_ONCE) {
    const requests = questions.slice(at, at + MOST_AT_ONCE).map(({ address, body, headers, method }, index) => ({
      id: `${index}`,
      method,
      url: address.slice(GRAPH.length),
      headers: { ...headers, ...(body && { 'content-type': 'application/json' }) },
      ...(body && { body }),
    }));
    const { responses } = await road.ask(`${GRAPH}/$batch`, ANSWERS, { method: 'POST', body: { requests } });
    for (const { id } of requests) {
      // One that is missing was not done, as far as anybody knows.
      const { status, body } = responses.find((response) => response.id === id) ?? { status: 503, body: undefined };
      const isDone = status >= 200 && status < 300;
      all.push(isDone ? { body } : { status, failure: refusalOf('Graph', status, body) });
    }
  }
  return all;
}

/** Without it, some times come in the zone of the user. */
export const IN_UTC = 'outlook.timezone="UTC"';
export const UTC_TIME = z.object({
  dateTime: z.string().check(z.regex(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d/)),
  timeZone: z.literal('UTC'),
});

/** It writes seven digits after the second, and no zone. */
export const momentOf = ({ dateTime }: z.infer<typeof UTC_TIME>): number =>
  Date.parse(`${dateTime.replace(/(\.\d{3})\d*$/, '$1').replace(/Z$/, '')}Z`);
