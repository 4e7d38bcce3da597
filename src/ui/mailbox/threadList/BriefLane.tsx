/** The few conversations that stand out, above the list. */
import { absoluteTimeTitle, subjectOf, type ThreadRowVM } from '../../message/viewModels.ts';

/**
 * Draws one button for each row it is given and calls onOpen with that row's threadId on a click.
 * It keeps no state: which conversation counts as open follows from activeId alone, so the caller
 * has to hand in a new one for the mark to move.
 */
export interface BriefLaneProps {
  rows: readonly ThreadRowVM[];
  activeId: string | null;
  onOpen(threadId: string): void;
}

export function BriefLane({ rows, activeId, onOpen }: BriefLaneProps) {
  // Without rows even the labelled list is left out, not drawn empty.
  if (rows.length === 0) return null;
  return (
    <div className="brief-lane" role="list" aria-label="Brief">
      {rows.map((row) => (
        <BriefRow key={row.threadId} row={row} isOpen={row.threadId === activeId} onOpen={onOpen} />
      ))}
    </div>
  );
}

/**
 * An isOpen of false reaches aria-current as undefined, so that React leaves the attribute out.
 */
function BriefRow({ row, isOpen, onOpen }: { row: ThreadRowVM; isOpen: boolean; onOpen(threadId: string): void }) {
  return (
    <button
      type="button"
      // oxlint-disable-next-line jsx-a11y/no-interactive-element-to-noninteractive-role -- it is a button and one of a list
      role="listitem"
      className={row.unread ? 'unread' : undefined}
      aria-current={isOpen || undefined}
      onClick={() => onOpen(row.threadId)}
    >
      <span className="monogram" aria-hidden="true">
        {row.monogram}
      </span>
      <strong>{row.from}</strong>
      <time dateTime={row.iso} title={absoluteTimeTitle(row.iso)}>
        {row.time}
      </time>
      <span>{subjectOf(row)}</span>
    </button>
  );
}
