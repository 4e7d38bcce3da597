/** Gets a letter's pictures from outside, through the main process. One function, by which those that came are kept. */
import { getBridge } from '../../bridge/bridge.ts';
import type { ProxyRemoteImage } from '../conversation/readerProps.ts';

export const proxyRemoteImage: ProxyRemoteImage = async (url) => {
  const answer = await getBridge().live.fetchRemoteImage(url);
  return answer.ok ? answer.dataUri : null;
};
