/** Letters that the user has confirmed and that would never leave if their mailbox was removed now. */
import type { TavrenBridge } from '../../../bridge/bridge.ts';
import type { OutboxItem } from '../../../bridge/outbox.ts';
import type { AccountId } from '../../engine/accounts.ts';

/** Nobody should have to keep a mailbox because the mail engine hangs. */
const ANSWER_WITHIN_MS = 3000;

const WHAT_STAYS = 'Drafts that have reached the server stay there.';
const UNCOUNTED = `Scheduled messages and those in the Outbox will not be sent. ${WHAT_STAYS}`;

/** One that may have arrived is not called unsent. */
const isUnsent = ({ status }: OutboxItem) => status !== 'sending' && status !== 'uncertain';

const numberOf = (count: number, kind = '') => `${count} ${kind}${count === 1 ? 'message' : 'messages'}`;

/** Null when there are none. */
export async function unsentLettersWarning(
  bridge: Pick<TavrenBridge['live'], 'listScheduledSends' | 'outboxList'>,
  accountId: AccountId,
): Promise<string | null> {
  const late = new Promise<null>((resolve) => setTimeout(() => resolve(null), ANSWER_WITHIN_MS));
  const found = Promise.all([bridge.listScheduledSends(), bridge.outboxList()]).catch(() => null);
  const [schedule, outbox = []] = (await Promise.race([found, late])) ?? [];
  if (!schedule?.ok) return UNCOUNTED;
  const scheduled = schedule.sends.filter((one) => one.account_id === accountId && one.state === 'scheduled').length;
  const waiting = outbox.filter((item) => item.accountId === accountId && isUnsent(item)).length;
  const kinds = [
    ...(scheduled > 0 ? [numberOf(scheduled, 'scheduled ')] : []),
    ...(waiting > 0 ? [`${numberOf(waiting)} in the Outbox`] : []),
  ];
  return kinds.length > 0 ? `${kinds.join(' and ')} will not be sent. ${WHAT_STAYS}` : null;
}
