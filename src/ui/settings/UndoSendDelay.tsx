/** For how long a confirmed message can be taken back. */
import { useState } from 'react';
import { readUndoSendDelay, UNDO_SEND_DELAY_MAX_MS, writeUndoSendDelayMs } from '../composer/composePrefs.ts';
import { TextField } from '../design/Field.tsx';

const MOST_SECONDS = UNDO_SEND_DELAY_MAX_MS / 1000;
const NOTES = {
  invalid_delay: `A whole number of seconds up to ${MOST_SECONDS}. The delay was not changed.`,
  storage: 'The delay couldn’t be saved. Nothing was changed.',
};

const storedMs = () => readUndoSendDelay().ms;

export function UndoSendDelay() {
  const [text, setText] = useState(() => String(storedMs() / 1000));
  const [note, setNote] = useState<string>();
  /** As it was before the field was gone to: of "120", "12" was no wish, nor is what is left while somebody deletes. */
  const [beforeMs, setBeforeMs] = useState(storedMs);
  const change = (typed: string) => {
    setText(typed);
    if (!typed) {
      writeUndoSendDelayMs(beforeMs);
      return setNote(undefined);
    }
    const seconds = Number(typed);
    const written = writeUndoSendDelayMs(Number.isInteger(seconds) ? seconds * 1000 : Number.NaN);
    if (!written.ok && written.reason === 'invalid_delay') writeUndoSendDelayMs(beforeMs);
    setNote(written.ok ? undefined : NOTES[written.reason]);
  };
  return (
    <TextField
      type="number"
      label="Undo send delay"
      className="undo-delay"
      hint="So many seconds a message that you have confirmed waits and can be taken back. With 0 it leaves at once."
      min={0}
      max={MOST_SECONDS}
      step={1}
      value={text}
      {...(note && { error: note })}
      onFocus={() => setBeforeMs(storedMs())}
      onChange={({ target }) => change(target.validity.badInput ? 'NaN' : target.value)}
      // Whoever scrolls on wants no other delay. The browser turns the number of a field that has the focus.
      onWheel={({ currentTarget }) => currentTarget.blur()}
      onBlur={() => setText(String(storedMs() / 1000))}
    />
  );
}
