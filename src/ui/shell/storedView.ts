/** A window begins with what the last one was left with: the mail, or the Digest over it. Each mailbox has its own. */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { ViewKind } from '../../../bridge/appearance.ts';
import type { AccountId } from '../../engine/accounts.ts';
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

export function useStoredView(go: Navigation, accountId: AccountId | null, firstRun: FirstRun): void {
  const { peek } = go;
  const [start] = useState(claimFocus);
  const hasBegun = useRef(false);
  const openedFor = useRef<AccountId | null>(null);

  const openDigest = useEffectEvent((ownerId: AccountId) => {
    // Whoever has clicked already is at work in the mail.
    if (!start.holds()) return;
    openedFor.current = ownerId;
    go.toView('digest');
  });
  useEffect(() => {
    if (hasBegun.current || accountId === null || firstRun === 'unknown') return;
    hasBegun.current = true;
    // The first steps end in the mail.
    if (firstRun === 'running') return;
    getBridge()
      .getActiveView(accountId, 'classic')
      .then(
        (view) => view === 'cockpit' && openDigest(accountId),
        () => {
          // It begins with the mail.
        },
      );
  }, [accountId, firstRun]);

  const follow = useEffectEvent(() => {
    const view = peek.snapshot();
    if (view === 'digest' && openedFor.current === null && accountId !== null) {
      openedFor.current = accountId;
      store(accountId, 'cockpit');
    } else if (view === null && openedFor.current !== null) {
      store(openedFor.current, 'classic');
      openedFor.current = null;
    }
  });
  useEffect(() => peek.subscribe(() => follow()), [peek]);
}
