/** The brief of one mailbox: asked for when it is opened, and kept on the screen while a newer one fails to come. */
import { useEffect, useState, useSyncExternalStore, type MouseEvent, type RefObject } from 'react';
import type { DialStop } from '../../connector/autonomyGate.ts';
import type { BriefItem, TavrenConnector } from '../../connector/connector.ts';
import type { Entitlement } from '../../connector/session.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { knownAccount } from '../accountsHub/accountsHub.ts';
import { assistantOfPage } from '../assistant/aiConnector.ts';
import { assistantFailureText } from '../assistant/assistantFailureText.ts';
import { hasBeenUsed, onceSomebodyIsHere } from '../attendance.ts';
import { formatClock } from '../calendar/calendarModel.ts';
import { clockAt } from '../calendar/zoneClock.ts';
import { Button } from '../design/Button.tsx';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { BriefModel, type ShownBrief } from './brief.ts';
import { createBriefOnScreen } from './briefOnScreen.ts';
import { BriefOutline } from './BriefOutline.tsx';
import { BriefSections } from './BriefSections.tsx';
import { DigestNotice } from './DigestNotice.tsx';
import { weekday } from './greeting.ts';
import { keepFocus } from './keepFocus.ts';
import { keptWhileSignedIn } from '../assistant/keptWhileSignedIn.ts';

export interface BriefProps {
  connector: TavrenConnector;
  accountId: AccountId;
  /**
   * Handed on to the connected actions; the brief itself is asked for without it.
   */
  autonomy: DialStop;
  grantedEntitlements?: readonly Entitlement[];
  /** The place for what belongs beside the calendar. */
  edge: HTMLElement | null;
  /** The mailbox whose brief was asked for last since the Digest was opened. */
  briefedForRef: RefObject<AccountId | undefined>;
  onPreviewDraft(item: BriefItem): void;
  /** With the mailbox that it is from. */
  onCatchMeUp(item: BriefItem, accountId: AccountId): void;
  /**
   * Left out, the titles of the cards are plain text instead of buttons.
   */
  onOpenConversation?: ((item: BriefItem, accountId: AccountId) => void) | undefined;
  onSignInToTavren(): void;
}

/**
 * The model outlives this component, so a Digest that is closed and opened again has its last
 * brief at once.
 */
const briefOf = keptWhileSignedIn((connector) => new BriefModel(connector));

export function Brief(props: BriefProps) {
  const { connector, accountId, briefedForRef, onCatchMeUp, onOpenConversation, onSignInToTavren } = props;
  // Picked once for each mount. A connector that changes later reaches the same model through
  // follow in the effect below.
  const [model] = useState(() => briefOf(connector));
  // Date.now is passed, not called, so React reads the clock at the first draw only. Whether a
  // brief is older than this moment decides between "the next one is on its way" and silence.
  const [openedAtMs] = useState(Date.now);
  // Stands between the model and what is drawn: it can hold back a newer brief and report it as
  // hasNewer instead of swapping the cards under the user.
  const [screen] = useState(() => createBriefOnScreen(model));
  useEffect(() => screen.attend(), [screen]);
  const { state, hasNewer } = useSyncExternalStore(screen.subscribe, screen.snapshot);
  const [isAsking, setAsking] = useState(false);
  // Runs again when the mailbox or the connector changes. follow comes before the asking, so that
  // refresh goes to the connector of now.
  useEffect(() => {
    model.follow(connector);
    // The void makes this return nothing, which matters below: the effect returns what ask
    // returns, and React takes only a function or undefined as clean-up.
    const ask = () => void model.refresh({ accountId });
    // Another assistant can take over at any time, and the window may have begun with the Digest.
    const isWished = briefedForRef.current !== accountId && hasBeenUsed();
    // Written only after isWished was read, or the two would always be equal. With 'acc:a' stored,
    // a change to 'acc:b' counts as wished, while a new connector for 'acc:a' does not.
    briefedForRef.current = accountId;
    // Asks at once for a mailbox that was wished, or where the assistant is not the user's own.
    // Otherwise the asking waits for a sign of somebody, and what onceSomebodyIsHere returns is
    // the clean-up when the effect ends.
    return isWished || !assistantOfPage.snapshot().hasOwnClaude ? ask() : onceSomebodyIsHere(ask);
  }, [model, connector, accountId, briefedForRef]);

  const tryAgain = async (event: MouseEvent<HTMLElement>) => {
    // Before the first await, while the click is still being handled and its currentTarget is set.
    keepFocus(event);
    setAsking(true);
    await model.refresh({ accountId });
    setAsking(false);
  };
  const showNewest = (event: MouseEvent<HTMLElement>) => {
    keepFocus(event);
    screen.showNewest();
  };
  // Serves the full notices and the small note alike. Without a failure the button offers today's
  // brief, which is the case of a Digest left open overnight.
  const waysOn = (failure: ShownBrief['failure'], size: 'medium' | 'small' = 'medium') => (
    <>
      <Button size={size} isBusy={isAsking} onClick={(event) => void tryAgain(event)}>
        {failure ? 'Try again' : 'Make today’s'}
      </Button>
      {failure === 'unauthorized' && (
        <Button size={size} onClick={onSignInToTavren}>
          Sign in again
        </Button>
      )}
    </>
  );

  switch (state.status) {
    // The key keeps this outline apart from the one for loading. Without it React would reuse the
    // component, and an isLong already set here would show the "longer than usual" text as soon as
    // loading began.
    case 'idle':
      return <BriefOutline key="idle" isBegun={false} />;
    case 'loading':
      return <BriefOutline />;
    case 'error':
      return (
        <DigestNotice isFailure title="Couldn’t load your brief" actions={waysOn(state.error.kind)}>
          {`${assistantFailureText(state.error)} (${state.error.kind})`}
        </DigestNotice>
      );
    case 'malformed':
      return (
        <DigestNotice isFailure title="Your brief can’t be read" actions={waysOn('malformed')}>
          Tavren answered with something that is no brief. That says nothing about your mail.
        </DigestNotice>
      );
    case 'empty':
      return (
        <DigestNotice title="You’re clear." visual={{ state: 'loaded_clear', inventory: 'connected' }}>
          Nothing needs you right now. Tavren will surface the moment something does.
        </DigestNotice>
      );
    case 'ready': {
      // The mailbox that this brief was made for. After a change of mailbox it differs from
      // accountId until the next brief comes.
      const { brief, account } = state;
      // A newer brief that waits outranks a failure: the note then offers "Show it" and no other
      // way on.
      const failure = hasNewer ? undefined : state.failure;
      const note = hasNewer ? 'A newer brief is here.' : noteOn(state, accountId, openedAtMs);
      // The Digest was open overnight.
      const isOfOtherDay = state.atMs >= openedAtMs && !isOfToday(state.atMs);
      // The two callbacks come after the spread, so they replace those in props. They carry the
      // brief's own mailbox, because cards of 'acc:a' can still be on the screen while 'acc:b' is
      // chosen.
      return (
        <>
          <div className="brief-note">
            {note && (
              <div className="brief-stale" role="status" data-stale={failure}>
                <TavrenIcon name={failure ? 'status-warning' : 'status-info'} />
                <p title={note}>{note}</p>
                {hasNewer ? (
                  <Button size="small" onClick={showNewest}>
                    Show it
                  </Button>
                ) : (
                  (failure || isOfOtherDay) && waysOn(failure, 'small')
                )}
              </div>
            )}
          </div>
          <BriefSections
            {...props}
            brief={brief}
            onCatchMeUp={(item) => onCatchMeUp(item, account.accountId)}
            onOpenConversation={onOpenConversation && ((item) => onOpenConversation(item, account.accountId))}
          />
        </>
      );
    }
  }
}

/**
 * Compares calendar days in local time, not hours: 23:59 and 00:01 are two days.
 */
const isOfToday = (ms: number) => new Date(ms).toDateString() === new Date().toDateString();
const nameOf = (accountId: AccountId) => knownAccount(accountId)?.displayName ?? 'another mailbox';

/** Where it isn’t what one would take it for. */
function noteOn({ account, atMs, failure }: ShownBrief, accountId: AccountId, openedAtMs: number): string | undefined {
  // The order of the cases below decides. Another mailbox comes first, then a failure, then a
  // brief from before the opening, and last one that has outlived its day.
  const isOther = account.accountId !== accountId;
  // A brief of today gives "16:40", one of another day "Monday, 16:40".
  const time = `${isOfToday(atMs) ? '' : `${weekday.format(atMs)}, `}${formatClock(clockAt(atMs, ''))}`;
  if (isOther && !failure) return `This is the brief of ${nameOf(account.accountId)}. The next one is on its way.`;
  if (isOther) {
    return `This is the brief of ${nameOf(account.accountId)}, of ${time}. Tavren could not make one for ${nameOf(accountId)} (${failure}).`;
  }
  if (failure) return `This is your brief of ${time}. Tavren could not bring it up to date (${failure}).`;
  // Comes before the check of the day: yesterday's brief found at opening is about to be replaced,
  // so it gets this text and no button.
  if (atMs < openedAtMs) return `This is your brief of ${time}. The next one is on its way.`;
  return isOfToday(atMs) ? undefined : `This is your brief of ${time}.`;
}
