/** What the mail tools work on, and how they ask the user. */
import type { FolderTreeNode } from '../../data/threadLists.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { IntentPreviewToken } from '../../engine/tasks.ts';
import type { ToolAnswer, ToolArguments } from '../auth/toolRequest.ts';

/** The folders of an account as the store has them now. */
export type ReadFolders = (accountId: AccountId) => Promise<FolderTreeNode[]>;

type Operation = (args: ToolArguments) => Promise<ToolAnswer>;

/** What the mail tools work on. An answer with an `error` and without `ok: true` is a failure. */
export interface MailImapStore {
  listThreads: Operation;
  getThread: Operation;
  searchMessages: Operation;
  getMessage: Operation;
  listAccounts: () => Promise<ToolAnswer>;
  navigate: Operation;
  getSettings: Operation;
  setSettings: Operation;
  /** The automatic reply as the provider has it. */
  getReply?: Operation;
  composeDraft: Operation;
  markRead: Operation;
  setFlag: Operation;
  archive: Operation;
  move: Operation;
  setLabel: Operation;
  createFolder: Operation;
  renameFolder: Operation;
  deleteFolder: Operation;
  sendDraft: Operation;
  setFocusedOverride?: Operation;
  loadOwnDraft?: Operation;
  quarantine?: (args: ToolArguments, folders: ReadFolders | null, folderName: string) => Promise<ToolAnswer>;
  fetchAttachmentBytes?: Operation;
  extractAttachment?: Operation;
}

/** Reads that must be able to say "I don't know". */
export interface MailEvidence {
  searchLocal: Operation;
  exportRawMessage: Operation;
  messageTimeline: Operation;
  wasSent: Operation;
  proveNeverSent: Operation;
  /** `deadline` in epoch milliseconds. */
  waitForOtp(args: ToolArguments, deadline: number | null, signal?: AbortSignal): Promise<ToolAnswer>;
}

export interface BatchScope {
  action: 'archive' | 'move' | 'add_label' | 'remove_label';
  /** As the user reads it. */
  target: string;
}

export interface ConfirmActionOptions {
  /** In epoch milliseconds. */
  deadline?: number;
  /** Closes the question as a no. */
  signal?: AbortSignal;
  /** With `batchScope`: the user may allow the same for a while. */
  offerBatch?: true;
  batchScope?: BatchScope;
}

export type ConfirmedAction = IntentPreviewToken | { token: IntentPreviewToken; scope: 'once' | 'batch' } | null;

/** Asks the user, in windows of the main process. Null means no. */
export interface MailIntentPreviewUI {
  confirm(tool: string, args: ToolArguments, options: ConfirmActionOptions): Promise<ConfirmedAction>;
  confirmSend?(request: {
    accountId: AccountId;
    draftId: string;
    fromIdentity: string;
    rfc822: string;
    deadline: number;
    signal?: AbortSignal;
  }): Promise<IntentPreviewToken | null>;
  confirmDomainSend?(request: {
    sendId: string;
    send: object;
    deadline: number;
    signal?: AbortSignal;
  }): Promise<IntentPreviewToken | null>;
}

export interface MailKillSwitch {
  /** A throw counts as a yes. */
  isKilled(surface: string): boolean;
}

/** Letters from a domain of the user's own. */
export interface MailDomainSendSeam {
  capability(): Promise<ToolAnswer>;
  precheck(from: string): Promise<{ ok: true } | { ok: false; error: string }>;
  /** `mayLeave` is asked last: much can change while Resend takes its time. */
  send(request: {
    intent: IntentPreviewToken;
    send_id: string;
    mayLeave?: () => Promise<boolean>;
  }): Promise<ToolAnswer>;
  delivery: Operation;
}
