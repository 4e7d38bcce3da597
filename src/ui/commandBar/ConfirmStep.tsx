/** Asks before something that can't be undone. The way back has the focus. */
import { useId, useLayoutEffect, useRef } from 'react';
import { Button } from '../design/Button.tsx';
import type { CommandDef } from './commands.ts';
import { moveFocus } from '../focus.ts';

export interface ConfirmStepProps {
  command: CommandDef;
  /** Named where there are several. */
  mailbox: string | undefined;
  onCancel(): void;
  onConfirm(): void;
}

/**
 * The description names both paragraphs even if one isn't rendered; an id that matches no element
 * adds nothing to it. The confirming button repeats the command's title, so it says what will
 * happen.
 */
export function ConfirmStep({ command, mailbox, onCancel, onConfirm }: ConfirmStepProps) {
  const { title, reversibility } = command;
  const cancelRef = useRef<HTMLButtonElement>(null);
  const id = useId();
  // A layout effect runs before the browser paints, so an Enter pressed right away lands on
  // Cancel. The empty list makes this happen once, on mounting; later renders don't pull the focus
  // back.
  useLayoutEffect(() => moveFocus(cancelRef.current), []);
  return (
    <div
      className="command-confirm"
      role="alertdialog"
      aria-label={`Confirm: ${title}`}
      aria-describedby={`${id}-mailbox ${id}-warning`}
    >
      <h2>{title}</h2>
      {mailbox && (
        <p id={`${id}-mailbox`}>
          Mailbox: <strong>{mailbox}</strong>
        </p>
      )}
      {reversibility.kind === 'irreversible' && <p id={`${id}-warning`}>{reversibility.warning}</p>}
      <footer>
        <Button ref={cancelRef} onClick={onCancel}>
          Cancel
        </Button>
        <Button look="danger" onClick={onConfirm}>
          {title}
        </Button>
      </footer>
    </div>
  );
}
