/**
 * Marks letters that were confirmed and may still be taken back, or are being sent, so that after a crash the user hears
 * what became of them. A mark never leads to a send.
 */
import { join } from 'node:path';
import * as z from 'zod';
import { IPC } from '../../../bridge/channels.ts';
import type { DraftNews } from '../../../bridge/compose.ts';
import type { KeepPendingSendResult, PendingSendRecord, PendingSendsResult } from '../../../bridge/outbox.ts';
import type { PageContents, Unsubscribe } from '../../runtime/desktop.ts';
import { isEngineDraftId } from '../../shared/sending/draftIds.ts';
import type { Channels } from '../channels/channels.ts';
import { hashedName } from '../files/hashedName.ts';
import { hasEnded } from '../letters/letterRules.ts';
import { type CloudReader, isOfOther } from '../letters/cloudWriters.ts';
import type { Letters } from '../letters/letters.ts';
import { PENDING_SENDS_FOLDER } from '../secrets/encryptedMail.ts';
import { createSealedFolder } from '../secrets/sealedFolder.ts';
import { type Seal, StoreKeyUnavailableError } from '../secrets/storeKey.ts';
import { onEndOfPage } from '../window/endOfPage.ts';

/** As long as the letter itself would be offered again. */
export const PENDING_SEND_MAX_AGE_MS = 30 * 24 * 60 * 60 * 1000;

const record = z.object({
  id: z.string().refine(isEngineDraftId),
  accountId: z.string().min(1),
  to: z.array(z.string().max(1000)).max(1000),
  subject: z.string().transform((subject) => subject.slice(0, 1000)),
  armedAt: z.number(),
  dueAt: z.number(),
  status: z.enum(['pending', 'firing']),
  savedToDrafts: z.literal(true).optional().catch(undefined),
});
const keptRecord = record.extend({ owner: z.string().optional().catch(undefined) });

export interface PendingSendsPorts extends CloudReader {
  userData: string;
  seal: Seal;
  letters: Pick<Letters, 'follow' | 'hold' | 'refusalOf' | 'release' | 'stateOf'>;
  now?(): number;
}

/** A letter that a page holds, or is sending, at this moment. */
export interface HeldSend extends Pick<PendingSendRecord, 'accountId' | 'id' | 'subject'> {
  page: PageContents;
  isFiring: boolean;
}

export type PendingSends = ReturnType<typeof createPendingSends>;

export function createPendingSends({ userData, seal, letters, now = Date.now, ...reader }: PendingSendsPorts) {
  const folder = createSealedFolder(join(userData, PENDING_SENDS_FOLDER), seal);
  /** The page in which a letter counts down or is being sent. Without one, its mark has survived a crash. */
  const holders = new Map<string, HeldSend & { release: Unsubscribe; change: PromiseWithResolvers<void> }>();

  let isStopped = false;

  /** Undefined for one that is not there or makes no sense. Throws while the store's key is not to be had. */
  function read(name: string): z.output<typeof keptRecord> | undefined {
    try {
      return keptRecord.safeParse(folder.read(name)).data;
    } catch (error) {
      if (error instanceof StoreKeyUnavailableError) throw error;
      return undefined;
    }
  }

  function hold({ id, accountId, subject, status }: PendingSendRecord, page: PageContents): void {
    const name = hashedName(id);
    const before = holders.get(name);
    before?.release();
    if (before && before.accountId !== accountId) letters.release(before.accountId, id, page);
    const stopWatching = onEndOfPage(page, () => release(name));
    const change = Promise.withResolvers<void>();
    const letter = { id, accountId, subject, page, isFiring: status === 'firing', change };
    holders.set(name, {
      ...letter,
      release() {
        stopWatching();
        change.resolve();
      },
    });
    letters.hold(accountId, id, letter.isFiring ? 'due' : 'counting_down', page);
  }

  function release(name: string): void {
    const holder = holders.get(name);
    if (!holder) return;
    holder.release();
    holders.delete(name);
    letters.release(holder.accountId, holder.id, holder.page);
  }

  function forget(id: string): void {
    const name = hashedName(id);
    folder.remove(name);
    release(name);
  }

  function keep(input: unknown, page: PageContents): KeepPendingSendResult {
    const { data } = record.safeParse(input);
    if (!data) return { ok: false, reason: 'invalid_record' };
    const { id, accountId, status } = data;
    const name = hashedName(id);
    const holder = holders.get(name)?.page;
    // Whoever was asked anew after a crash has decided about what it left.
    if (holder && holder !== page) return { ok: false, reason: 'held' };
    const refusal = letters.refusalOf(status === 'pending' ? 'hold' : 'keep', accountId, id);
    if (refusal) return { ok: false, reason: refusal };
    // Also where the disk is full the page goes on, and only the notice after a crash is missing.
    hold(data, page);
    try {
      folder.write(name, { ...data, owner: reader.cloudOwner() || undefined });
      return { ok: true };
    } catch (error) {
      console.warn(`[tavren-mail][drafts] a send could not be marked: ${(error as Error).name}`);
      return { ok: false, reason: 'not_written' };
    }
  }

  /** What a crash interrupted. Each stays until the user has dismissed it. */
  function listSurvivors(): PendingSendsResult {
    try {
      const records: PendingSendRecord[] = [];
      for (const name of folder.names().filter((one) => !holders.has(one))) {
        const found = read(name);
        // Left half written, or too old to be of use: nobody could dismiss it. Of a letter in the outbox the outbox tells.
        const isOver =
          !found ||
          now() - found.armedAt > PENDING_SEND_MAX_AGE_MS ||
          ['in_outbox', 'unanswered'].includes(letters.stateOf(found.accountId, found.id));
        if (isOver) {
          folder.remove(name);
          continue;
        }
        const { owner, ...survivor } = found;
        if (!isOfOther({ ...survivor, owner }, reader)) records.push(survivor);
      }
      return { ok: true, records: records.sort((a, b) => b.armedAt - a.armedAt) };
    } catch (error) {
      console.warn(`[tavren-mail][drafts] interrupted sends cannot be read: ${(error as Error).name}`);
      return { ok: false };
    }
  }

  letters.follow((accountId, draftId, state) => {
    const name = hashedName(draftId);
    // A draft of the same id in another mailbox is another letter.
    if (state !== 'scheduled' && (holders.get(name) ?? read(name))?.accountId === accountId) forget(draftId);
  });

  return {
    forget,
    /** The program ends: no countdown begins a send any more, and the next start tells of each. */
    stop: (): void => void (isStopped = true),

    heldBy: (pages: readonly PageContents[]): HeldSend[] =>
      [...holders.values()].filter(({ page }) => pages.includes(page)),
    /** Resolves when the letter begins to leave, and when that has ended or it was taken back. */
    changeOf: async ({ id }: HeldSend): Promise<void> => holders.get(hashedName(id))?.change.promise,
    hasLeft: ({ accountId, id }: HeldSend): boolean => hasEnded(letters.stateOf(accountId, id)),
    /** The user has decided about the letter outside of its page. */
    decide: ({ id, page }: HeldSend, how: 'send' | 'undo'): void =>
      page.send(IPC.composeDraftNews, { kind: 'decided', draftId: id, how } satisfies DraftNews),

    /** Whether a letter is leaving at this moment. */
    isAnyFiring: (): boolean => [...holders.values()].some(({ isFiring }) => isFiring),
    /** Letters that still count down in a page keep their marks. */
    clear(): void {
      for (const name of folder.names()) if (!holders.has(name)) folder.remove(name);
    },

    registerChannels(channels: Channels): void {
      channels.handle(IPC.composeKeepPendingSend, ({ sender }, input) =>
        // A page sends only after the answer.
        isStopped ? new Promise<never>(() => {}) : keep(input, sender),
      );
      channels.handle(IPC.composePendingSends, () => listSurvivors());
      channels.handle(IPC.composeForgetPendingSend, ({ sender }, id) => {
        if (!isEngineDraftId(id)) return;
        // Only the page that holds a letter can say that it is done with it.
        const holder = holders.get(hashedName(id));
        if (!holder || holder.page === sender) forget(id);
      });
    },
  };
}
