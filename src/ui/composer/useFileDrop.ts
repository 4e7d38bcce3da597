/** Takes files that are dropped on a letter. A dragged conversation or text is nobody's attachment. */
import { useEffectEvent, useState, type DragEvent } from 'react';

export function useFileDrop(onFiles: (files: readonly File[]) => Promise<void>) {
  const [depth, setDepth] = useState(0);
  const take = useEffectEvent(onFiles);
  const forFiles = (act: (event: DragEvent) => void) => (event: DragEvent) => {
    if (!event.dataTransfer.types.includes('Files')) return;
    event.preventDefault();
    act(event);
  };
  return {
    isOver: depth > 0,
    handlers: {
      onDragEnter: forFiles(() => setDepth((now) => now + 1)),
      onDragLeave: forFiles(() => setDepth((now) => Math.max(0, now - 1))),
      // Before the editor, which would show a place for them in the text, and take pictures there.
      onDragOverCapture: forFiles((event) => event.stopPropagation()),
      onDropCapture: forFiles((event) => {
        event.stopPropagation();
        setDepth(0);
        void take([...event.dataTransfer.files]);
      }),
    },
  };
}
