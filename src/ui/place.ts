/**
 * A piece of work belongs to the place that it began in: a list, a selection, a letter. What comes back when the user has
 * left that place changes no other. Whether the work succeeded is told all the same.
 */
import { useLayoutEffect, useRef } from 'react';

export type IsStillThere = () => boolean;

/** `where` tells the place that the user is in, by a value that no other place has, nor another visit to the same one. */
export function stayIn(where: () => unknown): IsStillThere {
  const begun = where();
  return () => Object.is(where(), begun);
}

/**
 * For a view that shows one place after another. What it returns is called when a piece of work begins, and what that
 * returns when its answer is there. A view that is gone is no place any more.
 */
export function usePlace(place: unknown): () => IsStillThere {
  const visit = useRef({});
  useLayoutEffect(() => {
    visit.current = {};
    return () => void (visit.current = {});
  }, [place]);
  return useRef(() => stayIn(() => visit.current)).current;
}
