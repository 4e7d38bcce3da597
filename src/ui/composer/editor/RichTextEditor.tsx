/** A formatted text of its own, such as a signature. Its pictures lie in the markup itself. */
import { useState } from 'react';
import { FieldNote } from '../../design/Field.tsx';
import type { FormatControl } from './FormatBar.tsx';
import type { TakenPicture } from './letterEditor.ts';
import { cleanPasted } from './pasted.ts';
import { TextEditor } from './TextEditor.tsx';

export interface RichTextEditorProps {
  initialHtml: string;
  /** Only for what the user did. */
  onChange(html: string): void;
  allowInlineImages?: boolean;
  ariaLabel?: string;
  isDisabled?: boolean;
}

const WITHOUT_PICTURES: FormatControl[][] = [
  ['bold', 'italic', 'strike', 'code'],
  ['h1', 'h2', 'bulletList', 'orderedList', 'blockquote'],
  ['link'],
  ['undo', 'redo'],
];
/** A text with pictures is a signature, which keeps neither large headings nor code. */
const WITH_PICTURES: FormatControl[][] = [
  ['bold', 'italic', 'strike'],
  ['bulletList', 'orderedList', 'blockquote'],
  ['link', 'picture'],
  ['undo', 'redo'],
];

const NO_PICTURE = async () => null;

function readPicture(file: File): Promise<TakenPicture> {
  return new Promise((resolve) => {
    const reader = new FileReader();
    reader.addEventListener('load', () => resolve({ ok: true, src: reader.result as string }));
    reader.addEventListener('error', () => resolve({ ok: false, message: `“${file.name}” couldn’t be read.` }));
    reader.readAsDataURL(file);
  });
}

const refusePicture = async (): Promise<TakenPicture> => ({ ok: false, message: 'This text can’t hold pictures.' });

export function RichTextEditor({
  initialHtml,
  onChange,
  allowInlineImages = false,
  ariaLabel = 'Text',
  isDisabled = false,
}: RichTextEditorProps) {
  const [notice, setNotice] = useState('');
  // A picture that lies elsewhere would tell its owner who reads the text.
  const [ownHtml] = useState(() => cleanPasted(initialHtml, () => false).html);
  return (
    <div className="rich-text">
      <TextEditor
        label={ariaLabel}
        initialHtml={ownHtml}
        controls={allowInlineImages ? WITH_PICTURES : WITHOUT_PICTURES}
        isEditable={!isDisabled}
        onChange={(letter) => {
          setNotice('');
          onChange(letter.html());
        }}
        pictureOf={NO_PICTURE}
        takePicture={allowInlineImages ? readPicture : refusePicture}
        onNotice={setNotice}
      />
      <FieldNote id="rich-text-notice" error={notice} />
    </div>
  );
}
