/** Erases the mail that is stored on this device. The main process asks first, and does all of it. */
import { useState } from 'react';
import { failureText } from '../../shared/failureText.ts';
import { getBridge } from '../bridge/bridge.ts';
import { Button } from '../design/Button.tsx';

const LABEL = 'Erase all local mail data';
const NOT_ERASED = 'Local mail data could not be erased.';

/** What to say of the erase; nothing after a "no". */
async function erase(): Promise<string | null> {
  try {
    const { ok, canceled, error, removedCount } = await getBridge().settings.eraseLocalMailData();
    if (ok) return 'Local mail data erased. Tavren Mail is restarting; saved account credentials remain.';
    if (canceled) return null;
    const rest = removedCount > 0 ? ` ${removedCount} local item(s) were removed before the error.` : '';
    return (error ?? NOT_ERASED) + rest;
  } catch (error) {
    return error instanceof Error ? failureText(error, NOT_ERASED) : NOT_ERASED;
  }
}

export function DataSection() {
  const [isBusy, setBusy] = useState(false);
  const [message, setMessage] = useState<string | null>(null);

  async function run(): Promise<void> {
    if (isBusy) return;
    setBusy(true);
    setMessage(null);
    setMessage(await erase());
    setBusy(false);
  }

  return (
    <>
      <p className="tavren-settings-note">Manage mail data stored on this device.</p>
      <div className="tavren-setting">
        <span className="tavren-setting-label">{LABEL}</span>
        <Button isBusy={isBusy} onClick={() => void run()}>
          {LABEL}
        </Button>
      </div>
      <p className="tavren-field-note">
        Deletes downloaded mail, the send outbox, on-device composer drafts, and crash reports. Saved account
        credentials remain; connected accounts may download mail again.
      </p>
      {message !== null && (
        <p className="tavren-feedback" role="status">
          {message}
        </p>
      )}
    </>
  );
}
