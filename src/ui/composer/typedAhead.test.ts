// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test, vi } from 'vitest';
import { toasts } from '../toast/toasts.ts';
import { createTypedAhead, type TypedAhead } from './typedAhead.ts';

let ahead: TypedAhead;
let reachedMail: string;
let reachedLetter: string;
/**
 * Listens while the event bubbles, whereas the code under test listens on the window while it is
 * captured. So this notes just the keys that were let through.
 */
const noteKey = ({ key }: KeyboardEvent) => void (reachedMail += key);

beforeEach(() => {
  vi.useFakeTimers();
  ahead = createTypedAhead();
  reachedMail = reachedLetter = '';
  // Every command but the insertion of text shows as a paragraph sign, which makes line breaks
  // visible in the comparison.
  document.execCommand = (command, _, text) => {
    reachedLetter += command === 'insertText' ? text : '¶';
    return true;
  };
  window.addEventListener('keydown', noteKey);
});
afterEach(() => {
  // Longer than the longest wait and the pause after it, so the state falls back to off and its
  // listeners leave the window. This has to come before the real clock returns, and before the
  // toasts are cleared, since words may be given back on the way.
  vi.advanceTimersByTime(60_000);
  toasts.clear();
  window.removeEventListener('keydown', noteKey);
  vi.useRealTimers();
});

function type(keys: string, everyMs = 0): void {
  for (const key of keys) {
    // Many keyboards have this sign only together with Option or AltGr.
    const altKey = key === '@';
    // Sent to the body, which is no field of its own: in one, the first key would end the waiting.
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key, altKey, bubbles: true, cancelable: true }));
    vi.advanceTimersByTime(everyMs);
  }
}

// In the fourth case 40 keys at 500 ms take 20 seconds. After 10 the letter is given up, and each
// later key renews the pause of 1.5 seconds. Only when that has passed does "j" reach the mail.
test.for<[name: string, act: () => void, letter: string, mail: string]>([
  ['arrives in the letter that was asked for', () => (ahead.arrive(), ahead.deliver()), 'm@y', ''],
  ['does not arrive in another letter that gets the cursor meanwhile', () => ahead.deliver(), '', ''],
  ['is nothing once its letter has to wait', () => (ahead.refuse(), type('ee'), ahead.deliver()), '', ''],
  [
    'does not act on mail either when the letter never comes and somebody types on',
    () => (type('e'.repeat(40), 500), vi.advanceTimersByTime(1500), type('j')),
    '',
    'j',
  ],
  [
    'ends with a click: the next keys are for what was clicked',
    () => (document.body.dispatchEvent(new Event('pointerdown', { bubbles: true })), type('j'), ahead.deliver()),
    '',
    'j',
  ],
])('what is typed ahead %s', async ([, act, letter, mail]) => {
  ahead.await();
  type('m@y');
  // The words are written in a microtask that was queued before this one, so they are there
  // afterwards.
  act();
  // The editor has to have taken the focus.
  await Promise.resolve();
  assert.deepEqual([reachedLetter, reachedMail], [letter, mail]);
});

test('what was typed for a letter that does not open in time is given back, and the letter need not come any more', () => {
  let isGivenUp = false;
  ahead.await(() => void (isGivenUp = true));
  type('At nine');
  vi.advanceTimersByTime(10_000);
  // Each key comes within the pause that the former one renewed, so these belong to the same words
  // as "At nine".
  type(', Bo', 300);
  vi.advanceTimersByTime(1500);
  const [toast] = toasts.snapshot();
  assert.deepEqual([isGivenUp, toast?.expiresAt, reachedMail], [true, Infinity, '']);
  assert.match(toast!.message, /You typed for it: “At nine, Bo”/);
});

test.for([
  ['a key that only showed its conversation', () => ahead.postpone(), /so nothing opened\. You typed: “See you”/],
  ['a letter that closed by itself', () => ahead.noteClosed(), /had just closed\. You typed: “See you”/],
] as const)('what was typed after %s is given back, and keys for the list are not', ([, begin, told]) => {
  // Words are given back if a key of words is pressed when at least three characters are there. In
  // "See you" the space is the fourth and settles it. "jjke" is long enough but has no such key,
  // and "r" is one but stands alone.
  const stop = ahead.followKeys(({ key }) => !'jke'.includes(key));
  for (const [keys, isGivenBack] of [
    ['See you', true],
    ['jjke', false],
    ['r', false],
  ] as const) {
    begin();
    type(keys, 200);
    vi.advanceTimersByTime(1500);
    const said = toasts.snapshot().map(({ message }) => message);
    assert.deepEqual([said.length, reachedMail], [isGivenBack ? 1 : 0, '']);
    if (isGivenBack) assert.match(said[0]!, told);
    toasts.clear();
  }
  stop();
});

test('a letter that closes by itself takes no words from the next one, which was asked for already', async () => {
  ahead.await();
  type('yes');
  // Without effect while a letter is awaited: "yes" stays, and " we" joins it.
  ahead.noteClosed();
  type(' we');
  ahead.arrive();
  ahead.deliver();
  await Promise.resolve();
  assert.deepEqual([reachedLetter, reachedMail], ['yes we', '']);
});

test('whoever types on when the letter has gone by itself does not act on mail', () => {
  ahead.interrupt();
  // Six keys 300 ms apart each renew the pause, so none of "delete" acts on mail. No reason to
  // give words back was set, so they are dropped.
  type('delete', 300);
  vi.advanceTimersByTime(1500);
  type('j');
  assert.deepEqual([reachedLetter, reachedMail], ['', 'j']);
});

// Keys come every 400 ms. The first four fall within 1.5 seconds and are swallowed, and the fifth,
// at 1600 ms, gets through. In the second case "r" at 800 ms turns the fixed moment into a pause
// that each further key renews.
test.for([
  ['whoever was not writing gets the keys back in a moment, while they press on', 'jejejeje', 'jeje'],
  ['whoever begins an answer in that moment writes, and acts on no mail', 'jerdelete', ''],
])('%s', ([, keys, mail]) => {
  const stop = ahead.followKeys(({ key }) => key === 'r');
  ahead.interrupt(false);
  type(keys!, 400);
  stop();
  assert.equal(reachedMail, mail);
});

test('whoever types on in a question that has opened by itself begins a letter or writes on, and changes no mail', async () => {
  Object.assign(navigator, { keyboard: { getLayoutMap: async () => new Map([['Quote', '´']]) } });
  // Made anew because the keyboard layout is read on creation, and the keyboard was put there only
  // now.
  ahead = createTypedAhead();
  await Promise.resolve();
  const stop = ahead.followKeys(({ key }) => key === 'r');
  const press = (key: string, code = '') => {
    // Under this event name `noteKey` hears nothing directly. It notes "r" because that key is
    // pressed anew as a real keydown, while "e" is no key of words and does nothing.
    const event = new KeyboardEvent('pressed-elsewhere', { key, code, bubbles: true, cancelable: true });
    return document.activeElement!.dispatchEvent(event);
  };
  press('e');
  press('r');
  ahead.await();
  for (const key of 'ja') press(key);
  ahead.arrive();
  ahead.deliver();
  await Promise.resolve();
  assert.deepEqual([reachedMail, reachedLetter], ['r', 'ja']);

  document.body.innerHTML = '<input>';
  // True means that the default was not prevented. The dead key only stores its accent, the first
  // "e" is replaced by "é", and the second is plain again because the accent is used up.
  document.querySelector('input')!.focus();
  // What it does not write itself is left to the browser.
  const isLeft = [press('Dead', 'Quote'), press('e'), press('e')];
  assert.deepEqual([isLeft, reachedLetter], [[true, false, true], 'jaé']);
  document.body.innerHTML = '';
  stop();
});

test('what is pasted ahead of a letter arrives between the words around it, and no other key for text leads elsewhere', async () => {
  const press = (key: string) =>
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key, ctrlKey: true, bubbles: true, cancelable: true }));
  ahead.await();
  type('at ');
  // A shortcut for text is kept from the mail and writes nothing. For "v" the default is left
  // alone, since the paste event has to follow.
  press('b');
  press('v');
  // The tab becomes a space, or it would lead to the next field, and CRLF becomes one line break,
  // shown as the paragraph sign.
  const clipboardData = { getData: () => 'Pier\t4\r\n' };
  document.body.dispatchEvent(
    Object.assign(new Event('paste', { bubbles: true, cancelable: true }), { clipboardData }),
  );
  type('ok');
  ahead.arrive();
  ahead.deliver();
  await Promise.resolve();
  assert.deepEqual([reachedLetter, reachedMail], ['at Pier 4¶ok', '']);
});

test('what is typed ahead in several fields arrives in each of them, though the last one comes late', async () => {
  document.body.innerHTML = '<div class="letter-sheet"><input id="to"><input id="subject"></div>';
  const letter = document.querySelector('.letter-sheet')!;
  // Writes into whichever field has the focus, so the result shows where each part went.
  document.execCommand = (_command, _ui, text) => {
    (document.activeElement as HTMLInputElement).value += text;
    return true;
  };
  const press = (key: string) =>
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
  ahead.await();
  for (const key of ['b', 'o', 'Enter', 'a', 'l', 'Tab', 'h', 'i', 'Tab', 'e']) press(key);
  ahead.arrive();
  const to = document.querySelector<HTMLInputElement>('#to')!;
  // Enter in a field of one line is pressed anew there. The field notes it between "bo" and "al",
  // and stops it before the window would count it as mail.
  to.addEventListener('keydown', (event) => {
    to.value += ` (${event.key}) `;
    event.stopPropagation();
  });
  to.focus();
  ahead.deliver();
  await vi.advanceTimersByTimeAsync(100);
  // The third field is still missing and is looked for every 20 ms. A key pressed meanwhile joins
  // the waiting "e", and both arrive as "ej".
  press('j');
  letter.insertAdjacentHTML('beforeend', '<textarea></textarea>');
  await vi.advanceTimersByTimeAsync(100);
  const fields = [...letter.querySelectorAll<HTMLInputElement>('input, textarea')];
  assert.deepEqual([fields.map(({ value }) => value), reachedMail], [['bo (Enter) al', 'hi', 'ej'], '']);
  document.body.innerHTML = '';
});
