/** Says before anything is typed that no sign-in could be kept, and what helps. */
import { useEffect, useState } from 'react';
import { getBridge } from '../bridge/bridge.ts';
import { Banner } from '../design/Banner.tsx';

const REMEDIES: Partial<Record<string, string>> = {
  linux: 'Install or unlock a Secret Service, such as GNOME Keyring or KWallet, then reopen Tavren Mail.',
};
const USUAL_REMEDY = 'Sign in to your user account again, then reopen Tavren Mail.';

export function KeychainNotice() {
  const [isMissing, setMissing] = useState(false);
  const { accounts, platform } = getBridge();
  useEffect(() => {
    let isShown = true;
    accounts.canKeepSignIns().then(
      (canKeep) => isShown && setMissing(!canKeep),
      () => {
        // The form tells in the end.
      },
    );
    return () => {
      isShown = false;
    };
  }, [accounts]);
  if (!isMissing) return null;
  return (
    <Banner tone="warning" title="No keychain">
      {`Sign-ins are kept with your system’s keychain alone, and none is open. ${REMEDIES[platform] ?? USUAL_REMEDY}`}
    </Banner>
  );
}
