/** The rules of one mailbox: its provider's, or where that has none, those that the engine runs itself. */
import { useEffect, useState } from 'react';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import { MailboxChoice } from '../capabilityGate/MailboxChoice.tsx';
import { MailboxGate } from '../capabilityGate/MailboxGate.tsx';
import { createLocalRules } from './ruleKeepers.ts';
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
          besideProvider={<EarlierRules account={account} />}
        >
          {(onRefused) => <Rules account={account} isLocal={false} onRefused={() => void onRefused()} />}
        </MailboxGate>
      )}
    </MailboxChoice>
  );
}

/** The engine goes on running what was written before the mailbox signed in with its provider. */
function EarlierRules({ account }: { account: AccountSummary }) {
  const { accountId } = account;
  const [hasAny, setHasAny] = useState(false);
  useEffect(() => {
    let isWanted = true;
    void createLocalRules(accountId)
      .list()
      .then((answer) => isWanted && setHasAny(answer.ok && answer.rules.length > 0));
    return () => {
      isWanted = false;
    };
  }, [accountId]);
  return hasAny && <Rules account={account} isLocal />;
}
