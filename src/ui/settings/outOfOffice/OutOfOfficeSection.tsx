/** The automatic reply that a mailbox's provider sends while the user is away. */
import { MailboxChoice } from '../capabilityGate/MailboxChoice.tsx';
import { MailboxGate } from '../capabilityGate/MailboxGate.tsx';
import { OutOfOfficeReply } from './OutOfOfficeReply.tsx';

/**
 * Lets the user choose a mailbox and passes its account through the gate to the reply form. The
 * key on the account id makes React mount a new gate for another mailbox, so nothing held inside
 * carries over. For m365 accounts the form is told there is no subject.
 */
export function OutOfOfficeSection() {
  return (
    <>
      <p className="tavren-settings-lead">
        Your mail provider sends the automatic reply, so it works even when Tavren Mail is closed.
      </p>
      <MailboxChoice
        name="Out of office mailbox"
        hint="Out-of-office is per mailbox. Switching re-reads what that mailbox is doing now."
      >
        {(account) => (
          <MailboxGate key={account.accountId} account={account} capabilityLabel="your out-of-office reply">
            {() => <OutOfOfficeReply accountId={account.accountId} hasSubject={account.oauthProvider !== 'm365'} />}
          </MailboxGate>
        )}
      </MailboxChoice>
    </>
  );
}
