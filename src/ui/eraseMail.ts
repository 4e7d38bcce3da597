/** Erases the mail that is stored on this device. The main process asks first, and does all of it. */
import { failureText } from '../shared/failureText.ts';
import { getBridge } from './bridge/bridge.ts';

const NOT_ERASED = 'Local mail data could not be erased.';

/** After a "no" there is no error either. */
export async function eraseMail(): Promise<{ ok: boolean; error?: string }> {
  try {
    const { ok, canceled, error, removedCount } = await getBridge().settings.eraseLocalMailData();
    if (ok || canceled) return { ok };
    const rest = removedCount > 0 ? ` ${removedCount} local item(s) were removed before the error.` : '';
    return { ok, error: (error ?? NOT_ERASED) + rest };
  } catch (error) {
    return { ok: false, error: error instanceof Error ? failureText(error, NOT_ERASED) : NOT_ERASED };
  }
}
