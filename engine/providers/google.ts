/** What all uses of Google's interfaces share. */
import type * as z from 'zod/mini';
import type { Road } from './road.ts';

/** A list that goes in circles ends too. */
const MOST_PAGES = 1000;

/** The pages of a list, to its end. */
export async function* googlePages<Page extends z.ZodMiniType<{ nextPageToken?: string | undefined }>>(
  road: Road,
  address: string,
  query: Record<string, string>,
  page: Page,
): AsyncGenerator<z.infer<Page>> {
  const url = new URL(address);
  for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
  for (let count = 0; count < MOST_PAGES; count++) {
    const read = await road.ask(url.href, page);
    yield read;
    if (!read.nextPageToken) return;
    url.searchParams.set('pageToken', read.nextPageToken);
  }
}
