/** Whom the main process believes when a server says who it is: everybody whom this system trusts, and no switch beside it. */
import { once } from 'node:events';
import { createSecureContext, type SecureContext } from 'node:tls';
import { Worker } from 'node:worker_threads';

/** Reading them takes longer than the main process may be away from its windows. */
const READ_BESIDE = `
  const { getCACertificates } = require('node:tls');
  const known = new Set([...getCACertificates('default'), ...getCACertificates('system')]);
  require('node:worker_threads').parentPort.postMessage([...known]);
`;

let context: Promise<SecureContext> | undefined;

async function read(): Promise<SecureContext> {
  const [ca] = (await once(new Worker(READ_BESIDE, { eval: true }), 'message')) as [string[]];
  return createSecureContext({ ca });
}

/** Read at the first use, and again after a failure. */
export function systemAuthorities(): Promise<SecureContext> {
  context ??= read().catch((error: unknown) => {
    context = undefined;
    throw error;
  });
  return context;
}
