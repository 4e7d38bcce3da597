/** How all of Google's interfaces answer: their refusals, and lists that come in pages and later tell what has changed. */
import { randomUUID } from 'node:crypto';
import type { Answer } from './settingsSite.ts';

export const failure = (code: number, status: string, reason: string, message: string, details?: object[]): Answer => ({
  status: code,
  body: { error: { code, message, errors: [{ message, domain: 'global', reason }], status, details } },
});
export const invalid = (message: string) => failure(400, 'INVALID_ARGUMENT', 'invalidArgument', message);
export const notFound = failure(404, 'NOT_FOUND', 'notFound', 'Requested entity was not found.');
export const info = (reason: string, domain = 'googleapis.com') => [
  { '@type': 'type.googleapis.com/google.rpc.ErrorInfo', reason, domain },
];
export const ok = (body: unknown): Answer => ({ status: 200, body });

export const scope = (name: string) => `https://www.googleapis.com/auth/${name}`;

interface Page<Item> {
  items: Item[];
  nextPageToken?: string;
  nextSyncToken?: string;
}

/** `gone` is what stands in a list of changes for an item that is no longer there. */
export function createChangingList<Item extends object>(idOf: (item: Item) => string, gone: (item: Item) => Item) {
  /** Of everything that there was, each as it was. */
  type State = Map<string, { item: Item; text: string }>;
  const pages = new Map<string, { rest: Item[]; state: State }>();
  const states = new Map<string, State>();

  function changes(state: State, known: State): Item[] {
    const changed = [...state].filter(([id, { text }]) => known.get(id)?.text !== text).map(([, { item }]) => item);
    return [...changed, ...[...known].filter(([id]) => !state.has(id)).map(([, { item }]) => gone(item))];
  }

  /** `shown` are those of `all` that a first look is after. Answers which token means nothing, if one does. */
  return (all: Item[], shown: Item[], size: number, query: URLSearchParams): Page<Item> | 'pageToken' | 'syncToken' => {
    const [pageToken, syncToken] = [query.get('pageToken'), query.get('syncToken')];
    const begun = pageToken ? pages.get(pageToken) : undefined;
    if (pageToken && !begun) return 'pageToken';
    const known = syncToken ? states.get(syncToken) : undefined;
    if (syncToken && !known) return 'syncToken';
    const state: State = new Map(all.map((item) => [idOf(item), { item, text: JSON.stringify(item) }]));
    const list = begun ?? { rest: known ? changes(state, known) : shown, state };
    const items = list.rest.slice(0, size);
    const rest = list.rest.slice(size);
    const token = randomUUID();
    if (rest.length > 0) {
      pages.set(token, { rest, state: list.state });
      return { items, nextPageToken: token };
    }
    states.set(token, list.state);
    return { items, nextSyncToken: token };
  };
}
