/** What stands in the event composer while it is open. */
import { useState } from 'react';
import { wholeDraft, type ComposerDraft, type InitialDraft } from './composerDraft.ts';
import { laidOverNewest, withAllDay, type MergedField } from './draftChanges.ts';

export function useComposerDraft(initial: InitialDraft, isLocked: boolean) {
  const [state, setState] = useState(() => {
    const base = wholeDraft(initial);
    /** The hours for a whole day that is to have some. */
    const timed = base.allDay ? wholeDraft({ accountId: '', zone: base.zone }) : base;
    return { initial, base, draft: base, timed, disputed: [] as MergedField[] };
  });
  if (initial !== state.initial) {
    const base = wholeDraft(initial);
    setState({ ...state, initial, base, ...laidOverNewest(state.draft, state.base, base) });
  }

  // What is being saved is what stands there.
  const change = (next: (draft: ComposerDraft) => ComposerDraft) => {
    if (!isLocked) setState((before) => ({ ...before, draft: next(before.draft) }));
  };
  return {
    /** What the event was before the user changed it. */
    base: state.base,
    draft: state.draft,
    disputed: state.disputed,
    change,
    set: (fields: Partial<ComposerDraft>): void => change((draft) => ({ ...draft, ...fields })),
    setAllDay(allDay: boolean): void {
      if (allDay && !isLocked) setState((before) => ({ ...before, timed: before.draft }));
      change((draft) => withAllDay(draft, allDay, state.timed));
    },
  };
}

export type ComposerFields = ReturnType<typeof useComposerDraft>;
