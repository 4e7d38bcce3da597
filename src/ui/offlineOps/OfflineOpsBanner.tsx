/** Says which changes made offline did not come about, and why. They are past saving, so it offers to put them away. */
import { useEffect, useState, useSyncExternalStore } from 'react';
import type { OfflineOpFailure } from '../../engine/events.ts';
import { getBridge } from '../bridge/bridge.ts';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { createOfflineOpsStore, type OfflineOpRow, type OfflineOpsStore } from './offlineOpsStore.ts';
import { shownFailure } from '../shownFailure.ts';

/**
 * Draws the changes that failed as a warning banner with a row for each. The rows come from a
 * store, either handed in or made when the banner mounts, and the banner redraws whenever that
 * store publishes a new snapshot. Dismissing a row or trying again only calls the store; what then
 * disappears or changes arrives with a later snapshot.
 */
const WANTED: Record<string, string> = {
  set_unread: 'Marking a message read or unread',
  set_starred: 'Starring a message',
  add_label: 'Adding a label to a message',
  remove_label: 'Removing a label from a message',
  archive: 'Archiving a message',
  move: 'Moving a message',
};

/**
 * A kind without an entry still gets a sentence, so a new kind from the engine never leaves a row
 * without words.
 */
export const describeOfflineOp = ({ kind }: Pick<OfflineOpFailure, 'kind'>): string =>
  WANTED[kind] ?? 'A change to a message';

export const describeOfflineOpOutcome = ({ status }: Pick<OfflineOpFailure, 'status'>): string =>
  status === 'dead'
    ? "didn't apply — the message no longer exists on the server."
    : "didn't apply, and won't be retried.";

/**
 * The choice falls between two components, not inside one, because hooks may not be called
 * conditionally. A store that is handed in is not disposed here: that stays with its owner.
 */
export function OfflineOpsBanner({ store }: { store?: OfflineOpsStore }) {
  return store ? <UnappliedChanges store={store} /> : <PageOfflineOpsBanner />;
}

function PageOfflineOpsBanner() {
  const [store, setStore] = useState<OfflineOpsStore | null>(null);
  // The store subscribes and starts reading as soon as it is made, so it is made in an effect,
  // whose cleanup can end it. Until then `store` is null and nothing is drawn.
  useEffect(() => {
    const own = createOfflineOpsStore(getBridge().live);
    // oxlint-disable-next-line react/set-state-in-effect -- it listens from its first moment to its last, as the view does
    setStore(own);
    return own.dispose;
  }, []);
  return store && <UnappliedChanges store={store} />;
}

function UnappliedChanges({ store }: { store: OfflineOpsStore }) {
  const { status, rows, error } = useSyncExternalStore(store.subscribe, store.getSnapshot);
  const isUnavailable = status === 'unavailable';
  // A store that is loading, inert or ready without rows draws nothing. An unavailable one is
  // drawn even without rows, since failures may exist that could not be read.
  if (rows.length === 0 && !isUnavailable) return null;
  const heading =
    rows.length === 1
      ? "1 change didn't reach your mail provider"
      : `${rows.length} changes didn't reach your mail provider`;
  return (
    <Banner
      tone="warning"
      title={rows.length > 0 ? heading : "Couldn't check for unapplied changes"}
      actions={
        isUnavailable && (
          <Button size="small" onClick={() => void store.refresh()}>
            Try again
          </Button>
        )
      }
    >
      {isUnavailable && <span>{rows.length > 0 ? 'This list may be incomplete' : shownFailure(error, '')}</span>}
      {rows.length > 0 && (
        <ul className="offline-ops">
          {rows.map((row) => (
            <UnappliedChange key={row.failure.op_id} row={row} onDismiss={store.dismiss} />
          ))}
        </ul>
      )}
    </Banner>
  );
}

/**
 * The button stays disabled while its acknowledgement is under way. A refusal enables it again and
 * puts the reason in the row.
 */
function UnappliedChange({ row, onDismiss }: { row: OfflineOpRow; onDismiss: OfflineOpsStore['dismiss'] }) {
  const { failure, dismissing, dismissError } = row;
  return (
    <li>
      <p>
        <span>{describeOfflineOp(failure)}</span> <span>{describeOfflineOpOutcome(failure)}</span>{' '}
        <small>{shownFailure(failure.error, '')}</small>
        {dismissError && <small role="alert">{dismissError}</small>}
      </p>
      <Button size="small" look="quiet" disabled={dismissing} onClick={() => void onDismiss(failure.op_id)}>
        Dismiss
      </Button>
    </li>
  );
}
