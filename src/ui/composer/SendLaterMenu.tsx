/** Offers times at which the letter may leave. A choice opens its review, and schedules nothing. */
import { useState } from 'react';
import { localTimeFormat } from '../../shared/localTime.ts';
import { scheduleTimeProblem } from '../../shared/sending/scheduleTime.ts';
import { Button } from '../design/Button.tsx';
import { Dialog } from '../design/Dialog.tsx';
import { TextField } from '../design/Field.tsx';
import { Menu, type MenuEntry } from '../design/Menu.tsx';
import { fromLocalInputValue, toLocalInputValue } from './send/localTime.ts';

const HOUR_MS = 60 * 60 * 1000;
const MORNING = 8;
const MONDAY = 1;

function morningIn(days: number, now: Date): Date {
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() + days, MORNING);
}

export function sendLaterTimes(now: Date): { label: string; time: Date }[] {
  const daysToMonday = (MONDAY - now.getDay() + 7) % 7 || 7;
  const evening = new Date(now.getFullYear(), now.getMonth(), now.getDate(), 18);
  return [
    { label: 'In an hour', time: new Date(now.getTime() + HOUR_MS) },
    ...(evening.getTime() - now.getTime() > HOUR_MS ? [{ label: 'This evening', time: evening }] : []),
    { label: 'Tomorrow morning', time: morningIn(1, now) },
    ...(daysToMonday > 1 ? [{ label: 'Monday morning', time: morningIn(daysToMonday, now) }] : []),
  ];
}

const clockTime = localTimeFormat({ weekday: 'short', hour: '2-digit', minute: '2-digit' });

export interface SendLaterMenuProps {
  isDisabled: boolean;
  /** Why the letter can't wait for a time. */
  problem?: string | undefined;
  onSchedule(time: Date): void;
  onSendNow(): void;
}

export function SendLaterMenu({ isDisabled, problem: obstacle, onSchedule, onSendNow }: SendLaterMenuProps) {
  const [times, setTimes] = useState<ReturnType<typeof sendLaterTimes>>([]);
  const [typed, setTyped] = useState<string | null>(null);
  const [problem, setProblem] = useState<string>();
  const choices: MenuEntry[] = [
    ...times.map(({ label, time }) => ({ label, detail: clockTime.format(time), onSelect: () => onSchedule(time) })),
    { label: 'Choose a time…', onSelect: () => setTyped(toLocalInputValue(morningIn(1, new Date()))) },
  ];
  const entries: MenuEntry[] = [
    ...(obstacle === undefined ? choices : [{ kind: 'note' as const, label: obstacle }]),
    { kind: 'separator' },
    { label: 'Send now', onSelect: onSendNow },
  ];
  const close = () => {
    setTyped(null);
    setProblem(undefined);
  };
  const choose = () => {
    const time = fromLocalInputValue(typed ?? '');
    const found = scheduleTimeProblem(time?.getTime(), Date.now());
    if (found || !time) return setProblem(found ?? undefined);
    close();
    onSchedule(time);
  };
  return (
    <>
      <Menu
        align="end"
        entries={entries}
        onOpenChange={(isOpen) => isOpen && setTimes(sendLaterTimes(new Date()))}
        trigger={
          <Button look="quiet" icon="snooze" disabled={isDisabled}>
            Send later
          </Button>
        }
      />
      {typed !== null && (
        <Dialog
          title="Send later"
          width="narrow"
          onClose={close}
          actions={
            <Button look="primary" onClick={choose}>
              Review
            </Button>
          }
        >
          <TextField
            type="datetime-local"
            label="Send at"
            value={typed}
            {...(problem && { error: problem })}
            onChange={(event) => {
              setTyped(event.target.value);
              setProblem(undefined);
            }}
            onKeyDown={({ key }) => key === 'Enter' && choose()}
          />
        </Dialog>
      )}
    </>
  );
}
