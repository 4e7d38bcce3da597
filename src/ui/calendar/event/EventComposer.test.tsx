// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { InitialDraft, SanitizeComposerResult } from './composerDraft.ts';
import { EventComposer, type EventComposerProps } from './EventComposer.tsx';
import type { WrittenFields } from './useComposerDraft.ts';

/**
 * Writable, yet its server sends no invitations, which is what brings up the note that the
 * attendees test looks for.
 */
const ACCOUNT = {
  accountId: 'cal:caldav:ada@x.example',
  provider: 'caldav',
  writeEnabled: true,
  email: 'ada@x.example',
  displayName: 'Harbour Line',
  readOnlyProvider: false,
  sendsInvitations: false,
};
/**
 * On the October days used here Berlin is two hours ahead of UTC, hence the +02:00 in the expected
 * times.
 */
const NEW: InitialDraft = { accountId: ACCOUNT.accountId, eventId: 'evt-1', zone: 'Europe/Berlin' };

beforeEach(() => {
  // Now is Wednesday 8 October, 11:20 in Berlin, so "tomorrow" is the 9th and "fri" the 10th. Only
  // Date is faked: timers and microtasks run as usual.
  vi.useFakeTimers({ now: Date.parse('2025-10-08T09:20:00Z'), toFake: ['Date'] });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

/**
 * Draws the composer with defaults that a test can override, and collects what it hands out.
 * Neither callback closes it, so a test can go on using the same composer after a save or a
 * cancel.
 */
function open(props: Partial<EventComposerProps> = {}) {
  const saved: SanitizeComposerResult[] = [];
  let cancels = 0;
  const drawn = (more: Partial<EventComposerProps> = {}) => (
    <EventComposer
      mode="create"
      initial={NEW}
      accounts={[ACCOUNT]}
      busy={false}
      onSave={(accepted) => saved.push(accepted)}
      onCancel={() => cancels++}
      {...props}
      {...more}
    />
  );
  const { rerender } = render(drawn());
  return {
    saved,
    // A function, since a plain number would stay at the 0 it had when this object was made.
    cancels: () => cancels,
    // Keeps the mounted composer and its draft. Each call lays its props over those given to open,
    // not over those of an earlier redraw.
    redraw: (more: Partial<EventComposerProps>) => rerender(drawn(more)),
  };
}

const field = (name: string) => screen.getByLabelText<HTMLInputElement>(name);
const type = (name: string, text: string) => fireEvent.change(field(name), { target: { value: text } });
/**
 * Leaving the field is what turns the typed words into a time; a change event alone leaves them as
 * typed.
 */
const enter = (name: string, text: string) => {
  type(name, text);
  fireEvent.blur(field(name));
};
const focused = () => document.activeElement?.id;
const save = () => fireEvent.click(screen.getByRole('button', { name: 'Save' }));

test('an event is entered in a few words, and its end follows its start', () => {
  const { saved } = open();
  assert.equal(focused(), field('Event title').id);
  type('Event title', 'Load test');
  enter('Starts', 'fri 14:30');
  assert.deepEqual(
    [field('Starts').value, field('Ends').value],
    ['Fri, Oct 10, 2025, 14:30', 'Fri, Oct 10, 2025, 15:30'],
  );
  // "17" is read as 17:00 on the day of the start, and the arrow takes a quarter of an hour off:
  // 16:45.
  enter('Ends', '17');
  fireEvent.keyDown(field('Ends'), { key: 'ArrowDown' });
  save();
  const { start, end } = saved[0]!.event;
  assert.deepEqual([start, end], ['2025-10-10T14:30:00+02:00', '2025-10-10T16:45:00+02:00']);
});

test('a time that is being typed is not lost when something else takes the place of the composer', () => {
  const written: WrittenFields = {};
  open({ written });
  type('Starts', 'fri 14:30');
  // Unmounts without a blur, so the words have not been turned into a time by leaving the field.
  // The second composer shares nothing with the first but the written object.
  cleanup();
  open({ written });
  assert.equal(field('Starts').value, 'Fri, Oct 10, 2025, 14:30');
});

test('what nobody could understand stays, is named, and is put right', () => {
  const { saved } = open();
  type('Event title', 'Load test');
  enter('Starts', 'soonish');
  assert.match(screen.getByRole('alert').textContent, /^Not a time: “soonish”/);
  save();
  // A refused save hands nothing out and moves the focus to the field at fault.
  assert.deepEqual([saved.length, focused()], [0, field('Starts').id]);
  enter('Starts', 'tomorrow 9');
  save();
  assert.deepEqual(
    [saved[0]!.event.start, saved[0]!.event.end],
    ['2025-10-09T09:00:00+02:00', '2025-10-09T10:00:00+02:00'],
  );
});

test('a whole day takes the place of the hours, which come back', () => {
  const { saved } = open();
  type('Event title', 'Regatta');
  enter('Starts', 'sat 22');
  // An end of 2 after a start at 22:00 means the next night, not twenty hours before the start.
  enter('Ends', '2');
  fireEvent.click(field('All day'));
  // The last day is Monday the 13th. A whole-day end is exclusive, so midnight of the 14th is
  // saved. With the hours back, the end keeps the new day and its old hour: the 13th at 02:00.
  enter('Ends', 'mon');
  save();
  fireEvent.click(field('All day'));
  save();
  assert.deepEqual(
    saved.map(({ event }) => [event.start, event.end]),
    [
      ['2025-10-11T00:00:00.000Z', '2025-10-14T00:00:00.000Z'],
      ['2025-10-11T22:00:00+02:00', '2025-10-13T02:00:00+02:00'],
    ],
  );
});

test('an address that is none blocks the save, is named, and is put right', () => {
  const { saved } = open();
  type('Event title', 'Load test');
  type('Attendees', 'mateusz@x.example\namara@x');
  assert.ok(screen.getByText('This calendar’s server sends no invitations.'));
  save();
  assert.equal(screen.getByRole('alert').textContent, 'Not an email address: “amara@x”. Fix or remove it to save.');
  assert.deepEqual([saved.length, focused()], [0, field('Attendees').id]);
  type('Attendees', 'mateusz@x.example\namara@x.example');
  save();
  assert.deepEqual(saved[0]!.event.attendees, [{ email: 'mateusz@x.example' }, { email: 'amara@x.example' }]);
});

test('Escape closes it once and nothing around it; while it saves, nothing closes or changes it', () => {
  let outside = 0;
  // Counts each Escape that gets past the composer to the document.
  const hear = ({ key }: KeyboardEvent) => {
    if (key === 'Escape') outside++;
  };
  document.addEventListener('keydown', hear);
  const { cancels, redraw, saved } = open();
  type('Event title', 'Load test');
  fireEvent.keyDown(field('Starts'), { key: 'Escape' });
  assert.deepEqual([cancels(), outside], [1, 0]);

  save();
  // The single cancel and the single save counted so far must not grow from here on, and the title
  // must keep its text.
  redraw({ busy: true });
  fireEvent.keyDown(field('Starts'), { key: 'Escape' });
  type('Event title', 'Another');
  save();
  assert.deepEqual([cancels(), saved.length, field('Event title').value], [1, 1, 'Load test']);
  // Cleanup unmounts the composer but knows nothing of this listener, which would stay for the
  // tests that follow.
  document.removeEventListener('keydown', hear);
});

test('Tab goes from "Save" to the first control', () => {
  open();
  const button = screen.getByRole('button', { name: 'Save' });
  button.focus();
  // A synthetic Tab moves no focus by itself in jsdom, so a move can only come from the composer's
  // focus trap.
  fireEvent.keyDown(button, { key: 'Tab' });
  // Two buttons bear this name, the cross in the head and the one in the footer. The cross comes
  // first in the document.
  const [first] = screen.getAllByRole('button', { name: 'Cancel' });
  assert.ok(document.activeElement === first);
});

test('nobody is shut in while a calendar server takes its time', () => {
  let leaves = 0;
  // With onLeave given, the cross of a busy composer leaves it instead of cancelling, while Escape
  // still does nothing.
  const { cancels } = open({ busy: true, onLeave: () => leaves++ });
  fireEvent.keyDown(field('Event title'), { key: 'Escape' });
  fireEvent.click(screen.getByRole('button', { name: 'Close, and go on saving' }));
  assert.deepEqual([cancels(), leaves], [0, 1]);
});
