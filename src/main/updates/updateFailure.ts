/** Why an update did not arrive, in words that end the sentence "Update check failed: …". */
export class UpdateFailure extends Error {}

const REASONS = [
  [/^(ENOTFOUND|EAI_AGAIN)$/, 'the server’s address was not found', 'unknown_name'],
  [/^(ECONNREFUSED|EHOSTUNREACH|ENETUNREACH|ENETDOWN)$/, 'the server can’t be reached', 'unreachable'],
  [/^(ECONNRESET|EPIPE)$/, 'the connection broke', 'reset'],
  [/^(ETIMEDOUT|ABORT_ERR|23)$/, 'the server took too long', 'silent'],
  [/CERT|SIGNATURE|ISSUER/, 'nobody trusted vouches for the server', 'certificate'],
  [/^(EPROTO|ERR_SSL.*)$/, 'the server speaks no safe HTTPS', 'tls'],
  [/^(ENOSPC|EDQUOT)$/, 'the disk is full', 'disk_full'],
  [/^(EACCES|EPERM|EROFS)$/, 'Tavren Mail may not write the update to the disk', 'not_writable'],
  [/^TAR_/, 'the package is damaged', 'damaged'],
] as const;

/** For the log: the kind, and the number of a server that refused. All else is about what it offered. */
export function factsOfUpdateFailure(words: string) {
  const status = /\bHTTP (\d{3}) from feed/.exec(words)?.[1];
  const kind = REASONS.find(([, known]) => words.includes(known))?.[2];
  return [kind ?? (status ? 'refused' : 'unusable_offer'), status && Number(status)] as const;
}

/** What can't be foreseen keeps its own words. */
export function asUpdateFailure(error: unknown): unknown {
  if (error instanceof UpdateFailure) return error;
  // Of a server's several addresses each has failed, for reasons much alike.
  const first: unknown = error instanceof AggregateError ? error.errors[0] : error;
  const { code = '' } = (first ?? {}) as { code?: string | number };
  const words = REASONS.find(([codes]) => codes.test(String(code)))?.[1];
  return words ? new UpdateFailure(words, { cause: error }) : error;
}
