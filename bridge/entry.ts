/** Runs before each page's own scripts and gives the page its bridge, for good. */
import { takeTransport } from '../src/runtime/transport.ts';
import { createBridge } from './bridge.ts';

const transport = takeTransport();
if (transport && window.top === window) {
  Object.defineProperty(window, 'tavren', {
    value: createBridge(transport),
    enumerable: true,
    writable: false,
    configurable: false,
  });
}
