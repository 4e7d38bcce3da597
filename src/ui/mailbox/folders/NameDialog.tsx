/** Asks for a name, with the known one marked, so that the first letter replaces it. */
import { useId, useState, type ReactNode } from 'react';
import { Button } from '../../design/Button.tsx';
import { Dialog } from '../../design/Dialog.tsx';
import { TextField, useMarkedOnce } from '../../design/Field.tsx';

export interface NameDialogProps {
  title: string;
  /** What the button says that takes the name. */
  action: string;
  known?: string | undefined;
  hint?: string | undefined;
  fault: string | undefined;
  /** A name is being taken: that goes on when the dialog is closed. */
  isBusy?: boolean;
  children?: ReactNode;
  onName(name: string): void;
  onClose(): void;
}

export function NameDialog(props: NameDialogProps) {
  const { title, action, known = '', hint, fault, isBusy = false, children, onName, onClose } = props;
  const [name, setName] = useState(known);
  const formId = useId();
  const mark = useMarkedOnce();
  return (
    <Dialog
      title={title}
      width="narrow"
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>{isBusy ? 'Close' : 'Cancel'}</Button>
          <Button type="submit" form={formId} look="primary" isBusy={isBusy}>
            {action}
          </Button>
        </>
      }
    >
      <form
        id={formId}
        className="tavren-dialog-form"
        onSubmit={(event) => {
          event.preventDefault();
          onName(name);
        }}
      >
        <TextField
          onFocus={mark}
          label="Name"
          hint={hint}
          error={fault}
          value={name}
          autoComplete="off"
          spellCheck={false}
          onChange={(event) => setName(event.target.value)}
        />
      </form>
      {children}
    </Dialog>
  );
}
