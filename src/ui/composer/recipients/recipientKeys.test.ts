/*
 * Runs a table of keys through meaningInRecipients, each with the state of the field and the
 * meaning expected there. The states are spread from one base, so that a row names only what
 * differs. Modifier keys are up for the whole table, and Ctrl with Enter is asked separately at
 * the end.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { meaningInRecipients, type RecipientKeyMeaning, type TypedPlace } from './recipientKeys.ts';

const place: TypedPlace = { text: '', isCaretAtStart: true, hasRecipients: true, isOffering: false };
const typed = (text: string): TypedPlace => ({ ...place, text, isCaretAtStart: false });
const offering = { ...typed('bo'), isOffering: true };

/**
 * The comma has three outcomes: after a whole address it adds, after "Doe" it may be followed by a
 * first name, and after an odd number of quotes it is an ordinary character.
 */
const cases: [key: string, at: TypedPlace, meaning: RecipientKeyMeaning | null][] = [
  ['Enter', typed('bo@x.example'), 'add'],
  ['Enter', offering, 'add'],
  [';', typed('Doe'), 'add'],
  [',', typed('bo@x.example'), 'add'],
  [',', typed('Doe'), 'add_surname'],
  [',', typed('"Doe'), null],
  ['Tab', typed('bo'), 'add_and_leave'],
  ['Escape', offering, 'dismiss_offers'],
  ['Escape', typed('bo'), null],
  ['ArrowDown', offering, 'next_offer'],
  ['ArrowDown', place, null],
  ['Backspace', place, 'remove_last'],
  ['Backspace', typed('b'), null],
  ['ArrowLeft', place, 'go_to_last'],
  ['ArrowLeft', { ...place, hasRecipients: false }, null],
];

test('a key ends a recipient, chooses among those who are offered, or leads to those who are there', () => {
  const press = { ctrlKey: false, metaKey: false, altKey: false };
  for (const [key, at, meaning] of cases) {
    // All rows share one test, so the message has to tell which of them failed.
    assert.equal(meaningInRecipients({ ...press, key }, at), meaning, `${key} ${JSON.stringify(at)}`);
  }
  // Without Ctrl the same press in the same place would mean 'add'.
  assert.equal(meaningInRecipients({ ...press, key: 'Enter', ctrlKey: true }, place), null, 'the letter’s own key');
});
