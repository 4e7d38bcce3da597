/** Whether mail is also found by what it means, and how far that is. All of it is what the main process answers. */
import { useState, useSyncExternalStore } from 'react';
import type { SemanticSearchState } from '../../../bridge/settings.ts';
import { getBridge } from '../bridge/bridge.ts';
import { createPolled } from '../createPolled.ts';
import { Switch } from '../design/Choice.tsx';
import { FeedbackLine, type Feedback } from '../design/FeedbackLine.tsx';
import { deviceNoun } from '../deviceNoun.ts';
import { settingsStore, useSettings } from '../settingsStore.ts';
import { shownFailure } from '../shownFailure.ts';

/**
 * Turns search by meaning on and off and tells how far the reading of mail has come. A poll asks
 * the bridge for the state every second; each answer is turned into one line of text, with a
 * reason where something failed. Turning the switch puts the answer of that call into the same
 * polled state, so the line follows without waiting for the next look. The shared settings are
 * then read again, because other sections draw from them.
 */
const LOOK_EVERY_MS = 1000;
const numberText = new Intl.NumberFormat();

interface Standing {
  text: string;
  /** In the words of whatever failed. */
  reason?: string | undefined;
  /** It changes every second: who listens is told when that is over. */
  isCounting?: true;
}

/**
 * The order of the cases matters: the first that fits wins. Off says nothing, a missing model
 * outweighs any other error, and an error outweighs progress, so a count is never shown while
 * lastError is set.
 */
function standingOf({
  enabled,
  modelStatus,
  modelSizeBytes,
  lastError,
  indexing,
}: SemanticSearchState): Standing | null {
  if (!enabled) return null;
  if (modelStatus === 'model_unavailable') {
    // A size that is known means there is a model that failed to load; without a size, there is
    // none in this copy.
    const why =
      modelSizeBytes === undefined
        ? 'This copy of Tavren Mail has no model for it'
        : 'The model for it could not be loaded';
    return { text: `${why}, so the assistant searches by words.`, reason: lastError };
  }
  if (lastError !== undefined) {
    return { text: 'Some mail can’t be added now, so the assistant finds it by its words only.', reason: lastError };
  }
  if (modelStatus === 'unloaded') return { text: 'Getting ready…' };
  if (!indexing.active) return { text: 'Ready. New mail is added by itself.' };
  // Before the first message is done there is no number, so nobody reads "0 messages done". From 1
  // on the count is shown, and marked so that screen readers don't announce each step.
  if (indexing.indexed === 0) return { text: 'Reading your mail…' };
  const messages = indexing.indexed === 1 ? 'message' : 'messages';
  return { text: `Reading your mail: ${numberText.format(indexing.indexed)} ${messages} done.`, isCounting: true };
}

export function MeaningSearch() {
  const { semanticSearch } = getBridge().settings;
  const { settings } = useSettings();
  // Made inside useState so that one poll lasts as long as the component; made on each drawing, it
  // would be subscribed to anew each time. A failed look becomes null: the line goes away, and the
  // switch falls back to the stored setting.
  const [polled] = useState(() => createPolled(() => semanticSearch.getStatus().catch(() => null), LOOK_EVERY_MS));
  const state = useSyncExternalStore(polled.subscribe, polled.snapshot);
  const [failure, setFailure] = useState<Feedback | null>(null);

  async function change(isOn: boolean): Promise<void> {
    setFailure(null);
    try {
      polled.set(await (isOn ? semanticSearch.enable() : semanticSearch.disable()));
    } catch (error) {
      const reason = shownFailure(error, 'no reason was given');
      setFailure({ isFault: true, text: `It could not be turned ${isOn ? 'on' : 'off'}: ${reason}` });
    }
    // Runs after a failure too, since the stored setting may differ from what the switch was asked
    // for.
    void settingsStore.readAgain();
  }

  const standing = state ? standingOf(state) : null;
  return (
    <div className="tavren-meaning-search">
      <Switch
        label="Search by meaning"
        hint={`The assistant also finds mail that says the same in other words. The search box and other programs go by the words themselves. All of this happens on ${deviceNoun()}.`}
        isChecked={state?.enabled ?? settings.semanticSearch}
        onChange={change}
      />
      {standing && (
        <p role="status" aria-live={standing.isCounting ? 'off' : 'polite'}>
          {standing.text}
        </p>
      )}
      {standing?.reason !== undefined && <p className="tavren-field-note">{standing.reason}</p>}
      <FeedbackLine feedback={failure} />
    </div>
  );
}
