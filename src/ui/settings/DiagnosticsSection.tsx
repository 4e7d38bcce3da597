/** Whether reports of crashes may leave this device, and a way to delete them. The main process decides and asks. */
import { useEffect, useState } from 'react';
import type { CrashReportingState } from '../../../bridge/settings.ts';
import { getRealBridge } from '../bridge/bridge.ts';
import { Button } from '../design/Button.tsx';
import { Switch } from '../design/Choice.tsx';
import { FeedbackLine, type Feedback } from '../design/FeedbackLine.tsx';
import { shownFailure } from '../shownFailure.ts';

const fault = (text: string): Feedback => ({ isFault: true, text });
const faultOf = (error: unknown) => fault(shownFailure(error, String(error)));
const NOT_CONNECTED = fault('Crash reporting is not available here: nothing is collected, and nothing is sent.');

function describeCleared(count: number): string {
  if (count === 0) return 'There were no crash reports.';
  return count === 1 ? '1 crash report deleted.' : `${count} crash reports deleted.`;
}

export function DiagnosticsSection() {
  const [settings] = useState(() => getRealBridge()?.settings);
  const [state, setState] = useState<CrashReportingState | null>(null);
  const [failure, setFailure] = useState<Feedback | null>(settings ? null : NOT_CONNECTED);
  const [cleared, setCleared] = useState<Feedback | null>(null);

  useEffect(() => {
    void settings?.crashReporting.getState().then(setState, (error: unknown) => setFailure(faultOf(error)));
  }, [settings]);

  const choose = async (optIn: boolean) => {
    setFailure(null);
    await settings?.crashReporting.setOptIn(optIn).then(setState, (error: unknown) => setFailure(faultOf(error)));
  };

  const clear = async () => {
    setCleared(null);
    try {
      const answer = await settings?.clearCrashReports();
      if (answer && !answer.canceled) setCleared({ isFault: false, text: describeCleared(answer.removed) });
    } catch (error) {
      setCleared(fault(`Couldn’t delete the crash reports: ${shownFailure(error, 'unknown error')}`));
    }
  };

  return (
    <>
      <p className="tavren-settings-note">Crash reports stay on this device unless you turn on sending.</p>
      <Switch
        label="Send crash reports"
        hint={state?.disclosure}
        isChecked={state?.optIn === true}
        isDisabled={state?.uploadAvailable !== true}
        onChange={choose}
      />
      {state?.uploadAvailable === false && (
        <p className="tavren-settings-note">Sending is not available in this build.</p>
      )}
      <FeedbackLine feedback={failure} />
      <div className="tavren-settings-actions">
        <Button disabled={!settings} onClick={() => void clear()}>
          Clear crash reports
        </Button>
        <FeedbackLine feedback={cleared} />
      </div>
    </>
  );
}
