/** For what nobody waits for, and everybody has to hear: it comes when no one is typing and no other dialog is open. */
import { setTimeout as delay } from 'node:timers/promises';
import type { AppWindow, Dialogs, MessageBoxOptions, MessageBoxResult } from './desktop.ts';

export type PatientDialogs = Pick<Dialogs, 'showMessageBox' | 'untilPause'>;

const ASK_AGAIN_MS = 2000;

export async function askAtPause(
  dialogs: PatientDialogs,
  question: MessageBoxOptions,
  parent?: AppWindow,
): Promise<MessageBoxResult> {
  const { signal = new AbortController().signal } = question;
  for (;;) {
    await dialogs.untilPause(signal);
    const answer = await dialogs.showMessageBox({ ...question, isUnexpected: true }, parent);
    if (!answer.isUnasked || signal.aborted) return answer;
    // It must not keep the program from ending.
    await delay(ASK_AGAIN_MS, undefined, { ref: false });
  }
}
