/** Tells the rest of the window which message is being read, and the cloud which conversation. */
import { useEffect, useMemo, useRef, useState } from 'react';
import { isOwnSender } from '../../data/render/quoteFold.ts';
import { escapeHtml } from '../../shared/escapeHtml.ts';
import { onceSomebodyIsHere } from '../attendance.ts';
import { getBridge } from '../bridge/bridge.ts';
import type { ReaderMessageVM } from '../message/viewModels.ts';
import type { Preparation } from './conversation/preparedMessage.ts';
import { publishInboundSelection, selectionInHand, type InboundSelection } from './inboundSelection.ts';
import type { OpenThread } from './mailboxState.ts';

/** Whoever opens a conversation for less than this is on the way to another. */
const READ_AFTER_MS = 1000;

export interface ReadConversation {
  open: OpenThread | null;
  messages: readonly ReaderMessageVM[];
  selfAddresses: readonly string[];
  preparation: Preparation;
  isCovered: boolean;
}

export function usePublishedSelection(read: ReadConversation): void {
  const { open, messages, selfAddresses, preparation, isCovered } = read;
  // One's own answer is nothing that came in.
  const newest = messages.findLast(({ fromEmail }) => !isOwnSender(fromEmail, selfAddresses)) ?? messages.at(-1);
  // None also while its messages are on their way: those of another must not be taken for them.
  const selection = useMemo(
    () => (open && newest ? selectionOf(newest, open, preparation) : null),
    [open, newest, preparation],
  );
  useEffect(() => publishInboundSelection(selection), [selection]);

  const isLetterInHand = useIsLetterInHand(open, selection?.messageId);
  useEffect(() => {
    const last = selectionInHand.snapshot();
    if (isLetterInHand && !isCovered) selectionInHand.set(selection);
    else if (last?.messageId !== selection?.messageId) selectionInHand.set(null);
  }, [selection, isLetterInHand, isCovered]);

  const isInHand = useIsInHand(open);
  useEffect(() => {
    if (!isInHand || !open?.isByUser) return;
    const { threadId, subject, accountId } = open;
    // The main process knows whether there is anybody to tell. Nobody here waits for it, or minds when it fails.
    getBridge()
      .live.documentOpened({ threadId, subject, accountId })
      .catch(() => {});
  }, [isInHand, open]);
}

function selectionOf(message: ReaderMessageVM, open: OpenThread, preparation: Preparation): InboundSelection | null {
  const { messageId, accountId, bodyHtml, bodyText } = message;
  if (!bodyHtml?.trim() && !bodyText?.trim()) return null;
  return {
    messageId,
    accountId,
    threadId: open.threadId,
    // Cleaned when somebody wants it: most letters are only passed by.
    get purifiedHtml() {
      const body = preparation.body(message, open.subject);
      return body.kind === 'html' ? body.html : `<pre>${escapeHtml(bodyText ?? '')}</pre>`;
    },
  };
}

function useIsInHand(open: OpenThread | null): boolean {
  const [inHand, setInHand] = useState<OpenThread | null>(null);
  useEffect(() => {
    if (!open) return undefined;
    const timer = setTimeout(() => setInHand(open), READ_AFTER_MS);
    return () => clearTimeout(timer);
  }, [open]);
  return open !== null && inHand === open;
}

/** Nobody may be there to read what came by itself. */
function useIsLetterInHand(open: OpenThread | null, messageId: string | undefined): boolean {
  const [inHand, setInHand] = useState<{ open: OpenThread; messageId: string }>();
  const opened = useRef<typeof inHand>(undefined);
  useEffect(() => {
    if (!open || messageId === undefined) return undefined;
    const letter = { open, messageId };
    if (opened.current?.open !== open) opened.current = letter;
    const take = () => setInHand(letter);
    if (!open.isByUser || opened.current.messageId !== messageId) return onceSomebodyIsHere(take);
    const timer = setTimeout(take, READ_AFTER_MS);
    return () => clearTimeout(timer);
  }, [open, messageId]);
  return open !== null && inHand?.open === open && inHand.messageId === messageId;
}
