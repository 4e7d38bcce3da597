/** Tells the user of new mail, also while no window is open: by banners, and by a count on the application's icon. */
import type { EventReminder, NotificationPrefs } from '../../../bridge/notifications.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { folderKey, GOOGLE_MARKS, type ThreadHeader } from '../../engine/mail.ts';
import type { Notifications } from '../../runtime/desktop.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import { ReadThroughArrivalDetector } from './arrivalDetector.ts';
import { createBannerBurst } from './bannerBurst.ts';
import {
  inPlainWords,
  isMutedThread,
  isQuietNow,
  notificationContent,
  shouldNotify,
  shouldNotifyArrivals,
  type NotificationGates,
} from './notificationRules.ts';
import { UnreadAccumulator } from './unreadAccumulator.ts';
import type { WatermarkStore } from './watermarkStore.ts';

export interface NotificationServicePorts {
  /** Asked at every event, so it answers from memory, as do the lists below. */
  getPrefs(): NotificationPrefs;
  notification: Pick<Notifications, 'isSupported' | 'show'>;
  badge: Pick<Notifications, 'setBadgeCount'>;
  /** Opens a conversation in the window, if there is one. */
  navigateFn(threadId: string, accountId: AccountId): void;
  openWindow?(): void;
  nowHour?(): number;
  /** The same array for as long as it holds the same. */
  getMutedThreadIds?(accountId: AccountId): readonly string[];
  getVipSenders?(accountId: AccountId): readonly string[];
  watermarkStore?: WatermarkStore;
}

/** In these lies what the user has written or does not want. */
const NO_NEWS_IN: ReadonlySet<unknown> = new Set(['sent', 'drafts', 'spam', 'trash']);
function isUnwanted({ labels }: ThreadHeader): boolean {
  const places = labels.filter((label) => !GOOGLE_MARKS.includes(folderKey(label)));
  return places.length > 0 && places.every((label) => NO_NEWS_IN.has(label));
}

export class NotificationService {
  readonly #ports: NotificationServicePorts;
  readonly #gates: NotificationGates;
  readonly #unread = new UnreadAccumulator();
  readonly #arrivals: ReadThroughArrivalDetector;
  readonly #banners: ReturnType<typeof createBannerBurst>;

  constructor(ports: NotificationServicePorts) {
    this.#ports = ports;
    this.#arrivals = new ReadThroughArrivalDetector(ports.watermarkStore);
    this.#banners = createBannerBurst({
      show: (banner) => ports.notification.show(banner),
      openWindow: () => ports.openWindow?.(),
    });
    const muted = setsOf((threadId) => threadId);
    const vips = setsOf((address) => address.trim().toLowerCase());
    this.#gates = {
      isMuted: (accountId, threadId) => muted(ports.getMutedThreadIds?.(accountId)).has(threadId),
      isVip: (accountId, address) => vips(ports.getVipSenders?.(accountId)).has(address),
    };
  }

  attach(port: Pick<EngineCommandPort, 'onEvent'>): () => void {
    const stopListening = port.onEvent((event) => this.#take(event));
    return () => {
      stopListening();
      this.#banners.stop();
    };
  }

  /** Takes a page of conversations of a mailbox that only the cloud reads. */
  handleReadThroughArrivals(accountId: AccountId, headers: readonly ThreadHeader[]): void {
    const newer = this.#arrivals.observe(accountId, headers);
    // Another device may have shown it already.
    const arrivals = newer.filter((thread) => thread.unread_count > 0 && !isUnwanted(thread));
    if (arrivals.length === 0) return;
    const heard = arrivals.filter((thread) => !isMutedThread(thread, this.#gates));
    this.#unread.addUnread(heard.map(({ thread_id }) => thread_id));
    this.#showCount();
    const prefs = this.#ports.getPrefs();
    this.#announce(shouldNotifyArrivals(arrivals, prefs, this.#hour(), this.#gates), prefs);
  }

  /** True once the user has clicked on the banner; false where none is wanted. */
  async remind(reminder: EventReminder): Promise<boolean> {
    const { notification, getPrefs } = this.#ports;
    const prefs = getPrefs();
    const isWanted = prefs.notificationsEnabled && !isQuietNow(prefs, this.#hour()) && notification.isSupported();
    if (!isWanted) return false;
    return new Promise((done) =>
      notification.show({
        ...inPlainWords(reminder),
        silent: !prefs.soundEnabled,
        onClick: () => done(true),
      }),
    );
  }

  /** The mailbox is gone, or the engine tells of its new mail now. */
  forgetReadThrough(accountId: AccountId): void {
    this.#arrivals.forget(accountId);
  }

  resetBadge(): void {
    this.#unread.clear();
    this.#showCount();
  }

  #take(event: EngineEvent): void {
    if (event.event !== 'delta') return;
    const prefs = this.#ports.getPrefs();
    this.#announce(shouldNotify(event, prefs, this.#hour(), this.#gates), prefs);
    this.#unread.applyDelta(event, (thread) => isMutedThread(thread, this.#gates));
    this.#showCount();
  }

  #hour = (): number => this.#ports.nowHour?.() ?? new Date().getHours();

  #showCount(): void {
    this.#ports.badge.setBadgeCount(this.#unread.count);
  }

  #announce(threads: readonly ThreadHeader[], { soundEnabled }: NotificationPrefs): void {
    const { notification, navigateFn } = this.#ports;
    if (!notification.isSupported()) return;
    for (const thread of threads) {
      this.#banners.show({
        ...notificationContent(thread),
        silent: !soundEnabled,
        onClick: () => navigateFn(thread.thread_id, thread.account_id),
      });
    }
  }
}

/** Thousands of conversations are looked up in these lists at once, which change rarely. */
function setsOf(normalise: (entry: string) => string) {
  const sets = new WeakMap<readonly string[], ReadonlySet<string>>();
  const none: ReadonlySet<string> = new Set();
  return (entries: readonly string[] | undefined): ReadonlySet<string> => {
    if (!entries) return none;
    const known = sets.get(entries) ?? new Set(entries.map(normalise));
    sets.set(entries, known);
    return known;
  };
}
