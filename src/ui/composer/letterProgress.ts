/** How far a confirmed letter has come, for whoever shows it: its composer, and its bar while it is folded. */
import type { OutboxPersistState, SendFailure } from '../../shared/sending/sendOutcome.ts';
import { createStore } from '../createStore.ts';
import type { DomainNotice } from './domainRoute.ts';
import type { PendingSendState } from './send/pendingSend.ts';
import type { SendGateState } from './send/sendGate.ts';

export type LetterProgress =
  /** Nothing leaves by itself: it is written, or under a review that says for itself how it ends. */
  | { kind: 'written' }
  /** It was confirmed and can be taken back. */
  | { kind: 'held'; isAwaitingYes: boolean }
  | { kind: 'leaving' }
  | { kind: 'left' }
  | { kind: 'in_outbox' }
  /** It has left from a domain of the user's own, and its composer says what came of it. */
  | { kind: 'posted' }
  | { kind: 'failed'; reason: SendFailure };

export interface SendFacts {
  pending: PendingSendState;
  gate: SendGateState;
  handOver: OutboxPersistState;
  /** Its review is closed, and the countdown began the send. */
  isByItself: boolean;
  domain: DomainNotice;
}

export function progressOf({ pending, gate, handOver, isByItself, domain }: SendFacts): LetterProgress {
  if (domain.kind === 'sending') return { kind: 'leaving' };
  if (domain.kind === 'sent') return { kind: 'posted' };
  if (domain.kind === 'failed') return { kind: 'failed', reason: domain.reason };
  if (pending.phase === 'pending') return { kind: 'held', isAwaitingYes: pending.isAwaitingYes === true };
  if (!isByItself) return { kind: 'written' };
  if (gate.phase === 'sent') return { kind: 'left' };
  if (gate.phase === 'rejected') {
    const inOutbox = gate.reason.fate === 'unreached' ? handOver : 'idle';
    if (inOutbox === 'saved') return { kind: 'in_outbox' };
    if (inOutbox !== 'pending') return { kind: 'failed', reason: gate.reason };
  }
  return { kind: 'leaving' };
}

const isSame = (one: LetterProgress, other: LetterProgress) => JSON.stringify(one) === JSON.stringify(other);

/** Tells only of a change. */
export function createProgress(read: () => SendFacts) {
  const { snapshot, subscribe, set } = createStore<LetterProgress>(progressOf(read()));
  return {
    snapshot,
    subscribe,
    renew(): void {
      const next = progressOf(read());
      if (!isSame(next, snapshot())) set(next);
    },
  };
}
