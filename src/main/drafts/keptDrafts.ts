/**
 * Keeps the latest version of each letter that is being written, so that a crash costs no word. Each lies sealed in a
 * file of its own; what was kept is on the disk when its writer hears so. A mark beside it says that the letter may have
 * been sent.
 */
import { existsSync, mkdirSync } from 'node:fs';
import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { KeptDraftsResult } from '../../../bridge/compose.ts';
import type { AccountId } from '../../engine/accounts.ts';
import {
  COMPOSER_JOURNAL_MAX_AGE_MS,
  parseComposerSnapshot,
  type ComposerDraftSnapshot,
} from '../../shared/compose/draftSnapshot.ts';
import { writeFileAtomically } from '../files/atomicWrite.ts';
import { hashedName } from '../files/hashedName.ts';
import { isLetterFile } from '../files/letterFiles.ts';
import { KEPT_DRAFTS_FOLDER } from '../secrets/encryptedMail.ts';
import { StoreKeyUnavailableError, type Seal } from '../secrets/storeKey.ts';
import { createLatestWrites } from './latestWrites.ts';

const SENDING = '.sending';
const NAME = /^[0-9a-f]{40}$/;
const LEFT_HALF_WRITTEN = /^\..*\.tmp$/;

export interface KeptDraftsPorts {
  userData: string;
  seal: Seal;
  now(): number;
  /** Whether the engine has begun to hand the letter to a mail server; undefined when nobody can say. */
  wasHandedOver(accountId: AccountId, draftId: string): boolean | undefined;
}

export function createKeptDrafts({ userData, seal, now, wasHandedOver }: KeptDraftsPorts) {
  const folder = join(userData, KEPT_DRAFTS_FOLDER);
  const pathOf = (name: string) => join(folder, name);

  /** Null takes the letter away. */
  const writes = createLatestWrites<ComposerDraftSnapshot | null>(async (name, draft) => {
    if (!draft) {
      // The mark last: without it the letter would be offered again, as one that was never sent.
      await rm(pathOf(name), { force: true });
      await rm(pathOf(name + SENDING), { force: true });
      return;
    }
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const text = Buffer.from(JSON.stringify(draft));
    await writeFileAtomically(pathOf(name), seal.seal(text), { mode: 0o600 });
  });

  /** Null for one that is not there or too old, undefined for one that cannot be read. */
  async function read(name: string): Promise<ComposerDraftSnapshot | null | undefined> {
    try {
      const sealed = await readFile(pathOf(name));
      const draft = parseComposerSnapshot(JSON.parse(Buffer.from(seal.open(sealed)).toString()));
      if (!draft) return undefined;
      // Words that are nowhere else stay until their writer sends or discards them.
      const isOnlyHere = draft.serverSavedAt < draft.savedAt;
      if (isOnlyHere || now() - draft.serverSavedAt <= COMPOSER_JOURNAL_MAX_AGE_MS) return draft;
      await writes.put(name, null);
      return null;
    } catch (error) {
      if (error instanceof StoreKeyUnavailableError) throw error;
      return (error as NodeJS.ErrnoException).code === 'ENOENT' ? null : undefined;
    }
  }

  const mayBeSent = ({ accountId, draftId }: Pick<ComposerDraftSnapshot, 'accountId' | 'draftId'>) =>
    existsSync(pathOf(hashedName(draftId) + SENDING)) && wasHandedOver(accountId, draftId) === true;

  /** Also those that may have been sent. Throws when they cannot be looked at. */
  async function readAll(): Promise<{ drafts: ComposerDraftSnapshot[]; unreadable: number }> {
    await writes.settled();
    const names = existsSync(folder) ? await readdir(folder) : [];
    const found = await Promise.all(names.filter((name) => NAME.test(name)).map(read));
    const drafts = found.filter((draft) => draft != null).sort((a, b) => b.savedAt - a.savedAt);
    return { drafts, unreadable: found.filter((draft) => draft === undefined).length };
  }

  return {
    /** Rejects when the disk does not take it. */
    keep: (draft: ComposerDraftSnapshot): Promise<void> => writes.put(hashedName(draft.draftId), draft),
    remove: (draftId: string): Promise<void> => writes.put(hashedName(draftId), null),
    readAll,
    /** The program died, or lost the answer, while it was sent. */
    mayBeSent,
    settled: writes.settled,

    async find(draftId: string): Promise<ComposerDraftSnapshot | null> {
      await writes.settled();
      return (await read(hashedName(draftId))) ?? null;
    },

    /** The newest first, without what was sent before somebody could say so. */
    async list(): Promise<KeptDraftsResult> {
      try {
        const { drafts, unreadable } = await readAll();
        return { ok: true, drafts: drafts.filter((draft) => !mayBeSent(draft)), unreadable };
      } catch (error) {
        console.warn(`[tavren-mail][drafts] the kept drafts cannot be read: ${(error as Error).name}`);
        return { ok: false };
      }
    },

    /** Must be on the disk before a mail server may get the letter. */
    async markSending(draftId: string): Promise<void> {
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      await writeFileAtomically(pathOf(hashedName(draftId) + SENDING), '', { mode: 0o600 });
    },
    /** The letter was written on after all. */
    unmarkSending: (draftId: string): Promise<void> => rm(pathOf(hashedName(draftId) + SENDING), { force: true }),

    /** Deletes all but these letters, also what cannot be read. */
    async clear(except: ReadonlySet<string>): Promise<void> {
      await writes.settled();
      const staying = new Set([...except].map(hashedName));
      const names = existsSync(folder) ? (await readdir(folder)).filter(isLetterFile) : [];
      for (const name of names) if (!staying.has(name.replace(SENDING, ''))) await rm(pathOf(name), { force: true });
    },

    /** Once, at the start, before anybody writes. */
    async removeHalfWritten(): Promise<void> {
      const names = existsSync(folder) ? (await readdir(folder)).filter(isLetterFile) : [];
      const isOver = (name: string) =>
        LEFT_HALF_WRITTEN.test(name) || (name.endsWith(SENDING) && !names.includes(name.slice(0, -SENDING.length)));
      for (const name of names.filter(isOver)) await rm(pathOf(name), { force: true });
    },
  };
}
