/** The Digest: what the assistant thinks needs the user today, how far it may go, and the day's events beside that. */
import { useRef, useState, type MouseEvent } from 'react';
import type { DialStop } from '../../connector/autonomyGate.ts';
import type { BriefItem, TavrenConnector } from '../../connector/connector.ts';
import type { Entitlement } from '../../connector/session.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { EmptyMailboxCta } from '../accounts/EmptyMailboxCta.tsx';
import { knownAccount } from '../accountsHub/accountsHub.ts';
import { accountSetup } from '../accountsHub/OpenAccountSetup.tsx';
import { AIDrawer } from '../assistant/AIDrawer.tsx';
import { AiGatedState } from '../assistant/AiGatedState.tsx';
import { signInKeyOf } from '../assistant/keptWhileSignedIn.ts';
import { Button } from '../design/Button.tsx';
import { moveFocus } from '../focus.ts';
import { tavrenSession, useTavrenSession } from '../tavrenSession/tavrenSession.ts';
import { useClock } from '../useClock.ts';
import { AutonomyDialSurface } from './AutonomyDialSurface.tsx';
import { Brief, type BriefProps } from './Brief.tsx';
import { BriefOutline } from './BriefOutline.tsx';
import { DigestNotice } from './DigestNotice.tsx';
import { buildCockpitGreeting, type ShellIdentity } from './greeting.ts';
import { keepFocus } from './keepFocus.ts';
import { type OpenEvent, TodayAgenda } from './TodayAgenda.tsx';
import { useAutonomy } from './useAutonomy.ts';
import './digest.css';

export { autonomyAllowsCommit, evaluateAutonomyGate } from '../../connector/autonomyGate.ts';

/**
 * What CockpitView needs from its host. The optional fields decide which screen stands in the
 * digest, while the callbacks hand drafts, sign-in, events and messages back to the host.
 */
export interface CockpitViewProps {
  /** Without it no assistant is connected, and nothing is asked. */
  connector?: TavrenConnector | undefined;
  /**
   * Once an assistant is connected, a missing account puts a notice that asks for a mail account
   * where the brief would be.
   */
  accountId?: AccountId | undefined;
  identity?: ShellIdentity | undefined;
  grantedEntitlements?: readonly Entitlement[];
  initialAutonomy: DialStop;
  /** Absent while nobody knows. */
  knownAccountCount?: number | undefined;
  /** Nobody knows yet whether there is an assistant. */
  isAwaitingAssistant?: boolean;
  onPreviewDraft(item: BriefItem): void;
  onSignInToTavren(): void;
  onOpenEvent?: OpenEvent;
  /** Without it the sources of a summary are only quoted. */
  onOpenMessage?(message: { accountId: AccountId; threadId: string; messageId?: string }): void;
}

/**
 * Lays out the brief beside the agenda and keeps the state that both sides or the drawer need.
 * DigestOfNow chooses what the brief's place shows. An item it reports through onCatchMeUp is
 * stored here, and that opens the drawer next to the layout instead of inside the brief.
 */
export function CockpitView(props: CockpitViewProps) {
  const { connector, onOpenMessage } = props;
  // The item is stored together with its account. The drawer's sources then open in the mailbox
  // the item came from, even if accountId changes while the drawer is open.
  const [caughtUp, setCaughtUp] = useState<{ item: BriefItem; accountId: AccountId } | null>(null);
  // State instead of a ref, because setting it renders again. The element is null on the first
  // render, and DigestOfNow receives it only once the div beside the agenda is mounted.
  const [edge, setEdge] = useState<HTMLElement | null>(null);
  // It lives here, above Brief, because Brief is mounted anew when its key changes and a ref of
  // its own would be lost with it.
  const briefedForRef = useRef<AccountId>(undefined);
  // An item without a thread leaves this undefined, and the drawer stays closed although the item
  // is set.
  const threadId = caughtUp?.item.threadId;
  return (
    <>
      <div className="digest">
        <div ref={moveFocus} className="brief" tabIndex={-1}>
          <DigestOfNow
            {...props}
            edge={edge}
            briefedForRef={briefedForRef}
            onCatchMeUp={(item, accountId) => setCaughtUp({ item, accountId })}
            onOpenConversation={
              onOpenMessage &&
              ((item, accountId) => item.threadId && onOpenMessage({ accountId, threadId: item.threadId }))
            }
          />
        </div>
        <aside>
          <TodayAgenda onOpenEvent={props.onOpenEvent} />
          {/* It comes later, and moves no event below the pointer. */}
          <div ref={setEdge} />
        </aside>
      </div>
      {connector && caughtUp && threadId && (
        <AIDrawer
          connector={connector}
          threadId={threadId}
          title={caughtUp.item.title}
          onClose={() => setCaughtUp(null)}
          onOpenSource={
            onOpenMessage &&
            ((source) =>
              onOpenMessage({
                accountId: caughtUp.accountId,
                threadId,
                ...(source && { messageId: source.messageId }),
              }))
          }
        />
      )}
    </>
  );
}

/**
 * Focus is dealt with before the new check starts, since the check can change the session state
 * and so replace the notice that holds the pressed button.
 */
function checkAgain(event: MouseEvent<HTMLElement>): void {
  keepFocus(event);
  void tavrenSession.reprobe();
}

type DigestOfNowProps = CockpitViewProps &
  Pick<BriefProps, 'edge' | 'briefedForRef' | 'onCatchMeUp' | 'onOpenConversation'>;

/**
 * Picks one screen by tests in a fixed order: assistant still awaited, no connector, no account,
 * then the brief. With the account tested first, a signed-out user would be told to connect a
 * mailbox when signing in is what is missing. The hooks stand above the first return because React
 * needs the same hooks in the same order on every render.
 */
function DigestOfNow({ connector, accountId, isAwaitingAssistant = false, ...props }: DigestOfNowProps) {
  const { identity, initialAutonomy, knownAccountCount, onSignInToTavren } = props;
  // The dial in the head and the brief below share this one value, so a new stop reaches both in
  // the same render.
  const autonomy = useAutonomy(initialAutonomy);
  const { signedIn, probed, probeFailed, sessionLapse } = useTavrenSession();
  // The date is built from useClock, so greeting and date move on with that clock and don't stay
  // at the time of mounting.
  const { greeting, dateLine } = buildCockpitGreeting(identity, new Date(useClock()));
  // Of several mailboxes, the brief is about this one.
  const mailbox = accountId && (knownAccountCount ?? 0) > 1 ? knownAccount(accountId)?.displayName : undefined;
  // Built once for the two branches that show it, the outline and the brief. The notices stand
  // without greeting and dial.
  const head = (
    <div className="digest-head">
      <div>
        <h3>{greeting}</h3>
        <p>{mailbox ? `${dateLine} · ${mailbox}` : dateLine}</p>
      </div>
      <AutonomyDialSurface value={autonomy.stop} onChange={autonomy.choose} />
      {autonomy.failure && (
        <p className="action-fault" role="alert">
          {autonomy.failure}
        </p>
      )}
    </div>
  );

  // Without a connector the outline stays until the session check has ended one way or the other.
  // With probed and probeFailed both false it shows; as soon as probeFailed turns true, the notice
  // with “Try again” takes over.
  if (isAwaitingAssistant || (!connector && !probed && !probeFailed)) {
    return (
      <>
        {head}
        <BriefOutline />
      </>
    );
  }
  if (!connector) {
    // Tested before signedIn, so that after a failed check the screen makes no statement about
    // being signed in or out.
    if (probeFailed) {
      return (
        <DigestNotice
          title="Couldn’t check your Tavren session"
          visual={{ state: 'cloud_unreachable' }}
          actions={<Button onClick={checkAgain}>Try again</Button>}
        >
          Whether you are signed in isn’t known at the moment. Your mail is not affected.
        </DigestNotice>
      );
    }
    if (signedIn) {
      return (
        <DigestNotice title="Your daily brief is coming soon" visual={{ state: 'digest_pending' }}>
          You are signed in to Tavren. Your brief appears here as soon as Tavren can write one.
        </DigestNotice>
      );
    }
    const signIn = (
      <Button look="primary" onClick={onSignInToTavren}>
        Sign in to Tavren
      </Button>
    );
    // Both remaining cases offer the same sign-in button. A lapsed session gets its own words, so
    // that the user learns why a brief that was there before is gone.
    if (!sessionLapse) return <AiGatedState surface="digest" action={signIn} />;
    return (
      <DigestNotice title="Your Tavren session has ended" visual={{ state: 'ai_signed_out' }} actions={signIn}>
        Sign in again to see your brief. Your mail is not affected.
      </DigestNotice>
    );
  }
  if (!accountId) {
    // Only a count of exactly 0 is reported as zero. An undefined count means that nobody knows,
    // and it must not be shown as an empty inventory.
    const inventory = knownAccountCount === 0 ? 'zero' : 'unknown';
    return (
      <DigestNotice
        title="Connect an account to see your brief."
        visual={{ state: 'no_accounts', inventory }}
        actions={<EmptyMailboxCta look="primary" onAddMailbox={accountSetup.add} />}
      >
        Tavren builds your daily brief from a real mailbox. Add a mail account and it will show up here.
      </DigestNotice>
    );
  }
  // A new key makes React drop the old Brief with all its state, so nothing kept for one sign-in
  // carries over to the next. The key is made from the connector alone, so another accountId
  // reaches the same mounted Brief as a changed prop. Both are passed again because they were
  // taken out of props above.
  return (
    <>
      {head}
      <Brief key={signInKeyOf(connector)} {...props} {...{ connector, accountId }} autonomy={autonomy.stop} />
    </>
  );
}
