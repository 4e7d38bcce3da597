/*
 * Builds the printed page as HTML and reads it back with jsdom, without a browser. Each body case
 * lays a few fields over one base message that has no content, and compares what ends up in
 * `.print-body`. The other tests look at the headers of a conversation, at what `parsePrintTarget`
 * refuses, and at the sanitiser when no window can be opened for it.
 */
import assert from 'node:assert/strict';
import { JSDOM } from 'jsdom';
import { test } from 'vitest';
import type { ExportMessage } from '../../shared/export/exportMessage.ts';
import { buildDocumentOf, parsePrintTarget } from './printDocument.ts';
import { createPrintSanitizer } from './printSanitizer.ts';

const PICTURE = 'data:image/png;base64,AAAA';
/**
 * All bodies are null, so each case shows only the effect of what it adds. The date can't be
 * parsed and is expected in print just as it stands.
 */
const message: ExportMessage = {
  accountId: 'acc:1',
  messageId: 'm1',
  subject: 'Ferry & quay',
  from: { email: 'ada@example.org', name: 'Ada' },
  to: [{ email: 'bo@example.org' }, { email: 'cy@example.org', name: 'Cy' }],
  date: 'some day',
  messageIdHeader: null,
  inReplyTo: null,
  bodyHtml: null,
  bodyText: null,
};

/**
 * A jsdom window takes the place of the renderer's.
 */
const sanitize = createPrintSanitizer({ openWindow: () => new JSDOM('').window });
const read = (html: string) => new JSDOM(html).window.document;
/**
 * Line breaks and indents of the markup become single spaces, so the expected texts can be written
 * in one line.
 */
const textOf = (element: Element) => element.textContent.replace(/\s+/g, ' ').trim();

/**
 * The cases follow the order of choice: what the reader showed, then the stored HTML, then the
 * plain text, then a note that there is nothing.
 */
const bodies: { name: string; message: Partial<ExportMessage>; body: string }[] = [
  {
    name: 'what the reader showed goes before what came',
    message: { renderedHtml: `<p>Shown</p><img src="${PICTURE}">`, bodyHtml: '<p>Stored</p>' },
    body: `<p>Shown</p><img src="${PICTURE}">`,
  },
  {
    name: 'a blank one does not',
    message: { renderedHtml: ' \n', bodyHtml: `<img src="${PICTURE}" onerror="x()"><script>x()</script>` },
    body: `<img src="${PICTURE}">`,
  },
  {
    name: 'a text keeps its lines and is no markup',
    message: { bodyText: 'One <b>\n  two' },
    body: '<pre class="print-text" dir="auto">One &lt;b&gt;\n  two</pre>',
  },
  {
    name: 'what was kept only in part says so',
    message: {
      bodyText: 'x'.repeat(2_000_000),
      attachments: [{ attachmentId: '1', filename: 'text.txt', mime: 'text/plain' }],
    },
    body: `<p class="print-empty">This message is very long. Only its beginning is printed.</p><pre class="print-text" dir="auto">${'x'.repeat(2_000_000)}</pre>`,
  },
  { name: 'nothing is called so', message: {}, body: '<p class="print-empty">(empty message)</p>' },
];

for (const { name, message: part, body } of bodies) {
  test(name, () => {
    // Fields of the case win over those of the base message.
    const html = buildDocumentOf({ ...message, ...part }, sanitize);
    assert.equal(read(html).querySelector('.print-body')?.innerHTML, body);
  });
}

test('each message of a conversation has its header, and no remote picture', () => {
  // Lacks what a header usually shows: the subject is blank, the sender has no address and there
  // is no receiver, only a copy.
  const second = {
    ...message,
    subject: ' ',
    from: { email: '' },
    to: [],
    cc: [{ email: 'di@example.org' }],
    date: '2030-01-07T12:00:00Z',
    bodyHtml: '<img src="https://pictures.example/a.png" width="300" height="90" alt="Harbour">',
  };
  const page = read(buildDocumentOf({ messages: [second, message] }, sanitize));
  // The title is that of the message with a subject, although it stands second.
  assert.equal(page.title, 'Ferry & quay');
  assert.match(page.querySelector('meta[http-equiv]')!.getAttribute('content')!, /^default-src 'none'; img-src data:;/);
  const [first, last] = Array.from(page.querySelectorAll('.print-message'), textOf);
  // The hour and the offset are left open, as they depend on the time zone of the computer. Of the
  // remote picture only its alternative text remains.
  assert.match(
    first!,
    /^\(no subject\) From — To — Cc di@example\.org Date Mon, 07 Jan 2030 \d\d:00:00 [+-]\d{4} Subject \(no subject\) Harbour$/,
  );
  assert.equal(
    last,
    'Ferry & quay From Ada <ada@example.org> To bo@example.org, Cy <cy@example.org> Date some day Subject Ferry & quay (empty message)',
  );
  assert.doesNotMatch(page.documentElement.outerHTML, /src="https/);
});

test('a conversation is printed whole or not at all', () => {
  // In the last one a complete message stands beside an incomplete one, and the whole conversation
  // is refused.
  const targets = [null, 'x', {}, { messages: [] }, { messages: [message, { accountId: 'acc:1' }] }];
  assert.deepEqual(
    targets.map(parsePrintTarget),
    targets.map(() => undefined),
  );
  assert.deepEqual(parsePrintTarget({ messages: [message] }), { messages: [message] });
});

test('without the renderer another sanitiser takes over, and nobody tries again', () => {
  // Counts the attempts to open a window. Two letters are cleaned, but the count must stay at 1,
  // so the first failure is remembered.
  let tries = 0;
  const simple = createPrintSanitizer({
    openWindow() {
      tries++;
      throw new Error('no window');
    },
  });
  for (let time = 0; time < 2; time++) {
    // The substitute must also remove the handler and the script, and keep the paragraph.
    assert.equal(simple('<p onclick="x()">Hi</p><script>x()</script>'), '<p>Hi</p>');
  }
  assert.equal(tries, 1);
});
