/** Tells what went wrong around messages that were sent. It offers no second try: that would send them twice. */
import { useEffect, useState, useSyncExternalStore, type ReactNode } from 'react';
import type { UnfiledSendRow } from '../../data/sendJournal.ts';
import { isRefusedRecipient } from '../../engine/failures.ts';
import { isStoreKeyUnavailableMessage } from '../../engine/notices.ts';
import { STANDINGS } from '../../shared/sending/sendWords.ts';
import { getBridge } from '../bridge/bridge.ts';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { absoluteTimeTitle } from '../message/viewModels.ts';
import { createSendWarningsStore, type SendWarningsRow, type SendWarningsStore } from './sendWarningsStore.ts';
import { shownFailure } from '../shownFailure.ts';

/**
 * A given store stays its owner's to dispose of; without one the banner makes its own.
 */
export function SendWarningsBanner({ store }: { store?: SendWarningsStore }) {
  return store ? <Warnings store={store} /> : <PageSendWarningsBanner />;
}

function PageSendWarningsBanner() {
  const [store, setStore] = useState<SendWarningsStore | null>(null);
  useEffect(() => {
    // Made in the effect and not during render, so that each store made here is also disposed of
    // when the banner goes. Until it is there, nothing is drawn.
    const own = createSendWarningsStore(getBridge().live);
    // oxlint-disable-next-line react/set-state-in-effect -- it listens from its first moment to its last, as the view does
    setStore(own);
    return own.dispose;
  }, []);
  return store && <Warnings store={store} />;
}

/**
 * Chooses the words by lines of warning, and counts messages only for the number. Two rows with
 * one line each, one refused and one about a missing copy, give `refused` 1 of 2, so it is mixed:
 * “2 messages you sent need your attention”. One row holding both kinds is mixed as well. Rows
 * from the journal are not counted here.
 */
function headingOf(rows: readonly SendWarningsRow[]): string {
  const lines = rows.flatMap(({ warnings }) => warnings);
  const refused = lines.filter(isRefusedRecipient).length;
  const isMixed = refused > 0 && refused < lines.length;
  if (rows.length === 1) {
    if (isMixed) return 'A message you sent needs your attention';
    return refused > 0
      ? 'A message you sent did not reach every recipient'
      : 'A message you sent may be missing from Sent';
  }
  if (isMixed) return `${rows.length} messages you sent need your attention`;
  return refused > 0
    ? `${rows.length} messages you sent did not reach every recipient`
    : `${rows.length} messages you sent may be missing from Sent`;
}

const journalText = ({ phase, submittedAt, subject }: UnfiledSendRow) => {
  const named = subject?.trim() ? `“${subject.trim()}”` : 'A message';
  const when = absoluteTimeTitle(submittedAt);
  // Only `unconfirmed` leaves the delivery open; any other phase is told as sent, with just the
  // copy outstanding. A subject of blanks counts as none.
  return phase === 'unconfirmed'
    ? `${named}, sent ${when}, ${STANDINGS.uncertain.notice}`
    : `${named} was sent ${when}. Its copy for the Sent folder is still waiting, and is filed at the next connection.`;
};

function Warnings({ store }: { store: SendWarningsStore }) {
  // `rows` hold warnings told by events and are dismissed by `requestId`; `persisted` holds
  // records of the journal, dismissed by `draftId`. After a failed read both may still be listed
  // beside the error.
  const { rows, persisted, persistedStatus, persistedError } = useSyncExternalStore(store.subscribe, store.getSnapshot);
  // The notice above says already that no mail on this computer can be read.
  const isUnavailable = persistedStatus === 'unavailable' && !isStoreKeyUnavailableMessage(persistedError ?? '');
  // A record that could not be read is worth a banner even without rows, and then it has no title.
  // With a missing store key alone nothing is drawn.
  if (rows.length + persisted.length === 0 && !isUnavailable) return null;
  return (
    <Banner
      tone="warning"
      {...(rows.length > 0 && { title: headingOf(rows) })}
      actions={
        isUnavailable && (
          <Button size="small" onClick={() => void store.refresh()}>
            Try again
          </Button>
        )
      }
    >
      {isUnavailable && <span>The record of sends could not be read: {shownFailure(persistedError, '')}</span>}
      <ul className="told-sends">
        {rows.map(({ requestId, subject, warnings }) => (
          <Told key={requestId} onDismiss={() => store.dismiss(requestId)}>
            {subject && <strong dir="auto">“{subject}”</strong>}
            {warnings.map((line) => (
              <span key={line}>{line}</span>
            ))}
          </Told>
        ))}
        {persisted.map((row) => (
          <Told key={row.draftId} draftId={row.draftId} onDismiss={() => store.dismissPersisted(row.draftId)}>
            <span>{journalText(row)}</span>
          </Told>
        ))}
      </ul>
    </Banner>
  );
}

/**
 * `draftId` is given for journal rows alone; where it is undefined React leaves the attribute out.
 */
function Told({ draftId, children, onDismiss }: { draftId?: string; children: ReactNode; onDismiss(): void }) {
  return (
    <li data-draft-id={draftId}>
      <p>{children}</p>
      <Button size="small" look="quiet" onClick={onDismiss}>
        Dismiss
      </Button>
    </li>
  );
}
