/** What all uses of Microsoft's interface share. */
import * as z from 'zod/mini';
import type { Road } from './road.ts';

const GRAPH = 'https://graph.microsoft.com/v1.0';

/** Where the mailbox lies. */
export const graphOf = ({ mailbox }: Road) => (mailbox === 'me' ? `${GRAPH}/me` : `${GRAPH}/users/${mailbox}`);

/** A list that goes in circles ends too. */
const MOST_PAGES = 1000;

/** Reads a list to its end. */
export async function readAll<Item extends z.ZodMiniType>(
  road: Road,
  address: string,
  item: Item,
  onPage?: () => void,
): Promise<z.infer<Item>[]> {
  const page = z.object({ value: z.array(item), '@odata.nextLink': z.optional(z.string()) });
  const all: z.infer<Item>[] = [];
  let next: string | undefined = address;
  for (let count = 0; next !== undefined && count < MOST_PAGES; count++) {
    const read: z.infer<typeof page> = await road.ask(next, page);
    all.push(...read.value);
    onPage?.();
    next = read['@odata.nextLink'];
  }
  return all;
}
