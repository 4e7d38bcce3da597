/** Asks for a folder's name, or whether it is to go. What was typed stays until it was taken. */
import { useId, useState, type FormEvent } from 'react';
import type { ExecuteTaskCommand } from '../../../../bridge/gates.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import { Banner } from '../../design/Banner.tsx';
import { Button } from '../../design/Button.tsx';
import { Dialog } from '../../design/Dialog.tsx';
import { TextField } from '../../design/Field.tsx';
import type { TaskOutcome } from '../../mailTasks.ts';
import { usePlace } from '../../place.ts';
import { toasts } from '../../toast/toasts.ts';
import { nameFault, refusalText, type FolderNoun } from './folderFaults.ts';
import type { UnifiedFolderItem } from './folderModel.ts';

export type FolderQuestion = { accountId: AccountId; noun: FolderNoun } & (
  | { ask: 'create'; parent?: UnifiedFolderItem }
  | { ask: 'rename' | 'delete'; folder: UnifiedFolderItem }
);

export interface FolderDialogProps {
  question: FolderQuestion;
  runTask(accountId: AccountId, task: ExecuteTaskCommand['task']): Promise<TaskOutcome>;
  onClose(): void;
}

/** One task at a time; a refusal becomes a sentence. */
function useFolderTask({ question: { accountId, noun }, runTask, onClose }: FolderDialogProps) {
  const [fault, setFault] = useState<string>();
  const [isBusy, setBusy] = useState(false);
  const enter = usePlace(accountId);
  return {
    fault,
    setFault,
    isBusy,
    async run(task: ExecuteTaskCommand['task']): Promise<void> {
      setBusy(true);
      setFault(undefined);
      const isStillAsked = enter();
      const outcome = await runTask(accountId, task);
      const refusal = outcome.ok ? undefined : refusalText(outcome.error, noun);
      // Whoever has closed this dialog may be in the middle of the next one.
      if (!isStillAsked()) {
        if (refusal) toasts.danger(refusal);
        return;
      }
      setBusy(false);
      setFault(refusal);
      if (outcome.ok) onClose();
    },
  };
}

export function FolderDialog(props: FolderDialogProps) {
  return props.question.ask === 'delete' ? <DeleteFolder {...props} /> : <NameFolder {...props} />;
}

function NameFolder(props: FolderDialogProps) {
  const { question, onClose } = props;
  const { noun } = question;
  const renamed = question.ask === 'create' ? undefined : question.folder;
  const parent = question.ask === 'create' ? question.parent : undefined;
  const { fault, setFault, isBusy, run } = useFolderTask(props);
  const [name, setName] = useState(renamed?.label ?? '');
  const formId = useId();

  const save = (event: FormEvent) => {
    event.preventDefault();
    const known = nameFault(name, noun);
    if (known) setFault(known);
    else if (renamed) void run({ op: 'rename_folder', key: renamed.sourceKey, new_name: name.trim() });
    else void run({ op: 'create_folder', name: name.trim(), ...(parent && { parent: parent.sourceKey }) });
  };

  return (
    <Dialog
      title={renamed ? `Rename ${noun}` : `New ${noun}`}
      width="narrow"
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" form={formId} look="primary" isBusy={isBusy}>
            {renamed ? 'Rename' : 'Create'}
          </Button>
        </>
      }
    >
      <form id={formId} className="tavren-dialog-form" onSubmit={save}>
        <TextField
          label="Name"
          hint={parent && `Inside “${parent.label}”`}
          error={fault}
          value={name}
          autoComplete="off"
          spellCheck={false}
          onFocus={(event) => event.target.select()}
          onChange={(event) => setName(event.target.value)}
        />
      </form>
    </Dialog>
  );
}

function DeleteFolder(props: FolderDialogProps) {
  const { question, onClose } = props;
  const { fault, isBusy, run } = useFolderTask(props);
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
          <Button onClick={onClose}>Cancel</Button>
          <Button
            look="danger"
            isBusy={isBusy}
            onClick={() => void run({ op: 'delete_folder', key: folder.sourceKey })}
          >
            Delete {noun}
          </Button>
        </>
      }
    >
      {fault && <Banner tone="danger" title={fault} />}
    </Dialog>
  );
}
