// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useSyncExternalStore } from 'react';
import { afterEach, beforeAll, beforeEach, test, vi } from 'vitest';
import type { PickAttachmentResult } from '../../../bridge/compose.ts';
import { readLaterParts } from '../later.tsx';
import { installTestBridge } from '../testBridge.ts';
import { toasts } from '../toast/toasts.ts';
import { Composer } from './Composer.tsx';
import { createComposerHost } from './composerHost.ts';
import type { ComposerFacts } from './composerSession.ts';
import type { ArrivedFiles, ComingFiles, ComposeMode } from './draft.ts';
import { createLetterDesk, type LetterDesk } from './letterDesk.ts';
import { LetterStack } from './LetterStack.tsx';
import { accountOf, createTestPost, factsOf, pickOf, type TestPost } from './testPost.ts';

beforeAll(readLaterParts);

const FACTS = factsOf(accountOf('ann', 'ann@home.example'));
const mailto = (to: string[], subject = 'Boats'): ComposeMode => ({
  kind: 'mailto',
  seed: { to, cc: [], bcc: [], subject, body: 'Hello' },
});

// The test's document draws nothing, so it cannot tell where something lies.
Range.prototype.getClientRects = () => [] as unknown as DOMRectList;
Range.prototype.getBoundingClientRect = () => new DOMRect();
Element.prototype.scrollIntoView = () => {};
document.elementFromPoint = () => null;

let post: TestPost;
let desk: LetterDesk;
let undoMs: number;

beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2030, 0, 7) });
  installTestBridge({ 'tavren:live:recipients': () => ({ ok: true, suggestions: [] }) });
  post = createTestPost();
  undoMs = 0;
});
afterEach(() => {
  cleanup();
  toasts.clear();
  vi.useRealTimers();
});

function Place() {
  const letter = useSyncExternalStore(desk.subscribe, () => desk.snapshot().unfolded);
  if (!letter) return 'closed';
  const { accounts } = FACTS;
  return <Composer key={letter.key} letter={letter} accounts={accounts} statuses={new Map()} desk={desk} />;
}

const Stack = () => (
  <LetterStack
    desk={desk}
    accounts={FACTS.accounts}
    statuses={new Map()}
    openPopout={async () => ({ ok: false, reason: '' })}
    onLeave={() => {}}
  />
);

const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

async function open(mode: ComposeMode, facts: ComposerFacts = FACTS, View = Place, coming?: ComingFiles) {
  desk = createLetterDesk(
    {
      ...post.portsOf('window', (news) => desk.hear(news)),
      host: createComposerHost(() => true),
      bridge: post.bridge,
      marks: post.marks,
      undoWindowMs: () => undoMs,
      writerId: 'window',
      sanitize: (html) => html,
      activeAccountId: () => 'ann',
      rememberSender: () => {},
    },
    facts,
  );
  desk.open(mode, coming);
  render(<View />);
  await pass(10);
}

const composer = () => screen.getByRole('region', { name: 'Compose' });
const button = (name: string | RegExp) => screen.getByRole<HTMLButtonElement>('button', { name });
const press = async (name: string | RegExp) => {
  fireEvent.click(button(name));
  await pass(10);
};
const field = (name: string) => screen.getByRole<HTMLInputElement>('combobox', { name });
const type = (name: string, value: string) => fireEvent.change(field(name), { target: { value } });
const hint = () => document.getElementById('composer-hint')?.textContent;
const escape = () => fireEvent.keyDown(document.activeElement!, { key: 'Escape' });

test('an address is judged when its field is left, and the one that is none is named', async () => {
  await open(mailto(['bo@x.example']));
  await press('Cc');
  assert.ok(document.activeElement === field('Cc'));
  type('Cc', 'mat');
  assert.deepEqual([hint(), button('Review & Send').disabled], [undefined, false]);
  act(() => screen.getByRole<HTMLInputElement>('textbox', { name: 'Subject' }).focus());
  assert.deepEqual([hint(), button('Review & Send').disabled], ['“mat” is no e-mail address', true]);
});

test('a key that can’t send says why once, and no longer than it is so', async () => {
  await open(mailto([]));
  const send = () => fireEvent.keyDown(button('Attach a file'), { key: 'Enter', ctrlKey: true });
  const why = hint()!;
  const said = () => composer().textContent.split(why).length - 1;
  send();
  assert.deepEqual([said(), hint()], [1, undefined]);
  type('To', 'bo@x.example');
  act(() => screen.getByRole<HTMLInputElement>('textbox', { name: 'Subject' }).focus());
  assert.equal(said(), 0);
});

test('a review that is asked for while pictures are on their way comes with them', async () => {
  const { promise: arrived, resolve } = Promise.withResolvers<ArrivedFiles>();
  await open(mailto(['bo@x.example']), FACTS, Place, { count: 1, arrived });
  fireEvent.keyDown(button('Attach a file'), { key: 'Enter', ctrlKey: true });
  await pass(10);
  assert.equal(screen.queryByRole('dialog'), null);
  resolve({ pictures: [], attachments: [], areSomeMissing: false });
  await pass(10);
  assert.match(screen.getByRole('dialog').textContent, /bo@x\.example/);
  assert.ok(fireEvent.keyDown(button('Back to editing'), { key: 'Tab' }), 'the next key leads on to its question');
});

test('whoever does not wait for the files of the answered letter leaves them out, and reads so before confirming', async () => {
  const { promise: arrived, resolve } = Promise.withResolvers<ArrivedFiles>();
  const source = { messageId: 'm', subject: 'Boats', from: 'bo@x.example', date: 'Monday', bodyHtml: '<p>Old</p>' };
  await open({ kind: 'forward', source, accountId: 'ann' }, FACTS, Place, { count: 2, arrived });
  type('To', 'bo@x.example');
  await press('Leave them out');
  assert.ok(composer().contains(document.activeElement), 'the next key is no command for the mail');
  resolve({
    pictures: [],
    attachments: [{ ...pickOf('plan.pdf'), id: 'f', name: 'plan.pdf', mime: '' }],
    areSomeMissing: false,
  });
  await pass(10);
  await press('Review & Send');
  const { textContent } = screen.getByRole('dialog');
  assert.match(textContent, /not included in this forward/);
  assert.doesNotMatch(textContent, /Attachments/);
});

test('keys that hurry on to the question take no file away, and a review does not open over the loss of one', async () => {
  const read = Promise.withResolvers<PickAttachmentResult>();
  post.read = () => read.promise;
  await open(mailto(['bo@x.example']));
  const { session } = desk.snapshot().unfolded!;
  const drop = (name: string) => act(() => void session.addFiles([new File(['one'], name)]));
  const hurry = (key: string, ctrlKey = false) => fireEvent.keyDown(button('Attach a file'), { key, ctrlKey });
  drop('scan.pdf');
  hurry('Enter', true);
  assert.deepEqual([hurry('Tab'), hurry('Enter'), hurry('Tab')], [false, false, true]);
  assert.match(composer().textContent, /Files are still on their way\./);
  await press('Review & Send');
  read.resolve({ picked: [], dropped: [{ name: 'scan.pdf', reason: 'unreadable' }] });
  await pass(10);
  assert.equal(screen.queryByRole('dialog'), null);
  await press('Review & Send');
  assert.match(screen.getByRole('dialog').textContent, /"scan\.pdf" could not be read/);

  // A file that comes under the review is waited for there.
  post.read = () => new Promise(() => {});
  drop('late.pdf');
  await press('Send…');
  assert.deepEqual(post.questions, []);
  assert.match(screen.getByRole('dialog').textContent, /Files are still on their way/);
});

test('a letter whose mailbox in the cloud is gone asks for no permission there', async () => {
  await open(mailto(['bo@x.example']));
  act(() => desk.snapshot().unfolded!.session.chooseSender('platform:7', 'ann@cloud.example'));
  assert.match(hint()!, /no longer connected via Tavren/);
  assert.equal(screen.queryByRole('button', { name: /Reconnect/ }), null);
});

test('a letter without To and subject leaves only after both were waived, and then closes with its outcome', async () => {
  await open(mailto([], ''));
  await press('Bcc');
  type('Bcc', 'bo@x.example');
  await press('Send with nobody in To');
  assert.equal(button('Review & Send').disabled, true);
  await press('Send without a subject');
  await press('Review & Send');
  assert.match(screen.getByRole('dialog').textContent, /Bccbo@x\.example/);
  await press('Send…');
  await pass(3000);
  assert.match(screen.getByRole('dialog').textContent, /Queued for send/);
  await press('Done');
  assert.ok(screen.getByText('closed'));
  assert.deepEqual([post.questions.length, post.saved.size], [1, 0]);
});

test('Escape answers an open question in the safe way, and else closes what is put away', async () => {
  await open(mailto(['bo@x.example']));
  fireEvent.change(screen.getByRole('textbox', { name: 'Subject' }), { target: { value: 'Oars' } });
  await press('Discard draft');
  assert.ok(document.activeElement === button('Keep editing'));
  escape();
  assert.equal(screen.queryByRole('alert'), null);
  assert.equal(document.activeElement?.ariaLabel, 'Message body');
  post.refusals = { save: 'Full' };
  fireEvent.keyDown(screen.getByRole('textbox', { name: 'Subject' }), { key: 'Escape' });
  await pass(100);
  assert.match(screen.getByRole('alert').textContent, /not saved to your mail account: Full/);
  await press('Close anyway');
  assert.ok(screen.getByText('closed'));
  assert.deepEqual(
    [...post.kept.values()].map(({ subject }) => subject),
    ['Oars'],
  );
  post.refusals = {};
  act(() => desk.open({ kind: 'new' }));
  await pass(10);
  assert.match(composer().textContent, /unsaved draft from a previous session: “Oars”/);
  await press('Restore it');
  await pass(100);
  assert.match(screen.getByRole('textbox', { name: 'Message body' }).textContent, /Hello/);
  assert.deepEqual(post.draftsIn('ann'), ['Oars']);
});

test('a signature that comes late leaves the caret where it is', async () => {
  await open({ kind: 'new' });
  const withSignature = (text: string) => {
    act(() => desk.know({ ...FACTS, signatures: { ...FACTS.signatures, default: { html: '', text } } }));
    assert.ok(desk.snapshot().unfolded!.session.letter().bodyHtml.includes(text));
  };
  assert.ok(document.activeElement === field('To'));
  withSignature('Ann');
  assert.ok(document.activeElement === field('To'));
  act(() => screen.getByRole('textbox', { name: 'Message body' }).focus());
  withSignature('Ann, harbour');
  assert.ok(document.activeElement === screen.getByRole('textbox', { name: 'Message body' }));
});

const draftOf = (bodyHtml: string): ComposeMode => ({
  kind: 'draft',
  draftId: 'd',
  accountId: 'ann',
  seed: { to: [], cc: [], bcc: [], subject: 'Oars', bodyHtml, fromAddress: '', attachments: [], inlineParts: [] },
});

test('a draft for nobody yet begins with its recipient, unless it was moved here out of the hands of its writer', async () => {
  await open(draftOf('<p>Hello</p>'), FACTS, Stack);
  assert.ok(document.activeElement === field('To'));
  cleanup();
  await open(draftOf('<p>Hello</p>'));
  assert.ok(document.activeElement === screen.getByRole('textbox', { name: 'Message body' }));
});

test('Enter leads from the subject into the text, whose formats outlast a look at plain text', async () => {
  const bodyHtml = '<p><strong>Hello</strong></p>';
  await open(draftOf(bodyHtml));
  const text = () => screen.getByRole('textbox', { name: 'Message body' });
  fireEvent.keyDown(screen.getByRole('textbox', { name: 'Subject' }), { key: 'Enter' });
  assert.equal(document.activeElement, text());
  await press('Plain text for this message');
  assert.equal((text() as HTMLTextAreaElement).value, 'Hello');
  await press('Plain text for this message');
  assert.equal(text().innerHTML, bodyHtml);
});

test('a click on an empty place of the letter leaves the keyboard where somebody writes, or brings it into the text', async () => {
  await open(mailto(['bo@x.example']));
  const subject = screen.getByRole('textbox', { name: 'Subject' });
  const clickHeading = () => fireEvent.mouseDown(screen.getByRole('heading', { name: 'New message' }));
  act(() => subject.focus());
  assert.deepEqual([clickHeading(), document.activeElement], [false, subject]);
  assert.equal(fireEvent.mouseDown(field('To')), true);
  act(() => subject.blur());
  clickHeading();
  assert.equal(document.activeElement, screen.getByRole('textbox', { name: 'Message body' }));
});

test('dropped files join the letter; a dragged conversation does not', async () => {
  await open({ kind: 'new' });
  const drop = async (types: string[], ...files: File[]) => {
    fireEvent.drop(screen.getByRole('textbox', { name: 'Message body' }), { dataTransfer: { types, files } });
    await pass(10);
  };
  await drop(['text/plain']);
  assert.equal(screen.queryByRole('list', { name: 'Attachments' }), null);
  const large = new File([], 'film.mov');
  Object.defineProperty(large, 'size', { value: 2 ** 25 });
  await drop(['Files'], new File(['abc'], 'plan.pdf'), large);
  assert.match(screen.getByRole('list', { name: 'Attachments' }).textContent, /^plan\.pdf3 B3 B of 22\.5 MB$/);
  assert.equal(screen.getByRole('alert').textContent, '"film.mov" is too large (max 18.8 MB).');
  await press('Remove plan.pdf (3 B)');
  assert.ok(document.activeElement === button('Attach a file'));
  fireEvent.keyDown(button('Attach a file'), { key: 'x' });
  assert.ok(document.activeElement === screen.getByRole('textbox', { name: 'Message body' }), 'who types writes on');
});

test('a letter that has left takes its bar along, also under a pointer that was only left there', async () => {
  undoMs = 1000;
  await open(mailto(['bo@x.example']), FACTS, Stack);
  await press('Review & Send');
  // The review belongs to its letter, but lies elsewhere.
  fireEvent.pointerOver(screen.getByRole('dialog'));
  await press('Send…');
  await pass(3500);
  const bars = () => screen.queryByRole('list', { name: 'Folded letters' });
  assert.match(bars()!.textContent, /on its way/);
  await pass(4000);
  assert.equal(bars(), null);

  act(() => desk.open(mailto(['cy@x.example'])));
  await pass(10);
  await press('Review & Send');
  await press('Send…');
  await pass(3500);
  bars()!.closest('.letters')!.dispatchEvent(new Event('pointerenter'));
  await pass(8000);
  assert.match(bars()!.textContent, /on its way/);
  await pass(8000);
  assert.equal(bars(), null);
});

test('a letter that comes back has the cursor in its text, and never among those who get a copy', async () => {
  await open(mailto(['bo@x.example']), FACTS, Stack);
  const comeBack = async () => {
    await press('Fold');
    const bar = screen.getByRole('list', { name: 'Folded letters' }).querySelector('button')!;
    bar.focus();
    fireEvent.click(bar);
    await pass(10);
    return document.activeElement === screen.getByRole('textbox', { name: 'Message body' });
  };
  await press('Bcc');
  fireEvent.input(field('Bcc'), { target: { value: 'cy@x.example' } });
  assert.ok(await comeBack());
  fireEvent.input(composer().querySelector('[type="file"]')!);
  assert.ok(await comeBack(), 'also after a picture was chosen');
});

test('where a composer fails, the words of its letter stay in reach', async () => {
  await open(mailto(['bo@x.example']));
  cleanup();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const broken = { accounts: undefined as never, statuses: new Map() };
  render(<LetterStack desk={desk} {...broken} openPopout={() => assert.fail()} onLeave={() => {}} />);
  assert.match(screen.getByRole('alert').textContent, /Composer stopped unexpectedly.*Your unsent text\s*Hello/);
});

test('an answer whose mailbox was removed can leave from another', async () => {
  const source = { messageId: 'm', subject: 'Boards', from: 'Bo <bo@x.example>', date: 'Monday', bodyHtml: '' };
  await open({ kind: 'reply', toAll: false, source, accountId: 'gone' });
  // The mouse's own events are not all known to the test's document.
  fireEvent.keyDown(button(/^Send as/), { key: 'Enter' });
  fireEvent.click(screen.getByRole('menuitemcheckbox', { name: 'ann@home.example' }));
  await pass(10);
  assert.equal(desk.snapshot().unfolded?.session.snapshot().accountId, 'ann');
});
