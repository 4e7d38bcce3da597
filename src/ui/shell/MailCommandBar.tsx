/** The open command bar with what this window can do. */
import { useMemo, useSyncExternalStore } from 'react';
import { THEME_MODES } from '../../../bridge/appearance.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { anyAssistant } from '../assistant/aiConnector.ts';
import { railPlace } from '../assistantRail/railPlace.ts';
import { getBridge } from '../bridge/bridge.ts';
import { CommandBar } from '../commandBar/CommandBar.tsx';
import { commandBar } from '../commandBar/commandBarStore.ts';
import type { CommandHost } from '../commandBar/commands.ts';
import { rootCommandSink, rootSearchPort } from '../commandBar/rootPorts.ts';
import { requestCompose } from '../composer/composeBus.ts';
import { usePlatformHeaders } from '../mailbox/data/inboxPager.ts';
import { useFolderTree } from '../mailbox/folders/folderTrees.ts';
import { mailboxOfPage } from '../mailbox/mailbox.ts';
import type { ActionDetails, MailActionId } from '../mailbox/triage/mailActions.ts';
import { outboxPlace } from '../outbox/OpenOutbox.tsx';
import { settingsPlace } from '../settings/settingsPlace.ts';
import { settingsWriteFailureMessage } from '../settingsStore.ts';
import { toasts } from '../toast/toasts.ts';
import { loadedHeaders } from './loadedHeaders.ts';
import { useOpenView, type Navigation } from './navigation.ts';
import { VIEW_NAMES, VIEWS } from './views.tsx';

const tellNotKept = (error: unknown) => toasts.danger(settingsWriteFailureMessage(error));

function cycleTheme(): void {
  const { themePreference } = getBridge().getAppearanceSync();
  const next = THEME_MODES[(THEME_MODES.indexOf(themePreference) + 1) % THEME_MODES.length]!;
  getBridge().setThemePreference(next).catch(tellNotKept);
}

function toggleDensity(): void {
  const { density } = getBridge().getAppearanceSync();
  getBridge()
    .setDensity(density === 'compact' ? 'comfortable' : 'compact')
    .catch(tellNotKept);
}

function changeThread(threadId: string, action: MailActionId, details?: ActionDetails): void {
  mailboxOfPage().triage.run(action, [threadId], details);
}

/** A list that shows one mailbox means that one, whichever was used last. */
function listedAccount(): AccountId | null {
  const { selection, accountFilter } = mailboxOfPage().state.snapshot();
  return selection?.accountId ?? accountFilter;
}

/** Nobody asks about more at once. */
const MOST_SELECTED = 20;

/** What a question may mean by "this": only what its user sees. */
function useAppContext(go: Navigation): Record<string, string> {
  const { state, list, rowOf } = mailboxOfPage();
  const openView = useOpenView(go);
  const isInSettings = useSyncExternalStore(settingsPlace.subscribe, settingsPlace.snapshot) !== null;
  const open = useSyncExternalStore(state.subscribe, () => state.snapshot().open);
  const selected = useSyncExternalStore(list.subscribe, () => list.snapshot().selected);
  if (isInSettings) return { view: 'Settings' };
  if (openView !== null) return { view: VIEWS[openView].label };
  if (!go.showsMail) return { view: 'Accounts' };
  const subjects = [...selected].slice(0, MOST_SELECTED).map((threadId) => rowOf(threadId)?.subject ?? '');
  return {
    view: 'Mail',
    ...(open && { threadId: open.threadId, subject: open.subject }),
    ...(subjects.length > 0 && { selection: subjects.join('\n') }),
  };
}

export function MailCommandBar({ go }: { go: Navigation }) {
  const { accounts, activeAccountId } = useAccounts();
  const account = accounts.find((one) => one.accountId === activeAccountId);
  const loaded = useSyncExternalStore(loadedHeaders.subscribe, loadedHeaders.snapshot);
  const listedId = useSyncExternalStore(mailboxOfPage().state.subscribe, listedAccount);
  const accountId = listedId ?? account?.accountId;
  // The store has nothing of a mailbox in the cloud, so its Inbox is at hand whichever folder is open.
  const ofCloud = usePlatformHeaders(listedId);
  const { items, status } = useFolderTree(accountId ?? '');
  // Until the folders are read it is taken to be there: a command that comes late is missed by whoever types fast.
  const hasTrashFolder = status === 'loading' || items.some(({ role }) => role === 'trash');
  const ports = useMemo(
    () => ({ searchPort: rootSearchPort(getBridge().live), emptyTrashSink: rootCommandSink(mailboxOfPage().tasks) }),
    [],
  );
  const ctx: CommandHost = {
    views: ['classic', 'conversation', ...VIEW_NAMES.flatMap((view) => VIEWS[view].command ?? [])],
    setView(command) {
      if (command === 'conversation') return railPlace.open();
      const view = VIEW_NAMES.find((name) => VIEWS[name].command === command);
      if (view) return go.toView(view);
      // It means what the key means, which finds the focus where that was before.
      commandBar.close();
      go.toMailByKey();
    },
    composeNew: () => void requestCompose({ kind: 'new' }),
    cycleTheme,
    toggleDensity,
    openSettings: () => settingsPlace.open(),
    openOutbox: outboxPlace.open,
    changeThread,
    // The bar itself shows the answer, and an open rail would have each letter scanned.
    askTavren: () => {},
  };
  return (
    <CommandBar
      {...ports}
      connector={anyAssistant}
      headers={ofCloud.length > 0 ? ofCloud : loaded}
      ctx={ctx}
      appContext={useAppContext(go)}
      {...(account && { accountId, accountLabel: account.displayName })}
      availability={{ hasAccount: account !== undefined, hasTrashFolder }}
    />
  );
}
