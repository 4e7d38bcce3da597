/** The text of a letter that leaves without formats. */
import { useEffect, useImperativeHandle, useRef, type RefCallback } from 'react';
import type { BodyEditor } from './ComposeBodyEditor.tsx';

export interface PlainTextBodyProps {
  ref?: RefCallback<BodyEditor>;
  initialText: string;
  /** Where the user goes on writing. */
  initialCursor: number;
  /** `text` is read when it is needed. */
  onChange(text: () => string): void;
  isEditable: boolean;
  autoFocus?: boolean;
}

export function PlainTextBody(props: PlainTextBodyProps) {
  const { ref, initialText, initialCursor, onChange, isEditable, autoFocus = false } = props;
  const fieldRef = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    const field = fieldRef.current!;
    field.setSelectionRange(initialCursor, initialCursor);
    if (autoFocus) field.focus();
  }, [autoFocus, initialCursor]);
  const putFirst = (text: string) => {
    const field = fieldRef.current!;
    const isApart = field.value === '' || field.value.startsWith('\n');
    field.focus();
    field.setSelectionRange(0, 0);
    // No other way of writing into a field can be undone.
    document.execCommand('insertText', false, isApart ? text : `${text}\n\n`);
    field.setSelectionRange(text.length, text.length);
  };
  useImperativeHandle(ref, () => ({ putFirst }), []);
  return (
    <textarea
      ref={fieldRef}
      className="plain-text-body"
      aria-label="Message body"
      dir="auto"
      defaultValue={initialText}
      readOnly={!isEditable}
      onChange={({ target }) => onChange(() => target.value)}
    />
  );
}
