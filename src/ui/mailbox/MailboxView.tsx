/** The mailbox that the window shows: its conversations beside the one that is open. */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { createMessageBodyPool } from '../../data/live/messageBody.ts';
import { DataSourceProvider, useLiveDataSource } from '../../data/live/DataSourceProvider.tsx';
import type { LiveDataSource, RealDataSource } from '../../data/live/dataSource.ts';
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
import { useListSearch } from './data/listSearch.ts';
import { useMailList } from './data/mailList.ts';
import { useListPrefs } from './threadList/listPrefs.ts';
import { ListSearchBox, SearchScopeLine } from './threadList/ListSearchBox.tsx';
import { ListState, MailboxFailure } from './threadList/ListState.tsx';
import { createThreadListState } from './threadList/listState.ts';
import { VirtualThreadList } from './threadList/VirtualThreadList.tsx';
import type { MailActionId } from './triage/mailActions.ts';

const MINUTE_MS = 60_000;
/**
 * Names the folder whose preferences are read and the role that the list is told of. The list
 * itself is read with a null selection.
 */
const FOLDER = 'inbox';
/**
 * Keyed by the density of the appearance. The list takes the number as an estimate for a row.
 */
const ROW_HEIGHT_PX = { comfortable: 56, compact: 28 };

/** One for the window: it serves any number of messages. */
let sharedRenderer: MessageRenderer | undefined;
/**
 * Made at the first call and kept outside the components, so a mailbox that is mounted again gets
 * the same object. The preparation below is memoised by it and therefore lasts as long as its
 * mailbox.
 */
const rendererOfPage = () => (sharedRenderer ??= new MessageRenderer(window));

export interface MailboxViewProps {
  account: AccountSummary;
  selfAddresses: readonly string[];
  onOpenAccountSettings(accountId: string): void;
}

/**
 * A retry raises the number that is the key of LiveMailbox. React then drops the old one with all
 * its state and mounts a new one, so its hooks begin from nothing.
 */
export function MailboxView(props: MailboxViewProps) {
  const [attempt, setAttempt] = useState(0);
  return <LiveMailbox key={attempt} {...props} onRetry={() => setAttempt(attempt + 1)} />;
}

/**
 * Shows the mailbox as soon as there is a source, and NoMail until then. NoMail gets onRetry only
 * after a read has failed, which is how it tells a failure from mail that is still coming. The
 * mailbox is keyed by its account, so an open conversation or a search term does not carry over to
 * another one.
 */
function LiveMailbox({ onRetry, ...props }: MailboxViewProps & { onRetry(): void }) {
  // Built once for each mount, so the hook below gets the same object at every drawing.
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
  // The callback doubles as the sign of failure. The empty div after the error stands where the
  // reading pane would be.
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

/**
 * The preferences give the query, and the list and the search are read with the same scope. Their
 * rows, pinned ones first, then serve the list, the opening of a conversation and the reading
 * ahead alike. The list reports through setShownEnd how far it has shown, and that goes back into
 * useMailList as visibleEnd.
 */
function Mailbox({
  account,
  selfAddresses,
  source,
  live,
  onOpenAccountSettings,
}: MailboxViewProps & { source: RealDataSource; live: LiveDataSource }) {
  const { accountId } = account;
  // Rounded down to the minute: 125,000 becomes 120,000 and stays so until 180,000. What depends
  // on now therefore changes once a minute and not at each tick of the clock.
  const now = Math.floor(useClock() / MINUTE_MS) * MINUTE_MS;
  const { density } = useAppearance().appearance;
  const { settings } = useSettings();
  const [open, setOpen] = useState<OpenThread | null>(null);
  const [list] = useState(createThreadListState);
  const [term, setTerm] = useState('');
  const [shownEnd, setShownEnd] = useState(0);
  // Keeps one array for as long as the account is the same. A new one at each drawing would look
  // like a change to whatever compares it by identity.
  const accountIds = useMemo(() => [accountId], [accountId]);
  const prefs = useListPrefs(accountIds, FOLDER);
  const scope = { accountIds, activeAccountId: accountId, selection: null, query: prefs.query, reloadNonce: 0, now };
  const mail = useMailList({ ...scope, visibleEnd: shownEnd });
  const search = useListSearch({ ...scope, term, loaded: mail.headers });

  const renderer = rendererOfPage();
  const preparation = useMemo(() => createPreparation(renderer), [renderer]);
  // Reading ahead and the reading pane are handed this same pool and the same preparation. With
  // one each, what is done ahead would not reach the pane.
  const pool = useMemo(() => createMessageBodyPool(source.reader), [source]);
  // The effect returns what onEngineEvent returns, so React ends the subscription with it when the
  // pool is replaced or the mailbox goes away.
  useEffect(() => getBridge().live.onEngineEvent(pool.forgetChanged), [pool]);
  const resolveMessages = useMemo(
    () => createThreadMessageResolver({ source, allowMock: false, headerOf: source.collection.get }),
    [source],
  );

  // Without search rows the loaded ones are shown. An empty search result is still a result, so a
  // search that finds nothing leaves the list empty and does not bring back the whole inbox.
  const listed = search.rows ?? mail.rows;
  const rows = useMemo(() => prefs.pinnedFirst(listed), [prefs, listed]);
  // An id that is not among the rows opens nothing, and what was open stays. Account and subject
  // are copied out of the row, so the open conversation does not depend on the row remaining in
  // the list.
  const openThread = (threadId: string) => {
    const row = rows.find((one) => one.threadId === threadId);
    if (row) setOpen({ threadId, accountId: row.accountId, subject: row.subject });
  };
  const readAhead = useReadAhead({ rows, openId: open?.threadId ?? null, pool, preparation });

  const awaitOutcome = useChangeOutcomes();
  /** The engine tells what became of it, and the list shows that. */
  async function changeThread(threadId: string, taskFor: (messageId: string) => MessageTask): Promise<void> {
    // A change is made message by message: a conversation of three messages sends three commands,
    // each after the last was acknowledged. The first refusal throws and ends the loop, while
    // commands that were already accepted stay so.
    const messages = await resolveMessages(threadId, accountId);
    if (!messages) throw new Error('This conversation could not be read, so nothing was changed.');
    for (const { messageId } of messages) {
      const command = executeTaskCommand(accountId, nextRequestId(), taskFor(messageId));
      // Noted before the command is sent, because its result could arrive before the
      // acknowledgement has been handled. A result whose id is not noted is ignored.
      awaitOutcome(command.request_id);
      const ack = await getBridge().live.executeTask(command);
      // An acknowledgement says only whether the engine takes the command on. What became of it
      // comes later as an event and is handled in useChangeOutcomes.
      if (!ack.accepted) throw new Error(ack.rejection.message);
    }
  }
  // Conversations are changed side by side, the messages within one in turn. Promise.all rejects
  // with the first error, so however many conversations fail here, one message is shown, and the
  // others run on.
  const change = (threadIds: readonly string[], taskFor: (messageId: string) => MessageTask) => {
    Promise.all(threadIds.map((threadId) => changeThread(threadId, taskFor))).catch((error: unknown) => {
      toasts.danger(error instanceof Error ? error.message : 'This change could not be made.');
    });
  };

  // Handles three actions; any other falls through and changes nothing.
  function act(action: MailActionId, threadIds: string[]): void {
    if (action === 'archive') change(threadIds, archive);
    if (action === 'mark-read') change(threadIds, (messageId) => setUnread(messageId, false));
    if (action === 'star') {
      // The first conversation decides for all of them. If it has a star and the second has none,
      // both end without one; if it has none, both get one. A first id that has no row counts as
      // not starred.
      const isStarred = rows.find(({ threadId }) => threadId === threadIds[0])?.starred === true;
      change(threadIds, (messageId) => setStarred(messageId, !isStarred));
    }
  }
  // Shared by the failure line above the rows and by the state inside the list, so both judge by
  // the same facts. A search counts as over when it is complete or when its term has failed.
  const facts = {
    accounts: [account],
    inventory: 'connected' as const,
    statusByAccount: mail.statusByAccount,
    folder: { label: 'Inbox', role: FOLDER },
    filter: prefs.filter,
    search: search.rows && { term, isOver: search.isComplete || search.failedTerm !== null },
  };

  return (
    <>
      <section className="thread-pane" aria-label="Message list">
        <div className="list-bar">
          <ListSearchBox term={term} onChange={setTerm} />
        </div>
        <SearchScopeLine term={term} scopeLine={search.scopeLine} warning={search.warning} />
        <VirtualThreadList
          list={list}
          rows={rows}
          activeId={open?.threadId ?? null}
          label={`Inbox — ${account.displayName}`}
          onOpen={openThread}
          onAction={act}
          marks={prefs.marks}
          onTogglePin={prefs.togglePin}
          onToggleMute={prefs.toggleMute}
          onToggleVip={prefs.toggleVip}
          sortKey={prefs.sort}
          onSortChange={prefs.setSort}
          listFilter={prefs.filter}
          onListFilterChange={prefs.setFilter}
          gmailShortcuts={settings.gmailShortcuts}
          estimateRowHeight={ROW_HEIGHT_PX[density]}
          onPointAt={readAhead}
          onShownUpTo={setShownEnd}
          above={rows.length > 0 && <MailboxFailure {...facts} onRetry={mail.reload} />}
        >
          <ListState {...facts} onRetry={mail.reload} onClearSearch={() => setTerm('')} />
        </VirtualThreadList>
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
  // A ref, because noting an id has to draw nothing, and because the listener and the returned
  // function must work on the same set.
  const awaited = useRef(new Set<number>());
  useEffect(
    () =>
      getBridge().live.onEngineEvent((event) => {
        // The order of the tests matters. delete both asks whether the id is awaited and forgets
        // it, so a success is removed as well. If 7 is awaited and its result is not ok, delete
        // gives true and the message is shown; a second result for 7 finds nothing and passes in
        // silence.
        if (event.event !== 'task_result' || !awaited.current.delete(event.request_id) || event.ok) return;
        toasts.danger('The change couldn’t be made. The conversation is as it was.');
      }),
    [],
  );
  // The same function at every drawing. void drops the set that add returns.
  return useCallback((requestId) => void awaited.current.add(requestId), []);
}
