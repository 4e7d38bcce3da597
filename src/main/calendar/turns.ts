/**
 * What changes a calendar account goes one after another: a new engine may be told of all accounts while a page adds, switches
 * or removes one, and an old word that comes last would win.
 */
import type { AccountId } from '../../engine/accounts.ts';

export type Turns = <Value>(accountId: AccountId, work: () => Promise<Value>) => Promise<Value>;

export function createTurns(): Turns {
  const last = new Map<AccountId, Promise<unknown>>();
  return (accountId, work) => {
    const before = last.get(accountId) ?? Promise.resolve();
    const turn = before.then(work, work);
    last.set(accountId, turn);
    const forget = () => {
      if (last.get(accountId) === turn) last.delete(accountId);
    };
    turn.then(forget, forget);
    return turn;
  };
}
