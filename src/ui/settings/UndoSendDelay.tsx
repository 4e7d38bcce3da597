/** For how long a confirmed message can be taken back. */
import { useState } from 'react';
import { readUndoSendDelay, writeUndoSendDelayMs } from '../composer/composePrefs.ts';
import { Select } from '../design/Field.tsx';

const SECONDS = [0, 5, 10, 20, 30];

export function UndoSendDelay() {
  // Each change draws anew, and what is drawn is read anew.
  const [isRefused, setRefused] = useState(false);
  const [, setChanges] = useState(0);
  const seconds = readUndoSendDelay().ms / 1000;
  const options = [...new Set([...SECONDS, seconds])]
    .sort((a, b) => a - b)
    .map((value) => ({ value: String(value), label: value === 0 ? 'Off' : `${value} seconds` }));
  return (
    <Select
      label="Undo send"
      hint={
        isRefused
          ? 'The delay couldn’t be saved. Nothing was changed.'
          : 'A message you have confirmed waits this long, and can be taken back.'
      }
      options={options}
      value={String(seconds)}
      onChange={(value) => {
        setRefused(!writeUndoSendDelayMs(Number(value) * 1000).ok);
        setChanges((count) => count + 1);
      }}
    />
  );
}
