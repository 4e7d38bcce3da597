/**
 * What each letter is doing, from its first word until it is sent or discarded. Windows, outbox and locks read it here;
 * what may be done with a letter follows by `letterRules.ts`. What has to outlive the program lies with those who keep it,
 * and is read there each time. A letter is one draft of one mailbox.
 */
import { IPC } from '../../../bridge/channels.ts';
import type { DraftNews } from '../../../bridge/compose.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { AppWindow, PageContents } from '../../runtime/desktop.ts';
import { draftLockKey } from '../../shared/sending/draftIds.ts';
import { hasEnded, refusalOf, type Deed, type LetterState } from './letterRules.ts';

export interface LettersPorts {
  windows(): readonly Pick<AppWindow, 'contents'>[];
  /**
   * Whether the engine has begun to hand the letter to a mail server, by its journal of sends; undefined when nobody can say.
   */
  wasHandedOver(accountId: AccountId, draftId: string): boolean | undefined;
  /** Whether a mail server has taken it, by the same journal. */
  wasTaken?(accountId: AccountId, draftId: string): boolean;
}

/** What a keeper of letters knows of one; undefined when it says nothing. */
type Place = (accountId: AccountId, draftId: string) => LetterState | undefined;

/** Hears when a letter is out of its writer's hands. */
type Follower = (accountId: AccountId, draftId: string, state: 'sent' | 'discarded' | 'scheduled') => void;

export type Letters = ReturnType<typeof createLetters>;

export function createLetters({ windows, wasHandedOver, wasTaken = () => false }: LettersPorts) {
  /** Since the start. */
  const ended = new Map<string, 'sent' | 'discarded'>();
  /** Since the start: which a person has opened to write on. */
  const written = new Set<string>();
  const underWay = new Map<string, { doing: 'leaving' | 'discarding' }>();
  /** No mail server has taken these, by the engine's answer. On a full disk its journal can't say so. */
  const unsent = new Set<string>();
  const held = new Map<string, 'counting_down' | 'due'>();
  /** By the engine's last word. */
  let scheduled = new Set<string>();
  const places: Place[] = [];
  const followers: Follower[] = [];

  function stateOf(accountId: AccountId, draftId: string): LetterState {
    const key = draftLockKey(accountId, draftId);
    const known = ended.get(key) ?? underWay.get(key)?.doing ?? held.get(key);
    if (known) return known;
    if (scheduled.has(key)) return 'scheduled';
    const states = places.map((place) => place(accountId, draftId)).filter((state) => state !== undefined);
    // A record of before it left may still be there.
    return states.includes('sent') ? 'sent' : (states[0] ?? 'written');
  }

  const isLeaving = (accountId: AccountId, draftId: string) =>
    underWay.get(draftLockKey(accountId, draftId))?.doing === 'leaving';

  function tell(news: DraftNews, except?: PageContents): void {
    for (const { contents } of windows()) {
      if (contents !== except && !contents.isDestroyed()) contents.send(IPC.composeDraftNews, news);
    }
  }

  function announce(...letter: Parameters<Follower>): void {
    for (const follower of followers) {
      try {
        follower(...letter);
      } catch (error) {
        // The letter is on its way all the same, and nobody may hear anything else.
        console.error('[tavren-mail][letters] what was left of a letter could not be cleared away', error);
      }
    }
  }

  /**
   * Windows that show the letter hear once that it stays as it is, and once that it may be changed again: each takes what was
   * written before the first for a part of what leaves.
   */
  function changeHold(accountId: AccountId, draftId: string, change: () => void, page?: PageContents): void {
    const isFixed = () => isLeaving(accountId, draftId) || held.has(draftLockKey(accountId, draftId));
    const wasFixed = isFixed();
    change();
    if (isFixed() !== wasFixed) tell({ kind: 'held', draftId, isHeld: !wasFixed }, page);
  }

  return {
    stateOf,
    isLeaving,
    wasHandedOver: (accountId: AccountId, draftId: string): boolean | undefined =>
      unsent.has(draftLockKey(accountId, draftId)) ? false : wasHandedOver(accountId, draftId),
    wasTaken,
    noteUnsent: (accountId: AccountId, draftId: string): void => void unsent.add(draftLockKey(accountId, draftId)),
    /** What was heard of its latest send since the start. */
    answerOf(accountId: AccountId, draftId: string): 'sent' | 'unsent' | undefined {
      const key = draftLockKey(accountId, draftId);
      if (ended.get(key) === 'sent') return 'sent';
      return unsent.has(key) ? 'unsent' : undefined;
    },
    tell,
    /** Undefined when it may be done. */
    refusalOf: <Wanted extends Deed>(deed: Wanted, accountId: AccountId, draftId: string) =>
      refusalOf(deed, stateOf(accountId, draftId)),
    /** Whether a letter of the mailbox can still be taken back, or is leaving. */
    isAnyConfirmed(accountId: AccountId): boolean {
      const mailbox = draftLockKey(accountId, '');
      const leaving = [...underWay].filter(([, { doing }]) => doing === 'leaving').map(([key]) => key);
      return [...leaving, ...held.keys()].some((key) => key.startsWith(mailbox));
    },

    isAnyLeaving: (): boolean => [...underWay.values()].some(({ doing }) => doing === 'leaving'),

    noteWriting: (accountId: AccountId, draftId: string): void => void written.add(draftLockKey(accountId, draftId)),
    /** Whether an agent that composed the letter may no longer save or send it: its words are not those of the letter. */
    isTakenFromAgent: (accountId: AccountId, draftId: string): boolean =>
      written.has(draftLockKey(accountId, draftId)) || hasEnded(stateOf(accountId, draftId)),

    /** For those who keep letters across starts. */
    lookIn: (place: Place): void => void places.push(place),
    follow: (follower: Follower): void => void followers.push(follower),

    /** Only after nobody refused it. Until the returned function is called, the letter does nothing else. */
    begin(accountId: AccountId, draftId: string, doing: 'leaving' | 'discarding'): () => void {
      const key = draftLockKey(accountId, draftId);
      const turn = { doing };
      if (doing === 'leaving') unsent.delete(key);
      changeHold(accountId, draftId, () => underWay.set(key, turn));
      return () =>
        changeHold(accountId, draftId, () => {
          if (underWay.get(key) === turn) underWay.delete(key);
        });
    },

    /** A page lets it count down, or is about to send it. */
    hold(accountId: AccountId, draftId: string, state: 'counting_down' | 'due', page: PageContents): void {
      changeHold(accountId, draftId, () => held.set(draftLockKey(accountId, draftId), state), page);
    },
    release(accountId: AccountId, draftId: string, page: PageContents): void {
      changeHold(accountId, draftId, () => held.delete(draftLockKey(accountId, draftId)), page);
    },

    /** Nobody may save or send it any more. What was sent stays sent, also when a copy of it is thrown away later. */
    end(accountId: AccountId, draftId: string, how: 'sent' | 'discarded'): void {
      const key = draftLockKey(accountId, draftId);
      const before = ended.get(key);
      if (before === 'sent' || before === how) return;
      ended.set(key, how);
      tell({ kind: 'ended', accountId, draftId, how });
      announce(accountId, draftId, how);
    },

    /** The engine keeps it, and sends it at its time. */
    schedule(accountId: AccountId, draftId: string): void {
      scheduled.add(draftLockKey(accountId, draftId));
      announce(accountId, draftId, 'scheduled');
    },
    unschedule: (accountId: AccountId, draftId: string): void =>
      void scheduled.delete(draftLockKey(accountId, draftId)),
    /** The engine has told its whole schedule. */
    hearSchedule(sends: readonly { account_id: AccountId; draft_id: string; state: string }[]): void {
      const waiting = sends.filter(({ state }) => state === 'scheduled' || state === 'sending');
      scheduled = new Set(waiting.map(({ account_id, draft_id }) => draftLockKey(account_id, draft_id)));
    },
  };
}
