/** A letter's own pictures are fetched once it is shown, and let go with its conversation. */
import { useCallback, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import { getBridge } from '../../bridge/bridge.ts';
import { useOnceConnected } from '../../onceConnected.ts';
import { createRecentPictures } from '../../message/recentPictures.ts';
import type { ReaderMessageVM } from '../../message/viewModels.ts';
import { stayIn } from '../../place.ts';
import { createInlinePictures } from '../data/inlinePictures.ts';

/**
 * Each conversation gets its own set of pictures, while `recent` is handed from one set to the
 * next and lives as long as the component.
 */
export function useInlineImages(threadId: string | undefined) {
  const [recent] = useState(createRecentPictures);
  const begin = () => ({
    threadId,
    pictures: createInlinePictures((request) => getBridge().live.fetchAttachmentContent(request), recent),
  });
  const [visit, setVisit] = useState(begin);
  // Setting state while rendering makes React discard this render and start over, so the pictures
  // of the conversation before are never shown in the new one.
  if (visit.threadId !== threadId) setVisit(begin());
  const { pictures } = visit;
  const known = useSyncExternalStore(pictures.subscribe, pictures.snapshot);
  const latest = useRef(pictures);
  // A letter asks for its pictures in its own effect, which comes before one of ours.
  useLayoutEffect(() => {
    latest.current = pictures;
  });
  const retry = useCallback(() => void pictures.retry(stayIn(() => latest.current)), [pictures]);
  // The first picture that failed for want of a connection decides which account to wait for.
  const away = [...known.values()].find((picture) => picture.state === 'failed' && picture.isOffline);
  useOnceConnected(away?.state === 'failed' ? away.part.accountId : undefined, away, retry);
  // `loadFor` and `retry` stay the same until the conversation changes. The two lookups change
  // with each snapshot too, so that whoever compares them notices that a picture has come.
  return {
    loadFor: useCallback(
      (_messageId: string, _html: string, message: ReaderMessageVM) =>
        void pictures.load(
          message,
          stayIn(() => latest.current),
        ),
      [pictures],
    ),
    retry,
    resolve: useCallback(
      (contentId: string, message: ReaderMessageVM) => pictures.resolve(known, contentId, message),
      [pictures, known],
    ),
    stateOf: useCallback(
      (contentId: string, message: ReaderMessageVM) => pictures.stateOf(known, contentId, message),
      [pictures, known],
    ),
  };
}
