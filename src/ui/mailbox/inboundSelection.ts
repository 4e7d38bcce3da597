/** The received message that the user has open, published by the reading pane for whoever acts on it. */
import { useSyncExternalStore } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import { createStore } from '../createStore.ts';

export interface InboundSelection {
  messageId: string;
  /** The letter as it is shown, never as it came. */
  purifiedHtml: string;
  threadId?: string;
  accountId?: AccountId;
}

type Listener = (selection: InboundSelection | null) => void;

let current: InboundSelection | null = null;
const listeners = new Set<Listener>();

/** A listener that fails is alone in that: reading goes on, and the others hear of it. */
function tell(listener: Listener): void {
  try {
    listener(current);
  } catch {
    // It has missed this one.
  }
}

export const getInboundSelection = (): InboundSelection | null => current;

export function publishInboundSelection(selection: InboundSelection | null): void {
  current = selection;
  for (const listener of listeners) tell(listener);
}

/** Calls the listener at once with what is open now. */
export function subscribeInboundSelection(listener: Listener): () => void {
  listeners.add(listener);
  tell(listener);
  return () => void listeners.delete(listener);
}

export const useInboundSelection = (): InboundSelection | null =>
  useSyncExternalStore(subscribeInboundSelection, getInboundSelection);

/** The same once it has been read for a moment. To ask others about a letter costs something, and most are only passed by. */
export const selectionInHand = createStore<InboundSelection | null>(null);

export const useSelectionInHand = (): InboundSelection | null =>
  useSyncExternalStore(selectionInHand.subscribe, selectionInHand.snapshot);
