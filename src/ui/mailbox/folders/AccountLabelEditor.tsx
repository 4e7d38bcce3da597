/** Gives a mailbox a name of the user's own, in the place of its row. A name that was not kept stays to be tried again. */
import { useEffect, useId, useRef, useState, type KeyboardEvent } from 'react';
import { shownFailure } from '../../shownFailure.ts';
import { AccountAvatar } from '../../accountsHub/AccountAvatar.tsx';
import { Button } from '../../design/Button.tsx';
import type { AccountSwitcherProps } from './AccountSwitcher.tsx';
import { claimFocus, moveFocus, selectWords } from '../../focus.ts';

export interface AccountLabelEditorProps extends Pick<AccountSwitcherProps, 'onRename'> {
  account: AccountSwitcherProps['accounts'][number];
  /**
   * Called after the name was kept and also on cancelling; the owner is to take the editor away.
   */
  onEnd(): void;
}

export function AccountLabelEditor({ account, onRename, onEnd }: AccountLabelEditorProps) {
  const { accountId, displayName, importedDisplayName, email } = account;
  // Only the first value: a display name that changes meanwhile does not overwrite what is being
  // typed.
  const [label, setLabel] = useState(displayName);
  const [isSaving, setSaving] = useState(false);
  const [fault, setFault] = useState<string>();
  const inputRef = useRef<HTMLInputElement>(null);
  const hintId = useId();
  useEffect(() => selectWords(inputRef.current), []);

  const save = async () => {
    // The disabled button does not stop Enter in the field, which comes here too. Without this a
    // second save could start beside the first.
    if (isSaving) return;
    // Claimed before the wait, and both outcomes then pass through the claim.
    const { fulfil } = claimFocus();
    setSaving(true);
    setFault(undefined);
    try {
      await onRename(accountId, label);
    } catch (error) {
      // The label is left as typed, and saving is unlocked for another try. After a success it
      // stays locked, since the editor ends.
      return fulfil(() => {
        setFault(shownFailure(error, 'The name couldn’t be saved.'));
        setSaving(false);
        moveFocus(inputRef.current);
      });
    }
    fulfil(onEnd);
  };
  const handleKey = (event: KeyboardEvent) => {
    if (event.key === 'Escape') {
      // Marks the key as used. The accounts panel around this editor skips such an Escape, so only
      // the editor closes and not the whole panel.
      event.preventDefault();
      onEnd();
    } else if (event.key === 'Enter' && event.target === inputRef.current) {
      // Only for the field: on a button Enter keeps its own meaning, so that on Cancel it does not
      // save.
      event.preventDefault();
      void save();
    }
  };
  // Compares the name in force, not the typed one. Imported “Work” shown as “Office” gives the
  // hint about resetting; null means that there is no imported name to return to.
  const isOverriding = importedDisplayName !== null && importedDisplayName !== displayName;

  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- its keys are those of the field and the buttons
    <div className="account-editor" onKeyDown={handleKey}>
      <AccountAvatar accountId={accountId} label={displayName} size={24} />
      <div>
        <input
          ref={inputRef}
          className="tavren-input"
          aria-label="Account label"
          aria-describedby={hintId}
          maxLength={80}
          placeholder={importedDisplayName || email || 'Account name'}
          value={label}
          onChange={(event) => setLabel(event.target.value)}
        />
        <p id={hintId}>
          {isOverriding
            ? `Imported as “${importedDisplayName}” — clear to reset`
            : 'A local label, just for you. Enter to save, Esc to cancel.'}
        </p>
        {fault && (
          <p className="account-fault" role="alert">
            {fault}
          </p>
        )}
        <Button size="small" look="primary" disabled={isSaving} onClick={() => void save()}>
          {isSaving ? 'Saving…' : 'Save'}
        </Button>
        <Button size="small" look="quiet" onClick={onEnd}>
          Cancel
        </Button>
      </div>
    </div>
  );
}
