/** What pages learn of the port for agents on this computer, and of what agents did. The token crosses once, when it is made. */

/** Holds no secret. */
export interface AgentAccessLiveStatus {
  enabled: boolean;
  /** The one that is preferred. */
  port: number;
  /** Null while nothing listens. */
  listeningPort: number | null;
  tokenRef: string | null;
  encryptionAvailable: boolean;
  /** Why another port than the preferred one is in use. */
  collisionMessage: string | null;
  /** In epoch milliseconds. */
  tokenExpiresAt: number | null;
  /** Why the log of what agents do can't be used. Nothing that belongs there is done until then. */
  logFault: string | null;
}

export type AgentTokenResult =
  | { ok: true; token: string; tokenRef: string; status: AgentAccessLiveStatus }
  | { ok: false; error: string; status?: AgentAccessLiveStatus };

export interface AgentAuditQuery {
  /** In epoch milliseconds. */
  since?: number;
  tool?: string;
  limit?: number;
}

interface AuditEntry {
  id: string;
  at: number;
}

export interface AgentAuditRequestEntry extends AuditEntry {
  kind: 'request';
  method: string;
  path: string;
  tool: string | null;
  actor: string | null;
  /** Null for a caller who had no valid token. */
  scope: string | null;
  sessionId: string | null;
  outcome: string;
  /** Of HTTP. */
  status: number;
  actionId: string | null;
}

export interface AgentAuditActionEntry extends AuditEntry {
  kind: 'action';
  actor: string;
  tool: string;
  accountId: string | null;
  targetId: string | null;
  outcome: 'started' | 'ok' | 'refused' | 'unknown';
  scope?: string | null;
  sessionId?: string | null;
  /** What it was asked with, without any content. */
  args?: Record<string, unknown>;
}

export interface AgentAuditEnvelopeEntry extends AuditEntry {
  kind: 'envelope';
  actionId: string;
  /** Of a letter that the user confirmed: its digest, and no address. */
  envelope: {
    messageId: string | null;
    sha256: string;
    sizeBytes: number;
    recipients: number;
    attachments: { sizeBytes: number; sha256: string }[];
  };
}

/** A line of the log that is not as it was written. */
export interface AgentAuditIntegrityEntry extends AuditEntry {
  kind: 'integrity';
  issue: 'torn_tail' | 'corrupt_line' | 'orphan_outcome';
  /** From 1; 0 for an orphan outcome. */
  line: number;
  bytes: number;
  sha256: string;
}

export type AgentAuditEntry =
  | AgentAuditRequestEntry
  | AgentAuditActionEntry
  | AgentAuditEnvelopeEntry
  | AgentAuditIntegrityEntry;

export interface AgentAuditReadback {
  /** The oldest first. */
  entries: AgentAuditEntry[];
  integrity: AgentAuditIntegrityEntry[];
}

export type AgentAuditLogResult = ({ ok: true } & AgentAuditReadback) | { ok: false; error: string };
