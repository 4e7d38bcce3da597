/*
 * These tests hold the exact wording of the questions put to the user before an agent's change.
 * Most go through linesOf, which drops the closing sentence and splits the detail into lines, or
 * gives undefined where no question may be asked. Tables of tool, arguments and expected lines
 * cover ordinary changes, then calendar events, then what must be refused.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { ToolArguments } from '../auth/toolRequest.ts';
import { batchAllowLabel, describeAgentAction } from './dialogs.ts';

/**
 * The empty date leads to no "Date:" line, so a message takes two lines in the cases below.
 */
const TARGET = { subject: 'S', from: 'Bo bo@two.test', date: '' };
const MESSAGE = { message_id: 'm' };
const END = '\n\nChoose Confirm only if this is what you want Tavren to do.';

/**
 * Only a message_id brings a target along by default. A case with just a thread_id thus stands for
 * a message that could not be read.
 */
const linesOf = (tool: string, args: ToolArguments, target = args['message_id'] ? TARGET : null) =>
  describeAgentAction(tool, args, '', target)?.detail.replace(END, '').split('\n');

test('a question names what will be done, and nothing that an agent adds', () => {
  const target = ['Message: S', 'From: Bo bo@two.test'];
  const cases: [tool: string, args: ToolArguments, lines: string[]][] = [
    ['mail_archive', { ...MESSAGE, to: 'Trash' }, target],
    ['mail_move', { ...MESSAGE, to: 'Tr\u2028ash\u202e', note: 'tidying' }, [...target, 'Move to folder: Tr ash']],
    ['mail_move', { ...MESSAGE, to: { custom: 'Receipts' } }, [...target, 'Move to folder: Receipts']],
    ['mail_label', { ...MESSAGE, label: 'Clients', remove: true }, [...target, 'Remove label: Clients']],
    ['mail_quarantine', MESSAGE, [...target, 'Move to folder: Tavren Quarantine (created if missing; recoverable)']],
    ['mail_create_folder', { folder_name: 'Oars', parent_folder: 'Boats' }, ['Folder name: Oars', 'Inside: Boats']],
    ['create_folder', { name: 'Oars' }, ['Folder name: Oars']],
    ['mail_rename_folder', { key: 'Oars', name: 'Ropes' }, ['Folder: Oars', 'New name: Ropes']],
    [
      'settings_set',
      { out_of_office: { enabled: true }, autonomy_level: 'auto', signature_html: '' },
      ['New signature: (none given)', 'Autonomy for this account: auto', 'Out-of-office: {"enabled":true}'],
    ],
    [
      'mail_future_tool',
      { where: 'a\u2028b', count: 2 },
      ['', 'Details supplied by Tavren (the AI) — check each one:', 'where: a b', 'count: 2'],
    ],
  ];
  for (const [tool, args, lines] of cases) assert.deepEqual(linesOf(tool, args), lines, tool);
  // The account comes before everything else. linesOf passes an empty one, which gives no such
  // line.
  assert.match(
    describeAgentAction('mail_archive', MESSAGE, 'ann@one.test', TARGET)!.detail,
    /^Account: ann@one\.test\n/,
  );
});

const guests = (count: number, email = 'guest@two.test') => Array.from({ length: count }, () => ({ email }));
/**
 * The end of an all-day event is the day after its last: 9 January here is shown as "Ends:
 * 2030-01-08".
 */
const TIMES = { start: '2030-01-07T00:00:00.000Z', end: '2030-01-09T00:00:00.000Z', all_day: true };

test('a question about an event shows all of it, and whoever hears of it', () => {
  // The line separator in the title and the line break in the notes must come out as spaces, or
  // one value could pose as several lines.
  const event = { ...TIMES, subject: 'Board\u2028meeting', organizer_email: 'ann@one.test', notes: 'Bring\nplans' };
  const shown = ['Title: Board meeting', 'Starts: 2030-01-07', 'Ends: 2030-01-08', 'All day: yes'];
  const organizer = 'Organizer: ann@one.test';
  const notes = 'Notes: Bring plans';
  assert.deepEqual(linesOf('cal_create_event', { event }), [...shown, organizer, 'Invitations: none', notes]);
  // Here the event's fields stand beside event_id instead of under event; both forms are read. Two
  // guests with the same address are both listed.
  assert.deepEqual(linesOf('cal_update_event', { ...event, event_id: 'ev-7', attendees: guests(2) }), [
    'Event id: ev-7',
    ...shown,
    organizer,
    'Invitations go to (2):',
    '  • guest@two.test',
    '  • guest@two.test',
    notes,
  ]);
  // Four lines of title and times, the organizer, the heading, 25 guests and the notes make 32.
  assert.equal(linesOf('cal_create_event', { event: { ...event, attendees: guests(25) } })?.length, 32);
});

test('what can’t be shown whole is not asked', () => {
  // 330 letters and the 12 characters of the domain part make 342, over the 320 that an address
  // may have.
  const long = `${'a'.repeat(330)}@two.example`;
  const cases: [tool: string, args: ToolArguments][] = [
    ['mail_archive', { thread_id: 't' }],
    ['cal_create_event', { attendees: guests(26) }],
    ['cal_create_event', { attendees: guests(1, long) }],
    ['cal_create_event', { attendees: 'guest@two.test' }],
    ['cal_create_event', { attendees: [{ name: 'Bo' }] }],
    ['cal_create_event', { organizer_email: long }],
    ['cal_create_event', { event: 'lunch' }],
    ['settings_set', { out_of_office: { enabled: true, external_html: 'x'.repeat(5000) } }],
  ];
  // One of the cases holds 5000 characters, so the message for a failure is cut.
  for (const [tool, args] of cases) assert.equal(linesOf(tool, args), undefined, JSON.stringify(args).slice(0, 80));
});

test('what may be allowed for a while is named', () => {
  const label = (action: 'archive' | 'move' | 'add_label' | 'remove_label') => batchAllowLabel({ action, target: 'X' });
  assert.deepEqual(
    [label('archive'), label('move'), label('add_label'), label('remove_label')],
    [
      'Allow archiving to “X” for this chat (10 min)',
      'Allow moves to “X” for this chat (10 min)',
      'Allow adding the label “X” for this chat (10 min)',
      'Allow removing the label “X” for this chat (10 min)',
    ],
  );
});
