/** Letters that the mail engine holds for a later time. They leave without this window. */
import { useState } from 'react';
import type { ScheduledSend } from '../../../bridge/outbox.ts';
import { scheduleTimeProblem } from '../../shared/sending/scheduleTime.ts';
import { STANDINGS } from '../../shared/sending/sendWords.ts';
import { getBridge } from '../bridge/bridge.ts';
import { formatSendAt } from '../composer/send/IntentPreviewSheet.tsx';
import { fromLocalInputValue, toLocalInputValue } from '../composer/send/localTime.ts';
import { Button } from '../design/Button.tsx';
import { TextField } from '../design/Field.tsx';
import { moveFocus } from '../focus.ts';
import { TavrenPlate } from '../graphics/TavrenPlate.tsx';
import type { PlateName } from '../graphics/names.ts';
import { toasts } from '../toast/toasts.ts';
import { useMailboxName } from './useMailboxName.ts';
import { shownFailure } from '../shownFailure.ts';

/**
 * A schedule that was not read yet is neither of these: the section gets undefined for it and says
 * that it is loading.
 */
export type Schedule = { kind: 'unreadable'; error: string } | { kind: 'ready'; jobs: readonly ScheduledSend[] };

/**
 * The keys are also the list of states this window knows; stateOf checks against them.
 */
const STATES: Record<string, { label: string; plate: PlateName }> = {
  scheduled: { label: STANDINGS.waiting.schedule, plate: 'status-info' },
  sending: { label: STANDINGS.leaving.schedule, plate: 'outbox' },
  not_sent: { label: STANDINGS.notSent.schedule, plate: 'status-danger' },
  uncertain: { label: STANDINGS.uncertain.schedule, plate: 'status-warning' },
};
/**
 * A state without a row here counts as uncertain, which promises neither that the letter left nor
 * that it did not. Object.hasOwn keeps inherited names out: `constructor` gives `uncertain` and
 * not a function.
 */
const stateOf = ({ state }: ScheduledSend) => (Object.hasOwn(STATES, state) ? state : 'uncertain');
/**
 * Goes through stateOf, so a job in an unknown state is over too and can be dismissed.
 */
const isOver = (job: ScheduledSend) => ['not_sent', 'uncertain'].includes(stateOf(job));
/**
 * This is the React key of a row. With op_id in it, a job with another operation for the same
 * draft starts as a new row, without the old typed time or note. The separator keeps `a`, `bc`
 * apart from `ab`, `c`.
 */
const keyOf = ({ account_id, draft_id, op_id }: ScheduledSend) => [account_id, draft_id, op_id].join('\0');

/**
 * A rejected call is turned into the same shape as a refusal, so callers tell both from a schedule
 * that is empty.
 */
export async function readSchedule(): Promise<Schedule> {
  const answer = await getBridge()
    .live.listScheduledSends()
    .catch((error: unknown) => ({ ok: false, reason: 'read_failed', error: shownFailure(error, '') }) as const);
  if (answer.ok) return { kind: 'ready', jobs: answer.sends };
  const error = answer.reason === 'no_engine' ? 'The mail engine isn’t running.' : shownFailure(answer.error, '');
  return { kind: 'unreadable', error };
}

export function ScheduledSends({ load, onChanged }: { load: Schedule | undefined; onChanged(): Promise<void> }) {
  // Empty also while loading or unreadable, which is why the sentence that nothing is scheduled
  // asks for `ready` as well.
  const jobs = load?.kind === 'ready' ? load.jobs : [];
  return (
    <section className="outbox-section" aria-labelledby="outbox-scheduled">
      <h3 id="outbox-scheduled" tabIndex={-1}>
        Scheduled
      </h3>
      {!load && <p className="outbox-quiet">Loading…</p>}
      {load?.kind === 'unreadable' && (
        <p role="alert">Tavren Mail couldn’t read what is scheduled. It may still be sent at its time. {load.error}</p>
      )}
      {load?.kind === 'ready' && jobs.length === 0 && <p className="outbox-quiet">Nothing is scheduled.</p>}
      {jobs.length > 0 && (
        <ul className="outbox-list">
          {jobs.map((job) => (
            <ScheduledLetter key={keyOf(job)} job={job} onChanged={onChanged} />
          ))}
        </ul>
      )}
    </section>
  );
}

function ScheduledLetter({ job, onChanged }: { job: ScheduledSend; onChanged(): Promise<void> }) {
  const { account_id: accountId, draft_id: draftId, send_at_ms: sendAt, recipients, error } = job;
  const state = stateOf(job);
  // The row exists for certain, because stateOf returns a key of STATES.
  const { label, plate } = STATES[state]!;
  const subject = job.subject.trim() || '(no subject)';
  const mailbox = useMailboxName(accountId);
  // Null means that the editor is closed. An empty string is an open editor with a cleared field,
  // so tests must compare with null and not for truth.
  const [typed, setTime] = useState<string | null>(null);
  // Once the job is no longer waiting, the editor closes by itself, even if a typed time is still
  // stored. The note then appears in the letter and not in the field.
  const time = state === 'scheduled' ? typed : null;
  // Taken once per row and used just as the lower bound of the picker. The check that counts is
  // made against the current clock in reschedule.
  const [earliest] = useState(() => toLocalInputValue(new Date()));
  const [isBusy, setBusy] = useState(false);
  const [note, setNote] = useState<string>();

  /** The answer is why it came to nothing; an empty one says nothing. */
  const act = async (work: () => Promise<string | null>) => {
    setBusy(true);
    // Null means done: the note goes and the list is read again. An empty string clears the note
    // without that read. Other text becomes the note, and a rejection is turned into such text.
    const refusal = await work().catch((failure: unknown) => shownFailure(failure, 'no reason was given'));
    setNote(refusal || undefined);
    if (refusal === null) await onChanged();
    // Comes after the new read, so the buttons stay busy until the list shows the result.
    setBusy(false);
  };
  const findLatest = async () => {
    // Gives the unreadable schedule, the job, or undefined if there is none. It compares account
    // and draft but not op_id, so a draft that was scheduled again under another operation is
    // still found.
    const latest = await readSchedule();
    if (latest.kind === 'unreadable') return latest;
    return latest.jobs.find((one) => one.account_id === accountId && one.draft_id === draftId);
  };
  /** Its time may have come while the user decided. Whoever believes then that it never left writes it once more. */
  const tellWhatIsSo = async (undone: string, reason: string): Promise<string> => {
    // The schedule is read first to choose the words, then the view is refreshed to match them.
    const latest = await findLatest();
    await onChanged();
    // The row disappears with its job, and a note in it would go too, so this is told in a toast.
    if (!latest) {
      toasts.info(
        `“${subject}” is no longer scheduled. It may have been sent: look in Sent before you write it again.`,
      );
      return '';
    }
    // The `kind` field tells an unreadable schedule from a job.
    if ('kind' in latest) return `Nobody can tell whether that was done. It may still be sent at its time. ${reason}`;
    switch (stateOf(latest)) {
      case 'scheduled':
        return `${undone} It will be sent at ${formatSendAt(latest.send_at_ms)}. ${reason}`;
      case 'sending':
        return `${undone} It is being sent now.`;
      default:
        // The letter says for itself what became of it.
        return '';
    }
  };
  const cancel = async () => {
    // A refusal does not settle what became of the letter, so the current schedule is asked before
    // anything is said.
    const answer = await getBridge().live.cancelScheduledSend(accountId, draftId);
    return answer.ok ? null : tellWhatIsSo('It was not cancelled.', shownFailure(answer.error, ''));
  };
  /** Its draft stays. If that was put on the schedule once more, what the user sees here is over, and the new time is not. */
  const dismiss = async () => {
    // Reads again because the list on screen may be up to one poll old.
    const latest = await findLatest();
    if (latest && 'kind' in latest) return latest.error;
    // The job is removed only if it is still over. If it is gone or waiting again, null makes act
    // refresh the list and nothing is cancelled.
    return latest && isOver(latest) ? cancel() : null;
  };
  const keepTime = () => {
    setTime(null);
    setNote(undefined);
  };
  const reschedule = async () => {
    // A field that gives no date becomes NaN, which is left to scheduleTimeProblem to judge.
    const wanted = fromLocalInputValue(time ?? '')?.getTime() ?? Number.NaN;
    const problem = scheduleTimeProblem(wanted, Date.now());
    if (problem) return problem;
    const answer = await getBridge().live.rescheduleSend({ accountId, draftId, sendAt: wanted });
    if (answer.ok) {
      // Closes the editor before act reads the schedule, so the row goes back to its buttons and
      // then gets the new time.
      setTime(null);
      return null;
    }
    // The user backed out of the confirmation. No note is needed, and the editor stays open with
    // the typed time.
    if (answer.rejectedReason === 'user_cancelled') return '';
    return tellWhatIsSo('Its time was not changed.', shownFailure(answer.error, ''));
  };

  return (
    <li>
      <TavrenPlate name={plate} />
      <div className="outbox-letter">
        <strong dir="auto">{subject}</strong>
        {recipients.length > 0 && <span dir="auto">To {recipients.join(', ')}</span>}
        <span>
          {label} · <time dateTime={new Date(sendAt).toISOString()}>{formatSendAt(sendAt)}</time>
          {mailbox && ` · from ${mailbox}`}
        </span>
        {state === 'uncertain' ? (
          <span>{STANDINGS.uncertain.scheduleHint}</span>
        ) : (
          error && <span>{shownFailure(error, '')}</span>
        )}
        {note && time === null && <span role="alert">{note}</span>}
        {time !== null && (
          <TextField
            type="datetime-local"
            label="New send time"
            aria-label={`New send time for ${subject}`}
            min={earliest}
            value={time}
            {...(note && { error: note })}
            ref={moveFocus}
            onChange={(event) => setTime(event.target.value)}
            onKeyDown={(event) => {
              // Enter takes the same way as Review and Escape the same as Keep time, which drops
              // the typed time and its note.
              if (event.key === 'Enter') void act(reschedule);
              if (event.key === 'Escape') keepTime();
            }}
          />
        )}
      </div>
      <div className="outbox-actions">
        {state === 'scheduled' &&
          (time === null ? (
            <>
              <Button size="small" isBusy={isBusy} onClick={() => setTime(toLocalInputValue(new Date(sendAt)))}>
                Change time
              </Button>
              <Button size="small" look="quiet" isBusy={isBusy} onClick={() => void act(cancel)}>
                Cancel send
              </Button>
            </>
          ) : (
            <>
              <Button size="small" isBusy={isBusy} onClick={() => void act(reschedule)}>
                Review
              </Button>
              <Button size="small" look="quiet" onClick={keepTime}>
                Keep time
              </Button>
            </>
          ))}
        {isOver(job) && (
          <Button size="small" look="quiet" isBusy={isBusy} onClick={() => void act(dismiss)}>
            Dismiss
          </Button>
        )}
      </div>
    </li>
  );
}
