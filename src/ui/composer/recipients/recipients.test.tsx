// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, test } from 'vitest';
import type { RecipientSuggestion, RecipientSuggestResult } from '../../../../bridge/contacts.ts';
import type { RecipientChip } from '../draft.ts';
import { parseRecipients } from '../model/recipients.ts';
import { RecipientField } from './RecipientField.tsx';
import { noEmailAddressMessage, resolveSuggestionForChip } from './suggestions.ts';

afterEach(cleanup);

/**
 * Both default to the harder case: no name, so a suggestion must be shown and chosen by its
 * address alone.
 */
const person = (email: string, name: string | null = null): RecipientSuggestion => ({
  name,
  email,
  avatarUrl: null,
  source: 'contact',
});
const found = (...suggestions: RecipientSuggestion[]): RecipientSuggestResult => ({ ok: true, suggestions });
/**
 * ADA has a comma in the name and ADAM has no name at all. Both match 'ad', and ADA comes first,
 * which the tests about order rely on.
 */
const ADA = person('ada@a.example', 'Byron, Ada');
const ADAM = person('adam@a.example');

/**
 * An Error makes the request reject, a function answers by what was typed, and a plain result is
 * given for whatever is typed.
 */
type Answer = RecipientSuggestResult | Error | ((typed: string) => Promise<RecipientSuggestResult>);

/**
 * Mounts the field under an owner that holds chips and text in state, because the field gets both
 * from outside and reports changes through onChange and onText. A test acts through type and
 * press, then reads the outcome from addresses() and the requests from asked.
 */
function renderField(answer: Answer = found(ADA, ADAM), start = '') {
  const asked: string[] = [];
  const now = { chips: [] as RecipientChip[] };
  function Owner() {
    const [chips, setChips] = useState<RecipientChip[]>(() => parseRecipients(start));
    const [text, setText] = useState('');
    // Written on each render, so addresses() reads the chips last rendered and not those of the
    // first render.
    now.chips = chips;
    const suggest = async (typed: string) => {
      asked.push(typed);
      if (answer instanceof Error) throw answer;
      return typeof answer === 'function' ? answer(typed) : answer;
    };
    return (
      <RecipientField
        kind="to"
        label="To"
        chips={chips}
        onChange={setChips}
        text={text}
        onText={setText}
        suggest={suggest}
      />
    );
  }
  render(<Owner />);
  const input = screen.getByRole<HTMLInputElement>('combobox', { name: 'To' });
  // Replaces the whole text, as a change event does; it does not add to what is there.
  const type = (value: string) => fireEvent.change(input, { target: { value } });
  const press = (key: string) => fireEvent.keyDown(input, { key });
  // A chip without a valid address gets a question mark, so 'bob' reads as 'bob?' and a test can
  // tell the two kinds apart.
  const addresses = () => now.chips.map(({ email, valid }) => (valid ? email : `${email}?`));
  return { input, type, press, addresses, asked };
}

const highlighted = () => screen.getByRole('option', { selected: true }).textContent;

test('an answer that comes late puts nobody else in the place of whom the user is about to choose', async () => {
  const late = Promise.withResolvers<RecipientSuggestResult>();
  // 'ad' is answered at once, any other text only when the test resolves late. That keeps the list
  // for 'ad' on the screen while 'ada' is still open.
  const { type, press, addresses, asked } = renderField((typed) =>
    typed === 'ad' ? Promise.resolve(found(ADA, ADAM)) : late.promise,
  );
  type('ad');
  await screen.findAllByRole('option');
  type('ada');
  // The second request must be out before the key is pressed, otherwise the late answer would
  // belong to no question.
  await waitFor(() => assert.deepEqual(asked, ['ad', 'ada']));
  // Moves from Ada, the first, to Adam. From here on the user has made a choice that the late
  // answer must not replace.
  press('ArrowDown');
  late.resolve(found(person('boss@a.example'), person('all@a.example')));
  await late.promise;
  // Gives the field a full turn of the event loop to take in the late answer. With Enter pressed
  // sooner, the test could pass without the answer ever having had an effect.
  await new Promise((done) => setTimeout(done));
  press('Enter');
  assert.deepEqual(addresses(), ['adam@a.example']);
});

test('arrow keys go round the suggestions, and a name with a comma stays one person', async () => {
  const { type, press, addresses, input } = renderField();
  type('ad');
  await screen.findByRole('listbox', { name: 'To suggestions' });
  // The first of the two is highlighted at the start, so up goes round to Adam, the last, and down
  // goes round again to Ada.
  press('ArrowUp');
  assert.match(highlighted(), /adam@/);
  press('ArrowDown');
  assert.match(highlighted(), /Byron, Ada/);
  press('Enter');
  // Split at its comma, 'Byron, Ada' would give two chips. One chip and an empty input show that
  // the choice was taken whole.
  assert.deepEqual([addresses(), input.value], [['ada@a.example'], '']);
  type('ad');
  // The answer still holds both people; Ada is left out because her chip is in the row, so 2 less
  // 1 leaves Adam.
  assert.equal((await screen.findAllByRole('option')).length, 1, 'who is in the row already is not offered');
  press('Escape');
  assert.equal(screen.queryByRole('listbox'), null);
  type('adx@a.example');
  await screen.findByRole('listbox');
  // A list is open here too, yet Enter takes the typed text, because that text is a whole address
  // by itself.
  press('Enter');
  assert.deepEqual(addresses(), ['ada@a.example', 'adx@a.example'], 'a typed address needs no suggestion');
});

/**
 * Ways to end up without suggestions: too short a text, an empty or unusable answer, a refusal and
 * a rejected request. None of them may block typing.
 */
const NOBODY: [what: string, typed: string, answer: RecipientSuggestResult | Error][] = [
  ['one letter', 'a', found(ADA)],
  ['nobody found', 'ad', found()],
  ['only somebody without an address', 'ad', found(person('', 'Robot'))],
  ['an address book that can’t be read', 'ad', { ok: false, reason: 'unreadable' }],
  ['a request that fails', 'ad', new Error('gone')],
];

for (const [what, typed, answer] of NOBODY) {
  test(`no list for ${what}, and typing still works`, async () => {
    const { type, press, addresses, asked } = renderField(answer);
    type(typed);
    // Real time has to pass, since the missing list proves something only after the field has had
    // time to ask.
    await new Promise((resolve) => setTimeout(resolve, 180));
    // One letter asks nothing, so 'a' expects 0 requests and 'ad' expects 1.
    assert.deepEqual([screen.queryByRole('listbox'), asked.length], [null, typed.length > 1 ? 1 : 0]);
    type('x@a.example');
    press('Enter');
    assert.deepEqual(addresses(), ['x@a.example']);
  });
}

/**
 * With isAnswered false the key comes before any list is shown, and the field has to settle the
 * chip once the answer arrives. The last row is the counterpart: a whole address stays as typed,
 * although suggestions are there.
 */
const KEYS: [what: string, typed: string, isAnswered: boolean, key: string, addresses: string[]][] = [
  ['part of a name, with Enter', 'ada', true, 'Enter', ['ada@a.example']],
  ['part of a name, with Tab', 'ada', true, 'Tab', ['ada@a.example']],
  ['part of an address, with a comma', 'ada@a', true, ',', ['ada@a.example']],
  ['part of a name, before the answer is there', 'ada', false, 'Enter', ['ada@a.example']],
  ['a whole address', 'ad@a.example', true, 'Tab', ['ad@a.example']],
];

for (const [what, typed, isAnswered, key, expected] of KEYS) {
  test(`the first suggestion is meant by a text that is no address: ${what}`, async () => {
    const { type, press, addresses } = renderField();
    type(typed);
    if (isAnswered) await screen.findByRole('listbox');
    press(key);
    await waitFor(() => assert.deepEqual(addresses(), expected));
  });
}

test('whoever types a surname, a comma and a first name means one person', async () => {
  // Each half alone leads to the wrong person: 'ober' finds Anna first, and 'karl' finds Karla
  // Lind first. Only both halves together mean Karl Ober.
  const people = [person('anna@a.example', 'Ober, Anna'), person('karla@a.example', 'Karla Lind')];
  people.push(person('karl@a.example', 'Ober, Karl'));
  const { type, press, addresses } = renderField(async (typed) =>
    found(...people.filter(({ name }) => name!.toLowerCase().includes(typed))),
  );
  // The second round presses the keys without waiting for a list, so the halves must also be
  // joined when the answers come after them.
  for (const isAnswered of [true, false]) {
    for (const [half, key] of [
      ['ober', ','],
      ['karl', 'Enter'],
    ] as const) {
      type(half);
      if (isAnswered) await screen.findByRole('listbox');
      press(key);
    }
    await waitFor(() => assert.deepEqual(addresses(), ['karl@a.example']));
    // Takes the chip out again, so that the next round starts with an empty row.
    press('Backspace');
  }
});

test('a list that was closed chooses nobody', async () => {
  const { type, press, addresses, asked } = renderField();
  type('ada');
  await screen.findByRole('listbox');
  press('Escape');
  press('Enter');
  // 'ada' stays as typed and without an address, and the count of 1 shows that Enter did not ask
  // again behind the closed list.
  assert.deepEqual([addresses(), asked.length], [['ada?'], 1]);
});

test('whatever is typed becomes a recipient, at the latest when the field is left', () => {
  const { input, type, press, addresses } = renderField();
  // A comma in an empty field must add no empty chip; the check after the open quote covers this
  // as well.
  press(',');
  type('"Doe, Jane');
  press(',');
  assert.deepEqual(addresses(), [], 'a comma in quotes belongs to the name');
  type('"Doe, Jane" <jane@a.example>');
  press(',');
  type('bob');
  // Leaving the field does what a key would have done: 'bob' becomes a chip, though one without an
  // address.
  fireEvent.blur(input);
  assert.deepEqual(addresses(), ['jane@a.example', 'bob?']);
  fireEvent.keyDown(screen.getByRole('button', { name: 'bob, no e-mail address' }), { key: 'Enter' });
  assert.deepEqual([addresses(), input.value], [['jane@a.example'], 'bob'], 'a wrong one can be mended');
  // 'bob' went back into the input as text. It has to be emptied first, as Backspace takes a chip
  // only when there is no text to delete.
  type('');
  press('Backspace');
  assert.deepEqual(addresses(), []);
});

test('many pasted addresses come in at once, and keys lead through them', () => {
  const { input, press, addresses } = renderField();
  // The event carries its own clipboard. The four addresses are parted by a comma, a semicolon and
  // a line break, and one has a name.
  fireEvent.paste(input, {
    clipboardData: { getData: () => 'a@x.example, B <b@x.example>; c@x.example\nd@x.example' },
  });
  const all = ['a@x.example', 'b@x.example', 'c@x.example', 'd@x.example'];
  assert.deepEqual(addresses(), all);
  press('ArrowLeft');
  // The first ArrowLeft moved the focus from the input to the last chip, d, so further keys go to
  // whatever has the focus. This one reaches c, which Delete then removes.
  fireEvent.keyDown(document.activeElement!, { key: 'ArrowLeft' });
  fireEvent.keyDown(document.activeElement!, { key: 'Delete' });
  assert.deepEqual(addresses(), ['a@x.example', 'b@x.example', 'd@x.example']);
  // After c is gone the focus is on d. Removing d leaves no chip to its right, so the focus
  // returns to the input.
  fireEvent.keyDown(document.activeElement!, { key: 'Delete' });
  assert.deepEqual([addresses(), document.activeElement], [['a@x.example', 'b@x.example'], input]);
  fireEvent.click(screen.getByRole('button', { name: 'Remove B' }));
  assert.deepEqual(addresses(), ['a@x.example']);
});

test('whoever has no address is refused by name', () => {
  assert.deepEqual(resolveSuggestionForChip(ADA), { ok: true });
  // The name comes first, then the address, then general words. Blanks count as nothing, so a name
  // of ' ' gives way to 'robot'.
  assert.deepEqual([person('', 'Robot'), person('robot', ' '), person(' ')].map(noEmailAddressMessage), [
    'Robot has no email address',
    'robot has no email address',
    'This contact has no email address',
  ]);
});
