/** The letters that were confirmed and have not left, with what can be done about each. Each stands in one place only. */
import { useState, useSyncExternalStore } from 'react';
import { isOutdated, type OutboxItem } from '../../../bridge/outbox.ts';
import { Button } from '../design/Button.tsx';
import { createPolled } from '../createPolled.ts';
import { EmptyState } from '../design/EmptyState.tsx';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { TavrenPlate } from '../graphics/TavrenPlate.tsx';
import { relativeTime } from '../message/viewModels.ts';
import { useClock } from '../useClock.ts';
import { OUTBOX_STATUS_PLATE, outboxHint, outboxLabel } from './outboxCopy.ts';
import { isAutoReplayEnabled } from './replayer.ts';
import { readSchedule, ScheduledSends } from './ScheduledSends.tsx';
import { SendAgain } from './SendAgain.tsx';
import { readSendRecords, UncertainSendsSection } from './UncertainSends.tsx';
import { useMailboxName } from './useMailboxName.ts';
import { useOutbox } from './useOutbox.ts';
import { keyOf } from './useOutboxCounts.ts';

/**
 * In milliseconds, so both lists below are asked for again every 15 seconds.
 */
const READ_EVERY_MS = 15_000;

/**
 * Joins three sources: the queue, the record of sends and the schedule. The record wins: a letter
 * found there is taken out of the other two by its key. If one draft is uncertain in all three, it
 * shows once, under the section for uncertain sends.
 */
export function OutboxView() {
  // The initializer of useState runs once per mount, so subscribe and snapshot stay the same
  // functions from render to render. A source made anew on each render would make
  // useSyncExternalStore subscribe again each time.
  const [records] = useState(() => createPolled(readSendRecords, READ_EVERY_MS));
  const [schedule] = useState(() => createPolled(readSchedule, READ_EVERY_MS));
  const sends = useSyncExternalStore(records.subscribe, records.snapshot);
  const later = useSyncExternalStore(schedule.subscribe, schedule.snapshot);
  // The record of sends tells most of a letter, and settles it everywhere.
  const recorded = new Set(sends?.kind === 'ready' ? sends.items.map(keyOf) : []);
  // A job names its account and draft with underscores, so both are renamed here to build the same
  // key as the record. While the schedule is loading or unreadable this stays empty, and the
  // section gets that state itself instead of these jobs.
  const jobs =
    later?.kind === 'ready'
      ? later.jobs.filter((job) => !recorded.has(keyOf({ accountId: job.account_id, draftId: job.draft_id })))
      : [];
  // Both reads must have succeeded, because a list that is loading or unreadable proves nothing
  // about being empty. Failures are added since they have no key in `recorded`: no items, one
  // failure and no jobs give 0 + 1 + 0, so the view does not claim to be empty.
  const isNothingElse =
    sends?.kind === 'ready' && later?.kind === 'ready' && recorded.size + sends.failures.length + jobs.length === 0;
  return (
    <>
      <Queue recorded={recorded} isNothingElse={isNothingElse} />
      <UncertainSendsSection load={sends} />
      <ScheduledSends load={later?.kind === 'ready' ? { ...later, jobs } : later} onChanged={schedule.look} />
    </>
  );
}

/** `recorded` letters are shown below it. */
function Queue({ recorded, isNothingElse }: { recorded: ReadonlySet<string>; isNothingElse: boolean }) {
  const { view, busy, notes, isSendingAll, outbox } = useOutbox();
  if (view.kind === 'loading') return <p className="outbox-quiet">Loading…</p>;
  if (view.kind === 'unreadable') {
    // An unreadable queue is told as an alert and offers a new read, with no letters and no
    // sending, since the items are not known.
    return (
      <div className="tavren-empty" role="alert">
        <TavrenIcon name="status-danger" size={24} />
        <h2>Tavren Mail couldn’t read your Outbox</h2>
        <p>Messages may still be waiting to send. {view.error}</p>
        <div className="tavren-empty-action">
          <Button icon="refresh" onClick={() => void outbox.read()}>
            Try again
          </Button>
        </div>
      </div>
    );
  }
  // Done here and not in the hook, because what is recorded elsewhere is known to the view alone.
  const items = view.items.filter((item) => !recorded.has(keyOf(item)));
  // Unreadable records count as content. With no items and one such record the sum is 1, so the
  // note about it is shown and not the empty state.
  if (items.length + view.unreadable === 0) {
    // The queue is empty but another section has something, or could not be read. Silence is right
    // then, as the empty state would speak for the whole view.
    if (!isNothingElse) return null;
    return (
      <EmptyState
        title="Outbox is empty"
        hint="Nothing is waiting to send. Messages only land here if a send you confirmed couldn’t reach the mail server."
        visual={{ state: 'outbox_empty' }}
      />
    );
  }
  // The button for all needs at least one visible letter that is queued and not withheld. Letters
  // that are held, failed or uncertain do not bring it up; they have their own buttons.
  return (
    <>
      {items.some(({ status, isWithheld }) => status === 'queued' && !isWithheld) && (
        <p className="outbox-all">
          <Button size="small" isBusy={isSendingAll} onClick={() => void outbox.sendAll()}>
            Send all now
          </Button>
        </p>
      )}
      {view.unreadable > 0 && <p role="status">{unreadableNote(view.unreadable)}</p>}
      <ul className="outbox-list">
        {items.map((item) => (
          <QueuedLetter
            key={item.id}
            item={item}
            isBusy={busy.has(item.id)}
            note={notes.get(item.id)}
            onSend={() => void outbox.retry(item)}
            onDiscard={() => void outbox.discard(item)}
          />
        ))}
      </ul>
    </>
  );
}

/**
 * Used for counts above zero; 1 gives “One record here” and 3 gives “3 records here”.
 */
const unreadableNote = (count: number) =>
  `${count === 1 ? 'One record here' : `${count} records here`} can’t be read, and may be a message. Nothing of it was sent or removed.`;

interface QueuedLetterProps {
  item: OutboxItem;
  isBusy: boolean;
  note: string | undefined;
  onSend(): void;
  onDiscard(): void;
}

/**
 * A withheld letter shows its time, label and hint, but not its subject, recipients, mailbox or
 * buttons.
 */
function QueuedLetter({ item, isBusy, note, onSend, onDiscard }: QueuedLetterProps) {
  const now = useClock();
  const mailbox = useMailboxName(item.accountId);
  const { status, rail, subject, error, createdAt, isWithheld } = item;
  // The setting for automatic replay is read on each render, so the hint follows it from the next
  // render on.
  const hint = outboxHint(item, now, isAutoReplayEnabled());
  const label = outboxLabel(item);
  // A letter on its way, one with an outdated error and one on the `resend` rail get no send
  // button. The latter two can still be discarded, as Discard depends on the status alone. An
  // uncertain letter that passes goes through the two steps of SendAgain.
  const canSend = status !== 'sending' && !isOutdated(error) && rail !== 'resend';
  return (
    <li>
      <TavrenPlate name={OUTBOX_STATUS_PLATE[status]} />
      <div className="outbox-letter">
        <strong dir="auto">{isWithheld ? 'Message from a Tavren mailbox' : subject.trim() || '(no subject)'}</strong>
        <span>
          {!isWithheld && (
            <>
              <bdi>{[...item.to, ...item.cc, ...item.bcc].join(', ')}</bdi> ·{' '}
            </>
          )}
          {relativeTime(new Date(createdAt).toISOString(), now)}
          {mailbox && !isWithheld && ` · from ${mailbox}`}
        </span>
        {/* The hint of one that may have arrived begins with its label. */}
        {(status !== 'uncertain' || isWithheld) && <span>{label}</span>}
        {hint && <span>{hint}</span>}
        {note && <span role="alert">{note}</span>}
      </div>
      {!isWithheld && (
        <div className="outbox-actions">
          {canSend &&
            (status === 'uncertain' ? (
              <SendAgain isBusy={isBusy} onSend={onSend} />
            ) : (
              <Button size="small" isBusy={isBusy} onClick={onSend}>
                {status === 'held' ? 'Send now' : 'Retry'}
              </Button>
            ))}
          {status !== 'sending' && (
            <Button size="small" look="quiet" isBusy={isBusy} onClick={onDiscard}>
              Discard
            </Button>
          )}
        </div>
      )}
    </li>
  );
}
