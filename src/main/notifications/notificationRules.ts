/** Which new mail is worth a banner, and what stands in it. */
import type { NotificationPrefs } from '../../../bridge/notifications.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { honestName } from '../../data/render/senderSignals.ts';
import type { EngineEvent, EventOf } from '../../engine/events.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import { beginningOf } from '../../shared/beginningOf.ts';
import { readInOrder } from '../../shared/readInOrder.ts';

const LONGEST_TEXT = 256;

/** What the user has said of conversations and people in the mail view. */
export interface NotificationGates {
  isMuted(accountId: AccountId, threadId: string): boolean;
  /** The address comes without white space around it and in lower case. */
  isVip(accountId: AccountId, address: string): boolean;
}

type AccountLevels = NotificationPrefs['accountLevels'];

const wholeHour = (hour: number) => Math.min(23, Math.max(0, Math.floor(hour)));

export function inQuietHours(quietStart: number, quietEnd: number, nowHour: number): boolean {
  const [start, end, hour] = [wholeHour(quietStart), wholeHour(quietEnd), wholeHour(nowHour)];
  if (start <= end) return start <= hour && hour < end;
  return hour >= start || hour < end;
}

export const isQuietNow = ({ dndEnabled, quietStart, quietEnd }: NotificationPrefs, nowHour: number): boolean =>
  dndEnabled || inQuietHours(quietStart, quietEnd, nowHour);

export function passesAccountLevel(
  { account_id, importance }: Pick<ThreadHeader, 'account_id' | 'importance'>,
  accountLevels: AccountLevels,
): boolean {
  const level = Object.hasOwn(accountLevels, account_id) ? accountLevels[account_id] : 'all';
  return level === 'important' ? importance === 'high' : level !== 'none';
}

export const isMutedThread = (
  { account_id, thread_id }: Pick<ThreadHeader, 'account_id' | 'thread_id'>,
  gates?: NotificationGates,
): boolean => gates?.isMuted(account_id, thread_id) === true;

export const isVipThread = (
  { account_id, participants }: Pick<ThreadHeader, 'account_id' | 'participants'>,
  gates?: NotificationGates,
): boolean =>
  gates !== undefined &&
  participants.some(({ email }) => {
    const address = email.trim().toLowerCase();
    return address !== '' && gates.isVip(account_id, address);
  });

/** Whether new mail has reached a conversation of this change. */
export function newsIn({ arrived }: Pick<EventOf<'delta'>, 'arrived'>): (thread: ThreadHeader) => boolean {
  const ids = arrived && new Set(arrived);
  return ({ thread_id }) => ids?.has(thread_id) ?? true;
}

/** The conversations that get a banner. One that was known before never does. */
export function shouldNotify(
  event: EngineEvent,
  prefs: NotificationPrefs,
  nowHour: number,
  gates?: NotificationGates,
): ThreadHeader[] {
  if (event.event !== 'delta') return [];
  const isNews = newsIn(event);
  const unread = event.added.filter((thread) => thread.unread_count > 0 && isNews(thread));
  return shouldNotifyArrivals(unread, prefs, nowHour, gates);
}

export function shouldNotifyArrivals(
  arrivals: readonly ThreadHeader[],
  prefs: NotificationPrefs,
  nowHour: number,
  gates?: NotificationGates,
): ThreadHeader[] {
  if (!prefs.notificationsEnabled) return [];
  const isQuiet = isQuietNow(prefs, nowHour);
  return arrivals.filter(
    (thread) =>
      !isMutedThread(thread, gates) &&
      (isVipThread(thread, gates) || (!isQuiet && passesAccountLevel(thread, prefs.accountLevels))),
  );
}

export function notificationContent({
  subject,
  snippet,
  participants: [sender],
}: Pick<ThreadHeader, 'subject' | 'snippet' | 'participants'>): { title: string; body: string } {
  const about = subject ?? '(no subject)';
  const title = sender ? honestName(sender) || sender.email : about;
  const body = snippet ? `${about} — ${snippet}` : about;
  return inPlainWords({ title, body });
}

export const inPlainWords = ({ title, body }: { title: string; body: string }) => ({
  title: shown(title),
  body: shown(body),
});

/** Whoever wrote the words must neither turn round what stands beside them nor begin lines that look like the program's. */
const shown = (text: string) => beginningOf(readInOrder(text).replaceAll(/[\p{Cc}\u2028\u2029]+/gu, ' '), LONGEST_TEXT);
