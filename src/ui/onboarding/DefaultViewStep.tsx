/** With what a window begins: the mail alone, or the day's brief over it. */
import { useEffect, useState } from 'react';
import type { ViewKind } from '../../../bridge/appearance.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { useAssistant } from '../assistant/aiConnector.ts';
import { getBridge } from '../bridge/bridge.ts';
import { Banner } from '../design/Banner.tsx';
import { RadioGroup } from '../design/Choice.tsx';
import { shownFailure } from '../shownFailure.ts';
import { useTavrenSession } from '../tavrenSession/tavrenSession.ts';

/**
 * Lets the user pick the view a window begins with, and keeps that choice per account through the
 * bridge. The stored choice is read when the account id is known and shown in the radio group; a
 * new pick goes to the bridge first and is shown once saved. Cockpit can be picked only while the
 * session is usable or an assistant connector is there.
 */
type DefaultView = Exclude<ViewKind, 'conversation'>;

export function DefaultViewStep({ accountId }: { accountId: AccountId }) {
  const [view, setView] = useState<DefaultView>('classic');
  const [failure, setFailure] = useState<string>();
  const { isUsable } = useTavrenSession();
  const { connector } = useAssistant();
  // The brief also comes from one's own Claude.
  const hasBrief = isUsable || connector !== undefined;

  useEffect(() => {
    // Without an account there is nothing to read, so classic stays selected. The effect runs
    // again when an id arrives.
    if (!accountId) return;
    // Any stored value but `cockpit` shows as classic, including `conversation`, which has no
    // option here.
    getBridge()
      .getActiveView(accountId, 'classic')
      .then(
        (stored) => setView(stored === 'cockpit' ? stored : 'classic'),
        () => {
          // The mail is what a window shows without a choice.
        },
      );
  }, [accountId]);

  async function choose(wanted: DefaultView): Promise<void> {
    // Takes away the message of an earlier attempt before the new one starts.
    setFailure(undefined);
    try {
      // Thrown inside the `try`, so a missing mailbox is reported in the same banner as a refused
      // save.
      if (!accountId) throw new Error('no mailbox is connected yet');
      await getBridge().setActiveView(accountId, wanted);
      // Reached only after the save has succeeded, so after a failure the earlier choice stays
      // selected.
      setView(wanted);
    } catch (error) {
      setFailure(`Couldn’t save your default view: ${shownFailure(error, 'please try again')}`);
    }
  }

  return (
    <>
      <div className="tavren-wizard-tiles">
        <RadioGroup<DefaultView>
          label="A window begins with"
          value={view}
          onChange={choose}
          options={[
            {
              value: 'cockpit',
              label: 'Cockpit',
              hint: (
                <span>
                  The Digest, your daily brief: what needs you today, and why. It comes back for as long as you leave it
                  open.
                  {!hasBrief && <strong>Tavren cloud unreachable</strong>}
                </span>
              ),
              isDisabled: !hasBrief,
            },
            { value: 'classic', label: 'Classic', hint: 'Your mailboxes, the list and the open mail.' },
          ]}
        />
      </div>
      {!hasBrief && (
        <p className="tavren-wizard-status" role="status">
          Cockpit needs the Tavren cloud, which can’t be used at the moment. Classic works without it, and you can open
          the Digest at any time later.
        </p>
      )}
      {failure && <Banner tone="danger">{failure}</Banner>}
    </>
  );
}
