/**
 * Whether a task says all that it needs. It comes from a page as it is, and waits for a server among others, which a task
 * that nobody can read would hold up.
 */
import { LABEL_KINDS, type MailTaskOp } from '../../src/engine/tasks.ts';

type Check = (value: unknown) => boolean;

const isText: Check = (value) => typeof value === 'string' && value !== '';
const isYesOrNo: Check = (value) => typeof value === 'boolean';
const isFolder: Check = (value) => isText(value) || isText((value as { custom?: unknown } | null | undefined)?.custom);
const isLabelKind: Check = (value) => LABEL_KINDS.some((kind) => kind === value);
const mayBe =
  (is: Check): Check =>
  (value) =>
    value === undefined || is(value);

/** The names of new folders are judged where they are made, with a reason that their user understands. */
const NEEDED: Partial<Record<MailTaskOp, Record<string, Check>>> = {
  set_unread: { message_id: isText, unread: isYesOrNo },
  set_starred: { message_id: isText, starred: isYesOrNo },
  add_label: { message_id: isText, label: isFolder, as: mayBe(isLabelKind) },
  remove_label: { message_id: isText, label: isFolder, as: mayBe(isLabelKind), is_undo: mayBe(isYesOrNo) },
  archive: { message_id: isText },
  move: { message_id: isText, to: isFolder, from: mayBe(isFolder) },
  create_folder: { parent: mayBe(isText) },
  rename_folder: { key: isText },
  delete_folder: { key: isText },
  save_draft: { draft_id: isText, rfc822: isText, from_identity: mayBe(isText), unless_touched: mayBe(isYesOrNo) },
  discard_draft: { draft_id: isText },
  set_focused_override: { sender_address: isText, focused: isYesOrNo },
};

export const isWellFormed = (task: { op: MailTaskOp }): boolean =>
  Object.entries(NEEDED[task.op] ?? {}).every(([field, is]) => is((task as Record<string, unknown>)[field]));
