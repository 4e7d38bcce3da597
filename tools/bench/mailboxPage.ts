/** Runs in the window: tells how long it takes from a key press or a click until its effect is painted. */

const LONGEST_MS = 30_000;

const animationFrame = () => new Promise<number>(requestAnimationFrame);

/** Settles when the browser has drawn the frame that is being made. */
async function framePainted(): Promise<number> {
  await animationFrame();
  const { port1, port2 } = new MessageChannel();
  const drawn = new Promise((done) => port1.addEventListener('message', done, { once: true }));
  port1.start();
  port2.postMessage(0);
  await drawn;
  return performance.now();
}

const rows = () => [...document.querySelectorAll<HTMLElement>('[aria-label="Message list"] [role="option"]')];
const results = () => [...document.querySelectorAll<HTMLElement>('[aria-label="Command bar"] [role="option"]')];
const section = () => document.querySelector<HTMLElement>('[role="dialog"] [role="tabpanel"][data-state="active"]');
const events = () => [...document.querySelectorAll<HTMLElement>('.calendar-body [data-event]')];
const EMPTY_DAY = ':is(.hours-of-day, .month [role="gridcell"]):not(:has([data-event]))';
const isTyped = (text: string) => (document.activeElement as HTMLInputElement | null)?.value === text;

function isCursorInLetter(): boolean {
  const focused = document.querySelector('.composer :focus');
  return focused instanceof HTMLInputElement || (focused instanceof HTMLElement && focused.isContentEditable);
}

function isBeforeCursor(text: string): boolean {
  const { anchorNode = null, anchorOffset = 0 } = getSelection() ?? {};
  return anchorNode instanceof Text && anchorNode.data.slice(0, anchorOffset).replaceAll('\u{a0}', ' ').endsWith(text);
}

/** What there is to wait for. Each is asked once before the event, for what it has to compare with. */
const EFFECTS = {
  /** Other conversations than before stand in the list. */
  list: () => {
    const before = rows()[0]?.ariaLabel;
    return () => rows().length > 0 && rows()[0]!.ariaLabel !== before;
  },
  /** The row under the cursor has left the list. */
  row: () => {
    const id = document.querySelector('[aria-activedescendant]')!.getAttribute('aria-activedescendant')!;
    return () => document.getElementById(id) === null;
  },
  conversation: (threadId: string) => () => rows().some(({ id }) => id.endsWith(threadId)),
  commandBar: () => () => results().length > 0,
  letter: (text: string) => () => isTyped(text) && results().length > 0,
  composer: () => isCursorInLetter,
  /** Its greeting, above the outlines of the brief. */
  digest: () => () =>
    document.querySelector('.digest-head h3 ~ p') !== null && document.querySelector('.brief-outline') !== null,
  /** Another section of the settings than before, with what it has to show. */
  section: () => {
    const before = section()?.firstElementChild?.textContent;
    return () => {
      const heading = section()?.firstElementChild;
      return !!heading?.nextElementSibling && heading.textContent !== before;
    };
  },
  agentLog: () => () => document.querySelector('[aria-label="Agent audit log"] > li') !== null,
  /** Another view or other days of the calendar than before: each day has events, or the list of them fills the window. */
  period: () => {
    const shown = () => {
      const view = document.querySelector('.calendar-body > *')?.className;
      return [view, ...new Set(events().map(({ dataset }) => dataset['day']))].join();
    };
    const before = shown();
    return () => {
      const list = document.querySelector('.agenda');
      const isFull = list ? list.scrollHeight > list.clientHeight : !document.querySelector(EMPTY_DAY);
      return events().length > 0 && isFull && shown() !== before;
    };
  },
  /** Other people than before stand in the address book. */
  contacts: () => {
    const shown = () => document.querySelector('.contacts-row')?.textContent;
    const before = shown();
    return () => shown() !== undefined && shown() !== before;
  },
  /** The last letters that were written. */
  words: (text: string) => () => isBeforeCursor(text),
};

const LIST = '[aria-label="Message list"] [role="listbox"]';
const REVIEW = '[aria-label="Review and send"]';

let effect: Promise<number> | undefined;
let mailIsBack: Promise<number> | undefined;
let frames: number[] = [];
let isRecording = false;

const mailboxBench = {
  /** From the next such event on. */
  watch(type: 'click' | 'keydown' | 'input', name: keyof typeof EFFECTS, text = ''): void {
    const hasHappened = EFFECTS[name](text);
    effect = new Promise((done, fail) => {
      const start = async ({ timeStamp }: Event) => {
        for (let now = await framePainted(); now - timeStamp < LONGEST_MS; now = await framePainted()) {
          if (hasHappened()) return done(now - timeStamp);
        }
        fail(new Error(`${name} "${text}" was never painted`));
      };
      window.addEventListener(type, (event) => void start(event), { capture: true, once: true });
    });
  },
  effect: () => effect,

  /** From the open review on. */
  watchMail(): void {
    mailIsBack = new Promise((done) => {
      const look = () => {
        if (document.querySelector(REVIEW) || !document.activeElement?.matches(LIST)) return;
        observer.disconnect();
        window.removeEventListener('focusin', look);
        done(performance.timeOrigin + performance.mark('mail-is-back').startTime);
      };
      const observer = new MutationObserver(look);
      observer.observe(document.body, { childList: true, subtree: true });
      window.addEventListener('focusin', look);
    });
  },
  /** When the list took keys again, on the clock that all processes share. */
  mailIsBack: () => mailIsBack,

  recordFrames(): void {
    frames = [];
    if (isRecording) return;
    isRecording = true;
    let last = performance.now();
    const next = (now: number) => {
      frames.push(now - last);
      last = now;
      if (isRecording) requestAnimationFrame(next);
    };
    requestAnimationFrame(next);
  },
  recordedFrames(): number[] {
    isRecording = false;
    return frames;
  },
};

export type MailboxBench = typeof mailboxBench;
Object.assign(globalThis, { mailboxBench });
