/** Decides which mailboxes of the cloud are listed beside the local ones, and which are taken off the list. Nothing is done here. */
import type { AccountId } from '../../engine/accounts.ts';
import type { EventOf } from '../../engine/events.ts';
import type { AccountRow } from '../../../bridge/accounts.ts';
import type { PlatformAccountsUnavailableReason, PlatformListResult } from '../accounts/inventory.ts';

export interface PlatformImportInput {
  /** Null without a sign-in. */
  jwt: string | null;
  /** Whether the user wants these mailboxes listed. */
  ingestionAutoPopulate: boolean;
  summaries: readonly AccountRow[];
  lastImportedIds: readonly AccountId[];
  excludedIds?: readonly AccountId[];
}

export interface PlatformImportPlan {
  /** In the order in which windows are told. */
  events: EventOf<'account_state'>[];
  nextImportedIds: AccountId[];
}

export function planPlatformImport({
  jwt,
  ingestionAutoPopulate,
  summaries,
  lastImportedIds,
  excludedIds = [],
}: PlatformImportInput): PlatformImportPlan {
  const isOpen = jwt !== null && ingestionAutoPopulate;
  const imported = isOpen ? summaries.filter(({ account_id: id }) => !excludedIds.includes(id)) : [];
  const nextImportedIds = imported.map(({ account_id: id }) => id);
  const gone = lastImportedIds.filter((id) => !nextImportedIds.includes(id));
  return {
    events: [
      ...imported.map((summary) => stateOf(summary.account_id, { state: 'updated', summary })),
      ...gone.map((id) => stateOf(id, { state: 'removed' })),
    ],
    nextImportedIds,
  };
}

const stateOf = (account_id: AccountId, state: EventOf<'account_state'>['state']) => ({
  event: 'account_state' as const,
  account_id,
  state,
});

export interface PlatformRefreshInput extends Pick<
  PlatformImportInput,
  'jwt' | 'ingestionAutoPopulate' | 'lastImportedIds'
> {
  /** Null where nothing was read, because there is no sign-in or no wish. */
  inventory: PlatformListResult | null;
  isExcluded(accountId: AccountId): boolean;
  /** A missing token is an outage, and no sign-out. */
  sessionRetrying: boolean;
}

export interface UnreadableInventory {
  kind: 'inventory_unreadable';
  reason: PlatformAccountsUnavailableReason;
  /** For the log. */
  detail: string;
  keptImportedIds: readonly AccountId[];
}

export type PlatformRefreshDecision =
  | {
      kind: 'planned';
      /** All that the cloud listed, also excluded ones. */
      summaries: readonly AccountRow[];
      excludedIds: AccountId[];
      plan: PlatformImportPlan;
      platformRowsVisible: boolean;
    }
  | UnreadableInventory;

/** What could not be read says nothing about which mailboxes there are: then all stays as it is. */
export function planPlatformRefresh(input: PlatformRefreshInput): PlatformRefreshDecision {
  const { jwt, ingestionAutoPopulate, inventory, lastImportedIds, isExcluded, sessionRetrying } = input;
  const refused = (reason: PlatformAccountsUnavailableReason, detail: string): UnreadableInventory => ({
    kind: 'inventory_unreadable',
    reason,
    detail,
    keptImportedIds: lastImportedIds,
  });
  const platformRowsVisible = jwt !== null && ingestionAutoPopulate;
  let summaries: readonly AccountRow[] = [];
  if (platformRowsVisible) {
    if (!inventory) return refused('bad_response', 'no inventory was read');
    if (!inventory.ok) return refused(inventory.reason, inventory.detail);
    summaries = inventory.accounts;
  } else if (ingestionAutoPopulate && sessionRetrying) {
    return refused('no_jwt', 'session renewal retrying (JWT lapsed mid-retry, not a sign-out)');
  }
  const ids = new Set([...summaries.map(({ account_id: id }) => id), ...lastImportedIds]);
  const excludedIds = [...ids].filter(isExcluded);
  const plan = planPlatformImport({ jwt, ingestionAutoPopulate, summaries, lastImportedIds, excludedIds });
  return { kind: 'planned', summaries, excludedIds, plan, platformRowsVisible };
}

export const formatPlatformRefreshRefusal = ({ reason, detail, keptImportedIds }: UnreadableInventory): string =>
  `[platform-import] refresh: platform inventory unreadable (${reason}: ${detail}) — keeping ${keptImportedIds.length} ` +
  'imported account(s) in place, nothing planned; retrying on the next refresh';
