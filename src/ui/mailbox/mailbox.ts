/**
 * The mail window without its views: what is open, what is listed and selected, and what the user does to it. Panes read
 * the part that they draw, so a key changes this and not the whole window.
 */
import { createMessageBodyPool, type MessageBodyPool } from '../../data/live/messageBody.ts';
import { MessageRenderer } from '../../data/render/messageRenderer.ts';
import { foundMessageId } from '../../data/search/foundMessage.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { firstToLeave } from '../../engine/leaving.ts';
import { folderKey } from '../../engine/mail.ts';
import { readInOrder } from '../../shared/readInOrder.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { getBridge, type TavrenBridge } from '../bridge/bridge.ts';
import { typedAhead } from '../composer/typedAhead.ts';
import { stayIn } from '../place.ts';
import { createStore } from '../createStore.ts';
import { createMailTasks, type CommandSink } from '../mailTasks.ts';
import type { AccountLoadStatuses } from './accountLoad.ts';
import { createPreparation } from './conversation/preparedMessage.ts';
import { conversationReader, findConversation } from './data/conversations.ts';
import { inboxNews } from './data/inboxNews.ts';
import { createThreadMessageResolver } from './data/threadRefs.ts';
import { folderKeyOfScope, folderOfScope, keyOfScope } from './listScope.ts';
import { createMailboxState } from './mailboxState.ts';
import { goOnWithout } from './threadList/goingOn.ts';
import { memoryOfPage } from './threadList/listPrefs.ts';
import { createThreadListState } from './threadList/listState.ts';
import type { ResponseId } from './triage/mailActions.ts';
import { createTriage } from './triage/triage.ts';
import { threadRowFromHeader, type ThreadRowVM } from '../message/viewModels.ts';
import type { FocusClaim } from '../focus.ts';
import { toasts } from '../toast/toasts.ts';

/** One for the window: it serves any number of messages. */
let sharedRenderer: MessageRenderer | undefined;

export interface Listed {
  /** As the store has them, without what the user has just changed. */
  rows: readonly ThreadRowVM[];
  /** As they are shown, from top to bottom. */
  shown: readonly ThreadRowVM[];
  statusByAccount: AccountLoadStatuses;
}

export type Mailbox = ReturnType<typeof createMailbox>;

/** What somebody looked for who comes to a conversation: one of its messages, or these words. */
export interface Wanted {
  messageId?: string | undefined;
  words?: string | undefined;
}

/** What was asked of a conversation before it could be read. */
export interface WantedAnswer {
  threadId: string;
  id: ResponseId | 'edit-draft';
  claim: FocusClaim;
}

export const NO_TEXT_YET = 'This message can’t be answered yet: its text has not arrived. Try again in a moment.';

export function createMailbox(live: TavrenBridge['live'], onCommand: CommandSink = live.executeTask) {
  const state = createMailboxState();
  const list = createThreadListState();
  const tasks = createMailTasks({ onCommand, onEngineEvent: live.onEngineEvent });
  const listed = createStore<Listed>({ rows: [], shown: [], statusByAccount: {} });
  /** The open conversation where no list has it. */
  const visitor = createStore<ThreadRowVM | null>(null);
  /** The folders in which the latest of them lies. */
  let visited: { threadId: string; folders: string[] } | undefined;
  const wantedAnswer = createStore<WantedAnswer | null>(null);
  /** Opened only to be answered: it is drawn when its answer is there, which covers it. */
  const answeredUnread = createStore<string | null>(null);
  let accounts: readonly AccountSummary[] = [];
  let dataAccountId: AccountId | null = null;
  let rowsById: { of: readonly ThreadRowVM[]; byId: ReadonlyMap<string, ThreadRowVM> } = { of: [], byId: new Map() };

  const renderer = (sharedRenderer ??= new MessageRenderer(window));
  const preparation = createPreparation(renderer);
  const pool: MessageBodyPool = createMessageBodyPool({ getThreadMessages: conversationReader(live) });

  function listedRow(threadId: string): ThreadRowVM | undefined {
    const { rows } = listed.snapshot();
    if (rowsById.of !== rows) rowsById = { of: rows, byId: new Map(rows.map((row) => [row.threadId, row])) };
    return rowsById.byId.get(threadId);
  }

  function rowOf(threadId: string): ThreadRowVM | undefined {
    const guest = visitor.snapshot();
    return listedRow(threadId) ?? (guest?.threadId === threadId ? guest : undefined);
  }

  const isSearching = () => state.snapshot().term.trim() !== '';
  /** Whatever the user opens, closes or turns to. */
  let openings = 0;
  function openRow(
    row: ThreadRowVM,
    isByUser = true,
    wanted: Wanted = { words: state.snapshot().term },
    isFound = isSearching(),
  ): void {
    const { threadId, accountId, subject } = row;
    openings++;
    // Its letters come while the window draws the rest.
    const body = pool.of(threadId, accountId);
    if (body.snapshot().loading) body.load(0);
    if (isByUser && list.snapshot().cursorId !== threadId) {
      const isShown = listed.snapshot().shown.some((shown) => shown.threadId === threadId);
      if (isShown) list.moveTo(threadId, list.snapshot().isByKeyboard);
      else list.leave();
    }
    visitor.set(row);
    const { words = '' } = wanted;
    const find = () => foundMessageId(body.snapshot().messages, words);
    const { messageId = find() } = wanted;
    const open = { threadId, accountId, subject, isByUser, isFound, ...(messageId !== undefined && { messageId }) };
    state.open(open);
    if (messageId !== undefined || words.trim() === '' || !body.snapshot().loading) return;
    // The pane hears of its letters after this, and so begins at the right one.
    const stop = body.subscribe(() => {
      stop();
      const foundId = find();
      if (foundId !== undefined && state.snapshot().open === open) state.open({ ...open, messageId: foundId });
    });
  }

  /** Reads a conversation that no list has loaded. False when it could not be found. */
  async function visit(threadId: string, isByUser = true, wanted: Wanted = {}): Promise<boolean> {
    openings++;
    const isStillWanted = stayIn(() => openings);
    const header = await findConversation(threadId, live, pool.readAhead).catch(() => null);
    if (!header) return false;
    // Whatever was opened or chosen meanwhile is what the user looks at.
    if (!isStillWanted()) return true;
    const row = threadRowFromHeader({ ...header, subject: readInOrder(header.subject ?? '') });
    visited = { threadId, folders: header.labels.map(folderKey) };
    openRow(row, isByUser, wanted, isByUser);
    return true;
  }

  function close(): void {
    openings++;
    state.close();
  }

  /** Another list was chosen. A letter of the last one that isn't in it is left behind, or the next key might mean that. */
  function enterList(): void {
    const { open } = state.snapshot();
    const isListed = listed.snapshot().shown.some(({ threadId }) => threadId === open?.threadId);
    if (isListed || open?.isFound) openings++;
    else close();
  }

  /** The folder that keeps a conversation's pin: the list's, or where that does not have it, the one in which it lies. */
  function pinFolderOf(threadId: string): string {
    const listFolder = folderKeyOfScope(state.snapshot().selection);
    if (visited?.threadId !== threadId || listedRow(threadId) || visited.folders.includes(listFolder))
      return listFolder;
    return firstToLeave(visited.folders, (key) => key) ?? listFolder;
  }

  const triage = createTriage({
    tasks,
    live,
    inboxNews,
    resolveMessages: createThreadMessageResolver({
      source: null,
      getThreadMessages: live.getThreadMessages,
      allowMock: false,
      headerOf: () => undefined,
    }),
    rowOf,
    listFolder(threadIds) {
      // What was opened from elsewhere may lie anywhere, as what was found.
      const isElsewhere = threadIds.every(
        (threadId) => threadId === visitor.snapshot()?.threadId && !listedRow(threadId),
      );
      return isSearching() || isElsewhere ? null : folderOfScope(state.snapshot().selection);
    },
    listKey: () => listKeyOf(state.snapshot()),
    openThread: {
      id: () => state.snapshot().open?.threadId ?? null,
      // It is there again as it was: whoever has not read it, or has marked it unread, finds it unread.
      open(threadId) {
        const row = rowOf(threadId);
        if (row) openRow(row, false);
        else void visit(threadId, false);
      },
    },
    onLeave: (goneIds) =>
      goOnWithout(goneIds, {
        rows: listed.snapshot().shown,
        list,
        openId: state.snapshot().open?.threadId ?? null,
        open: openRow,
        close: state.close,
      }),
    onReturn: list.awaitReturn,
    deviceMarks: {
      isMarked: (thread, mark) => memoryOfPage().isMarked(thread, mark, pinFolderOf(thread.threadId)),
      // Several are always of the list.
      mark: (threads, mark, isOn) => memoryOfPage().mark(threads, mark, isOn, pinFolderOf(threads[0]?.threadId ?? '')),
    },
    activeAccountId: () => dataAccountId,
    capabilitiesOf: (accountId) => accounts.find((account) => account.accountId === accountId)?.capabilities,
  });

  let followers = 0;
  let stopListening = () => {};
  function listen(): () => void {
    const endings = [
      tasks.follow(),
      live.onEngineEvent(pool.forgetChanged),
      live.onEngineEvent((event) => {
        if (event.event === 'mail_erased') {
          visitor.set(null);
          return state.close();
        }
        const guest = visitor.snapshot();
        if (event.event === 'account_state' && event.state.moved_to !== undefined) {
          const { account_id: accountId, state: change } = event;
          state.followMailbox(accountId, change.moved_to!);
          if (guest?.accountId === accountId) visitor.set({ ...guest, accountId: change.moved_to! });
        }
        if (event.event !== 'delta' || !guest) return;
        const changed = event.updated.find(({ thread_id }) => thread_id === guest.threadId);
        if (changed) visitor.set(threadRowFromHeader(changed));
      }),
    ];
    return () => endings.forEach((end) => end());
  }

  /** Opens a conversation and has it answered, as soon as its letters are there. */
  function answer(threadId: string, id: WantedAnswer['id']): void {
    const row = rowOf(threadId);
    if (!row) return typedAhead.interrupt();
    const claim = typedAhead.await(() => {
      wantedAnswer.set(null);
      if (state.snapshot().open?.threadId === threadId) toasts.danger(NO_TEXT_YET);
    });
    if (state.snapshot().open?.threadId !== threadId) {
      answeredUnread.set(threadId);
      // Nobody has seen its letters: the newest is answered.
      openRow(row, true, {});
    }
    wantedAnswer.set({ threadId, id, claim });
  }

  return {
    state,
    wantedAnswer,
    answeredUnread,
    answer,
    list,
    tasks,
    listed,
    visitor,
    triage,
    renderer,
    preparation,
    pool,
    rowOf,
    pinFolderOf,
    openRow,
    visit,
    close,
    enterList,
    know(all: readonly AccountSummary[], activeAccountId: AccountId | null): void {
      const openAccountId = state.snapshot().open?.accountId;
      const isOfOpen = ({ accountId }: AccountSummary) => accountId === openAccountId;
      // A mailbox that was removed takes along what was read in it.
      if (accounts.some(isOfOpen) && !all.some(isOfOpen)) state.close();
      triage.know(new Set(all.map(({ accountId }) => accountId)));
      accounts = all;
      dataAccountId = activeAccountId;
    },
    /** Listens to the engine until everyone who called has called the function that it returns. */
    follow(): () => void {
      if (followers++ === 0) stopListening = listen();
      return () => {
        if (--followers === 0) stopListening();
      };
    },
  };
}

let shared: Mailbox | undefined;
/** The window's own. It stays as it was left while another place covers it. */
export const mailboxOfPage = (): Mailbox => (shared ??= createMailbox(getBridge().live));

/** Tells one list from another: a search is one of its own. */
export const listKeyOf = ({ selection, accountFilter, term }: ReturnType<Mailbox['state']['snapshot']>): string =>
  `${keyOfScope(selection, accountFilter)}${term.trim()}`;
