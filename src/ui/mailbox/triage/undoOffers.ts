/** What can still be taken back: by the notice that says what was done, and one after the other by a key. */
import { DEFAULT_UNDO_WINDOW_MS, toasts } from '../../toast/toasts.ts';
import { NO_WAY_BACK, sayOnce } from './refusals.ts';

export interface UndoOffer {
  /** Of what is done beside the mail. The key means that only where no mail was changed since. */
  isBesideMail?: true;
  /** Null where there is no way back. The key then says so, and reaches for nothing that was done before. */
  reverse: (() => void) | null;
  untilMs: number;
  toastId: string;
}

export function createUndoOffers(now: () => number = Date.now) {
  let offers: UndoOffer[] = [];

  const isOpen = (offer: UndoOffer) => offers.includes(offer) && offer.untilMs > now();
  function withdraw(offer: UndoOffer): void {
    toasts.dismiss(offer.toastId);
    offers = offers.filter((other) => other !== offer);
  }
  function take(offer: UndoOffer): void {
    if (!isOpen(offer)) return;
    if (!offer.reverse) return sayOnce(NO_WAY_BACK);
    withdraw(offer);
    offer.reverse();
  }

  /** Who works through fifty mails is not to see fifty notices, nor to take an "Undo" for the one of a later action. */
  function dismissBefore(offer: UndoOffer): void {
    for (const { toastId } of offers.slice(0, offers.indexOf(offer))) toasts.dismiss(toastId);
  }

  function add(offer: UndoOffer): UndoOffer {
    offers = [...offers.filter(isOpen), offer];
    return offer;
  }

  return {
    /** Of what shows by itself and has no notice. Those of earlier actions stay. */
    openSilently: (reverse: UndoOffer['reverse']) =>
      add({ reverse, untilMs: now() + DEFAULT_UNDO_WINDOW_MS, toastId: '' }),
    /** Until it is withdrawn. */
    openBesideMail: (reverse: () => void) => add({ reverse, untilMs: Infinity, toastId: '', isBesideMail: true }),
    /** From now on, and without an end until it is announced. */
    open(reverse: UndoOffer['reverse']): UndoOffer {
      const offer = add({ reverse, untilMs: Infinity, toastId: '' });
      dismissBefore(offer);
      return offer;
    },
    /** What took long leaves notices alone that are about later actions: somebody may be about to press their button. */
    announce(offer: UndoOffer, message: string): void {
      if (!isOpen(offer)) return;
      dismissBefore(offer);
      offer.untilMs = now() + DEFAULT_UNDO_WINDOW_MS;
      offer.toastId = toasts.success(message, offer.reverse ? { undo: { onUndo: () => take(offer) } } : {});
    },
    withdraw,
    takeLast(): void {
      const last = offers.findLast(isOpen);
      if (last && !(last.isBesideMail && last !== offers.at(-1))) take(last);
    },
  };
}
