/** What the menu of a mailbox opens: a new name, mail from files, and the question before it is removed. */
import { useRef, useState, type FormEvent } from 'react';
import { failureText } from '../../shared/failureText.ts';
import { ImportMail } from '../accounts/ImportMail.tsx';
import { makeImportRunner } from '../accounts/importRunner.ts';
import { getBridge } from '../bridge/bridge.ts';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { Dialog } from '../design/Dialog.tsx';
import { TextField } from '../design/Field.tsx';
import { deviceNoun } from '../deviceNoun.ts';
import type { AccountSummary } from './accountRecord.ts';
import type { UseAccounts } from './accountsHub.ts';

interface AccountDialogProps {
  account: AccountSummary;
  onClose(): void;
}

export function RenameAccount({
  account,
  onRename,
  onClose,
}: AccountDialogProps & { onRename: UseAccounts['renameAccount'] }) {
  const { accountId, displayName, importedDisplayName, email } = account;
  const [name, setName] = useState(displayName);
  const [fault, setFault] = useState<string>();
  const [isBusy, setBusy] = useState(false);
  const formId = `rename-${accountId}`;

  const save = async (event: FormEvent) => {
    event.preventDefault();
    setBusy(true);
    try {
      await onRename(accountId, name);
      onClose();
    } catch (error) {
      setFault(`Couldn’t rename: ${failureText(error, 'unknown error')}`);
      setBusy(false);
    }
  };

  return (
    <Dialog
      title="Rename mailbox"
      width="narrow"
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" form={formId} look="primary" isBusy={isBusy}>
            Save
          </Button>
        </>
      }
    >
      <form id={formId} className="tavren-dialog-form" onSubmit={(event) => void save(event)}>
        <TextField
          label="Account label"
          hint={`Only on ${deviceNoun()}. Leave it empty for “${importedDisplayName ?? email}”.`}
          error={fault}
          value={name}
          maxLength={80}
          onFocus={(event) => event.target.select()}
          onChange={(event) => setName(event.target.value)}
        />
      </form>
    </Dialog>
  );
}

export function ImportIntoAccount({ account, onClose }: AccountDialogProps) {
  const [startImport] = useState(() => makeImportRunner(account.accountId));
  return (
    <Dialog title={`Import into ${account.displayName}`} onClose={onClose}>
      <ImportMail onStartImport={startImport} onDone={onClose} />
    </Dialog>
  );
}

export function RemoveAccount({ account: { accountId, displayName }, onClose }: AccountDialogProps) {
  const [isBusy, setBusy] = useState(false);
  const [fault, setFault] = useState<string | null>(null);
  const cancelRef = useRef<HTMLButtonElement>(null);

  const remove = async () => {
    setBusy(true);
    setFault(null);
    try {
      const { ok, error } = await getBridge().accounts.remove(accountId);
      if (ok) {
        onClose();
        return;
      }
      setFault(error || COULD_NOT_REMOVE);
    } catch (error) {
      setFault(failureText(error, COULD_NOT_REMOVE));
    }
    setBusy(false);
  };

  return (
    <Dialog
      title={`Remove ${displayName}?`}
      description={`The stored sign-in and all mail of this account are deleted from ${deviceNoun()}, what you imported too. The mail on its server stays as it is.`}
      width="narrow"
      isAlert
      initialFocus={cancelRef}
      onClose={onClose}
      actions={
        <>
          <Button ref={cancelRef} onClick={onClose}>
            Cancel
          </Button>
          <Button look="danger" isBusy={isBusy} onClick={() => void remove()}>
            {isBusy ? 'Removing…' : 'Remove'}
          </Button>
        </>
      }
    >
      {fault && <Banner tone="danger">{fault}</Banner>}
    </Dialog>
  );
}

const COULD_NOT_REMOVE = "Couldn't remove this account from this device.";
