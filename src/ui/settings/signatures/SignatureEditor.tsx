/** Writes one signature. What is typed is stored by its Save button alone. */
import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { formatBytes } from '../../../shared/formatBytes.ts';
import { RichTextEditor } from '../../composer/editor/RichTextEditor.tsx';
import { Button } from '../../design/Button.tsx';
import { FeedbackLine, type Feedback } from '../../design/FeedbackLine.tsx';
import { useKeptFocus } from '../useKeptFocus.ts';
import { signatureDrafts, type SignatureDraft, type SignatureDraftStore } from './signatureDrafts.ts';
import { SIGNATURE_HTML_LIMIT, targetKey, type SigTarget } from './signatureTargets.ts';

/** In a signature a picture stands as Base64. Some room is left for the words around it. */
const LARGEST_LOGO = formatBytes(Math.floor((SIGNATURE_HTML_LIMIT * 0.95 * 3) / 4 / 10_240) * 10_240);

export interface SignatureEditorProps {
  target: SigTarget;
  drafts?: SignatureDraftStore;
}

/**
 * The result of useSyncExternalStore is dropped; it is there to render again whenever the store's
 * snapshot changes. The draft itself is then read by target. SignatureSettings calls this too, so
 * it and the editor see the same draft as long as both use the default store.
 */
export function useSignatureDraft(target: SigTarget, drafts: SignatureDraftStore = signatureDrafts): SignatureDraft {
  useSyncExternalStore(drafts.subscribe, drafts.snapshot);
  return drafts.draftAt(target);
}

/**
 * There is no default case, so under strict null checks a new phase does not compile until it has
 * its answer here.
 */
function feedbackOn({ phase, html, isSimplified }: SignatureDraft): Feedback | null {
  switch (phase) {
    case 'saved':
      // Saving an empty text is how a signature is removed, so it gets words of its own.
      if (!html) return { isFault: false, text: 'Signature removed.' };
      return {
        isFault: false,
        text: isSimplified
          ? 'Signature saved. Headings and code became plain words: signatures have neither.'
          : 'Signature saved.',
      };
    case 'error':
      return { isFault: true, text: 'This signature was not saved. What you wrote is still here; try again.' };
    case 'too_large':
      return {
        isFault: true,
        text: `This signature is too large to save. What you wrote is still here; use a logo of at most ${LARGEST_LOGO}.`,
      };
    // While saving, the busy button tells enough.
    case 'idle':
    case 'saving':
      return null;
  }
}

export function SignatureEditor({ target, drafts = signatureDrafts }: SignatureEditorProps) {
  const draft = useSignatureDraft(target, drafts);
  // A string stays equal between renders even if `target` is a new object with the same contents,
  // so the effect below does not run for each of them.
  const key = targetKey(target);
  // Only a cleanup: it tells the store which draft is being left, both when another target is
  // chosen and when the editor disappears. It holds the old key, not the new one.
  useEffect(() => () => drafts.leave(key), [drafts, key]);
  const actionsRef = useRef<HTMLDivElement>(null);
  // The Discard button vanishes once the draft is no longer dirty, even if it was the one just
  // clicked, so that change is what is watched.
  useKeptFocus(actionsRef, draft.isDirty);
  return (
    <div className="tavren-signature">
      <SignatureText key={`${key} ${draft.version}`} html={draft.html} onChange={(html) => drafts.type(target, html)} />
      <p className="tavren-field-note">{`A logo may have up to ${LARGEST_LOGO}, as PNG, JPEG, GIF or WebP.`}</p>
      <div ref={actionsRef} className="tavren-settings-actions">
        <Button
          // Really disabled, it would lose the focus by its own success.
          aria-disabled={!draft.isDirty || undefined}
          isBusy={draft.phase === 'saving'}
          onClick={() => void drafts.save(target)}
        >
          Save signature
        </Button>
        {draft.isDirty && draft.phase !== 'saving' && (
          <Button look="quiet" onClick={() => drafts.discard(target)}>
            Discard changes
          </Button>
        )}
        <FeedbackLine feedback={feedbackOn(draft)} />
      </div>
    </div>
  );
}

/** The editor reads its text when it appears, and owns it from then on. */
function SignatureText({ html, onChange }: { html: string; onChange(html: string): void }) {
  // useState ignores later values, so the html that comes back from typing does not reach the
  // editor. Another text gets in only by a new mount, for which SignatureEditor puts the target
  // and the draft's version into the `key`.
  const [initialHtml] = useState(html);
  return <RichTextEditor initialHtml={initialHtml} onChange={onChange} allowInlineImages ariaLabel="Signature" />;
}
