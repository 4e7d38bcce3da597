/** Tells that a file is on its way to the disk. Most are there before anybody could read that. */
import type { TavrenBridge } from '../bridge/bridge.ts';
import { toasts } from './toasts.ts';

const SOON_MS = 300;

export function followSaves({ onFilesBeingSaved }: Pick<TavrenBridge['export'], 'onFilesBeingSaved'>): () => void {
  let toastId = '';
  let timer: ReturnType<typeof setTimeout> | undefined;
  const end = () => {
    clearTimeout(timer);
    toasts.dismiss(toastId);
  };
  const stop = onFilesBeingSaved((names) => {
    end();
    if (names.length === 0) return;
    const what = names.length === 1 ? `“${names[0]}”` : `${names.length} files`;
    timer = setTimeout(() => (toastId = toasts.info(`Saving ${what}…`, { durationMs: Infinity })), SOON_MS);
  });
  return () => {
    stop();
    end();
  };
}
