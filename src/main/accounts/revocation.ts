/** Sends a provider the word that a sign-in has ended. A silent one keeps nobody waiting for long. */
import { sendSecurely } from '../network/secureRequest.ts';
import type { RevokeRequest } from './purge.ts';

const TIMEOUT_MS = 10_000;

export const requestRevocation: RevokeRequest = async (url, { method, headers, body }) => {
  const { status, body: answer } = await sendSecurely(new URL(url), {
    method,
    headers: new Headers(headers),
    body: Buffer.from(body),
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  await answer?.cancel();
  return { status };
};
