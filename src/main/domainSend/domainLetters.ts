/**
 * What becomes of a letter that leaves from a domain of the user's own. No mail server and no journal of the engine knows it:
 * until its fate is clear the outbox has it, and afterwards a mark here says that its copy in Drafts has been sent.
 */
import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { DomainSendComposeRequest, DomainSendComposeResult } from '../../../bridge/domainSend.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { draftLockKey } from '../../shared/sending/draftIds.ts';
import { DOUBTS, type SendOutcome } from '../../shared/sending/sendOutcome.ts';
import { describeRejection } from '../../shared/sending/sendWords.ts';
import { flushFolderSync, writeFileAtomicallySync } from '../files/atomicWrite.ts';
import { hashedName } from '../files/hashedName.ts';
import { eraseSendBarrierHeld } from '../letters/eraseSendBarrier.ts';
import type { Letters } from '../letters/letters.ts';
import type { Outbox } from '../outbox/outbox.ts';
import { ERASING } from './assistantRoute.ts';

export const DOMAIN_LETTERS_FOLDER = 'domain-letters';

export interface DomainLettersPorts {
  userData: string;
  letters: Pick<Letters, 'begin' | 'end' | 'lookIn' | 'refusalOf' | 'stateOf' | 'wasHandedOver'>;
  outbox: Pick<Outbox, 'keepDomainLetter' | 'settle'>;
}

/** `mayLeave` is to be asked right before Resend may get the letter: from then on it is on record. */
export type SendFromDomain = (mayLeave: () => Promise<boolean>) => Promise<DomainSendComposeResult>;

const refuse = (error: string) => ({ ok: false, error }) as const;

/** Every letter of a composer names its draft. One that didn't could be sent twice. */
const NAMELESS = refuse('the message names no draft; nothing was sent');
const ENDED = refuse('This message was already sent, or discarded. Nothing more was sent.');
const MAY_HAVE_LEFT = 'This message may already have left from its mailbox. Nothing more was sent.';
const UNRECORDED = refuse(
  'Nothing was sent: the Outbox can’t keep this message while it leaves. It may be full, or the message too long or for too many people.',
);

export function createDomainLetters({ userData, letters, outbox }: DomainLettersPorts) {
  const folder = join(userData, DOMAIN_LETTERS_FOLDER);
  const markOf = (accountId: AccountId, draftId: string) => join(folder, hashedName(draftLockKey(accountId, draftId)));
  letters.lookIn((accountId, draftId) => (existsSync(markOf(accountId, draftId)) ? 'sent' : undefined));

  function attempt(work: () => void): boolean {
    try {
      work();
      return true;
    } catch (error) {
      console.warn(`[tavren-mail][domain-send] a sent letter can't be marked: ${(error as Error).name}`);
      return false;
    }
  }

  /** The mark is there before the letter leaves: on a disk that fills up meanwhile it can still get its name. */
  function prepareMark(path: string) {
    const prepared = `${path}.leaving`;
    const isThere = attempt(() => {
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      writeFileAtomicallySync(prepared, '', { mode: 0o600 });
    });
    return {
      set: (): boolean =>
        isThere &&
        attempt(() => {
          renameSync(prepared, path);
          flushFolderSync(folder);
        }),
      drop: (): boolean => !isThere || attempt(() => rmSync(prepared, { force: true })),
    };
  }

  /** The mail engine refuses these by itself, and has no part in this send. */
  function engineRefusalOf(accountId: AccountId, draftId: string) {
    const state = letters.stateOf(accountId, draftId);
    if (state === 'scheduled') return refuse(describeRejection({ fate: 'stopped', cause: 'scheduled' }, 'idle'));
    const mayHaveLeft = state === 'uncertain' || letters.wasHandedOver(accountId, draftId);
    return mayHaveLeft ? ({ ...refuse(MAY_HAVE_LEFT), refusal: 'may_have_left' } as const) : undefined;
  }

  return async function leave(
    letter: DomainSendComposeRequest,
    send: SendFromDomain,
  ): Promise<DomainSendComposeResult> {
    const { accountId, draftId } = letter;
    if (!accountId || !draftId) return NAMELESS;
    if (eraseSendBarrierHeld()) return refuse(ERASING);
    const refusal = letters.refusalOf('send', accountId, draftId);
    if (refusal === 'not_confirmed') return ENDED;
    if (refusal) return refuse(describeRejection({ fate: 'stopped', cause: refusal }, 'idle'));
    const engineRefusal = engineRefusalOf(accountId, draftId);
    if (engineRefusal) return engineRefusal;
    const id = `domain:${draftId}`;
    const stop = letters.begin(accountId, draftId, 'leaving');
    const mark = prepareMark(markOf(accountId, draftId));
    try {
      let isRefused = false;
      const result = await send(async () => {
        isRefused = !outbox.keepDomainLetter(id, letter);
        return !isRefused;
      });
      if (isRefused) return UNRECORDED;
      const isMarked = result.ok && mark.set();
      if (isMarked) letters.end(accountId, draftId, 'sent');
      // Without its mark the record in the outbox keeps it from being sent twice.
      outbox.settle(id, result.ok && !isMarked ? UNCLEAR : outcomeOf(result), false);
      return result;
    } finally {
      mark.drop();
      stop();
    }
  };
}

const UNCLEAR: SendOutcome = { fate: 'uncertain', cause: DOUBTS.noAnswer };

function outcomeOf(result: DomainSendComposeResult): SendOutcome {
  if (result.ok) return { fate: 'sent' };
  return result.outcome === 'unknown' ? UNCLEAR : { fate: 'refused', cause: 'domain_send', detail: result.error };
}
