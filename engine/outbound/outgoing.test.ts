/*
 * Runs `readOutgoing` and `completed` on small handwritten messages, without a server or files.
 * Recipients and the bytes for the wire are compared exactly, so a header that is reordered or
 * folded anew fails too. Of the refusals only `ok` is compared, not the reason.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { completed, readOutgoing } from './outgoing.ts';

const FROM = 'From: Ann <ann@one.test>\r\n';

test('addresses everyone in To, Cc and Bcc once, and takes out only the hidden recipients', () => {
  const visible = `${FROM}To: "Lee, Bob" <bob@two.test>,\r\n\tcy@two.test\r\nCc: bob@two.test\r\n`;
  // Nothing here may add a recipient: Resent-To is not read, and the Bcc line stands after the
  // empty line, so it is body text.
  const rest =
    'Resent-To: old@two.test\r\nSubject: Grüße\r\nMessage-ID: <1@one.test>\r\n\r\nBcc: is text here\r\n.\r\n';
  const message = Buffer.from(`${visible}BCC: Di <di@two.test>,\r\n ed@two.test\r\n${rest}`);
  const read = readOutgoing(message);
  assert.deepEqual(read.ok && { ...read.outgoing, wire: read.outgoing.wire.toString() }, {
    sender: 'ann@one.test',
    recipients: ['bob@two.test', 'cy@two.test', 'di@two.test', 'ed@two.test'],
    messageIdHeader: '<1@one.test>',
    wire: visible + rest,
  });
});

test('names international domains as mail servers know them', () => {
  // Only domains in address fields change: the name Zoë, the part before the @ in jürgen and the
  // at@müller of the subject keep their bytes.
  const source = (domain: string) => `${FROM}To: Zoë <bo@${domain}>, jürgen@${domain}\r\nSubject: at@müller\r\n\r\n`;
  const read = readOutgoing(Buffer.from(source('müller.test')));
  const ascii = 'xn--mller-kva.test';
  assert.deepEqual(read.ok && [read.outgoing.recipients, read.outgoing.wire.toString()], [
    [`bo@${ascii}`, `jürgen@${ascii}`],
    source(ascii),
  ]);
});

test('adds the sender and the id that a writer left out, and takes nothing but an address for a sender', () => {
  const complete = (message: string, sender: string) =>
    completed(Buffer.from(message), sender, 'draft-id.d1@').toString();
  const message = 'To: bob@two.test\r\n\r\nHi\r\n';
  const added = 'From: ann@one.test\r\nMessage-ID: <draft-id.d1@one.test>\r\n';
  assert.equal(complete(message, 'ann@one.test'), added + message);
  assert.equal(complete(added + message, 'other@three.test'), added + message);
  // Copied in as text, this sender would make a From and a Bcc line, and the message would be
  // accepted with eve as a recipient.
  const forged = complete(message, 'ann@one.test\r\nBcc: eve@three.test');
  assert.equal(readOutgoing(Buffer.from(forged)).ok, false);
});

/**
 * Give a new row just one flaw, or it may pass because of another check.
 */
const refused = [
  { name: 'nobody to send to', message: `${FROM}Subject: x\r\n\r\n` },
  { name: 'a second To, which a reader may have overlooked', message: `${FROM}To: a@b.test\r\nTo: c@d.test\r\n\r\n` },
  { name: 'a header behind a bare carriage return', message: `${FROM}To: a@b.test\rBcc: c@d.test\r\n\r\n` },
  { name: 'a recipient without an address', message: `${FROM}To: a@b.test, Somebody\r\n\r\n` },
  { name: 'a line break inside an address', message: `${FROM}To: <a@b.test\r\n >RCPT@d.test\r\n\r\n` },
  { name: 'no sender', message: 'To: a@b.test\r\n\r\n' },
];

for (const { name, message } of refused) {
  test(`does not send a message with ${name}`, () => {
    assert.equal(readOutgoing(Buffer.from(message)).ok, false);
  });
}
