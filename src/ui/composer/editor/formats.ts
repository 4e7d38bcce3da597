/**
 * The formats of a text: what each control is called, whether it is on, and what it does. In an island, where the editor has
 * no document, the browser's own commands do the same.
 */
import type { ChainedCommands, Editor } from '@tiptap/core';
import { redoDepth, undoDepth } from '@tiptap/pm/history';
import type { IconName } from '../../graphics/names.ts';
import { canonicalTextColour, type TextAlign } from './bodyRules.ts';
import type { IslandView } from './IslandView.ts';

/**
 * The names serve twice: `textFormats` asks the editor about them as they stand, and they are the
 * keys of the state. So each must be spelled as in the editor's schema.
 */
const MARKS = ['bold', 'italic', 'underline', 'strike', 'code', 'link'] as const;
const BLOCKS = ['bulletList', 'orderedList', 'blockquote'] as const;

type Switch =
  | (typeof MARKS)[number]
  | (typeof BLOCKS)[number]
  | 'h1'
  | 'h2'
  | 'alignCenter'
  | 'alignRight'
  | 'canUndo'
  | 'canRedo'
  | 'isInTable'
  | 'isInIsland';

/**
 * Each value stays a plain boolean, string or null, because the letter editor compares two states
 * entry by entry with `!==`. An object in here would count as a change at each reading.
 */
export type FormatState = Record<Switch, boolean> & { colour: string | null };

/**
 * Both readers spread this first and then overwrite what they can tell. What one of them leaves
 * out stays off, such as `code` and `isInTable` in an island.
 */
export const NO_FORMATS: FormatState = {
  bold: false,
  italic: false,
  underline: false,
  strike: false,
  code: false,
  link: false,
  bulletList: false,
  orderedList: false,
  blockquote: false,
  h1: false,
  h2: false,
  alignCenter: false,
  alignRight: false,
  canUndo: false,
  canRedo: false,
  isInTable: false,
  isInIsland: false,
  colour: null,
};

type BrowserCommand = [name: string, value?: string];

/**
 * One format has two ways to work: `apply` for the editor's document, `browser` for an island.
 * Without `browser`, the control does nothing while the cursor is in an island.
 */
export interface TextFormat {
  label: string;
  icon: IconName;
  keys?: string;
  /** Tells whether it is on. Absent for what is never shown as on. */
  state?: Switch;
  /**
   * Only adds its steps to the chain. The caller runs it.
   */
  apply(chain: ChainedCommands): ChainedCommands;
  /** Absent for what exists in the user's own text alone. */
  browser?(isOn: boolean): BrowserCommand;
}

/**
 * `state` is also the name of the mark that is toggled, while the browser may call the same thing
 * otherwise: `strike` here is `strikeThrough` there.
 */
const mark = (state: Switch, label: string, icon: IconName, command: string, keys?: string): TextFormat => ({
  label,
  icon,
  state,
  ...(keys && { keys }),
  apply: (chain) => chain.toggleMark(state),
  browser: () => [command],
});

/**
 * The browser's `formatBlock` sets a block and doesn't toggle it, so `isOn` decides: for level 2
 * it is given `h2` when off, and `p` when on, which makes the heading a paragraph again.
 */
const heading = (level: 1 | 2): TextFormat => ({
  label: `Heading ${level}`,
  icon: `format-heading-${level}`,
  state: `h${level}`,
  apply: (chain) => chain.toggleHeading({ level }),
  browser: (isOn) => ['formatBlock', isOn ? 'p' : `h${level}`],
});

/**
 * With `align` null the attribute is cleared, and no `state` is set: left is what a block has
 * anyway, so its control is never shown as on.
 */
const alignment = (label: string, icon: IconName, align: TextAlign | null, command: string): TextFormat => ({
  label,
  icon,
  ...(align && { state: align === 'center' ? 'alignCenter' : 'alignRight' }),
  // Each call reaches blocks of one type only. A selection that holds a heading and paragraphs
  // needs both.
  apply: (chain) => chain.updateAttributes('paragraph', { align }).updateAttributes('heading', { align }),
  browser: () => [command],
});

/**
 * `satisfies` checks each entry but keeps the exact keys, so that asking for a format that isn't
 * here fails to compile.
 */
export const FORMATS = {
  bold: mark('bold', 'Bold', 'format-bold', 'bold', 'B'),
  italic: mark('italic', 'Italic', 'format-italic', 'italic', 'I'),
  underline: mark('underline', 'Underline', 'format-underline', 'underline', 'U'),
  strike: mark('strike', 'Strikethrough', 'format-strikethrough', 'strikeThrough'),
  code: { label: 'Code', icon: 'code', state: 'code', apply: (chain: ChainedCommands) => chain.toggleMark('code') },
  h1: heading(1),
  h2: heading(2),
  bulletList: {
    label: 'Bulleted list',
    icon: 'list-bullet',
    state: 'bulletList',
    apply: (chain) => chain.toggleBulletList(),
    browser: () => ['insertUnorderedList'],
  },
  orderedList: {
    label: 'Numbered list',
    icon: 'list-numbered',
    state: 'orderedList',
    apply: (chain) => chain.toggleOrderedList(),
    browser: () => ['insertOrderedList'],
  },
  blockquote: {
    label: 'Quote',
    icon: 'format-quote',
    state: 'blockquote',
    apply: (chain) => chain.toggleBlockquote(),
    // Within a quoted message it takes a line out of it, for an answer right there.
    browser: (isOn) => (isOn ? ['outdent'] : ['formatBlock', 'blockquote']),
  },
  alignLeft: alignment('Align left', 'align-start', null, 'justifyLeft'),
  alignCenter: alignment('Align centre', 'align-center', 'center', 'justifyCenter'),
  alignRight: alignment('Align right', 'align-end', 'right', 'justifyRight'),
} satisfies Record<string, TextFormat>;

/**
 * Null takes the colour away. There is no `state`, as the present colour is a value and not a
 * switch.
 */
export const colourFormat = (value: string | null): Pick<TextFormat, 'apply' | 'browser'> => ({
  apply: (chain) => (value ? chain.setMark('colour', { value }) : chain.unsetMark('colour')),
  browser: () => ['foreColor', value ?? 'inherit'],
});

export function textFormats(editor: Editor): FormatState {
  const { state } = editor;
  // Gives pairs such as `['bold', true]`, from which the object below is built.
  const isOn = (names: readonly Switch[]) => names.map((name) => [name, editor.isActive(name)]);
  return {
    ...NO_FORMATS,
    ...Object.fromEntries(isOn([...MARKS, ...BLOCKS])),
    h1: editor.isActive('heading', { level: 1 }),
    h2: editor.isActive('heading', { level: 2 }),
    alignCenter: editor.isActive({ align: 'center' }),
    alignRight: editor.isActive({ align: 'right' }),
    canUndo: undoDepth(state) > 0,
    canRedo: redoDepth(state) > 0,
    isInTable: editor.isActive('table'),
    colour: canonicalTextColour(editor.getAttributes('colour')['value'] as string | null),
  };
}

/**
 * The browser answers for the document's present selection, so this holds only while the cursor
 * stands in `island`. Links and quotes are looked for among the elements around the cursor
 * instead. Undo and redo come from the editor's history, which the islands share.
 */
export function islandFormats({ state }: Editor, island: IslandView): FormatState {
  const isOn = (command: string) => document.queryCommandState(command);
  // Names the block around the cursor by its tag. Any answer but `h1` or `h2` leaves both headings
  // off.
  const block = document.queryCommandValue('formatBlock');
  return {
    ...NO_FORMATS,
    bold: isOn('bold'),
    italic: isOn('italic'),
    underline: isOn('underline'),
    strike: isOn('strikeThrough'),
    link: island.closest('a') !== null,
    bulletList: isOn('insertUnorderedList'),
    orderedList: isOn('insertOrderedList'),
    blockquote: island.closest('blockquote') !== null,
    h1: block === 'h1',
    h2: block === 'h2',
    alignCenter: isOn('justifyCenter'),
    alignRight: isOn('justifyRight'),
    // What is being typed there becomes a step as soon as it is to be undone.
    canUndo: undoDepth(state) > 0 || island.isUnsettled,
    canRedo: redoDepth(state) > 0 && !island.isUnsettled,
    isInIsland: true,
    colour: canonicalTextColour(document.queryCommandValue('foreColor')),
  };
}
