/*
 * Shows the About box as a message with a single button.
 */
import type { Dialogs } from '../../runtime/desktop.ts';
import { formatAboutMessage } from './appMenu.ts';

export interface AboutFacts {
  appName: string;
  version: string;
  /**
   * A function, so that the line is read when the dialog opens and not when the menu is built.
   */
  lastUpdateCheckLine(): string;
}

/** Answers at once: nothing waits for the user to close it. */
export function showAboutDialog(
  dialogs: Pick<Dialogs, 'showMessageBox'>,
  { appName, version, lastUpdateCheckLine }: AboutFacts,
): void {
  const shown = dialogs.showMessageBox({
    type: 'info',
    title: `About ${appName}`,
    message: formatAboutMessage(appName, version),
    detail: lastUpdateCheckLine(),
    buttons: ['OK'],
    defaultId: 0,
    cancelId: 0,
  });
  // The promise is not handed to the caller, so a rejection has to be dealt with here.
  shown.catch((error: unknown) => console.warn('[tavren-mail][menu] the About dialog could not be shown', error));
}
