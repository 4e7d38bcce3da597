/** The editor of a letter without its controls: it keeps the document and its islands, and does what the controls ask for. */
import { Editor } from '@tiptap/core';
import { closeHistory, isHistoryTransaction, redo, undo } from '@tiptap/pm/history';
import { DOMParser as DocumentParser, type Node as DocumentNode } from '@tiptap/pm/model';
import { Selection, type EditorState } from '@tiptap/pm/state';
import { plainTextToEditorHtml } from '../../../shared/compose/plainText.ts';
import { escapeHtml } from '../../../shared/escapeHtml.ts';
import { createStore } from '../../createStore.ts';
import { moveFocus, restoreCursor } from '../../focus.ts';
import { createAddedWords, type FollowWords } from './addedWords.ts';
import { refusePictureFile } from './bodyRules.ts';
import { fitPicture, type LetterPicture } from './fittedPicture.ts';
import { islandFormats, NO_FORMATS, textFormats, type FormatState, type TextFormat } from './formats.ts';
import { chosenIsland, pressBesideIsland } from './islandKeys.ts';
import type { IslandPorts, IslandView } from './IslandView.ts';
import { leaveOwnQuote } from './leaveQuote.ts';
import { openLetter, writeLetter } from './letterMarkup.ts';
import { letterExtensions } from './letterSchema.ts';
import { linkInIsland, linkInText, type LinkPlace } from './links.ts';
import { inertBody } from './markup.ts';
import { endOfOwnWords } from './ownWords.ts';
import { alignLikePasted, cleanPasted, pastedFiles, pasteWithLine } from './pasted.ts';
import { fileOfDataAddress, type PictureSource } from './pictures.ts';
import { deletesWords } from './undoSteps.ts';

/** `src` is how the letter names it. */
export type TakenPicture = { ok: true; src: string } | { ok: false; message: string };

/** Answers why a picture does not come in. */
export type BringIn = (file: File, removal?: AbortSignal) => Promise<string | undefined>;

export interface LetterPictures extends PictureSource {
  take(file: File): Promise<TakenPicture>;
  /** One after another. Whoever keeps the text knows of them until they are in it. */
  bring(files: readonly File[], bringIn: BringIn): Promise<void>;
}

export interface LetterEditorOptions {
  place: HTMLElement;
  html: string;
  label: string;
  isEditable: boolean;
  pictures: LetterPictures;
  /** Only for what the user did. */
  onChange(): void;
  /** Which pictures were refused, and why. Empty once others have come in. */
  onNotice(message: string): void;
}

export type TableChange = 'addRowAfter' | 'addColumnAfter' | 'deleteRow' | 'deleteColumn' | 'deleteTable';

/** The browser takes its time to say how its text is formatted: more than a key press may wait. */
const READS_ISLAND_AFTER_MS = 80;

export type LetterEditor = ReturnType<typeof createLetterEditor>;

export function createLetterEditor(options: LetterEditorOptions) {
  const { place, html, label, isEditable, pictures, onChange, onNotice } = options;
  const formats = createStore<FormatState>(NO_FORMATS);
  const islands = new Set<IslandView>();
  const addedWords = createAddedWords<DocumentNode>((one, other) => one.eq(other));
  /** The island in which the cursor stands, also while a control has the focus. */
  let island: IslandView | undefined;
  let written: { letter: DocumentNode; html: string } | undefined;
  /** As the last Enter left it. */
  let lineBegun: EditorState | undefined;

  let reading: ReturnType<typeof setTimeout> | undefined;

  function readFormats(): void {
    clearTimeout(reading);
    if (editor.isDestroyed) return;
    const focused = [...islands].find(({ hasFocus }) => hasFocus);
    if (focused || editor.view.hasFocus() || (island && !islands.has(island))) island = focused;
    if (island) reading = setTimeout(tellFormats, READS_ISLAND_AFTER_MS);
    else tellFormats();
  }

  function tellFormats(): void {
    if (editor.isDestroyed) return;
    const next = island ? islandFormats(editor, island) : textFormats(editor);
    const before = formats.snapshot();
    if (Object.entries(next).some(([name, value]) => before[name as keyof FormatState] !== value)) formats.set(next);
  }

  /** Of a cursor that has just moved the browser may tell after the click that follows. */
  const catchUp = () => document.dispatchEvent(new Event('selectionchange'));

  function changed(): void {
    written = undefined;
    readFormats();
    onChange();
  }

  // -------------------------------------------------------------------------------------- pictures

  const takenPictures = new Set<string>();

  async function take(file: File): Promise<LetterPicture | string> {
    const refusal = refusePictureFile(file);
    if (refusal !== null) return refusal;
    const answer = await pictures.take(file);
    if (!answer.ok) return answer.message;
    takenPictures.add(answer.src);
    return fitPicture(answer.src, file, editor.view.dom);
  }

  /** Where pictures that are on their way belong: behind those before them, and before what is written there meanwhile. */
  const places = new Set<{ at: number; side: 1 | -1 }>();

  function holdPlace() {
    const { selection } = editor.state;
    const place: { at: number; side: 1 | -1 } = { at: selection.to, side: -1 };
    places.add(place);
    return {
      insert(look: LetterPicture): void {
        const { tr, selection: present } = editor.state;
        const picture = editor.schema.nodes['picture']!.create(look);
        if (present.eq(selection)) tr.replaceSelectionWith(picture, false).scrollIntoView();
        else tr.replaceRangeWith(place.at, place.at, picture);
        place.side = 1;
        editor.view.dispatch(tr);
        place.side = -1;
      },
      release: () => void places.delete(place),
    };
  }

  function holdPlaceIn(island: IslandView) {
    const insert = island.holdPlace();
    const written = (look: LetterPicture) =>
      Object.entries(look).map(([name, value]) => ` ${name}="${escapeHtml(String(value))}"`);
    return { insert: (look: LetterPicture) => insert(`<img${written(look).join('')}>`), release() {} };
  }

  async function insertPictures(files: readonly File[]): Promise<void> {
    const place = island ? holdPlaceIn(island) : holdPlace();
    await pictures.bring(files, async (file, removal) => {
      const picture = await take(file);
      if (typeof picture === 'string') return picture;
      if (removal?.aborted) return undefined;
      if (editor.isDestroyed) return `“${file.name}” didn’t get into the text, which has changed meanwhile.`;
      place.insert(picture);
      return undefined;
    });
    place.release();
  }

  /** Pictures within pasted text go where the letter's files lie. Until then their bytes stand in the text. */
  async function takePastedPictures(): Promise<void> {
    const found = new Set<string>();
    editor.state.doc.descendants(({ attrs }) => {
      const src: unknown = attrs['src'];
      if (typeof src === 'string' && src.startsWith('data:') && !takenPictures.has(src)) found.add(src);
    });
    const addresses = new Map([...found].map((address) => [fileOfDataAddress(address, 'picture'), address]));
    found.forEach((address) => takenPictures.add(address));
    await pictures.bring([...addresses.keys()], async (file, removal) => {
      const address = addresses.get(file)!;
      // Until it is taken, the text has it with all of its bytes.
      removal?.addEventListener('abort', () => replacePicture(address, undefined));
      const taken = await take(file);
      const picture = typeof taken === 'string' ? undefined : taken;
      if (!removal?.aborted && picture?.src !== address) replacePicture(address, picture);
      return typeof taken === 'string' ? taken : undefined;
    });
  }

  function replacePicture(address: string, picture: LetterPicture | undefined): void {
    if (editor.isDestroyed) return;
    const { tr, doc } = editor.state;
    doc.descendants(({ attrs }, at) => {
      if (attrs['src'] !== address) return;
      const now = tr.mapping.map(at);
      if (!picture) tr.delete(now, now + 1);
      for (const [name, value] of Object.entries(picture ?? {})) {
        if (name === 'src' || attrs[name] === null) tr.setNodeAttribute(now, name, value);
      }
    });
    editor.view.dispatch(tr.setMeta('addToHistory', false));
  }

  // ---------------------------------------------------------------------------------- what comes in

  function clean(markup: string): string {
    const isKnown = (cid: string) => html.includes(`cid:${cid}`) || takenPictures.has(`cid:${cid}`);
    const { html: kept, refusal } = cleanPasted(markup, isKnown);
    if (refusal) onNotice(refusal);
    return kept;
  }

  /** With no more than the editor knows. One line comes without its block, to join the words around it. */
  function cleanForIsland(markup: string): string {
    const letter = openLetter(clean(markup), editor.schema, false);
    const text = writeLetter(letter, () => '');
    const isLine = letter.childCount === 1 && letter.firstChild?.type.name === 'paragraph';
    return isLine ? inertBody(text).firstElementChild!.innerHTML : text;
  }

  const ports: IslandPorts = {
    pictures,
    islands,
    onInput: changed,
    onSelect: readFormats,
    stepBack,
    takeIn(data, into) {
      const files = pastedFiles(data);
      const markup = data.getData('text/html');
      if (files.length > 0) void insertPictures(files);
      else if (markup) into.insert(cleanForIsland(markup));
      return files.length > 0 || markup !== '';
    },
  };

  const editor: Editor = new Editor({
    element: place,
    extensions: letterExtensions(ports),
    editable: isEditable,
    injectCSS: false,
    // A letter says what was typed.
    enableInputRules: false,
    enablePasteRules: false,
    enableCoreExtensions: { delete: false },
    onBeforeCreate: ({ editor }) => editor.setOptions({ content: openLetter(html, editor.schema).toJSON() }),
    editorProps: {
      // A letter's page begins at the left, whatever its blocks do.
      attributes: { class: 'letter-text', 'aria-label': label, 'aria-multiline': 'true', dir: 'ltr' },
      handleKeyDown(view, event) {
        if (event.key !== 'Enter') return pressBesideIsland(view, event, islands);
        const isAgain = view.state === lineBegun;
        queueMicrotask(() => (lineBegun = view.state));
        // Ctrl+Enter sends, and never writes.
        return event.ctrlKey || event.metaKey || (!event.shiftKey && leaveOwnQuote(view, isAgain));
      },
      handleDOMEvents: {
        beforeinput(view, event) {
          if (deletesWords(event)) view.dispatch(closeHistory(view.state.tr));
        },
        // By itself the editor puts the cursor back a moment later, and what is typed until then stands before all else.
        focus: restoreCursor,
      },
      handlePaste(view, { clipboardData }, slice) {
        const files = clipboardData ? pastedFiles(clipboardData) : [];
        if (files.length > 0) void insertPictures(files);
        else if (pasteWithLine(view, slice)) return true;
        else alignLikePasted(view, slice);
        return files.length > 0;
      },
      transformPastedHTML: clean,
      clipboardTextParser: (text, $context) =>
        DocumentParser.fromSchema(editor.schema).parseSlice(inertBody(plainTextToEditorHtml(text)), {
          preserveWhitespace: true,
          context: $context,
        }),
    },
    onTransaction({ transaction }) {
      for (const place of places) place.at = transaction.mapping.map(place.at, place.side);
      readFormats();
    },
    onFocus: readFormats,
    onUpdate({ transaction }) {
      changed();
      if (isHistoryTransaction(transaction)) addedWords.noteStep(transaction.before, editor.state.doc);
      if (transaction.getMeta('paste') || transaction.getMeta('uiEvent') === 'drop') void takePastedPictures();
    },
  });
  document.addEventListener('selectionchange', readFormats);
  editor.view.dispatch(editor.state.tr.setSelection(endOfOwnWords(editor.state.doc)));

  /** Only far down is there anything to scroll: laying out a long letter takes time. */
  function showCursor(): void {
    const { selection, tr } = editor.state;
    if (selection.$head.index(0) > 0) editor.view.dispatch(tr.scrollIntoView());
  }

  function stepBack(step: typeof undo): void {
    island?.settle();
    // An island whose words change takes the cursor back.
    if (island) moveFocus(editor.view);
    step(editor.state, editor.view.dispatch);
  }

  return {
    formats,

    html(): string {
      const letter = editor.state.doc;
      if (written?.letter !== letter) {
        const shown = new Map([...islands].map((view) => [view.node, view]));
        written = { letter, html: writeLetter(letter, (node) => shown.get(node)?.html ?? String(node.attrs['html'])) };
      }
      return written.html;
    },

    /** Nothing to read and nothing to see. */
    isEmpty(): boolean {
      let isEmpty = true;
      editor.state.doc.descendants((node) => {
        if (node.isText ? node.text!.trim() : node.isLeaf && node.type.name !== 'hardBreak') isEmpty = false;
        return isEmpty;
      });
      return isEmpty;
    },

    /** The cursor stands where it stood. */
    takeCursor(): void {
      const chosen = chosenIsland(editor.view, islands);
      if (island) island.takeCursor();
      else if (chosen) chosen.enter('start');
      else {
        moveFocus(editor.view);
        showCursor();
      }
    },

    /** In front of all else, as one step of undo, with the cursor behind it. An empty first line gives way. */
    putFirst(text: string, follow: FollowWords): void {
      const { doc, schema, tr } = editor.state;
      const { content } = openLetter(plainTextToEditorHtml(text), schema);
      const first = doc.firstChild!;
      const isEmptyLine = first.isTextblock && first.content.size === 0;
      closeHistory(tr).replaceWith(0, isEmptyLine ? first.nodeSize : 0, content);
      editor.view.dispatch(tr.setSelection(Selection.near(tr.doc.resolve(content.size), -1)));
      editor.view.dispatch(closeHistory(editor.state.tr));
      addedWords.note(doc, editor.state.doc, follow);
      moveFocus(editor.view);
      showCursor();
    },

    apply(format: Pick<TextFormat, 'apply' | 'browser' | 'state'>): void {
      catchUp();
      tellFormats();
      const isOn = format.state !== undefined && formats.snapshot()[format.state];
      if (!island) format.apply(editor.chain()).run();
      else if (format.browser) island.run(...format.browser(isOn));
      readFormats();
    },

    undo: () => stepBack(undo),
    redo: () => stepBack(redo),
    insertPictures,

    insertTable(): void {
      catchUp();
      moveFocus(editor.view);
      editor
        .chain()
        .insertTable({ rows: 3, cols: 3, withHeaderRow: false })
        .command(({ tr }) => {
          const end = tr.selection.$from.after(1);
          const { nodeAfter } = tr.doc.resolve(end);
          const isLine = nodeAfter?.isTextblock && nodeAfter.content.size === 0;
          if (!isLine) tr.insert(end, editor.schema.nodes['paragraph']!.create());
          return true;
        })
        .run();
    },

    changeTable(change: TableChange): void {
      moveFocus(editor.view);
      editor.commands[change]();
    },

    link(): LinkPlace {
      catchUp();
      return island ? linkInIsland(island) : linkInText(editor);
    },

    setEditable(isEditable: boolean): void {
      if (editor.isEditable === isEditable) return;
      editor.setEditable(isEditable, false);
      for (const view of islands) view.setEditable(isEditable);
    },

    /** What was written can still be asked for. */
    destroy(): void {
      for (const view of islands) view.settle();
      document.removeEventListener('selectionchange', readFormats);
      editor.destroy();
    },
  };
}
