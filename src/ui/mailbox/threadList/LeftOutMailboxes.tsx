/** Says at the foot of a list what the Tavren cloud or Google keeps from it. */
import { ListStatus } from '../../design/ListStatus.tsx';
import { leftOutNotice, namesOf, type MissingMail, type Names } from './listStanding.ts';

export function MissingMailNote({ missing }: { missing: MissingMail }) {
  if (missing.kind === 'stars') return <ListStatus tone="progress" title="Stars may be missing" text={missing.text} />;
  return <LeftOutMailboxes mailboxes={missing.mailboxes} />;
}

export function HiddenAllMail({ mailboxes, isOnly }: { mailboxes: Names; isOnly: boolean }) {
  if (mailboxes.length === 0) return null;
  return (
    <ListStatus
      tone="progress"
      title={`Google hides older mail${isOnly ? ' from here' : ` of ${namesOf(mailboxes)}`}`}
      text="Turn on “Show in IMAP” for All Mail there."
    />
  );
}

/** Names the mailboxes of which the cloud shows the Inboxes alone. */
export function LeftOutMailboxes({ mailboxes }: Pick<Extract<MissingMail, { kind: 'mailboxes' }>, 'mailboxes'>) {
  if (mailboxes.length === 0) return null;
  return (
    <ListStatus
      tone="progress"
      title={`Without ${mailboxes.length === 1 ? namesOf(mailboxes) : `${mailboxes.length} mailboxes`}`}
      text={leftOutNotice(mailboxes)}
    />
  );
}
