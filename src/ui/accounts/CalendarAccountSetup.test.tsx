// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { setTimeout as sleep } from 'node:timers/promises';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import type { AddCalendarAccountRequest } from '../../../bridge/calendar.ts';
import { followSteps } from '../focus.ts';
import { unusedWords } from '../unusedWords.ts';
import {
  BLANK_CALENDAR_FORM,
  type AddCalendarResult,
  calendarFailureCopy,
  calendarRequestOf,
  mendingFieldOf,
} from './calendarAccount.ts';
import { CalendarAccountSetup } from './CalendarAccountSetup.tsx';

// Drives the calendar form through a fake bridge whose add gives the answer that a test chooses,
// then checks what was sent, what the page still shows and where the focus stands. The last two
// tests need no page and call the helpers that build a request and word a refusal. Fields are
// found by their labels, so the page is emptied after each test: a second form with the same
// labels would make those lookups throw.
afterEach(cleanup);

const type = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } });
const submit = () => screen.getByRole<HTMLButtonElement>('button', { name: 'Add calendar' });

test('a calendar’s password leaves the page with the request, whatever comes of it', async () => {
  const sent: AddCalendarAccountRequest[] = [];
  const added: string[] = [];
  // Read anew at each call, so the second submission gets the new answer without another render.
  let answer: AddCalendarResult = { ok: false, reason: 'intent_expired' };
  const add = async (request: AddCalendarAccountRequest) => {
    sent.push(request);
    return answer;
  };
  render(<CalendarAccountSetup bridge={{ add }} onAdded={(accountId) => added.push(accountId)} />);
  type('Email', 'ann@harbour.example');
  type('App password / bearer', 'secret');
  type('CalDAV server', 'http://dav.example');
  // An http address keeps the form incomplete, though everything else is filled in.
  assert.equal(submit().disabled, true);
  type('CalDAV server', ' https://dav.example/ann ');
  await act(async () => fireEvent.click(submit()));
  assert.ok(screen.getByText('Could not confirm this change. Try again.'));
  assert.equal(screen.getByLabelText<HTMLInputElement>('App password / bearer').value, '');

  // The address is still there; the emptied password alone keeps the form from being sent again.
  assert.equal(submit().disabled, true);
  type('CalDAV server', 'dav.example/ann');
  type('App password / bearer', 'new secret');

  answer = { ok: true, account: { accountId: 'cal:1' } };
  await act(async () => fireEvent.click(submit()));
  assert.deepEqual(
    sent.map(({ calendarUrl, credential }) => [calendarUrl, credential]),
    [
      ['https://dav.example/ann', 'secret'],
      ['https://dav.example/ann', 'new secret'],
    ],
  );
  assert.deepEqual(added, ['cal:1']);
  assert.equal(screen.getByLabelText<HTMLInputElement>('Email').value, '');
});

test('a refusal takes the keyboard to its field only from whoever waited for it', async () => {
  const stop = followSteps(document);
  for (const hasGoneOn of [false, true]) {
    const answer = Promise.withResolvers<AddCalendarResult>();
    render(<CalendarAccountSetup bridge={{ add: () => answer.promise }} />);
    type('Email', 'ann@harbour.example');
    type('CalDAV server', 'dav.example');
    type('App password / bearer', 'secret');
    // A key event made by a test sets off no click, so the press and the click that it would cause
    // are sent one after the other.
    fireEvent.keyDown(submit(), { key: 'Enter' });
    fireEvent.click(submit());
    submit().focus();
    await sleep(20);
    // The focus goes to the display name in both rounds. Only the Tab key before it shows that the
    // user went on.
    if (hasGoneOn) fireEvent.keyDown(submit(), { key: 'Tab' });
    screen.getByLabelText('Display name').focus();
    await sleep(20);
    await act(async () => answer.resolve({ ok: false, reason: 'auth_required: dav.example refuses' }));
    const place = hasGoneOn ? 'Display name' : 'App password / bearer';
    assert.equal(document.activeElement, screen.getByLabelText(place));
    cleanup();
    // Typed words outlive the form, so the second round would otherwise begin with those of the
    // first.
    unusedWords.clear();
  }
  stop();
});

test('a public feed of Proton’s is read-only and needs no password', () => {
  const form = { ...BLANK_CALENDAR_FORM, calendarUrl: 'https://c.example/x', publicFeed: true, writeEnabled: true };
  const facts = ({ calendarUrl, credential, writeEnabled }: AddCalendarAccountRequest) => [
    calendarUrl,
    credential,
    writeEnabled,
  ];
  // The form asks for changes, but a public feed turns that off and sends a fixed word as the
  // credential.
  assert.deepEqual(facts(calendarRequestOf({ ...form, provider: 'proton' })), [
    'https://c.example/x#tavren-public',
    'public',
    false,
  ]);
  // For another provider the same publicFeed leaves no mark on the address, and the wish to make
  // changes is kept.
  assert.deepEqual(facts(calendarRequestOf({ ...form, fullSync: true })), [
    'https://c.example/x#tavren-full',
    '',
    true,
  ]);
});

test('a refusal says in plain words what is wrong, where it can be put right', () => {
  const refusals = [
    ['offline: dav.example: name or service not known', 'calendarUrl', /there is no server “dav.example”/],
    ['TLS handshake with dav.example: invalid peer certificate: UnknownIssuer', 'calendarUrl', /trusted authority$/],
    ['auth_required: dav.example does not accept this sign-in', 'credential', /dav.example does not accept/],
  ] as const;
  for (const [reason, place, words] of refusals) {
    assert.equal(mendingFieldOf(reason), place);
    assert.match(calendarFailureCopy(reason), words);
  }
});
