/** Erases the mail that is stored on this device, at its user's word. */
import { useEffect, useState } from 'react';
import { Button } from '../design/Button.tsx';
import { eraseMail } from '../eraseMail.ts';

const LABEL = 'Erase all local mail data';
const ERASED = 'Local mail data erased.';
const RESTARTING = `${ERASED} Tavren Mail is restarting; saved account credentials remain.`;
/** By then mail comes again, or there is no mailbox from which it could. */
const RESTARTED_AFTER_MS = 5000;

export function DataSection() {
  const [isBusy, setBusy] = useState(false);
  const [message, setMessage] = useState<string | null>(null);

  useEffect(() => {
    if (message !== RESTARTING) return undefined;
    const timer = setTimeout(() => setMessage(ERASED), RESTARTED_AFTER_MS);
    return () => clearTimeout(timer);
  }, [message]);

  async function run(): Promise<void> {
    if (isBusy) return;
    setBusy(true);
    setMessage(null);
    const { ok, error = null } = await eraseMail();
    setMessage(ok ? RESTARTING : error);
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
