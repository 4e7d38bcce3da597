/**
 * The categories of Microsoft's mailboxes. A letter has one list of them, which is replaced as a whole, and each program
 * that changes it has to leave the others in it.
 */
import * as z from 'zod/mini';
import { strangeAnswer } from '../server/failures.ts';
import { ServerFailure } from '../types.ts';
import { askGraph, graphOf, readAll } from './graph.ts';
import type { Road } from './road.ts';

/** One copy of a letter. */
export interface CategorisedLetter {
  id: string;
  /** Another one after each change. */
  version: string;
  categories: string[];
}

const CATEGORY = z.object({ id: z.string(), displayName: z.string() });
const LETTERS = z.object({
  value: z.array(z.object({ id: z.string(), '@odata.etag': z.string(), categories: z.array(z.string()) })),
});

/** Somebody else has changed the letter since it was read, or moved it. */
export const CHANGED_MEANWHILE = new ServerFailure(
  'busy',
  'temporarily unavailable: another program is changing this message',
);
const IS_CHANGED = new Set([404, 409, 412]);

/** An id that stays when the letter is moved. */
const LASTING_IDS = { prefer: 'IdType="ImmutableId"' };

/** All that the user can give. */
export async function masterCategories(road: Road): Promise<{ id: string; name: string }[]> {
  const all = await readAll(road, `${graphOf(road)}/outlook/masterCategories`, CATEGORY);
  return all.map(({ id, displayName }) => ({ id, name: displayName }));
}

/** The copies of each letter, by its Message-ID. */
export async function findLetters(road: Road, messageIds: string[]): Promise<(CategorisedLetter[] | ServerFailure)[]> {
  const questions = messageIds.map((messageId) => {
    const filter = encodeURIComponent(`internetMessageId eq '${messageId.replaceAll("'", "''")}'`);
    const address = `${graphOf(road)}/messages?$filter=${filter}&$select=id,categories&$top=100`;
    return { method: 'GET', address, headers: LASTING_IDS };
  });
  return (await askGraph(road, questions)).map((answer) => {
    if ('failure' in answer) return answer.failure;
    const read = LETTERS.safeParse(answer.body);
    if (!read.success) return strangeAnswer('Graph');
    return read.data.value.map(({ id, categories, '@odata.etag': version }) => ({ id, categories, version }));
  });
}

/** Gives each letter its new list, unless it has changed since it was read. Answers what went wrong. */
export async function saveCategories(road: Road, letters: CategorisedLetter[]): Promise<(ServerFailure | undefined)[]> {
  const questions = letters.map(({ id, version, categories }) => ({
    method: 'PATCH',
    address: `${graphOf(road)}/messages/${encodeURIComponent(id)}`,
    headers: { ...LASTING_IDS, 'if-match': version },
    body: { categories },
  }));
  return (await askGraph(road, questions)).map((answer) => {
    if (!('failure' in answer)) return undefined;
    return IS_CHANGED.has(answer.status) ? CHANGED_MEANWHILE : answer.failure;
  });
}
