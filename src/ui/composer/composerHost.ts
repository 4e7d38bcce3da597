/**
 * Guards the one letter of a window that is being written. Untouched, it makes way for the next. While it has to stay in
 * sight, the next waits behind a notice, with the words that were typed for it. Unless it is chosen there, it comes as what
 * comes by itself. Nothing here can send.
 */
import { useEffect } from 'react';
import { claimFocus, NO_CLAIM, type FocusClaim } from '../focus.ts';
import { toasts } from '../toast/toasts.ts';
import { requestCompose } from './composeBus.ts';
import type { ComingFiles, ComposeMode } from './draft.ts';
import type { TypedWords } from './typedAhead.ts';

export type CollisionVerdict = 'adopt' | 'hold';

/** A letter that waits for the open one. */
export interface HeldRequest {
  mode: ComposeMode;
  coming?: ComingFiles | undefined;
  typed?: TypedWords | undefined;
}

const ORPHANED = 'The next message could not be opened. Choose Compose to start it again.';

export type ComposerHost = ReturnType<typeof createComposerHost>;

export function createComposerHost(request: typeof requestCompose = requestCompose, notices = toasts) {
  let session: { draftId: string; dirty: boolean } | null = null;
  let queued: HeldRequest | null = null;
  let reviewHandler: (() => void) | null = null;
  let canSend: (() => boolean) | null = null;
  let resumeHandler: (() => void) | null = null;
  let collisionToastId: string | null = null;
  let claim = NO_CLAIM;

  function dismissToast(): void {
    if (collisionToastId !== null) notices.dismiss(collisionToastId);
    collisionToastId = null;
  }

  function showToast(): void {
    dismissToast();
    claim = NO_CLAIM;
    collisionToastId = notices.info('A draft is still open.', {
      durationMs: Infinity,
      action: {
        label: 'Save it and open the new one',
        run() {
          collisionToastId = null;
          claim = claimFocus();
          resumeHandler?.();
        },
      },
    });
  }

  function takeQueued(): HeldRequest | null {
    dismissToast();
    const next = queued;
    queued = null;
    return next;
  }

  /** A later one takes its place. With words in it, it comes in a bar instead of going. */
  function makeWait(next: HeldRequest | null): void {
    const former = queued;
    queued = next;
    if (former?.typed?.words) setTimeout(deliver, 0, former, NO_CLAIM);
  }

  const deliver = ({ mode, coming, typed }: HeldRequest, by: FocusClaim) =>
    request(mode, coming, by, typed?.words) || notices.danger(ORPHANED);

  return {
    takeQueued,

    /** Attaching the open letter again does not make it an untouched one. */
    attach(draftId: string): void {
      if (session?.draftId !== draftId) session = { draftId, dirty: false };
    },

    /** The open letter goes on under another id. */
    rename(draftId: string): void {
      if (session) session.draftId = draftId;
    },

    /** The letter is closed. What waited for it opens now. */
    detach(draftId: string): void {
      if (session?.draftId !== draftId) return;
      session = null;
      reviewHandler = canSend = resumeHandler = null;
      const next = takeQueued();
      if (next) deliver(next, claim);
    },

    markDirty(draftId?: string): void {
      if (session) session.dirty = true;
      // A key may be pressed before the letter's view has told of itself.
      else if (draftId !== undefined) session = { draftId, dirty: true };
    },

    /** Whether the open letter would keep the next one waiting. */
    isWritten: (): boolean => session?.dirty === true,

    /** What Ctrl+Enter does, and whether it may. */
    setReviewHandler(handler: (() => void) | null, isReady: (() => boolean) | null = null): void {
      reviewHandler = handler;
      canSend = handler && isReady;
    },

    /** Puts the open letter away for the next one. */
    setResumeHandler(handler: (() => void) | null): void {
      resumeHandler = handler;
    },

    considerIncoming(draftId: string, mode: ComposeMode, coming?: ComingFiles, typed?: TypedWords): CollisionVerdict {
      if (session && session.draftId !== draftId && session.dirty) {
        makeWait({ mode, coming, typed });
        showToast();
        return 'hold';
      }
      if (session?.draftId !== draftId) {
        session = { draftId, dirty: false };
        makeWait(null);
      }
      return 'adopt';
    },

    hasWaitingWords: (): boolean => Boolean(queued?.typed?.words),

    /** The window is about to go, and the words are safe only in a letter. */
    deliverWaitingWords(): void {
      const next = queued?.typed?.words && takeQueued();
      if (next) deliver(next, NO_CLAIM);
    },

    /** The open letter could not be put away: the next one goes on waiting, also with what was typed since. */
    resurfaceQueued(typed: TypedWords = { words: '' }): void {
      if (!queued) return;
      typed.words = (queued.typed?.words ?? '') + typed.words;
      queued = { ...queued, typed };
      showToast();
    },

    requestNewCompose: (): boolean => request({ kind: 'new' }),

    pressReview(): boolean {
      if (!reviewHandler || canSend?.() !== true) return false;
      reviewHandler();
      return true;
    },
  };
}

export const composerHost = createComposerHost();

/** What lies over the letter has a Ctrl+Enter of its own. */
const OVER_LETTERS = '[aria-modal="true"], .tavren-peek';

/** Ctrl+Enter opens the review of the open letter from anywhere beside it. It never sends. */
export function useComposerHostHotkeys(host: ComposerHost = composerHost): void {
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey) || document.querySelector(OVER_LETTERS)) return;
      if (!host.pressReview()) return;
      // The editor would begin a new line.
      event.preventDefault();
      event.stopPropagation();
    };
    document.addEventListener('keydown', press, true);
    return () => document.removeEventListener('keydown', press, true);
  }, [host]);
}
