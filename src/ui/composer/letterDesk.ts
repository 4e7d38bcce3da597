/**
 * The letter that is open in this window, if there is one, whatever covers it for the moment. It opens the next one when
 * the window allows it, and says so when it can't.
 */
import type { DraftNews } from '../../../bridge/compose.ts';
import type { ComposerDraftSnapshot } from '../../shared/compose/draftSnapshot.ts';
import { createStore } from '../createStore.ts';
import { toasts } from '../toast/toasts.ts';
import { composerHost as hostOfPage, type ComposerHost } from './composerHost.ts';
import {
  createComposerSession,
  type ComposerFacts,
  type ComposerSession,
  type ComposerSessionPorts,
  type Opening,
} from './composerSession.ts';
import type { ComingFiles, ComposeMode } from './draft.ts';
import { createLetterSending, type LetterSending, type LetterSendingPorts } from './letterSending.ts';
import { newDraftId } from './model/seedDraft.ts';
import { composeAccountProblemMessage, resolveComposeAccount } from './model/sendingMailbox.ts';
import { composeModeFromSnapshot, pickRestorableJournal } from './model/snapshots.ts';
import { isSendUnderWay } from './send/sendGate.ts';

export interface OpenLetter {
  /** Another one for each letter that this window opens. */
  key: string;
  opening: Opening;
  session: ComposerSession;
  sending: LetterSending;
}

export interface LetterDeskPorts
  extends Omit<ComposerSessionPorts, 'onDirty' | 'onRenamed' | 'onClosed'>, Omit<LetterSendingPorts, 'session'> {
  host?: ComposerHost;
  /** The mailbox that a new letter leaves from. */
  activeAccountId(): string | null;
  onClosed?(): void;
}

export type LetterDesk = ReturnType<typeof createLetterDesk>;

export const restText = ({ subject }: ComposerDraftSnapshot): string =>
  `There is an unsaved draft from a previous session: “${subject.trim() || '(no subject)'}”.`;

const ENDED_ELSEWHERE = {
  sent: 'This message has been sent.',
  discarded: 'This draft was discarded, or moved to another mailbox, in another window.',
};

export function createLetterDesk(ports: LetterDeskPorts, firstFacts: ComposerFacts) {
  const { host = hostOfPage } = ports;
  const { snapshot, subscribe, set } = createStore<OpenLetter | null>(null);
  let facts = firstFacts;
  let lastNumber = 0;
  /** What an earlier run left behind and the user does not want now. */
  const declined = new Set<string>();
  let restToastId: string | undefined;

  function begin(opening: Opening): OpenLetter {
    const session = createComposerSession(
      {
        ...ports,
        onDirty: (draftId) => host.markDirty(draftId),
        onRenamed: (draftId) => host.rename(draftId),
        onClosed(elsewhere) {
          if (snapshot()?.session !== session) return;
          set(null);
          if (elsewhere) toasts.info(ENDED_ELSEWHERE[elsewhere]);
          ports.onClosed?.();
          // What waited for it opens now.
          host.detach(session.snapshot().draft.draftId);
        },
      },
      opening,
      facts,
    );
    const sending = createLetterSending({ ...ports, session });
    return { key: `letter-${++lastNumber}`, opening, session, sending };
  }

  /** In the place of one that nobody has written in, or that is put away. */
  function show(letter: OpenLetter): void {
    const { session, sending, opening } = letter;
    snapshot()?.session.leave();
    host.attach(opening.draftId);
    if (!session.isPristine()) host.markDirty();
    host.setReviewHandler(
      () => void sending.review(),
      () => session.blocker() === null,
    );
    host.setResumeHandler(
      () => void sending.closeLetter().then(host.resurfaceQueued),
      () => sending.pending.snapshot().phase !== 'idle',
    );
    sending.pending.subscribe(() => snapshot() === letter && host.resurfaceQueued());
    set(letter);
    void session.lookForRest(declined);
  }

  const beginKept = (draft: ComposerDraftSnapshot) => {
    const mode = composeModeFromSnapshot(draft);
    return begin({ mode, draftId: draft.draftId, accountId: draft.accountId, kept: draft });
  };

  /** In the place of the open letter, which goes to Drafts when there are words in it. */
  async function restore(draft: ComposerDraftSnapshot): Promise<void> {
    if (restToastId !== undefined) toasts.dismiss(restToastId);
    const { session, sending } = snapshot() ?? {};
    if (session?.snapshot().isHeld) return sending?.closeLetter();
    // Two versions of one draft were written on: both stay.
    if (session?.snapshot().draft.draftId === draft.draftId && !session.isPristine()) session.startAnew();
    if (session && !(await session.putAway())) return;
    const letter = beginKept(draft);
    show(letter);
    void letter.session.keep();
    void letter.session.save();
  }

  return {
    snapshot,
    subscribe,

    open(mode: ComposeMode, coming?: ComingFiles): void {
      const account = resolveComposeAccount(mode, ports.activeAccountId());
      if (!account.ok) return void toasts.danger(composeAccountProblemMessage(account.reason));
      const draftId = mode.kind === 'draft' ? mode.draftId : newDraftId();
      const present = snapshot();
      // The letter is open already.
      if (present?.session.snapshot().draft.draftId === draftId) return;
      let letter: OpenLetter;
      try {
        const kept = mode.kind === 'draft' ? mode.unsaved : undefined;
        letter = begin({ mode, draftId, accountId: account.accountId, coming, ...(kept && { kept }) });
      } catch (error) {
        const why = error instanceof Error ? error.message : String(error);
        return void toasts.danger(`The message was not opened: ${why}`);
      }
      // Its outcome has to be seen, whether or not a word was written.
      if (present && isSendUnderWay(present.sending.snapshot())) host.markDirty();
      if (host.considerIncoming(draftId, mode, coming) === 'adopt') show(letter);
    },

    /** For a letter that was begun in another window. */
    takeOver: (draft: ComposerDraftSnapshot) => show(beginKept(draft)),

    /** Tells of a letter that an earlier run could not put away. */
    async offerRest(): Promise<void> {
      const answer = await ports.desk.keptDrafts().catch(() => ({ ok: false }) as const);
      const draft = answer.ok && pickRestorableJournal('', Date.now(), answer.drafts);
      // An open letter offers it for itself.
      if (!draft || snapshot()) return;
      const action = { label: 'Restore it', run: () => void restore(draft) };
      restToastId = toasts.info(restText(draft), { durationMs: Infinity, action });
    },

    async restoreRest(): Promise<void> {
      const draft = snapshot()?.session.snapshot().restorable;
      if (draft) await restore(draft);
    },

    declineRest(): void {
      const { session } = snapshot() ?? {};
      const draft = session?.snapshot().restorable;
      if (draft) declined.add(draft.draftId);
      session?.declineRest();
    },

    hear(news: DraftNews): void {
      const { session, sending } = snapshot() ?? {};
      if (news.kind !== 'decided') session?.hear(news);
      else if (session?.snapshot().draft.draftId === news.draftId) sending?.decide(news.how);
    },

    /** Whether a confirmed letter would be lost sight of with this window. */
    isHolding: (): boolean => {
      const { sending } = snapshot() ?? {};
      return (
        sending !== undefined && (sending.pending.snapshot().phase !== 'idle' || isSendUnderWay(sending.snapshot()))
      );
    },

    know(next: ComposerFacts): void {
      facts = next;
      snapshot()?.session.know(next);
    },
  };
}
