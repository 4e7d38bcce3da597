// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, test, vi } from 'vitest';
import { Dialog } from './Dialog.tsx';
import { deriveErrorState, ErrorBoundary } from './ErrorBoundary.tsx';

afterEach(cleanup);

test('keeps a fault within its surface, with the unsent text in reach, until the user tries again', () => {
  // React reports caught render errors to the console too; this keeps the expected ones out of the
  // test output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Lives outside the component, so that it outlasts the failed render and decides how the next
  // one goes.
  let isBroken = true;
  const Editor = () => {
    if (isBroken) throw new Error('boom');
    return <p>Writing</p>;
  };
  render(
    <>
      <p>Inbox</p>
      <ErrorBoundary label="Composer" draftText={'Dear Ada,\n  thank you'}>
        <Editor />
      </ErrorBoundary>
    </>,
  );
  assert.ok(screen.getByText('Inbox'));
  // Checks the order too: label, draft, then message. The `s` flag lets the dots run across line
  // breaks, and the draft's own break and indent must survive.
  assert.match(screen.getByRole('alert').textContent, /Composer.*Dear Ada,\n {2}thank you.*boom/s);

  // Has to change before the click, since trying again renders the editor at once.
  isBroken = false;
  fireEvent.click(screen.getByRole('button', { name: 'Try again' }));
  assert.ok(screen.getByText('Writing'));
  assert.equal(screen.queryByRole('alert'), null);
});

test('a fault in what is shown ends with it', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const Letter = ({ name }: { name: string }) => {
    if (name === 'bad') throw new Error('boom');
    return <p>{name}</p>;
  };
  // Both renders put the same boundary in the same place, so React keeps its state and only the
  // change of `shown` can clear the fault.
  const of = (name: string) => (
    <ErrorBoundary label="Letter" shown={name}>
      <Letter name={name} />
    </ErrorBoundary>
  );
  const { rerender } = render(of('bad'));
  assert.ok(screen.getByRole('alert'));
  rerender(of('good'));
  assert.ok(screen.getByText('good'));
});

test('a dialog whose content fails can still be closed', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const Broken = () => {
    throw new Error('boom');
  };
  const close = vi.fn();
  render(
    <Dialog title="Settings" onClose={close}>
      <Broken />
    </Dialog>,
  );
  // The dialog passes its title as the boundary's label. Its close button is outside that
  // boundary, so it survives the fault.
  assert.match(screen.getByRole('alert').textContent, /^Settings stopped/);
  fireEvent.click(screen.getByRole('button', { name: 'Close' }));
  assert.equal(close.mock.calls.length, 1);
});

test('finds words for whatever was thrown', () => {
  // Only real errors and strings bring their own words; an object that merely has a `message` does
  // not.
  const thrown = [new Error('boom'), 'something went wrong', { message: 'not an error' }, null, undefined];
  assert.deepEqual(
    thrown.map((value) => deriveErrorState(value).message),
    ['boom', 'something went wrong', 'Unknown render error', 'Unknown render error', 'Unknown render error'],
  );
});
