/** The answers to invitations that this window is sending. Each goes on while its writer reads other mail. */
import type { RsvpResponse } from '../../../pim/rsvpIcs.ts';
import { createStore } from '../../createStore.ts';
import { toasts } from '../../toast/toasts.ts';

export type InviteAnswer =
  | { kind: 'sending'; response: RsvpResponse }
  | { kind: 'sent'; text: string }
  | { kind: 'failed'; text: string };

export function createInviteAnswers(tellFailure: (text: string) => unknown = toasts.danger) {
  const { snapshot, subscribe, set } = createStore<ReadonlyMap<string, InviteAnswer>>(new Map());
  const shown = new Set<string>();

  function change(invitation: string, answer?: InviteAnswer): void {
    const next = new Map(snapshot());
    next.delete(invitation);
    if (answer) next.set(invitation, answer);
    set(next);
  }
  const isSending = (invitation: string) => snapshot().get(invitation)?.kind === 'sending';

  return {
    snapshot,
    subscribe,

    /** Whoever clicks twice means one answer. */
    async give(
      invitation: string,
      { response, title }: { response: RsvpResponse; title: string },
      send: () => Promise<Exclude<InviteAnswer, { kind: 'sending' }>>,
    ): Promise<void> {
      if (isSending(invitation)) return;
      change(invitation, { kind: 'sending', response });
      const outcome = await send();
      change(invitation, shown.has(invitation) ? outcome : undefined);
      if (outcome.kind === 'failed' && !shown.has(invitation)) tellFailure(`“${title}”: ${outcome.text}`);
    },

    /** Returns what is to be called when the invitation leaves the screen. What was said there is not said again. */
    show(invitation: string): () => void {
      shown.add(invitation);
      return () => {
        shown.delete(invitation);
        if (!isSending(invitation)) change(invitation);
      };
    },
  };
}

export const inviteAnswers = createInviteAnswers();
