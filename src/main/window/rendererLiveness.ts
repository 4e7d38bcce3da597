/** Notices a page that crashed, hangs or did not load, and offers to load it again. */
import type { PageContents, Unsubscribe } from '../../runtime/desktop.ts';

const MAX_DESCRIPTION_LENGTH = 200;

export interface LivenessPorts {
  log(line: string): void;
  /** Only `true` reloads. `signal` withdraws the question. */
  confirmReload(prompt: string, signal?: AbortSignal): unknown;
  reload(): void;
}

export function attachRendererLiveness(
  contents: Pick<PageContents, 'on'>,
  { log, confirmReload, reload }: LivenessPorts,
): Unsubscribe {
  async function offerReload(line: string, prompt: string, signal?: AbortSignal): Promise<void> {
    log(line);
    try {
      if ((await confirmReload(prompt, signal)) === true) reload();
    } catch (error) {
      log(`reload prompt failed: ${error instanceof Error ? error.message : String(error)}`);
    }
  }

  let hanging = new AbortController();
  const subscriptions = [
    contents.on('process-gone', ({ reason, exitCode }) => {
      void offerReload(
        `render-process-gone reason=${reason} exitCode=${exitCode}`,
        'The window stopped. Reload Tavren Mail?',
      );
    }),
    contents.on('unresponsive', () => {
      hanging = new AbortController();
      const prompt = 'The window is not responding. Reload Tavren Mail?';
      void offerReload('render-process unresponsive', prompt, hanging.signal);
    }),
    contents.on('responsive', () => hanging.abort()),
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
