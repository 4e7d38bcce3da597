/** Letters that a mail server was given and never answered for. Only the user can find out whether they arrived. */
import { useState } from 'react';
import type { ResendFailureRow } from '../../data/sendJournal.ts';
import { uncertainSends, type UncertainSendItem } from '../../shared/sending/resolveSend.ts';
import { STANDINGS } from '../../shared/sending/sendWords.ts';
import { getBridge } from '../bridge/bridge.ts';
import { Button } from '../design/Button.tsx';
import { TavrenPlate } from '../graphics/TavrenPlate.tsx';
import { absoluteTimeTitle } from '../message/viewModels.ts';
import { SendAgain } from './SendAgain.tsx';
import { nextRequestId, resolveSend, sendAgain, type ResendBridge } from './settleSend.ts';
import { keyOf } from './useOutboxCounts.ts';
import { shownFailure } from '../shownFailure.ts';

/**
 * `items` are letters without a known outcome; `failures` are attempts to repeat one that were
 * refused. Undefined, used by the section, means not read yet.
 */
export type SendRecords =
  | { kind: 'unreadable'; error: string }
  | { kind: 'ready'; items: readonly UncertainSendItem[]; failures: readonly ResendFailureRow[] };

export async function readSendRecords(): Promise<SendRecords> {
  // The call is caught here, so a rejection ends as `unreadable` and not as an empty record.
  const journal = await getBridge()
    .live.listUnfiledSends()
    .catch((error: unknown) => ({ ok: false, reason: 'read_failed', error: String(error) }) as const);
  // Just a failed read counts as unreadable. Another refusal, such as `no_local_store`, goes on as
  // a readable record: uncertainSends works out its items and the failures are empty.
  if (!journal.ok && journal.reason === 'read_failed')
    return { kind: 'unreadable', error: shownFailure(journal.error, '') };
  return { kind: 'ready', items: uncertainSends(journal), failures: journal.ok ? journal.resendFailures : [] };
}

/**
 * Heading and section stay in place for each state of the load. The list itself is mounted when
 * the record is ready, so what it remembers as settled is lost if a later read fails.
 */
export function UncertainSendsSection({ load }: { load: SendRecords | undefined }) {
  return (
    <section className="outbox-section" aria-labelledby="outbox-uncertain">
      <h3 id="outbox-uncertain" tabIndex={-1}>
        Waiting for a delivery answer
      </h3>
      {!load && <p className="outbox-quiet">Loading…</p>}
      {load?.kind === 'unreadable' && (
        <p role="alert">
          Tavren Mail couldn’t read its record of sends, so a message may be missing here. {load.error}
        </p>
      )}
      {load?.kind === 'ready' && <UncertainSends {...load} bridge={getBridge().live} />}
    </section>
  );
}

/** Its text is not on this device any more. What names it to mail servers tells a reader nothing. */
const UNKNOWN_LETTER = 'A message without a copy here';

export interface UncertainSendsProps {
  items: readonly UncertainSendItem[];
  /** Of attempts to send one again. Those whose letter is listed are told there. */
  failures: readonly ResendFailureRow[];
  /**
   * Handed in by the section, so the list and its rows don't look up the bridge themselves.
   */
  bridge: ResendBridge;
}

export function UncertainSends({ items, failures, bridge }: UncertainSendsProps) {
  // Keys of letters settled in this list. They hide a row at once, while `items` may still hold it
  // until the next poll.
  const [settled, setSettled] = useState<ReadonlySet<string>>(new Set());
  const shown = items.filter((item) => !settled.has(keyOf(item)));
  // Built from all items and not from `shown`. Otherwise the failure of a letter that was just
  // settled would come back as a row of its own.
  const listed = new Set(items.map(keyOf));
  // A failure whose letter is listed is told in that letter's row, so what remains has no letter
  // here to stand with.
  const lone = failures.filter((failure) => !listed.has(keyOf(failure)));
  // A failure without its letter is enough to keep the list. With no letters and one such failure
  // the sum is 1.
  if (shown.length + lone.length === 0) {
    return <p className="outbox-quiet">No sends are waiting on a delivery answer.</p>;
  }
  return (
    <ul className="outbox-list">
      {shown.map((item) => (
        <UncertainSend
          key={keyOf(item)}
          item={item}
          bridge={bridge}
          onSettled={() => setSettled((before) => new Set(before).add(keyOf(item)))}
        />
      ))}
      {lone.map((failure) => (
        <li key={keyOf(failure)}>
          <TavrenPlate name="status-danger" />
          <div className="outbox-letter">
            <strong title={failure.messageIdHeader}>{UNKNOWN_LETTER}</strong>
            <span>{shownFailure(failure.error, '')}</span>
          </div>
        </li>
      ))}
    </ul>
  );
}

interface UncertainSendProps {
  item: UncertainSendItem;
  bridge: ResendBridge;
  onSettled(): void;
}

/**
 * Either button ends in settle: one records that the letter arrived, the other sends it again. The
 * row goes away when that succeeds and stays with an error when it doesn't.
 */
function UncertainSend({ item, bridge, onSettled }: UncertainSendProps) {
  const { accountId, draftId, messageIdHeader, submittedAt, subject, resendFailure } = item;
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  // `work` has to resolve with an outcome even when it fails, since the busy state is cleared
  // after that. The old error goes first, so a second try does not stand beside the reason of the
  // first. An outcome without a reason leaves no alert.
  const settle = async (work: () => Promise<{ ok: boolean; error?: string }>) => {
    setBusy(true);
    setError(undefined);
    const outcome = await work();
    setBusy(false);
    if (outcome.ok) onSettled();
    else setError(outcome.error && shownFailure(outcome.error, ''));
  };
  // Sends nothing. It asks for a new request id per press and records the letter as delivered.
  const markDelivered = () =>
    resolveSend(bridge, { requestId: nextRequestId(), accountId, draftId, action: 'delivered' });
  // An undefined subject means that the text is not known here, while a blank one belongs to a
  // known letter and reads “(no subject)”. The message id is put in the tooltip alone.
  return (
    <li>
      <TavrenPlate name="status-warning" />
      <div className="outbox-letter">
        <strong dir="auto" title={messageIdHeader}>
          {subject === undefined ? UNKNOWN_LETTER : subject.trim() || '(no subject)'}
        </strong>
        <span>
          {STANDINGS.uncertain.outbox} · <time dateTime={submittedAt}>{absoluteTimeTitle(submittedAt)}</time>
        </span>
        <span>{STANDINGS.uncertain.journal}</span>
        {resendFailure && <span>{shownFailure(resendFailure, '')}</span>}
        {error && <span role="alert">{error}</span>}
      </div>
      <div className="outbox-actions">
        <Button size="small" isBusy={isBusy} onClick={() => void settle(markDelivered)}>
          It arrived
        </Button>
        <SendAgain isBusy={isBusy} onSend={() => void settle(() => sendAgain(bridge, item))} />
      </div>
    </li>
  );
}
