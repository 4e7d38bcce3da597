/** Hands page code the bridge to the main process, or a stand-in where the page runs in a plain browser. */
import type { TavrenBridge } from '../../../bridge/bridge.ts';
import { createFakeBridge } from './developmentBridge.ts';

export type { TavrenBridge } from '../../../bridge/bridge.ts';

/** `tavren` is no declared global, so that page code comes through here. */
const page = globalThis as { tavren?: TavrenBridge; __tavrenFake?: TavrenBridge | null };

export function getBridge(): TavrenBridge {
  return page.tavren ?? (page.__tavrenFake ??= createFakeBridge());
}

/** Null where no main process stands behind the page: what must not rest on a stand-in asks here. */
export const getRealBridge = (): TavrenBridge | null => page.tavren ?? null;
