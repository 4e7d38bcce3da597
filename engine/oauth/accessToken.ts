import type { AccessToken } from '../types.ts';

/** Whoever begins something now needs another one. */
export const isEnding = ({ endsAtMs, leadMs }: AccessToken, steadyNowMs: number): boolean =>
  steadyNowMs >= endsAtMs - leadMs;
