/** What the assistant makes of a request. It stands below the results, which it never holds back. */
import { Command } from 'cmdk';
import { useEffect, useState } from 'react';
import { getBridge } from '../bridge/bridge.ts';
import { Spinner } from '../design/Spinner.tsx';
import { ChoiceRow } from './CommandRows.tsx';
import { interpretErrorMessage, type InterpretState } from './interpret.ts';

export interface InterpretAreaProps {
  state: InterpretState;
  /** Whether what the assistant proposes could be carried out. */
  canCommitActions: boolean;
}

/**
 * Each status gives one short notice or nothing. The area only reports: it has no button and
 * starts nothing itself.
 */
export function InterpretArea({ state, canCommitActions }: InterpretAreaProps) {
  switch (state.status) {
    case 'idle':
      return null;
    case 'interpreting':
      return (
        <div className="command-interpret" role="status">
          <Spinner />
          <p>
            <span>Tavren is thinking…</span> <small>The instant results above are ready now.</small>
          </p>
        </div>
      );
    case 'answer':
      return (
        <div className="command-interpret" role="status">
          <p>
            {state.text} <small>{`Confidence: ${state.confidence}`}</small>
          </p>
        </div>
      );
    // Only the summary of the proposal is shown. `canCommitActions` chooses the sentence below it
    // and the `data-action-gated` attribute, nothing more.
    case 'previewed':
      return (
        <div className="command-interpret" role="status" data-action-gated={!canCommitActions}>
          <p>
            <span>{state.response.preview.humanSummary}</span>{' '}
            <small>
              {canCommitActions
                ? 'Review & confirm in Cockpit before anything runs'
                : 'Connected actions are confirmed in Cockpit. Nothing has been done.'}
            </small>
          </p>
        </div>
      );
    // Threads that were found appear as rows through `InterpretedThreads`, so only an empty result
    // needs words here.
    case 'search':
      return state.threadIds.length > 0 ? null : (
        <p className="command-interpret" role="status">
          Tavren found no matching threads.
        </p>
      );
    case 'error':
      return (
        <p className="command-interpret" role="status">
          {interpretErrorMessage(state.error)}
        </p>
      );
  }
}

export interface InterpretedThreadsProps {
  threadIds: readonly string[];
  /**
   * Null or undefined means the subject isn't known here and the fetched one is used. An empty
   * string counts as known: the row then reads "Conversation" without a look at the fetched
   * subjects.
   */
  subjectOf(threadId: string): string | null | undefined;
  onOpen(threadId: string): void;
}

/** Most of what is asked for lies in other folders than the one that is open. */
function useSubjectsElsewhere(threadIds: readonly string[]): ReadonlyMap<string, string> {
  // Grows by one entry per answer and keeps the entries of earlier lists, which do no harm because
  // rows look up by thread id.
  const [subjects, setSubjects] = useState<ReadonlyMap<string, string>>(new Map());
  useEffect(() => {
    // Belongs to one run of the effect. Answers that arrive after the list has changed or the
    // component has gone find it false and are dropped.
    let isShown = true;
    for (const threadId of threadIds) {
      getBridge()
        .live.getThread({ threadId })
        .then((header) => {
          // The answers come in any order, so each builds on the latest map through the updater; a
          // map captured by the effect would lose the others. The copy is needed because React
          // skips a render when the state is the same object. A missing header adds no entry, a
          // missing subject adds "".
          if (isShown && header) setSubjects((known) => new Map(known).set(threadId, header.subject ?? ''));
        })
        // It can be opened without its name.
        .catch(() => {});
    }
    // `void` keeps the cleanup from returning the assigned value. The effect depends on the
    // array's identity, so a caller that builds a new array for each render would request every
    // thread again each time.
    return () => void (isShown = false);
  }, [threadIds]);
  return subjects;
}

/** Part of the list, so that the keys that choose there reach it. */
export function InterpretedThreads({ threadIds, subjectOf, onOpen }: InterpretedThreadsProps) {
  // Must stay above the early return: React needs the same hooks to run in every render, also when
  // the list is empty.
  const elsewhere = useSubjectsElsewhere(threadIds);
  if (threadIds.length === 0) return null;
  return (
    <Command.Group heading="Found by Tavren">
      {threadIds.map((threadId) => (
        <ChoiceRow
          key={threadId}
          value={`interpreted:${threadId}`}
          glyph="icon:thread"
          data-interpret-thread={threadId}
          onChoose={() => onOpen(threadId)}
        >
          {(subjectOf(threadId) ?? elsewhere.get(threadId)) || 'Conversation'}
        </ChoiceRow>
      ))}
    </Command.Group>
  );
}
