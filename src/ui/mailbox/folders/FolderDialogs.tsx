/** Asks for a folder's name, or whether it is to go. What was typed stays until it was taken. */
import { useEffect, useRef, useState } from 'react';
import type { ExecuteTaskCommand } from '../../../../bridge/gates.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import { Banner } from '../../design/Banner.tsx';
import { Button } from '../../design/Button.tsx';
import { Dialog } from '../../design/Dialog.tsx';
import type { TaskOutcome } from '../../mailTasks.ts';
import { toasts } from '../../toast/toasts.ts';
import { nameFault, refusalText, type FolderNoun } from './folderFaults.ts';
import type { UnifiedFolderItem } from './folderModel.ts';
import { NameDialog } from './NameDialog.tsx';

/**
 * `ask` decides which folder comes along: the one to change, or the parent of a new one. Without a
 * parent the new folder is created with no parent key.
 */
export type FolderQuestion = { accountId: AccountId; noun: FolderNoun } & (
  | { ask: 'create'; parent?: UnifiedFolderItem }
  | { ask: 'rename' | 'delete'; folder: UnifiedFolderItem }
);

export interface FolderDialogProps {
  question: FolderQuestion;
  /**
   * A refusal is read from the outcome, where `ok` is false and an error tells why.
   */
  runTask(accountId: AccountId, task: ExecuteTaskCommand['task']): Promise<TaskOutcome>;
  onClose(): void;
}

const SLOW_MS = 5000;

/**
 * Ends the sentence of a toast, as in “Bills” was not renamed, followed by the reason.
 */
const UNDONE = { create: 'was not made', rename: 'was not renamed', delete: 'was not deleted' };

/** One task at a time; a refusal becomes a sentence. It goes on when the dialog is closed, which may be another one by then. */
function useFolderTask({ question, runTask, onClose }: FolderDialogProps) {
  const { accountId, noun, ask } = question;
  const [fault, setFault] = useState<string>();
  const [progress, setProgress] = useState<'none' | 'busy' | 'slow'>('none');
  // A ref, because the running task must see after its wait whether the dialog is still there; a
  // state would be the one of the render that began it.
  const isOpen = useRef(true);
  useEffect(() => {
    // Set again on each mount of the effect: in Strict Mode React runs the cleanup once in
    // between, which would leave it false in an open dialog.
    isOpen.current = true;
    return () => void (isOpen.current = false);
  }, []);
  return {
    fault,
    setFault,
    isBusy: progress !== 'none',
    slowNote: progress === 'slow' && (
      <Banner tone="info">The mail server takes long. It goes on, also when you close this.</Banner>
    ),
    async run(task: ExecuteTaskCommand['task'], name: string): Promise<void> {
      setProgress('busy');
      setFault(undefined);
      const timer = setTimeout(() => setProgress('slow'), SLOW_MS);
      const outcome = await runTask(accountId, task);
      // Must come before the progress is reset, or a late timer would show the slow note with no
      // task running.
      clearTimeout(timer);
      setProgress('none');
      // After a success a closed dialog stays silent. Calling `onClose` then could close a
      // question that was asked since.
      if (outcome.ok) return isOpen.current ? onClose() : undefined;
      const reason = refusalText(outcome.error, noun);
      // The reason goes where it can be seen: into the open dialog, or else into a toast that also
      // names the folder.
      if (isOpen.current) setFault(reason);
      else toasts.danger(`“${name}” ${UNDONE[ask]}. ${reason}`);
    },
  };
}

export function FolderDialog(props: FolderDialogProps) {
  return props.question.ask === 'delete' ? <DeleteFolder {...props} /> : <NameFolder {...props} />;
}

function NameFolder(props: FolderDialogProps) {
  const { question, onClose } = props;
  const { noun } = question;
  // Also tells the two uses apart below: a folder here means renaming, undefined means creating.
  const renamed = question.ask === 'create' ? undefined : question.folder;
  const parent = question.ask === 'create' ? question.parent : undefined;
  const { fault, setFault, isBusy, slowNote, run } = useFolderTask(props);

  // A fault that can be told beforehand is shown without asking the server. The trimmed name is
  // sent. For a later toast, renaming passes the old label, which the folder still bears after a
  // refusal, and creating passes the new name.
  const save = (name: string) => {
    const known = nameFault(name, noun);
    if (known) setFault(known);
    else if (renamed) void run({ op: 'rename_folder', key: renamed.sourceKey, new_name: name.trim() }, renamed.label);
    else void run({ op: 'create_folder', name: name.trim(), ...(parent && { parent: parent.sourceKey }) }, name.trim());
  };

  return (
    <NameDialog
      {...(renamed ? { title: `Rename ${noun}`, action: 'Rename' } : { title: `New ${noun}`, action: 'Create' })}
      known={renamed?.label}
      hint={parent && `Inside “${parent.label}”`}
      fault={fault}
      isBusy={isBusy}
      onName={save}
      onClose={onClose}
    >
      {slowNote}
    </NameDialog>
  );
}

/**
 * Closing stays possible while the task runs and does not stop it, so the first button then reads
 * Close and no longer Cancel.
 */
function DeleteFolder(props: FolderDialogProps) {
  const { question, onClose } = props;
  const { fault, isBusy, slowNote, run } = useFolderTask(props);
  // Narrows the question so that its folder can be read. It stands after the hook, which has to
  // run in every render.
  if (question.ask !== 'delete') return null;
  const { folder, noun } = question;
  return (
    <Dialog
      title={`Delete “${folder.label}”?`}
      description={
        noun === 'label'
          ? 'Its conversations keep their place and lose only this label.'
          : 'Its mail goes to the Trash.'
      }
      width="narrow"
      isAlert
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>{isBusy ? 'Close' : 'Cancel'}</Button>
          <Button
            look="danger"
            isBusy={isBusy}
            onClick={() => void run({ op: 'delete_folder', key: folder.sourceKey }, folder.label)}
          >
            Delete {noun}
          </Button>
        </>
      }
    >
      {fault && <Banner tone="danger" title={fault} />}
      {slowNote}
    </Dialog>
  );
}
