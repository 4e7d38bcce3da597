/** Leads whoever on the page asks for it to where one signs in to Tavren: beside the mail, or over a letter that is alone. */
import { useEffect, useState } from 'react';
import { createBus } from '../createBus.ts';
import { ErrorBoundary } from '../design/ErrorBoundary.tsx';
import { claimFocus } from '../focus.ts';
import { later } from '../later.tsx';
import { tavrenSession } from './tavrenSession.ts';

const TavrenAccountDialog = later(async () => (await import('./TavrenAccount.tsx')).TavrenAccountDialog);

const wanted = createBus<void>();
export const onSignInWanted = wanted.subscribe;

export const signInToTavren = (): void =>
  claimFocus().fulfil(() => {
    tavrenSession.wantForm();
    wanted.publish();
  });

export function OpenTavrenAccount() {
  const [isOpen, setOpen] = useState(false);
  useEffect(() => onSignInWanted(() => setOpen(true)), []);
  if (!isOpen) return null;
  return (
    <ErrorBoundary label="Your Tavren account">
      <TavrenAccountDialog onClose={() => setOpen(false)} />
    </ErrorBoundary>
  );
}
