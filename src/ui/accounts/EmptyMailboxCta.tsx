/** The way out wherever there is no mailbox yet. */
import { Button, type ButtonProps } from '../design/Button.tsx';

export function EmptyMailboxCta({ onAddMailbox, look }: { onAddMailbox(): void; look?: ButtonProps['look'] }) {
  return (
    <Button look={look} onClick={onAddMailbox}>
      Add a mailbox
    </Button>
  );
}
