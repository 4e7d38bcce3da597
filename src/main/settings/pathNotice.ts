/** Files and folders of which only the next start can tell the user: while the program ends, nobody hears it any more. */
import { askAtPause, type PatientDialogs } from '../../runtime/askAtPause.ts';
import type { PageContents } from '../../runtime/desktop.ts';
import type { PersistentStore } from '../settings/persistentStore.ts';

export interface PathNoticePorts {
  dialogs: PatientDialogs;
  settings: PersistentStore;
}

export interface PathNoticeText {
  /** Where the settings keep them. */
  setting: string;
  title: string;
  message: string;
}

export type PathNotice = ReturnType<typeof createPathNotice>;

export function createPathNotice({ dialogs, settings }: PathNoticePorts, { setting, title, message }: PathNoticeText) {
  const untold = () => {
    const paths = settings.get(setting, []);
    return Array.isArray(paths) ? paths.filter((path) => typeof path === 'string') : [];
  };
  const without = (gone: readonly string[]) => untold().filter((path) => !gone.includes(path));

  return {
    add: (path: string): void => settings.set(setting, [...without([path]), path]),
    remove: (path: string): void => settings.set(setting, without([path])),

    async tell(): Promise<void> {
      const paths = untold();
      if (paths.length === 0) return;
      const detail = paths.join('\n');
      await askAtPause(dialogs, {
        type: 'info',
        title,
        message,
        detail,
        buttons: ['OK'],
        defaultId: 0,
        cancelId: 0,
      });
      // Others may have come while the box was open.
      settings.set(setting, without(paths));
    },
  };
}

/** Once the page is there, whose look the boxes take over. */
export function tellWithPage(page: PageContents | undefined, notices: readonly PathNotice['tell'][]): void {
  page?.once('load-finished', () => {
    for (const tell of notices) {
      tell().catch((error: unknown) => console.warn('[tavren-mail] nobody was told', error));
    }
  });
}
