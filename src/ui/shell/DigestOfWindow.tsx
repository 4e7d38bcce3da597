/** The Digest with what this window knows: its mailboxes, the assistant, and where things are opened. */
import { useState } from 'react';
import type { BriefItem } from '../../connector/connector.ts';
import { isNamedByCloud } from '../../shared/cloudIds.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { useAssistant } from '../assistant/aiConnector.ts';
import { getBridge } from '../bridge/bridge.ts';
import { senderNameOf } from '../composer/letterSender.ts';
import { CockpitView } from '../digest/CockpitView.tsx';
import { storedAutonomy } from '../digest/useAutonomy.ts';
import type { ShellIdentity } from '../digest/greeting.ts';
import { IntentPreview, type StagedDraftLoader } from '../digest/IntentPreview.tsx';
import { claimFocus } from '../focus.ts';
import { useSettings } from '../settingsStore.ts';
import { signInToTavren } from '../tavrenSession/OpenTavrenAccount.tsx';
import { toasts } from '../toast/toasts.ts';
import type { ConversationPlace, ViewHost } from './views.tsx';

/** Who writes the letters of a mailbox. */
function shellIdentityOf(account: AccountSummary | undefined): ShellIdentity {
  // The text takes the place of an address, so whoever shows the identity needs no case of its own
  // for a missing mailbox.
  if (!account) return { email: 'Not connected' };
  const { address } = account.sendAsIdentities.find(({ isDefault }) => isDefault) ?? { address: account.email };
  return { email: senderNameOf(account, address) ?? address };
}

/**
 * Resolves with a reason instead of rejecting, so the preview gets an ordinary answer.
 */
const loadStagedAiDraft: StagedDraftLoader = async () => ({
  ok: false,
  reason: 'Tavren Mail has no way yet to read a draft that the assistant has staged.',
});

export function DigestOfWindow({ openConversation, openEvent }: ViewHost) {
  const { accounts, activeAccountId, accountsLoadState } = useAccounts();
  const { connector, entitlements, isKnown } = useAssistant();
  const settings = useSettings();
  // Null means that no preview is open. The Digest sets the item, and closing the preview sets
  // null again.
  const [previewed, setPreviewed] = useState<BriefItem | null>(null);
  /** Whose letter is gone stays here, and does not end up in another one. */
  const openSource = async (place: ConversationPlace) => {
    // Claimed before the wait and asked again after it: when the claim no longer holds by then,
    // the conversation is not opened.
    const claim = claimFocus();
    const { threadId } = place;
    // Only an answer of null counts as gone. A lookup that fails gives undefined, and the
    // conversation is opened all the same; one named by the cloud is not looked up here at all.
    const isGone =
      !isNamedByCloud(threadId) &&
      (await getBridge()
        .live.getThread({ threadId })
        .catch(() => undefined)) === null;
    // The notice does not depend on the claim, so it appears even if the user has moved on.
    if (isGone) toasts.info('This conversation couldn’t be found any more.');
    else if (claim.holds()) claim.fulfil(() => openConversation(place));
  };
  // Undefined when no mapped mailbox is active; the Digest then gets no account id and the
  // identity 'Not connected'.
  const account = accounts.find(({ accountId }) => accountId === activeAccountId);
  return (
    <>
      <CockpitView
        connector={connector}
        accountId={account?.accountId}
        identity={shellIdentityOf(account)}
        grantedEntitlements={entitlements}
        initialAutonomy={storedAutonomy(settings)}
        knownAccountCount={accountsLoadState.kind === 'ready' ? accounts.length : undefined}
        isAwaitingAssistant={!isKnown}
        onPreviewDraft={setPreviewed}
        onSignInToTavren={signInToTavren}
        onOpenEvent={openEvent}
        onOpenMessage={(place) => void openSource(place)}
      />
      {previewed && (
        <IntentPreview
          operationId={previewed.id}
          draftId={previewed.stagedDraftId ?? null}
          humanSummary={previewed.title}
          loadStagedDraft={loadStagedAiDraft}
          onClose={() => setPreviewed(null)}
        />
      )}
    </>
  );
}
