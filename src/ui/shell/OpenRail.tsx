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
import { catchFocus, useOpenView, type Navigation } from './navigation.ts';

/**
 * Imported on demand; together with the check of wasOpened below, the rail's module is not asked
 * for before the first opening.
 */
const AssistantRail = later(async () => (await import('../assistantRail/AssistantRail.tsx')).AssistantRail);

/** A sign-in that the cloud takes a moment after the start is no reason to doubt it. */
const isSessionUsable = () => {
  // Not usable yet, but with no lapse and no failed probe, still gives true. Only a lapse or a
  // failed probe turns it to false, and not even those while isUsable holds.
  const { isUsable, sessionLapse, probeFailed } = tavrenSession.snapshot();
  return isUsable || (sessionLapse === null && !probeFailed);
};

export function OpenRail({ go }: { go: Navigation }) {
  const { isOpen, wasOpened } = useSyncExternalStore(railPlace.subscribe, railPlace.snapshot);
  // Lives here and not in Rail, because a wanted sign-in must be able to open a rail that was
  // never open.
  useEffect(() => onSignInWanted(railPlace.open), []);
  // Once opened, the rail stays mounted and is only told that it is closed, so what it holds
  // survives closing.
  return wasOpened && <Rail isOpen={isOpen} go={go} />;
}

function Rail({ isOpen, go }: { isOpen: boolean; go: Navigation }) {
  const { accounts, activeAccountId } = useAccounts();
  const { connector } = useAssistant();
  const letter = useSelectionInHand();
  // A view opened over the mail hides the letter, so the rail is then given none.
  const isLetterCovered = useOpenView(go) !== null;
  // The focus is caught after the rail has been rendered as closed.
  useEffect(() => {
    if (!isOpen) catchFocus();
  }, [isOpen]);
  // The snapshot is a plain boolean, so changes of the session that leave the answer the same
  // cause no new render. Without a mailbox, onCompose is left out altogether.
  return (
    <ErrorBoundary label="The assistant">
      <AssistantRail
        open={isOpen}
        keepMounted
        onClose={railPlace.close}
        platformSessionUsable={useSyncExternalStore(tavrenSession.subscribe, isSessionUsable)}
        connector={connector}
        accountId={activeAccountId ?? undefined}
        inboundMessage={isLetterCovered ? null : letter}
        onShieldVerdict={keepVerdict}
        {...(accounts.length > 0 && { onCompose: requestCompose })}
      />
    </ErrorBoundary>
  );
}
