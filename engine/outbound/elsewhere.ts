/**
 * What other devices have done with a letter between its confirmation and the moment in which it is to leave: they may have
 * sent it, changed it or thrown it away. So may this program itself, before its files were brought back from a copy.
 */
import { TOUCHED_ELSEWHERE, WAS_SENT_ALREADY } from '../../src/engine/tasks.ts';
import { within } from '../server/imapClient.ts';
import { latestMessages } from '../server/mailboxCommands.ts';
import { ServerFailure, type AccountSession, type Engine } from '../types.ts';
import type { Drafts } from './drafts.ts';
import { draftStamp } from './draftsFolder.ts';
import { findLetter } from './filing.ts';
import { completed, readOutgoing } from './outgoing.ts';
import { textOf } from './verdict.ts';

interface WaitingLetter {
  draftId: string;
  source: Buffer;
  fromIdentity: string | null | undefined;
}

const ASK_WITHIN_MS = 20_000;
/** Some servers read every message for such a search. */
const SEARCH_WITHIN_MS = 8000;
/** A letter does not wait for longer where mail can be sent and not be read. */
const PATIENCE_MS = 5 * 60_000;
const TRY_WITHIN_MS = 60_000;
const CHANGED_HERE = 'it was changed here meanwhile';

export type Elsewhere = ReturnType<typeof createElsewhere>;

export function createElsewhere({ after, steadyNow }: Pick<Engine, 'after' | 'steadyNow'>, drafts: Drafts) {
  /** By letter, since when the server has not said what became of it. */
  const unansweredMs = new Map<string, number>();

  async function isInSent(session: AccountSession, messageId: string): Promise<boolean> {
    const path = await session.pathOfRole('sent');
    return session.withImap(async (client) => {
      const latest = await latestMessages(client);
      if (latest.some(({ envelope }) => envelope?.messageId === messageId)) return true;
      const found = within(SEARCH_WITHIN_MS, findLetter(client, messageId), client.host).catch(() => []);
      return (await found).length > 0;
    }, path);
  }

  async function findRefusal(session: AccountSession, { draftId, source, fromIdentity }: WaitingLetter) {
    const accountId = session.config.account_id;
    const read = readOutgoing(completed(source, fromIdentity || session.config.email, draftStamp(draftId)));
    const messageId = read.ok ? read.outgoing.messageIdHeader : '';
    // Of one that was never saved here nobody can have taken the draft away.
    const isUntouched =
      !drafts.isKnown(accountId, draftId) || (await unlessRefused(drafts.isUntouched(session, draftId), true));
    // Last: a slow search holds up what comes after it.
    if (messageId && (await unlessRefused(isInSent(session, messageId), false))) return WAS_SENT_ALREADY;
    return isUntouched ? undefined : TOUCHED_ELSEWHERE;
  }

  return {
    /** Why the letter is not to leave now. What was touched lies in Drafts again. */
    async refusalOf(session: AccountSession, letter: WaitingLetter): Promise<string | undefined> {
      const accountId = session.config.account_id;
      const { draftId, source, fromIdentity } = letter;
      const key = `${accountId}\0${draftId}`;
      const wasChangedHere = drafts.follow(accountId, draftId);
      try {
        const refusal = await within(ASK_WITHIN_MS, findRefusal(session, letter), session.config.imap.host);
        unansweredMs.delete(key);
        // What the user does here counts, and the letter is no longer the one that was looked for.
        if (wasChangedHere()) return CHANGED_HERE;
        if (refusal === TOUCHED_ELSEWHERE) await drafts.bringBack(accountId, draftId, source, fromIdentity || null);
        return refusal;
      } catch (error) {
        const sinceMs = unansweredMs.get(key) ?? steadyNow();
        unansweredMs.set(key, sinceMs);
        if (wasChangedHere()) return CHANGED_HERE;
        if (steadyNow() - sinceMs < PATIENCE_MS) return textOf(error);
        // Should the letter not get away either, there may be no network at all, and a later try asks anew.
        after(TRY_WITHIN_MS, () => unansweredMs.delete(key));
        return undefined;
      }
    },
  };
}

/** A server that has no such folder, or cannot search, says nothing about the letter. */
async function unlessRefused<Answer>(answer: Promise<Answer>, otherwise: Answer): Promise<Answer> {
  try {
    return await answer;
  } catch (error) {
    if (error instanceof ServerFailure && (error.kind === 'refused' || error.kind === 'not_found')) return otherwise;
    throw error;
  }
}
