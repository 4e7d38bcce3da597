/** The list of rules, and in its place the form while one is written. */
import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import { Banner } from '../../design/Banner.tsx';
import { Button } from '../../design/Button.tsx';
import { ReadFailure } from '../../design/EmptyState.tsx';
import { FeedbackLine } from '../../design/FeedbackLine.tsx';
import { Card } from '../../design/ListRow.tsx';
import { claimFocus, moveFocus } from '../../focus.ts';
import { DeleteQuestion } from '../DeleteQuestion.tsx';
import { useKeptFocus } from '../useKeptFocus.ts';
import { BlockSender } from './BlockSender.tsx';
import { createRuleDesk } from './ruleDesk.ts';
import { RuleForm } from './RuleForm.tsx';
import { createLocalRules, createProviderRules } from './ruleKeepers.ts';
import { RuleRow, type RuleButton } from './RuleRow.tsx';

/**
 * Shows the rules of one mailbox from the snapshot of a desk, which holds the state and talks to
 * the keeper. An open form comes before a failed reading, that before the waiting line, and the
 * list comes last. Presses go to the desk, whose next snapshot redraws the whole. As buttons
 * vanish or move on the way, goTo finds where the focus belongs by the attributes that RuleRow
 * writes.
 */
export interface RulesProps {
  account: AccountSummary;
  /** Run by the engine, and not by the provider. */
  isLocal: boolean;
  /**
   * The desk calls it when a reading of the list fails, after the failure is in the snapshot.
   */
  onRefused?(): void;
}

export function Rules({ account, isLocal, onRefused }: RulesProps) {
  const { accountId, email, displayName, oauthProvider } = account;
  // Made once, on the first render, with the account, isLocal and onRefused of that moment. Later
  // props do not reach the desk, so another mailbox needs a new mount, which RulesSection gets by
  // its key.
  const [desk] = useState(() =>
    createRuleDesk((isLocal ? createLocalRules : createProviderRules)(accountId), {
      name: `${isLocal ? 'local ' : ''}rule of ${accountId}`,
      mailbox: email || displayName,
      onRefused,
    }),
  );
  const { rules, listFailure, form, deleting, isBusy, error, approximation } = useSyncExternalStore(
    desk.subscribe,
    desk.snapshot,
  );
  // Empty while the form stands in place of the list, so goTo reads it only inside its frame.
  const listRef = useRef<HTMLDivElement>(null);
  const actionsRef = useRef<HTMLDivElement>(null);
  // Opening also undoes an earlier close, so the effect may run again on the same desk. After
  // close, answers no longer change the list, and a failed write is told in a toast.
  useEffect(() => {
    void desk.open();
    return desk.close;
  }, [desk]);
  // A changed rule may come back as another one, without the button that had the focus.
  useKeptFocus(actionsRef, rules);

  /** The button that was pressed has gone, or moved along with its row. */
  const goTo = (row: number, buttons: RuleButton[], { fulfil } = claimFocus()) => {
    // The frame gives React time to draw the rows that the change brings. The claim is taken
    // before it, when goTo is called.
    requestAnimationFrame(() => {
      // The order of the buttons is the order of preference. A rule moved up to row 0 has its
      // "earlier" disabled, so :enabled passes it over and "later" is taken. Buttons that are only
      // aria-disabled still match.
      const places = buttons.map((button) => `[data-row="${row}"] [data-button=${button}]:enabled`);
      const found = places.map((place) => listRef.current?.querySelector<HTMLElement>(place)).find(Boolean);
      // Without a match, the focus goes to the first button below the list, the one for a new
      // rule.
      fulfil(() => moveFocus(found ?? actionsRef.current?.querySelector('button')));
    });
  };

  // The form as of the previous render, which tells a form that has just closed from one that was
  // never open.
  const openForm = useRef(form);
  // Runs after every render and acts only on the one where the form went away. An edited rule
  // leads back to its row. A new one has no before, so findIndex gives -1, no row matches, and the
  // button for a new rule gets the focus.
  useEffect(() => {
    const closed = form ? null : openForm.current;
    openForm.current = form;
    // It closes before the rules are read again, which may take a while.
    if (closed) goTo(rules?.findIndex(({ id }) => id === closed.before?.id) ?? -1, ['edit']);
  });

  // Hooks must stay above this return, as React needs the same ones on each render. The form goes
  // first so that a failed reading after a save does not take away what was written.
  if (form) {
    return (
      <RuleForm
        accountId={accountId}
        desk={desk}
        form={form}
        isLocal={isLocal}
        canBeOff={isLocal || oauthProvider !== 'google'}
        canStar={isLocal || oauthProvider !== 'm365'}
        isBusy={isBusy}
        error={error}
      />
    );
  }
  // A failed reading also leaves rules null, so this must be asked before the waiting line, which
  // would otherwise hide the failure and its retry.
  if (listFailure !== null) {
    return <ReadFailure what="the rules of this mailbox" message={listFailure} onRetry={() => void desk.open()} />;
  }
  // Null means not read yet; an empty array was read and gets its own words below.
  if (!rules) {
    return (
      <p className="tavren-gate-wait" role="status">
        Reading the rules…
      </p>
    );
  }

  // The focus is claimed before the wait, and goTo runs once the desk has read the list again.
  // Moving row 2 to 1 looks in row 1 for "earlier" first, so that the same button can be pressed
  // again.
  const move = async (from: number, to: number) => {
    const focus = claimFocus();
    await desk.move(from, to);
    goTo(to, to < from ? ['earlier', 'later'] : ['later', 'earlier'], focus);
  };
  return (
    <div ref={listRef} className="tavren-rules">
      <p className="tavren-settings-lead">
        {isLocal
          ? 'Tavren Mail runs these on new mail in the Inbox, from the first to the last, while it is open.'
          : 'Your mail provider runs these, also while Tavren Mail is closed.'}
      </p>
      {approximation && (
        <Banner tone="warning" title="Approximated">
          {approximation.length > 0
            ? approximation.join(' ')
            : 'Your provider has no rule that does exactly this, and keeps a similar one.'}
        </Banner>
      )}
      {rules.length === 0 ? (
        <p>{isLocal ? 'No local rules on this mailbox yet' : 'No rules on this mailbox yet'}</p>
      ) : (
        <Card label={isLocal ? 'Local mail rules' : 'Mail rules'}>
          {rules.map((rule, row) =>
            rule === deleting ? (
              <DeleteQuestion
                key={rule.id}
                name={rule.name}
                onCancel={() => {
                  // This brings the RuleRow back, whose Delete button goTo then finds in the next
                  // frame.
                  desk.askToDelete(null);
                  goTo(row, ['delete']);
                }}
                onDelete={() => {
                  // Not awaited: the desk clears the question at once, before the keeper answers,
                  // so the focus need not wait for the deletion.
                  void desk.delete(rule);
                  // The next rule takes this row, ready to be deleted too.
                  goTo(row, ['delete']);
                }}
              />
            ) : (
              <RuleRow
                // oxlint-disable-next-line react/no-array-index-key -- a provider may give two rules no id
                key={row}
                rule={rule}
                row={row}
                isLocal={isLocal}
                isBusy={isBusy}
                onEdit={() => desk.edit(rule)}
                onDelete={() => desk.askToDelete(rule)}
                {...(isLocal && {
                  onEarlier: row > 0 ? () => void move(row, row - 1) : null,
                  onLater: row < rules.length - 1 ? () => void move(row, row + 1) : null,
                })}
              />
            ),
          )}
        </Card>
      )}
      <div ref={actionsRef} className="tavren-settings-actions">
        <Button icon="add" aria-disabled={isBusy || undefined} onClick={() => desk.edit()}>
          {isLocal ? 'New local rule' : 'New rule'}
        </Button>
        <FeedbackLine feedback={error === null ? null : { isFault: true, text: error }} />
      </div>
      {!isLocal && <BlockSender accountId={accountId} isBusy={isBusy} rules={rules} onBlock={desk.block} />}
    </div>
  );
}
