/** Notices a page that crashed, hangs or did not load, and offers to load it again. */
import type { PageContents, Unsubscribe } from '../../runtime/desktop.ts';

const MAX_DESCRIPTION_LENGTH = 200;

export interface LivenessPorts {
  log(line: string): void;
  /** Only `true` reloads. */
  confirmReload(prompt: string): unknown;
  reload(): void;
}

export function attachRendererLiveness(
  contents: Pick<PageContents, 'on'>,
  { log, confirmReload, reload }: LivenessPorts,
): Unsubscribe {
  async function offerReload(line: string, prompt: string): Promise<void> {
    log(line);
    try {
      if ((await confirmReload(prompt)) === true) reload();
    } catch (error) {
      log(`reload prompt failed: ${error instanceof Error ? error.message : String(error)}`);
    }
  }

  const subscriptions = [
    contents.on('process-gone', ({ reason, exitCode }) => {
      void offerReload(
        `render-process-gone reason=${reason} exitCode=${exitCode}`,
        'The window stopped. Reload Tavren Mail?',
      );
    }),
    contents.on('unresponsive', () => {
      void offerReload('render-process unresponsive', 'The window is not responding. Reload Tavren Mail?');
    }),
    contents.on('load-failed', ({ code, description, isMainFrame }) => {
      if (!isMainFrame) return;
      const reason = description.replace(/\s+/g, ' ').trim().slice(0, MAX_DESCRIPTION_LENGTH);
      void offerReload(
        `did-fail-load code=${code}${reason && ` ${reason}`}`,
        'This window failed to load. Reload Tavren Mail?',
      );
    }),
  ];
  return () => subscriptions.forEach((unsubscribe) => unsubscribe());
}
