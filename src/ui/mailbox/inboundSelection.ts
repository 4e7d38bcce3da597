/** The received message that the user has open, published by the reading pane for whoever acts on it. */
import { useSyncExternalStore } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import { createStore } from '../createStore.ts';

export interface InboundSelection {
  messageId: string;
  purifiedHtml: string;
  threadId?: string;
  accountId?: AccountId;
}

const selection = createStore<InboundSelection | null>(null);

export const publishInboundSelection = selection.set;

export const useInboundSelection = (): InboundSelection | null =>
  useSyncExternalStore(selection.subscribe, selection.snapshot);
