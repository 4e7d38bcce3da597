/** Tells at the foot of the list how far the mailboxes are that are being fetched for the first time. */
import { healthOf, type AccountStatusesInput } from '../../accountStatus/bannerModel.ts';
import { FIRST_SYNC_IN_PROGRESS_LABEL } from '../../accountStatus/freshness.ts';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import { ListStatus } from '../../design/ListStatus.tsx';

export interface FirstSyncProps {
  accounts: readonly Pick<AccountSummary, 'accountId' | 'displayName'>[];
  statuses: AccountStatusesInput;
}

export function FirstSync({ accounts, statuses }: FirstSyncProps) {
  const fetched = accounts.flatMap(({ accountId, displayName }) => {
    const health = healthOf(statuses, accountId);
    return health?.isFirstSync && health.kind === 'syncing' ? [{ displayName, progress: health.progress }] : [];
  });
  if (fetched.length === 0) return null;
  const done = fetched.reduce((sum, { progress = 0 }) => sum + progress, 0) / fetched.length;
  // The line is short: names only where they tell a mailbox from the others.
  const isAll = fetched.length === accounts.length;
  const whose = isAll ? '' : ` of ${fetched.map(({ displayName }) => displayName).join(', ')}`;
  return (
    <ListStatus
      tone="progress"
      title={FIRST_SYNC_IN_PROGRESS_LABEL}
      text={done > 0 ? `What is here${whose} can be read and answered.` : `The newest mail${whose} comes first.`}
      done={done}
      // Its figure changes every few seconds: who listens is told once.
      aria-live="off"
    >
      {done > 0 && <span>{`${Math.floor(done * 100)} %`}</span>}
    </ListStatus>
  );
}
