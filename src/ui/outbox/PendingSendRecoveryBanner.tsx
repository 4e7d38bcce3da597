/** Tells of letters that were confirmed and whose window or program ended before they were sent for certain. It can't send them. */
import { useEffect, useState, useSyncExternalStore } from 'react';
import type { PendingSendRecord } from '../../../bridge/outbox.ts';
import { isPlatformShapedAccountId } from '../../engine/accounts.ts';
import { STANDINGS } from '../../shared/sending/sendWords.ts';
import { getBridge } from '../bridge/bridge.ts';
import { createPolled } from '../createPolled.ts';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { onCloudLeft } from '../mailboxRemovals.ts';

/** A window of its own may be closed over its letter at any time. */
const READ_EVERY_MS = 15_000;

/**
 * The shape of the account decides first, so savedToDrafts has no say for an account of the
 * platform.
 */
function whereaboutsOf({ accountId, savedToDrafts }: Pick<PendingSendRecord, 'accountId' | 'savedToDrafts'>): string {
  if (isPlatformShapedAccountId(accountId))
    return 'It’s kept on this device: the next message that you write offers it.';
  return savedToDrafts
    ? 'It’s saved in your Drafts — open it there and choose Edit draft to send it.'
    : 'Check your Drafts for it; if it isn’t there, write it again.';
}

/**
 * A rejected call and a refusal both give an empty list. The banner then shows nothing, and a
 * dismissal forgets nothing.
 */
async function readRecords(): Promise<readonly PendingSendRecord[]> {
  const answer = await getBridge()
    .compose.pendingSends()
    .catch(() => ({ ok: false }) as const);
  return answer.ok ? answer.records : [];
}

export function PendingSendRecoveryBanner() {
  const [pending] = useState(() => createPolled(readRecords, READ_EVERY_MS));
  // What onCloudLeft returns serves as the cleanup of the effect. The look replaces names of
  // letters that belong to the user who left, without waiting for the next poll.
  useEffect(() => onCloudLeft(() => void pending.look()), [pending]);
  // There is no snapshot until the first answer, and that is treated like an empty list.
  const records = useSyncExternalStore(pending.subscribe, pending.snapshot) ?? [];
  if (records.length === 0) return null;
  const dismiss = async ({ id }: PendingSendRecord) => {
    // Hides the notice at once, before the bridge is asked.
    pending.set(records.filter((record) => record.id !== id));
    // Confirmed again since, it may count down at this moment, and that mark has to stay.
    const isLeft = (await readRecords()).some((record) => record.id === id);
    // The mark is removed only if a fresh read still lists the id. If Boats and Kites are shown
    // and the new read holds Kites alone, dismissing Boats just hides it.
    if (isLeft) await getBridge().compose.forgetPendingSend(id);
  };
  // A record that is `firing` may have left, so it gets the uncertain wording. Any other status is
  // told as not sent, together with where the letter can be found.
  return (
    <Banner
      tone="warning"
      role="alert"
      title={
        records.length === 1
          ? "A message you sent didn't complete"
          : `${records.length} messages you sent didn't complete`
      }
    >
      <ul className="told-sends">
        {records.map((record) => (
          <li key={record.id}>
            <p>
              <span dir="auto">
                {record.subject.trim() || '(no subject)'}
                {record.to.length > 0 && ` — to ${record.to.join(', ')}`}
              </span>
              <small>
                {record.status === 'firing'
                  ? STANDINGS.uncertain.afterCrash
                  : `It was still counting down when Tavren Mail closed, so it was NOT sent. ${whereaboutsOf(record)}`}
              </small>
            </p>
            <Button size="small" look="quiet" onClick={() => void dismiss(record)}>
              Dismiss
            </Button>
          </li>
        ))}
      </ul>
    </Banner>
  );
}
