/**
 * Letters that are being written, as the main process holds them: their files and their latest versions. Read this first;
 * what a letter is doing stands in `letters/letters.ts`.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import {
  KEEP_AGAIN_EVENT,
  type KeepDraftResult,
  type KeptDraftsResult,
  type SavedDraftResult,
  type StagedMessageFile,
} from '../../../bridge/compose.ts';
import { type AccountId, isPlatformShapedAccountId } from '../../engine/accounts.ts';
import type { Desktop, PageContents } from '../../runtime/desktop.ts';
import {
  COMPOSER_JOURNAL_MAX_AGE_MS,
  filesOfDraft,
  parseComposerSnapshot,
  type ComposerDraftSnapshot,
} from '../../shared/compose/draftSnapshot.ts';
import { ASK_FOR_LAST_SAVE } from '../../shared/compose/lastSave.ts';
import { draftLockKey } from '../../shared/sending/draftIds.ts';
import { fetchCached, type EngineAttachmentPorts } from '../attachments/engineAttachments.ts';
import { engineFetchRaw, untilArrived } from '../attachments/engineFetch.ts';
import type { Channels } from '../channels/channels.ts';
import type { CloudFiles } from '../cloudMail/cloudFiles.ts';
import type { MailEngine } from '../engine/mailEngine.ts';
import { type CloudReader, isOfOther } from '../letters/cloudWriters.ts';
import { hasEnded, isLeftUnsent } from '../letters/letterRules.ts';
import type { Letters } from '../letters/letters.ts';
import { registerDraftChannels } from './channels.ts';
import { createKeptDrafts } from './keptDrafts.ts';
import { readDraft } from './savedDraft.ts';
import type { StagedFiles } from './stagedFiles.ts';

/** A letter with all the files that it may have. */
const MOST_DRAFT_BYTES = 44 * 1024 * 1024;
/** Asked of the engine at once. */
const FETCHED_AT_ONCE = 4;

/** What a page does before it goes: it hands over what was typed in the last moment. */
const ASK_FOR_LAST_WORDS = `window.dispatchEvent(new Event('pagehide'))`;
/** Settles when each open letter of the page was kept. */
const CALL_ROLL = `(() => {
  const event = new CustomEvent('${KEEP_AGAIN_EVENT}', { detail: [] });
  window.dispatchEvent(event);
  return Promise.all(event.detail).then(() => 0);
})()`;
const LONGEST_FAREWELL_MS = 1000;
/** A page or an engine that takes longer hangs. The letter is kept on this computer all the same. */
const LONGEST_SAVE_MS = 3000;
/** Time for a busy page. One that takes longer hangs. */
const LONGEST_ROLL_CALL_MS = 5000;

export interface DraftsPorts extends CloudReader {
  desktop: Pick<Desktop, 'dialogs' | 'paths' | 'windows'>;
  engine: Pick<MailEngine, 'storeKey' | 'supervisor'>;
  hasAccount(accountId: AccountId): boolean;
  /** Whose files may be passed on: also of accounts that can only be read. */
  isReadable(accountId: AccountId): boolean;
  cloudFiles: Pick<CloudFiles, 'fetchBytes' | 'has'>;
  files: StagedFiles;
  letters: Pick<
    Letters,
    'follow' | 'isLeaving' | 'lookIn' | 'noteWriting' | 'refusalOf' | 'stateOf' | 'tell' | 'wasHandedOver'
  >;
  outbox: {
    /** Hears of each version, so that the words of another one do not leave. */
    noteVersion(accountId: AccountId, draftId: string, version: number): void;
    /** The one that waits there, or else the latest; undefined where nobody has told of any. */
    versionOf(accountId: AccountId, draftId: string): number | undefined;
    /** The files of all letters there; undefined when nobody can say. */
    neededFiles(): string[] | undefined;
  };
  now?(): number;
}

export interface MessageFileRequest {
  attachmentId: string;
  filename: string;
  mime: string;
}

export type Drafts = ReturnType<typeof createDrafts>;

export function createDrafts(ports: DraftsPorts) {
  const { desktop, engine, hasAccount, files, letters, outbox, now = Date.now } = ports;
  const { isReadable, cloudFiles } = ports;
  const { supervisor, storeKey } = engine;
  const { userData } = desktop.paths;
  const startedMs = now();
  const kept = createKeptDrafts({
    userData,
    seal: storeKey.sealFor('composer drafts'),
    now,
    wasHandedOver: letters.wasHandedOver,
  });
  const nextId = () => supervisor.nextRequestId();
  const messageFiles: EngineAttachmentPorts = {
    port: supervisor,
    nextId,
    cache: { userData, seal: storeKey.sealFor('attachments') },
  };
  /** The latest version of each letter, and the one with which it last began to leave. */
  const versions = new Map<string, number>();
  const markedAsSending = new Map<string, number | undefined>();
  /** Of letters for mailboxes in the cloud, which may still be open when their writer signs out. */
  const owners = new Map<string, string>();
  /** The page that last wrote each letter. */
  const writers = new Map<string, PageContents>();
  /** Pages that have a letter to themselves. */
  const ownPages = new Map<PageContents, string>();
  /** While all open letters are asked for: those that have answered. */
  let present: Map<string, ComposerDraftSnapshot> | undefined;

  async function keep(input: unknown, writer?: PageContents): Promise<KeepDraftResult> {
    const draft = parseComposerSnapshot(input);
    if (!draft) return { ok: false, reason: 'invalid_draft' };
    const { accountId, draftId } = draft;
    // Also one whose mailbox was removed meanwhile: its writer may send it from another.
    if (letters.refusalOf('keep', accountId, draftId)) return { ok: false, reason: 'ended' };
    if (writer) writers.set(draftId, writer);
    letters.noteWriting(accountId, draftId);
    letters.tell({ kind: 'changed', draft }, writer);
    outbox.noteVersion(accountId, draftId, draft.revision);
    const key = draftLockKey(accountId, draftId);
    versions.set(key, draft.revision);
    present?.set(key, draft);
    const owner = isPlatformShapedAccountId(accountId) ? owners.get(draftId) || ports.cloudOwner() : '';
    if (owner) owners.set(draftId, owner);
    try {
      await kept.keep(owner ? { ...draft, owner } : draft);
      // Its send has failed, and it was written on. The words that may have arrived are kept again after each save.
      const isOther = markedAsSending.has(key) && markedAsSending.get(key) !== draft.revision;
      if (isOther && !letters.isLeaving(accountId, draftId)) {
        markedAsSending.delete(key);
        await kept.unmarkSending(draftId);
      }
    } catch (error) {
      console.warn(
        `[tavren-mail][drafts] a draft could not be kept: ${(error as NodeJS.ErrnoException).code ?? 'failed'}`,
      );
      return { ok: false, reason: 'not_written' };
    }
    return letters.refusalOf('keep', accountId, draftId) ? { ok: false, reason: 'ended' } : { ok: true };
  }

  const isShownElsewhere = (draftId: string, page: PageContents) =>
    [...ownPages].some(([other, id]) => id === draftId && other !== page);

  const isOpen = (draftId: string) => writers.get(draftId)?.isDestroyed() === false;

  /** Its files go too, unless another letter needs them. */
  async function removeEnded(accountId: AccountId, draftId: string): Promise<void> {
    const draft = await kept.find(draftId);
    // A letter that went over to another mailbox has ended in the first one only.
    if (draft && draft.accountId !== accountId) return;
    writers.delete(draftId);
    await kept.remove(draftId);
    if (!draft) return;
    const { drafts, unreadable } = await kept.readAll();
    const waiting = outbox.neededFiles();
    if (unreadable > 0 || !waiting) return;
    files.drop(filesOfDraft(draft), new Set([...waiting, ...drafts.flatMap(filesOfDraft)]));
  }

  const failed = (what: string) => (error: unknown) =>
    console.warn(`[tavren-mail][drafts] ${what}: ${error instanceof Error ? error.name : 'failed'}`);

  /** Nobody shows the letter any more. `isKept` for one that has no mailbox to lie in. */
  async function putAway(draftId: string, writer: PageContents, isKept: boolean): Promise<void> {
    if (!isKept) return forget(draftId, writer);
    writers.delete(draftId);
    letters.tell({ kind: 'put_away', draftId }, writer);
  }

  /** Its files stay: another letter may have taken them over, or the engine sends them. */
  async function forget(draftId: string, writer?: PageContents): Promise<void> {
    writers.delete(draftId);
    const draft = await kept.find(draftId);
    if (draft) files.release(filesOfDraft(draft));
    await kept.remove(draftId);
    letters.tell({ kind: 'put_away', draftId }, writer);
  }

  letters.lookIn((accountId, draftId) => (kept.mayBeSent({ accountId, draftId }) ? 'uncertain' : undefined));
  letters.follow((accountId, draftId, state) => {
    const isCleared = state === 'scheduled' ? forget(draftId) : removeEnded(accountId, draftId);
    // It would only be offered once more, and nobody sends it a second time.
    isCleared.catch(failed('the record of a letter that has gone stays'));
  });

  const drafts = {
    files,
    kept,
    keep,
    forget,
    putAway,
    /** No other page is offered the letter until the returned function is called. */
    giveTo(page: PageContents, draftId: string): () => void {
      ownPages.set(page, draftId);
      return () => void ownPages.delete(page);
    },

    /**
     * What the page may take up: the letter that it has to itself, also one that waits or may have left, and those that were
     * left unsent. What is being written in another window is no survivor of a crash.
     */
    async listFor(page: PageContents): Promise<KeptDraftsResult> {
      const answer = await kept.list();
      if (!answer.ok) return answer;
      const ownId = ownPages.get(page);
      const own = ownId === undefined ? null : await kept.find(ownId);
      const isFree = (draft: ComposerDraftSnapshot) =>
        !isShownElsewhere(draft.draftId, page) && isLeftUnsent(letters.stateOf(draft.accountId, draft.draftId));
      const left = answer.drafts.filter((draft) => draft.draftId !== ownId && isFree(draft));
      const isThere = own && !hasEnded(letters.stateOf(own.accountId, own.draftId));
      const drafts = isThere ? [own, ...left] : left;
      return { ...answer, drafts: drafts.filter((draft) => !isOfOther(draft, ports)) };
    },

    /** Has to be done before a mail server may get the letter. Without the mark it would only be offered once more. */
    async markSending(accountId: AccountId, draftId: string): Promise<void> {
      const key = draftLockKey(accountId, draftId);
      markedAsSending.set(key, versions.get(key));
      await kept.markSending(draftId).catch(failed('a send could not be marked'));
    },

    /** The mailbox goes on as another account, and the letters that wait there for their writer. */
    async moveAccount(from: AccountId, to: AccountId): Promise<void> {
      const { drafts } = await kept.readAll();
      const isLeft = (draft: ComposerDraftSnapshot) => draft.accountId === from && !isOpen(draft.draftId);
      for (const draft of drafts.filter(isLeft)) await kept.keep({ ...draft, accountId: to });
    },

    /** The mailbox was removed from this device, and its letters with it, but for those that somebody is writing. */
    async forgetAccount(accountId: AccountId): Promise<void> {
      const { drafts } = await kept.readAll();
      const isLeft = (draft: ComposerDraftSnapshot) => draft.accountId === accountId && !isOpen(draft.draftId);
      for (const { draftId } of drafts.filter(isLeft)) await removeEnded(accountId, draftId);
    },

    async readSavedDraft(accountId: AccountId, messageId: string): Promise<SavedDraftResult> {
      if (!hasAccount(accountId))
        return { ok: false, reason: 'account_unknown', error: 'this mailbox is not on this device' };
      const fetched = await untilArrived(() =>
        engineFetchRaw(supervisor, nextId, accountId, messageId, MOST_DRAFT_BYTES),
      );
      if (!fetched.ok) return { ok: false, reason: 'unreadable', error: fetched.reason };
      let wasSent = false;
      const { buffer, byteOffset, byteLength } = fetched.bytes;
      const read = await readDraft(accountId, Buffer.from(buffer, byteOffset, byteLength), {
        files,
        now,
        hasEnded(draftId) {
          const state = letters.stateOf(accountId, draftId);
          wasSent = state === 'sent';
          return hasEnded(state);
        },
      });
      if (!read.ok) return { ok: false, reason: 'unreadable', error: read.error };
      // From here on its words are those that the user sees, before the first key too.
      letters.noteWriting(accountId, read.draft.draftId);
      // Whoever writes it now, or wrote it until the program died, may be ahead of its mailbox.
      const written = await kept.find(read.draft.draftId);
      const { draft } = read;
      if (wasSent) return { ok: true, draft, wasSent };
      if (written?.accountId !== accountId || written.serverSavedAt >= written.savedAt) {
        const revision = outbox.versionOf(accountId, draft.draftId) ?? draft.revision;
        return { ok: true, draft: { ...draft, revision } };
      }
      if (written.savedAt >= read.writtenAt) return { ok: true, draft: written };
      // Another device has written on since. Both versions stay.
      await kept.keep({ ...written, draftId: `compose-${randomUUID()}`, serverSavedAt: 0 });
      await kept.remove(written.draftId);
      return { ok: true, draft };
    },

    async stageMessageFiles(
      accountId: AccountId,
      messageId: string,
      wanted: readonly MessageFileRequest[],
    ): Promise<StagedMessageFile[]> {
      if (!isReadable(accountId)) return [];
      const staged: (StagedMessageFile | undefined)[] = [];
      const waiting = wanted.entries();
      const work = async () => {
        for (const [index, { attachmentId, filename, mime }] of waiting) {
          const request = { accountId, messageId, attachmentId, filename, mime };
          const fetched = await (cloudFiles.has(request)
            ? cloudFiles.fetchBytes(request)
            : untilArrived(() => fetchCached(messageFiles, request)));
          const result = fetched.ok && (await files.stage(filename, mime, fetched.bytes));
          if (result && result.ok) staged[index] = { ...result.file, attachmentId };
        }
      };
      await Promise.all(Array.from({ length: FETCHED_AT_ONCE }, work));
      return staged.filter((file) => file !== undefined);
    },

    /** Once, when the store's key is there: removes what earlier runs left behind and no letter needs. */
    async sweep(): Promise<void> {
      try {
        await kept.removeHalfWritten();
        const { drafts, unreadable } = await kept.readAll();
        const waiting = outbox.neededFiles();
        if (!waiting) return;
        // What an unreadable one names nobody knows, so all files stay for a while.
        const olderThanMs = unreadable > 0 ? startedMs - COMPOSER_JOURNAL_MAX_AGE_MS : startedMs;
        await files.sweep(new Set([...waiting, ...drafts.flatMap(filesOfDraft)]), olderThanMs);
      } catch (error) {
        failed('nothing was swept')(error);
      }
    },

    /** Before windows go, while their pages and the engine can still be asked. */
    async saveWritten(pages = desktop.windows().map(({ contents }) => contents)): Promise<void> {
      const saved = pages.map((page) => page.runScript(ASK_FOR_LAST_SAVE).catch(() => {}));
      await Promise.race([Promise.all(saved), delay(LONGEST_SAVE_MS, undefined, { ref: false })]);
    },

    /** The letters that are open in any window, each kept anew. Rejects when a page does not answer. */
    async callRoll(): Promise<ComposerDraftSnapshot[]> {
      const answered = (present = new Map<string, ComposerDraftSnapshot>());
      const answers = desktop.windows().map(({ contents }) => contents.runScript(CALL_ROLL));
      const hasAnswered = await Promise.race([
        Promise.all(answers).then(() => true),
        delay(LONGEST_ROLL_CALL_MS, false, { ref: false }),
      ]).finally(() => (present = undefined));
      if (!hasAnswered) throw new Error('a window does not answer');
      return [...answered.values()];
    },

    /** Deletes all letters that are kept here, and their files. Those that are open stay. */
    async clear(open: readonly ComposerDraftSnapshot[]): Promise<void> {
      await kept.clear(new Set(open.map(({ draftId }) => draftId)));
      await files.clear(new Set(open.flatMap(filesOfDraft)));
    },

    /** Before the program ends, while its pages can still be heard. */
    async settled(): Promise<void> {
      const asked = desktop.windows().map(({ contents }) => contents.runScript(ASK_FOR_LAST_WORDS).catch(() => {}));
      await Promise.race([Promise.all(asked), delay(LONGEST_FAREWELL_MS, undefined, { ref: false })]);
      await kept.settled();
    },
  };

  return {
    ...drafts,
    registerChannels(channels: Channels): void {
      const windowOf = (page: PageContents) => desktop.windows().find(({ contents }) => contents === page);
      registerDraftChannels(channels, drafts, (page, options) =>
        desktop.dialogs.showOpenDialog(options, windowOf(page)),
      );
    },
  };
}
