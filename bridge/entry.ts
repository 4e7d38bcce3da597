/** Runs beside each page, before its own scripts, and gives the page its bridge for good. */
import { takeTransport } from '../src/runtime/transport.ts';
import { createBridge } from './bridge.ts';

const transport = takeTransport();
transport?.show('tavren', createBridge(transport));
