/** The actions above the open conversation, with the questions that some of them ask. */
import { useState, useSyncExternalStore } from 'react';
import type { FolderTreeItem } from '../../data/live/folderNavigation.ts';
import type { ThreadRowVM } from '../message/viewModels.ts';
import { isPlatformAccountId } from './accountLoad.ts';
import { FolderPicker } from './folders/FolderPicker.tsx';
import { useAccountLabels } from './labelCatalogs.ts';
import { focusList } from './listFocus.ts';
import type { Mailbox } from './mailbox.ts';
import type { OpenThread } from './mailboxState.ts';
import type { IsMarked } from './threadList/listPrefs.ts';
import { LabelPicker } from './triage/LabelPicker.tsx';
import { handlersOf, MAIL_ACTIONS, type ActionDetails, type MailActionId } from './triage/mailActions.ts';
import { ReadingToolbar, type ReadingToolbarProps } from './triage/ReadingToolbar.tsx';
import { ALL_THAT_CLOUD_DOES } from './triage/refusals.ts';

export interface ConversationToolbarProps {
  mailbox: Mailbox;
  open: OpenThread | null;
  /** As its list has it. */
  row: ThreadRowVM | undefined;
  folders: readonly FolderTreeItem[];
  isMarked: IsMarked;
  gmailShortcuts: boolean;
  /** What can be done with its letters. */
  letterActions: Partial<ReadingToolbarProps>;
}

/** Whoever has selected something means that, wherever they press. */
function actOnOpen({ list, triage, state }: Mailbox, threadId: string, action: MailActionId, details?: ActionDetails) {
  // What this device remembers is about the one that is read: the menu says how that stands.
  if (!MAIL_ACTIONS[action].change) return triage.run(action, [threadId], details);
  const selected = [...list.snapshot().selected];
  list.clearSelection();
  triage.run(action, selected.length > 0 ? selected : [threadId], details);
  // The pressed button belongs to what has gone.
  if (state.snapshot().open?.threadId !== threadId) focusList();
}

export function ConversationToolbar(props: ConversationToolbarProps) {
  const { mailbox, open, row, folders, isMarked, gmailShortcuts, letterActions } = props;
  const { triage, list } = mailbox;
  const hasSelection = useSyncExternalStore(list.subscribe, () => list.snapshot().selected.size > 0);
  const [asked, setAsked] = useState<{ threadId: string; picker: 'folder' | 'label' } | null>(null);
  // What is chosen there is for the conversation that it was opened for. It must not come back with that by itself either.
  if (asked && (asked.threadId !== open?.threadId || hasSelection)) setAsked(null);
  const { labels, unavailableReason } = useAccountLabels(open?.accountId ?? null, folders);
  if (!open || !row) return null;

  const ask = (picker: 'folder' | 'label') => {
    if (hasSelection) list.ask(picker);
    else setAsked({ threadId: open.threadId, picker });
  };
  const closePicker = () => setAsked(null);
  const act = (action: MailActionId, details?: ActionDetails) => {
    closePicker();
    actOnOpen(mailbox, open.threadId, action, details);
  };
  // What is selected may lie elsewhere.
  const noPlaces = isPlatformAccountId(open.accountId) && !hasSelection ? ALL_THAT_CLOUD_DOES : undefined;
  return (
    <ReadingToolbar
      key={open.threadId}
      starred={row.starred}
      read={!row.unread}
      pinned={isMarked(row, 'pinned', mailbox.pinFolderOf(row.threadId))}
      composeOnly={triage.isReadOnly(open.accountId)}
      gmailShortcuts={gmailShortcuts}
      actions={{
        ...handlersOf(act),
        // Also where there are none: whoever types a name then must not mean the mail by it.
        label: () => ask('label'),
      }}
      onSnooze={(wakeAt) => act('snooze', { wakeAt })}
      onMove={(to, toName) => act('move', { to, toName })}
      labelUnavailableReason={unavailableReason}
      // Those of the open conversation's mailbox may be none of the selection's.
      moveFolders={hasSelection ? null : folders}
      placesUnavailableReason={noPlaces}
      onChooseFolder={() => ask('folder')}
      folderPicker={
        asked?.picker === 'folder' ? (
          <FolderPicker
            folders={folders}
            unavailableReason={noPlaces}
            onPick={(to, toName) => act('move', { to, toName })}
            onJunk={() => act('spam')}
            onNotJunk={() => act('spam', { isJunk: false })}
            onClose={closePicker}
          />
        ) : (
          asked?.picker === 'label' && (
            <LabelPicker
              {...(labels ?? { title: 'Apply label', choices: [] })}
              noChoices={unavailableReason}
              onPick={(label) => act('label', { label })}
              onClose={closePicker}
            />
          )
        )
      }
      {...letterActions}
    />
  );
}
