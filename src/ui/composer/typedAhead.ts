/**
 * Between the wish for a letter and its cursor pass some moments, in which somebody types already. Their words arrive in the
 * letter, also when it has to wait. On the mail behind it they would archive and delete. The same holds for an event.
 */

import { commandKey } from '../../shared/commandKey.ts';
import {
  claimFocus,
  hasJustWritten,
  isWriting,
  moveFocus,
  NO_CLAIM,
  onTornWord,
  TAKES_LETTERS,
  type FocusClaim,
} from '../focus.ts';
import { toasts } from '../toast/toasts.ts';

/** Whoever has paused has seen that there is no letter. */
const PAUSE_MS = 1500;
/** A letter that takes longer than this comes at another time, or not at all. */
const LONGEST_WAIT_MS = 10_000;

/** What Tab leads to: in a letter from its recipients to its text, and in an event through all of its fields. */
const FIELDS_OF = {
  '.letter-sheet': 'input:not([type="file"]), textarea, [contenteditable]:not([contenteditable="false"])',
  '.event-composer': 'input, select:enabled, textarea',
};
/** Of what was typed in vain. */
const MOST_SHOWN = 200;
/** A field whose code is still being read comes within moments. */
const FIELD_LOOKS = 50;
const FIELD_LOOK_EVERY_MS = 20;

/** What a key writes that only puts an accent on the next letter. */
const ACCENTS: Record<string, string> = {
  '^': '\u0302',
  '´': '\u0301',
  "'": '\u0301',
  '`': '\u0300',
  '~': '\u0303',
  '¨': '\u0308',
};

/** What an accent and the next key write. One that fits no letter is a sign, and an apostrophe stands on few. */
function accented(key: string, sign: string): string {
  const letter = (key + ACCENTS[sign]).normalize();
  const isOneLetter = letter.length === 1 && (sign !== "'" || /[aceiouy]/i.test(key));
  return isOneLetter ? letter : sign + key.trim();
}

interface Keyboard {
  getLayoutMap(): Promise<ReadonlyMap<string, string>>;
}

const OWN_PLACE = `${TAKES_LETTERS}, [role="dialog"]`;

/** What was typed for one letter so far, with a tab where its next field began. */
export interface TypedWords {
  words: string;
}

export type TypedAhead = ReturnType<typeof createTypedAhead>;

const CAME_LATE = 'What you asked for didn’t open in time. You typed for it';
const WAS_UNCLEAR = 'No marked conversation was in sight, so nothing opened. You typed';
const HAD_CLOSED = 'The message you were in had just closed. You typed';
/** Fewer are a key that was pressed once more. */
const LEAST_WRITTEN = 3;

/** It may have been an hour's thought, and lies nowhere else. */
function giveBack(words: string, reason: string): void {
  const shown = words.length > MOST_SHOWN ? `${words.slice(0, MOST_SHOWN)}…` : words;
  toasts.danger(`${reason}: “${shown.replaceAll('\t', ' ').trim()}”`, {
    durationMs: Infinity,
    action: { label: 'Copy', run: () => void navigator.clipboard.writeText(words) },
  });
}

export function createTypedAhead() {
  /** What is 'refused' ends with a pause, and what was only 'missed' after one, whether or not anybody makes it. */
  let state: 'off' | 'awaited' | 'refused' | 'missed' = 'off';
  /** Another letter gets another one: the former may still belong to one that waits. */
  let typed: TypedWords = { words: '' };
  /** Another letter that gets the cursor meanwhile was not meant. */
  let isThere = false;
  /** The last key of a letter: whoever pressed it waits for the review. */
  let review: KeyboardEvent | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** The words are on their way into the letter. Keys that are pressed meanwhile come after them. */
  let isPouring = false;
  /** A key among them is pressed anew, in the letter. */
  let isPressingAnew = false;
  /** The letter that is awaited comes for the click or the key that asked for it, however long it takes. */
  let claim: FocusClaim | undefined;
  /** Whoever was to bring the letter need not any more. */
  let giveUp: (() => void) | undefined;
  /** Why it won't come. Then its words are given back. */
  let lostBecause: string | undefined;
  /** Why there is none for whoever writes on now. */
  let missingBecause: string | undefined;
  /** The only thing that tells which accent a key puts on. It knows the keys as they are without Shift. */
  let layout: ReadonlyMap<string, string> | undefined;
  const readLayout = async () => {
    layout = await (navigator as { keyboard?: Keyboard }).keyboard?.getLayoutMap();
  };
  void readLayout();
  /** It waits for its letter. */
  let accent = '';

  let isOfWords: (event: KeyboardEvent) => boolean = () => false;

  /** The letter is not awaited any more, or is there. */
  function end(next: typeof state, forMs = 0): void {
    claim = undefined;
    turn(next, forMs);
  }

  function turn(next: typeof state, forMs: number): void {
    if (next === 'off' || (next === 'awaited' && state !== 'awaited')) {
      if (lostBecause && typed.words.trim()) giveBack(typed.words, lostBecause);
      lostBecause = undefined;
      missingBecause = undefined;
      typed = { words: '' };
      accent = '';
    }
    if (next !== 'awaited') review = undefined;
    state = next;
    isThere = false;
    clearTimeout(timer);
    if (next === 'off') {
      window.removeEventListener('keydown', take, true);
      window.removeEventListener('paste', takePasted, true);
      window.removeEventListener('pointerdown', goElsewhere, true);
    } else {
      // Before all that act on keys. Added twice it stays one.
      window.addEventListener('keydown', take, true);
      window.addEventListener('paste', takePasted, true);
      window.addEventListener('pointerdown', goElsewhere, true);
      timer = next === 'awaited' ? setTimeout(stopWaiting, forMs) : setTimeout(turn, forMs, 'off', 0);
    }
  }

  function stopWaiting(): void {
    lostBecause = CAME_LATE;
    giveUp?.();
    // Whoever still types does not mean the mail either.
    turn('refused', PAUSE_MS);
  }

  /** The next keys are for what was clicked, or for the place that was opened by its key. */
  const goElsewhere = () => end('off');

  /**
   * What the keys were meant for has gone by itself. Whoever writes means it with all that follows until a pause, and
   * everybody else only with the next few keys.
   */
  function interrupt(isWriting = true): void {
    if (isWriting) end('refused', PAUSE_MS);
    else if (state === 'off') turn('missed', PAUSE_MS);
  }

  /** The key has only shown which conversation it means. Whoever takes that for a letter, and writes, has their words back. */
  function postpone(): void {
    end('refused', PAUSE_MS);
    missingBecause = WAS_UNCLEAR;
  }

  /** A letter has closed by itself. Whoever has asked for the next one already goes on to that. */
  function noteClosed(): void {
    if (state === 'awaited') return;
    end('refused', PAUSE_MS);
    missingBecause = HAD_CLOSED;
  }

  function take(event: KeyboardEvent): void {
    if (isPressingAnew) return;
    const { key, target } = event;
    const isReview = key === 'Enter' && (event.ctrlKey || event.metaKey);
    const isForText = state === 'awaited' && editsText(event);
    if ((event.ctrlKey || event.metaKey || event.altKey) && !isReview && !isForText && !makesSign(event)) return;
    // They went on somewhere else.
    if (!isPouring && target instanceof Element && target.closest(OWN_PLACE)) return end('off');
    if (isForText) {
      // The browser tells what was pasted.
      if (commandKey(event).toLowerCase() !== 'v') event.preventDefault();
      return event.stopImmediatePropagation();
    }
    if (isReview && state === 'awaited') review = event;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (isReview) return;
    if (key === 'Escape') return end('off');
    if (state === 'refused' || (state === 'missed' && isOfWords(event))) turn('refused', PAUSE_MS);
    if (key === 'Backspace') typed.words = typed.words.slice(0, -1);
    else if (key === 'Enter') typed.words += '\n';
    else if (key === 'Tab' && !event.shiftKey) typed.words += '\t';
    else typed.words += signOf(event);
    // Others only wanted to go on in the list.
    if (missingBecause && isOfWords(event) && typed.words.length >= LEAST_WRITTEN) lostBecause = missingBecause;
  }

  /** What a key writes. An accent waits for its letter. */
  function signOf({ key, code, shiftKey }: KeyboardEvent): string {
    if (key === 'Dead') {
      const sign = shiftKey ? '' : (layout?.get(code) ?? '');
      accent = sign in ACCENTS ? sign : '';
    }
    if (key.length !== 1) return '';
    // Some systems have put it on already.
    const sign = accent && key.normalize('NFD') === key ? accented(key, accent) : key;
    accent = '';
    return sign;
  }

  /**
   * Whoever has not seen yet that a question has opened by itself goes on in it with what they were at. They write on, or
   * begin a letter. A key that would change mail does nothing.
   */
  function takeFromElsewhere(event: KeyboardEvent): void {
    if (state !== 'off') return take(event);
    if (isWriting()) {
      const sign = signOf(event);
      // Any other key is written without this.
      if (!sign || sign === event.key) return;
      event.preventDefault();
      document.execCommand('insertText', false, sign);
    } else if (isOfWords(event)) {
      event.preventDefault();
      pressIn(document.activeElement, event);
    }
  }

  function takePasted(event: ClipboardEvent): void {
    if (state !== 'awaited' || (event.target instanceof Element && event.target.closest(OWN_PLACE))) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    // A tab would lead to the next field.
    typed.words += (event.clipboardData?.getData('text/plain') ?? '').replace(/\r\n?/g, '\n').replaceAll('\t', ' ');
  }

  return {
    /**
     * A letter was asked for: from now on the keys are its own. One that comes when its user has gone elsewhere gets none.
     * `onGivenUp` hears when it has not come in time, and need not come any more. What was asked for before, and is only
     * now ready to open, names its `former` claim: the keys may be another letter's by now.
     */
    await(onGivenUp?: () => void, former = claim): FocusClaim {
      if (former !== claim) return NO_CLAIM;
      giveUp = onGivenUp;
      void readLayout();
      if (!claim?.holds()) claim = claimFocus();
      if (claim.holds()) turn('awaited', LONGEST_WAIT_MS);
      return claim;
    },
    /** Grows until the letter has the cursor, or until a pause when it is refused. */
    typed: (): TypedWords => typed,
    /** It does not come, or not now. */
    refuse: (former = claim): void => {
      if (state !== 'off' && former === claim) end('refused', PAUSE_MS);
    },
    interrupt,
    postpone,
    noteClosed,
    /** Only the mail knows which keys nobody presses but to write. */
    followKeys(isKeyOfWords: typeof isOfWords): () => void {
      isOfWords = isKeyOfWords;
      const listen = (event: Event) => takeFromElsewhere(event as KeyboardEvent);
      window.addEventListener('pressed-elsewhere', listen);
      return () => window.removeEventListener('pressed-elsewhere', listen);
    },
    goElsewhere,
    /** What the keys were meant for has been there: the next ones are for what is here. */
    goOn(): void {
      if (state === 'refused') end('off');
    },
    /** The user is led elsewhere from outside of this page. Whoever is writing goes on to the end of the sentence. */
    interruptWriting(): void {
      if (document.activeElement?.closest(OWN_PLACE)) interrupt(hasJustWritten(PAUSE_MS));
    },
    /** The letter is open, and gets the cursor next. */
    arrive(): void {
      isThere = true;
      claim?.resume();
    },
    /** The cursor stands in a letter. */
    deliver(): void {
      if (!isThere || isPouring) return;
      isPouring = true;
      // An editor that takes the focus at this moment looks at its text only afterwards, and would never learn of these words.
      queueMicrotask(() => void pour().finally(() => (isPouring = false)));
    },
  };

  async function pour(): Promise<void> {
    while (state === 'awaited') {
      // In the letter its own would come without it.
      for (let looks = 0; looks < PAUSE_MS / FIELD_LOOK_EVERY_MS; looks++) {
        if (!accent) break;
        await new Promise((done) => setTimeout(done, FIELD_LOOK_EVERY_MS));
      }
      // A field of one line has no use for another: there the key ends an address, or leads on to the text.
      const isOneLine = document.activeElement instanceof HTMLInputElement;
      const [part = ''] = typed.words.split(isOneLine ? /[\t\n]/ : '\t', 1);
      const next = typed.words[part.length];
      typed.words = typed.words.slice(part.length + 1);
      write(part);
      if (next === undefined) {
        const pressed = review;
        claim = undefined;
        turn('off', 0);
        return pressAgain(pressed);
      }
      // The field learns of its words a moment after they were written.
      await Promise.resolve();
      if (next === '\t') await goToNextField(claim);
      else await endLine();
    }
  }

  async function endLine(): Promise<void> {
    isPressingAnew = true;
    pressIn(document.activeElement, { key: 'Enter' });
    isPressingAnew = false;
    // It counts as a step of its own.
    if (claim) claim = claimFocus();
    await Promise.resolve();
  }
}

/** Many keyboards have "@" and "ą" only together with Option or AltGr, which shortcuts have with plain letters and digits. */
const makesSign = ({ key, altKey, metaKey }: KeyboardEvent) => altKey && !metaKey && /^[^a-z0-9]$/iu.test(key);

/** To whoever types already they mean the letter, and lead nowhere else. */
const editsText = (event: KeyboardEvent) =>
  (event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey && /^[abciuvxyz]$/i.test(commandKey(event));

function write(words: string): void {
  for (const [index, line] of words.split('\n').entries()) {
    if (index > 0) document.execCommand('insertParagraph');
    if (line) document.execCommand('insertText', false, line);
  }
}

function pressAgain(pressed: KeyboardEvent | undefined): void {
  if (!pressed) return;
  const { key, ctrlKey, metaKey } = pressed;
  // The letter learns of its words a moment after they were written.
  setTimeout(() => pressIn(document.activeElement, { key, ctrlKey, metaKey }));
}

const pressIn = (place: Element | null, { key, code, shiftKey, ctrlKey, metaKey }: KeyboardEventInit) => {
  const press = { key, code, shiftKey, ctrlKey, metaKey, bubbles: true, cancelable: true };
  place?.dispatchEvent(new KeyboardEvent('keydown', press));
};

async function goToNextField(claim: FocusClaim | undefined): Promise<void> {
  const from = document.activeElement;
  const [selector, fieldsOfForm] = Object.entries(FIELDS_OF).find(([form]) => from?.closest(form)) ?? [];
  const form = selector && from?.closest(selector);
  if (!from || !form) return;
  for (let looks = 0; looks < FIELD_LOOKS; looks++) {
    const fields = [...form.querySelectorAll<HTMLElement>(fieldsOfForm!)];
    const next = fields.find(
      (field) => from.compareDocumentPosition(field) === Node.DOCUMENT_POSITION_FOLLOWING && field.tabIndex >= 0,
    );
    if (next) return claim?.fulfil(() => moveFocus(next));
    await new Promise((done) => setTimeout(done, FIELD_LOOK_EVERY_MS));
  }
}

export const typedAhead = createTypedAhead();
onTornWord(typedAhead.interrupt);
