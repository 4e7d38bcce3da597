/*
 * Runs `seedDraft` over each kind of compose mode and compares the draft it returns with literal
 * results. The modes come from small builders that lay changes over one shared source message, so
 * a case names only what differs. The later tests follow what a draft relies on: quoting with its
 * pictures, the files that arrive after seeding, threading headers, subjects and the round trip of
 * plain text. They call the real helpers, so a failure here may come from a neighbouring module.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { isEngineDraftId } from '../../../shared/sending/draftIds.ts';
import type { ComposeMode, SourceMessage } from '../draft.ts';
import { plainTextOf, plainTextToEditorHtml, typedTextOf, typedTextToHtml } from './plainText.ts';
import { joinArrived } from './quotedPictures.ts';
import { buildForwardBody, buildQuotedReply, EmptyQuoteError } from './quoting.ts';
import { newDraftId, seedDraft } from './seedDraft.ts';
import { forwardSubject, replySubject } from './subjects.ts';
import { threadingHeadersFor } from './threading.ts';

const SHA = 'a'.repeat(64);
/**
 * The addresses overlap on purpose: the user is in `to` in capitals but in `self` in small
 * letters, Bob is in both `to` and `cc`, and the sender is in `cc` too. Only a comparison that
 * ignores case and display names gives everyone once.
 */
const source: SourceMessage = {
  messageId: 'm',
  subject: 'Hello',
  from: 'Ann <ann@x.test>',
  to: ['ME@b.test', 'Bob <bob@x.test>'],
  cc: ['bob@x.test', 'Cleo <cleo@x.test>', 'ann@x.test'],
  self: ['me@a.test', 'me@b.test'],
  date: '2030-01-07T12:00:00Z',
  bodyHtml: '<p>Words</p>',
  sourceHadBody: true,
};
/**
 * Fields in `more` replace those of `source` whole, so a case that passes `cc: []` has no copies
 * left at all.
 */
const reply = (more: Partial<SourceMessage> = {}, toAll = true): ComposeMode => ({
  kind: 'reply',
  toAll,
  source: { ...source, ...more },
  accountId: 'B',
});
const forward = (more: Partial<SourceMessage> = {}): ComposeMode => ({
  kind: 'forward',
  source: { ...source, ...more },
  accountId: 'B',
});

/**
 * With the sender among `self`, the first candidates in `answered` come out empty and the choice
 * moves on to those in `to`.
 */
const OWN = { from: 'Me <me@a.test>' };
/**
 * For "all of them", `from` is oneself and drops out, so Bob from `to` is answered. The copies are
 * then `to` and `cc` together, without oneself and without Bob, which leaves Cleo and Ann in that
 * order. With a `replyTo` the list is answered instead, and Ann moves to the copies.
 */
const answers: { name: string; mode: ComposeMode; to: string[]; cc: string[] }[] = [
  { name: 'the sender alone', mode: reply({}, false), to: ['ann@x.test'], cc: [] },
  { name: 'everybody once, and not oneself', mode: reply(), to: ['ann@x.test'], cc: ['bob@x.test', 'cleo@x.test'] },
  {
    name: 'the address for answers',
    mode: reply({ replyTo: ['List, The <list@x.test>'] }),
    to: ['list@x.test'],
    cc: ['bob@x.test', 'cleo@x.test', 'ann@x.test'],
  },
  { name: 'those whom one has written to', mode: reply(OWN, false), to: ['bob@x.test'], cc: [] },
  { name: 'all of them', mode: reply(OWN), to: ['bob@x.test'], cc: ['cleo@x.test', 'ann@x.test'] },
  {
    name: 'a form that writes as oneself',
    mode: reply({ ...OWN, replyTo: ['cy@x.test'] }, false),
    to: ['cy@x.test'],
    cc: [],
  },
  {
    name: 'oneself when there is nobody else',
    mode: reply({ ...OWN, to: ['me@b.test'], cc: [] }),
    to: ['me@a.test'],
    cc: [],
  },
  { name: 'no hidden list', mode: reply({ to: ['undisclosed-recipients:;'], cc: [] }), to: ['ann@x.test'], cc: [] },
];

for (const { name, mode, to, cc } of answers) {
  test(`answers ${name}`, () => {
    const draft = seedDraft('d', mode);
    // Order counts here, but only the bare addresses are compared, not the names on the chips.
    assert.deepEqual(
      [draft.to, draft.cc].map((chips) => chips.map(({ email }) => email)),
      [to, cc],
    );
  });
}

test('each way of writing begins with its own text, the signature above the quotation', () => {
  const signature = { html: '<b onclick="x()">Me</b><script>x()</script>', text: 'Me' };
  const signed = '<p></p><div class="tn-signature"><b>Me</b></div>';
  assert.equal(seedDraft('d', { kind: 'new' }).bodyHtml, '<p></p>');
  // A signature given as a string is plain text, so its signs are escaped and its line break
  // becomes `<br>`.
  assert.equal(
    seedDraft('d', { kind: 'new' }, undefined, 'a < b\nc').bodyHtml,
    '<p></p><div class="tn-signature">a &lt; b<br>c</div>',
  );
  // Once the script is removed no HTML is left, and the text is blank, so no signature element is
  // made. An empty one would otherwise stand in every letter.
  assert.equal(
    seedDraft('d', { kind: 'new' }, undefined, { html: '<script>x()</script>', text: ' ' }).bodyHtml,
    '<p></p>',
  );
  const answer = seedDraft('d', reply(), 'me@b.test', signature).bodyHtml;
  // The check stops at "On " and goes on after the date, so the way the date is written out stays
  // free. The attribute on the quotation must still hold it exactly as it came.
  assert.ok(answer.startsWith(`${signed}<p>On `));
  assert.match(
    answer,
    /, Ann &lt;ann@x\.test&gt; wrote:<\/p><blockquote data-source-date="2030-01-07T12:00:00Z"><p>Words<\/p><\/blockquote>$/,
  );
  // A date that can't exist is shown as it was received instead of failing the forward. Nobody is
  // filled in as recipient, since only the user knows whom it is for.
  const { to, subject, bodyHtml } = seedDraft('d', forward({ date: '2026-99-99T99:99:99Z' }), 'me@b.test', signature);
  assert.deepEqual([to, subject], [[], 'Fwd: Hello']);
  assert.match(bodyHtml, /Forwarded message.*Date: 2026-99-99T99:99:99Z<br>Subject: Hello.*<p>Words<\/p>/);
  // One entry may hold several addresses, so the single string must give two chips. The body is
  // text and not markup: `<script>` has to show as typed.
  const seed = { to: ['a@x.test, b@x.test'], cc: [], bcc: [], subject: 'S', body: '<script>\nb' };
  const letter = seedDraft('d', { kind: 'mailto', seed });
  assert.deepEqual([letter.to.length, letter.bodyHtml], [2, '<p>&lt;script&gt;<br>b</p>']);
});

test('what a stranger wrote is cleaned, and never lost in silence', () => {
  // `seedDraft` passes markup through unchanged unless it is given a sanitizer, so this one is
  // handed in. It removes script elements and nothing else.
  const clean = (html: string) => html.replace(/<script>.*?<\/script>/g, '');
  const { bodyHtml } = seedDraft(
    'd',
    reply({ bodyHtml: '<script>x()</script><p>Words</p>' }),
    undefined,
    undefined,
    clean,
  );
  assert.ok(bodyHtml.includes('<p>Words</p>') && !bodyHtml.includes('script'));
  // Passing means not throwing. The source was not blank before cleaning, so `sourceHadBody` is
  // withheld from the builder and an emptied quotation is accepted.
  seedDraft('d', reply({ bodyHtml: '<script>x()</script>' }), undefined, undefined, clean);
  // The flag is what separates the next two cases: a blank body throws when the message is known
  // to have had one, and gives an empty quotation when nothing is known.
  const { sourceHadBody: _, ...without } = source;
  assert.throws(() => buildQuotedReply({ ...source, bodyHtml: ' ' }), EmptyQuoteError);
  assert.match(buildQuotedReply({ ...without, bodyHtml: '' }).text, /wrote:\n> $/);
  assert.match(buildQuotedReply({ ...source, bodyHtml: 'a<br>b' }).text, /\n> a\n> b$/);
  // The shadow is drawn 99px above its own text, where the answer stands. The wrapper's inset is 0
  // at the top, which cuts that off, and far below zero at the sides and bottom, so wide or long
  // content stays visible.
  const drawn = '<p style="text-shadow: 0 -99px red">a</p>';
  for (const { html } of [buildQuotedReply, buildForwardBody].map((build) => build({ ...source, bodyHtml: drawn }))) {
    assert.ok(
      html.includes(`<div style="clip-path: inset(0 -9999px -999999px)">${drawn}</div>`),
      'it draws nothing over the answer',
    );
  }
});

test('pictures of the quotation come along, also late, and what cannot is told', () => {
  // `more` sets the state of the picture: with hash and size it is here, with `isComing` it will
  // follow, and with neither it can't be had.
  const picture = (cid: string, more: object) => ({ cid, mime: 'image/png', filename: `${cid}.png`, ...more });
  const mode = reply({
    bodyHtml: `<img src="cid:Here@x"><img src='cid:late'><img src="cid:here%40x"><img src="cid:none"><img src="cid:gone">`,
    inlineAttachments: [
      picture('here@x', { sha256: SHA, sizeBytes: 3 }),
      picture('late', { isComing: true }),
      picture('none', {}),
      picture('unused', { sha256: SHA, sizeBytes: 3 }),
    ],
  });
  const draft = seedDraft('d', mode);
  // `Here@x` and `here%40x` mean the same picture, so the back-reference demands one new id for
  // both. The late picture gets its id already now, while the two that can't be had keep their old
  // ones.
  assert.match(
    draft.bodyHtml,
    /<img src="cid:(tn-quote-1\.d@tavren-mail)"><img src='cid:tn-quote-2\.d@tavren-mail'><img src="cid:\1"><img src="cid:none"><img src="cid:gone">/,
  );
  // The late picture is no part yet, and `unused` is left out because the body never refers to it.
  assert.deepEqual(
    draft.inlineParts?.map(({ cid }) => cid),
    ['tn-quote-1.d@tavren-mail'],
  );
  const isTold = ({ mode: seeded }: { mode: ComposeMode }) =>
    'source' in seeded && seeded.source.originalAttachmentsOmitted;
  // The omission is noted on a copy of the mode; the one passed in must stay untouched.
  assert.deepEqual([isTold(draft), isTold({ mode })], [true, undefined]);

  const file = { id: 'f', name: 'f.pdf', mime: 'application/pdf', sizeBytes: 3, sha256: SHA };
  const waiting = seedDraft(
    'd',
    forward({
      bodyHtml: '<img src="cid:late">',
      inlineAttachments: [picture('late', { isComing: true })],
      attachments: [file, { ...file, id: 'g', sha256: '' }],
    }),
  );
  // `g` differs from `f` only in its id and `sha256`, and it doesn't get into the draft.
  assert.deepEqual(waiting.attachments, [file]);
  const late = picture('late', { sha256: SHA, sizeBytes: 3 });
  const more = { ...file, id: 'h' };
  // The picture arrives under its old id `late` and must take the one that seeding wrote into the
  // body, or the image would point at nothing.
  const whole = joinArrived(waiting, { pictures: [late], attachments: [more], areSomeMissing: false });
  assert.deepEqual(
    [whole.inlineParts, whole.attachments, isTold(whole)],
    [[{ ...late, cid: 'tn-quote-1.d@tavren-mail' }], [file, more], undefined],
  );
  assert.equal(isTold(joinArrived(waiting, { pictures: [], attachments: [], areSomeMissing: true })), true);
});

test('a reopened draft goes on under its own id, with its files and its sender', () => {
  const file = { id: 'f', name: 'f.pdf', mime: 'application/pdf', sizeBytes: 3, sha256: SHA };
  const picture = { cid: 'c', mime: 'image/png', sizeBytes: 3, sha256: SHA };
  const seed = {
    to: ['bob'],
    cc: [],
    bcc: ['"Doe, Jane" <j@x.test>'],
    subject: 'RE: x',
    bodyHtml: '<p>as it was</p>',
    bodyFormat: 'plain' as const,
    fromAddress: 'alias@b.test',
    attachments: [file],
    inlineParts: [picture],
    inReplyTo: '<p@x>',
  };
  const mode: ComposeMode = { kind: 'draft', draftId: 'own', accountId: 'B', seed };
  // The new id, the sender and the signature passed here must all lose to what the draft holds.
  // The half-typed `bob` stays as an invalid chip instead of vanishing.
  const { to, bcc, ...rest } = seedDraft('minted', mode, 'me@b.test', 'Signature');
  assert.deepEqual([to[0]?.valid, bcc[0]?.name], [false, 'Doe, Jane']);
  // The comparison is strict, so a field too many fails as well. The body has to be the saved one,
  // without a second signature.
  assert.deepEqual(rest, {
    draftId: 'own',
    mode,
    cc: [],
    subject: 'RE: x',
    bodyHtml: '<p>as it was</p>',
    bodyFormat: 'plain',
    fromAddress: 'alias@b.test',
    attachments: [file],
    inlineParts: [picture],
  });
  // With only `inReplyTo` known, that id also serves as the whole list of references.
  assert.deepEqual(threadingHeadersFor(mode), { inReplyTo: '<p@x>', references: ['<p@x>'] });
});

test('subjects keep one prefix, and ids of a conversation are never made up or repeated', () => {
  // Stacked prefixes shrink to one, even with a space before the colon. A forward replaces only
  // forward prefixes and keeps `Re:`.
  const subjects = ['Hello', 'Re: Hello', 'RE : re:Hello'].map(replySubject);
  assert.deepEqual(subjects, ['Re: Hello', 'Re: Hello', 'Re: Hello']);
  assert.deepEqual(['Fw: Hello', 'FWD: fw: Hello', 'Re: Hello'].map(forwardSubject), [
    'Fwd: Hello',
    'Fwd: Hello',
    'Fwd: Re: Hello',
  ]);
  // `Object.values` gives the values in the order of the keys, so `inReplyTo` has to come before
  // `references` in the result.
  const ids = (more: Partial<SourceMessage>) => Object.values(threadingHeadersFor(forward(more)));
  assert.deepEqual(ids({ rfcMessageId: 'A', rfcReferences: ['R'] }), ['A', ['R', 'A']]);
  assert.deepEqual(ids({ rfcMessageId: 'A', rfcReferences: ['R', 'A'] }), ['A', ['R', 'A']]);
  assert.deepEqual(ids({ rfcReferences: ['R'] }), ['', []]);
  const drafts = new Set(Array.from({ length: 2000 }, newDraftId));
  // The length is 8 for `compose-` plus 36 for the UUID.
  assert.ok(drafts.size === 2000 && [...drafts].every((id) => id.length === 44 && isEngineDraftId(id)));
});

test('plain text goes through the editor and comes out as it was typed', () => {
  // Indents, runs of spaces, blank lines and the space after `--` are what HTML easily swallows.
  // The text goes in with CRLF and must come out with plain line feeds.
  const text = 'Dear Ann,\n\n  indented\n    more   and   more\n\n\n> quoted\n* a < b & c\n-- \nMe';
  assert.equal(plainTextOf(plainTextToEditorHtml(text.replaceAll('\n', '\r\n'))), text);
  // Where it also leaves as plain text, nothing at all is lost.
  for (const typed of [text, '\n\n\n\ta\tb \n\n\n', '&lt;p>"<br>', ' ', '']) {
    // `&lt;` typed by hand must return as those four characters, not as the sign it stands for in
    // HTML.
    assert.equal(typedTextOf(typedTextToHtml(typed)), typed);
  }
});
