/** What stands in the event composer while it is open. */
import { useState } from 'react';
import type { ComposerDraft } from './composerDraft.ts';
import { laidOverNewest, withAllDay, type MergedField } from './draftChanges.ts';
import { defaultEndLocal, defaultStartLocal } from './localMoments.ts';

/** What a new event or a change begins with; at least the calendar it belongs to. */
export type InitialDraft = Pick<ComposerDraft, 'accountId'> & Partial<ComposerDraft>;

const wholeDraft = (initial: InitialDraft): ComposerDraft => ({
  title: '',
  location: '',
  notes: '',
  startLocal: defaultStartLocal(initial.zone),
  endLocal: defaultEndLocal(initial.zone),
  allDay: false,
  attendeesText: '',
  ...initial,
});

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
