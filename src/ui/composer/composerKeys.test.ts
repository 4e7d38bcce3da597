/*
 * Checks meaningOfKey from a table: each row has the keys, the place where they are pressed, the
 * state of the letter and the meaning expected. Null stands for a key that the letter leaves to
 * others.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { meaningOfKey, type KeyMeaning, type LetterKey } from './composerKeys.ts';

const READY = { obstacle: null, ending: 'open' } as const;
const BLOCKED = { ...READY, obstacle: { kind: 'coming', why: 'Files are still on their way' } } as const;

/**
 * Neighbouring rows differ in one thing, which shows what decides: Ctrl+Enter explains only while
 * an obstacle is there, and a sign is written on only from the button, without Ctrl.
 */
const cases: [keys: string, at: LetterKey['at'], letter: Parameters<typeof meaningOfKey>[1], KeyMeaning | null][] = [
  ['Escape', 'subject', READY, 'close'],
  ['Escape', 'button_below', { ...READY, ending: 'discard_asked' }, 'keep_editing'],
  ['Ctrl Enter', 'elsewhere', BLOCKED, 'explain'],
  ['Meta Enter', 'subject', BLOCKED, 'explain'],
  ['Ctrl Enter', 'subject', READY, null],
  ['Enter', 'subject', BLOCKED, 'go_to_text'],
  ['Enter', 'elsewhere', READY, null],
  ['Enter', 'button_below', READY, null],
  ['x', 'button_below', READY, 'write_on'],
  ['x', 'elsewhere', READY, null],
  ['Ctrl x', 'button_below', READY, null],
  [' ', 'button_below', READY, null],
  ['Tab', 'button_below', READY, null],
];

test('a key does what its writer means: no button is pressed by a word, and none is lost to a letter that can’t leave', () => {
  for (const [keys, at, letter, meaning] of cases) {
    // Only a modifier at the start is cut off, so the row with a single blank keeps it as its key.
    const key = keys.replace(/^(Ctrl|Meta) /, '');
    const press = { key, ctrlKey: keys.startsWith('Ctrl '), metaKey: keys.startsWith('Meta '), at };
    assert.equal(meaningOfKey(press, letter), meaning, `${keys} ${at}`);
  }
});
