/**
 * A part of the letter that the editor does not hold in its own document: the message that is answered, the signature, text
 * of another program. The browser itself edits it, behind a border that no style crosses, so that even a very long one costs
 * nothing while the user types elsewhere. Its markup stays as it came until somebody changes it.
 */
import { closeHistory, redo, undo } from '@tiptap/pm/history';
import type { Node as DocumentNode } from '@tiptap/pm/model';
import { AllSelection, TextSelection } from '@tiptap/pm/state';
import type { EditorView, NodeView } from '@tiptap/pm/view';
import { commandKey } from '../../../shared/commandKey.ts';
import { claimFocus, moveFocus } from '../../focus.ts';
import { isDesigned } from '../../message/frameDocument.ts';
import { drawGradually, type GradualDrawing } from './gradualDrawing.ts';
import { placeBeside } from './islandKeys.ts';
import { drawIsland, ISLAND_CSS, showPictures, writeIsland } from './islandMarkup.ts';
import { isOnEmptyLine, partQuote } from './leaveQuote.ts';
import type { PictureSource } from './pictures.ts';
import { deletesWords } from './undoSteps.ts';

export interface IslandContent {
  html: string;
  kind: 'quote' | 'signature' | 'text';
}

export interface IslandPorts {
  pictures: PictureSource;
  /** All that are drawn. */
  islands: Set<IslandView>;
  /** The user changed something in it. */
  onInput(): void;
  /** The cursor came into it, or moved within it. */
  onSelect(): void;
  /** One history serves the whole letter. */
  stepBack(step: typeof undo): void;
  /** Puts in what was pasted or dropped. False leaves it to the browser: plain text. */
  takeIn(data: DataTransfer, into: IslandView): boolean;
}

const LABELS: Record<IslandContent['kind'], string> = {
  quote: 'Quoted message',
  signature: 'Signature',
  text: 'Message text',
};

/** A pause in typing ends one step of undo. */
const SETTLES_AFTER_MS = 500;

/** Takes longer to lay out than the cursor may wait for. */
const LONG_CHARS = 40_000;

const ARROWS: Record<string, 1 | -1> = { ArrowUp: -1, ArrowLeft: -1, ArrowDown: 1, ArrowRight: 1 };

export class IslandView implements NodeView {
  readonly dom = document.createElement('div');
  node: DocumentNode;
  readonly #text = document.createElement('div');
  readonly #root: ShadowRoot;
  readonly #view: EditorView;
  readonly #getPos: () => number | undefined;
  readonly #ports: IslandPorts;
  /** What the user sees, as markup; absent since the last change. */
  #html: string | undefined;
  #settling: ReturnType<typeof setTimeout> | undefined;
  /** A long text, of which a part may still be missing on the page. */
  #drawing: GradualDrawing | undefined;
  #isDraggedFrom = false;
  /** Where the cursor stood when the focus left. */
  #place: StaticRange | undefined;
  /** The last key began a line, and nothing was done since. */
  #hasBegunLine = false;

  constructor(node: DocumentNode, view: EditorView, getPos: () => number | undefined, ports: IslandPorts) {
    this.node = node;
    this.#view = view;
    this.#getPos = getPos;
    this.#ports = ports;
    const { html, kind } = this.#stored;
    this.dom.className = 'letter-island';
    // What can be scrolled sideways would be a step of its own for the Tab key.
    this.dom.tabIndex = -1;
    this.dom.dataset['kind'] = kind;
    this.#root = this.dom.attachShadow({ mode: 'open' });
    const style = document.createElement('style');
    style.textContent = ISLAND_CSS;
    const sheet = document.createElement('div');
    sheet.className = isDesigned(html) ? 'sheet sheet--designed' : 'sheet';
    sheet.dir = 'auto';
    Object.assign(this.#text, { className: 'text', tabIndex: -1, spellcheck: kind === 'text' });
    this.#text.setAttribute('role', 'textbox');
    this.#text.setAttribute('aria-multiline', 'true');
    this.#text.setAttribute('aria-label', LABELS[kind]);
    this.setEditable(view.editable);
    if (html.length < LONG_CHARS) this.#draw(html);
    else {
      this.#html = html;
      this.#drawing = drawGradually(this.#text, () => drawIsland(html, ports.pictures));
    }
    sheet.append(this.#text);
    this.#root.append(style, sheet);
    this.#listen();
    ports.islands.add(this);
  }

  get #stored(): IslandContent {
    return this.node.attrs as IslandContent;
  }

  /** As it is now, also while the document has not heard of the latest words. */
  get html(): string {
    return (this.#html ??= writeIsland(this.#text));
  }

  /** Its latest words are no step of undo yet. */
  get isUnsettled(): boolean {
    return this.#html === undefined || this.#html !== this.#stored.html;
  }

  get hasFocus(): boolean {
    return this.#root.activeElement !== null;
  }

  setEditable(isEditable: boolean): void {
    this.#text.contentEditable = String(isEditable);
    this.#text.setAttribute('aria-readonly', String(!isEditable));
  }

  // ------------------------------------------------------------------------ asked by the editor

  update(node: DocumentNode): boolean {
    if (node.type !== this.node.type || node.attrs['kind'] !== this.node.attrs['kind']) return false;
    this.node = node;
    const { html } = this.#stored;
    if (html === this.#html) return true;
    // Only undo and redo bring other words into it.
    const before = this.#text.textContent;
    this.#draw(html);
    queueMicrotask(() => this.#showChange(before));
    return true;
  }

  stopEvent = (): boolean => true;
  ignoreMutation = (): boolean => true;

  selectNode(): void {
    this.dom.dataset['selected'] = '';
  }

  deselectNode(): void {
    delete this.dom.dataset['selected'];
  }

  destroy(): void {
    clearTimeout(this.#settling);
    this.#drawing?.stop();
    this.#ports.islands.delete(this);
  }

  // ------------------------------------------------------------------------------ what is in it

  #draw(html: string): void {
    this.#drawing?.stop();
    this.#drawing = undefined;
    this.#text.replaceChildren(drawIsland(html, this.#ports.pictures));
    this.#html = html;
  }

  /** Tells the editor's document what is in it now: one step of undo. */
  settle(): void {
    clearTimeout(this.#settling);
    const at = this.#getPos();
    if (at === undefined || this.html === this.#stored.html) return;
    const change = closeHistory(this.#view.state.tr).setNodeAttribute(at, 'html', this.html);
    this.#view.dispatch(change.setMeta('preventUpdate', true));
  }

  #changed(): void {
    this.#html = undefined;
    clearTimeout(this.#settling);
    if (!this.#text.textContent.trim() && !this.#text.querySelector('img, hr, table')) return this.#remove();
    this.#settling = setTimeout(() => this.settle(), SETTLES_AFTER_MS);
    this.#ports.onInput();
  }

  /** Nothing is left of it but the line in which the cursor stands. */
  #remove(): void {
    const at = this.#getPos();
    if (at === undefined) return;
    const { tr, schema } = this.#view.state;
    tr.replaceWith(at, at + 1, schema.nodes['paragraph']!.create());
    this.#view.dispatch(tr.setSelection(TextSelection.create(tr.doc, at + 1)));
    moveFocus(this.#view);
  }

  /** Words and marks at the cursor, by the browser's own commands. */
  run(command: string, value?: string): void {
    this.takeCursor();
    document.execCommand('styleWithCSS', false, 'true');
    document.execCommand(command, false, value);
  }

  /** At the cursor. */
  insert(html: string): void {
    const shown = document.createElement('div');
    shown.append(drawIsland(html, this.#ports.pictures));
    this.run('insertHTML', shown.innerHTML);
    showPictures(this.#text, this.#ports.pictures);
  }

  /** For what takes its time to come. By then the cursor may be elsewhere, and stays there. */
  holdPlace(): (html: string) => void {
    const place = document.createRange();
    const held = this.range();
    if (held) place.setStart(held.endContainer, held.endOffset);
    else place.selectNodeContents(this.#text);
    place.collapse(held !== undefined);
    const isStillThere = () => {
      const { startContainer, startOffset, endContainer, endOffset } = this.range() ?? {};
      return (
        this.hasFocus &&
        startContainer === held?.startContainer &&
        startOffset === held?.startOffset &&
        endContainer === held?.endContainer &&
        endOffset === held?.endOffset
      );
    };
    return (html) => {
      if (isStillThere()) return this.insert(html);
      place.insertNode(drawIsland(html, this.#ports.pictures));
      place.collapse(false);
      this.#changed();
    };
  }

  // ---------------------------------------------------------------------------------- the cursor

  range(): StaticRange | undefined {
    return document.getSelection()?.getComposedRanges({ shadowRoots: [this.#root] })[0];
  }

  /** The selection is still where it was. */
  takeCursor(): void {
    moveFocus(this.#text, { preventScroll: true });
  }

  select({ startContainer, startOffset, endContainer, endOffset }: StaticRange): void {
    this.takeCursor();
    document.getSelection()?.setBaseAndExtent(startContainer, startOffset, endContainer, endOffset);
  }

  #return(): void {
    if (this.#place && this.#text.contains(this.#place.startContainer)) this.select(this.#place);
    else this.enter('end');
  }

  enter(edge: 'start' | 'end'): void {
    this.#drawing?.finish();
    const texts = this.#texts().filter(({ data }) => data.trim());
    const text = edge === 'start' ? texts[0] : texts.at(-1);
    this.#placeCursor(text ?? this.#text, edge === 'start' ? 0 : (text?.length ?? 0));
  }

  #texts(): Text[] {
    const walker = document.createTreeWalker(this.#text, NodeFilter.SHOW_TEXT);
    const texts: Text[] = [];
    while (walker.nextNode()) texts.push(walker.currentNode as Text);
    return texts;
  }

  #placeCursor(node: Node, offset: number): void {
    this.takeCursor();
    document.getSelection()?.collapse(node, offset);
    (node === this.#text ? this.#text : node.parentElement)?.scrollIntoView({ block: 'nearest' });
  }

  /** What the cursor stands in. */
  closest<Name extends keyof HTMLElementTagNameMap>(name: Name): HTMLElementTagNameMap[Name] | null {
    const at = this.range()?.startContainer;
    return (at instanceof Element ? at : at?.parentElement)?.closest(name) ?? null;
  }

  #leave(direction: 1 | -1): void {
    // What was written here becomes part of the document.
    moveFocus(this.#view);
    const before = this.#getPos();
    if (before === undefined) return;
    const { doc, tr } = this.#view.state;
    const selection = placeBeside(doc.resolve(direction > 0 ? before + 1 : before), direction);
    this.#view.dispatch(tr.setSelection(selection).scrollIntoView());
  }

  /** Ends the quote in which the cursor stands. The line that follows it is the user's, as soon as no quote is around it. */
  #leaveQuote(isAgain: boolean): boolean {
    const cursor = this.range();
    if (!cursor?.collapsed || !this.closest('blockquote')) return false;
    const isEmptyLine = isOnEmptyLine(cursor);
    // The browser ends a list by itself.
    if (isEmptyLine ? this.closest('li') : !isAgain) return false;
    this.settle();
    const line = partQuote(cursor)!;
    if (line.parentElement === this.#text) this.#partAt(line);
    else {
      this.#placeCursor(line, 0);
      this.#changed();
    }
    return true;
  }

  /** The line goes to the editor, and what is around it becomes islands of their own. */
  #partAt(line: HTMLElement): void {
    const at = this.#getPos();
    if (at === undefined) return;
    const islandOf = (nodes: Node[]): DocumentNode[] => {
      const box = document.createElement('div');
      box.append(...nodes);
      const html = writeIsland(box);
      return html.trim() ? [this.node.type.create({ ...this.node.attrs, html })] : [];
    };
    const nodes = Array.from(this.#text.childNodes);
    const place = nodes.indexOf(line);
    const [before, after] = [islandOf(nodes.slice(0, place)), islandOf(nodes.slice(place + 1))];
    // This view goes on with the first of them.
    const [own] = [...before, ...after];
    if (own) this.#draw(String(own.attrs['html']));
    const { tr, schema } = this.#view.state;
    closeHistory(tr).replaceWith(at, at + 1, [...before, schema.nodes['paragraph']!.create(), ...after]);
    this.#view.dispatch(tr.setSelection(TextSelection.create(tr.doc, at + before.length + 1)));
    moveFocus(this.#view);
    // What is written there is a step of its own.
    this.#view.dispatch(closeHistory(this.#view.state.tr).scrollIntoView());
  }

  /** Where undo or redo changed something. */
  #showChange(before: string): void {
    const now = this.#text.textContent;
    let same = 0;
    while (same < now.length && same < before.length && now.at(-1 - same) === before.at(-1 - same)) same++;
    let left = now.length - same;
    for (const text of this.#texts()) {
      if (left <= text.length) return this.#placeCursor(text, left);
      left -= text.length;
    }
  }

  // ------------------------------------------------------------------------------- what happens

  #listen(): void {
    const text = this.#text;
    text.addEventListener('input', () => this.#changed());
    text.addEventListener('keydown', (event) => this.#press(event));
    text.addEventListener('beforeinput', (event) => {
      // Something may be dropped into a text without the cursor.
      this.#drawing?.finish();
      if (deletesWords(event) || (!event.isComposing && this.range()?.collapsed === false)) this.settle();
      if (event.inputType !== 'historyUndo' && event.inputType !== 'historyRedo') return;
      event.preventDefault();
      this.#ports.stepBack(event.inputType === 'historyUndo' ? undo : redo);
    });
    text.addEventListener('focusin', () => {
      // What is changed is written down whole.
      this.#drawing?.finish();
      this.#ports.onSelect();
    });
    for (const name of ['pointerdown', 'compositionstart'])
      text.addEventListener(name, () => (this.#hasBegunLine = false));
    text.addEventListener('focusout', () => {
      this.#place = this.range();
      this.settle();
    });
    // From outside only the border can be seen, and whoever gives the focus back gives it that.
    this.dom.addEventListener('focus', () => this.hasFocus || this.#return());
    text.addEventListener('paste', (event) => {
      if (event.clipboardData && this.#ports.takeIn(event.clipboardData, this)) event.preventDefault();
    });
    text.addEventListener('dragstart', () => (this.#isDraggedFrom = true));
    text.addEventListener('dragend', () => (this.#isDraggedFrom = false));
    text.addEventListener('drop', (event) => {
      if (this.#isDraggedFrom || !event.dataTransfer) return;
      const place = document.caretPositionFromPoint(event.clientX, event.clientY, { shadowRoots: [this.#root] });
      if (place) document.getSelection()?.collapse(place.offsetNode, place.offset);
      if (this.#ports.takeIn(event.dataTransfer, this)) event.preventDefault();
    });
  }

  #press(event: KeyboardEvent): void {
    const { key, shiftKey, altKey } = event;
    const isCommand = event.ctrlKey || event.metaKey;
    const isAgain = this.#hasBegunLine;
    this.#hasBegunLine = key === 'Enter' && !isCommand && !shiftKey;
    const take = (act: () => void) => {
      event.preventDefault();
      act();
    };
    if (isCommand && !altKey) {
      const command = commandKey(event);
      if (command === 'a') take(() => this.#selectLetter());
      else if (command.toLowerCase() === 'z') take(() => this.#ports.stepBack(shiftKey ? redo : undo));
      else if (command === 'y') take(() => this.#ports.stepBack(redo));
      return;
    }
    const direction = ARROWS[key];
    if (direction && !shiftKey && !altKey) this.#leaveAtEdge(direction);
    // The browser would take the first lines out of their quote.
    if (key === 'Backspace' && this.#isAtStart()) take(() => this.#leave(-1));
    if (this.#hasBegunLine && this.#leaveQuote(isAgain)) event.preventDefault();
  }

  /** Everything, with the user's own words. */
  #selectLetter(): void {
    moveFocus(this.#view);
    const { tr, doc } = this.#view.state;
    this.#view.dispatch(tr.setSelection(new AllSelection(doc)));
  }

  /** A cursor that an arrow key does not move stands at the edge. */
  #leaveAtEdge(direction: 1 | -1): void {
    const before = this.range();
    const { fulfil } = claimFocus();
    setTimeout(() => {
      const after = this.range();
      const stayed = before?.startContainer === after?.startContainer && before?.startOffset === after?.startOffset;
      if (stayed && before?.collapsed && this.hasFocus) fulfil(() => this.#leave(direction));
      else this.#ports.onSelect();
    });
  }

  #isAtStart(): boolean {
    const cursor = this.range();
    if (!cursor?.collapsed) return false;
    const before = document.createRange();
    before.setStart(this.#text, 0);
    before.setEnd(cursor.startContainer, cursor.startOffset);
    return before.toString() === '' && !before.cloneContents().querySelector('img, hr');
  }
}
