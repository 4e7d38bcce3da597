/*
 * Checks the letters written for an agent, from single headers up to whole signed drafts. Tables
 * pair arguments with the expected lines or the expected report, and each row runs as a test of
 * its own. Where the encoding matters, the finished message is read back by PostalMime, so that
 * writer and reader do not share a mistake. The last tests cover what is refused, and how long
 * hostile markup may take.
 */
import assert from 'node:assert/strict';
import PostalMime from 'postal-mime';
import { test } from 'vitest';
import type { ToolArguments } from '../auth/toolRequest.ts';
import {
  type BuiltDraft,
  buildAgentDraft,
  buildMinimalRfc822,
  namedAsDraft,
  type SignatureState,
} from './agentDraft.ts';

const ADA = { html: '<b>Ada</b>', text: 'Ada' };

/**
 * Splits only at line breaks that no space follows, so a folded header stays one entry. Lines that
 * are there in every letter are dropped, the date among them, since it changes with each run; so
 * is the "(no subject)" that stands in when a row gives no subject.
 */
const headersOf = (args: ToolArguments) =>
  buildMinimalRfc822(args, 'd1')
    .split('\r\n\r\n')[0]!
    .split(/\r\n(?! )/)
    .filter((line) => !/^(?:MIME-Version|Date|Message-ID|Content-|Subject: \(no)/.test(line));

/**
 * An empty subject is kept as "Subject: ", while other empty fields vanish. The comma in "Müller,
 * Jörg" stands in quotes, so it parts no entries, and the name is encoded together with it. A "Cc"
 * of "Jörg" has no address and is encoded whole. Without references, the answered id serves for
 * both headers.
 */
const headers: [name: string, args: ToolArguments, lines: string[]][] = [
  [
    'a line break begins no other header',
    { from: 'a@x.example\r\nBcc: spy@x.example', subject: 'Hi\r\nBcc: spy@x.example' },
    ['From: a@x.exampleBcc: spy@x.example', 'Subject: HiBcc: spy@x.example'],
  ],
  [
    'several recipients share a line',
    { to: ['b@x.example', 'c@x.example'], subject: '' },
    ['To: b@x.example, c@x.example', 'Subject: '],
  ],
  ['a blind copy is written too', { to: 'b@x.example', bcc: ['c@x.example'] }, ['To: b@x.example', 'Bcc: c@x.example']],
  [
    'names and subjects of any script travel, and no comma in a name makes two people of one',
    { to: '"Müller, Jörg" <j@x.example>, Ann <ann@x.example>', cc: 'Jörg', subject: 'Grüße' },
    [
      'To: =?UTF-8?B?TcO8bGxlciwgSsO2cmc=?= <j@x.example>, Ann <ann@x.example>',
      'Cc: =?UTF-8?B?SsO2cmc=?=',
      'Subject: =?UTF-8?B?R3LDvMOfZQ==?=',
    ],
  ],
  [
    'people are named as agents read them',
    { to: [{ display_name: 'Bo', email: 'bo@x' }, 'asa@x'], cc: { address: 'cy@x' } },
    ['To: Bo <bo@x>, asa@x', 'Cc: cy@x'],
  ],
  ['an answer belongs to its letter', { in_reply_to: '<1@x>' }, ['In-Reply-To: <1@x>', 'References: <1@x>']],
  [
    'the whole conversation wins',
    { in_reply_to: '<2@x>', references: '<1@x> <2@x>' },
    ['In-Reply-To: <2@x>', 'References: <1@x> <2@x>'],
  ],
];

for (const [name, args, lines] of headers) test(name, () => assert.deepEqual(headersOf(args), lines));

test('a long list of recipients has no line that a server refuses', () => {
  const to = Array.from({ length: 200 }, (_, index) => `someone.${index}@mail.example`);
  const [line] = headersOf({ to });
  // Folding may only add line breaks in front of spaces that were there already: with the breaks
  // taken out, the list of more than 5,000 characters must be the same again.
  assert.equal(line!.replaceAll('\r\n', ''), `To: ${to.join(', ')}`);
  assert.ok(line!.split('\r\n').every((part) => part.length < 998));
});

test('plain words travel as they are, and all others unharmed', async () => {
  assert.ok(
    buildMinimalRfc822({ body: 'Hello' }, 'd1').endsWith('Content-Type: text/plain; charset=utf-8\r\n\r\nHello'),
  );
  // The first three can't travel as they are: one has characters beyond ASCII, one a bare "\n",
  // one a line of 2,000 characters. They go as base64, whereas the empty body stays plain.
  for (const body_text of ['Grüße 🎈', 'Two\nlines', 'x'.repeat(2000), '']) {
    const rfc822 = buildMinimalRfc822({ body_text }, 'd1');
    assert.match(rfc822, /^[\r\n -~]*$/);
    assert.ok(rfc822.split('\r\n').every((line) => line.length < 998 && !line.includes('\n')));
    assert.equal((await PostalMime.parse(rfc822)).text?.trimEnd() ?? '', body_text);
  }
});

// The old id goes together with its folded second line and in any case of letters, but the same
// words in the body stay. A message that begins with an empty line has no headers, so the new id
// is put in front of that line.
test('a message that the agent has written takes the name of no other draft', () => {
  const own = 'Message-ID: <d1@tavren-draft>\r\n';
  const written: [rfc822: string, named: string][] = [
    [
      'To: a@x\r\nmessage-id:\r\n <1@x>\r\nCc: b@x\r\n\r\nMessage-ID: text',
      'To: a@x\r\nCc: b@x\r\n\r\nMessage-ID: text',
    ],
    ['Message-ID: <tavren-draft-id.compose-1@x>\n\nHi', '\nHi'],
    ['\r\nOnly text', '\r\nOnly text'],
  ];
  for (const [rfc822, named] of written) assert.equal(namedAsDraft(rfc822, 'd1', ''), own + named);
  // The sender is filled in only where no From stands, and "from" in small letters counts as one.
  assert.equal(namedAsDraft('To: a@x\r\n\r\n', 'd1', 'me@x'), `${own}From: me@x\r\nTo: a@x\r\n\r\n`);
  assert.equal(namedAsDraft('from: you@x\r\n\r\n', 'd1', 'me@x'), `${own}from: you@x\r\n\r\n`);
});

type Rendered = Extract<BuiltDraft, { ok: true }>['rendered'];
const NOT_TWICE = 'the body already carries a signature block; not signed twice';
const CLEANED = 'body_html was sanitized (scripts, styles, event handlers, classes and unsafe URLs removed)';
/**
 * In the third row the marker is found in the agent's own markup, before cleaning takes the class
 * away; hence no second signature, and both notes in this order. In the last row "tn-signature" is
 * only the text of a link, which marks nothing.
 */
const drafts: [name: string, args: ToolArguments, state: SignatureState, rendered: Rendered][] = [
  [
    'words without a signature stay plain',
    { body_text: 'Hi' },
    'disabled',
    { content_type: 'text/plain', body_text: 'Hi', body_html: null, signature: { applied: false, scope: 'disabled' } },
  ],
  [
    'a signature follows the words, which keep their lines',
    { body_text: 'Hi <Bob>\nBye' },
    'account',
    {
      content_type: 'multipart/alternative',
      body_text: 'Hi <Bob>\nBye\n\n-- \nAda',
      body_html: 'Hi &lt;Bob&gt;<br>Bye<div class="tn-signature"><b>Ada</b></div>',
      signature: { applied: true, scope: 'account' },
    },
  ],
  [
    'nobody signs twice',
    { body_html: `<p>Hi</p><div id=1 class='a tn-signature'>Bob</div>` },
    'account',
    {
      content_type: 'multipart/alternative',
      body_text: 'Hi\nBob',
      body_html: '<p>Hi</p><div>Bob</div>',
      signature: { applied: false, scope: 'account', note: `${NOT_TWICE}; ${CLEANED}` },
    },
  ],
  [
    'hostile markup does not get into the letter',
    { body_html: '<p onclick="x()">Hi</p><script>x()</script><a href="javascript:x()">tn-signature</a>' },
    'disabled',
    {
      content_type: 'multipart/alternative',
      body_text: 'Hi\ntn-signature',
      body_html: '<p>Hi</p><a>tn-signature</a>',
      signature: { applied: false, scope: 'disabled', note: CLEANED },
    },
  ],
];

for (const [name, args, state, rendered] of drafts) {
  test(name, async () => {
    const built = buildAgentDraft(args, 'd1', state === 'account' ? ADA : undefined, state);
    assert.ok(built.ok);
    assert.deepEqual(built.rendered, rendered);
    if (rendered.body_html === null) return;
    // Base64 has no hyphen, so each match ends at the next boundary. A plain draft has no such
    // parts and has returned by now.
    const parts = [...built.rfc822.matchAll(/base64\r\n\r\n([^-]*)\r\n--/g)].map(([, part]) =>
      String(Buffer.from(part!, 'base64')),
    );
    assert.deepEqual(parts, [rendered.body_text, rendered.body_html], 'what was said is what was written');
    const { messageId, html } = await PostalMime.parse(built.rfc822);
    assert.deepEqual([messageId, html?.trimEnd()], ['<d1@tavren-draft>', rendered.body_html]);
  });
}

test('what a letter can’t carry is not dropped under a yes', () => {
  const built = buildAgentDraft({ body: 'Hi', attachments: [{ path: 'plan.pdf' }] }, 'd1', undefined, 'disabled');
  assert.deepEqual(built, { ok: false, error: 'agents write letters without attachments; nothing was saved' });
  assert.equal(buildAgentDraft({ body: 'Hi', to: [{ name: 'Bo' }] }, 'd1', undefined, 'disabled').ok, false);
  // An empty list and null ask for nothing, so they are no reason to refuse.
  assert.ok(buildAgentDraft({ body: 'Hi', attachments: [], reply_to: null }, 'd1', undefined, 'disabled').ok);
});

test('markup that is none or too long is refused whole, and hostile markup holds up nobody', () => {
  const errorOf = (body_html: unknown) => {
    const built = buildAgentDraft({ body_html }, 'd1', ADA, 'account');
    return built.ok ? undefined : built.error;
  };
  assert.equal(errorOf(7), 'body_html must be a string');
  assert.equal(errorOf('x'.repeat(1_000_001)), 'body_html exceeds 1000000 characters; nothing was saved');
  const startedMs = performance.now();
  // Each piece is repeated up to the limit but not past it: 21 characters go 47,619 times into
  // 999,999, as repeat drops the fraction. So the markup is really searched and cleaned, and a
  // pattern that starts over at each "<" would show in the time.
  for (const piece of ['<', '<a ', '<a class="', '<a class=tn-signature', '<!--', '&lt;']) {
    assert.equal(errorOf(piece.repeat(1_000_000 / piece.length)), undefined);
  }
  assert.ok(performance.now() - startedMs < 10_000);
});
