/** The views that the sidebar offers beside the folders, and how it writes its counts. */
import { GMAIL_CATEGORY_IDS, type ThreadView, type ViewCounts } from '../../../data/threadLists.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { IconName } from '../../graphics/names.ts';
import type { ViewScope } from '../listScope.ts';
import type { SidebarAccountMeta } from './sidebarMeta.ts';

/** Null shows none; "unknown" could not be read, which is not zero. */
export type SidebarCount = number | 'unknown' | null;

export interface SidebarViewRow extends ViewScope {
  icon: IconName;
  count: SidebarCount;
  group: 'views' | 'categories';
}

export interface ViewAccount {
  accountId: AccountId;
  meta: SidebarAccountMeta;
}

/**
 * Keyed by the same ids that `buildSidebarViews` walks, so each category row finds its label here.
 */
const CATEGORY_LABELS: Record<(typeof GMAIL_CATEGORY_IDS)[number], string> = {
  CATEGORY_PERSONAL: 'Primary',
  CATEGORY_PROMOTIONS: 'Promotions',
  CATEGORY_SOCIAL: 'Social',
  CATEGORY_UPDATES: 'Updates',
  CATEGORY_FORUMS: 'Forums',
};

/**
 * Builds the rows in a fixed order and drops at the end those that no account belongs to. An empty
 * list of accounts therefore gives no rows.
 */
export function buildSidebarViews(accounts: readonly ViewAccount[]): SidebarViewRow[] {
  // An account whose catalog kind is not known yet is left out, so its Gmail rows appear only once
  // the kind has been read.
  const gmail = accounts.filter(({ meta }) => meta.labelCatalogKind === 'gmail');
  // A snoozed count that could not be read is taken as zero here, so that account is not listed.
  const snoozing = accounts.filter(({ meta }) => (meta.snoozedCount ?? 0) > 0);
  const row = (
    view: ThreadView,
    label: string,
    icon: IconName,
    members: readonly ViewAccount[],
    count: SidebarCount = null,
    group: SidebarViewRow['group'] = 'views',
  ): SidebarViewRow => {
    const accountIds = members.map(({ accountId }) => accountId);
    return { key: `view::${view}`, view, label, icon, accountIds, count, group };
  };
  return [
    row('starred', 'Starred', 'star', accounts),
    row('important', 'Important', 'label', gmail, unreadIn('important', gmail)),
    row('snoozed', 'Snoozed', 'snooze', snoozing),
    row('all', 'All Mail', 'mail', accounts),
    ...GMAIL_CATEGORY_IDS.map((id) => {
      const view = `category:${id}` as const;
      // An account without `viewCounts` has no total and is left out. Whoever remains has counts,
      // so a category's sum is never "unknown", unlike that of Important.
      const holding = gmail.filter(({ meta }) => {
        const total = countsOf(view, meta)?.total ?? 0;
        return Number.isFinite(total) && total > 0;
      });
      return row(view, CATEGORY_LABELS[id], 'label', holding, unreadIn(view, holding), 'categories');
    }),
  ].filter(({ accountIds }) => accountIds.length > 0);
}

const countsOf = (view: ThreadView, { viewCounts }: SidebarAccountMeta): ViewCounts | undefined =>
  viewCounts?.find((counts) => counts.view === view);

/**
 * One account without counts makes the whole sum unknown, since a partial sum would look complete.
 * An account whose counts were read but lack this view adds 0.
 */
function unreadIn(view: ThreadView, accounts: readonly ViewAccount[]): SidebarCount {
  if (accounts.some(({ meta }) => meta.viewCounts === undefined)) return 'unknown';
  return accounts.reduce((sum, { meta }) => sum + (countsOf(view, meta)?.unread ?? 0), 0);
}

/**
 * Zero and less give an empty text here, so the "0" of `formatSidebarCount` never comes out of
 * this function for them.
 */
export function countText(count: SidebarCount): string {
  if (count === 'unknown') return '—';
  return count === null || count <= 0 ? '' : formatSidebarCount(count);
}

export function formatSidebarCount(count: number): string {
  // Written as a negation so that NaN, which is greater than nothing, also ends here.
  if (!(count > 0)) return '0';
  // Fractions are cut and not rounded, so 41.9 gives "41". From 100,000 on the text stays "99k+",
  // however large the count.
  return count < 100_000 ? Math.trunc(count).toLocaleString('en-US') : '99k+';
}
