/** Which mailboxes write without formatting. */
import { useState } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { readAccountComposeFormat, writeAccountComposeFormat } from '../composer/composePrefs.ts';
import { Switch } from '../design/Choice.tsx';
import { FeedbackLine, type Feedback } from '../design/FeedbackLine.tsx';
import { SettingGroup } from './SettingRow.tsx';

/**
 * Lets each mailbox begin new messages as plain text or with formatting. The stored preference is
 * the only truth: each switch reads it while it is drawn, and a change writes it and then turns
 * the result into a note. A plain success gives no note, a success that had to replace unreadable
 * settings gives a mild one, and a failure gives a fault. All mailboxes share the one line for it,
 * so it tells of the last change only.
 */
function noteOn(written: ReturnType<typeof writeAccountComposeFormat>): Feedback | null {
  if (written.ok) {
    if (!written.recovered) return null;
    const text = 'Saved. The previous compose settings couldn’t be read and were replaced.';
    return { isFault: false, text };
  }
  const text =
    written.reason === 'storage'
      ? 'Couldn’t save the plain-text default — storage is unavailable. This account was not changed.'
      : 'Couldn’t save the plain-text default for this account.';
  return { isFault: true, text };
}

export function PlainTextCompose() {
  const { accounts } = useAccounts();
  // Each change draws anew, and what is drawn is read anew.
  const [{ note }, setOutcome] = useState<{ note: Feedback | null }>({ note: null });
  // The note is wrapped in a new object each time. Two good changes in a row both give null, and
  // React would skip the second drawing if null itself were the state; the switch would then keep
  // its old position.
  const change = (accountId: AccountId, isPlain: boolean) =>
    setOutcome({ note: noteOn(writeAccountComposeFormat(accountId, isPlain ? 'plain' : 'html')) });
  if (accounts.length === 0) return null;
  return (
    <SettingGroup title="Plain text" hint="New messages begin without formatting. Each one can still be switched.">
      {accounts.map(({ accountId, displayName }) => (
        <Switch
          key={accountId}
          label={`Plain text for ${displayName}`}
          isChecked={readAccountComposeFormat(accountId).format === 'plain'}
          onChange={(isPlain) => change(accountId, isPlain)}
        />
      ))}
      <FeedbackLine feedback={note} />
    </SettingGroup>
  );
}
