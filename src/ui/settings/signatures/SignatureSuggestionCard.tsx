/** Offers the signature that the user already writes below letters. It is taken over by a click of the user's alone. */
import { useEffect, useRef, useState } from 'react';
import {
  suggestSignature,
  type SignatureSuggestion,
  type SuggestSignatureResult,
} from '../../../data/render/signatureSuggestion.ts';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { Button } from '../../design/Button.tsx';
import { FeedbackLine, type Feedback } from '../../design/FeedbackLine.tsx';
import { Spinner } from '../../design/Spinner.tsx';
import { useClaudeAccount } from '../../assistant/claudeAccount.ts';
import { useKeptFocus } from '../useKeptFocus.ts';
import { readSentSamples } from './sentSamples.ts';
import { bareAddress, type SigTarget } from './signatureTargets.ts';

/**
 * A result exists only in 'done', and it may be one without a suggestion. That differs from
 * 'idle', where nothing has been looked for.
 */
type Run = { kind: 'idle' } | { kind: 'looking' } | { kind: 'done'; result: SuggestSignatureResult };

export interface SignatureSuggestionCardProps {
  /** Whose sent mail is looked through. */
  account: AccountSummary;
  target: SigTarget;
  /** The user has written one, stored or not. */
  hasSignature: boolean;
  /**
   * Called with the html of the suggestion, after the card has gone back to 'idle'.
   */
  onApply(html: string): void;
}

/**
 * Gathers what suggestSignature needs: a reader for sent mail, a name if one is known, and Claude
 * only if it is connected. The conditional spreads leave a key out altogether instead of setting
 * it to undefined.
 */
function suggestFor(account: AccountSummary, target: SigTarget, isClaudeConnected: boolean) {
  const { accountId, sendAsIdentities, importedDisplayName } = account;
  const address = target.kind === 'identity' ? target.address : undefined;
  // For an address, its own identity; for a mailbox or the default, the identity marked as
  // default. Both sides go through bareAddress, so that differences in notation do not prevent a
  // match.
  const sender =
    address === undefined
      ? sendAsIdentities.find(({ isDefault }) => isDefault)
      : sendAsIdentities.find((identity) => bareAddress(identity.address) === bareAddress(address));
  // Only a missing name gives way to the imported one. An empty `displayName` is kept by `??` and
  // then fails the check below, so no name is passed on.
  const accountDisplayName = sender?.displayName ?? importedDisplayName;
  return suggestSignature(
    {
      // suggestSignature chooses the limit; readSentSamples decides whether the letters come from
      // this computer or from the cloud.
      getSentSamples: ({ limit }) => readSentSamples(getBridge().live, account, limit),
      ...(accountDisplayName && { accountDisplayName }),
      ...(isClaudeConnected && { aiComplete: getBridge().claude.aiComplete }),
    },
    { accountId, ...(address && { fromAddress: address }) },
  );
}

export function SignatureSuggestionCard({ account, target, hasSignature, onApply }: SignatureSuggestionCardProps) {
  const { status, loading } = useClaudeAccount();
  const [run, setRun] = useState<Run>({ kind: 'idle' });
  /** Only the run that was begun last may say anything. */
  const latest = useRef(0);
  // On unmounting, the number moves on, so an answer still under way is dropped. SignatureSettings
  // keys this card by target, so choosing another one ends a run in this way too.
  useEffect(
    () => () => {
      latest.current++;
    },
    [],
  );

  // Serves Cancel, Discard and Apply alike. The work under way is not aborted; its answer just no
  // longer counts.
  const stop = () => {
    latest.current++;
    setRun({ kind: 'idle' });
  };
  const look = async () => {
    // A first run takes 1, Cancel makes it 2, and a second run takes 3. When the first one
    // answers, 1 is not 3 and its result is ignored; the second one's is shown.
    const turn = ++latest.current;
    setRun({ kind: 'looking' });
    // The connection counts as it was at the click; a change during the run does not affect it.
    const result = await suggestFor(account, target, status.state === 'present');
    if (turn === latest.current) setRun({ kind: 'done', result });
  };

  // Undefined while idle or looking. The button therefore returns both before a run and after one
  // that found nothing, with the Claude note or the feedback beside it.
  const result = run.kind === 'done' ? run.result : undefined;
  const suggestion = result?.suggestion;
  const placeRef = useRef<HTMLDivElement>(null);
  // With each change of kind the buttons in this place are replaced, and the focused one may be
  // among them.
  useKeptFocus(placeRef, run.kind);

  return (
    <div ref={placeRef} className="tavren-signature-part">
      {run.kind === 'looking' ? (
        <div className="tavren-settings-actions">
          <Spinner />
          <span role="status">Looking through your sent mail…</span>
          <Button look="quiet" onClick={stop}>
            Cancel
          </Button>
        </div>
      ) : suggestion ? (
        <FoundSignature
          suggestion={suggestion}
          address={suggestion.scopedToIdentity && target.kind === 'identity' ? target.address : undefined}
          applyLabel={hasSignature ? 'Replace my signature' : 'Apply'}
          onApply={() => {
            // Ends the run first, so the card closes; `suggestion` is still held by this render
            // and can be handed on.
            stop();
            onApply(suggestion.html);
          }}
          onDiscard={stop}
        />
      ) : (
        <>
          <div className="tavren-settings-actions">
            <Button icon="suggestion" onClick={() => void look()}>
              {hasSignature ? 'Suggest a replacement from my sent mail' : 'Suggest from my sent mail'}
            </Button>
          </div>
          {result ? (
            <FeedbackLine feedback={feedbackOn(result)} />
          ) : (
            !loading && <p className="tavren-field-note">{claudeNote(status.state)}</p>
          )}
        </>
      )}
    </div>
  );
}

/**
 * Called only when there is no suggestion. Finding none is an ordinary outcome, and only a
 * `failure` is shown as a fault. Its reason stands inside a sentence, so it should be a clause
 * without a full stop, like those that sentSamples throws.
 */
const feedbackOn = ({ failure }: SuggestSignatureResult): Feedback =>
  failure
    ? { isFault: true, text: `No signature could be looked for: ${failure.reason}.` }
    : { isFault: false, text: 'No signature could be found in your sent mail.' };

/**
 * 'present' is also the condition under which `look` hands Claude over, so the two have to change
 * together, or the note would tell the user something untrue about where the mail goes.
 */
function claudeNote(state: 'absent' | 'present' | 'expired'): string {
  if (state === 'present') {
    return 'Your Claude account is connected. It is sent the last lines of up to three of your sent messages.';
  }
  const reason = state === 'expired' ? 'Your Claude account needs a new sign-in' : 'No Claude account is connected';
  return `${reason}, so your mail is looked through on this computer alone.`;
}

interface FoundSignatureProps {
  suggestion: SignatureSuggestion;
  /**
   * Set only when the suggestion was scoped to the chosen address; otherwise the heading names
   * none.
   */
  address: string | undefined;
  applyLabel: string;
  onApply(): void;
  onDiscard(): void;
}

/**
 * Shows the plain `text`, while applying hands over the `html`. The negative tabIndex lets a
 * script focus the group without making it a stop for the Tab key.
 */
function FoundSignature({ suggestion, address, applyLabel, onApply, onDiscard }: FoundSignatureProps) {
  return (
    <div
      className="tavren-signature-part tavren-signature-found"
      role="group"
      aria-label="Suggested signature"
      tabIndex={-1}
    >
      <p className="tavren-field-note" role="status">{`Found in your sent mail${address ? ` for ${address}` : ''}`}</p>
      <p className="tavren-signature-preview" dir="auto">
        {suggestion.text}
      </p>
      <div className="tavren-settings-actions">
        <Button onClick={onApply}>{applyLabel}</Button>
        <Button look="quiet" onClick={onDiscard}>
          Discard
        </Button>
      </div>
    </div>
  );
}
