/** Why an update did not arrive, in words that end the sentence "Update check failed: …". */
export class UpdateFailure extends Error {}

const REASONS: [codes: RegExp, words: string][] = [
  [/^(ENOTFOUND|EAI_AGAIN)$/, 'the server’s address was not found'],
  [/^(ECONNREFUSED|EHOSTUNREACH|ENETUNREACH|ENETDOWN)$/, 'the server can’t be reached'],
  [/^(ECONNRESET|EPIPE)$/, 'the connection broke'],
  [/^(ETIMEDOUT|ABORT_ERR|23)$/, 'the server took too long'],
  [/CERT|SIGNATURE|ISSUER/, 'nobody trusted vouches for the server'],
  [/^(EPROTO|ERR_SSL.*)$/, 'the server speaks no safe HTTPS'],
  [/^(ENOSPC|EDQUOT)$/, 'the disk is full'],
  [/^(EACCES|EPERM|EROFS)$/, 'Tavren Mail may not write the update to the disk'],
  [/^TAR_/, 'the package is damaged'],
];

/** What can't be foreseen keeps its own words. */
export function asUpdateFailure(error: unknown): unknown {
  if (error instanceof UpdateFailure) return error;
  // Of a server's several addresses each has failed, for reasons much alike.
  const first: unknown = error instanceof AggregateError ? error.errors[0] : error;
  const { code = '' } = (first ?? {}) as { code?: string | number };
  const words = REASONS.find(([codes]) => codes.test(String(code)))?.[1];
  return words ? new UpdateFailure(words, { cause: error }) : error;
}
