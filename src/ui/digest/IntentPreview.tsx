/** Shows a draft that the assistant has staged, as it is. It leaves only through the composer. */
import { useEffect, useRef, useState } from 'react';
import { isFilledText } from '../../../bridge/values.ts';
import { mailtoMode, requestCompose } from '../composer/composeBus.ts';
import { Button } from '../design/Button.tsx';
import { Dialog } from '../design/Dialog.tsx';
import { Spinner } from '../design/Spinner.tsx';

export interface StagedDraftView {
  to: string[];
  cc: string[];
  subject: string;
  /** Plain text. */
  bodyText: string;
}

/**
 * A failure is a value with its reason, so the sheet has one shape to draw whether the loader
 * reports a failure or throws.
 */
export type StagedDraftLoad = { ok: true; draft: StagedDraftView } | { ok: false; reason: string };
export type StagedDraftLoader = (draftId: string) => Promise<StagedDraftLoad>;

export interface IntentPreviewProps {
  /** What a later confirmation would be bound to. */
  operationId: string;
  /**
   * Null means that nothing was staged; the loader is then not called.
   */
  draftId: string | null;
  humanSummary: string;
  /** The same for as long as the sheet is open. */
  loadStagedDraft: StagedDraftLoader;
  onClose(): void;
}

export const STAGED_SEND_UNSUPPORTED_REASON =
  'Tavren Mail can only send a message it can show you in its own confirmation — open it in the composer to send';
/**
 * Shown when the compose request isn't taken. It says that nothing was sent, because the sheet
 * stays open and the user could otherwise wonder.
 */
export const NO_COMPOSER_HOST_REASON =
  'Tavren Mail couldn’t open the composer from here. Nothing was sent — close this and reply from the message itself.';
export const NO_STAGED_DRAFT_REASON = 'Tavren has not staged a draft for this item.';

/**
 * Turns whatever was thrown into text. An Error with a filled message gives that message, one with
 * a blank message gives “Error”, and a thrown string gives itself.
 */
const reasonOf = (error: unknown): string =>
  error instanceof Error && isFilledText(error.message) ? error.message : String(error);

/**
 * Asks for the draft when draftId or load changes. A loader created anew on each render would
 * therefore be asked again each time.
 */
function useStagedDraft(draftId: string | null, load: StagedDraftLoader): StagedDraftLoad | 'loading' {
  const [found, setFound] = useState<StagedDraftLoad | 'loading'>('loading');
  useEffect(() => {
    if (draftId === null) return undefined;
    // Belongs to this one run of the effect. The cleanup sets it to false, and an answer that
    // arrives after closing or after a change of draft is dropped.
    let isOpen = true;
    // The async wrapper turns a loader that throws at once into a rejected promise, so that the
    // catch below handles both kinds of failure.
    const read = async () => load(draftId);
    void read()
      .catch((error: unknown): StagedDraftLoad => ({ ok: false, reason: reasonOf(error) }))
      .then((answer) => isOpen && setFound(answer));
    return () => void (isOpen = false);
  }, [draftId, load]);
  // The missing draft is answered during render, without an effect, so its reason stands there
  // from the first render and no spinner flashes up.
  return draftId === null ? { ok: false, reason: NO_STAGED_DRAFT_REASON } : found;
}

/**
 * Shows the staged draft as plain text nodes, so tags in it appear as characters. The one way
 * onward is the composer; the sheet itself has no send.
 */
export function IntentPreview({ draftId, humanSummary, loadStagedDraft, onClose }: IntentPreviewProps) {
  const found = useStagedDraft(draftId, loadStagedDraft);
  const [hasNoComposer, setNoComposer] = useState(false);
  const cancelRef = useRef<HTMLButtonElement>(null);
  // Undefined both while loading and after a failure, so this one value decides whether the text
  // is drawn and whether the button works.
  const draft = found !== 'loading' && found.ok ? found.draft : undefined;

  // The sheet closes only if the request was taken. Otherwise it stays, because closing would look
  // as if the composer had opened.
  function openInComposer({ to, cc, subject, bodyText }: StagedDraftView): void {
    if (requestCompose(mailtoMode({ to, cc, bcc: [], subject, body: bodyText }))) onClose();
    else setNoComposer(true);
  }

  // Cancel is named as the initial focus, so the way out comes first and not the step onward. The
  // button's handler tests draft again because disabled tells the type checker nothing.
  return (
    <Dialog
      title={humanSummary}
      initialFocus={cancelRef}
      onClose={onClose}
      actions={
        <>
          <Button ref={cancelRef} look="quiet" onClick={onClose}>
            Cancel
          </Button>
          <Button look="primary" disabled={!draft} onClick={() => draft && openInComposer(draft)}>
            Open in composer
          </Button>
        </>
      }
    >
      {found === 'loading' && <Spinner label="Loading the draft" />}
      {found !== 'loading' && !found.ok && (
        <p role="status">
          <span>{found.reason}</span> The draft can’t be shown, so it can’t be sent.
        </p>
      )}
      {draft && (
        <div className="staged-draft">
          <dl>
            <dt>To</dt>
            <dd>{draft.to.join(', ')}</dd>
            {draft.cc.length > 0 && (
              <>
                <dt>Cc</dt>
                <dd>{draft.cc.join(', ')}</dd>
              </>
            )}
            <dt>Subject</dt>
            <dd dir="auto">{draft.subject}</dd>
            <dt>Message</dt>
            <dd className="staged-text" dir="auto">
              {draft.bodyText}
            </dd>
          </dl>
          <p>{STAGED_SEND_UNSUPPORTED_REASON}</p>
        </div>
      )}
      {hasNoComposer && <p role="alert">{NO_COMPOSER_HOST_REASON}</p>}
    </Dialog>
  );
}
