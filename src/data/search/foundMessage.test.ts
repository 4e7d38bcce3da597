import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { MessageModel } from '../../engine/mail.ts';
import { foundMessageId } from './foundMessage.ts';

const ann = { display_name: 'Ann Far', email: 'ann@far.example' };
const bo = { display_name: 'Bo', email: 'bo@near.example' };
const message = (message_id: string, from: typeof ann, text: string, more: Partial<MessageModel> = {}) =>
  ({
    message_id,
    subject: 'Re: Lift',
    from,
    to: [],
    cc: [],
    attachments: [],
    body_text: text,
    body_html: null,
    ...more,
  }) as unknown as MessageModel;

const CONVERSATION = [
  message('first', ann, 'The lift stops at Łódź. Start on Friday?'),
  message(
    'second',
    bo,
    'Friday is fine, for the maintenance. 東京都の会議\n\nOn Monday Ann wrote:\n> The lift stops at Łódź.',
  ),
  message('html', ann, '', { body_text: null, body_html: '<p>The <b>budget</b> is here</p>' }),
  message('last', bo, 'Thanks.\n\nOn Monday Ann wrote:\n> An older budget\n> Friday\n> from a Harbour'),
];

const cases: [search: string, found: string | undefined][] = [
  ['lodz', 'first'],
  ['mainte', 'second'],
  ['enance', undefined],
  ['会議', 'second'],
  ['friday', 'second'],
  ['"start on"', 'first'],
  ['budget', 'html'],
  ['from:ann', 'html'],
  ['from:ann fri', 'first'],
  // All of it is nowhere, and this has the most of it.
  ['mainte friday nothing', 'second'],
  ['nothing OR mainte', 'second'],
  // Only quoted
  ['harbour', 'last'],
  // What all have in common says nothing.
  ['lift', undefined],
  ['lift -friday is:unread', undefined],
  ['lift mainte', 'second'],
  ['', undefined],
];

test('of a conversation, the newest message that somebody wrote what is looked for in', () => {
  for (const [search, found] of cases) assert.equal(foundMessageId(CONVERSATION, search), found, search);
  assert.equal(foundMessageId(CONVERSATION.slice(0, 1), 'lodz'), undefined);
});
