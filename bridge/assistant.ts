/** How a page reaches the assistant: through the main process, which holds the tokens and asks the user. */

/** Stands in the session that a page gets. The main process puts the true token in its place. */
export const PAGE_TOKEN = 'held-by-the-main-process';

/** The conversation that somebody has had open for a moment. */
export interface DocumentOpenedPayload {
  threadId: string;
  subject?: string;
  accountId?: string;
}

export interface ChatTurn {
  who: 'you' | 'tavren';
  text: string;
}

/** A chat with the assistant as it was left. It quotes mail, so it is kept as mail is. */
export interface KeptConversation {
  /** As the cloud names it; empty for a new one. */
  conversationId: string;
  turns: ChatTurn[];
  /** Questions that nobody has been asked yet. */
  waiting: string[];
  /** Earlier turns are not on this device. */
  truncated: boolean;
}

export type KeptConversationResult =
  | { ok: true; conversation: KeptConversation | null }
  | { ok: false; reason: string };
