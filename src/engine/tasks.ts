/** One change to a mailbox, as the engine carries it out. The account stands in the command around it. */
import type { LongText } from './longText.ts';
import type { FolderRole } from './mail.ts';

declare const confirmed: unique symbol;
/** Exists only after the user has confirmed the exact message, so a send without that cannot be written down. */
export type IntentPreviewToken = string & { readonly [confirmed]: true };

/** A claim about an attached file that the main process checks against the message and takes out. */
export interface StagedAttachmentClaim {
  name: string;
  sha256: string;
}

/**
 * A mailbox may have a folder and a category of one name. Where a task does not tell which it means, it means what the
 * mailbox's provider calls a label.
 */
export const LABEL_KINDS = ['folder', 'category'] as const;
export type LabelKind = (typeof LABEL_KINDS)[number];

export type MailTaskWire =
  | {
      op: 'save_draft';
      draft_id: string;
      /** The engine gets it as one text. */
      rfc822: string | LongText;
      from_identity?: string;
      /** Of a letter that has waited since its confirmation: it is refused if other devices have done something to it. */
      unless_touched?: true;
      staged_attachments?: StagedAttachmentClaim[];
    }
  | { op: 'send_draft'; draft_id: string; intent: string }
  | { op: 'discard_draft'; draft_id: string }
  | { op: 'set_unread'; message_id: string; unread: boolean }
  | { op: 'set_starred'; message_id: string; starred: boolean }
  | { op: 'add_label'; message_id: string; label: FolderRole; as?: LabelKind }
  /** With `is_undo`, a category stays where it was before the user gave it last. */
  | { op: 'remove_label'; message_id: string; label: FolderRole; as?: LabelKind; is_undo?: true }
  | { op: 'archive'; message_id: string }
  | { op: 'move'; message_id: string; to: FolderRole; from?: FolderRole }
  | { op: 'empty_trash' }
  | { op: 'create_folder'; name: string; parent?: string }
  | { op: 'rename_folder'; key: string; new_name: string }
  | { op: 'delete_folder'; key: string }
  | { op: 'set_focused_override'; sender_address: string; focused: boolean };

export type MailTaskOp = MailTaskWire['op'];
export type MailTask<Op extends MailTaskOp> = Extract<MailTaskWire, { op: Op }>;
/** A change to one message. */
export type MessageTask = Extract<MailTaskWire, { message_id: string }>;
export type FlagTask = MailTask<'set_unread' | 'set_starred'>;

/** Whose end alone tells what became of them, however long a mail server takes. */
const LONG_TASKS: ReadonlySet<MailTaskOp> = new Set([
  'send_draft',
  'empty_trash',
  'create_folder',
  'rename_folder',
  'delete_folder',
] as const);
export const isLongTask = ({ op }: MailTaskWire): boolean => LONG_TASKS.has(op);

export function buildSaveDraftTask(
  draftId: string,
  rfc822: string | LongText,
  fromIdentity?: string,
  stagedAttachments?: StagedAttachmentClaim[],
): MailTask<'save_draft'> {
  return {
    op: 'save_draft',
    draft_id: draftId,
    rfc822,
    ...(fromIdentity ? { from_identity: fromIdentity } : {}),
    ...(stagedAttachments?.length ? { staged_attachments: stagedAttachments } : {}),
  };
}

export function buildSendDraftTask(draftId: string, intent: IntentPreviewToken): MailTask<'send_draft'> {
  return { op: 'send_draft', draft_id: draftId, intent };
}

/** In the engine's refusal to send a draft. */
export const WAS_SENT_ALREADY = 'this message was already sent; it was not sent again';
/** In the engine's refusal to let a letter leave that has waited since its confirmation. Its text is in Drafts again. */
export const TOUCHED_ELSEWHERE =
  'Its draft was deleted, changed or sent on another device, so it was not sent from here. Look in Sent before you send it again: its text is in Drafts.';
/** In the engine's refusal to save a draft. */
export const DRAFT_IS_BEING_SENT = 'this draft is being sent';

/** Before the words of a failure to save a letter on this computer. */
export const NOT_SAVED_HERE = 'not_saved: ';
/** Begins the engine's answer to a send when the mail server will never take this message; the server's words follow. */
export const REFUSED_FOR_GOOD = 'pre_transport: refused for good: ';

/** Answers whoever would send, change or discard a draft that is to be sent later. */
export const DRAFT_IS_SCHEDULED = 'This message is scheduled to be sent. Cancel that first.';

export const setUnread = (messageId: string, unread: boolean): MailTask<'set_unread'> => ({
  op: 'set_unread',
  message_id: messageId,
  unread,
});

export const setStarred = (messageId: string, starred: boolean): MailTask<'set_starred'> => ({
  op: 'set_starred',
  message_id: messageId,
  starred,
});

export const archive = (messageId: string): MailTask<'archive'> => ({ op: 'archive', message_id: messageId });

export const move = (messageId: string, to: FolderRole, from?: FolderRole): MailTask<'move'> => ({
  op: 'move',
  message_id: messageId,
  to,
  ...(from === undefined ? {} : { from }),
});

export const addLabel = (messageId: string, label: FolderRole): MailTask<'add_label'> => ({
  op: 'add_label',
  message_id: messageId,
  label,
});

export const removeLabel = (messageId: string, label: FolderRole): MailTask<'remove_label'> => ({
  op: 'remove_label',
  message_id: messageId,
  label,
});

/** Lays a message into one more folder, also where labels are something else. */
export const copyInto = (messageId: string, folder: FolderRole): MailTask<'add_label'> => ({
  ...addLabel(messageId, folder),
  as: 'folder',
});

export const takeBackCategory = (messageId: string, category: FolderRole): MailTask<'remove_label'> => ({
  ...removeLabel(messageId, category),
  as: 'category',
  is_undo: true,
});

/** The one place where an agent may put mail out of the way. */
export const QUARANTINE_FOLDER = 'Tavren Quarantine';

export const SNOOZED_PREFIX = 'snoozed:';

export const snooze = (messageId: string, wakeAt: Date): MailTask<'move'> =>
  move(messageId, { custom: `${SNOOZED_PREFIX}${wakeAt.toISOString()}` });

export const executeTaskCommand = <Task extends MailTaskWire>(accountId: string, requestId: number, task: Task) => ({
  command: 'execute_task' as const,
  request_id: requestId,
  account_id: accountId,
  task,
});
