/** What the buttons of a mailbox open: a new name, mail from files, and what one should know before it goes. */
import { useEffect, useRef, useState, useSyncExternalStore, type FormEvent } from 'react';
import type { RemoveAccountResult } from '../../../bridge/accounts.ts';
import { shownFailure } from '../shownFailure.ts';
import { MailboxImport } from '../accounts/MailboxImport.tsx';
import { getBridge } from '../bridge/bridge.ts';
import { createPolled } from '../createPolled.ts';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { Dialog } from '../design/Dialog.tsx';
import { TextField, useMarkedOnce } from '../design/Field.tsx';
import { Inset } from '../design/Inset.tsx';
import { deviceNoun } from '../deviceNoun.ts';
import { toasts } from '../toast/toasts.ts';
import { SendPermission } from './SendPermission.tsx';
import type { AccountSummary } from './accountRecord.ts';
import type { AccountsSectionProps } from './AccountsView.tsx';
import { unsentLettersWarning } from './unsentLetters.ts';

interface AccountChangeProps {
  account: AccountSummary;
  onClose(): void;
}

export function RenameAccount({
  account,
  onRename,
  onClose,
}: AccountChangeProps & Pick<AccountsSectionProps, 'onRename'>) {
  const { accountId, displayName, importedDisplayName, email } = account;
  const [name, setName] = useState(displayName);
  const mark = useMarkedOnce();
  const [fault, setFault] = useState<string>();
  const [isBusy, setBusy] = useState(false);

  const save = async (event: FormEvent) => {
    event.preventDefault();
    if (isBusy) return;
    setBusy(true);
    try {
      const answer = await onRename(accountId, name.trim());
      if (answer?.ok === false) throw new Error(answer.error);
      onClose();
    } catch (error) {
      setFault(`Couldn’t rename: ${shownFailure(error, 'unknown error')}`);
      setBusy(false);
    }
  };

  return (
    <Inset label={`New name for ${displayName}`} className="tavren-account-inset" onClose={onClose}>
      <form onSubmit={(event) => void save(event)}>
        <TextField
          onFocus={mark}
          label="Account label"
          hint={`Only on ${deviceNoun()}. Leave it empty for “${importedDisplayName ?? email}”.`}
          error={fault}
          value={name}
          maxLength={80}
          onChange={(event) => setName(event.target.value)}
        />
        <div className="tavren-account-answers">
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" look="primary" isBusy={isBusy}>
            Save
          </Button>
        </div>
      </form>
    </Inset>
  );
}

export function ImportIntoAccount({ account, onClose }: AccountChangeProps) {
  const { accountId, displayName } = account;
  return (
    <Dialog title={`Import into ${displayName}`} onClose={onClose}>
      <MailboxImport accountId={accountId} displayName={displayName} onDone={onClose} />
    </Dialog>
  );
}

/** A letter may leave while the question is open. */
const COUNT_LETTERS_EVERY_MS = 3000;

export interface RemoveAccountProps extends AccountChangeProps {
  removeAccount: AccountsSectionProps['removeAccount'];
  /** A removal that has begun goes on when its question is closed. */
  isRemoving: boolean;
  onRemoving(isRemoving: boolean): void;
  onRemoved(account: AccountSummary): void;
}

export function RemoveAccount(props: RemoveAccountProps) {
  const { account, removeAccount = getBridge().accounts.remove, isRemoving, onRemoving, onRemoved, onClose } = props;
  const { accountId, displayName } = account;
  const [fault, setFault] = useState<string | null>(null);
  const [letters] = useState(() =>
    createPolled(() => unsentLettersWarning(getBridge().live, accountId), COUNT_LETTERS_EVERY_MS),
  );
  const warning = useSyncExternalStore(letters.subscribe, letters.snapshot);
  const cancelRef = useRef<HTMLButtonElement>(null);
  const isOpenRef = useRef(true);
  useEffect(() => {
    isOpenRef.current = true;
    return () => {
      isOpenRef.current = false;
    };
  }, []);

  const remove = async () => {
    setFault(null);
    onRemoving(true);
    const refusal = await refusalOf(() => removeAccount(accountId));
    onRemoving(false);
    if (refusal === null) onRemoved(account);
    // The question goes with its mailbox, also where something of it is left.
    if (!isOpenRef.current) {
      if (refusal !== null) toasts.danger(`${displayName}: ${refusal}`, { durationMs: 15_000 });
    } else if (refusal === null) onClose();
    else setFault(refusal);
  };

  return (
    <Inset
      label={`Confirm removing ${displayName}`}
      className="tavren-account-inset"
      initialFocus={cancelRef}
      onClose={onClose}
    >
      <strong>{`Remove ${displayName}?`}</strong>
      <p>{`The stored sign-in and all mail of this account are deleted from ${deviceNoun()}, what you imported too. The mail on its server stays as it is.`}</p>
      {warning && !isRemoving && <Banner tone="warning">{warning}</Banner>}
      {fault && <Banner tone="danger">{fault}</Banner>}
      <div className="tavren-account-answers">
        <Button ref={cancelRef} onClick={onClose}>
          {isRemoving ? 'Close' : 'Cancel'}
        </Button>
        <Button look="danger" disabled={warning === undefined} isBusy={isRemoving} onClick={() => void remove()}>
          {isRemoving ? 'Removing…' : 'Remove'}
        </Button>
      </div>
    </Inset>
  );
}

const COULD_NOT_REMOVE = "Couldn't remove this account from this device.";

/** Answers what went wrong. */
async function refusalOf(removal: () => Promise<RemoveAccountResult>): Promise<string | null> {
  try {
    const { ok, error } = await removal();
    return ok ? null : error || COULD_NOT_REMOVE;
  } catch (error) {
    return shownFailure(error, COULD_NOT_REMOVE);
  }
}

/** A mailbox in the cloud has no sign-in here that could be deleted. */
export function StopSyncing({ account, onClose }: AccountChangeProps) {
  const { accountId, email, displayName, oauthProvider } = account;
  return (
    <Inset label={`How to stop syncing ${email || displayName}`} className="tavren-account-inset" onClose={onClose}>
      <p>
        This mailbox comes from the Tavren ingestion stream. To stop it, turn off{' '}
        <strong>Show Tavren-linked cloud mailboxes</strong> in Settings › Tavren.
      </p>
      {/* No other provider can be asked. */}
      {oauthProvider && (
        <SendPermission accountId={accountId} className="tavren-account-permission">
          <span>If it can’t send, its provider may have to let Tavren in anew.</span>
        </SendPermission>
      )}
      <div className="tavren-account-answers">
        <Button onClick={onClose}>Got it</Button>
      </div>
    </Inset>
  );
}
