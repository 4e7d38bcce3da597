/** What all uses of Microsoft's interface share. */
import * as z from 'zod/mini';
import type { Road } from './road.ts';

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

/** Without it, some times come in the zone of the user. */
export const IN_UTC = 'outlook.timezone="UTC"';
export const UTC_TIME = z.object({
  dateTime: z.string().check(z.regex(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d/)),
  timeZone: z.literal('UTC'),
});

/** It writes seven digits after the second, and no zone. */
export const momentOf = ({ dateTime }: z.infer<typeof UTC_TIME>): number =>
  Date.parse(`${dateTime.replace(/(\.\d{3})\d*$/, '$1').replace(/Z$/, '')}Z`);
