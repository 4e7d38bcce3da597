/** A window begins with what the last one was left with: the mail, or the Digest over it and the mailbox that it was for. */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { ViewKind } from '../../../bridge/appearance.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { UseAccounts } from '../accountsHub/accountsHub.ts';
import { getBridge } from '../bridge/bridge.ts';
import { claimFocus } from '../focus.ts';
import type { FirstRun } from '../onboarding/firstRun.ts';
import type { Navigation } from './navigation.ts';

function store(accountId: AccountId, view: ViewKind): void {
  getBridge()
    .setActiveView(accountId, view)
    .catch(() => {
      // The next window begins as this one did.
    });
}

/** One that can't be read begins with the mail. */
const isLeftInDigest = (accountId: AccountId): Promise<boolean> =>
  getBridge()
    .getActiveView(accountId, 'classic')
    .then(
      (view) => view === 'cockpit',
      () => false,
    );

export function useStoredView(
  { peek, toView }: Pick<Navigation, 'peek' | 'toView'>,
  { accounts, activeAccountId, accountsLoadState, setActiveAccount }: UseAccounts,
  firstRun: FirstRun,
): void {
  const [start] = useState(claimFocus);
  const hasBegun = useRef(false);
  const openedFor = useRef<AccountId | null>(null);

  const openDigest = useEffectEvent((ownerId: AccountId) => {
    openedFor.current = ownerId;
    flushSync(() => setActiveAccount(ownerId));
    toView('digest');
  });
  const begin = useEffectEvent(async () => {
    const isLeft = await Promise.all(accounts.map(({ accountId }) => isLeftInDigest(accountId)));
    const [owner, ...others] = accounts.filter((_, index) => isLeft[index]);
    // Earlier versions noted it for any number of them.
    for (const { accountId } of others) store(accountId, 'classic');
    // Whoever has clicked already is at work in the mail.
    if (owner && start.holds()) openDigest(owner.accountId);
  });
  const isListed = accounts.length > 0 && accountsLoadState.kind !== 'loading';
  useEffect(() => {
    if (hasBegun.current || !isListed || firstRun === 'unknown') return;
    hasBegun.current = true;
    // The first steps end in the mail.
    if (firstRun !== 'running') void begin();
  }, [isListed, firstRun]);

  /** Only the mailbox whose Digest is open is noted so: by that the next window finds it. */
  const follow = useEffectEvent(() => {
    const view = peek.snapshot();
    const before = openedFor.current;
    const now = view === 'digest' ? activeAccountId : view === null ? null : before;
    if (now === before) return;
    openedFor.current = now;
    if (accounts.some(({ accountId }) => accountId === before)) store(before!, 'classic');
    if (now !== null) store(now, 'cockpit');
  });
  useEffect(() => peek.subscribe(() => follow()), [peek]);
  useEffect(() => {
    if (activeAccountId !== null) follow();
  }, [activeAccountId]);
}
