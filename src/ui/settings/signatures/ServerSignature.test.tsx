// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import { wireSummaryToUi } from '../../accountsHub/accountRecord.ts';
import { toasts } from '../../toast/toasts.ts';
import { installTestMailbox, refused } from '../capabilityGate/testMailbox.ts';
import { ServerSignature } from './ServerSignature.tsx';

// Also unmounts what a failed assertion has left standing in the middle of a pass.
afterEach(cleanup);

const ADA = wireSummaryToUi({
  account_id: 'acc:ada@x.example',
  email: 'ada@x.example',
  display_name: 'Ada',
  oauth_provider: 'google',
});

test('a copy that the provider refuses is told beside its button, or to whoever has gone on meanwhile', async () => {
  // The first pass stays in the section until the refusal comes, the second leaves before it.
  for (const hasGoneOn of [false, true]) {
    // Held open, so that the test decides whether the answer comes before or after the unmounting.
    const copying = Promise.withResolvers<object>();
    installTestMailbox({ list_rules: { event: 'rules', rules: [] }, set_signature: () => copying.promise });
    const target = { kind: 'account', accountId: ADA.accountId } as const;
    render(<ServerSignature account={ADA} target={target} savedHtml="Ada" hasUnsavedChanges={false} />);
    // Lets effects and promises that are already due settle before the button is looked for.
    await act(async () => {});
    await act(async () => void fireEvent.click(screen.getByRole('button', { name: /on the server too/ })));
    if (hasGoneOn) cleanup();
    await act(async () => copying.resolve(refused('too long')));
    // True on both sides when the line is absent and the user has left, false on both when it is
    // shown.
    assert.equal(screen.queryByText('The server copy was not changed: too long') === null, hasGoneOn);
    const late = 'The signature of ada@x.example was not copied to its provider: too long';
    assert.deepEqual(
      toasts.snapshot().map(({ message }) => message),
      hasGoneOn ? [late] : [],
    );
    // After the first pass the component still stands, and the next `getByRole` would find two
    // buttons.
    cleanup();
  }
  // The store outlives the components, and the second pass has left its message there.
  toasts.clear();
});
