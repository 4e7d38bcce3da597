/** What texts call the user's computer. */
import { getBridge } from './bridge/bridge.ts';

export type DeviceNoun = 'this Mac' | 'this PC' | 'this computer';

/**
 * Any other name, and undefined too, gives the neutral noun, so 'linux' becomes 'this computer'.
 */
export function deviceNounFor(platform: string | undefined): DeviceNoun {
  if (platform === 'darwin') return 'this Mac';
  return platform === 'win32' ? 'this PC' : 'this computer';
}

export function deviceNoun(): DeviceNoun {
  // Where the bridge throws, a text still gets a noun.
  try {
    return deviceNounFor(getBridge().platform);
  } catch {
    return 'this computer';
  }
}
