/** Tells that a file is on its way to the disk. Until it is there, the window asks before it goes. */
import type { TavrenBridge } from '../bridge/bridge.ts';
import { toasts } from './toasts.ts';

/** Most are there before anybody could read of them. */
const SOON_MS = 300;

export function followSaves({ onFilesBeingSaved }: Pick<TavrenBridge['export'], 'onFilesBeingSaved'>): () => void {
  let toastId = '';
  let timer: ReturnType<typeof setTimeout> | undefined;
  const end = () => {
    clearTimeout(timer);
    toasts.dismiss(toastId);
  };
  let isSaving = false;
  const askToStay = (event: Event) => isSaving && event.preventDefault();
  window.addEventListener('beforeunload', askToStay);
  const stop = onFilesBeingSaved(({ count, told }) => {
    isSaving = count > 0;
    end();
    if (told.length === 0) return;
    const what = told.length === 1 ? `“${told[0]}”` : `${told.length} files`;
    timer = setTimeout(() => (toastId = toasts.info(`Saving ${what}…`, { durationMs: Infinity })), SOON_MS);
  });
  return () => {
    stop();
    end();
    window.removeEventListener('beforeunload', askToStay);
  };
}
