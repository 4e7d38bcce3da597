/** The text of a letter that leaves without formats. */
import { useEffect, useRef } from 'react';

export interface PlainTextBodyProps {
  initialText: string;
  /** `text` is read when it is needed. */
  onChange(text: () => string): void;
  isEditable: boolean;
  autoFocus?: boolean;
}

export function PlainTextBody({ initialText, onChange, isEditable, autoFocus = false }: PlainTextBodyProps) {
  const fieldRef = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    const field = fieldRef.current!;
    if (!autoFocus) return;
    field.focus();
    field.setSelectionRange(0, 0);
    field.scrollTop = 0;
  }, [autoFocus]);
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
