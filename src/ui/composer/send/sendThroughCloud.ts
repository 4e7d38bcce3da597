/** Sends a letter through the cloud, and tells those who wait for the cloud whether it was there. */
import { fieldsOf } from '../../../../bridge/values.ts';
import { reportCloudAnswer } from '../../readThroughSignal.ts';
import type { SendBridge } from './sendController.ts';

export async function sendThroughCloud(
  live: Pick<SendBridge['live'], 'platformSend'>,
  request: object,
): Promise<unknown> {
  const answer = await live.platformSend(request);
  const { ok, reason } = fieldsOf(answer);
  reportCloudAnswer(ok === true ? undefined : String(reason));
  return answer;
}
