/** Runs in the window: tells when a letter is painted, in the application's own frame or in a bare one. */
import createDOMPurify from 'dompurify';

const LONGEST_MS = 30_000;

const animationFrame = () => new Promise<number>(requestAnimationFrame);

/** A letter is painted once its frame holds all of it and the browser has drawn that. */
async function painted(frameOf: () => HTMLIFrameElement | null | undefined, lastLink: string): Promise<number> {
  const isThere = () => {
    const letter = frameOf()?.contentDocument;
    return letter?.readyState === 'complete' && letter.links[letter.links.length - 1]?.href === lastLink;
  };
  const deadline = performance.now() + LONGEST_MS;
  do {
    await animationFrame();
    if (performance.now() > deadline) throw new Error(`the letter with ${lastLink} was never painted`);
  } while (!isThere());
  await animationFrame();
  return performance.now();
}

let opened: Promise<number> | undefined;

const conversationBench = {
  /** From the next Enter on, once the list has come to rest. */
  async watch(lastLink: string): Promise<void> {
    await animationFrame();
    await animationFrame();
    const frame = () => document.querySelector<HTMLIFrameElement>('.reading-pane iframe');
    opened = new Promise((done) => {
      const start = ({ key, timeStamp }: KeyboardEvent) => {
        if (key !== 'Enter') return;
        window.removeEventListener('keydown', start, true);
        done(painted(frame, lastLink).then((end) => end - timeStamp));
      };
      window.addEventListener('keydown', start, true);
    });
  },
  opened: () => opened,
  /** The least that a safe reader has to do. */
  async bare(letter: string, lastLink: string): Promise<number> {
    const { left, top, width, height } = document.querySelector('.reading-pane')!.getBoundingClientRect();
    await animationFrame();
    const started = performance.now();
    const frame = document.createElement('iframe');
    frame.sandbox.add('allow-same-origin');
    frame.style.cssText = `position:fixed;left:${left}px;top:${top}px;width:${width}px;height:${height}px;border:0;background:#fff`;
    frame.srcdoc = createDOMPurify(window).sanitize(letter);
    document.body.append(frame);
    const end = await painted(() => frame, lastLink);
    frame.remove();
    return end - started;
  },
};

export type ConversationBench = typeof conversationBench;
Object.assign(globalThis, { conversationBench });
