/** The dialog that signs in to Tavren, for whoever on the page asks for it. */
import { useSyncExternalStore } from 'react';
import { createStore } from '../createStore.ts';
import { ErrorBoundary } from '../design/ErrorBoundary.tsx';
import { claimFocus } from '../focus.ts';
import { later } from '../later.tsx';
import { tavrenSession } from './tavrenSession.ts';

const TavrenAccountDialog = later(async () => (await import('./TavrenAccount.tsx')).TavrenAccountDialog);

const isOpen = createStore(false);

export async function signInToTavren(): Promise<void> {
  const { fulfil } = claimFocus();
  const { signedIn, sessionLapse } = tavrenSession.snapshot();
  // What is left of a sign-in that has ended would keep the form away.
  if (!signedIn && sessionLapse) await tavrenSession.logout(false);
  fulfil(() => isOpen.set(true));
}

export function OpenTavrenAccount() {
  if (!useSyncExternalStore(isOpen.subscribe, isOpen.snapshot)) return null;
  return (
    <ErrorBoundary label="Your Tavren account">
      <TavrenAccountDialog onClose={() => isOpen.set(false)} />
    </ErrorBoundary>
  );
}
