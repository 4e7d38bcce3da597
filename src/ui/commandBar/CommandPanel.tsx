/** The open command bar. */
import { Command } from 'cmdk';
import { useEffect, useMemo, useRef, useState, useSyncExternalStore, type KeyboardEvent, type MouseEvent } from 'react';
import { createPortal, flushSync } from 'react-dom';
import type { AccountId } from '../../engine/accounts.ts';
import type { AccountRouteMap } from '../accountsHub/accountRoutes.ts';
import { typedAhead } from '../composer/typedAhead.ts';
import { ErrorBoundary } from '../design/ErrorBoundary.tsx';
import { TavrenMailMark } from '../graphics/TavrenMailMark.tsx';
import { useFocusTrap } from '../useFocusTrap.ts';
import type { CommandBarProps } from './CommandBar.tsx';
import { commandBar } from './commandBarStore.ts';
import { isReadInCloud } from '../mailbox/accountLoad.ts';
import {
  describeSearchScope,
  intentLine,
  isSearching,
  PREFIXES,
  routeInput,
  toSearchExpression,
} from './commandInput.ts';
import { CommandList } from './CommandList.tsx';
import { buildCommands, isPossible, type CommandContext, type CommandDef } from './commands.ts';
import { ConfirmStep } from './ConfirmStep.tsx';
import { useInboundSelection } from '../mailbox/inboundSelection.ts';
import { useInterpret } from './interpret.ts';
import { InterpretArea } from './InterpretArea.tsx';
import { LOCAL_ACTIONS } from './localActions.ts';
import { emptyTrash, runLocalAction } from './mailChanges.ts';
import { useMailboxListScope } from '../mailbox/mailboxListScope.ts';
import { foundHeader, mailboxName, scopeForMailboxSearch, searchedFolders, searchTargetOf } from './mailboxSearch.ts';
import { navBus } from './navBus.ts';
import { createPaletteSearch } from './paletteSearch.ts';
import { suggestCommands } from './suggestions.ts';
import { moveFocus } from '../focus.ts';

/**
 * The routes are passed in by CommandBar, which subscribes to them even while the bar is closed.
 */
export interface CommandPanelProps extends CommandBarProps {
  routes: AccountRouteMap;
}

/**
 * Pressing the mouse on the footer would otherwise move the focus out of the input, and the keys
 * with it.
 */
const keepFocus = (event: MouseEvent) => event.preventDefault();

/**
 * Mounted only while the bar is open, so text, question, search and answer all start afresh each
 * time. The typed text is parsed for the suggestions and handed to the search; the highlighted row
 * decides what Enter does, and a command either runs at once or first becomes a question.
 */
export function CommandPanel(props: CommandPanelProps) {
  const { connector, headers, ctx, appContext, searchPort = null, accountLabel, routes } = props;
  // Without an accountId and without any header this is an empty string, which matches no header's
  // account and is passed on as it is.
  const { accountId = headers[0]?.account_id ?? '', emptyTrashSink: sink, canCommitActions = false } = props;
  const panelRef = useRef<HTMLElement>(null);
  const inputRef = useRef<HTMLInputElement>(null);
  const [text, setText] = useState('');
  /** The mailbox is the one that the question names, whatever the list shows by the time of the answer. */
  const [question, setQuestion] = useState<{ command: CommandDef; accountId: AccountId } | null>(null);
  const interpretation = useInterpret(connector);
  const selection = useInboundSelection();
  const scope = useMailboxListScope();
  const target = searchTargetOf(scope, accountId, accountLabel);
  // The initializer runs once, so one search lives as long as the panel. Creating it in the render
  // would lose its results and its highlight each time.
  const [search] = useState(() => createPaletteSearch());
  const { found, highlighted } = useSyncExternalStore(search.subscribe, search.snapshot);
  // The effect returns stop without calling it, so it runs as the cleanup when the panel goes
  // away.
  useEffect(() => search.stop, [search]);
  useFocusTrap(panelRef);

  // The memo matters beyond its cost: the list compares this object by identity to decide whether
  // to work out the typed words again.
  const parsed = useMemo(() => routeInput(text), [text]);
  // The test is made against the window's own ctx and not the context built below, which always
  // has openThread, runSearch and emptyTrash and would make commands look possible that the window
  // cannot carry out.
  const commands = buildCommands(props.availability).filter((command) => isPossible(command, ctx));
  // Loaded headers win over those that a search brought in. A selection without a thread passes
  // undefined and gets undefined back.
  const headerOf = (threadId: string | undefined) =>
    threadId === undefined
      ? undefined
      : (headers.find(({ thread_id }) => thread_id === threadId) ?? foundHeader(threadId));

  // The window's functions are spread first, so the ones below replace them and add navBus or the
  // mailbox. The parameter hides the outer accountId on purpose of use: a confirmed command gets
  // the account of its question, not the current one.
  const contextFor = (accountId: AccountId) =>
    ({
      ...ctx,
      openThread(threadId) {
        ctx.openThread?.(threadId);
        // The expression for the typed text goes along with the thread, so the receiver learns
        // what was searched for as well as what was opened.
        navBus.openThread(threadId, toSearchExpression(parsed));
      },
      runSearch(raw) {
        ctx.runSearch?.(raw);
        navBus.openSearch(raw);
      },
      // The promise is not awaited, so the bar can close while the work goes on; how it ends is
      // told by toasts.
      emptyTrash: () => void emptyTrash(accountId, { sink, routes }),
      close: commandBar.close,
      // Whatever the window lacks belongs to no command that is offered.
    }) as CommandContext;
  const context = contextFor(accountId);

  // The subject is an empty string when the open message's thread has no known header. Without a
  // selection, null is passed on.
  const suggestions = suggestCommands(parsed, commands, {
    selection: selection && { messageId: selection.messageId, subject: headerOf(selection.threadId)?.subject ?? '' },
    // A list of all mailboxes shows messages of others than the active one.
    run(request) {
      // Changing a whole thread needs both a window that can do it and a thread to name. If either
      // is missing, the request is carried out on the message itself, in the selection's mailbox,
      // and in the active one only if the selection names none.
      if (!ctx.changeThread || selection?.threadId === undefined) {
        return void runLocalAction(request, selection?.accountId ?? accountId, { sink, routes });
      }
      // The bar closes before the window changes the thread, and the sink is not used on this
      // path.
      commandBar.close();
      const { action, details } = LOCAL_ACTIONS[request.kind];
      ctx.changeThread(selection.threadId, action, details);
    },
  });
  // Undefined when the highlight is on mail or another row that is no command; the intent line
  // then has only the text to go by. The comparison works because the value of a command's row is
  // its id.
  const highlightedCommand = [...suggestions.first, ...suggestions.last].find(({ id }) => id === highlighted);
  // The first one is chosen from the start; before anything was typed, that says nothing about what is wanted.
  const isUntouched = parsed.isLaunchpad && highlighted === suggestions.first[0]?.id;

  const type = (next: string) => {
    setText(next);
    // The new text is parsed here once more because parsed still belongs to the render before this
    // change. Using it would search one keystroke behind.
    search.look(routeInput(next), { headers, port: searchPort, target });
    // It answered another text.
    interpretation.reset();
  };
  const choose = (command: CommandDef) => {
    // The account is stored with the question, so a list that changes meanwhile cannot turn a yes
    // for one mailbox into a deletion in another.
    if (command.reversibility.kind === 'irreversible') setQuestion({ command, accountId });
    else command.run(context);
  };
  const cancel = () => {
    // The input does not exist while the question is shown. Without flushSync the render would
    // come later, the ref would still be null, and the focus would have nowhere to go.
    flushSync(() => setQuestion(null));
    moveFocus(inputRef.current);
  };
  // It sits on the scrim, so Escape reaches it by bubbling from whatever inside has the focus,
  // unless something stops it on the way.
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    commandBar.close();
  };
  const onBackdrop = (event: MouseEvent) => {
    // Presses inside the panel bubble up to the scrim too. Only one on the scrim itself has target
    // and currentTarget equal, and only that closes the bar.
    if (event.target !== event.currentTarget) return;
    event.preventDefault();
    commandBar.close();
  };

  // Empty while no list has published its scope. The question names its mailbox only if there are
  // at least two to confuse.
  const mailboxes = scope?.accounts ?? [];
  const scopeLabels = scopeForMailboxSearch(target.accountLabel, searchedFolders(target, isReadInCloud));
  // The suggestions and the search have already chosen the rows, so cmdk's own filter is off; it
  // would hide mail whose row value does not contain the text. The highlight is held by the
  // search, which both reads and sets it. The error boundary surrounds only the list and the
  // answer, so the input stays mounted when one of them fails to draw.
  return createPortal(
    <div className="tavren-scrim command-scrim" role="presentation" onMouseDown={onBackdrop} onKeyDown={onKeyDown}>
      <section
        ref={panelRef}
        className="command-bar"
        role="dialog"
        aria-modal="true"
        aria-label="Command bar"
        tabIndex={-1}
      >
        {question ? (
          <ConfirmStep
            command={question.command}
            mailbox={mailboxes.length > 1 ? mailboxName(question.accountId, mailboxes) : undefined}
            onCancel={cancel}
            onConfirm={() => question.command.run(contextFor(question.accountId))}
          />
        ) : (
          <Command
            label="Command bar"
            className="command-body"
            shouldFilter={false}
            vimBindings={false}
            loop
            value={highlighted}
            onValueChange={search.highlight}
          >
            <div className="command-input">
              <TavrenMailMark size={24} />
              {parsed.prefix && <span className="tavren-tag tavren-tag--accent">{parsed.prefix.label}</span>}
              <Command.Input
                ref={inputRef}
                placeholder="Ask Tavren, or jump anywhere"
                value={text}
                onValueChange={type}
                onFocus={() => {
                  // This runs at each focus, so also when cancel hands the focus back, not only on
                  // opening.
                  typedAhead.arrive();
                  typedAhead.deliver();
                }}
                // In the list these lead to its ends; here they belong to the text.
                onKeyDown={(event) => {
                  // Only the bubbling to cmdk is stopped. The browser's default stays, so the
                  // caret still moves.
                  if (event.key === 'Home' || event.key === 'End') event.stopPropagation();
                }}
              />
              <kbd>Esc</kbd>
            </div>
            <div className="command-intent">
              <p aria-live="polite">{intentLine(parsed, isUntouched ? undefined : highlightedCommand)}</p>
              {found.serverWarning && isSearching(parsed) && (
                <span
                  className="command-degraded"
                  role="img"
                  aria-label={`Search is incomplete: ${found.serverWarning}`}
                  title={found.serverWarning}
                >
                  {found.unsearched ? `without ${found.unsearched.join(', ')}` : 'local only'}
                </span>
              )}
              {isSearching(parsed) && (
                <span data-account={scopeLabels.accountLabel} data-folder={scopeLabels.folderLabel}>
                  {describeSearchScope(scopeLabels)}
                </span>
              )}
            </div>
            {/* Whatever is wrong with what was found, the keys stay in the field. */}
            <ErrorBoundary label="The list" shown={text}>
              <CommandList
                parsed={parsed}
                suggestions={suggestions}
                found={found}
                interpretedIds={interpretation.state.status === 'search' ? interpretation.state.threadIds : []}
                canAsk={ctx.askTavren !== undefined}
                headerOf={headerOf}
                onCommand={choose}
                onOpenThread={(threadId) => {
                  // The thread is opened before the bar closes, in the same handler.
                  context.openThread(threadId);
                  context.close();
                }}
                onSearchAll={() => {
                  // The query is passed as it was parsed, without the trimming that the row's
                  // label has.
                  context.runSearch(parsed.query);
                  context.close();
                }}
                onAsk={() => {
                  // The bar stays open here, unlike for the rows above, because the answer is
                  // drawn below the list. Typing on resets it.
                  void interpretation.interpret(parsed.query, appContext);
                  context.askTavren(parsed.query);
                }}
              />
              <InterpretArea state={interpretation.state} canCommitActions={canCommitActions} />
            </ErrorBoundary>
            <footer role="presentation" onMouseDown={keepFocus}>
              <span>
                <kbd>↑</kbd> <kbd>↓</kbd> Choose
              </span>
              <span>
                <kbd>↵</kbd> Open
              </span>
              {!parsed.prefix &&
                PREFIXES.map(({ sigil, label }) => (
                  <span key={sigil}>
                    <kbd>{sigil}</kbd> <span>{label}</span>
                  </span>
                ))}
            </footer>
          </Command>
        )}
      </section>
    </div>,
    document.body,
  );
}
