/** What the user is asked before a file of a message is opened. Whatever goes wrong with the question means "no". */
import type { ShowAbortableBox } from '../window/abortableBox.ts';

export function createAttachmentDialogs(showBox: ShowAbortableBox) {
  // Both questions go through here. The caller must list the deed as the first button and Cancel
  // as the second, since the numbers below rely on that order.
  async function isFirstChosen(box: Omit<Parameters<ShowAbortableBox>[0], 'cancelId' | 'defaultId'>): Promise<boolean> {
    try {
      // Cancel is both the preselected button and the answer of a box that is dismissed, so only a
      // choice of button 0 is a yes.
      return (await showBox({ ...box, defaultId: 1, cancelId: 1 })).response === 0;
    } catch {
      return false;
    }
  }

  return {
    // There is no answer that opens the file: the most a user can choose is to save it.
    async warnDangerous(typeLabel: string, filename: string): Promise<'save' | 'cancel'> {
      const mayBeSaved = await isFirstChosen({
        type: 'error',
        title: 'Dangerous attachment',
        message: `This attachment is a ${typeLabel} and will not be opened.`,
        detail: `${filename} is a ${typeLabel}. Tavren Mail will not launch it. You can save it to Downloads; macOS Gatekeeper / Windows SmartScreen will still check the file.`,
        buttons: ['Save to Downloads', 'Cancel'],
      });
      return mayBeSaved ? 'save' : 'cancel';
    },
    confirmOpen: (typeLabel: string, filename: string): Promise<boolean> =>
      isFirstChosen({
        type: 'warning',
        title: 'Open this attachment?',
        message: `${filename} is a ${typeLabel}.`,
        detail:
          'Office documents can contain macros and archives can contain executables. Open only if you trust the sender.',
        buttons: ['Open', 'Cancel'],
      }),
  };
}
