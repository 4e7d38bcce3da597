// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, test } from 'vitest';
import { SegmentedControl, Switch } from './Choice.tsx';
import { Select } from './Field.tsx';

afterEach(cleanup);

const options = ['off', 'on', 'ask'].map((value) => ({ value, label: value }));
/**
 * Each control brings the same three steps, so one test serves them all. The switch knows two
 * states only, hence its mapping to on and off; its press flips it and ignores the value it is
 * handed.
 */
const controls = {
  'a switch': {
    draw: (value: string, choose: (value: string) => unknown) => (
      <Switch label="Agents" isChecked={value === 'on'} onChange={(isOn) => choose(isOn ? 'on' : 'off')} />
    ),
    press: () => fireEvent.click(screen.getByRole('switch')),
    shows: () => (screen.getByRole<HTMLInputElement>('switch').checked ? 'on' : 'off'),
  },
  'a choice': {
    draw: (value: string, choose: (value: string) => unknown) => (
      <SegmentedControl label="Agents" options={options} value={value} onChange={choose} />
    ),
    press: (value: string) => fireEvent.click(screen.getByRole('radio', { name: value })),
    shows: () => screen.getByRole<HTMLInputElement>('radio', { checked: true }).labels![0]!.textContent,
  },
  'a list': {
    draw: (value: string, choose: (value: string) => unknown) => (
      <Select label="Agents" options={options} value={value} onChange={choose} />
    ),
    press: (value: string) => fireEvent.change(screen.getByRole('combobox'), { target: { value } }),
    shows: () => screen.getByRole<HTMLSelectElement>('combobox').value,
  },
};

for (const [name, { draw, press, shows }] of Object.entries(controls)) {
  test(`${name} that is still at work on one press carries out the last one after it`, async () => {
    const done: string[] = [];
    // Each change waits until its entry here is called, so the length tells how many are at work.
    const ends: (() => void)[] = [];
    function Page() {
      const [value, setValue] = useState('off');
      return draw(value, async (chosen) => {
        await new Promise<void>((end) => ends.push(end));
        done.push(chosen);
        // Refused.
        if (done.length < 3) setValue(chosen);
      });
    }
    render(<Page />);
    // Ends the oldest change. The async act also lets the follow-up run, which may start the
    // waiting press and add a new entry.
    const end = () => act(async () => ends.shift()!());
    press('on');
    assert.equal(shows(), 'on');
    press('off');
    // The second press shows at once but has not begun: only the first is at work.
    assert.deepEqual([shows(), ends.length], ['off', 1]);
    // Ending the first sets the value to on and starts the waiting off; the second call ends that
    // one.
    await end();
    await end();
    // Both were carried out in the order pressed, and nothing is left at work.
    assert.deepEqual([shows(), done, ends.length], ['off', ['on', 'off'], 0]);
    press('on');
    await end();
    // The third change ends without setting the value, so the control falls back from on to the
    // off it still holds.
    assert.deepEqual([shows(), done.length], ['off', 3]);
  });
}
