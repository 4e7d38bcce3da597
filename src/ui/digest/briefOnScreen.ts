import { createStore } from '../createStore.ts';
import type { BriefModel, BriefState } from './brief.ts';

const IN_USE = '.brief-section:is(:hover, :focus-within)';
const LOOK_AGAIN_MS = 300;
/** Whoever points at an event reads it first, and clicks then. */
const POINTER_RESTS_MS = 5000;

/** In a narrow window the day stands below the brief, whose height decides where. */
function isDayPointedAt(): boolean {
  const day = document.querySelector('.digest > aside:hover');
  const brief = day?.parentElement?.querySelector(':scope > .brief');
  return !!day && !!brief && day.getBoundingClientRect().top >= brief.getBoundingClientRect().bottom;
}

/** A brief that comes by itself takes no card from under the pointer: it waits to be asked for while somebody is at the old one. */
export function createBriefOnScreen(model: BriefModel) {
  const { snapshot, subscribe, set } = createStore({ state: model.current(), hasNewer: false });
  let waiting: ReturnType<typeof setTimeout> | undefined;

  function show(next: BriefState, waitedMs = 0): void {
    clearTimeout(waiting);
    const { state } = snapshot();
    const isFirst = state.status === 'loading' && next.status !== 'loading';
    if (isFirst && waitedMs < POINTER_RESTS_MS && isDayPointedAt()) {
      waiting = setTimeout(() => show(next, waitedMs + LOOK_AGAIN_MS), LOOK_AGAIN_MS);
      return;
    }
    const isSame =
      next.status === 'ready' && state.status === 'ready' && JSON.stringify(next.brief) === JSON.stringify(state.brief);
    const waits = state.status === 'ready' && !isSame && (document.querySelector(IN_USE) !== null || isDayPointedAt());
    set(waits ? { state, hasNewer: true } : { state: next, hasNewer: false });
  }
  return {
    snapshot,
    subscribe,
    attend() {
      const leave = model.subscribe((next) => show(next));
      return () => {
        clearTimeout(waiting);
        leave();
      };
    },
    showNewest: () => set({ state: model.current(), hasNewer: false }),
  };
}
