/** Begins an answer to a letter of the open conversation, also where its text or its composer takes a moment. */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { isOwnSender } from '../../data/render/quoteFold.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { getBridge } from '../bridge/bridge.ts';
import type { OnCompose } from '../composer/draft.ts';
import { typedAhead } from '../composer/typedAhead.ts';
import { createStore } from '../createStore.ts';
import type { FocusClaim } from '../focus.ts';
import type { ReaderMessageVM } from '../message/viewModels.ts';
import { toasts } from '../toast/toasts.ts';
import { fireForward, fireReply, fireReplyAll } from './composeHandOff.ts';
import { sourceFromReaderVM } from './composeSeeds.ts';
import { isBodyNotDownloaded, withBody } from './conversation/bodyDownload.ts';
import type { MessageReaderProps } from './conversation/readerProps.ts';
import { NO_TEXT_YET } from './mailbox.ts';
import type { OpenThread } from './mailboxState.ts';
import { createDraftOpener } from './openDraft.ts';

export type Answers = Pick<MessageReaderProps, 'onEditDraft' | 'onReply' | 'onReplyAll' | 'onForward'>;

export interface AnsweredConversation {
  threadId: string;
  subject: string;
  selfAddresses: readonly string[];
  /** Of the mailbox that the conversation lies in. */
  mailboxAddresses: readonly string[];
}

export interface AnswerPorts {
  onCompose: OnCompose;
  /** Whether another conversation is open by now, or none. */
  hasLeft(): boolean;
}

export function createAnswers(conversation: AnsweredConversation, { onCompose, hasLeft }: AnswerPorts): Answers {
  const { threadId, subject, selfAddresses, mailboxAddresses } = conversation;
  const { live, compose: letters } = getBridge();
  const drafts = createDraftOpener({ ...live, readSavedDraft: letters.readSavedDraft });
  const editDraft = (message: ReaderMessageVM, former?: FocusClaim) => {
    void drafts.open(message, onCompose, typedAhead.await(undefined, former));
  };
  const answer = async (shown: ReaderMessageVM, fire: typeof fireReply, former?: FocusClaim) => {
    // Whoever answers their own draft wants to go on writing it.
    if (shown.isDraft) return editDraft(shown, former);
    let isLate = false;
    const claim = typedAhead.await(() => {
      isLate = true;
      if (!hasLeft()) toasts.danger(NO_TEXT_YET);
    }, former);
    // A letter that has just come in may be without its text for a moment, and would be quoted as an empty one.
    const message = isBodyNotDownloaded(shown) ? await withBody(threadId, shown, live, hasLeft) : shown;
    if (isLate) return;
    if (!message) {
      typedAhead.refuse(claim);
      if (!hasLeft()) toasts.danger(NO_TEXT_YET);
      return;
    }
    // Who wrote from another mailbox of this computer gets the answer like anybody else.
    const isFrom = (own: string) => isOwnSender(message.fromEmail, [own]);
    const self = mailboxAddresses.some(isFrom) ? selfAddresses : selfAddresses.filter((own) => !isFrom(own));
    const source = sourceFromReaderVM(message, subject, self);
    fire({ source, message, stageFiles: letters.stageMessageFiles }, (mode, coming) =>
      onCompose(mode, coming, typedAhead.await(undefined, claim)),
    );
  };
  return {
    onEditDraft: editDraft,
    onReply: (message, former) => void answer(message, fireReply, former),
    onReplyAll: (message, former) => void answer(message, fireReplyAll, former),
    onForward: (message, former) => void answer(message, fireForward, former),
  };
}

/** None while nothing can be written. */
export function useAnswers(
  open: OpenThread | null,
  selfAddresses: readonly string[],
  mailboxAddresses: readonly string[] = selfAddresses,
  onCompose: OnCompose | undefined,
): Answers {
  const [latest] = useState(() => createStore({ onCompose, open }));
  useEffect(() => latest.set({ onCompose, open }), [latest, onCompose, open]);
  const hasComposer = onCompose !== undefined;
  const { threadId = '', subject = '' } = open ?? {};
  return useMemo(() => {
    if (!hasComposer) return {};
    return createAnswers(
      { threadId, subject, selfAddresses, mailboxAddresses },
      {
        onCompose: (...letter) => latest.snapshot().onCompose?.(...letter),
        hasLeft: () => latest.snapshot().open?.threadId !== threadId,
      },
    );
  }, [latest, hasComposer, threadId, subject, selfAddresses, mailboxAddresses]);
}

export function useInviteAnswer(account: AccountSummary | undefined, conversation: readonly ReaderMessageVM[]) {
  const latest = useRef({ account, conversation });
  useEffect(() => {
    latest.current = { account, conversation };
  });
  return useCallback<NonNullable<MessageReaderProps['onInviteRespond']>>(async (message, response, reply) => {
    const answer = { ...latest.current, message, response, reply };
    const { answerInvitation } = await import('./answerInvitation.ts');
    return answerInvitation(answer, getBridge());
  }, []);
}
