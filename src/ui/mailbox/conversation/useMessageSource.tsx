/** Shows a message as it travelled. The dialog is there at once, and gone with the conversation that it was opened from. */
import { useCallback, useState, type ReactNode } from 'react';
import { getBridge } from '../../bridge/bridge.ts';
import type { ReaderMessageVM } from '../../message/viewModels.ts';
import { reconstructSource, textOfRaw } from '../data/sourceText.ts';
import { MessageSourceView } from './MessageSourceView.tsx';

/**
 * `raw` is missing while the source is coming and also after it could not be had; `isComing` tells
 * the two apart.
 */
interface ShownSource {
  threadId: string | undefined;
  message: ReaderMessageVM;
  isComing: boolean;
  raw?: string | undefined;
}

export function useMessageSource(
  threadId: string | undefined,
  threadSubject = '',
): { show(message: ReaderMessageVM): void; dialog: ReactNode } {
  const [source, setSource] = useState<ShownSource>();
  // The state is cleared for the next render, and `isLeft` keeps the dialog out of this one.
  const isLeft = source !== undefined && source.threadId !== threadId;
  if (isLeft) setSource(undefined);
  const show = useCallback(
    (message: ReaderMessageVM) => {
      const coming = { threadId, message, isComing: true };
      setSource(coming);
      const { accountId, messageId } = message;
      // The object made above marks this request. If the dialog was closed or another message
      // shown meanwhile, the state holds something else and the late answer changes nothing.
      // Without an argument, as after a rejection, it only ends the waiting.
      const end = (raw?: string) => setSource((now) => (now === coming ? { ...coming, isComing: false, raw } : now));
      getBridge()
        .live.fetchRawMessage({ accountId, messageId })
        .then(
          (answer) => end(textOfRaw(answer)),
          () => end(),
        );
    },
    [threadId],
  );
  // The reconstructed source is made from the message at hand, so it can be passed on before the
  // bridge has answered.
  return {
    show,
    dialog: source && !isLeft && (
      <MessageSourceView
        rawText={source.raw}
        sourceText={reconstructSource(source.message, threadSubject)}
        isComing={source.isComing}
        onClose={() => setSource(undefined)}
      />
    ),
  };
}
