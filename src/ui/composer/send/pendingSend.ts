/**
 * Holds a letter that the user has confirmed for a few seconds, in which it can be taken back. It sends nothing itself, and
 * knows only when a send is to begin. A mark on the disk tells of it should the program end meanwhile.
 */
import type { KeepPendingSendResult, PendingSendRecord } from '../../../../bridge/outbox.ts';
import { createStore } from '../../createStore.ts';
import { wasSendCompleted } from '../model/sendCompletion.ts';

export type PendingSendState =
  | { phase: 'idle' }
  /** Counting down, or waiting for its turn to ask anew. It can be taken back. */
  | { phase: 'pending'; record: PendingSendRecord; isAwaitingYes?: true }
  /** It can't be taken back any more. */
  | { phase: 'firing'; record: PendingSendRecord };

export type ArmInput = Pick<PendingSendRecord, 'id' | 'accountId' | 'to' | 'subject'> & { savedToDrafts: boolean };

export interface PendingSendPorts {
  /** Should it throw, nobody knows how far the letter came. `isByItself` when its time is over, and nobody has pressed anything. */
  send(isByItself: boolean): Promise<void>;
  /** Zero for no undo. */
  windowMs(): number;
  /** While the letter has to wait although its time is over: the yes to it has expired, and this is no moment to ask. */
  turn?(): Promise<void> | undefined;
  marks: {
    keepPendingSend(record: PendingSendRecord): Promise<KeepPendingSendResult>;
    forgetPendingSend(draftId: string): Promise<void>;
  };
  onSendError(error: unknown): void;
}

const IDLE: PendingSendState = { phase: 'idle' };
/** How often it is looked whether the time is over. */
const STEP_MS = 250;

export function createPendingSend({ send, windowMs, turn, marks, onSendError }: PendingSendPorts) {
  const { snapshot, subscribe, set } = createStore<PendingSendState>(IDLE);
  let lengthMs = 0;
  /** By a clock that nobody can set back. */
  let dueMs = 0;
  let timer: ReturnType<typeof setInterval> | undefined;

  const forget = (id: string) => marks.forgetPendingSend(id).catch(() => {});
  const remainingMs = () =>
    snapshot().phase === 'pending' ? Math.min(lengthMs, Math.max(0, dueMs - performance.now())) : 0;

  async function leave(isByItself: boolean): Promise<void> {
    const state = snapshot();
    if (state.phase !== 'pending') return;
    clearInterval(timer);
    const record: PendingSendRecord = { ...state.record, status: 'firing' };
    set({ phase: 'firing', record });
    // Before the send begins: whoever finds the mark after a crash must not call the letter unsent.
    await marks.keepPendingSend(record).catch(() => {});
    try {
      await send(isByItself);
    } catch (error) {
      onSendError(error);
    }
    await forget(record.id);
    set(IDLE);
  }

  async function end(): Promise<void> {
    const state = snapshot();
    if (state.phase !== 'pending') return;
    clearInterval(timer);
    const awaited = turn?.();
    if (awaited) {
      const { record } = state;
      set({ phase: 'pending', record, isAwaitingYes: true });
      await awaited;
      const now = snapshot();
      // It was taken back meanwhile, or sent by hand.
      if (now.phase !== 'pending' || now.record !== record) return;
    }
    await leave(true);
  }

  return {
    snapshot,
    subscribe,
    isEnabled: () => windowMs() > 0,
    remainingMs,
    fire: () => leave(false),

    /** False when the letter can't be held: it is already, here or elsewhere, or it was sent. */
    async arm({ savedToDrafts, ...letter }: ArmInput): Promise<boolean> {
      if (windowMs() <= 0 || snapshot().phase !== 'idle' || wasSendCompleted(letter.id)) return false;
      lengthMs = windowMs();
      const armedAt = Date.now();
      const record: PendingSendRecord = {
        ...letter,
        armedAt,
        dueAt: armedAt + lengthMs,
        status: 'pending',
        ...(savedToDrafts && { savedToDrafts }),
      };
      const marked = marks.keepPendingSend(record).catch(() => ({ ok: false, reason: 'not_written' }) as const);
      dueMs = performance.now() + lengthMs;
      timer = setInterval(() => remainingMs() === 0 && void end(), STEP_MS);
      // Whoever has said yes goes on at once, and does not wait for the disk.
      set({ phase: 'pending', record });
      const kept = await marked;
      // A full disk costs only the notice after a crash.
      if (kept.ok || kept.reason === 'not_written') return true;
      const state = snapshot();
      if (state.phase === 'pending' && state.record === record) {
        clearInterval(timer);
        set(IDLE);
      }
      return false;
    },

    /** False when there is nothing to take back, or no longer. */
    undo(): boolean {
      const state = snapshot();
      if (state.phase !== 'pending') return false;
      clearInterval(timer);
      void forget(state.record.id);
      set(IDLE);
      return true;
    },
  };
}
