/** A text with its toolbar and its link field. What it is for is said by those who use it. */
import {
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
  type KeyboardEvent,
  type MouseEvent,
  type RefCallback,
} from 'react';
import { commandKey } from '../../../shared/commandKey.ts';
import { DirectionProvider } from '../../graphics/direction.tsx';
import { FormatBar, type FormatControl } from './FormatBar.tsx';
import { NO_FORMATS } from './formats.ts';
import { createLetterEditor, type LetterEditor, type LetterPictures, type TakenPicture } from './letterEditor.ts';
import { LinkField } from './LinkField.tsx';
import type { LinkPlace } from './links.ts';

export interface TextEditorProps {
  ref?: RefCallback<LetterEditor> | undefined;
  label: string;
  /** As it is at the beginning. Another text needs another editor. */
  initialHtml: string;
  controls: readonly (readonly FormatControl[])[];
  isEditable: boolean;
  /** The user goes on writing here. */
  isFirst?: boolean;
  /** Only for what the user did. */
  onChange(letter: LetterEditor): void;
  pictureOf(cid: string): Promise<string | null>;
  takePicture(file: File): Promise<TakenPicture>;
  /** Absent where nobody has to know of pictures before they are in the text. */
  bringPictures?: LetterPictures['bring'];
  onNotice(message: string): void;
}

const NO_LETTER = { subscribe: () => () => {}, snapshot: () => NO_FORMATS };

export function TextEditor(props: TextEditorProps) {
  const { label, initialHtml, controls, isEditable, isFirst = false } = props;
  const placeRef = useRef<HTMLDivElement>(null);
  const [letter, setLetter] = useState<LetterEditor | null>(null);
  const [linkPlace, setLinkPlace] = useState<LinkPlace | null>(null);
  const { subscribe, snapshot } = letter?.formats ?? NO_LETTER;
  const formats = useSyncExternalStore(subscribe, snapshot);

  const pictureOf = useEffectEvent(props.pictureOf);
  const takePicture = useEffectEvent(props.takePicture);
  const notice = useEffectEvent(props.onNotice);
  const bringOneByOne: LetterPictures['bring'] = async (files, bringIn) => {
    const refusals = new Set<string>();
    for (const file of files) refusals.add((await bringIn(file)) ?? '');
    notice([...refusals].filter(Boolean).join(' '));
  };
  const bringPictures = useEffectEvent(props.bringPictures ?? bringOneByOne);
  const changed = useEffectEvent(props.onChange);
  const begin = useEffectEvent((place: HTMLElement) => {
    const begun: LetterEditor = createLetterEditor({
      place,
      html: initialHtml,
      label,
      isEditable,
      pictures: {
        pictureOf: (cid) => pictureOf(cid),
        take: (file) => takePicture(file),
        bring: (files, bringIn) => bringPictures(files, bringIn),
      },
      onChange: () => changed(begun),
      onNotice: (message) => notice(message),
    });
    if (isFirst) begun.takeCursor();
    return begun;
  });

  useLayoutEffect(() => {
    const begun = begin(placeRef.current!);
    setLetter(begun);
    return () => begun.destroy();
  }, []);
  useEffect(() => letter?.setEditable(isEditable), [letter, isEditable]);
  useImperativeHandle<LetterEditor | null, LetterEditor | null>(props.ref, () => letter, [letter]);

  const openLink = () => letter && isEditable && setLinkPlace((open) => open ?? letter.link());
  const press = (event: KeyboardEvent) => {
    if (commandKey(event).toLowerCase() !== 'k' || !(event.ctrlKey || event.metaKey) || event.shiftKey || event.altKey)
      return;
    event.preventDefault();
    // The window's own use of the key.
    event.stopPropagation();
    openLink();
  };
  const followNoLink = (event: MouseEvent) => {
    if (event.nativeEvent.composedPath().some((node) => node instanceof HTMLAnchorElement)) event.preventDefault();
  };

  return (
    <div className="text-editor">
      {linkPlace && isEditable && <LinkField place={linkPlace} onClose={() => setLinkPlace(null)} />}
      {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- holds the text box */}
      <div ref={placeRef} className="letter-place" onKeyDown={press} onClick={followNoLink} onAuxClick={followNoLink} />
      {/* Drawn above the text. Whoever comes by the Tab key wants to write first. */}
      {/* The page of a letter begins at the left, and so do its buttons. */}
      <DirectionProvider dir="ltr">
        <FormatBar
          letter={letter}
          formats={formats}
          groups={controls}
          isDisabled={!isEditable}
          isLinking={linkPlace !== null}
          onLink={openLink}
        />
      </DirectionProvider>
    </div>
  );
}
