/** What the pages ask of the assistant, and the stand-in for when there is none. An operation answers and never throws. */
import { isOneOf } from '../../bridge/values.ts';
import type { IntentPreviewToken } from '../engine/tasks.ts';
import type { ActionPreview, ActionReceipt, ActionSpec, ActionUndoReceipt } from './actions.ts';
import type { Entitlement } from './session.ts';

export type ConnectorError =
  | { kind: 'unauthorized' }
  | { kind: 'forbidden'; missing: Entitlement }
  | { kind: 'rate_limited'; retryAfterMs: number }
  | { kind: 'invalid_request'; message: string }
  | { kind: 'upstream'; message: string };

export type Result<Value> = { ok: true; value: Value } | { ok: false; error: ConnectorError };

/** The surest first. */
export const CONFIDENCES = ['high', 'medium', 'low'] as const;
export type Confidence = (typeof CONFIDENCES)[number];

/** A word that nobody knows claims nothing. */
export const asConfidence = (value: unknown, otherwise: Confidence = 'low'): Confidence =>
  isOneOf(CONFIDENCES, value) ? value : otherwise;

export interface AccountRef {
  accountId: string;
}

export type BriefSection = 'needs_response' | 'connected_actions' | 'fyi' | 'todays_schedule';

/** Something of today, with the reason why it matters. */
export interface BriefItem {
  id: string;
  section: BriefSection;
  title: string;
  why: string;
  confidence: Confidence;
  sender?: string;
  senderInitials?: string;
  snippet?: string;
  /** As it is shown. */
  time?: string;
  threadId?: string;
  stagedDraftId?: string;
  actionSpec?: ActionSpec;
}

export interface Citation {
  messageId: string;
  quote: string;
}

export interface ThreadSummariseResponse {
  summary: string;
  citations: Citation[];
  confidence: Confidence;
}

export interface DraftComposeRequest {
  account: AccountRef;
  /** What the letter is to say, in the user's own words. */
  intent: string;
  recipient?: string;
  threadId?: string;
  from_identity?: string;
}

export interface DraftComposeResponse {
  draft: { to: string[]; subject: string; bodyHtml: string };
  provenance: { source: string };
  confidence: Confidence;
  neverAutoSend: true;
}

export interface SendDraftByConnectorRequest {
  draftId: string;
  intent: IntentPreviewToken;
  from_identity?: string;
}

export interface CommandInterpretRequest {
  nlText: string;
  /** Where the user is, such as the open view. */
  appContext?: Record<string, string>;
}

export type CommandInterpretResponse =
  | { kind: 'answer'; text: string; confidence: Confidence }
  | { kind: 'previewed_action'; preview: ActionPreview }
  | { kind: 'search_results'; threadIds: string[] };

export interface ActionCommitRequest {
  spec: ActionSpec;
  intent: IntentPreviewToken;
  requiredEntitlement: Entitlement;
}

export interface ScanInboundRequest {
  messageId: string;
  /** As it is shown to the user: cleaned, with all that it says. */
  bodyHtml: string;
  /** Whether anybody still looks at the letter: nobody is paid for a scan that comes too late. */
  isWanted?(): boolean;
}

export interface ScanInboundResponse {
  /** From 0 to 1. */
  injectionRisk: number;
  sanitisedHtml: string;
}

export interface TavrenConnector {
  briefGenerate(request: { account: AccountRef }): Promise<Result<{ items: BriefItem[] }>>;
  /** `isAnew`: the user has seen one, and wants another. */
  threadSummarise(request: { threadId: string; isAnew?: boolean }): Promise<Result<ThreadSummariseResponse>>;
  draftCompose(request: DraftComposeRequest): Promise<Result<DraftComposeResponse>>;
  sendDraft(request: SendDraftByConnectorRequest): Promise<Result<ActionReceipt>>;
  commandInterpret(request: CommandInterpretRequest): Promise<Result<CommandInterpretResponse>>;
  actionPreview(request: { spec: ActionSpec }): Promise<Result<ActionPreview>>;
  actionCommit(request: ActionCommitRequest): Promise<Result<ActionReceipt>>;
  actionUndo(request: { recordId: string; requiredEntitlement: Entitlement }): Promise<Result<ActionUndoReceipt>>;
  scanInbound(request: ScanInboundRequest): Promise<Result<ScanInboundResponse>>;
  /** Takes Base64. */
  voiceTranscribe(request: { audio: string }): Promise<Result<{ transcript: string }>>;
  /** Answers with Base64. */
  voiceSynthesise(request: { text: string }): Promise<Result<{ audio: string }>>;
}

const refuse = async () => ({ ok: false, error: { kind: 'unauthorized' } }) as const;
const DISCONNECTED: TavrenConnector = Object.freeze({
  briefGenerate: refuse,
  threadSummarise: refuse,
  draftCompose: refuse,
  sendDraft: refuse,
  commandInterpret: refuse,
  actionPreview: refuse,
  actionCommit: refuse,
  actionUndo: refuse,
  scanInbound: refuse,
  voiceTranscribe: refuse,
  voiceSynthesise: refuse,
});

export const disconnectedConnector = (): TavrenConnector => DISCONNECTED;
