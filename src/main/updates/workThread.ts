/** Hundreds of certificates, digests and files would hold the main process up, so an update is worked on by a thread. */
import { Worker } from 'node:worker_threads';
import type { Offer } from './offer.ts';
import type { UpdateJob, UpdateWork } from './updateWork.ts';

/** `script` is `updateThread.ts` as the build has left it. Each job has a thread of its own. */
export function workOnThread(script: string): UpdateWork {
  const run = (job: UpdateJob) =>
    new Promise<unknown>((done, fail) => {
      const worker = new Worker(script, { workerData: job });
      worker.once('message', done);
      worker.once('error', fail);
      worker.once('exit', () => fail(new Error('the thread ended without an answer')));
    });
  return {
    readOffer: (order) => run({ name: 'readOffer', order }) as Promise<Offer>,
    prepare: (order) => run({ name: 'prepare', order }) as Promise<string>,
  };
}
