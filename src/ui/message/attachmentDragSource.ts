/** Lets files be dragged out of the window: which of them go along, what is seen under the pointer, what went wrong. */
import type { DragEvent } from 'react';
import type { TavrenBridge } from '../../../bridge/bridge.ts';
import { fileFailureCause } from '../../shared/fileFailure.ts';
import { toasts } from '../toast/toasts.ts';
import { renderAttachmentDragIcon } from './attachmentDragIcon.ts';

export interface DraggableAttachmentRef {
  accountId: string;
  messageId: string;
  attachmentId: string;
  filename: string;
}

export interface AttachmentDragOptions {
  /** All that a drag of this file carries; without an answer, what the page shows as selected. */
  resolveDragSet?(ref: DraggableAttachmentRef): readonly DraggableAttachmentRef[] | undefined;
  /** A picture of its own, as the `data:` address of a PNG. */
  renderDragIcon?(refs: readonly DraggableAttachmentRef[]): string | undefined;
  onDragRefused?(reason: string): void;
  endTimeoutMs?: number;
}

export type AttachmentDragStart = (ref: DraggableAttachmentRef, event: DragEvent<HTMLElement>) => void;
export type AttachmentDragBridge = Pick<TavrenBridge['live'], 'startAttachmentDrag' | 'endAttachmentDrag'>;

/** The main process takes no more at once. */
export const DRAG_SET_MAX = 25;
export const DEFAULT_DRAG_END_TIMEOUT_MS = 60_000;

/** Undefined where files can't leave the window: no row should offer it then. */
export function resolveAttachmentDragStart(
  { startAttachmentDrag, endAttachmentDrag }: AttachmentDragBridge,
  options: AttachmentDragOptions = {},
): AttachmentDragStart | undefined {
  if (!startAttachmentDrag) return undefined;
  const { onDragRefused, endTimeoutMs = DEFAULT_DRAG_END_TIMEOUT_MS } = options;

  async function start(refs: readonly DraggableAttachmentRef[], row: HTMLElement): Promise<void> {
    // A hand that moves while it clicks begins a drag as well, and nobody misses that one.
    let wasClick = false;
    const noteRelease = ({ clientX: x, clientY: y }: MouseEvent) => {
      const { left, right, top, bottom } = row.getBoundingClientRect();
      wasClick = x >= left && x <= right && y >= top && y <= bottom;
    };
    window.addEventListener('mouseup', noteRelease, { capture: true, once: true });
    const iconDataUrl = iconFor(refs, options.renderDragIcon);
    const items = refs.map(({ accountId, messageId, attachmentId, filename }) => ({
      accountId,
      messageId,
      attachmentId,
      ...(filename && { filename }),
    }));
    const answer = await startAttachmentDrag!({ items, ...(iconDataUrl && { iconDataUrl }) }).catch((error) => {
      // Its text may name files of the main process.
      console.error('[attachmentDrag] startAttachmentDrag threw:', error);
      return { ok: false, reason: 'drag_failed' } as const;
    });
    window.removeEventListener('mouseup', noteRelease, { capture: true });
    if (!answer.ok) {
      if (!wasClick || answer.reason !== 'drag_failed') onDragRefused?.(answer.reason);
      return;
    }
    if (answer.skipped[0]) onDragRefused?.(`partial:${answer.skipped[0].reason}`);
    if (endAttachmentDrag) armDragEnd(row, answer.token, endAttachmentDrag, endTimeoutMs);
  }

  return (ref, event) => {
    // The page's own drag would take a text or a link along.
    event.preventDefault();
    const row = event.currentTarget;
    const refs = withoutDoubles(options.resolveDragSet?.(ref) ?? selectionFromDom(ref, row));
    if (refs.length > 0) void start(refs.slice(0, DRAG_SET_MAX), row);
  };
}

/** As both lists of files use it. */
export const attachmentDragStart = (
  live: AttachmentDragBridge,
  resolveDragSet?: AttachmentDragOptions['resolveDragSet'],
): AttachmentDragStart | undefined =>
  resolveAttachmentDragStart(live, {
    ...(resolveDragSet && { resolveDragSet }),
    onDragRefused: (reason) => void toasts.danger(describeDragRefusal(refusalInWords(reason))),
  });

function withoutDoubles(refs: readonly DraggableAttachmentRef[]): DraggableAttachmentRef[] {
  const seen = new Set<string>();
  return refs.filter(({ accountId, messageId, attachmentId }) => {
    const key = JSON.stringify([accountId, messageId, attachmentId]);
    return !seen.has(key) && seen.add(key);
  });
}

function iconFor(
  refs: readonly DraggableAttachmentRef[],
  render: AttachmentDragOptions['renderDragIcon'] = renderAttachmentDragIcon,
): string | undefined {
  try {
    return render(refs) || undefined;
  } catch {
    return undefined;
  }
}

/** All selected rows when the dragged one is among them. */
export function selectionFromDom(ref: DraggableAttachmentRef, element: Element | null): DraggableAttachmentRef[] {
  const row = element?.closest('[role=option]');
  const list = row?.closest('[role=listbox]');
  if (!list || row?.getAttribute('aria-selected') !== 'true') return [ref];
  return Array.from(list.querySelectorAll<HTMLElement>('[role=option][aria-selected=true]'), (selected) => ({
    accountId: selected.dataset['accountId'] ?? '',
    messageId: selected.dataset['messageId'] ?? '',
    attachmentId: selected.dataset['attachmentId'] ?? '',
    filename: selected.querySelector<HTMLElement>('.att2-row-filename')?.title ?? '',
  }));
}

/** Nobody says where the files were dropped. The first sign that the drag is over counts; the answer gives it at once. */
export function armDragEnd(
  target: EventTarget | null,
  token: string,
  finish: (token: string) => Promise<unknown> | void,
  timeoutMs: number,
): () => void {
  const signs = new AbortController();
  const fire = () => {
    if (signs.signal.aborted) return;
    signs.abort();
    clearTimeout(timer);
    // The copies go after a while in any case.
    void Promise.resolve(finish(token)).catch(() => {});
  };
  const timer = setTimeout(fire, timeoutMs);
  const { signal } = signs;
  target?.addEventListener('dragend', fire, { signal });
  // What is really dragged may be no row of the page, and the row may be gone by then.
  window.addEventListener('dragend', fire, { signal, capture: true });
  window.addEventListener('focus', fire, { signal });
  return fire;
}

/** Its codes mean nothing to a user, and some name a server. */
function refusalInWords(reason: string): string {
  if (reason === 'drag_failed') return reason;
  const [, partial = '', code = ''] = /^(partial:)?(.*)$/s.exec(reason) ?? [];
  return partial + (fileFailureCause(code) ?? 'no copy could be made');
}

export function describeDragRefusal(reason: string): string {
  if (reason.startsWith('partial:')) {
    const detail = reason.slice('partial:'.length).trim();
    return `Some files couldn’t be dragged out${detail && ` (${detail})`} — the others were.`;
  }
  return reason === 'drag_failed'
    ? 'Couldn’t drag the attachment out — the drag could not be started. Try again.'
    : `Couldn’t drag the attachment out (${reason}) — nothing was dragged.`;
}
