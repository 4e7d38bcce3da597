// @vitest-environment jsdom
import assert from 'node:assert/strict';
import type { Editor } from '@tiptap/core';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, test, vi } from 'vitest';
import {
  ComposeBodyEditor,
  type BodyEditor,
  type BodyText,
  type ComposeBodyEditorProps,
} from './ComposeBodyEditor.tsx';
import { RichTextEditor } from './RichTextEditor.tsx';

// The tests look through the whole document, where a second editor left from an earlier test would
// make `getByRole` fail.
afterEach(cleanup);

// The test's document draws nothing, so it cannot tell where something lies.
Range.prototype.getClientRects = () => [] as unknown as DOMRectList;
Range.prototype.getBoundingClientRect = () => new DOMRect();
Element.prototype.scrollIntoView = () => {};
Selection.prototype.getComposedRanges = () => [];

/**
 * Carries an odd attribute, a table width and a picture from elsewhere, so that a comparison of
 * the whole string shows whether the editor altered a quote nobody touched.
 */
const QUOTE =
  '<blockquote data-source-date="x"><table width="600"><tbody><tr><td>Berth <img src="https://a.example/p.gif"></td></tr></tbody></table></blockquote>';
const PIXEL = 'data:image/png;base64,AAAA';

const textBox = (name = 'Message body') => screen.getByRole('textbox', { name });
/**
 * Tiptap hangs its editor on the element that it edits, which lets the tests give commands where
 * jsdom can't type.
 */
const editorOf = (box: HTMLElement) => (box as HTMLElement & { editor: Editor }).editor;

/**
 * Gathers what the editor tells in two lists that outlive each rerender. `rerender` starts from
 * the first props again, not from the last ones: after `{ isEditable: false }`, a call with only a
 * new `resetKey` makes the text editable once more.
 */
function renderBody(props: Partial<ComposeBodyEditorProps> = {}) {
  const told: BodyText[] = [];
  const notices: string[] = [];
  const all: ComposeBodyEditorProps = {
    initialHtml: `<p></p>${QUOTE}`,
    resetKey: 0,
    isEditable: true,
    isFirst: true,
    onChange: (body) => told.push(body),
    pictureOf: async () => null,
    takePicture: async () => ({ ok: true, cid: 'taken@x' }),
    onNotice: (message) => notices.push(message),
    ...props,
  };
  const view = render(<ComposeBodyEditor {...all} />);
  const rerender = (next: Partial<ComposeBodyEditorProps>) => view.rerender(<ComposeBodyEditor {...all} {...next} />);
  return { told, notices, rerender };
}

test('opening is no change; a typed word is, and the quote stays as it came', () => {
  const { told, rerender } = renderBody();
  assert.ok(document.activeElement === textBox());
  assert.equal(told.length, 0);
  act(() => void editorOf(textBox()).commands.insertContent('Hello'));
  assert.equal(told.at(-1)?.html(), `<p>Hello</p>${QUOTE}`);
  act(() => textBox().blur());
  // With the page's selection gone, the place of the cursor can only come back from what the
  // editor itself remembers. "Hello" has five letters, so 5 is its end.
  getSelection()!.removeAllRanges();
  act(() => textBox().focus());
  assert.equal(getSelection()!.focusOffset, 5, 'whoever comes back goes on there with the next key');
  const count = told.length;
  rerender({ isEditable: false });
  rerender({ resetKey: 1, initialHtml: '<p>Other</p>' });
  assert.equal(textBox().textContent, 'Other');
  assert.equal(told.length, count);
  // Reads the body told before the reset. Its `html()` must still give the old letter, although
  // another text stands in the box by now.
  assert.equal(told.at(-1)?.html(), `<p>Hello</p>${QUOTE}`, 'what was written outlives its editor');
});

test('what is typed within the quote is part of the letter at once, and can be undone', () => {
  const { told } = renderBody();
  // The quote lives in a shadow root, which neither `screen` nor a query on the document looks
  // into.
  const quote = document
    .querySelector('[data-kind="quote"]')!
    .shadowRoot!.querySelector<HTMLElement>('[role="textbox"]')!;
  const cell = quote.querySelector('td')!;
  // The space before `src` matters: an address kept under a longer attribute name that ends in
  // "-src" would not count, as the browser fetches nothing for it.
  assert.doesNotMatch(quote.innerHTML, / src="https:/, 'no picture is fetched');
  act(() => {
    cell.prepend('Free: ');
    quote.dispatchEvent(new InputEvent('input', { bubbles: true }));
  });
  // The line above the quote came as an empty paragraph and is written out with a `<br>` once the
  // letter has changed, so the expected text differs there too.
  const changed = `<p><br></p>${QUOTE.replace('Berth', 'Free: Berth')}`;
  assert.equal(told.at(-1)?.html(), changed);
  act(() => void quote.dispatchEvent(new FocusEvent('focusout', { bubbles: true })));
  fireEvent.click(screen.getByRole('button', { name: 'Undo' }));
  assert.equal(told.at(-1)?.html(), `<p><br></p>${QUOTE}`);
});

test('a long quote is drawn piece after piece, and whoever writes in it at once loses none of it', () => {
  const rows = Array.from({ length: 60 }, (_, row) => `<tr><td>${row} ${'tide '.repeat(400)}</td></tr>`).join('');
  const log = `<p>${'noon<br>'.repeat(10_000)}</p>`;
  const quote = (first: string) =>
    `<blockquote data-source-date="x"><p>${first}</p><table><tbody>${rows}</tbody></table>${log}</blockquote>`;
  const frames: (() => void)[] = [];
  // Holds each frame back until `drawNext` runs it. `push` returns the new length, which stands in
  // for the number of the frame.
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => frames.push(draw));
  const { told } = renderBody({ initialHtml: `<p></p>${quote('Berth')}` });
  const { shadowRoot } = document.querySelector('[data-kind="quote"]')!;
  const text = shadowRoot!.querySelector<HTMLElement>('[role="textbox"]')!;
  const drawNext = () => {
    // `splice(0)` empties the list before the first callback runs, so a frame asked for while
    // drawing waits for the next call.
    frames.splice(0).forEach((draw) => draw());
    return text.querySelectorAll('tr').length;
  };
  const drawn = [drawNext(), drawNext(), drawNext()];
  // The first frame draws no row, the second some, the third more but not all 60. The writing
  // below therefore begins while the quote is unfinished.
  assert.ok(drawn[0] === 0 && drawn[1]! > 0 && drawn[2]! > drawn[1]! && drawn[2]! < 60, `rows drawn: ${drawn.join()}`);
  act(() => {
    // A browser sends `beforeinput` ahead of the change. The order is kept here because the text
    // told after `input` must hold all the rows, even those not drawn when the typing began.
    text.dispatchEvent(new InputEvent('beforeinput', { bubbles: true }));
    text.querySelector('p')!.textContent = 'Free';
    text.dispatchEvent(new InputEvent('input', { bubbles: true }));
  });
  // Compared by `===`, so that a failure doesn't print two texts of more than 200,000 characters
  // each.
  assert.ok(told.at(-1)?.html() === `<p><br></p>${quote('Free')}`);
  vi.unstubAllGlobals();
});

test('a text put first is one step of undo, which is told, and the cursor stands behind it', () => {
  let body: BodyEditor | null = null;
  const steps: boolean[] = [];
  const { told } = renderBody({ initialHtml: `<p>Mine</p>${QUOTE}`, ref: (editor) => void (body = editor) });
  act(() => body!.putFirst('Dear\n\n<all>', (isIn) => steps.push(isIn)));
  act(() => void editorOf(textBox()).commands.insertContent('!'));
  // The blank line parts the text into two paragraphs, and `<all>` stays words instead of becoming
  // a tag. The "!" lands behind it, which shows where the cursor was left.
  assert.equal(told.at(-1)?.html(), `<p>Dear</p><p>&lt;all&gt;!</p><p>Mine</p>${QUOTE}`);
  fireEvent.click(screen.getByRole('button', { name: 'Undo' }));
  // The first undo takes back only the "!", so the follower has heard nothing yet. The second
  // takes out the whole text and tells false, and the redo tells true.
  assert.deepEqual(steps, []);
  fireEvent.click(screen.getByRole('button', { name: 'Undo' }));
  assert.equal(told.at(-1)?.html(), `<p>Mine</p>${QUOTE}`);
  fireEvent.click(screen.getByRole('button', { name: 'Redo' }));
  assert.deepEqual(steps, [false, true]);
});

test('chosen words that are written over come back with what was typed just before', () => {
  const { told } = renderBody();
  const editor = editorOf(textBox());
  const write = (words: string) => act(() => void editor.commands.insertContent(words));
  write('one');
  write(' two');
  // "one two" has seven letters and positions begin at 1 within the paragraph, so 1 to 8 chooses
  // all of it. One undo must then bring back both words, not just the first.
  act(() => void editor.commands.setTextSelection({ from: 1, to: 8 }));
  write('x');
  fireEvent.click(screen.getByRole('button', { name: 'Undo' }));
  assert.equal(told.at(-1)?.html(), `<p>one two</p>${QUOTE}`);
});

test('the link field refuses with a reason, inserts what fits, and keeps its keys to itself', () => {
  const { told } = renderBody();
  const seen: string[] = [];
  // Listens at the window, where a key arrives only if nobody stopped it on the way. Ctrl+K, Enter
  // and Escape must all be missing from `seen`.
  const listen = ({ key }: KeyboardEvent) => seen.push(key);
  window.addEventListener('keydown', listen);
  const openField = () => {
    fireEvent.keyDown(textBox(), { key: 'k', ctrlKey: true });
    return screen.getByRole('textbox', { name: 'Link URL' });
  };
  const enter = (value: string) => {
    const field = openField();
    fireEvent.change(field, { target: { value } });
    fireEvent.keyDown(field, { key: 'Enter' });
  };
  // A refusal leaves the field open, which is why the next lines can still find the alert and the
  // input. Escape then closes it without a change to the letter.
  enter('javascript:alert(1)');
  assert.match(screen.getByRole('alert').textContent, /^Only web/);
  fireEvent.keyDown(screen.getByRole('textbox', { name: 'Link URL' }), { key: 'Escape' });
  assert.equal(screen.queryByRole('group', { name: 'Insert link' }), null);
  assert.deepEqual([told.length, seen], [0, []]);
  enter('ada@a.example');
  assert.equal(told.at(-1)?.html(), `<p><a href="mailto:ada@a.example">ada@a.example</a></p>${QUOTE}`);
  // Position 3 lies inside the link. The field opens with its address, and only then is there a
  // button to remove it.
  act(() => void editorOf(textBox()).commands.setTextSelection(3));
  openField();
  fireEvent.click(screen.getByRole('button', { name: 'Remove link' }));
  act(() => void editorOf(textBox()).commands.insertContent('!'));
  assert.equal(told.at(-1)?.html(), `<p>ada@a.example!</p>${QUOTE}`, 'one types on behind it');
  fireEvent.keyDown(textBox(), { key: 'k' });
  assert.deepEqual(seen, ['k'], 'a plain letter is typing');
  window.removeEventListener('keydown', listen);
});

test('pasted markup loses what a letter can’t carry, and nothing else', async () => {
  const { told, notices } = renderBody();
  // One thing of each kind: an alignment that isn't kept, a handler, a script, a picture from
  // elsewhere, and one that lies in the markup. The last goes through `takePicture` and comes out
  // as "cid:taken@x".
  const markup = `<p style="text-align: justify">a <b onclick="x()">b</b><img src="https://a.example/p.gif" alt="pixel"></p><p style="text-align: center">c<img src="${PIXEL}"></p><script>x()</script>`;
  // The `act` is awaited because the picture is taken asynchronously and enters the text after the
  // paste itself.
  await act(async () => void editorOf(textBox()).view.pasteHTML(markup, new Event('paste') as ClipboardEvent));
  assert.match(notices.join(), /^“pixel” can’t/);
  assert.equal(
    told.at(-1)?.html(),
    `<p>a <strong>b</strong></p><p style="text-align: center;">c<img src="cid:taken@x"></p>${QUOTE}`,
  );
});

test('a picture that takes its time stands where it was asked for, and the cursor where it is by then', async () => {
  // The test settles this promise by hand, so it can move the cursor and type while the picture is
  // still on its way.
  const taken = Promise.withResolvers<{ ok: true; cid: string }>();
  const { told } = renderBody({ initialHtml: '<p>one</p><p>two</p>', takePicture: () => taken.promise });
  const editor = editorOf(textBox());
  const { size } = editor.state.doc.content;
  const write = (words: string) => act(() => void editor.commands.insertContent(words));
  act(() => void editor.commands.setTextSelection(4));
  const file = new File(['x'], 'boat.png', { type: 'image/png' });
  fireEvent.change(screen.getByLabelText('Picture for the text'), { target: { files: [file] } });
  // Each paragraph takes five positions, three letters and two borders, so `size` is 10 and 6 to 9
  // chooses "two". The picture was asked for at 4, behind "one".
  act(() => void editor.commands.setTextSelection({ from: size - 4, to: size - 1 }));
  write('three');
  await act(async () => taken.resolve({ ok: true, cid: 'boat@x' }));
  // The picture has come in before the cursor and shifted what follows. The "!" must still land
  // behind "three".
  write('!');
  assert.equal(told.at(-1)?.html(), '<p>one<img src="cid:boat@x"></p><p>three!</p>');
});

test('of several pictures that are refused each is named, until another one comes in', async () => {
  const takePicture = async ({ name }: File) =>
    name === 'boat.png' ? { ok: true as const, cid: 'boat@x' } : { ok: false as const, message: `No ${name}.` };
  const { notices } = renderBody({ takePicture });
  const choose = (...names: string[]) => {
    const files = names.map((name) => new File(['x'], name, { type: 'image/png' }));
    return act(async () => void fireEvent.change(screen.getByLabelText('Picture for the text'), { target: { files } }));
  };
  // The accepted picture stands between two refused ones, so a notice that kept just the last
  // answer, or stopped at the first refusal, would fail.
  await choose('one.png', 'boat.png', 'two.png');
  assert.equal(notices.at(-1), 'No one.png. No two.png.');
  await choose('boat.png');
  // An empty notice takes the earlier message away.
  assert.equal(notices.at(-1), '');
});

test('behind a table or a rule there is a line to write on, whether it was pasted, inserted or opened', async () => {
  const SIGNATURE = '<div class="tn-signature">Nora</div>';
  const table = '<table><tbody><tr><td>one</td></tr></tbody></table>';
  const { told, rerender } = renderBody({ initialHtml: `<p></p>${SIGNATURE}` });
  // What the letter holds behind its last table, rule or quote. For a table within a quote the cut
  // falls after the quote's own end, so the line is expected outside of it.
  const rest = () =>
    told
      .at(-1)
      ?.html()
      .split(/<\/table>|<hr>|<\/blockquote>/)
      .at(-1);
  const write = (words: string) => act(() => void editorOf(textBox()).commands.insertContent(words));
  // A new `resetKey` for each round gives a fresh editor, so nothing pasted before can supply the
  // line.
  for (const [at, pasted] of [table, `<blockquote>${table}</blockquote>`, '<p>one</p><hr>'].entries()) {
    rerender({ resetKey: `pasted ${at}`, initialHtml: `<p></p>${SIGNATURE}` });
    await act(async () => void editorOf(textBox()).view.pasteHTML(pasted, new Event('paste') as ClipboardEvent));
    write('below');
    assert.equal(rest(), `<p>below</p>${SIGNATURE}`);
  }

  rerender({ resetKey: 1, initialHtml: `<p></p>${SIGNATURE}` });
  fireEvent.keyDown(screen.getByRole('button', { name: 'Table' }), { key: 'Enter' });
  assert.equal(rest(), `<p><br></p>${SIGNATURE}`);

  // Takes out the empty line before the signature, so that the reopened letter has nothing between
  // the table and the signature.
  const saved = told
    .at(-1)!
    .html()
    .replace(/<p><br><\/p>(?=<div)/, '');
  rerender({ resetKey: 2, initialHtml: saved });
  const editor = editorOf(textBox());
  // In its last cell.
  act(() => void editor.commands.setTextSelection(editor.state.doc.content.size - 6));
  // From the last cell the arrow has to lead to a line that the opened markup did not have.
  fireEvent.keyDown(textBox(), { key: 'ArrowDown' });
  write('below');
  assert.equal(rest(), `<p>below</p>${SIGNATURE}`);
});

test('what is pasted into an empty line keeps its alignment from the first paragraph on, in one step of undo', async () => {
  const { told } = renderBody();
  const editor = editorOf(textBox());
  // The whole document is kept for comparison, so a paste that took two steps would leave a trace
  // after the single undo.
  const before = editor.getJSON();
  const markup = '<p style="text-align: center">a</p><p style="text-align: right">b</p>';
  await act(async () => void editor.view.pasteHTML(markup, new Event('paste') as ClipboardEvent));
  assert.equal(told.at(-1)?.html(), `<p style="text-align: center;">a</p><p style="text-align: right;">b</p>${QUOTE}`);
  act(() => void editor.commands.undo());
  assert.deepEqual(editor.getJSON(), before);
});

test('a signature keeps its logo and loses pictures that would be fetched', () => {
  let html = '';
  const initial = `<p><b>Nora</b><img src="${PIXEL}"><img src="https://a.example/p.gif"></p>`;
  render(
    <RichTextEditor initialHtml={initial} allowInlineImages ariaLabel="Signature" onChange={(next) => (html = next)} />,
  );
  assert.ok(screen.getByRole('button', { name: 'Image' }));
  // `onChange` hears only what the user did, so `html` stays empty until this edit. The words go
  // in at the start of the bold name and become bold with it.
  act(() => void editorOf(textBox('Signature')).commands.insertContentAt(1, 'I am '));
  assert.equal(html, `<p><strong>I am Nora</strong><img src="${PIXEL}"></p>`);
  // Without this the first editor's picture button would still be found below.
  cleanup();
  render(<RichTextEditor initialHtml="" onChange={() => {}} />);
  assert.equal(screen.queryByRole('button', { name: 'Image' }), null);
});
