/** What can be put on the mail of an account as a label: Google's labels, Microsoft's categories, or nothing. */
import type { LabelCatalog } from '../../src/engine/events.ts';
import { PROVIDER_REFUSALS } from '../../src/engine/failures.ts';
import { areGoogleLabels, isWellKnownRole } from '../../src/engine/mail.ts';
import { keptSettings } from '../store/accountSettings.ts';
import { ServerFailure, type Engine } from '../types.ts';
import { namesOfFolders } from './keptRules.ts';
import { masterCategories } from './microsoftCategories.ts';
import { isNotGranted, openRoad } from './road.ts';

/** Somebody waits for the answer. */
const READ_MS = 20_000;
const NONE: LabelCatalog = { kind: 'none', labels: [] };
/** Their mail lies in the cloud. */
const isOfCloud = (accountId: string) => accountId.startsWith('platform:');

/**
 * The stored folders are asked first, so Google's labels need no session and no request. Only an
 * account that neither its folders nor its id can settle has to be online.
 */
export function createLabelCatalogs({ accounts, store, database }: Pick<Engine, 'accounts' | 'store' | 'database'>) {
  const settings = keptSettings(database);

  /** Rejects where nobody can tell now. */
  return async (accountId: string): Promise<LabelCatalog> => {
    const folders = store.folders(accountId);
    if (areGoogleLabels(folders)) {
      // Only selectable folders without a well-known role count as labels. Their names are still
      // built from all folders, because the path of a label needs its parents, also those that are
      // left out here.
      const own = new Set(folders.filter((one) => one.selectable && !isWellKnownRole(one.key)).map(({ key }) => key));
      const labels = namesOfFolders(folders).filter(({ key }) => own.has(key));
      return { kind: 'gmail', labels: labels.map(({ key, name }) => ({ id: key, name })) };
    }
    if (isOfCloud(accountId)) return NONE;
    const session = accounts.get(accountId);
    if (!session) throw new Error(`${PROVIDER_REFUSALS.account_offline}: ${accountId}`);
    const road = openRoad(session, READ_MS);
    if (road?.provider !== 'm365') {
      // Without any folders, the test for Google's labels had nothing to go by, so "no labels"
      // would be a guess.
      if (folders.length > 0) return NONE;
      throw new ServerFailure('busy', 'temporarily unavailable: the folders of this mailbox are not known yet');
    }
    // A missing value counts like false: nothing is asked of Microsoft then.
    if (settings.read(accountId).rules_scope_granted !== true) return NONE;
    try {
      return { kind: 'categories', labels: await masterCategories(road) };
    } catch (error) {
      // Only a missing permission means "none". Other failures are passed on, so that a passing
      // fault does not look like an account without labels.
      if (isNotGranted(error)) return NONE;
      throw error;
    }
  };
}
