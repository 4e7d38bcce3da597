/** The mailbox that the window shows: its conversations beside the one that is open. */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { createMessageBodyPool } from '../../data/live/messageBody.ts';
import { DataSourceProvider, useLiveDataSource } from '../../data/live/DataSourceProvider.tsx';
import type { LiveDataSource, RealDataSource } from '../../data/live/dataSource.ts';
import { useThreadList } from '../../data/live/useThreadList.ts';
import { useThreadWindowPaging } from '../../data/live/windowPaging.ts';
import { MessageRenderer } from '../../data/render/messageRenderer.ts';
import { archive, executeTaskCommand, setStarred, setUnread, type MessageTask } from '../../engine/tasks.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { useAppearance } from '../appearance.ts';
import { getBridge } from '../bridge/bridge.ts';
import { ErrorBoundary } from '../ErrorBoundary.tsx';
import { nextRequestId } from '../bridge/requestIds.ts';
import { useSettings } from '../settings/settingsStore.ts';
import { toasts } from '../toast/toasts.ts';
import { useClock } from '../useClock.ts';
import { createPreparation } from './conversation/preparedMessage.ts';
import { useReadAhead } from './data/readAhead.ts';
import { createThreadMessageResolver } from './data/threadRefs.ts';
import { EmptyState, ErrorState, ListSkeleton } from './MailStates.tsx';
import { ReadingPane, type OpenThread } from './ReadingPane.tsx';
import {
  filterThreadRows,
  readFolderListFilter,
  writeFolderListFilter,
  type FolderListFilter,
} from './threadList/listFilters.ts';
import { VirtualThreadList, type ThreadSortKey } from './threadList/VirtualThreadList.tsx';
import { readInOrder, threadRowFromHeader, type ThreadRowVM } from './viewModels.ts';
import {
  hoistPinnedRows,
  readMutedThreads,
  readPinnedThreads,
  toggleMutedThread,
  togglePinnedThread,
  writeMutedThreads,
  writePinnedThreads,
} from './viewPrefs/threadPrefs.ts';
import { readVipSenders, toggleVipSender, writeVipSenders } from './viewPrefs/vipSenders.ts';

const MINUTE_MS = 60_000;
const FOLDER = 'inbox';
const ROW_HEIGHT_PX = { comfortable: 56, compact: 28 };

/** One for the window: it serves any number of messages. */
let sharedRenderer: MessageRenderer | undefined;
const rendererOfPage = () => (sharedRenderer ??= new MessageRenderer(window));

export interface MailboxViewProps {
  account: AccountSummary;
  selfAddresses: readonly string[];
  onOpenAccountSettings(accountId: string): void;
}

export function MailboxView(props: MailboxViewProps) {
  const [attempt, setAttempt] = useState(0);
  return <LiveMailbox key={attempt} {...props} onRetry={() => setAttempt(attempt + 1)} />;
}

function LiveMailbox({ onRetry, ...props }: MailboxViewProps & { onRetry(): void }) {
  const [deps] = useState(() => ({ readerBridge: getBridge().live }));
  const live = useLiveDataSource(deps, props.account.accountId);
  return (
    <DataSourceProvider source={live.source} subscribeEvents={live.subscribeEvents}>
      <div className="mail">
        {live.source ? (
          <Mailbox key={props.account.accountId} {...props} source={live.source} live={live} />
        ) : (
          <NoMail {...props} onRetry={live.hasReadFailed ? onRetry : undefined} />
        )}
      </div>
    </DataSourceProvider>
  );
}

/** Mail that cannot be read is there all the same. */
function NoMail({ account, onRetry }: MailboxViewProps & { onRetry: (() => void) | undefined }) {
  if (onRetry) {
    const message = `The mail of ${account.displayName} couldn’t be read from this computer. Nothing was changed or deleted.`;
    return (
      <>
        <section className="thread-pane" aria-label="Message list">
          <ErrorState message={message} onRetry={onRetry} />
        </section>
        <div />
      </>
    );
  }
  return (
    <>
      <section className="thread-pane" aria-label="Message list">
        <ListSkeleton />
      </section>
      <section className="reading-pane" aria-label="Reading pane">
        <EmptyState
          title="Your mail is on its way"
          hint={`The first messages of ${account.displayName} appear as they arrive.`}
        />
      </section>
    </>
  );
}

const SORTS: Record<ThreadSortKey, ((a: ThreadRowVM, b: ThreadRowVM) => number) | undefined> = {
  date: undefined,
  sender: (a, b) => a.from.localeCompare(b.from),
  subject: (a, b) => a.subject.localeCompare(b.subject),
  'unread-first': (a, b) => Number(b.unread) - Number(a.unread),
};

function Mailbox({
  account,
  selfAddresses,
  source,
  live,
  onOpenAccountSettings,
}: MailboxViewProps & { source: RealDataSource; live: LiveDataSource }) {
  const { accountId } = account;
  const now = Math.floor(useClock() / MINUTE_MS) * MINUTE_MS;
  const { density } = useAppearance().appearance;
  const { settings } = useSettings();
  const headers = useThreadList(source.collection);
  const [open, setOpen] = useState<OpenThread | null>(null);
  const [sortKey, setSortKey] = useState<ThreadSortKey>('date');
  const [filter, setFilter] = useState(() => readFolderListFilter(accountId, FOLDER));
  const [shownEnd, setShownEnd] = useState(0);
  useThreadWindowPaging(source.collection, source.fetchPage, shownEnd);
  const prefs = useThreadPrefs(accountId);

  const renderer = rendererOfPage();
  const preparation = useMemo(() => createPreparation(renderer), [renderer]);
  const pool = useMemo(() => createMessageBodyPool(source.reader), [source]);
  useEffect(() => getBridge().live.onEngineEvent(pool.forgetChanged), [pool]);
  const resolveMessages = useMemo(
    () => createThreadMessageResolver({ source, allowMock: false, headerOf: source.collection.get }),
    [source],
  );

  const rows = useMemo(() => {
    const all = headers.map((header) => threadRowFromHeader(header, { now }));
    const filtered = filterThreadRows(all, filter, prefs.vipEmails);
    const sorted = SORTS[sortKey] ? filtered.sort(SORTS[sortKey]) : filtered;
    return hoistPinnedRows(sorted, prefs.pinnedIds);
  }, [headers, now, filter, sortKey, prefs.vipEmails, prefs.pinnedIds]);

  const openThread = useCallback(
    (threadId: string) => {
      const header = source.collection.get(threadId);
      if (header) setOpen({ threadId, accountId: header.account_id, subject: readInOrder(header.subject ?? '') });
    },
    [source],
  );
  const readAhead = useReadAhead({ rows, openId: open?.threadId ?? null, pool, preparation });

  const awaitOutcome = useChangeOutcomes();
  /** The engine tells what became of it, and the list shows that. */
  async function changeThread(threadId: string, taskFor: (messageId: string) => MessageTask): Promise<void> {
    const messages = await resolveMessages(threadId, accountId);
    if (!messages) throw new Error('This conversation could not be read, so nothing was changed.');
    for (const { messageId } of messages) {
      const command = executeTaskCommand(accountId, nextRequestId(), taskFor(messageId));
      awaitOutcome(command.request_id);
      const ack = await getBridge().live.executeTask(command);
      if (!ack.accepted) throw new Error(ack.rejection.message);
    }
  }
  const change = (threadIds: readonly string[], taskFor: (messageId: string) => MessageTask) => {
    Promise.all(threadIds.map((threadId) => changeThread(threadId, taskFor))).catch((error: unknown) => {
      toasts.danger(error instanceof Error ? error.message : 'This change could not be made.');
    });
  };

  return (
    <>
      <section className="thread-pane" aria-label="Message list">
        <VirtualThreadList
          rows={rows}
          activeId={open?.threadId ?? null}
          label={`Inbox — ${account.displayName}`}
          onOpen={openThread}
          onArchive={(threadId) => change([threadId], archive)}
          onToggleStar={(threadId) => {
            const isStarred = source.collection.get(threadId)?.starred === true;
            change([threadId], (messageId) => setStarred(messageId, !isStarred));
          }}
          onBulkArchive={(threadIds) => change(threadIds, archive)}
          onBulkStar={(threadIds) => change(threadIds, (messageId) => setStarred(messageId, true))}
          onBulkMarkRead={(threadIds) => change(threadIds, (messageId) => setUnread(messageId, false))}
          sortKey={sortKey}
          onSortChange={setSortKey}
          listFilter={filter}
          onListFilterChange={(chosen: FolderListFilter) => {
            writeFolderListFilter(accountId, FOLDER, chosen);
            setFilter(chosen);
          }}
          gmailShortcuts={settings.gmailShortcuts}
          estimateRowHeight={ROW_HEIGHT_PX[density]}
          onPointAt={readAhead}
          onShownUpTo={setShownEnd}
          {...prefs}
        />
        {headers.length === 0 && (
          <EmptyState
            title="Inbox zero"
            hint="New mail appears here as it arrives."
            visual={{ state: 'folder_empty' }}
          />
        )}
      </section>
      <section className="reading-pane" aria-label="Reading pane">
        <ErrorBoundary label="This conversation" shown={open?.threadId}>
          <ReadingPane
            thread={open}
            accountEmail={account.email || null}
            selfAddresses={selfAddresses}
            pool={pool}
            renderer={renderer}
            preparation={preparation}
            subscribeEvents={live.subscribeEvents}
            now={now}
            onOpenAccountSettings={onOpenAccountSettings}
          />
        </ErrorBoundary>
      </section>
    </>
  );
}

/** A change that was made shows in the list. One that was refused has to be told. */
function useChangeOutcomes(): (requestId: number) => void {
  const awaited = useRef(new Set<number>());
  useEffect(
    () =>
      getBridge().live.onEngineEvent((event) => {
        if (event.event !== 'task_result' || !awaited.current.delete(event.request_id) || event.ok) return;
        toasts.danger('The change couldn’t be made. The conversation is as it was.');
      }),
    [],
  );
  return useCallback((requestId) => void awaited.current.add(requestId), []);
}

/** What this device keeps quiet, on top, or points out. The main process notifies by it. */
function useThreadPrefs(accountId: string) {
  const [mutedIds, setMuted] = useState(() => readMutedThreads(accountId));
  const [pinnedIds, setPinned] = useState(() => readPinnedThreads(accountId, FOLDER));
  const [vipEmails, setVips] = useState(() => readVipSenders(accountId));
  useEffect(() => getBridge().mail.syncViewPrefs(accountId, mutedIds, vipEmails), [accountId, mutedIds, vipEmails]);
  return {
    mutedIds,
    pinnedIds,
    vipEmails,
    onToggleMute(threadId: string) {
      const next = toggleMutedThread(mutedIds, threadId);
      writeMutedThreads(accountId, next);
      setMuted(next);
    },
    onTogglePin(threadId: string) {
      const next = togglePinnedThread(pinnedIds, threadId);
      writePinnedThreads(accountId, FOLDER, next);
      setPinned(next);
    },
    onToggleVip(_threadId: string, senderEmail: string) {
      const next = toggleVipSender(vipEmails, senderEmail);
      writeVipSenders(accountId, next);
      setVips(next);
    },
  };
}
