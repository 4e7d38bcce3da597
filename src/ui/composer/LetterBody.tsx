/** The text of the open letter in the editor that fits its format. It is drawn anew only when another text is put into it. */
import { useState } from 'react';
import type { ComposerSession } from './composerSession.ts';
import { ComposeBodyEditor } from './editor/ComposeBodyEditor.tsx';
import { openPlainLetter } from './editor/ownWords.ts';
import { PlainTextBody } from './editor/PlainTextBody.tsx';
import { typedTextToHtml } from './model/plainText.ts';

export interface LetterBodyProps {
  session: ComposerSession;
  isPlain: boolean;
  isEditable: boolean;
  /** The caret stands in the text from the start. */
  isFirst: boolean;
}

export function LetterBody({ session, isPlain, isEditable, isFirst }: LetterBodyProps) {
  const [initialHtml] = useState(() => session.letter().bodyHtml);
  const [plain] = useState(() => (isPlain ? openPlainLetter(initialHtml, session.signature()) : null));
  const [isFocused] = useState(isFirst);
  if (!plain) {
    return (
      <ComposeBodyEditor
        ref={session.showIn}
        initialHtml={initialHtml}
        resetKey=""
        isEditable={isEditable}
        isFirst={isFocused}
        onChange={session.writeBody}
        pictureOf={session.pictureOf}
        takePicture={session.takePicture}
        bringPictures={session.bring}
        onNotice={session.sayOfFiles}
      />
    );
  }
  return (
    <>
      <p className="composer-note">This message leaves as plain text only, without formatting or pictures.</p>
      <PlainTextBody
        ref={session.showIn}
        initialText={plain.text}
        initialCursor={plain.cursor}
        isEditable={isEditable}
        isFirst={isFocused}
        onChange={(text) => session.writeBody({ html: () => typedTextToHtml(text()), isEmpty: text().trim() === '' })}
      />
    </>
  );
}
