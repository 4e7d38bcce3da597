/** The text of a letter, with everything that its recipients can be expected to see as it was written. */
import type { RefCallback } from 'react';
import type { FollowWords } from './addedWords.ts';
import type { FormatControl } from './FormatBar.tsx';
import type { LetterPictures } from './letterEditor.ts';
import { TextEditor } from './TextEditor.tsx';

export interface BodyText {
  /** Pictures as `cid:`, the quote and the signature as they are. Computed when asked. */
  html(): string;
  isEmpty: boolean;
}

/** What others may have the text's editor do. */
export interface BodyEditor {
  /** In front of all else, as a change that can be undone, with the cursor behind it. */
  putFirst(text: string, follow: FollowWords): void;
}

export interface ComposeBodyEditorProps {
  ref?: RefCallback<BodyEditor>;
  initialHtml: string;
  /** Another one puts the present `initialHtml` into a new editor. */
  resetKey: string | number;
  /** Only for what the user did: never for the editor's own tidying at the start. */
  onChange(body: BodyText): void;
  isEditable: boolean;
  isFirst?: boolean;
  /** A `data:` address for a picture in the text, or null. */
  pictureOf(cid: string): Promise<string | null>;
  /** Takes in a picture that was pasted or chosen, and answers its Content-ID or the sentence that says why not. */
  takePicture(file: File): Promise<{ ok: true; cid: string } | { ok: false; message: string }>;
  /** Has them taken in one after another. */
  bringPictures?: LetterPictures['bring'];
  onNotice(message: string): void;
}

const CONTROLS: FormatControl[][] = [
  ['bold', 'italic', 'underline', 'strike', 'colour'],
  ['h1', 'h2', 'bulletList', 'orderedList', 'blockquote'],
  ['alignLeft', 'alignCenter', 'alignRight'],
  ['link', 'picture', 'table'],
  ['undo', 'redo'],
];

export function ComposeBodyEditor({ resetKey, onChange, takePicture, ...rest }: ComposeBodyEditorProps) {
  return (
    <TextEditor
      key={resetKey}
      {...rest}
      label="Message body"
      controls={CONTROLS}
      onChange={(letter) => onChange({ html: letter.html, isEmpty: letter.isEmpty() })}
      takePicture={async (file) => {
        const taken = await takePicture(file);
        return taken.ok ? { ok: true, src: `cid:${taken.cid}` } : taken;
      }}
    />
  );
}
