/** Has mailboxes looked at: however often a change is told, the mail server is asked now and then. */
import type { AccountId } from '../../src/engine/accounts.ts';
import type { Engine } from '../types.ts';

/** Between two looks at a mailbox. A server that needs longer for one rests as long. */
const REST_MS = 10_000;

export function createLooks({ accounts, after, steadyNow }: Pick<Engine, 'accounts' | 'after' | 'steadyNow'>) {
  /** Those that were looked at just now, and whether something has changed since. */
  const resting = new Map<AccountId, { hasChanged: boolean }>();
  let isStopped = false;

  async function look(accountId: AccountId): Promise<void> {
    const rest = { hasChanged: false };
    resting.set(accountId, rest);
    const beganMs = steadyNow();
    const session = accounts.get(accountId);
    // One that is not connected looks at everything when it is back, and must not be made to sign in before its time.
    if (session?.isOnline()) await session.synchronise().catch(() => {});
    after(Math.max(REST_MS, steadyNow() - beganMs), () => {
      resting.delete(accountId);
      if (rest.hasChanged) want(accountId);
    });
  }

  function want(accountId: AccountId): void {
    const rest = resting.get(accountId);
    if (rest) rest.hasChanged = true;
    else if (!isStopped) void look(accountId);
  }

  return {
    want,
    stop: () => void (isStopped = true),
  };
}
