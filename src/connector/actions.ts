/** What the assistant proposes to do in another service that the user has connected to the cloud. */
import type { Entitlement } from './session.ts';

/** There are exactly these two; none of them writes a calendar. */
export type ConnectedActionClass =
  | { kind: 'ostrel_journal_entry'; tenant: string; amount: number; currency: string; account: string }
  | { kind: 'kelvo_lead_draft'; contactEmail: string; note: string };

export interface ActionSpec {
  /** The message from which it was derived. */
  sourceMessageId: string;
  action: ConnectedActionClass;
}

/** What an action would do. Nothing of it has happened. */
export interface ActionPreview {
  /** The server's permission for one commit, handed back byte for byte. */
  intent: string;
  /** ISO 8601, as the times below. */
  intentExpiresAt: string;
  humanSummary: string;
  steps: string[];
  reversibility: { kind: 'reversible'; undoUntil: string } | { kind: 'irreversible' };
  requiredEntitlement: Entitlement;
}

export interface ActionReceipt {
  recordId: string;
  /** Opens the created record. */
  verifyLink: string;
  committedAt: string;
}

export interface ActionUndoReceipt {
  recordId: string;
  verifyLink: string;
  undoneAt: string;
}

/** The main process asks the user. */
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
