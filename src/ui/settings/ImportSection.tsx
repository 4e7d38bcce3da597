/** Brings mail from files into one of the mailboxes. */
import { useState, useSyncExternalStore } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import { ImportMail } from '../accounts/ImportMail.tsx';
import { MailboxImport } from '../accounts/MailboxImport.tsx';
import { canMoveHere } from '../accounts/reconsent.ts';
import { runningImports } from '../accounts/runningImports.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { Button } from '../design/Button.tsx';
import { ReadFailure } from '../design/EmptyState.tsx';
import { Select } from '../design/Field.tsx';
import { deviceNoun } from '../deviceNoun.ts';

/**
 * Decides whether mail can be imported at all, and if so, lets somebody choose the mailbox for it.
 * The list of accounts is first narrowed to those on this device: with at least one of them the
 * chooser is drawn, otherwise a failure with a retry, or a note on what to do first. The chooser
 * starts from the active mailbox and hands the chosen one to the part that does the import. It
 * also listens to the running imports, so that one under way in a mailbox not chosen can still be
 * reached.
 */
export const IMPORT_NEEDS_ACCOUNT_MESSAGE =
  'Connect an account first — importing adds mail to an existing mailbox. Add one in Settings › Accounts, then come back.';

/**
 * Takes the number of mailboxes that can receive mail, not of all accounts. NaN and Infinity count
 * as none, like 0. The note is null exactly when importing is possible.
 */
export function importSectionSurface(accountCount: number): { canImport: boolean; note: string | null } {
  const canImport = Number.isFinite(accountCount) && accountCount > 0;
  return { canImport, note: canImport ? null : IMPORT_NEEDS_ACCOUNT_MESSAGE };
}

/** Only a mailbox on this computer keeps what no server has. */
export const isOnDevice = ({ source }: AccountSummary): boolean => source === 'local';

/** Says of mailboxes in the cloud why no mail can be imported there, and what helps. */
export function whyNotInto(inCloud: readonly AccountSummary[]): string {
  // The list must not be empty, because the name of its first mailbox is read without a check.
  // That name is used only when it is the sole one.
  const [first, ...others] = inCloud;
  const which = others.length > 0 ? 'Yours lie' : `${first!.displayName} lies`;
  // A single mailbox that can move is enough for the advice to switch. Of three in the cloud with
  // one such, the text says that switching brings "one" here; of a single one it says "it".
  const way = inCloud.some(canMoveHere)
    ? `“Switch to on-device” in Settings › Accounts brings ${others.length > 0 ? 'one' : 'it'} here.`
    : 'Add another one in Settings › Accounts, then come back.';
  return `Mail can be imported only into mailboxes on ${deviceNoun()}. ${which} in the Tavren cloud. ${way}`;
}

function nameOf({ accountId, displayName, email }: AccountSummary): string {
  const name = displayName || email || accountId;
  return email && email !== name ? `${name} — ${email}` : name;
}

export function ImportSection() {
  const { accounts, activeAccountId, accountsLoadState, refreshAccounts } = useAccounts();
  // Mailboxes in the cloud don't count here. With two of them and none on the device, canImport is
  // false, and whyNotInto explains that in place of the note, which is meant for no accounts at
  // all.
  const { canImport, note } = importSectionSurface(accounts.filter(isOnDevice).length);

  return (
    <>
      <p className="tavren-settings-note">
        Bring in an existing mbox, .eml file, or maildir folder. Mail lands in a local Imported folder — nothing is
        uploaded, and nothing is merged into your inbox. You can close Settings while it runs; choosing the same file
        later resumes where it left off.
      </p>
      {canImport ? (
        // Whoever turns to another mailbox in the window wants to import there.
        <ImportInto key={activeAccountId} accounts={accounts} activeAccountId={activeAccountId} />
      ) : accountsLoadState.kind === 'failed' ? (
        <ReadFailure what="your mailboxes" onRetry={() => void refreshAccounts()} />
      ) : (
        accountsLoadState.kind === 'ready' && (
          <p role="note" className="tavren-settings-note">
            {accounts.length > 0 ? whyNotInto(accounts) : note}
          </p>
        )
      )}
    </>
  );
}

interface ImportIntoProps {
  accounts: readonly AccountSummary[];
  activeAccountId: AccountId | null;
}

function ImportInto({ accounts: all, activeAccountId }: ImportIntoProps) {
  const accounts = all.filter(isOnDevice);
  // Holds the active mailbox if that lies in the cloud, and is empty otherwise. It serves to
  // explain why the mailbox in the window isn't offered.
  const inCloud = all.filter((account) => account.accountId === activeAccountId && !isOnDevice(account));
  // Read only on mounting; the key that the parent sets from the active id makes it begin anew for
  // another mailbox. If the active one is in the cloud and just one lies on the device, that one
  // is chosen at once. With several, nobody guesses, and the choice stays open.
  const [chosenId, choose] = useState(
    inCloud.length > 0 && accounts.length === 1 ? accounts[0]!.accountId : activeAccountId,
  );
  const running = useSyncExternalStore(runningImports.subscribe, runningImports.snapshot);
  // The chosen id may be null or belong to a mailbox in the cloud, and then nothing is found. The
  // list then gets a disabled first entry with an empty value, so that the Select has something to
  // show.
  const chosen = accounts.find(({ accountId }) => accountId === chosenId);
  const options = accounts.map((account) => ({ value: account.accountId, label: nameOf(account) }));

  return (
    <div className="tavren-settings-import">
      <Select
        label="Mailbox"
        aria-label="Import destination mailbox"
        hint="Imported mail lands under this mailbox’s Imported folder."
        options={chosen ? options : [{ value: '', label: 'Choose a mailbox', isDisabled: true }, ...options]}
        value={chosen?.accountId ?? ''}
        onChange={choose}
      />
      {!chosen && inCloud.length > 0 && <p className="tavren-settings-note">{whyNotInto(inCloud)}</p>}
      {accounts
        .filter(({ accountId }) => accountId !== chosenId && running.has(accountId))
        .map(({ accountId, displayName }) => (
          <div key={accountId} className="tavren-settings-actions">
            <span>Mail is being imported into {displayName}.</span>
            <Button onClick={() => choose(accountId)}>Show</Button>
          </div>
        ))}
      {chosen ? (
        <MailboxImport key={chosen.accountId} accountId={chosen.accountId} displayName={chosen.displayName} />
      ) : (
        <ImportMail />
      )}
    </div>
  );
}
