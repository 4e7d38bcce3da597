/** How full each mailbox is, in its server's own figures. */
import type { AccountId } from '../../../engine/accounts.ts';
import type { EngineEvent, MailboxQuota } from '../../../engine/events.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { createStore } from '../../createStore.ts';

export interface QuotaBridge {
  onEngineEvent(callback: (event: EngineEvent) => void): () => void;
}

export interface QuotaRow {
  accountId: AccountId;
  quota: MailboxQuota;
}

export type QuotaStore = ReturnType<typeof createQuotaStore>;

export function createQuotaStore(bridge: QuotaBridge) {
  const { snapshot, subscribe, set } = createStore<readonly QuotaRow[]>([]);
  const dispose = bridge.onEngineEvent((event) => {
    if (event.event !== 'mailbox_quota' || !event.account_id) return;
    const row = { accountId: event.account_id, quota: event.quota };
    const rows = snapshot();
    const isKnown = rows.some(({ accountId }) => accountId === row.accountId);
    set(isKnown ? rows.map((one) => (one.accountId === row.accountId ? row : one)) : [...rows, row]);
  });
  return { getSnapshot: snapshot, subscribe, dispose };
}

let shared: QuotaStore | undefined;
/** Asked for before the page is there: what is known is told once, and then only what changes. */
export const quotasOfPage = (): QuotaStore => (shared ??= createQuotaStore(getBridge().live));

const UNITS = ['KB', 'MB', 'GB', 'TB', 'PB'];

/** The empty text for what is no size. */
export function formatQuotaBytes(bytes: unknown): string {
  if (!Number.isFinite(bytes) || (bytes as number) < 0) return '';
  let amount = bytes as number;
  if (amount < 1024) return `${amount} bytes`;
  amount /= 1024;
  let unit = 0;
  // What would be written as 1024 of a unit is one of the next.
  while (Math.round(amount) >= 1024 && unit < UNITS.length - 1) {
    amount /= 1024;
    unit++;
  }
  return `${Number(amount.toFixed(amount < 10 ? 1 : 0))} ${UNITS[unit]}`;
}

export function quotaLine(quota: MailboxQuota): string {
  if (quota.status === 'unavailable') return quota.reason;
  const used = formatQuotaBytes(quota.used_bytes);
  return quota.limit_bytes === undefined ? `${used} used` : `${used} of ${formatQuotaBytes(quota.limit_bytes)}`;
}
