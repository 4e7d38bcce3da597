/** Which labels a mailbox knows, or why it has none to put on. */
import { useEffect, useState } from 'react';
import type { FolderTreeItem } from '../../data/live/folderNavigation.ts';
import type { LabelCatalogResult } from '../../data/readerPort.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { getBridge } from '../bridge/bridge.ts';
import { isPlatformAccountId } from './accountLoad.ts';
import { labelChoicesFor, type LabelChoices } from './triage/labelChoices.ts';
import { ALL_THAT_CLOUD_DOES } from './triage/refusals.ts';

const NO_LABELS = 'This mailbox has folders, not labels — use Move.';
const UNKNOWN = 'Labels unavailable right now';
const SEVERAL_MAILBOXES = 'Labels belong to one mailbox — select conversations of one.';

/** The engine cannot tell before its first look at a mailbox, and while a provider does not answer. */
const ASK_AGAIN_MS = 5000;

export interface AccountLabels {
  labels: LabelChoices | null;
  unavailableReason: string | null;
}

/** Null stands for conversations of several mailboxes. */
export function useAccountLabels(accountId: AccountId | null, folders: readonly FolderTreeItem[]): AccountLabels {
  const [known, setKnown] = useState<{ accountId: AccountId; catalog: LabelCatalogResult }>();
  useEffect(() => {
    if (accountId === null) return undefined;
    let isWanted = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const ask = () => {
      getBridge()
        .live.listLabelCatalog(accountId)
        .then(
          (catalog) => isWanted && setKnown({ accountId, catalog }),
          // Until then, the reason below says that nobody knows.
          () => isWanted && (timer = setTimeout(ask, ASK_AGAIN_MS)),
        );
    };
    ask();
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [accountId]);
  if (accountId === null) return { labels: null, unavailableReason: SEVERAL_MAILBOXES };
  if (isPlatformAccountId(accountId)) return { labels: null, unavailableReason: ALL_THAT_CLOUD_DOES };
  if (!known || known.accountId !== accountId) return { labels: null, unavailableReason: UNKNOWN };
  const labels = labelChoicesFor({ catalog: known.catalog, folders });
  return { labels, unavailableReason: labels ? null : NO_LABELS };
}
