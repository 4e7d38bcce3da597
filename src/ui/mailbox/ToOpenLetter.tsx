/** From the list to the text of what is open, past all that can be done with it. Seen only by who comes there by keyboard. */
import { useSyncExternalStore } from 'react';
import { Button } from '../design/Button.tsx';
import type { Mailbox } from './mailbox.ts';
import { goToLetter } from './readingFocus.ts';

/** Who can't see that something is open hears whose it is. */
export const nameOfOpen = ({ from, subject }: { from: string; subject: string }) =>
  `${subject || '(no subject)'}, from ${from}`;

export function ToOpenLetter({ state, rowOf }: Pick<Mailbox, 'state' | 'rowOf'>) {
  const openId = useSyncExternalStore(state.subscribe, () => state.snapshot().open?.threadId);
  const row = openId === undefined ? undefined : rowOf(openId);
  return (
    row && (
      <Button className="to-open-letter" size="small" onClick={goToLetter}>
        Read {nameOfOpen(row)}
      </Button>
    )
  );
}
