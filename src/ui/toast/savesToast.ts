/** Tells that a file is on its way to the disk. Until it is there, the window asks before it goes. */
import type { FilesBeingSaved } from '../../../bridge/export.ts';
import type { TavrenBridge } from '../bridge/bridge.ts';
import { toasts } from './toasts.ts';

/** Most are there before anybody could read of them. */
const SOON_MS = 300;

type SavesBridge = Pick<TavrenBridge['export'], 'getFilesBeingSaved' | 'onFilesBeingSaved'>;

export function followSaves({ getFilesBeingSaved, onFilesBeingSaved }: SavesBridge): () => void {
  let toastId = '';
  let timer: ReturnType<typeof setTimeout> | undefined;
  const end = () => {
    clearTimeout(timer);
    toasts.dismiss(toastId);
  };
  let isSaving = false;
  const askToStay = (event: Event) => isSaving && event.preventDefault();
  window.addEventListener('beforeunload', askToStay);
  const take = ({ count, told }: FilesBeingSaved) => {
    isSaving = count > 0;
    end();
    if (told.length === 0) return;
    const what = told.length === 1 ? `“${told[0]}”` : `${told.length} files`;
    timer = setTimeout(() => (toastId = toasts.info(`Saving ${what}…`, { durationMs: Infinity })), SOON_MS);
  };
  let isNewer = false;
  const stop = onFilesBeingSaved((files) => {
    isNewer = true;
    take(files);
  });
  // Some may have begun before this page.
  getFilesBeingSaved().then(
    (files) => isNewer || take(files),
    () => {
      // What changes is told.
    },
  );
  return () => {
    isNewer = true;
    stop();
    end();
    window.removeEventListener('beforeunload', askToStay);
  };
}
