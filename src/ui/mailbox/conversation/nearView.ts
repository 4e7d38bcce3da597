/** A letter that was opened together with many others is drawn when it comes near what is in view. */
import { useEffect, useState, type RefObject } from 'react';
import { drawInTurn } from './pacedWork.ts';

/** So far below and above the pane a letter is there before anybody can scroll to it. */
const MARGIN = '100%';

/** Once it has been near, it stays drawn. */
export function useNearView(ref: RefObject<Element | null>, isWanted: boolean): boolean {
  const [wasNear, setWasNear] = useState(isWanted);
  const isDrawn = wasNear || isWanted;
  useEffect(() => {
    const place = ref.current;
    if (isDrawn || !place) return undefined;
    if (typeof IntersectionObserver === 'undefined') {
      setWasNear(true);
      return undefined;
    }
    let takeBack = () => {};
    const look = (seen: IntersectionObserverEntry[]) => {
      if (!seen.some(({ isIntersecting }) => isIntersecting)) return;
      observer.disconnect();
      takeBack = drawInTurn(() => setWasNear(true));
    };
    const observer = new IntersectionObserver(look, {
      root: place.closest('.conversation'),
      rootMargin: `${MARGIN} 0px`,
    });
    observer.observe(place);
    return () => {
      observer.disconnect();
      takeBack();
    };
  }, [ref, isDrawn]);
  return isDrawn;
}
