/**
 * The letter that is open in this window, if there is one, whatever covers it for the moment. It opens the next one when
 * the window allows it, and says so when it can't.
 */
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

export interface OpenLetter {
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

const ENDED_ELSEWHERE = {
  sent: 'This message was sent from another window.',
  discarded: 'This draft was discarded in another window.',
};

export function createLetterDesk(ports: LetterDeskPorts, firstFacts: ComposerFacts) {
  const { host = hostOfPage, bridge, isPlatformSend, rememberSender } = ports;
  const { snapshot, subscribe, set } = createStore<OpenLetter | null>(null);
  let facts = firstFacts;

  function start(opening: Opening): void {
    // It was sent, or nobody has written in it.
    snapshot()?.session.leave();
    host.attach(opening.draftId);
    let openId = opening.draftId;
    const session = createComposerSession(
      {
        ...ports,
        onDirty: (draftId) => host.markDirty(draftId),
        onRenamed(draftId) {
          openId = draftId;
          host.rename(draftId);
        },
        onClosed(elsewhere) {
          if (snapshot()?.session !== session) return;
          set(null);
          if (elsewhere) toasts.info(ENDED_ELSEWHERE[elsewhere]);
          ports.onClosed?.();
          host.detach(openId);
        },
      },
      opening,
      facts,
    );
    const sending = createLetterSending({ bridge, session, isPlatformSend, rememberSender });
    host.setReviewHandler(
      () => void sending.review(),
      () => session.blocker() === null,
    );
    host.setResumeHandler(() => void resume(session));
    set({ opening, session, sending });
    void session.lookForRest();
  }

  /** Puts the open letter away for the one that waits. */
  async function resume(session: ComposerSession): Promise<void> {
    if (session.hasUnsaved() && !(await session.save())) return host.resurfaceQueued();
    const next = host.takeQueued();
    if (!next) return;
    host.detach(session.snapshot().draft.draftId);
    open(next.mode, next.coming);
  }

  function open(mode: ComposeMode, coming?: ComingFiles): void {
    const account = resolveComposeAccount(mode, ports.activeAccountId());
    if (!account.ok) return void toasts.danger(composeAccountProblemMessage(account.reason));
    const draftId = mode.kind === 'draft' ? mode.draftId : newDraftId();
    // The letter is open already.
    if (snapshot()?.session.snapshot().draft.draftId === draftId) return;
    if (host.considerIncoming(draftId, mode, coming) === 'hold') return;
    try {
      start({ mode, draftId, accountId: account.accountId, coming });
    } catch (error) {
      host.detach(draftId);
      const why = error instanceof Error ? error.message : String(error);
      toasts.danger(`The message was not opened: ${why}`);
    }
  }

  return {
    snapshot,
    subscribe,
    open,
    /** For a letter that was begun in another window. */
    takeOver: (mode: ComposeMode & { kind: 'draft' }) =>
      start({ mode, draftId: mode.draftId, accountId: mode.accountId, isHandedOver: true }),

    /** Puts a letter of an earlier run in the place of the open one, which goes to Drafts when there are words in it. */
    async restore(): Promise<void> {
      const letter = snapshot();
      const opening = letter?.session.restorableMode();
      if (!letter || !opening) return;
      if (letter.session.hasUnsaved() && !(await letter.session.save())) return;
      start(opening);
      host.markDirty();
    },

    know(next: ComposerFacts): void {
      facts = next;
      snapshot()?.session.know(next);
    },
  };
}
