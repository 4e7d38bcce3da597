/**
 * What follows a send: one copy of the letter in the server's Sent folder, and nothing left in Drafts. Until the server has
 * the copy, the folder shows the letter that is here. Each step may be repeated.
 */
import type { ImapFlow } from 'imapflow';
import { ask, deleteMessages, search, toSequenceSet } from '../server/mailboxCommands.ts';
import type { ServerCopy } from '../store/types.ts';
import { ServerFailure, type AccountSession, type Engine } from '../types.ts';
import { isAnswer, type Attempts } from './attempts.ts';
import { DELIVERY_MS, type Drafts } from './drafts.ts';
import { generationOf, LONG_BYTES, type DraftCopy } from './draftsFolder.ts';
import type { Journal, Submission } from './journal.ts';
import type { WaitingCopies } from './waitingCopies.ts';

export interface FilingPorts {
  engine: Engine;
  drafts: Drafts;
  journal: Journal;
  waitingCopies: WaitingCopies;
  attempts: Attempts;
}

interface FiledLetter {
  accountId: string;
  copy: ServerCopy;
  looks: number;
}

export type Filing = ReturnType<typeof createFiling>;

/** Some providers put what is sent into Sent themselves, and some of them late. Each look comes four times later. */
const FIRST_LOOK_MS = 15_000;
const LOOKS = 3;
const MOST_COPIES = 20;

const nameOf = (draftId: string) => `letter ${draftId}`;

/** The copies in the open mailbox. */
export async function findLetter(client: ImapFlow, messageId: string): Promise<number[]> {
  const uids = await search(client, { header: { 'message-id': messageId } });
  if (uids.length === 0) return [];
  // Some servers find what nobody has asked for.
  const rows = await client.fetchAll(toSequenceSet(uids.slice(-MOST_COPIES)), { envelope: true }, { uid: true });
  return rows.filter(({ envelope }) => envelope?.messageId === messageId).map(({ uid }) => uid);
}

export function createFiling({ engine, drafts, journal, waitingCopies, attempts }: FilingPorts) {
  const { store, publish, steadyNow } = engine;
  const startedMs = steadyNow();
  /** By draft, when the line broke over which its letter went up. */
  const brokenMs = new Map<string, number>();
  /** What was put into Sent from here, by Message-ID. */
  const filedLately = new Map<string, FiledLetter>();

  const show = (accountId: string): Promise<void> =>
    waitingCopies.show(accountId, 'sent', () =>
      journal
        .unfinished(accountId)
        .filter(({ state, has_message }) => state !== 'filed' && has_message)
        .map(({ draft_id: draftId }) => ({
          name: nameOf(draftId),
          source: () => journal.get(accountId, draftId)?.rfc822,
          older: [],
        })),
    );

  /** The copy in Sent, whoever has put it there. Nothing as long as one may still arrive over a broken line. */
  async function file(session: AccountSession, letter: Submission, name: string): Promise<ServerCopy | undefined> {
    const { account_id: accountId, draft_id: draftId, message_id_header: messageId, rfc822, submitted_at_ms } = letter;
    const path = await session.pathOfRole('sent');
    const put = async (client: ImapFlow): Promise<ServerCopy | undefined> => {
      const uidValidity = generationOf(client);
      const [found] = await findLetter(client, messageId);
      if (found !== undefined) return { path, uidValidity, uid: found };
      if (!rfc822) throw new ServerFailure('refused', 'refused: the letter itself is lost');
      const waitMs = (brokenMs.get(name) ?? startedMs) + DELIVERY_MS - steadyNow();
      if (letter.state === 'filing' && waitMs > 0) {
        attempts.rest(accountId, name, waitMs);
        return undefined;
      }
      journal.setState(accountId, draftId, 'filing');
      const append = () => client.append(path, rfc822, ['\\Seen'], new Date(submitted_at_ms));
      const { uid = 0 } = await ask(client, append).catch((error: unknown) => {
        if (isAnswer(error)) journal.setState(accountId, draftId, 'accepted');
        throw error;
      });
      // Without UIDPLUS the library guesses.
      const isTold = client.capabilities.has('UIDPLUS');
      const copy = { path, uidValidity, uid: isTold ? uid : ((await findLetter(client, messageId))[0] ?? 0) };
      filedLately.set(messageId, { accountId, copy, looks: 0 });
      attempts.rest(accountId, `second ${messageId}`, FIRST_LOOK_MS);
      return copy;
    };
    return session.withImap(put, path, (rfc822?.length ?? 0) > LONG_BYTES);
  }

  async function finish(session: AccountSession, draftId: string, name: string): Promise<void> {
    const accountId = session.config.account_id;
    let letter = journal.get(accountId, draftId)!;
    if (letter.state !== 'filed') {
      try {
        const copy = await file(session, letter, name);
        if (!copy) return;
        await waitingCopies.settle(accountId, name, copy);
        letter = { ...letter, state: 'filed', sent_append_ref: `${copy.uidValidity}/${copy.uid} ${copy.path}` };
        journal.record(letter);
      } catch (error) {
        if (!isAnswer(error)) brokenMs.set(name, steadyNow());
        else if (journal.stateOf(accountId, draftId) !== 'filing')
          journal.record({ ...letter, state: 'filing_failed' });
        throw error;
      }
    }
    // A draft saved under this id after the send is another text, and the user's.
    const isReused = drafts.get(accountId, draftId) !== undefined;
    if (!isReused) await drafts.removeSent(session, draftId, JSON.parse(letter.copies_json) as DraftCopy[]);
    journal.record({ ...letter, state: 'done', rfc822: null, copies_json: '[]' });
  }

  /** Takes our copy away where another one of the letter has come. */
  async function lookForSecond(session: AccountSession, messageId: string, letter: FiledLetter): Promise<void> {
    const { accountId, copy } = letter;
    const isDouble = await session.withImap(async (client) => {
      const uids = await findLetter(client, messageId);
      const hasSecond = uids.length > 1 && uids.includes(copy.uid);
      if (hasSecond) await deleteMessages(client, [copy.uid]);
      return hasSecond;
    }, copy.path);
    letter.looks++;
    if (!isDouble && letter.looks < LOOKS) {
      return attempts.rest(accountId, `second ${messageId}`, FIRST_LOOK_MS * 4 ** letter.looks);
    }
    filedLately.delete(messageId);
    if (!isDouble) return;
    // In this order the letter does not leave the list.
    await session.synchronise(copy.path);
    publish(store.removeCopies({ accountId, path: copy.path }, [copy.uid]));
  }

  return {
    show,

    /** Brings every letter of the account as far as the server lets it. */
    async finish(session: AccountSession): Promise<void> {
      const accountId = session.config.account_id;
      await show(accountId);
      for (const { draft_id: draftId } of journal.unfinished(accountId)) {
        const name = nameOf(draftId);
        await attempts.run(session, name, () => finish(session, draftId, name));
      }
      for (const [messageId, letter] of filedLately) {
        if (letter.accountId !== accountId) continue;
        await attempts.run(session, `second ${messageId}`, () => lookForSecond(session, messageId, letter));
      }
    },
  };
}
