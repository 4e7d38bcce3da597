/** The text of a letter that leaves without formats. */
import { useEffect, useImperativeHandle, useRef, type ChangeEvent, type RefCallback } from 'react';
import { moveFocus } from '../../focus.ts';
import { createAddedWords, type FollowWords } from './addedWords.ts';
import type { BodyEditor } from './ComposeBodyEditor.tsx';

export interface PlainTextBodyProps {
  ref?: RefCallback<BodyEditor>;
  initialText: string;
  /** Where the user goes on writing. */
  initialCursor: number;
  /** `text` is read when it is needed. */
  onChange(text: () => string): void;
  isEditable: boolean;
  isFirst?: boolean;
}

export function PlainTextBody(props: PlainTextBodyProps) {
  const { ref, initialText, initialCursor, onChange, isEditable, isFirst = false } = props;
  const fieldRef = useRef<HTMLTextAreaElement>(null);
  const addedWords = useRef(createAddedWords<string>(Object.is));
  // Runs again when either value changes, so a new `initialCursor` moves the cursor even while the
  // user is writing.
  useEffect(() => {
    const field = fieldRef.current!;
    field.setSelectionRange(initialCursor, initialCursor);
    if (isFirst) moveFocus(field);
  }, [isFirst, initialCursor]);
  const putFirst = (text: string, follow: FollowWords) => {
    const field = fieldRef.current!;
    const before = field.value;
    // An empty text, or one that begins with a line break, needs no gap. Otherwise "Dear" before
    // "Mine" gives "Dear\n\nMine", with the cursor at 4, behind the added words and before the
    // gap.
    const isApart = field.value === '' || field.value.startsWith('\n');
    moveFocus(field);
    field.setSelectionRange(0, 0);
    const added = isApart ? text : `${text}\n\n`;
    // No other way of writing into a field can be undone, and this one writes where the cursor is.
    if (document.activeElement === field) document.execCommand('insertText', false, added);
    else {
      field.setRangeText(added);
      // `setRangeText` fires no event, and without one `noteInput` would miss the change.
      field.dispatchEvent(new Event('input', { bubbles: true }));
    }
    field.setSelectionRange(text.length, text.length);
    addedWords.current.note(before, field.value, follow);
  };
  const latest = useRef(initialText);
  const noteInput = ({ target, nativeEvent }: ChangeEvent<HTMLTextAreaElement>) => {
    onChange(() => target.value);
    // Browsers name these steps "historyUndo" and "historyRedo". The event that `putFirst` makes
    // by hand has no `inputType`, hence the optional call.
    if ((nativeEvent as Partial<InputEvent>).inputType?.startsWith('history'))
      addedWords.current.noteStep(latest.current, target.value);
    // Must come after `noteStep`, which needs the text from before this step to tell which way it
    // went.
    latest.current = target.value;
  };
  // The first `putFirst` can serve for good, since it reads the field and the words through refs.
  useImperativeHandle(ref, () => ({ putFirst }), []);
  return (
    <textarea
      ref={fieldRef}
      className="plain-text-body"
      aria-label="Message body"
      dir="auto"
      defaultValue={initialText}
      readOnly={!isEditable}
      onChange={noteInput}
    />
  );
}
