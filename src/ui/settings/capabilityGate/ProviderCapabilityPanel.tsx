/** Offers to read the calendars or address books that the user's providers keep, a row for each mailbox that has them. */
import { useRef, useState, useSyncExternalStore } from 'react';
import type { AccountId } from '../../../engine/accounts.ts';
import { failureText } from '../../../shared/failureText.ts';
import {
  providerCapabilityStore,
  type CapabilityMap,
  type ProviderCapability,
} from '../../accountsHub/providerCapabilities.ts';
import { Button } from '../../design/Button.tsx';
import { FeedbackLine } from '../../design/FeedbackLine.tsx';
import { Card, ListRow } from '../../design/ListRow.tsx';
import { useKeptFocus } from '../useKeptFocus.ts';
import {
  capabilityView,
  defaultAccountLabel,
  grantFailureCopy,
  grantProviderCapability,
  type CapabilityGrantResult,
} from './readGrant.ts';

/**
 * Typed as a Record over ProviderCapability, so a new capability does not compile until it has a
 * label here.
 */
const BLOCK_LABELS: Record<ProviderCapability, string> = {
  calendar: 'Provider calendars',
  contacts: 'Provider address books',
};

export interface ProviderCapabilityRowsProps {
  capability: ProviderCapability;
  statuses: CapabilityMap;
  onConnect(accountId: AccountId): Promise<CapabilityGrantResult>;
}

/**
 * Takes its data and its connect action as props and touches no store, so it can be rendered with
 * plain values. Each click runs connect, whose outcome ends up either in the failures of this card
 * or in new statuses from the caller.
 */
export function ProviderCapabilityRows({ capability, statuses, onConnect }: ProviderCapabilityRowsProps) {
  // One id for the whole card, so only one permission round runs at a time, whichever row started
  // it.
  const [busyId, setBusyId] = useState<AccountId | null>(null);
  // Kept per mailbox, so a round for one row leaves the message of another standing. An empty
  // string counts as no failure.
  const [failures, setFailures] = useState<Record<AccountId, string>>({});
  const rowsRef = useRef<HTMLDivElement>(null);
  // What is connected needs no button any more, and the next one is for another mailbox.
  useKeptFocus(rowsRef, statuses, '');
  // Sorting keeps the rows in place whatever order the statuses came in. A mailbox without a
  // status for this capability yields an empty array, which flatMap drops.
  const rows = Object.keys(statuses)
    .sort()
    .flatMap((accountId) => {
      const status = statuses[accountId]?.[capability];
      return status ? [{ accountId, view: capabilityView(status, capability) }] : [];
    });
  // Has to stay below the hooks, because React needs the same hooks to run in every render, also
  // when there is no row.
  if (rows.length === 0) return null;

  const connect = async (accountId: AccountId) => {
    // The other buttons are marked with aria-disabled, which by itself does not stop a click, so a
    // second round is turned away here.
    if (busyId !== null) return;
    // Builds on the latest failures rather than on those of the render that was clicked, since it
    // also runs after the await.
    const tell = (text: string) => setFailures((known) => ({ ...known, [accountId]: text }));
    setBusyId(accountId);
    tell('');
    try {
      const result = await onConnect(accountId);
      // A refusal arrives as a resolved result; the catch below is for a call that rejected.
      if (!result.ok) tell(grantFailureCopy(result, capability));
    } catch (error) {
      tell(`The permission request failed: ${failureText(error, 'unknown error')}`);
    }
    // Reached after success, refusal and rejection alike, because the catch does not rethrow.
    // Without it every button would stay blocked.
    setBusyId(null);
  };

  return (
    <Card label={BLOCK_LABELS[capability]}>
      <div ref={rowsRef} className="tavren-capabilities" tabIndex={-1}>
        {rows.map(({ accountId, view: { kind, headline, detail, canConnect } }) => {
          const label = defaultAccountLabel(accountId);
          const verb = kind === 'error' ? 'Reconnect' : 'Connect';
          const failure = failures[accountId];
          return (
            <div key={accountId} className="tavren-capability">
              <ListRow
                title={label}
                detail={
                  <>
                    <span role="status">{headline}</span>
                    {detail && <span>{` · ${detail}`}</span>}
                  </>
                }
                end={
                  canConnect && (
                    <Button
                      size="small"
                      aria-label={`${verb} ${capability} for ${label}`}
                      isBusy={busyId === accountId}
                      aria-disabled={busyId !== null || undefined}
                      onClick={() => void connect(accountId)}
                    >
                      {busyId === accountId ? 'Waiting for your provider…' : verb}
                    </Button>
                  )
                }
              />
              <FeedbackLine feedback={failure ? { isFault: true, text: failure } : null} />
            </div>
          );
        })}
      </div>
    </Card>
  );
}

export function ProviderCapabilityPanel({ capability }: { capability: ProviderCapability }) {
  const store = providerCapabilityStore();
  // React compares the results of get by identity, so the store has to return the same object
  // until something changes. Both functions are handed over detached from the store and cannot
  // rely on this.
  const statuses = useSyncExternalStore(store.subscribe, store.get);
  return (
    <ProviderCapabilityRows
      capability={capability}
      statuses={statuses}
      onConnect={(accountId) => grantProviderCapability({ accountId }, capability)}
    />
  );
}
