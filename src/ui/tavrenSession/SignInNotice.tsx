/** Says before anything is typed why no sign-in should be given now, and what helps. */
import { useEffect, useState } from 'react';
import type { SignInObstacle } from '../../../bridge/accounts.ts';
import { getBridge } from '../bridge/bridge.ts';
import { Banner } from '../design/Banner.tsx';

/**
 * By platform. One that isn't listed gets `USUAL_REMEDY`.
 */
const REMEDIES: Partial<Record<string, string>> = {
  linux: 'Install or unlock a Secret Service, such as GNOME Keyring or KWallet, then reopen Tavren Mail.',
};
const USUAL_REMEDY = 'Sign in to your user account again, then reopen Tavren Mail.';

/**
 * With `needsKeychain` false, as in the sign-in form, only the missing keychain is passed over.
 * The warning of an open window comes either way.
 */
export function SignInNotice({ needsKeychain = true }: { needsKeychain?: boolean }) {
  const [obstacle, setObstacle] = useState<SignInObstacle | null>(null);
  const { accounts, platform } = getBridge();
  useEffect(() => {
    // An answer that arrives after the notice has gone, or after `accounts` was replaced, is
    // dropped.
    let isShown = true;
    accounts.signInObstacle().then(
      (found) => isShown && setObstacle(found),
      () => {
        // The form tells in the end.
      },
    );
    return () => {
      isShown = false;
    };
  }, [accounts]);
  // Null stands for no obstacle, for no answer yet and for a failed question alike: nothing is
  // drawn in these cases.
  if (!obstacle || (obstacle === 'no_keychain' && !needsKeychain)) return null;
  if (obstacle === 'open_window') {
    return (
      <Banner tone="warning" title="Diagnostics are on">
        Other programs may read what is typed here, so type no password. Start Tavren Mail without that to sign in.
      </Banner>
    );
  }
  return (
    <Banner tone="warning" title="No keychain">
      {`Sign-ins are kept with your system’s keychain alone, and none is open. ${REMEDIES[platform] ?? USUAL_REMEDY}`}
    </Banner>
  );
}
