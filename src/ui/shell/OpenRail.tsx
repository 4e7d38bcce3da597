/** The assistant's rail with what this window knows. It costs nothing until it is opened for the first time. */
import { useEffect, useSyncExternalStore } from 'react';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { useAssistant } from '../assistant/aiConnector.ts';
import { keepVerdict } from '../assistant/safeLetters.ts';
import { railPlace } from '../assistantRail/railPlace.ts';
import { requestCompose } from '../composer/composeBus.ts';
import { ErrorBoundary } from '../design/ErrorBoundary.tsx';
import { later } from '../later.tsx';
import { useSelectionInHand } from '../mailbox/inboundSelection.ts';
import { onSignInWanted } from '../tavrenSession/OpenTavrenAccount.tsx';
import { tavrenSession } from '../tavrenSession/tavrenSession.ts';
import { catchFocus } from './navigation.ts';

const AssistantRail = later(async () => (await import('../assistantRail/AssistantRail.tsx')).AssistantRail);

/** A sign-in that the cloud takes a moment after the start is no reason to doubt it. */
const isSessionUsable = () => {
  const { isUsable, sessionLapse, probeFailed } = tavrenSession.snapshot();
  return isUsable || (sessionLapse === null && !probeFailed);
};

export function OpenRail() {
  const { isOpen, wasOpened } = useSyncExternalStore(railPlace.subscribe, railPlace.snapshot);
  useEffect(() => onSignInWanted(railPlace.open), []);
  return wasOpened && <Rail isOpen={isOpen} />;
}

function Rail({ isOpen }: { isOpen: boolean }) {
  const { accounts, activeAccountId } = useAccounts();
  const { connector } = useAssistant();
  useEffect(() => {
    if (!isOpen) catchFocus();
  }, [isOpen]);
  return (
    <ErrorBoundary label="The assistant">
      <AssistantRail
        open={isOpen}
        keepMounted
        onClose={railPlace.close}
        platformSessionUsable={useSyncExternalStore(tavrenSession.subscribe, isSessionUsable)}
        connector={connector}
        accountId={activeAccountId ?? undefined}
        inboundMessage={useSelectionInHand()}
        onShieldVerdict={keepVerdict}
        {...(accounts.length > 0 && { onCompose: requestCompose })}
      />
    </ErrorBoundary>
  );
}
