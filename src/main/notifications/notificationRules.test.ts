/*
 * Checks the pure rules for banners: who gets one, when it is quiet, what it says, and how stored
 * levels are cleaned. One delta, in which conversations differ in the rule that lets them through
 * or holds them back, runs against a table of preferences, with the hour and the gates passed in.
 * The other tests feed tables of input straight to the functions. Nothing is shared that a test
 * changes, so their order does not matter.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { NotificationPrefs } from '../../../bridge/notifications.ts';
import type { EventOf } from '../../engine/events.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import { sanitizeLevels } from '../../shared/settings/notificationPrefs.ts';
import { inQuietHours, notificationContent, shouldNotify } from './notificationRules.ts';

/**
 * Start and end are the same hour, which makes an empty range: no quiet hours.
 */
const ALL: NotificationPrefs = {
  notificationsEnabled: true,
  soundEnabled: true,
  dndEnabled: false,
  quietStart: 0,
  quietEnd: 0,
  accountLevels: {},
};

/**
 * Unread and in the inbox, with an address made from its id, so a case names only what it changes.
 */
const thread = (id: string, change: Partial<ThreadHeader> = {}): ThreadHeader => ({
  thread_id: id,
  account_id: 'a',
  subject: 'Plans',
  snippet: null,
  participants: [{ display_name: null, email: `${id}@x.example` }],
  message_count: 1,
  unread_count: 1,
  has_attachment: false,
  labels: ['inbox'],
  last_message_at: '2030-01-07T12:00:00.000Z',
  importance: 'normal',
  ...change,
});

/**
 * `old` is added but has not arrived, `known` has arrived but is only updated, and `read` has
 * nothing unread: none of them may get a banner. The white space and capitals in the address of
 * `vip` must be gone before the gate is asked.
 */
const ARRIVED: EventOf<'delta'> = {
  event: 'delta',
  account_id: 'a',
  added: [
    thread('plain'),
    thread('urgent', { importance: 'high' }),
    thread('vip', { participants: [{ display_name: 'Vip', email: ' Vip@X.example' }] }),
    thread('muted vip', { participants: [{ display_name: 'Vip', email: 'vip@x.example' }] }),
    thread('read', { unread_count: 0 }),
    thread('old'),
    thread('nameless', { participants: [{ display_name: '', email: ' ' }], importance: 'low' }),
  ],
  updated: [thread('known')],
  removed: [],
  arrived: ['plain', 'urgent', 'vip', 'muted vip', 'read', 'nameless', 'known'],
};
const gates = {
  // Muting is judged before VIPs, so this conversation is missing from every list below.
  isMuted: (_account: string, threadId: string) => threadId === 'muted vip',
  // Says yes to an empty address as well. `nameless` has only a blank one, so it would turn up
  // among the VIPs if the rules asked the gate about it.
  isVip: (_account: string, address: string) => ['vip@x.example', ''].includes(address),
};

const choices: { name: string; prefs: Partial<NotificationPrefs>; told: string[] }[] = [
  { name: 'everything', prefs: {}, told: ['plain', 'urgent', 'vip', 'nameless'] },
  { name: 'nothing at all', prefs: { notificationsEnabled: false }, told: [] },
  { name: 'VIPs alone while not disturbed', prefs: { dndEnabled: true }, told: ['vip'] },
  { name: 'VIPs alone in quiet hours', prefs: { quietStart: 9, quietEnd: 12 }, told: ['vip'] },
  { name: 'important mail', prefs: { accountLevels: { a: 'important' } }, told: ['urgent', 'vip'] },
  { name: 'no mail of a mailbox but from VIPs', prefs: { accountLevels: { a: 'none' } }, told: ['vip'] },
  {
    name: 'all of a mailbox beside a silent one',
    prefs: { accountLevels: { b: 'none' } },
    told: ['plain', 'urgent', 'vip', 'nameless'],
  },
];

for (const { name, prefs, told } of choices) {
  test(`banners for who wants ${name}`, () => {
    // Hour 10 lies within the quiet hours from 9 to 12 of one case, and outside the empty range of
    // the others.
    const threads = shouldNotify(ARRIVED, { ...ALL, ...prefs }, 10, gates);
    assert.deepEqual(
      threads.map(({ thread_id }) => thread_id),
      told,
    );
  });
}

// From 22 to 6 the start is the larger, so an hour is quiet if it is at least 22 or below 6. Hour
// 6 itself is not. The filter goes upwards from 0, hence 22 and 23 come last.
test('quiet hours go over midnight, and end with the hour that is named', () => {
  const hours = Array.from({ length: 24 }, (_, hour) => hour);
  const quiet = (start: number, end: number) => hours.filter((hour) => inQuietHours(start, end, hour));
  assert.deepEqual(
    [quiet(22, 6), quiet(9, 12), quiet(0, 0), quiet(7, 7)],
    [[0, 1, 2, 3, 4, 5, 22, 23], [9, 10, 11], [], []],
  );
});

const ann = { display_name: 'Ann', email: 'ann@x.example' };
/**
 * What a case leaves out comes from `thread`: the subject "Plans" and no snippet. The carriage
 * return and line feed are one run and become one space, and the escape character at the end
 * becomes another.
 */
const contents: [name: string, thread: Partial<ThreadHeader>, title: string, body: string][] = [
  ['name, subject and beginning', { participants: [ann], snippet: 'See you' }, 'Ann', 'Plans — See you'],
  ['the address of who has no name', { participants: [{ ...ann, display_name: '' }] }, 'ann@x.example', 'Plans'],
  ['what there is', { participants: [], subject: null }, '(no subject)', '(no subject)'],
  ['the beginning of a long subject', { participants: [ann], subject: 'x'.repeat(10_000) }, 'Ann', 'x'.repeat(256)],
  ['names in the order of their letters', { participants: [{ ...ann, display_name: '\u202EnnA' }] }, 'nnA', 'Plans'],
  ['one line of a name', { participants: [{ ...ann, display_name: 'Ann\r\nLog in\u001b' }] }, 'Ann Log in ', 'Plans'],
];
for (const [name, change, title, body] of contents) {
  test(`a banner shows ${name}`, () => {
    assert.deepEqual(notificationContent(thread('t', change)), { title, body });
  });
}

test('stored levels: what is no map has none, and what is no level is the usual one', () => {
  assert.deepEqual(
    [['none'], null, 'none', { a: 'none', ' ': 'none', b: 7, ['x'.repeat(1000)]: 'none' }].map((raw) =>
      sanitizeLevels(raw),
    ),
    [{}, {}, {}, { a: 'none', b: 'all' }],
  );
  // Of 5000 valid entries 1000 are kept, which bounds what a settings file can bring in.
  const flood = Object.fromEntries(Array.from({ length: 5000 }, (_, index) => [`acc:${index}`, 'none']));
  assert.equal(Object.keys(sanitizeLevels(flood)).length, 1000);
});
