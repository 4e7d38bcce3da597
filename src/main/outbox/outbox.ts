/**
 * The outbox: letters that the user confirmed and that never reached a mail server. It sends nothing. Pages try again, each
 * time through the same question and the same way as the first; here lies what they then send.
 */
import { join } from 'node:path';
import * as z from 'zod';
import { IPC } from '../../../bridge/channels.ts';
import type { DomainSendComposeRequest } from '../../../bridge/domainSend.ts';
import {
  DRAFT_CHANGED,
  DRAFT_TOUCHED,
  isOutdated,
  type OutboxEnqueueResult,
  type OutboxItem,
  type UpdateOutboxStatusInput,
} from '../../../bridge/outbox.ts';
import { type AccountId, isPlatformShapedAccountId } from '../../engine/accounts.ts';
import { draftLockKey } from '../../shared/sending/draftIds.ts';
import { headOf } from '../../shared/sending/headerReader.ts';
import { retryAfterSeconds } from '../../shared/sending/outboxCounts.ts';
import { DOUBTS, keptReason, NOT_LINKED, SIGNED_OUT, type SendOutcome } from '../../shared/sending/sendOutcome.ts';
import type { Channels } from '../channels/channels.ts';
import { trimmedText } from '../channels/schemas.ts';
import { eraseSendBarrierHeld } from '../letters/eraseSendBarrier.ts';
import type { CloudReader } from '../letters/cloudWriters.ts';
import type { Letters } from '../letters/letters.ts';
import { OUTBOX_LETTERS_FOLDER } from '../secrets/encryptedMail.ts';
import { createSealedFolder } from '../secrets/sealedFolder.ts';
import type { Seal } from '../secrets/storeKey.ts';
import type { WrittenPlatformSend } from '../sending/platformSend.ts';
import type { SettingsFile } from '../settings/persistentStore.ts';
import {
  filesOf,
  type LetterFields,
  type OutboxRow,
  parseOutboxEnqueueRequest,
  parseOutboxUpdateStatusRequest,
} from './outboxItem.ts';
import { LetterLostError, OutboxStore, OutboxUnreadableError } from './outboxStore.ts';

/** Between the word that a letter is being sent and the send lies less than the life of a confirmation, a minute. */
const SEND_BEGINS_WITHIN_MS = 90_000;

/** What a page asks to have confirmed of the letters here. */
const CONFIRM_REQUEST = z.looseObject({ source: z.literal('outbox'), rail: z.enum(['native', 'platform']) });

export interface OutboxPorts extends CloudReader {
  userData: string;
  settings: Pick<SettingsFile, 'get' | 'set' | 'state'>;
  seal: Seal;
  letters: Pick<
    Letters,
    'answerOf' | 'follow' | 'isLeaving' | 'lookIn' | 'refusalOf' | 'stateOf' | 'wasHandedOver' | 'wasTaken'
  >;
  /** Whether the message lies in Trash; false when nobody can say. */
  isInTrash(accountId: AccountId, messageIdHeader: string): boolean;
  /** Why nothing of this mailbox can leave through the cloud at this moment, as "no_jwt": its letters wait. */
  cloudObstacle(accountId: AccountId): string | undefined;
  /** Of a mailbox that is linked in the cloud, and the one that is linked there under this address. */
  cloudAddressOf(accountId: AccountId): string | undefined;
  cloudMailboxAt(address: string): AccountId | undefined;
  /** The mailbox goes on under another id, and what was written there with it. */
  moveDrafts(from: AccountId, to: AccountId): void;
  /** Puts the files of a message in the place of their marks; null when one is not there. */
  fillStagedFiles(rfc822: string): Promise<unknown>;
  /** Takes away what is kept of a letter that was written here. */
  forgetDraft(draftId: string): void;
  /** The user's yes to this letter holds no longer. */
  dropConsent(id: string): void;
  now?(): number;
}

export type Outbox = ReturnType<typeof createOutbox>;

export function createOutbox(ports: OutboxPorts) {
  const { settings, letters, fillStagedFiles, now = Date.now } = ports;
  // A settings file that cannot be read looks empty to its other users, and forgets what they write.
  const whenReadable = <Value>(work: () => Value): Value => {
    const state = settings.state();
    if (state.kind === 'unreadable') throw new Error(state.reason);
    return work();
  };
  const store = new OutboxStore(
    {
      get: (key, fallback) => whenReadable(() => settings.get(key, fallback)),
      set: (key, value) => whenReadable(() => settings.set(key, value)),
    },
    createSealedFolder(join(ports.userData, OUTBOX_LETTERS_FOLDER), ports.seal),
    now,
  );
  /** When this process heard that a letter is being sent. */
  const begunMs = new Map<string, number>();
  /** Letters that are tried again, though an earlier try may have sent them. */
  const inDoubt = new Set<string>();

  /** The latest version of each draft. */
  const latest = new Map<string, number>();

  const isOfDraft = (accountId: AccountId, draftId: string) => (item: OutboxItem) =>
    item.accountId === accountId && item.draftId === draftId;

  /** The program or the window that was sending it has died. */
  function isInterrupted({ id, status, accountId, draftId }: OutboxItem): boolean {
    if (status !== 'sending' || letters.isLeaving(accountId, draftId)) return false;
    return !(now() - (begunMs.get(id) ?? -Infinity) < SEND_BEGINS_WITHIN_MS);
  }

  /** In the cloud nobody keeps a journal that could tell. */
  const mayHaveLeft = ({ rail, accountId, draftId }: OutboxItem) =>
    rail !== 'native' || letters.wasHandedOver(accountId, draftId) !== false;

  const marksOf = (accountId: AccountId, draftId: string) => ({
    version: latest.get(draftLockKey(accountId, draftId)),
    ...(isPlatformShapedAccountId(accountId) && {
      owner: ports.cloudOwner(),
      address: ports.cloudAddressOf(accountId),
    }),
  });
  /** The letters of whoever is not signed in to Tavren now: of these windows hear that they wait, and change nothing. */
  function idsOfOthers(): Set<unknown> {
    const isOfOthers = ({ accountId, owner }: OutboxRow) =>
      isPlatformShapedAccountId(accountId) && owner !== ports.cloudOwner() && !ports.isOfCloudOwner(accountId);
    return new Set(store.readRows().flatMap((row) => (isOfOthers(row) ? row.id : [])));
  }
  function told(items: readonly OutboxItem[]): OutboxItem[] {
    const others = idsOfOthers();
    return items.map((item) => (others.has(item.id) ? withheld(item) : item));
  }

  /** Its record stays where the disk is full or the program has died, and is not to be taken for a letter in doubt. */
  function hasLeft(item: OutboxItem): boolean {
    const { rail, accountId, draftId, status } = item;
    if (letters.answerOf(accountId, draftId) === 'sent') return true;
    if (status !== 'uncertain' && !isInterrupted(item)) return false;
    return (
      letters.stateOf(accountId, draftId) === 'sent' || (rail === 'native' && letters.wasTaken(accountId, draftId))
    );
  }

  function list(): OutboxItem[] {
    const present = () => store.list().filter((item) => !hasLeft(item));
    if (eraseSendBarrierHeld()) return present();
    for (const { id } of store.list().filter(hasLeft))
      attempt('a letter that has left stays in the outbox', () => remove(id));
    const items = present();
    const interrupted = items.filter(isInterrupted);
    for (const item of interrupted) {
      const outcome = mayHaveLeft(item)
        ? ({ status: 'uncertain', error: DOUBTS.interrupted } as const)
        : ({ status: 'queued' } as const);
      store.updateStatus({ id: item.id, ...outcome });
    }
    return interrupted.length > 0 ? present() : items;
  }

  function updateStatus(input: UpdateOutboxStatusInput): OutboxItem[] {
    if (input.status === 'sending') begunMs.set(input.id, now());
    else begunMs.delete(input.id);
    return store.updateStatus(input);
  }

  async function enqueue(request: unknown): Promise<OutboxEnqueueResult> {
    const letter = parseOutboxEnqueueRequest(request);
    const { accountId, rfc822 } = letter;
    const draftId = letter.rail === 'native' ? letter.draftId : letter.id;
    if (typeof rfc822 === 'string' && (await fillStagedFiles(rfc822)) === null) {
      return { items: list(), refused: 'file_missing' };
    }
    // It would be sent a second time.
    const refused = letters.refusalOf('keep', String(accountId), String(draftId));
    if (refused) return { items: list(), refused };
    return store.enqueue(letter, marksOf(String(accountId), String(draftId)));
  }

  /** A mailbox that was unlinked in the cloud has another id once the same person has linked it again. */
  function followMailbox({ id, accountId, owner, address }: Omit<OutboxRow, 'letter'>): AccountId {
    const isSamePerson = owner !== undefined && owner === ports.cloudOwner();
    const present = isSamePerson && address ? ports.cloudMailboxAt(address) : undefined;
    if (!present || ports.cloudObstacle(accountId) !== NOT_LINKED) return accountId;
    store.move(id, present);
    ports.moveDrafts(accountId, present);
    return present;
  }

  /** Also a page that still has its old words can't have them sent without a new question. */
  function outdate(id: string): void {
    ports.dropConsent(id);
    store.outdate(id);
  }

  /** What may have left from a domain must not leave by itself as well, also once its writer has settled that. */
  function holdTwinsOf(id: unknown): void {
    const rows = store.readRows();
    const doubtful = rows.find((row) => row.id === id && row.rail === 'resend');
    if (!doubtful) return;
    const isTwin = isOfDraft(doubtful.accountId, doubtful.draftId);
    for (const row of rows) if (row !== doubtful && !row.isOutdated && isTwin(row)) outdate(row.id);
  }

  function remove(id: unknown): OutboxItem[] {
    if (typeof id === 'string') ports.dropConsent(id);
    return store.remove(id);
  }

  /** A mail server may be getting it at this moment: no click changes that. */
  const isLeaving = (id: unknown): boolean =>
    store
      .readRows()
      .some((row) => row.id === id && letters.refusalOf('discard', row.accountId, row.draftId) !== undefined);

  /** For what is done beside a send, which must not fail with it. */
  function attempt(what: string, work: () => void): void {
    try {
      work();
    } catch (error) {
      console.warn(`[tavren-mail][outbox] ${what}: ${(error as Error).name}`);
    }
  }

  function keepWhileLeaving(accountId: AccountId, letter: LetterFields & { id: string }): boolean {
    begunMs.set(letter.id, now());
    const { refused } = store.enqueue(letter, marksOf(accountId, letter.id), 'sending');
    if (refused) console.warn(`[tavren-mail][outbox] no record of a letter that leaves: ${refused}`);
    return !refused;
  }

  letters.follow((accountId, draftId, state) => {
    attempt('a letter that has ended stays in the outbox', () => {
      for (const { id, rail } of store.readRows().filter(isOfDraft(accountId, draftId))) {
        // Nothing of it is left to be tried again. That it may have arrived is still to be seen, also without its draft.
        if (state === 'sent' || rail !== 'resend') remove(id);
      }
    });
  });
  letters.lookIn((accountId, draftId) => {
    try {
      const rows = store.readRows().filter(isOfDraft(accountId, draftId));
      if (rows.some(({ rail }) => rail === 'resend')) return 'unanswered';
      const [row] = rows;
      // What was written since is no longer what waits here, and what nobody can read any more may be kept as a draft.
      const isLost = row?.status === 'failed' && row.error === 'text_lost';
      if (!row || row.isOutdated || isLost) return undefined;
      const isInDoubt = row.status === 'uncertain' || (isInterrupted(row) && mayHaveLeft(row));
      return isInDoubt ? 'uncertain' : 'in_outbox';
    } catch {
      return undefined;
    }
  });

  return {
    list,
    clear: () => store.clear(),

    /**
     * A page asks for a confirmation of a letter here by its id, and gets the question about what lies here, whatever else it
     * says. Any other request stays as it is.
     */
    completeRequest(request: unknown): { ok: true; request: unknown } | { ok: false; reason: string } {
      const { data: fields } = CONFIRM_REQUEST.safeParse(request);
      if (!fields) return { ok: true, request };
      const { rail, operationId } = fields;
      try {
        const item = store.get(operationId);
        if (item?.rail !== rail) return { ok: false, reason: 'not_in_outbox' };
        if (item.isOutdated) return { ok: false, reason: DRAFT_CHANGED };
        // Nobody is asked about what could not be sent afterwards.
        const accountId = rail === 'platform' ? followMailbox(item) : item.accountId;
        const obstacle = rail === 'platform' ? ports.cloudObstacle(accountId) : undefined;
        if (obstacle) return { ok: false, reason: obstacle };
        const { draftId, fromIdentity, rfc822 } = item;
        const [, header] = /^Message-ID: *(.*?)\r?$/im.exec(headOf(rfc822)) ?? [];
        if (header && ports.isInTrash(accountId, header)) {
          outdate(item.id);
          return { ok: false, reason: DRAFT_CHANGED };
        }
        const letter =
          rail === 'native'
            ? { accountId, draftId, fromIdentity, rfc822 }
            : { send: cloudLetterOf({ ...item, accountId }) };
        return { ok: true, request: { ...fields, ...letter } };
      } catch (error) {
        if (error instanceof LetterLostError) return { ok: false, reason: 'text_lost' };
        if (error instanceof OutboxUnreadableError) return { ok: false, reason: 'outbox_unreadable' };
        throw error;
      }
    },

    /** For who only counts them. What nobody can read lies here too, and nobody knows whether it has left. */
    everyLetter(): Pick<OutboxItem, 'createdAt' | 'status'>[] {
      const unread = store.read().quarantined.map(() => ({ status: 'uncertain' as const, createdAt: now() }));
      return [...list(), ...unread];
    },

    /** A version of a draft is there. The words of another one, which were confirmed, must not leave any more. */
    noteVersion(accountId: AccountId, draftId: string, version: number): void {
      attempt('a letter that was changed could not be marked', () => {
        latest.set(draftLockKey(accountId, draftId), version);
        for (const row of store.readRows()) {
          // What may have left from a domain keeps its draft from being sent, whatever is written there.
          if (row.draftId !== draftId || row.isOutdated || row.rail === 'resend') continue;
          const isSame = row.version === undefined ? version <= row.createdAt : version === row.version;
          // It must not leave from one mailbox while it is written on in another.
          if (!isSame || row.accountId !== accountId) outdate(row.id);
        }
      });
    },

    /** Another device has deleted, changed or sent its draft: it does not leave from here, and says why. */
    noteTouched(accountId: AccountId, draftId: string): void {
      attempt('a letter that was touched elsewhere could not be marked', () => {
        for (const { id, rail } of store.readRows().filter(isOfDraft(accountId, draftId))) {
          if (rail !== 'native') continue;
          outdate(id);
          store.updateStatus({ id, status: 'held', error: DRAFT_TOUCHED });
        }
      });
    },

    /** What of the draft waits here, or else its latest version; undefined where nobody has told of any. */
    versionOf(accountId: AccountId, draftId: string): number | undefined {
      const isWaiting = (row: OutboxRow) => isOfDraft(accountId, draftId)(row) && !row.isOutdated;
      let row: OutboxRow | undefined;
      attempt('the version of a letter could not be read', () => (row = store.readRows().find(isWaiting)));
      return row ? (row.version ?? row.createdAt) : latest.get(draftLockKey(accountId, draftId));
    },

    /** The staged files of all letters here; undefined when nobody can say. */
    neededFiles(): string[] | undefined {
      try {
        const { rows, quarantined } = store.read();
        return quarantined.length > 0 ? undefined : rows.flatMap(filesOf);
      } catch {
        return undefined;
      }
    },

    /**
     * Whoever sends it: if the program dies now, the letter must not look like one that never left. What was confirmed
     * elsewhere under the same draft takes the place of what waits here, whatever becomes of it.
     */
    markSending(accountId: AccountId, draftId: string, isFromHere = true): void {
      attempt('a send could not be marked', () => {
        const item = store.readRows().find(isOfDraft(accountId, draftId));
        if (item && isFromHere) updateStatus({ id: item.id, status: 'sending' });
        else if (item) {
          outdate(item.id);
          store.updateStatus({ id: item.id, status: 'sending' });
        }
      });
    },

    /**
     * A letter begins to leave through the cloud, where nobody keeps a record for this computer: should the program die now,
     * it lies here with all its words, as one that may have arrived.
     */
    keepLeaving(operationId: string, { from, ...letter }: WrittenPlatformSend, isFromHere: boolean): void {
      attempt('a send could not be marked', () => {
        if (isFromHere) return void updateStatus({ id: operationId, status: 'sending' });
        const { status } = store.readRows().find(({ id }) => id === operationId) ?? {};
        if (status === 'uncertain') inDoubt.add(operationId);
        keepWhileLeaving(letter.accountId, { ...letter, id: operationId, rail: 'platform', fromIdentity: from });
      });
    },

    /**
     * The same for one that leaves from a domain of the user's own. Nobody sends it from here, and what waits here of the same
     * draft stays until it has left. False where it can't be kept: without a record it might be sent twice.
     */
    keepDomainLetter(id: string, { from, ...letter }: DomainSendComposeRequest): boolean {
      let isKept = false;
      const named = { id, rail: 'resend', idempotencyKey: id, fromIdentity: from };
      attempt('a send could not be marked', () => {
        isKept = keepWhileLeaving(letter.accountId, { ...letter, ...named });
      });
      return isKept;
    },

    /** Also where its page is gone, which would say the same. */
    settle(operationId: string, outcome: SendOutcome, isFromHere: boolean): void {
      const wasInDoubt = inDoubt.delete(operationId);
      // It has ended, and was taken out with its draft.
      if (outcome.fate === 'sent') return;
      attempt('the outcome of a send could not be noted', () => {
        const error = keptReason(outcome);
        if (outcome.fate === 'uncertain') {
          updateStatus({ id: operationId, status: 'uncertain', error });
          holdTwinsOf(operationId);
        } else if (outcome.fate === 'unreached') {
          const askedSeconds = retryAfterSeconds(error);
          const wait = askedSeconds !== null && { nextAttemptAt: now() + askedSeconds * 1000 };
          updateStatus({ id: operationId, status: 'queued', error, ...wait });
        } else if (isFromHere) {
          updateStatus({ id: operationId, status: error === SIGNED_OUT ? 'queued' : 'failed', error });
        }
        // That this try sent nothing says nothing of the one before.
        else if (wasInDoubt) updateStatus({ id: operationId, status: 'uncertain', error: DOUBTS.noAnswer });
        else remove(operationId);
      });
    },

    /** Whether a letter of the mailbox has yet to leave; true when nobody can say. */
    isAnyWaiting(accountId: AccountId): boolean {
      try {
        return store.readRows().some((row) => row.accountId === accountId && !row.isOutdated);
      } catch {
        return true;
      }
    },

    /** The mailbox was removed from this device, and its letters with it. It may come back, with the draft of a doubtful one. */
    forgetAccount(accountId: AccountId): void {
      attempt('letters of a removed mailbox stay in the outbox', () => {
        for (const row of store.readRows()) if (row.accountId === accountId && row.rail !== 'resend') remove(row.id);
      });
    },

    registerChannels(channels: Channels): void {
      attempt('nothing was swept', () => store.sweep());
      channels.handle(IPC.outboxEnqueue, async (_event, request) => {
        const answer = await enqueue(request);
        return { ...answer, items: told(answer.items) };
      });
      channels.handle(IPC.outboxList, () => told(list()));
      channels.handle(IPC.outboxUnreadable, () => store.read().quarantined.length);
      channels.handle(IPC.outboxUpdateStatus, (_event, input) => {
        const change = parseOutboxUpdateStatusRequest(input);
        const isTold = !idsOfOthers().has(change.id) && (change.status === 'sending' || !isLeaving(change.id));
        return told(isTold ? updateStatus(change) : store.list());
      });
      channels.handle(IPC.outboxRemove, (_event, input) => {
        const id = trimmedText.parse(input);
        if (isLeaving(id) || idsOfOthers().has(id)) return told(store.list());
        const row = store.readRows().find((one) => one.id === id);
        // It has arrived, or nobody wants it any more. What lies here of a letter for the cloud would be offered as unsent.
        const isSettled = row?.rail === 'platform' && letters.stateOf(row.accountId, row.draftId) === 'uncertain';
        if (isSettled) ports.forgetDraft(row.draftId);
        holdTwinsOf(id);
        return told(remove(id));
      });
    },
  };
}

function withheld({ error, ...item }: OutboxItem): OutboxItem {
  const words = {
    to: [],
    cc: [],
    bcc: [],
    subject: '',
    fromIdentity: '',
    inReplyTo: '',
    references: [],
    attachments: [],
  };
  // Other errors may have an address in them.
  return { ...item, ...words, ...(isOutdated(error) && { error }), isWithheld: true };
}

/** Field by field what was confirmed the first time: one that was absent stays so. */
function cloudLetterOf(item: OutboxItem) {
  const { accountId, fromIdentity, to, cc, bcc, subject, html, text, inReplyTo, references, attachments } = item;
  return {
    accountId,
    ...(fromIdentity && { from: fromIdentity }),
    to,
    cc,
    bcc,
    subject,
    ...(html && { html }),
    ...(text && { text }),
    ...(inReplyTo && { inReplyTo }),
    references,
    attachments,
  };
}
