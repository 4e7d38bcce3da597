/*
 * Checks how a message body is parted into new and quoted text, and how a conversation is sorted,
 * opened and labelled. Two tables drive the folding: each row becomes a test of its own, one table
 * for bodies that must be split and one for bodies that must come back untouched. The other tests
 * call the remaining helpers directly with small literals. Nothing is changed between tests, so
 * their order does not matter.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  foldQuoted,
  initialExpandedMessageId,
  initialExpandedMessageIds,
  landingMessageId,
  messageFirstLine,
  orderThreadMessages,
  replyParentLabel,
} from './quoteFold.ts';
import type { BodyMode } from './quotedText.ts';

/**
 * Four filled lines are just enough to count as long; the single line "Ada" in the second table is
 * not.
 */
const signature = 'Ada\nFerries\nQuay 4\n+44 1234';
const QUOTE = '<blockquote>old</blockquote>';

/** The part that stays in view; the rest is behind the button. */
const bodies: [name: string, mode: BodyMode, body: string, fresh: string][] = [
  ['a quotation', 'html', `<p>new</p>${QUOTE}`, '<p>new</p>'],
  ['a quotation in its wrapper', 'html', '<p>new</p><div class="x gmail_quote">old</div><br>', '<p>new</p>'],
  ['an attribution and what follows', 'html', '<p>new</p><br>On Mon, 1 Sep 2026 Bob wrote:<br>old', '<p>new</p>'],
  ['the first and the last of several', 'html', `<p>a</p>${QUOTE}<p>b</p>${QUOTE}`, `<p>a</p>${QUOTE}<p>b</p>`],
  ['old headers', 'html', '<p>Noted.</p><p><b>From:</b> Bob<br><b>Sent:</b> Monday<br>old</p>', '<p>Noted.</p><p>'],
  ['a plain text as markup', 'html', 'new<br>&gt; old<br>&gt; older', 'new<br>'],
  ['quoted lines', 'text', 'See you then.\n\n> old\n> older', 'See you then.'],
  ['an attribution in a text', 'text', 'new\n\nOn Friday\nAda wrote:\n> old\n', 'new'],
  ['old headers in a text', 'text', 'Noted.\nFrom: Bob\nSent: Monday\nTo: Ada\n\nold', 'Noted.'],
  ['a long signature', 'text', `Hello\n-- \n${signature}`, 'Hello'],
];
for (const [name, mode, body, fresh] of bodies) {
  test(`folds away ${name}`, () => {
    const folded = foldQuoted(body, mode);
    assert.deepEqual([folded.fresh, folded.hasTrimmed], [fresh, true]);
    // Both parts together must still hold the whole body in its order. White space is left out of
    // the comparison because folding trims around the cut.
    assert.equal((folded.fresh + folded.trimmed).replace(/\s/g, ''), body.replace(/\s/g, ''));
  });
}

/**
 * The last two rows arrive by different ways: the text finds no cut, while the markup is cut at 0
 * and its quotation is handed back as the visible part.
 */
const whole: [name: string, mode: BodyMode, body: string][] = [
  ['an answer below a quotation', 'html', `<p>a</p>${QUOTE}<p>answer</p>`],
  ['an answer between quoted lines', 'text', 'Hi,\nOn Friday Ada wrote:\n> one?\nyes\n> two?\nno'],
  ['a remark about someone who wrote', 'html', '<p>As you said: On Friday you wrote: never again, and meant it.</p>'],
  ['the same in a text', 'text', 'On Friday you wrote: never again.\nSo be it.'],
  [
    'markup that is none',
    'html',
    `<style>.a:after{content:"<blockquote>"}</style><p title="On Monday Bob wrote:">x</p><!-- ${QUOTE} -->`,
  ],
  ['a short signature', 'text', 'Hello\n-- \nAda'],
  ['a history without a word of its own', 'text', '> only the history'],
  ['the same as markup', 'html', QUOTE],
];
for (const [name, mode, body] of whole) {
  test(`keeps ${name} in view`, () => {
    assert.deepEqual(foldQuoted(body, mode), { fresh: body, trimmed: '', hasTrimmed: false });
  });
}

// The same headers are folded in the first table, where replyContext keeps its default of true.
test('old headers in a message that answers nothing are its own text', () => {
  assert.equal(foldQuoted('x\nFrom: Bob\nSent: Monday', 'text', { replyContext: false }).hasTrimmed, false);
});

test('a summary is the first line that someone wrote', () => {
  const lineOf = (bodyText: string | null, bodyHtml: string | null = null, max?: number) =>
    messageFirstLine({ bodyText, bodyHtml }, undefined, max);
  // The blank first line is skipped and the double space becomes one.
  assert.equal(lineOf('\nKickoff  notes\nBring it.\n\n> old'), 'Kickoff notes');
  assert.equal(
    lineOf(null, `<!doctype html><head><style>p{}</style></head><div>&zwnj; </div><p>Fresh &amp; new</p>${QUOTE}`),
    'Fresh & new',
  );
  // The ellipsis counts towards the limit: three letters and the sign make four.
  assert.equal(lineOf('abcdef', null, 4), 'abc…');
  assert.equal(lineOf(null), '');
});

test('a conversation is read in the order in which it was written, from the oldest unread message on', () => {
  // The date doubles as the id unless two messages share one.
  const at = (iso: string, messageId = iso) => ({ iso, messageId });
  const ordered = orderThreadMessages([
    at('not-a-date'),
    at('2026-01-02'),
    at('2026-01-01', 'b'),
    at('2026-01-01', 'a'),
  ]);
  // Equal times keep the order they came in, so b stays before a; an unreadable date sorts as
  // Infinity.
  assert.deepEqual(
    ordered.map(({ messageId }) => messageId),
    ['b', 'a', '2026-01-02', 'not-a-date'],
  );
  // a and c are unread. Both open, and so does d for being last; reading starts at the first
  // unread, a, while the single expanded one is the last unread, c.
  const messages = ['a', 'b', 'c', 'd'].map((messageId) => ({ messageId, read: 'bd'.includes(messageId) }));
  assert.deepEqual([...initialExpandedMessageIds(messages)], ['a', 'c', 'd']);
  assert.deepEqual([landingMessageId(messages), initialExpandedMessageId(messages)], ['a', 'c']);
  const read = messages.map((message) => ({ ...message, read: true }));
  assert.deepEqual(
    [landingMessageId(read), [...initialExpandedMessageIds(read)], landingMessageId([])],
    ['d', ['d'], null],
  );
});

test('an answer names whom it answers only where that is not plain to see', () => {
  const member = (id: string, parent?: string) => ({
    messageIdHeader: `<${id}>`,
    fromName: id,
    references: parent ? [parent] : [],
  });
  // b answers the message right before it and d one that is not in the thread, so neither gets a
  // label. c skips over b to a, and its id matches although it lacks the angle brackets.
  const thread = [member('a'), member('b', '<a>'), member('c', 'a'), member('d', '<elsewhere>')];
  assert.deepEqual(
    thread.map((_, index) => replyParentLabel(thread, index)),
    [null, null, 'a', null],
  );
});
