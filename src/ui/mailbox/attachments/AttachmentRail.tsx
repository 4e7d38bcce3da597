/** The files of the open conversation: a drawer over it, or a column beside it for whoever pins it. */
import { useCallback, useEffect, useMemo, useRef, useState, type DragEvent, type RefObject } from 'react';
import { IconButton } from '../../design/Button.tsx';
import { TavrenIcon } from '../../graphics/TavrenIcon.tsx';
import { fileIcon } from '../../message/fileIcon.ts';
import { sizeRefusal } from '../../../shared/fileFailure.ts';
import { formatBytes } from '../../../shared/formatBytes.ts';
import type { ReaderMessageVM } from '../../message/viewModels.ts';
import {
  decideRailMode,
  RAIL_AUTO_EXPAND_THRESHOLD,
  railRowsFromMessages,
  showAttachmentsLabel,
  type RailMode,
  type RailRow,
} from './railRows.ts';
import { leaveFocus, moveFocus } from '../../focus.ts';
import { usePortions } from './usePortions.tsx';

export interface AttachmentRailProps {
  messages: readonly ReaderMessageVM[];
  now: number;
  /**
   * Resolves to false when the file did not open; the card takes a rejection the same way.
   */
  onOpenAttachment(messageId: string, attachmentId: string): Promise<boolean>;
  onOpenFailed?(filename: string): void;
  /** Without it no file can be dragged. */
  onDragStartAttachment?: ((row: RailRow, event: DragEvent<HTMLElement>) => void) | undefined;
  pinned?: boolean;
  onPinnedChange?(isPinned: boolean): void;
  /**
   * Null means that nobody has chosen. The tab sets true; hiding sets false or goes back to null,
   * depending on the mode.
   */
  userChoice: boolean | null;
  onUserChoiceChange(choice: boolean | null): void;
  onModeChange?(mode: RailMode): void;
  /** Without it the host opens the drawer. */
  showTab?: boolean;
  opener?: RefObject<HTMLElement | null>;
  /** Each new number moves the focus into the drawer. */
  focusRequest?: number;
}

export function AttachmentRail(props: AttachmentRailProps) {
  const { messages, now, pinned, userChoice, onUserChoiceChange, onModeChange, opener, focusRequest = 0 } = props;
  const rows = useMemo(() => railRowsFromMessages(messages, now), [messages, now]);
  const hideRef = useRef<HTMLButtonElement>(null);
  const { ref, widthPx } = useRowWidth();
  // A pin that is given decides the default alone: `pinned` false means closed by default, however
  // many files there are. Only where it is undefined does the number of rows count. `widthPx` is
  // undefined until the row has been measured.
  const mode = decideRailMode({
    widthPx,
    isOpenByDefault: pinned ?? rows.length >= RAIL_AUTO_EXPAND_THRESHOLD,
    userChoice,
    opensOverMessage: pinned !== true,
  });
  const isOpen = mode !== 'collapsed';
  const hasRows = rows.length > 0;

  // The host hears of a mode only while there are files, since without rows nothing is drawn,
  // whatever the mode says.
  useEffect(() => {
    if (hasRows) onModeChange?.(mode);
  }, [hasRows, mode, onModeChange]);
  // That of another conversation, where it was left open, is opened by nobody.
  const answeredRequest = useRef(focusRequest);
  // The ref starts with the number found at mounting: a rail that mounts with 3 leaves the focus
  // alone, and moves it when 4 comes. The effect runs after the commit, so a drawer opened in the
  // same render already has its hide button.
  useEffect(() => {
    if (focusRequest !== answeredRequest.current) moveFocus(hideRef.current);
    answeredRequest.current = focusRequest;
  }, [focusRequest]);

  const hasPressedPin = useRef(false);
  // Without a dependency list this runs after every render, so a press on the pin counts for the
  // next one only. A drawer that closes later for another reason doesn't move the focus from here.
  useEffect(() => {
    // A drawer that is let go closes, and takes its pin along.
    if (hasPressedPin.current && !isOpen) leaveFocus(ref.current, opener?.current);
    hasPressedPin.current = false;
  });

  // From "expanded" it records an explicit false. From another open mode it clears the choice, and
  // `decideRailMode` is left with the width and the default.
  const hide = useCallback(() => {
    onUserChoiceChange(mode === 'expanded' ? false : null);
  }, [mode, onUserChoiceChange]);
  // Listens only while the drawer is open, so a collapsed rail leaves Escape to others.
  useEffect(() => {
    if (!isOpen) return undefined;
    const close = (event: KeyboardEvent) => {
      // An Escape that another handler has used up doesn't close the drawer as well;
      // `preventDefault` tells later handlers the same about this one.
      if (event.key !== 'Escape' || event.defaultPrevented) return;
      event.preventDefault();
      // Asked before `hide()`, because closing takes the focused button out of the page and the
      // answer would be lost.
      const isInside = ref.current?.contains(document.activeElement);
      hide();
      // Whoever types elsewhere goes on typing.
      if (isInside) moveFocus(opener?.current);
    };
    document.addEventListener('keydown', close);
    return () => document.removeEventListener('keydown', close);
  }, [isOpen, hide, opener, ref]);

  if (!hasRows) return null;
  if (!isOpen) {
    // The element stays even without its tab, because `useRowWidth` finds the row to measure
    // through its parent. Drawer and tab share that parent, so the observer goes on working when
    // one replaces the other.
    return (
      <div ref={ref} className="rail rail--collapsed" aria-hidden={props.showTab === false}>
        {props.showTab !== false && (
          <button
            type="button"
            className="rail-tab"
            title={showAttachmentsLabel(rows.length)}
            aria-label={showAttachmentsLabel(rows.length)}
            onClick={() => onUserChoiceChange(true)}
          >
            <TavrenIcon name="attachments" />
          </button>
        )}
      </div>
    );
  }
  return (
    <aside ref={ref} className={`rail rail--${mode}`} aria-label="Thread attachments">
      <header data-in-passing>
        <h3>Attachments</h3>
        {props.onPinnedChange && (
          <IconButton
            icon="pin"
            size="small"
            label="Keep attachments open"
            isPressed={pinned === true}
            onClick={() => {
              // Set before the host is told, so that the effect after the resulting render knows
              // the pin was the cause.
              hasPressedPin.current = true;
              props.onPinnedChange!(pinned !== true);
            }}
          />
        )}
        <IconButton
          ref={hideRef}
          icon="close"
          size="small"
          label="Hide attachments"
          onClick={() => {
            hide();
            leaveFocus(ref.current, opener?.current);
          }}
        />
      </header>
      <RailList key={rows[0]!.messageId} rows={rows} {...props} />
    </aside>
  );
}

/**
 * Its key is the message of the first row: when that changes, the list mounts anew, and the states
 * of its cards start over.
 */
function RailList({ rows, ...props }: AttachmentRailProps & { rows: readonly RailRow[] }) {
  const { shown, more } = usePortions(rows);
  return (
    <ul>
      {shown.map((row) => (
        <RailCard key={`${row.messageId} ${row.attachmentId}`} row={row} {...props} />
      ))}
      {more}
    </ul>
  );
}

function RailCard({
  row,
  onOpenAttachment,
  onOpenFailed,
  onDragStartAttachment,
}: AttachmentRailProps & { row: RailRow }) {
  // "failed" stays until the next try, which puts "opening" in its place.
  const [state, setState] = useState<'idle' | 'opening' | 'failed'>('idle');
  const { filename } = row;
  const refusal = sizeRefusal(row.sizeBytes);
  async function open(): Promise<void> {
    // `aria-disabled` leaves the button focusable but doesn't stop clicks, so a second click and a
    // refused size are turned away here.
    if (state === 'opening' || refusal) return;
    setState('opening');
    // A rejection becomes false; otherwise the card would stay at "opening" and take no more
    // clicks.
    const isOpened = await onOpenAttachment(row.messageId, row.attachmentId).catch(() => false);
    setState(isOpened ? 'idle' : 'failed');
    if (!isOpened) onOpenFailed?.(filename);
  }
  const facts = `${formatBytes(row.sizeBytes)} · ${row.monogram} · ${row.time}`;
  const fault = state === 'failed' && 'Couldn’t open';
  // The label replaces the button's inner text for screen readers, so refusal and failure must be
  // in it too. Absent parts drop out: after a failed try it reads filename, facts, "Couldn’t
  // open".
  const name = [filename, facts, refusal, fault].filter(Boolean).join(', ');
  return (
    <li>
      <button
        type="button"
        className="rail-card"
        aria-label={`${state === 'opening' ? 'Opening' : 'Open'} ${name}`}
        aria-busy={state === 'opening'}
        aria-disabled={state === 'opening' || refusal !== undefined}
        draggable={onDragStartAttachment !== undefined && !refusal}
        onDragStart={(event) => onDragStartAttachment?.(row, event)}
        onClick={() => void open()}
      >
        <TavrenIcon name={fileIcon(row.mime)} />
        <span className="attach-name" title={filename}>
          {filename}
        </span>{' '}
        <small>{facts}</small> {refusal && <small>{refusal}</small>}
        {fault && <small className="rail-failed">{fault}</small>}
      </button>
    </li>
  );
}

/** Of the row that the rail shares with the messages */
function useRowWidth() {
  const ref = useRef<HTMLDivElement>(null);
  const [widthPx, setWidthPx] = useState<number>();
  // The observer reports once as soon as it starts, so the first width comes without a resize.
  // Where `ResizeObserver` doesn't exist, the width stays undefined.
  useEffect(() => {
    const row = ref.current?.parentElement;
    if (!row || typeof ResizeObserver === 'undefined') return undefined;
    const observer = new ResizeObserver(() => setWidthPx(row.clientWidth));
    observer.observe(row);
    return () => observer.disconnect();
  }, []);
  return { ref, widthPx };
}
