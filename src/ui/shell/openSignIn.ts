/*
 * Starts the sign-in without waiting for it, and shows a rejected attempt as a danger toast
 * instead.
 */
import { shownFailure } from '../shownFailure.ts';
import { signInToTavren } from '../tavrenSession/OpenTavrenAccount.tsx';
import { toasts } from '../toast/toasts.ts';

const tellNotOpened = (error: unknown) =>
  toasts.danger(`Couldn’t open sign-in: ${shownFailure(error, 'please try again')}`);

/** From a button. */
export const openSignIn = (): void => void signInToTavren().catch(tellNotOpened);
