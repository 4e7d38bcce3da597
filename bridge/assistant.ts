/** How a page reaches the assistant: through the main process, which holds the tokens and asks the user. */
import type { ActionReceipt, ActionSpec } from '../src/connector/actions.ts';
import type { Entitlement } from '../src/connector/session.ts';

/** Stands in the session that a page gets. The main process puts the true token in its place. */
export const PAGE_TOKEN = 'held-by-the-main-process';

export interface ConfirmConnectedActionRequest {
  spec: ActionSpec;
  requiredEntitlement: Entitlement;
  intent: string;
  intentExpiresAt: string;
}

/** `expiresAt` in milliseconds since 1970. */
export type ConfirmConnectedActionResponse = { ok: true; token: string; expiresAt: number } | { ok: false };

export interface CommitConnectedActionRequest {
  spec: ActionSpec;
  requiredEntitlement: Entitlement;
  intentToken: string;
}

export type CommitConnectedActionResult = { ok: true; receipt: ActionReceipt } | { ok: false; reason: string };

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
  /** Earlier turns are not on this device. */
  truncated: boolean;
}

export type KeptConversationResult =
  | { ok: true; conversation: KeptConversation | null }
  | { ok: false; reason: string };
