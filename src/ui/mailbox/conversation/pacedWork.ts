/** Draws much without holding up the window: in each frame as many parts as it bears, one after another. */
import { flushSync } from 'react-dom';

/** The browser needs the rest of a frame to lay out and paint. */
const MS_PER_FRAME = 6;

const parts = new Set<() => void>();

function drawSome(): void {
  const started = performance.now();
  for (const part of parts) {
    parts.delete(part);
    flushSync(part);
    if (performance.now() - started > MS_PER_FRAME) break;
  }
  if (parts.size > 0) requestAnimationFrame(drawSome);
}

/** Each part changes some component's state. Until its turn the returned function takes it back. */
export function drawInTurn(part: () => void): () => void {
  if (parts.size === 0) requestAnimationFrame(drawSome);
  parts.add(part);
  return () => void parts.delete(part);
}

const PAUSE_MS = 1000;

/** Once nobody has pressed anything for a moment. The returned function keeps it from beginning. */
export function inNextPause(work: () => void): () => void {
  const over = new AbortController();
  let timer: ReturnType<typeof setTimeout>;
  const wait = () => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      over.abort();
      work();
    }, PAUSE_MS);
  };
  const listening = { capture: true, signal: over.signal };
  for (const press of ['keydown', 'pointerdown']) window.addEventListener(press, wait, listening);
  over.signal.addEventListener('abort', () => clearTimeout(timer));
  wait();
  return () => over.abort();
}
