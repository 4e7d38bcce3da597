/** What stands in the event composer, also once something else has taken its place. */
import { useLayoutEffect, useState } from 'react';
import { wholeDraft, type ComposerDraft, type InitialDraft } from './composerDraft.ts';
import { laidOverNewest, withAllDay, type MergedField } from './draftChanges.ts';

interface Fields {
  initial: InitialDraft;
  base: ComposerDraft;
  draft: ComposerDraft;
  /** The hours for a whole day that is to have some. */
  timed: ComposerDraft;
  disputed: MergedField[];
}

/** Outlives the composer, which goes on from it when it is opened again. */
export interface WrittenFields {
  fields?: Fields;
}

function fieldsOf(initial: InitialDraft): Fields {
  const base = wholeDraft(initial);
  const timed = base.allDay ? wholeDraft({ accountId: '', zone: base.zone }) : base;
  return { initial, base, draft: base, timed, disputed: [] };
}

/** Whether anything would be missed. */
export function isBegun({ fields }: WrittenFields): boolean {
  if (!fields) return false;
  const { base, draft } = fields;
  const names = Object.keys(draft) as (keyof ComposerDraft)[];
  return names.some((name) => name !== 'accountId' && draft[name] !== base[name]);
}

export function useComposerDraft(initial: InitialDraft, isLocked: boolean, written: WrittenFields = {}) {
  const [state, setState] = useState(() => written.fields ?? fieldsOf(initial));
  useLayoutEffect(() => void (written.fields = state), [written, state]);
  if (initial !== state.initial) {
    const base = wholeDraft(initial);
    setState({ ...state, initial, base, ...laidOverNewest(state.draft, state.base, base) });
  }

  // What is being saved is what stands there.
  const change = (next: (draft: ComposerDraft) => ComposerDraft) => {
    if (isLocked) return;
    const withChange = (before: Fields): Fields => ({ ...before, draft: next(before.draft) });
    setState(withChange);
    // A composer that goes away hears of its last words, and draws them no more.
    if (written.fields) written.fields = withChange(written.fields);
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
