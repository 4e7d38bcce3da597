/**
 * Reads a file that somebody attaches, on a thread of its own. A read can hang for ever, as on a share that is gone, and would
 * hold one of the few threads that touch the disk for the whole program.
 */
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import type { AttachmentDrop } from '../../../bridge/compose.ts';

/** Only a plain file is read, and of one that grows meanwhile what was there at first. */
const READ = `
  const { closeSync, constants, fstatSync, openSync, readSync } = require('node:fs');
  const { parentPort, workerData: { path, mostBytes } } = require('node:worker_threads');
  function read(file) {
    const found = fstatSync(file);
    if (!found.isFile()) return 'unreadable';
    if (found.size === 0) return 'empty';
    if (found.size > mostBytes) return 'oversize';
    const room = new Uint8Array(found.size);
    let end = 0;
    for (let readBytes = 1; readBytes > 0 && end < room.length; end += readBytes) {
      readBytes = readSync(file, room, end, room.length - end, null);
    }
    return room.subarray(0, end);
  }
  // A pipe would otherwise hold up the open call until somebody writes to it.
  const file = openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    const content = read(file);
    parentPort.postMessage(content, typeof content === 'string' ? [] : [content.buffer]);
  } finally {
    closeSync(file);
  }
`;

let readers = 0;
/** The program would wait for its threads. */
const leaveThem = () => process.kill(process.pid, 'SIGKILL');

/** Throws where the system refuses it. */
export async function readChosen(path: string, mostBytes: number): Promise<Uint8Array | AttachmentDrop['reason']> {
  if (readers++ === 0) process.on('exit', leaveThem);
  try {
    const worker = new Worker(READ, { eval: true, workerData: { path, mostBytes } });
    const [content] = (await once(worker, 'message')) as [Uint8Array | AttachmentDrop['reason']];
    return content;
  } finally {
    if (--readers === 0) process.off('exit', leaveThem);
  }
}
