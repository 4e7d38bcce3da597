/**
 * What comes into the open conversation while somebody reads there, and has not been before them yet: nobody answers it, and
 * it does not count as read.
 */
import { useEffect, useMemo, useState } from 'react';
import { isOwnSender } from '../../data/render/quoteFold.ts';
import type { ReaderMessageVM } from '../message/viewModels.ts';

/** Until then nobody has read whose letter it is. */
const SEEN_AFTER_MS = 1000;
/** The edge of a letter is not the letter. */
const EDGE_PX = 40;

/** A letter that is moved gets another id, and keeps this. */
const nameOf = ({ messageIdHeader, messageId }: ReaderMessageVM) => messageIdHeader ?? messageId;

export function useUnseenArrivals(
  threadId: string | undefined,
  messages: readonly ReaderMessageVM[],
  { selfAddresses, isCovered }: { selfAddresses: readonly string[]; isCovered: boolean },
): ReadonlySet<ReaderMessageVM> {
  const [met, setMet] = useState<{ threadId: string | undefined; names: ReadonlySet<string> }>({
    threadId,
    names: new Set(),
  });
  const { names } = met;
  const isAnother = met.threadId !== threadId;
  // Those that are there when it opens.
  if (isAnother || (names.size === 0 && messages.length > 0))
    setMet({ threadId, names: new Set(messages.map(nameOf)) });
  const unseen = useMemo(() => {
    const isUnseen = (message: ReaderMessageVM) =>
      !names.has(nameOf(message)) && !isOwnSender(message.fromEmail, selfAddresses);
    // Where a view has no places, as in a test, all are seen.
    return new Set(typeof IntersectionObserver === 'undefined' ? [] : messages.filter(isUnseen));
  }, [messages, names, selfAddresses]);

  useEffect(() => {
    const conversation = document.querySelector('.reading-pane article');
    if (unseen.size === 0 || isCovered || !conversation) return undefined;
    const timers = new Map<Element, ReturnType<typeof setTimeout>>();
    const observer = new IntersectionObserver(
      (entries) => {
        for (const { target, isIntersecting } of entries) {
          clearTimeout(timers.get(target));
          if (isIntersecting) timers.set(target, setTimeout(meet, SEEN_AFTER_MS, target));
        }
      },
      { root: conversation, rootMargin: `-${EDGE_PX}px 0px` },
    );
    const places = new Map<Element, ReaderMessageVM>();
    for (const message of unseen) {
      const place = conversation.querySelector(`[data-message-id="${CSS.escape(message.messageId)}"]`);
      if (place) places.set(place, message);
    }
    function meet(place: Element) {
      setMet((before) => ({ ...before, names: new Set([...before.names, nameOf(places.get(place)!)]) }));
    }
    for (const place of places.keys()) observer.observe(place);
    return () => {
      observer.disconnect();
      timers.forEach(clearTimeout);
    };
  }, [unseen, isCovered]);
  return unseen;
}
