/** Microsoft's interface knows folders by ids, the store by the paths of the mail server and by what they are for. */
import * as z from 'zod/mini';
import type { DiscoveredFolder } from '../store/types.ts';
import { ServerFailure } from '../types.ts';
import { graphOf, readAll } from './graph.ts';
import { namesOfFolders, refused } from './keptRules.ts';
import type { Road } from './road.ts';

const FOLDER = z.object({ id: z.string(), displayName: z.string(), childFolderCount: z.optional(z.number()) });

/** Their names depend on the user's language. */
const WELL_KNOWN: Record<string, string> = {
  archive: 'archive',
  drafts: 'drafts',
  inbox: 'inbox',
  sent: 'sentitems',
  spam: 'junkemail',
  trash: 'deleteditems',
};

export function microsoftFolders(road: Road, folders: DiscoveredFolder[]) {
  const address = `${graphOf(road)}/mailFolders`;
  const known = namesOfFolders(folders);

  async function below(list: string, parent: string): Promise<{ id: string; name: string }[]> {
    const found = [];
    const fields = '$top=200&$select=id,displayName,childFolderCount';
    for (const { id, displayName, childFolderCount = 0 } of await readAll(road, `${list}?${fields}`, FOLDER)) {
      const name = parent + displayName;
      found.push({ id, name });
      if (childFolderCount === 0) continue;
      found.push(...(await below(`${address}/${encodeURIComponent(id)}/childFolders`, `${name}/`)));
    }
    return found;
  }

  async function wellKnownId(key: string): Promise<string | undefined> {
    try {
      return (await road.ask(`${address}/${WELL_KNOWN[key]}`, FOLDER)).id;
    } catch (error) {
      if (error instanceof ServerFailure && error.kind === 'not_found') return undefined;
      throw error;
    }
  }

  return {
    async idOf(key: string): Promise<string> {
      if (key in WELL_KNOWN) {
        const id = await wellKnownId(key);
        if (id) return id;
      }
      const name = known.find((folder) => folder.key === key)?.name ?? key;
      // A "/" may belong to a name, so that two folders can look alike from here.
      const [first, second] = (await below(address, '')).filter((folder) => folder.name === name);
      if (!first || second) throw refused('Microsoft has no such folder into which a rule could move mail');
      return first.id;
    },

    /** The folders of the store that these ids stand for. */
    async keysOf(ids: Set<string>): Promise<Map<string, string>> {
      const keys = new Map<string, string>();
      if (ids.size === 0) return keys;
      for (const { id, name } of await below(address, '')) {
        if (ids.has(id)) keys.set(id, known.find((folder) => folder.name === name)?.key ?? name);
      }
      for (const key of ['archive', 'trash', 'spam']) {
        const id = await wellKnownId(key);
        if (id && ids.has(id)) keys.set(id, key);
      }
      return keys;
    },
  };
}
