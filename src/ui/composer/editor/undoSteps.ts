/** What ends a step of undo besides a pause: whoever deletes too much gets all of it back, with what they had just typed. */
import { Extension } from '@tiptap/core';
import { closeHistory } from '@tiptap/pm/history';

/** Whole words or lines, by a key. */
export const deletesWords = ({ inputType }: InputEvent): boolean => /^delete(Word|SoftLine|HardLine)/.test(inputType);

export const UndoSteps = Extension.create({
  name: 'undoSteps',
  dispatchTransaction({ transaction, next }) {
    const isChoice = transaction.selectionSet && !transaction.selection.empty;
    // An input method chooses parts of what is being typed.
    next(isChoice && !this.editor.view.composing ? closeHistory(transaction) : transaction);
  },
});
