/** The program of the thread that does the work of an update: one job, one answer. */
import { parentPort, workerData } from 'node:worker_threads';
import { updateWork, type UpdateJob } from './updateWork.ts';

const { name, order } = workerData as UpdateJob;
parentPort?.postMessage(await updateWork[name](order as never));
