/** Tells the mail engine how often the user wants the servers to be asked. */
import { isOneOf } from '../../../bridge/values.ts';
import { SYNC_FREQUENCIES_SEC } from '../../shared/settings/settingsFields.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import { settleAck } from '../engine/requests.ts';

export const parseSyncFrequencySecs = (value: unknown): number | undefined =>
  isOneOf(SYNC_FREQUENCIES_SEC, value) ? value : undefined;

export function createSyncFrequencyPush(
  engine: Pick<EngineCommandPort, 'sendCommand' | 'nextRequestId'>,
  warn: (line: string) => void,
): (seconds: number) => void {
  return (seconds) => {
    engine
      .sendCommand({ command: 'set_sync_interval', request_id: engine.nextRequestId(), seconds })
      .then(settleAck)
      .catch((error: unknown) => {
        // An engine that does not run now is told when it starts.
        warn(`[tavren-mail][settings] the engine did not take the interval: ${String(error)}`);
      });
  };
}
