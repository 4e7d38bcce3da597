/** Sends a letter through the cloud. One that gets there ends an outage; a line that breaks off need not begin one. */
import { fieldsOf } from '../../../../bridge/values.ts';
import { reportCloudAnswer } from '../../readThroughSignal.ts';
import type { SendBridge } from './sendController.ts';

export async function sendThroughCloud(
  live: Pick<SendBridge['live'], 'platformSend'>,
  request: object,
): Promise<unknown> {
  const answer = await live.platformSend(request);
  if (fieldsOf(answer)['ok'] === true) reportCloudAnswer();
  return answer;
}
