/** Lets rows of the sidebar take dragged conversations. A row that is shut opens while one is held over it. */
import type { DragEvent } from 'react';
import { THREAD_DRAG_MIME } from '../triage/threadDrop.ts';

const OPENS_AFTER_MS = 600;

/** Marks the row itself: drawing the list anew at each move of the pointer would be felt. */
export function createRowDrops() {
  let over: HTMLElement | null = null;
  let opening: ReturnType<typeof setTimeout> | undefined;

  function enter(line: HTMLElement | null, toggle?: (line: HTMLElement) => void): void {
    if (line === over) return;
    clearTimeout(opening);
    over?.removeAttribute('data-drop');
    over = line;
    if (!line) return;
    if (line.dataset['takesThreads']) line.dataset['drop'] = 'true';
    const isShut = line.querySelector('.folder')?.getAttribute('aria-expanded') === 'false';
    if (isShut && toggle) opening = setTimeout(toggle, OPENS_AFTER_MS, line);
  }
  const lineOf = ({ target }: DragEvent) => (target as Element).closest<HTMLElement>('.folder-line');
  const carriesThread = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes(THREAD_DRAG_MIME);

  return {
    /** `toggle` opens the row that is held over for a while. */
    hold(event: DragEvent<HTMLElement>, toggle: (line: HTMLElement) => void): void {
      if (!carriesThread(event)) return;
      const line = lineOf(event);
      enter(line, toggle);
      if (!line?.dataset['takesThreads']) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = 'move';
    },
    leave(event: DragEvent<HTMLElement>): void {
      if (!event.currentTarget.contains(event.relatedTarget as Node | null)) enter(null);
    },
    drop(event: DragEvent<HTMLElement>, take: (line: HTMLElement, threadId: string) => void): void {
      const line = lineOf(event);
      enter(null);
      if (!carriesThread(event) || !line?.dataset['takesThreads']) return;
      event.preventDefault();
      take(line, event.dataTransfer.getData(THREAD_DRAG_MIME));
    },
  };
}
