/**
 * The absence reply of one mailbox: what the provider says of it, and what the user is writing. Nothing counts as saved
 * before the provider has said it back.
 */
import type { OutOfOffice } from '../../../engine/commands.ts';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import { createStore } from '../../createStore.ts';
import { toasts } from '../../toast/toasts.ts';
import { unusedWords } from '../../unusedWords.ts';
import { askMailbox } from '../capabilityGate/mailboxQuestions.ts';
import {
  buildOooPatch,
  formFromOoo,
  OooPatchError,
  scheduleErrorMessage,
  validateOooSchedule,
  type OooFormState,
} from './oooModel.ts';

export type OooRead =
  | { phase: 'idle' | 'reading' }
  | { phase: 'ready'; record: OutOfOffice }
  | { phase: 'failed'; error: string };

export type OooSave =
  | { phase: 'idle' | 'saving' }
  | { phase: 'error'; error: string }
  | { phase: 'saved'; record: OutOfOffice };

export interface OooDeskState {
  read: OooRead;
  save: OooSave;
  form: OooFormState | null;
  /** What was written earlier and never saved. The form shows what the provider says until the user wants it back. */
  unsaved: OooFormState | null;
  /** Counts the forms that did not come from typing: an editor reads its text only when it appears. */
  version: number;
}

export type OooDesk = ReturnType<typeof createOooDesk>;

export function createOooDesk({ accountId, email, displayName }: AccountSummary) {
  const words = `out of office of ${accountId}`;
  const { snapshot, subscribe, set } = createStore<OooDeskState>({
    read: { phase: 'idle' },
    save: { phase: 'idle' },
    form: null,
    unsaved: null,
    version: 0,
  });
  let isOpen = false;
  const change = (next: Partial<OooDeskState>) => {
    set({ ...snapshot(), ...next });
    // Whoever has left the section meanwhile hears of it too.
    if (isOpen || next.save?.phase !== 'error') return;
    toasts.danger(`Out-of-office reply of ${email || displayName}: ${next.save.error}`, { durationMs: 15_000 });
  };

  const readRecord = () => askMailbox({ command: 'get_out_of_office', account_id: accountId }, 'out_of_office');

  function show(record: OutOfOffice, save: OooSave, sent: OooFormState | null = null): void {
    const read = { phase: 'ready', record } as const;
    // What was typed while the provider was asked stays where it was typed.
    if (snapshot().form !== sent) return change({ read, save });
    change({
      read,
      save,
      form: formFromOoo(record),
      unsaved: (unusedWords.of(words) as OooFormState | undefined) ?? null,
      version: snapshot().version + 1,
    });
  }

  return {
    snapshot,
    subscribe,

    async open(): Promise<void> {
      isOpen = true;
      change({ read: { phase: 'reading' }, save: { phase: 'idle' } });
      const answer = await readRecord();
      if (answer.ok) show(answer.event.out_of_office, { phase: 'idle' });
      else change({ read: { phase: 'failed', error: answer.error }, form: null });
    },

    close(): void {
      isOpen = false;
    },

    edit(fields: Partial<OooFormState>): void {
      const { form, save, read } = snapshot();
      if (!form) return;
      const next = { ...form, ...fields };
      const before = read.phase === 'ready' ? formFromOoo(read.record) : undefined;
      unusedWords.keep(words, next, before, 'Out-of-office reply');
      change({ form: next, save: save.phase === 'saving' ? save : { phase: 'idle' }, unsaved: null });
    },
    takeUpUnsaved(): void {
      const { unsaved, version } = snapshot();
      if (unsaved) change({ form: unsaved, unsaved: null, version: version + 1, save: { phase: 'idle' } });
    },
    forgetUnsaved(): void {
      unusedWords.forget(words);
      change({ unsaved: null });
    },

    /** Goes on to its end when the settings are closed meanwhile: half of it would leave the mailbox without a reply. */
    async save(): Promise<void> {
      const { form, save } = snapshot();
      if (!form || save.phase === 'saving' || !validateOooSchedule(form).ok) return;
      const fail = (error: string) => change({ save: { phase: 'error', error } });
      change({ save: { phase: 'saving' } });
      let patch;
      try {
        patch = buildOooPatch(form);
      } catch (error) {
        return fail(error instanceof OooPatchError ? error.message : scheduleErrorMessage('window_incomplete'));
      }
      const kept = await askMailbox({ command: 'set_settings', account_id: accountId, patch }, 'settings');
      if (!kept.ok) return fail(kept.error);

      const applied = await askMailbox({ command: 'apply_out_of_office', account_id: accountId }, 'task_result');
      // What was typed meanwhile is not saved yet.
      if (applied.ok && snapshot().form === form) unusedWords.forget(words);
      // Also after a refusal: the user sees what the mailbox does now.
      const answer = await readRecord();
      if (answer.ok) {
        const record = answer.event.out_of_office;
        if (applied.ok) return show(record, { phase: 'saved', record }, form);
        // What was typed stays, to be mended and saved again.
        return change({ read: { phase: 'ready', record }, save: { phase: 'error', error: applied.error } });
      }
      if (!applied.ok) return fail(applied.error);
      const error = `Applied, but could not re-read the mailbox: ${answer.error}`;
      change({ read: { phase: 'failed', error: answer.error }, save: { phase: 'error', error }, form: null });
    },
  };
}
