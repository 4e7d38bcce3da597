/**
 * The line between two panes, drawn with the pointer or moved with the keys. While the pointer moves, the grid follows a
 * custom property and React draws nothing: else every row of mail would be drawn anew at each pixel.
 */
import {
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  type KeyboardEvent,
  type PointerEvent,
  type RefObject,
} from 'react';
import { pageStorage, readText, writeText } from '../../storedList.ts';
import { isWriting, moveFocus } from '../../focus.ts';

export interface PaneResizerProps {
  value: number;
  min: number;
  max: number;
  label?: string;
  onPointerDown(event: PointerEvent<HTMLElement>): void;
  onKeyDown(event: KeyboardEvent<HTMLElement>): void;
}

export function PaneResizer({ value, min, max, label = 'Resize message list', ...handlers }: PaneResizerProps) {
  return (
    <div
      className="pane-resizer"
      role="separator"
      aria-orientation="vertical"
      aria-label={label}
      aria-valuemin={min}
      aria-valuemax={max}
      aria-valuenow={Math.round(value)}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- a separator with a value is a control
      tabIndex={0}
      {...handlers}
    >
      <span className="pane-grip" aria-hidden="true" />
    </div>
  );
}

export const LIST_MIN_PX = 280;
export const LIST_MAX_PX = 680;
export const LIST_DEFAULT_PX = 400;
export const STEP_PX = 16;
const SAVED_AFTER_MS = 150;

export interface ResizableColumn {
  storageKey: string;
  /** By which the grid learns the width. Until the user has drawn one, the grid chooses what suits the window. */
  property: `--${string}`;
  min: number;
  max: number;
  /** Told where nothing can be measured. */
  usual: number;
}

export const LIST_COLUMN: ResizableColumn = {
  storageKey: 'tavren.classic.listWidth',
  property: '--classic-list-w',
  min: LIST_MIN_PX,
  max: LIST_MAX_PX,
  usual: LIST_DEFAULT_PX,
};

export const NAV_COLUMN: ResizableColumn = {
  storageKey: 'tavren.classic.navWidth',
  property: '--classic-nav-w',
  min: 200,
  max: 400,
  usual: 240,
};

const within = ({ min, max }: ResizableColumn, width: number) => Math.min(max, Math.max(min, width));

function readWidth(column: ResizableColumn): number | null {
  const width = Number.parseFloat(readText(column.storageKey, pageStorage()) ?? '');
  return Number.isFinite(width) ? within(column, width) : null;
}

/** Gives what the column's `PaneResizer` needs, which has to stand at the end of its pane. */
export function useResizableColumns(
  gridRef: RefObject<HTMLElement | null>,
  column: ResizableColumn = LIST_COLUMN,
): Omit<PaneResizerProps, 'label'> {
  const [width, setWidth] = useState(() => readWidth(column));
  const drawnRef = useRef(width);
  const savingRef = useRef<ReturnType<typeof setTimeout>>(undefined);

  const save = () => {
    if (savingRef.current === undefined) return;
    clearTimeout(savingRef.current);
    savingRef.current = undefined;
    writeText(column.storageKey, String(Math.round(drawnRef.current!)), pageStorage());
  };
  const latestSave = useRef(save);
  useEffect(() => latestSave.current, []);
  useLayoutEffect(() => {
    if (width !== null) gridRef.current?.style.setProperty(column.property, `${width}px`);
  }, [gridRef, column, width]);

  function draw(wanted: number): void {
    const next = within(column, wanted);
    if (next === drawnRef.current) return;
    drawnRef.current = next;
    gridRef.current?.style.setProperty(column.property, `${next}px`);
    clearTimeout(savingRef.current);
    savingRef.current = setTimeout(save, SAVED_AFTER_MS);
  }
  const widthNow = (separator: Element) =>
    drawnRef.current ?? (separator.parentElement?.getBoundingClientRect().width || column.usual);

  return {
    value: width ?? column.usual,
    min: column.min,
    max: column.max,
    onKeyDown(event) {
      const widthAfter: Record<string, number> = {
        ArrowLeft: widthNow(event.currentTarget) - STEP_PX,
        ArrowRight: widthNow(event.currentTarget) + STEP_PX,
        Home: column.min,
        End: column.max,
      };
      const next = widthAfter[event.key];
      if (next === undefined) return;
      event.preventDefault();
      draw(next);
      setWidth(drawnRef.current);
    },
    onPointerDown(event) {
      if (event.button !== 0) return;
      // Else the pointer would mark text on its way.
      event.preventDefault();
      const separator = event.currentTarget;
      const startWidth = widthNow(separator);
      const startX = event.clientX;
      const ending = new AbortController();
      const listen = (
        name: 'pointermove' | 'pointerup' | 'pointercancel',
        listener: (event: globalThis.PointerEvent) => void,
      ) => separator.addEventListener(name, listener, { signal: ending.signal });
      const end = () => {
        ending.abort();
        setWidth(drawnRef.current);
      };
      if (!isWriting()) moveFocus(separator);
      separator.setPointerCapture?.(event.pointerId);
      listen('pointermove', ({ clientX }) => draw(startWidth + clientX - startX));
      listen('pointerup', end);
      listen('pointercancel', end);
    },
  };
}
