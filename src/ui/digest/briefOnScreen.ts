import { createStore } from '../createStore.ts';
import type { BriefModel, BriefState } from './brief.ts';

const IN_USE = '.brief-section:is(:hover, :focus-within)';

/** A brief that comes by itself takes no card from under the pointer: it waits to be asked for while somebody is at the old one. */
export function createBriefOnScreen(model: BriefModel) {
  const { snapshot, subscribe, set } = createStore({ state: model.current(), hasNewer: false });
  function show(next: BriefState): void {
    const { state } = snapshot();
    const isSame = next.status === 'ready' && state.status === 'ready' && next.brief === state.brief;
    const waits = state.status === 'ready' && !isSame && document.querySelector(IN_USE) !== null;
    set(waits ? { state, hasNewer: true } : { state: next, hasNewer: false });
  }
  return {
    snapshot,
    subscribe,
    attend: () => model.subscribe(show),
    showNewest: () => set({ state: model.current(), hasNewer: false }),
  };
}
