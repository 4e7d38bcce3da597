/*
 * Checks the reader that tells the user to whom a finished message goes. One rich message shows
 * what is accepted and how it is decoded, a table gives messages for each reason to refuse, and a
 * random run compares the accepted recipients with those that the engine's own reader finds. The
 * last matters most: a change that accepts more headers must still agree with the engine.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { completed, readOutgoing } from '../../../tools/engineParts.ts';
import { createRandom } from '../../../tools/random.ts';
import { parseRfc822Headers } from './headerReader.ts';

/**
 * Writes a base64 encoded word from the UTF-8 bytes of the text, which is why the default label
 * fits.
 */
const word = (text: string, charset = 'utf-8') => `=?${charset}?B?${Buffer.from(text).toString('base64')}?=`;
/**
 * Stands before a bad header so that the message has a recipient. Recipients are counted before
 * the subject is decoded, so without it a bad encoded subject would be refused as `no_recipients`
 * instead.
 */
const BOB = 'To: bob@two.test\r\n';

test('reads who writes, to whom, about what and with which files', () => {
  // White space between two encoded words vanishes, so the blank in "Zoë Öz" comes from inside the
  // second word. Empty list entries are dropped, and Ann's Reply-To is left out because she is the
  // sender, whatever the case. `filename=no` sits inside a quoted parameter and must not be taken
  // for the name.
  const message = [
    'From: "Lee, Ann" <ann@one.test>',
    `to: ${word('Zoë')} ${word(' Öz')} <zoe@two.test>,, cy@two.test (Cy),`,
    '\t"Di \\"D\\" (work)" <di@two.test>',
    'Bcc: fay..f@two.test',
    'Reply-To: Ann@one.test, Eve <eve@x.test>',
    'Disposition-Notification-To: max@x.test',
    'Received: one',
    'Received: two',
    `Subject: =?utf-8?q?Gr=C3=BC=C3=9Fe?= ${word(' a\u{2028}b\u{202e}')}`,
    ' =?no-such-set?q?x?=',
    'In-Reply-To: <1@two.test>',
    'Content-Type: multipart/mixed; boundary=b',
    '',
    '--b',
    'Content-Disposition: inline; filename=seen.png',
    '',
    '--b',
    'content-disposition:\tAttachment;',
    ` x="; filename=no"; filename="a \\"b\\" ${word('ü.pdf')}"`,
    '',
    'Text: Content-Disposition: attachment',
    '--b',
    'Content-Disposition:',
    ' attachment',
    '',
    '--b--',
    '',
  ].join('\r\n');
  assert.deepEqual(parseRfc822Headers(message), {
    ok: true,
    headers: {
      from: [{ address: 'ann@one.test', name: 'Lee, Ann' }],
      to: [
        { address: 'zoe@two.test', name: 'Zoë Öz' },
        { address: 'cy@two.test', name: '' },
        { address: 'di@two.test', name: 'Di "D" (work)' },
      ],
      cc: [],
      bcc: [{ address: 'fay..f@two.test', name: '' }],
      answersTo: [
        { address: 'eve@x.test', name: 'Eve' },
        { address: 'max@x.test', name: '' },
      ],
      subject: 'Grüße a b=?no-such-set?q?x?=',
      isReply: true,
      attachments: [{ filename: 'a "b" ü.pdf' }, { filename: '(unnamed file)' }],
      totalChars: message.length,
    },
  });
});

/**
 * Each key is the reason expected for all of its messages. Most have just one flaw, since the
 * first check that fails decides the reason.
 */
const refusals: Record<string, string[]> = {
  not_text: [''],
  no_header_block: ['To: bob@two.test', '\r\nTo: bob@two.test\r\n\r\n', '\n\nx'],
  malformed_header: [
    ` folded\r\n${BOB}\r\n`,
    `${BOB}Subject: a\r\n b\rBcc: eve@x.test\r\n\r\n`,
    `${BOB}Subject: Grüße\r\n\r\n`,
    `${BOB}Subject: a\0\r\n\r\n`,
    `${BOB}Bcc : eve@x.test\r\n\r\n`,
    `${BOB}Subject: =?utf-8?q?a=0D=0ABcc:_eve=40x.test?=\r\n\r\n`,
    `To: ${word('a\r\nBcc: eve@x.test')} <bob@two.test>\r\n\r\n`,
  ],
  duplicate_header: [`${BOB}TO: eve@x.test\r\n\r\n`, `${BOB}Subject: a\r\nsubject: b\r\n\r\n`],
  group_syntax: ['To: Friends: bob@two.test;\r\n\r\n', 'To: bob@two.test; eve@x.test\r\n\r\n'],
  malformed_address: [
    'not an address',
    'eve@x.test <bob@two.test>',
    '"Bob <bob@two.test>',
    'bob@two.test>',
    'bob@two.test)',
    'a b@two.test',
    '<bob@two.test> eve@x.test',
  ].map((to) => `To: ${to}\r\n\r\n`),
  no_recipients: ['Subject: x\r\n\r\n', 'From: ann@one.test\r\nTo: \r\n\r\n'],
};

test.for(Object.entries(refusals))(
  'refuses what two readers could understand in two ways: %s',
  ([reason, messages]) => {
    for (const message of messages) assert.deepEqual(parseRfc822Headers(message), { ok: false, reason }, message);
  },
);

test('the user confirms exactly those whom the engine delivers to, however odd the headers', () => {
  // Addresses, names and comments, bare punctuation with folds, and new header lines. Joined at
  // random they give quotes, brackets and comments that open or close in odd places.
  const pieces = [
    ['bob@two.test', '<di@two.test>', 'fay..x@two.test', 'g.@two.test', 'i@t.test.', 'x_y@a_b.test', '@r.test:'],
    ['"Lee, Bob" ', 'Bob ', '"a\\"b" ', '=?utf-8?q?a=40b?= ', '(note)', '( \\) ,', '(a(b)c)', '[1.2.3.4]'],
    [',', ',', ';', ':', '<', '>', '"', '\\', '@', ' ', '\t', '.', "'", '(', ')', '\r\n ', '\n ', '\r\n\t'],
    ['\r\nCc: ', '\r\nBcc: ', '\r\nTo: ', '\r\nFrom: ', '\r\nX: '],
  ].flat();
  const random = createRandom(7);
  // The length loses its fraction, so a random value from 0 up to 1 gives one to six pieces.
  const some = () => Array.from({ length: 1 + random() * 6 }, () => pieces[Math.floor(random() * pieces.length)]);
  let accepted = 0;
  for (let round = 0; round < 60_000; round++) {
    // The Bcc after the blank line is body text. A reader that looked beyond the headers would
    // deliver to eve.
    const message = `To: ${some().join('')}\r\nSubject: x\r\n\r\nBcc: eve@x.test\r\n`;
    const confirmed = parseRfc822Headers(message);
    // A refused message is never sent, so there is nothing to compare.
    if (!confirmed.ok) continue;
    accepted++;
    const { to, cc, bcc } = confirmed.headers;
    const delivered = readOutgoing(completed(Buffer.from(message), 'ann@one.test', 'stamp@'));
    // Order counts too: To, Cc, then Bcc, each address once. If the engine refuses what was
    // accepted here, its reason is compared with the list and the test fails.
    assert.deepEqual(
      delivered.ok ? delivered.outgoing.recipients : delivered.reason,
      [...new Set([...to, ...cc, ...bcc].map(({ address }) => address))],
      JSON.stringify(message),
    );
  }
  // Without this floor the test would also pass if nearly every message were refused and skipped.
  assert.ok(accepted > 1000, `${accepted}`);
});
