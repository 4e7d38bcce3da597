/** Names the mailboxes that a list can't have: the Tavren cloud shows their Inboxes alone. */
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import { ListStatus } from '../../design/ListStatus.tsx';

type Names = readonly Pick<AccountSummary, 'displayName'>[];

const namesOf = (mailboxes: Names) => new Intl.ListFormat('en').format(mailboxes.map(({ displayName }) => displayName));

/** For a list that has nobody else's mail either. */
export const leftOutNotice = (mailboxes: Names): string =>
  `The Tavren cloud shows only the Inbox of ${namesOf(mailboxes)}.`;

/** Of an Inbox that is narrowed to starred mail. */
export const untoldStarsNotice = (mailboxes: Names): string =>
  `The Tavren cloud tells no stars of ${namesOf(mailboxes)}. Only what you star here is listed.`;

/** At the foot of the list. */
export function LeftOutMailboxes({ mailboxes }: { mailboxes: Names }) {
  if (mailboxes.length === 0) return null;
  return (
    <ListStatus
      tone="progress"
      title={`Without ${mailboxes.length === 1 ? namesOf(mailboxes) : `${mailboxes.length} mailboxes`}`}
      text={leftOutNotice(mailboxes)}
    />
  );
}
