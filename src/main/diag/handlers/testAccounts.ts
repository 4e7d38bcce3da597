/** Which mailboxes may be added and removed from outside, and what the engine may be told of one. */
import { fieldsOf, isNonEmptyText } from '../../../../bridge/values.ts';
import { isPlatformShapedAccountId } from '../../../engine/accounts.ts';
import { describeUnavailable, REGISTRY_SOURCES, rowsOf, type AllRegistries } from './accountsRead.ts';

const TEST_ID_ALLOWLIST: ReadonlySet<string> = new Set(['local:diag-test-1', 'local:diag-test-2']);

export const TEST_ACCOUNT_RULE =
  "only test accounts may be changed here: an address that begins with 'test+', or the id local:diag-test-1 or local:diag-test-2";

/** Each start forgets them, and not their mail. */
const NOT_KNOWN = 'this one is not known now, and can be removed after it was added again';

const isTestAddress = (email: unknown) => typeof email === 'string' && /^test\+[^@]*@[^@]+$/i.test(email);

export const isTestId = (accountId: unknown): boolean => TEST_ID_ALLOWLIST.has(accountId as string);

/**
 * Why a configuration goes to nobody; undefined for one that may. With a sign-in of the user's own provider the engine would
 * bring its token along, to whatever server the caller names.
 */
export function forbiddenConfig(config: object): string | undefined {
  const { oauth } = fieldsOf(config);
  return oauth === undefined || oauth === null ? undefined : "a config with 'oauth' is never passed on";
}

/** The addresses under which it was set up; undefined where nobody can tell. */
function addressesOf(accountId: string, registries: AllRegistries): string[] | undefined {
  if (!registries.engine.ok || !registries.native.ok) return undefined;
  const rows = REGISTRY_SOURCES.flatMap((source) => rowsOf(registries[source]));
  return rows.filter(({ account_id }) => account_id === accountId).map(({ email }) => email);
}

/** Why it may not be added; undefined when it may. No test takes the place of a mailbox of the user's. */
export function obstacleToAdding(config: object, registries: AllRegistries): string | undefined {
  const { account_id: accountId, email } = fieldsOf(config);
  if (isTestId(accountId)) return undefined;
  if (!isTestAddress(email)) return TEST_ACCOUNT_RULE;
  if (!isNonEmptyText(accountId)) return "field 'account_id' must be a non-empty string";
  const taken = addressesOf(accountId, registries);
  if (!taken) return 'nobody can tell now whether this id is taken';
  const isFree = taken.every(isTestAddress) && !isPlatformShapedAccountId(accountId);
  return isFree ? undefined : `'${accountId}' is no test account`;
}

/**
 * The same for removing it. It goes by the address that it was set up with, whatever a caller says. One that was `added` here
 * is no longer known once the engine has started anew, and its mail is still there.
 */
export function obstacleToRemoving(
  accountId: string,
  registries: AllRegistries,
  added: ReadonlySet<string>,
): string | undefined {
  if (isTestId(accountId)) return undefined;
  const addresses = addressesOf(accountId, registries);
  if (!addresses)
    return `${describeUnavailable(registries.unavailable)}: nobody can tell whether this is a test account`;
  if (!addresses.every(isTestAddress)) return TEST_ACCOUNT_RULE;
  return addresses.length > 0 || added.has(accountId) ? undefined : `${TEST_ACCOUNT_RULE}; ${NOT_KNOWN}`;
}
