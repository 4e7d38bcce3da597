/*
 * Takes one letter through holds, sends and endings, and checks which state wins, which deeds are
 * refused and what two windows hear of it. The table covers state and refusals, with a fresh set
 * of letters for each row; the last test follows the news, where the order of the steps matters.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { DraftNews } from '../../../bridge/compose.ts';
import { createFakeWindow } from '../../runtime/fakeDesktop.ts';
import type { Deed, LetterState } from './letterRules.ts';
import { createLetters, type Letters } from './letters.ts';

const A = ['acc:a', 'd'] as const;
const DEEDS: Deed[] = ['keep', 'save', 'hold', 'send', 'discard', 'settle'];

function setUp() {
  const [writer, other] = [createFakeWindow(), createFakeWindow()];
  const letters = createLetters({ windows: () => [writer.window, other.window], wasHandedOver: () => undefined });
  // Shortens each push to its kind and the one detail that matters, such as 'held true' or 'ended
  // sent'.
  const newsOf = ({ pushes }: typeof writer) =>
    pushes.map(([, news]) => {
      const { kind, ...rest } = news as DraftNews;
      return 'isHeld' in rest ? `${kind} ${rest.isHeld}` : `${kind} ${'how' in rest && rest.how}`;
    });
  // The page belongs to the first window, so what is heard comes as a pair: the writer's news,
  // then the other window's.
  return { letters, page: writer.window.contents, heard: () => [newsOf(writer), newsOf(other)] };
}

type Step = (letters: Letters, page: ReturnType<typeof setUp>['page']) => unknown;

// Refused deeds are listed in the order of DEEDS, because filtering keeps that order.
test.for<[name: string, steps: Step[], state: LetterState, refused: Deed[]]>([
  ['that nobody has confirmed', [], 'written', []],
  [
    'that counts down while an earlier try of it waits: only its window sends it',
    [(letters) => letters.lookIn(() => 'in_outbox'), (letters, page) => letters.hold(...A, 'counting_down', page)],
    'counting_down',
    ['send'],
  ],
  [
    'whose time to undo is over: that window may',
    [(letters, page) => letters.hold(...A, 'counting_down', page), (letters, page) => letters.hold(...A, 'due', page)],
    'due',
    [],
  ],
  [
    'that leaves from the outbox: what is typed is kept, and nothing else happens to it',
    [(letters) => letters.lookIn(() => 'in_outbox'), (letters) => letters.begin(...A, 'leaving')],
    'leaving',
    ['save', 'hold', 'send', 'discard', 'settle'],
  ],
  [
    'that the engine is asked to throw away',
    [(letters) => letters.begin(...A, 'discarding')],
    'discarding',
    ['save', 'hold', 'send'],
  ],
  ['that the engine did not throw away', [(letters) => letters.begin(...A, 'discarding')()], 'written', []],
  [
    'that was sent, and is not unlocked yet',
    [(letters) => letters.begin(...A, 'leaving'), (letters) => letters.end(...A, 'sent')],
    'sent',
    ['keep', 'save', 'hold', 'send'],
  ],
  [
    'that was sent, and whose copy is cleared away later',
    [(letters) => letters.end(...A, 'sent'), (letters) => letters.end(...A, 'discarded')],
    'sent',
    ['keep', 'save', 'hold', 'send'],
  ],
  [
    'that was thrown away, and had arrived all the same',
    [(letters) => letters.end(...A, 'discarded'), (letters) => letters.end(...A, 'sent')],
    'sent',
    ['keep', 'save', 'hold', 'send'],
  ],
  ['that has ended in another mailbox only', [(letters) => letters.end('acc:b', 'd', 'discarded')], 'written', []],
  ['that the engine has for later', [(letters) => letters.schedule(...A)], 'scheduled', []],
  [
    'that the engine does not have any more',
    [(letters) => letters.schedule(...A), (letters) => letters.hearSchedule([])],
    'written',
    [],
  ],
])('a letter %s', ([, steps, state, refused]) => {
  const { letters, page } = setUp();
  // What a step returns is dropped. A row that begins a send or a discard therefore stays in it,
  // unless the row itself calls the returned function.
  for (const step of steps) step(letters, page);
  assert.equal(letters.stateOf(...A), state);
  assert.deepEqual(
    DEEDS.filter((deed) => letters.refusalOf(deed, ...A) !== undefined),
    refused,
  );
});

test('other windows hear once that a letter stays as it is, until neither its window nor a send has it', () => {
  const { letters, page, heard } = setUp();
  // The page that holds the letter is left out of the news, so the writer hears nothing of its own
  // hold.
  letters.hold(...A, 'counting_down', page);
  // Moving from one hold to another changes nothing for the other window: the letter was fixed
  // before and still is.
  letters.hold(...A, 'due', page);
  const stop = letters.begin(...A, 'leaving');
  // The second id is only the beginning of the first, and must not match its letters.
  assert.ok(letters.isAnyConfirmed('acc:a') && !letters.isAnyConfirmed('acc:'));
  // Ends the send but not the hold, which is still 'due'. The letter stays fixed, so no 'held
  // false' goes out yet.
  stop();
  // It could not leave, and its window has not said yet what becomes of it.
  assert.deepEqual(heard(), [[], ['held true']]);
  // Now neither a send nor a hold is left, and the other window hears that the letter may change
  // again.
  letters.release(...A, page);
  assert.deepEqual([heard(), letters.isAnyConfirmed('acc:a')], [[[], ['held true', 'held false']], false]);

  // The second ending repeats the first and is dropped, so each window hears it once. Unlike a
  // hold, an ending is told to the writer's window too.
  for (let times = 0; times < 2; times++) letters.end(...A, 'sent');
  assert.deepEqual(heard(), [['ended sent'], ['held true', 'held false', 'ended sent']]);
});
