/** What can be done with the conversations that are selected in the list, and with those that are like them. */
import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react';
import { matchKeyOf } from '../../data/bulkMatch.ts';
import type { ThreadMatchKind } from '../../data/readerPort.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { Button } from '../design/Button.tsx';
import { Dialog } from '../design/Dialog.tsx';
import { isPlatformAccountId } from './accountLoad.ts';
import type { ListQuery } from './data/useFeeds.ts';
import { FolderPicker } from './folders/FolderPicker.tsx';
import type { FolderTrees } from './folders/folderModel.ts';
import { useAccountLabels } from './labelCatalogs.ts';
import type { Mailbox } from './mailbox.ts';
import {
  conversationScopeHint,
  conversationScopeMessageTotal,
  countText,
  formatBeyondLoadedHint,
  scopeChipLabel,
  seedRowFromSelection,
  selectBySender,
  selectSimilar,
  senderDomainOf,
  senderLabelOf,
  subjectStem,
} from './triage/bulkActions.ts';
import { BulkActionBar } from './triage/BulkActionBar.tsx';
import { LabelPicker } from './triage/LabelPicker.tsx';
import {
  actionOfKey,
  handlersOf,
  mayActOnMail,
  MAIL_ACTIONS,
  type ActionDetails,
  type MailActionId,
} from './triage/mailActions.ts';
import { readsOfScope } from './triage/scopePaging.ts';
import { ALL_THAT_CLOUD_DOES } from './triage/refusals.ts';
import type { ThreadRowVM } from '../message/viewModels.ts';
import { stayIn } from '../place.ts';
import { toasts } from '../toast/toasts.ts';

/**
 * Rows are the loaded ones only, while total counts the whole folder, so a selection may be larger
 * than the rows.
 */
export interface SelectionBarProps {
  mailbox: Mailbox;
  rows: readonly ThreadRowVM[];
  accountIds: readonly AccountId[];
  trees: FolderTrees;
  /** What the list was read with. */
  query: ListQuery;
  /** Null when nobody could count. */
  total: number | null;
  onAction(action: MailActionId, threadIds: string[]): void;
  gmailShortcuts: boolean;
}

/** Draws nothing of its own while nothing is selected, so a list without a selection pays nothing for it. */
export function SelectionBar(props: SelectionBarProps) {
  const { list, triage } = props.mailbox;
  const selected = useSyncExternalStore(list.subscribe, () => list.snapshot().selected);
  const progress = useSyncExternalStore(triage.subscribe, () => triage.snapshot().bulk);
  const hasSelection = selected.size > 0;
  // Each selection begins without what was known of the last one.
  const key = String(hasSelection);
  // The bar outlives its selection while a bulk change reports progress, because the actions clear
  // the selection before they run. The key then turns from "true" to "false" and React mounts the
  // bar anew, without the match, the folder flag or the dialog of before. Going straight from one
  // selection to another keeps the key, so a match has to be compared with its selection as well.
  return hasSelection || progress ? <OpenSelectionBar key={key} {...props} selected={selected} /> : null;
}

/**
 * An answer is kept together with the very set for which it was asked, so it can be recognised as
 * outdated once another set is selected.
 */
interface Match {
  /** The selection that the others are like. */
  selected: ReadonlySet<string>;
  kind: ThreadMatchKind;
  total: number | null;
  threadIds: readonly string[];
}

/**
 * Works on three reaches: the selected ids, the loaded rows that are like them, and the whole
 * folder, which has to be paged through first. The selection itself lives in list and the changes
 * are made by triage; kept here is only what was found out about the current selection.
 */
function OpenSelectionBar(props: SelectionBarProps & { selected: ReadonlySet<string> }) {
  const { mailbox, rows, accountIds, trees, query, total, selected } = props;
  const { list, triage, state } = mailbox;
  const progress = useSyncExternalStore(triage.subscribe, () => triage.snapshot().bulk);
  const picker = useSyncExternalStore(list.subscribe, () => list.snapshot().asks);
  const [match, setMatch] = useState<Match | null>(null);
  // Not enough by itself: the bar shows the folder as selected only while the selection also
  // reaches the total. With 500 of 500 it does, and after one is taken out, 499, it no longer
  // does.
  const [isWholeFolder, setWholeFolder] = useState(false);
  const [isSelectingFolder, setSelectingFolder] = useState(false);
  // Empty threadIds mean that the dialog only tells what was selected and offers OK. With ids in
  // them it asks, and the second button marks exactly those as read.
  const [partial, setPartial] = useState<{ loaded: number; total: number; threadIds: string[] } | null>(null);

  const { selection, term } = state.snapshot();
  // A search has no folder to page through, so with a term there are no reads, and the bar is
  // offered neither a folder total nor marking the folder read. A term of blanks counts as none.
  const reads = term.trim() ? [] : readsOfScope(selection, accountIds);
  const chosen = rows.filter(({ threadId }) => selected.has(threadId));
  const owners = new Set(chosen.map(({ accountId }) => accountId));
  // With one owner all of its folders are on offer, and its labels are looked up. With several the
  // id is null and only the folders common to them remain.
  const ownerId = owners.size === 1 ? [...owners][0]! : null;
  const folders = ownerId === null ? commonFolders(trees, owners) : (trees.byAccount[ownerId] ?? []);
  const { labels, unavailableReason } = useAccountLabels(ownerId, folders);
  const seed = seedRowFromSelection(rows, selected);

  // A copy, so clearing the selection does not empty what an action is about to work on.
  const ids = [...selected];
  // An action that still asks something keeps the selection, because its question belongs to it.
  // The others clear it at once.
  useSelectionKeys(selected.size > 0, props.gmailShortcuts, (action) => {
    props.onAction(action, ids);
    if (!MAIL_ACTIONS[action].asks) list.clearSelection();
  });
  /** Whoever selects something else, or leaves the list, wants no more of what was to be selected here. */
  const staySelected = () => stayIn(() => list.snapshot().selected);
  // For answers from the pickers. The selection is cleared first, and the change goes on with the
  // copied ids.
  const run = (action: MailActionId, details?: ActionDetails) => {
    list.clearSelection();
    triage.run(action, ids, details);
  };
  /**
   * What is loaded is selected at once; how many more there are is asked for meanwhile. That counts the whole folder, so
   * nobody asks while the list shows only a part of it.
   */
  const like = (kind: ThreadMatchKind, detail: string) => {
    // Without a seed row, or where the row yields no key of this kind, the result is undefined and
    // the bar gets neither handler nor label.
    const key = seed && matchKeyOf(seed, kind);
    if (!key) return undefined;
    const alike = kind === 'sender' ? selectBySender(rows, seed) : selectSimilar(rows, seed, kind);
    const select = () => {
      list.selectAll(alike);
      // Read back after selecting, so this is the set object that the store now holds. The match
      // is later compared by identity, so a newer set makes it outdated even if it holds the same
      // ids.
      const own = list.snapshot().selected;
      void triage
        .selectMatching(query.filter ? [] : reads, { kind, key })
        .then((found) => setMatch({ selected: own, kind, ...found }));
    };
    return { select, label: scopeChipLabel(kind, alike.length, detail, seed.sentTo !== undefined) };
  };
  // A function, so nothing is paged before a click. It works with the reads, rows and total of the
  // drawing in which that click happened.
  const wholeScope = () => triage.pageScope({ reads, query, loadedIds: rows.map(({ threadId }) => threadId), total });
  const selectWholeFolder = async () => {
    // Taken before the wait, because it has to remember the selection as it was at the click. If
    // that has changed when the pages arrive, they are dropped and no dialog appears.
    const isStillSelected = staySelected();
    setSelectingFolder(true);
    // The busy mark is removed by finally, so it also goes away when paging fails.
    const scope = await wholeScope().finally(() => setSelectingFolder(false));
    if (!isStillSelected()) return;
    list.selectAll(scope.ids);
    setWholeFolder(scope.complete);
    // With 2 ids of 500 the title reads "Only 2 of 500 conversations could be loaded". These are
    // already selected, so the ids stay empty and there is nothing left to decide.
    if (!scope.complete) setPartial({ loaded: scope.ids.length, total: scope.total, threadIds: [] });
  };
  const markRead = (threadIds: readonly string[]) => {
    list.clearSelection();
    void triage.fireBulk(threadIds, 'mark-read');
  };
  // Two questions decide the outcome: was the whole folder read, and is the selection still that
  // of the click. Whole and still selected, the selection is cleared and all is marked; whole but
  // selected otherwise, all is marked and the new selection is left alone. A part is marked only
  // after the dialog, and if the selection has changed, a message says that nothing was marked.
  const markAllRead = async () => {
    const isStillSelected = staySelected();
    const { ids: threadIds, complete, total: wanted } = await wholeScope();
    // Its folder was named at the click, wherever the user is by now.
    if (complete) return isStillSelected() ? markRead(threadIds) : void triage.fireBulk(threadIds, 'mark-read');
    if (isStillSelected()) return setPartial({ loaded: threadIds.length, total: wanted, threadIds });
    toasts.info(`${partialText(threadIds.length, wanted)}. Nothing was marked as read.`);
  };

  const bySender = like('sender', seed ? senderLabelOf(seed) : '');
  const byDomain = like('domain', (seed && senderDomainOf(seed)) ?? '');
  const bySubject = like('subject', subjectStem(seed?.subject));
  // A match found for an earlier selection counts as none, so its hint and its button are not
  // shown for this one.
  const others = match?.selected === selected ? match : null;
  // Counted from loaded rows. The hint is therefore passed on only when every selected id has its
  // row.
  const messages = conversationScopeMessageTotal(chosen);

  return (
    <>
      <BulkActionBar
        count={selected.size}
        folderTotal={reads.length > 0 ? total : null}
        loadedCount={rows.length}
        folderScopeActive={isWholeFolder && selected.size >= (total ?? 0)}
        onSelectAllInFolder={() => void selectWholeFolder()}
        isSelectingFolder={isSelectingFolder}
        onSelectAllLoaded={() => {
          // Loaded rows may be only a part of the folder, so an earlier claim to the whole of it
          // is withdrawn.
          setWholeFolder(false);
          list.selectAll(rows.map(({ threadId }) => threadId));
        }}
        actions={{
          ...handlersOf((action) => {
            list.clearSelection();
            // Its button says "Star", also where all have one.
            void triage.fireBulk(ids, action, { isOn: true });
          }),
          // Stands after the spread and so takes the place of a handler of that name. Moving needs
          // a folder first: this only opens the picker, whose answer goes through run.
          move: () => list.ask('folder'),
          label: labels ? () => list.ask('label') : undefined,
        }}
        labelUnavailableReason={unavailableReason}
        onMarkAllReadInFolder={reads.length > 0 && total !== null ? () => void markAllRead() : undefined}
        onClear={() => {
          // Both are needed, because a selection or a reported progress is each enough to keep the
          // bar on screen.
          list.clearSelection();
          triage.dismissBulk();
        }}
        progress={progress}
        scopeHint={chosen.length === selected.size ? conversationScopeHint(messages, chosen.length) : null}
        onSelectBySender={bySender?.select}
        selectBySenderLabel={bySender?.label}
        onSelectSimilarDomain={byDomain?.select}
        selectSimilarDomainLabel={byDomain?.label}
        onSelectSimilarSubject={bySubject?.select}
        selectSimilarSubjectLabel={bySubject?.label}
        beyondLoadedHint={others && formatBeyondLoadedHint(others.kind, selected.size, others.total)}
        onSelectAllMatches={() => others && list.selectAll(others.threadIds)}
        selectAllMatchesLabel={others?.total ? `Select all ${countText(others.total)}` : null}
        picker={
          picker === 'folder' ? (
            <FolderPicker
              folders={folders}
              unavailableReason={
                owners.size > 0 && [...owners].every(isPlatformAccountId) ? ALL_THAT_CLOUD_DOES : undefined
              }
              onPick={(to, toName) => run('move', { to, toName })}
              onJunk={() => run('spam')}
              onNotJunk={() => run('spam', { isJunk: false })}
              onClose={list.stopAsking}
            />
          ) : (
            picker === 'label' && (
              <LabelPicker
                {...(labels ?? { title: 'Apply label', choices: [] })}
                noChoices={unavailableReason}
                onPick={(label) => run('label', { label })}
                onClose={list.stopAsking}
              />
            )
          )
        }
      />
      {partial && (
        <Dialog
          title={partialText(partial.loaded, partial.total)}
          description={
            partial.threadIds.length > 0
              ? 'You can mark these as read now. The others stay as they are.'
              : 'These are selected. The others stay as they are.'
          }
          isAlert
          width="narrow"
          onClose={() => setPartial(null)}
          actions={
            <>
              <Button onClick={() => setPartial(null)}>{partial.threadIds.length > 0 ? 'Cancel' : 'OK'}</Button>
              {partial.threadIds.length > 0 && (
                <Button
                  look="primary"
                  onClick={() => {
                    // Closing the dialog affects only the next drawing, so the ids can still be
                    // read from partial in the next line.
                    setPartial(null);
                    markRead(partial.threadIds);
                  }}
                >
                  {`Mark ${countText(partial.loaded)} read`}
                </Button>
              )}
            </>
          }
        />
      )}
    </>
  );
}

const partialText = (loaded: number, total: number) =>
  `Only ${countText(loaded)} of ${countText(total)} conversations could be loaded`;

/** List and bar have keys of their own. */
const HAS_OWN_KEYS = '[role="listbox"], .bulk-bar';

/** While something is selected, a key means that, wherever the focus is, and never the conversation that is open. */
function useSelectionKeys(isOn: boolean, hasExtendedKeys: boolean, run: (action: MailActionId) => void): void {
  // As an effect event it sees the newest run and hasExtendedKeys although the listener is added
  // only once. An older run would act on the ids of an earlier selection.
  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    // Keys pressed inside the list or the bar pass through untouched, so that their own handlers
    // get them.
    if (!mayActOnMail(event) || (event.target as Element).closest(HAS_OWN_KEYS)) return;
    const action = actionOfKey(event, hasExtendedKeys);
    if (!action) return;
    event.preventDefault();
    event.stopPropagation();
    // A key held down acts once. Its repeats are stopped above all the same, so they do not reach
    // anyone else either.
    if (!event.repeat) run(action);
  });
  useEffect(() => {
    if (!isOn) return undefined;
    // Before anyone else.
    document.addEventListener('keydown', handleKey, true);
    // The third argument has to match the one used for adding; without it the capturing listener
    // would stay on the document.
    return () => document.removeEventListener('keydown', handleKey, true);
  }, [isOn]);
}

/** Conversations of several mailboxes can only go where each of these has a folder. */
function commonFolders({ byAccount }: FolderTrees, accountIds: ReadonlySet<AccountId>) {
  // Starts from the folders of the first mailbox and keeps the well-known ones whose role each
  // other mailbox has too. If the first has an inbox, an archive and a folder of its own making,
  // and the second only an inbox, the inbox remains. A mailbox without a tree counts as having no
  // folders, so nothing is common then; without any mailbox the result is empty as well.
  const [first, ...others] = [...accountIds].map((accountId) => byAccount[accountId] ?? []);
  return (first ?? []).filter(
    ({ wellKnown, role }) => wellKnown && others.every((folders) => folders.some((folder) => folder.role === role)),
  );
}
