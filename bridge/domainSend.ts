/** Letters that leave from a domain of the user's own, through their account at Resend. No record here has room for its key. */
import type { AccountId } from '../src/engine/accounts.ts';
import type { ResendSendFields } from '../src/shared/sending/domainSend.ts';

export interface ResendDomainState {
  /** In lower case. */
  name: string;
  /** In Resend's word. */
  status: string;
  sendingVerified: boolean;
}

export interface DomainSendStatus {
  /** Without it no key can be kept. */
  encryptionAvailable: boolean;
  /** A key is held. */
  configured: boolean;
  /** There is a key, and a domain that can send, by what Resend said just now. */
  available: boolean;
  /** A sentence: why not; null while it is available. */
  reason: string | null;
  domains: ResendDomainState[];
}

export type DomainSendKeyAnswer = DomainSendStatus & { saved: boolean; error: string | null };
export type DomainSendRemovalAnswer = DomainSendStatus & { removed: boolean };

export interface DomainSendComposeRequest extends ResendSendFields {
  /** The letter, as its mailbox has it among the drafts. */
  accountId: AccountId;
  draftId: string;
  /** Files and pictures. None of them can travel, and none is left out in silence. */
  attachmentCount: number;
}

export type DomainSendComposeResult =
  | { ok: true; sendId: string; receipt: { id: string; status: 'submitted' } }
  /** `unknown`: it may have left. Otherwise nothing did, but what its mailbox may have sent before. */
  | { ok: false; error: string; refusal?: 'attachment' | 'may_have_left'; outcome?: 'unknown' };
