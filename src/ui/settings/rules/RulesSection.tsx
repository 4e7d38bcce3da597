/** The rules of one mailbox: its provider's, or where that has none, those that the engine runs itself. */
import { MailboxChoice } from '../capabilityGate/MailboxChoice.tsx';
import { MailboxGate } from '../capabilityGate/MailboxGate.tsx';
import { Rules } from './Rules.tsx';

export function RulesSection() {
  return (
    <MailboxChoice name="Rules mailbox">
      {(account) => (
        <MailboxGate
          key={account.accountId}
          account={account}
          capabilityLabel="mail rules"
          insteadOfProvider={<Rules account={account} isLocal />}
        >
          {(onRefused) => <Rules account={account} isLocal={false} onRefused={() => void onRefused()} />}
        </MailboxGate>
      )}
    </MailboxChoice>
  );
}
