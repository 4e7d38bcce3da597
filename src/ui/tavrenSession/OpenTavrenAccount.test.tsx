// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import { AUTH_IPC } from '../../../bridge/channels.ts';
import { installTestBridge } from '../testBridge.ts';
import { OpenTavrenAccount, signInToTavren } from './OpenTavrenAccount.tsx';
import { SignInForm } from './SignInForm.tsx';
import { tavrenSession } from './tavrenSession.ts';

afterEach(cleanup);

test('beside a letter that is alone in its window, one signs in over it, also after a session has ended', async () => {
  // The bridge tells of a session that has ended and isn't being retried, of a remembered
  // password, and refuses each login.
  installTestBridge({
    [AUTH_IPC.tavrenAuthState]: () => ({ signedIn: true, platformSessionUsable: false }),
    [AUTH_IPC.tavrenSessionLapse]: () => ({ rail: 'password', reason: 'no_renewal_path', retrying: false }),
    [AUTH_IPC.tavrenRememberState]: () => ({ available: true, remembered: true, email: 'ada@x.example' }),
    [AUTH_IPC.tavrenLogin]: () => ({ ok: false, reason: 'invalid_credentials' }),
  });
  render(<OpenTavrenAccount />);
  // The session is one object for the whole page, so what `attend` begins is ended by `leave` at
  // the close of the test.
  const leave = tavrenSession.attend();
  await act(() => tavrenSession.probe());
  // The component must be rendered by now, since it subscribes to the request in an effect.
  act(signInToTavren);
  // The dialog is loaded by a dynamic import, so it has to be waited for.
  assert.ok(await screen.findByRole('dialog', { name: 'Sign in to Tavren' }));
  assert.equal(screen.getByLabelText<HTMLInputElement>('Email').value, 'ada@x.example');
  assert.ok(tavrenSession.snapshot().sessionLapse, 'whoever closes it is told of the end as before');

  await act(() => tavrenSession.login('ada@x.example', 'a wrong one', false));
  assert.ok(screen.getByText(/^Couldn't sign in/));
  // The first form is still on the page. The new one clears the error in the session that both
  // share, so the words vanish from both.
  render(<SignInForm suggested="password" />);
  assert.equal(screen.queryByText(/^Couldn't sign in/), null, 'another form begins without that');
  leave();
});
