/** Says when the settings can't be read: until the next start, everything that is changed looks as if it had been kept. */
import { askAtPause, type PatientDialogs } from '../../runtime/askAtPause.ts';
import type { AppWindow } from '../../runtime/desktop.ts';
import type { SettingsFile } from './persistentStore.ts';

export interface UnreadableNoticePorts {
  dialogs: PatientDialogs;
  settings: Pick<SettingsFile, 'path' | 'state'>;
  window(): AppWindow | null;
}

export function createUnreadableNotice({ dialogs, settings, window }: UnreadableNoticePorts) {
  return {
    log(): void {
      const state = settings.state();
      if (state.kind === 'unreadable') {
        console.error(`[tavren-mail][settings] unreadable, this start keeps nothing: ${state.reason}`);
      }
    },
    /** Once a start. */
    tell(): void {
      if (settings.state().kind === 'ready') return;
      const question = {
        type: 'warning' as const,
        title: 'Settings can’t be read',
        message: 'Tavren Mail can’t read its settings. What you change now is gone when you quit.',
        detail: `The file was left as it is, and may hold messages that wait to be sent. Mailboxes that sign in with Google or Microsoft on this computer are missing without it; their mail stays. Restore it from a backup, or move it away to begin with new settings:\n${settings.path}`,
        buttons: ['OK'],
        defaultId: 0,
        cancelId: 0,
      };
      askAtPause(dialogs, question, window() ?? undefined).catch((error: unknown) =>
        console.warn('[tavren-mail][settings] nobody could be told', error),
      );
    },
  };
}
