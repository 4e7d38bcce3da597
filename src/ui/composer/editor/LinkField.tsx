/** Asks for the address of a link, above the text that it belongs to. */
import { useId, useState, type KeyboardEvent } from 'react';
import { IconButton } from '../../design/Button.tsx';
import { FieldNote, useMarkedOnce } from '../../design/Field.tsx';
import type { LinkPlace } from './links.ts';
import { moveFocus } from '../../focus.ts';
import { readLinkValue } from './linkValue.ts';

/**
 * The typed text stays in this component until it is applied. A refused text reaches neither
 * `place` nor `onClose`, so the field stays open with its fault.
 */
export function LinkField({ place, onClose }: { place: LinkPlace; onClose(): void }) {
  const [value, setValue] = useState(place.href);
  const [fault, setFault] = useState('');
  const noteId = useId();
  const mark = useMarkedOnce();

  const cancel = () => {
    onClose();
    place.leave();
  };
  const apply = (text: string) => {
    const link = readLinkValue(text);
    if (link.kind === 'refused') return setFault(link.message);
    onClose();
    place.set(link.kind === 'link' ? link.href : null, text.trim());
  };
  const press = (event: KeyboardEvent) => {
    // Enter counts only in the input. On a button it has to press that button, or Enter on Cancel
    // would apply the link.
    const isOwn = event.key === 'Escape' || (event.key === 'Enter' && event.target instanceof HTMLInputElement);
    if (!isOwn) return;
    event.preventDefault();
    // The composer would close as well.
    event.stopPropagation();
    if (event.key === 'Escape') cancel();
    else apply(value);
  };

  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the keys of the fields in it
    <div className="link-field" role="group" aria-label="Insert link" onKeyDown={press}>
      <input
        className="tavren-input"
        aria-label="Link URL"
        aria-describedby={fault ? noteId : undefined}
        aria-invalid={fault ? true : undefined}
        placeholder="https://example.com or name@example.com"
        dir="ltr"
        spellCheck={false}
        ref={moveFocus}
        onFocus={mark}
        value={value}
        onChange={(event) => {
          setValue(event.target.value);
          // The fault belongs to the text that was refused, so the first change to it also lifts
          // the invalid mark.
          setFault('');
        }}
      />
      <IconButton icon="accept" label="Apply link" size="small" onClick={() => apply(value)} />
      {place.href && <IconButton icon="unlink" label="Remove link" size="small" onClick={() => apply('')} />}
      <IconButton icon="close" label="Cancel" size="small" onClick={cancel} />
      <FieldNote id={noteId} error={fault} />
    </div>
  );
}
