/** The strip above the open conversation. It only draws and asks: whoever mounts it does what is asked. */
import {
  useEffect,
  useEffectEvent,
  useRef,
  useState,
  type ComponentPropsWithRef,
  type ReactNode,
  type RefObject,
} from 'react';
import type { FolderTreeItem } from '../../../data/live/folderNavigation.ts';
import type { FolderRole } from '../../../engine/mail.ts';
import { EXPORT_FAILED_REASON, formatExportOutcome } from '../../bridge/exportHandlers.ts';
import { IconButton } from '../../design/Button.tsx';
import { DirectedIcon } from '../../graphics/direction.tsx';
import { MENU_INTENT_EVENT, type MenuIntent } from '../../menuIntents.ts';
import { ActionMenu, type ActionMenuPage } from './ActionMenu.tsx';
import {
  actionOfKey,
  isMeantForMail,
  mayActOnMail,
  MAIL_ACTION_IDS,
  responseOfKey,
  type MailActionHandlers,
  type OpenConversationState,
} from './mailActions.ts';
import { PickerSlot } from './PickerSlot.tsx';
import { handlerOf, movePage, morePage, snoozePage, type ToolbarPage } from './toolbarMenus.ts';
import {
  actionsWithoutRoom,
  exportItems,
  hasRoomForLabels,
  STRIP_STEPS,
  stripActions,
  type RunExport,
  type StripAction,
} from './toolbarActions.ts';
import { useFocusReturn } from './useFocusReturn.ts';
import { useWidthStep } from './useWidthStep.ts';

/**
 * A handler left undefined is an action the toolbar does not offer, so the caller decides by its
 * handlers what appears in the strip and in the menu.
 */
export interface ReadingToolbarProps extends OpenConversationState {
  /** The mailbox cannot be changed from here: only answers, pins and exports remain. */
  composeOnly?: boolean;
  /** What is done without a question, and whatever the caller asks about itself. */
  actions: MailActionHandlers;
  onMove?: ((role: FolderRole, name: string) => void) | undefined;
  onEditDraft?: (() => void) | undefined;
  /** What the keys for an answer do where there is nothing but its draft. */
  onWriteOn?: (() => void) | undefined;
  onReply?: (() => void) | undefined;
  onReplyAll?: (() => void) | undefined;
  onForward?: (() => void) | undefined;
  onSnooze?: ((wakeAt: Date) => void) | undefined;
  labelUnavailableReason?: string | null | undefined;
  /** Why its mail can neither be moved nor snoozed. */
  placesUnavailableReason?: string | undefined;
  moveFolders?: readonly FolderTreeItem[] | null | undefined;
  onChooseFolder?: (() => void) | undefined;
  /** Hangs from the button of the menu. */
  folderPicker?: ReactNode;
  onPrint?: RunExport | undefined;
  onPrintConversation?: RunExport | undefined;
  onPrintToPdf?: RunExport | undefined;
  onSaveAsEml?: RunExport | undefined;
  onSaveAllAttachments?: RunExport | undefined;
  onViewSource?: RunExport | undefined;
  gmailShortcuts?: boolean;
  /**
   * The clock from which the snooze times are worked out. It defaults to the current time, and a
   * fixed one makes them predictable.
   */
  now?: () => Date;
}

/** What takes longer than this says so. */
const PATIENCE_MS = 700;

/**
 * One page state says which menu page is open, and the Snooze button and the More menu share it,
 * so two pages are never open at once. The strip, the menu, the keys and the application's menu
 * all draw on the same props, which keeps them in agreement about what can be done.
 */
export function ReadingToolbar(given: ReadingToolbarProps) {
  const {
    composeOnly = false,
    folderPicker,
    onSnooze,
    labelUnavailableReason: noLabels,
    now = () => new Date(),
  } = given;
  const stripRef = useRef<HTMLDivElement>(null);
  const stripPx = useWidthStep(stripRef, STRIP_STEPS);
  useFocusReturn(stripRef);
  const [page, setPage] = useState<ToolbarPage | null>(null);
  const [status, setStatus] = useState('');

  // Moving and snoozing need an answer first, so their actions only open a page here, and onMove
  // and onSnooze stay for the page to call. Where the caller gave no handler the action stays
  // undefined. A missing label handler is replaced by one that shows the reason, if there is one.
  // Code below must use these props and not the given ones, or it misses all of this.
  const props: ReadingToolbarProps = {
    ...given,
    actions: {
      ...given.actions,
      move: given.onMove && (() => setPage('move')),
      snooze: onSnooze && (() => setPage('snooze')),
      label: given.actions.label ?? (noLabels ? () => setStatus(noLabels) : undefined),
    },
  };

  // Runs any export or print and reports in the status line. An outcome is put into words, and
  // none at all clears the line.
  const runExport = async (run: RunExport) => {
    setStatus('');
    // Large files come from the mail server first, and long conversations are drawn.
    const patience = setTimeout(setStatus, PATIENCE_MS, 'One moment…');
    try {
      // The call stands inside the try, so a handler that throws at once is caught like one whose
      // promise rejects. The error's own text is not shown.
      const outcome = await run();
      setStatus(outcome ? formatExportOutcome(outcome) : '');
    } catch {
      setStatus(EXPORT_FAILED_REASON);
    } finally {
      // A run that ends within 700 ms must stop the timer, or "One moment…" would later replace
      // its result.
      clearTimeout(patience);
    }
  };
  // Any key that runs an action closes an open page first.
  useToolbarKeys(props, () => setPage(null));
  useMenuIntents(stripRef, {
    markAsRead: handlerOf('mark-read', props) ?? handlerOf('mark-unread', props),
    print: props.onPrint && (() => void runExport(props.onPrint!)),
    reply: props.onReply,
    replyAll: props.onReplyAll,
    forward: props.onForward,
  });

  const offered = stripActions({
    'edit-draft': props.onEditDraft,
    reply: props.onReply,
    'reply-all': props.onReplyAll,
    forward: props.onForward,
    ...Object.fromEntries(MAIL_ACTION_IDS.map((id) => [id, handlerOf(id, props)])),
  });
  const exports = exportItems(
    {
      print: props.onPrint,
      printConversation: props.onPrintConversation,
      printToPdf: props.onPrintToPdf,
      saveAsEml: props.onSaveAsEml,
      saveAllAttachments: props.onSaveAllAttachments,
      viewSource: props.onViewSource,
    },
    (run) => void runExport(run),
  );
  // Asks for the menu without any action from the strip, to learn whether it has entries of its
  // own. This has to be known before the room is shared out, because the button of the menu takes
  // some of it.
  const hasMenu = morePage([], props, exports).entries.length > 0;
  const offeredIds = offered.map(({ id }) => id);
  // What finds no room is not lost: it leaves the strip and is listed in the More menu. That menu
  // appears as soon as one action has moved, even if it had no entries before.
  const moved = actionsWithoutRoom(offeredIds, stripPx, hasMenu);
  const shown = offered.filter(({ id }) => !moved.has(id));
  const hasMore = hasMenu || moved.size > 0;

  // The page to show under More, or null while it is closed.
  const pageInMore = (): ActionMenuPage | null => {
    switch (page) {
      case 'more':
        return morePage(
          offered.filter(({ id }) => moved.has(id)),
          props,
          exports,
        );
      case 'move':
        return movePage(props);
      case 'snooze':
        // Snooze has its own button as long as there is room, and its page then hangs from there.
        // Only when the button has left the strip does the page open here, so it is drawn in one
        // place.
        return moved.has('snooze') ? snoozePage(props, now, 'more') : null;
      case null:
        return null;
    }
  };
  const group = (id: StripAction['group'], label: string) => {
    const actions = shown.filter((action) => action.group === id);
    const hasLabels = hasRoomForLabels(id, offeredIds, stripPx);
    // An empty group is left out entirely, so that no label is announced for nothing.
    if (actions.length === 0) return null;
    return (
      <div role="group" aria-label={label} data-labels={hasLabels}>
        {actions.map((action) =>
          action.id === 'snooze' ? (
            <ActionMenu
              key={action.id}
              home="snooze"
              page={page === 'snooze' ? snoozePage(props, now) : null}
              onPage={(next) => setPage(next as ToolbarPage | null)}
              button={<StripButton action={action} />}
            />
          ) : (
            <StripButton key={action.id} action={action} onClick={action.run} />
          ),
        )}
      </div>
    );
  };

  return (
    <div
      ref={stripRef}
      className="reading-toolbar"
      role="toolbar"
      aria-label={composeOnly ? 'Compose actions' : 'Triage actions'}
      data-overflow-count={moved.size || undefined}
    >
      {group('respond', 'Respond')}
      {group('file', 'File')}
      {hasMore && (
        <ActionMenu
          home="more"
          page={pageInMore()}
          onPage={(next) => setPage(next as ToolbarPage | null)}
          button={<IconButton icon="more" label="More actions" data-tooltip="More: star, pin, move" />}
        >
          {folderPicker && <PickerSlot className="action-menu-picker">{folderPicker}</PickerSlot>}
        </ActionMenu>
      )}
      <p className="reading-toolbar-status" role="status" title={status || undefined}>
        {status}
      </p>
    </div>
  );
}

/**
 * The remaining props are spread last, so a click handler, a ref or an attribute from the parent
 * reaches the real button and wins over the ones set here.
 */
function StripButton({ action, ...rest }: { action: StripAction } & ComponentPropsWithRef<'button'>) {
  const { icon, label, name, tooltip, keys } = action;
  return (
    <button
      type="button"
      className="tavren-button tavren-button--quiet"
      aria-label={name}
      aria-keyshortcuts={keys}
      data-tooltip={tooltip}
      {...rest}
    >
      <DirectedIcon name={icon} />
      <span>{label}</span>
    </button>
  );
}

/**
 * Listens on the window for as long as the toolbar is mounted and turns a key into the same
 * handler that its button would run.
 */
function useToolbarKeys(props: ReadingToolbarProps, onRun: () => void): void {
  // Keys for an answer are looked up first. If that answer is not offered, onWriteOn takes its
  // place, if given. Other keys go through the mail actions, where the Gmail shortcuts count as on
  // unless they are switched off.
  const runOf = (event: KeyboardEvent): (() => void) | undefined => {
    const responses = { reply: props.onReply, 'reply-all': props.onReplyAll, forward: props.onForward };
    const response = responseOfKey(event);
    if (response) return responses[response] ?? props.onWriteOn;
    const id = actionOfKey(event, props.gmailShortcuts ?? true);
    const run = id && handlerOf(id, props);
    // Without a picker of its own, the mailbox's folders open.
    return id === 'move' ? run && (props.onChooseFolder ?? run) : run;
  };
  // An effect event sees the props of the latest render, so the listener can be added once and
  // still act on the conversation that is open now.
  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    const run = mayActOnMail(event) ? runOf(event) : undefined;
    if (!run) return;
    // A key without an action has returned by now and keeps its usual effect. A repeated one is
    // still claimed here, so holding it down does not set off the browser's own action.
    event.preventDefault();
    // A key that is held down goes on while the next conversation opens, which nobody has seen yet.
    if (event.repeat) return;
    // The order matters: this sets the page to null, and run may then set it to "move" or
    // "snooze". The other way round, the page would close as it opens.
    onRun();
    run();
  });
  useEffect(() => {
    // After the document's own listeners: a letter that follows "g" is no action.
    window.addEventListener('keydown', handleKey);
    return () => window.removeEventListener('keydown', handleKey);
  }, []);
}

/**
 * Connects the application's menu to the open conversation through an event on the document.
 */
function useMenuIntents(
  strip: RefObject<Element | null>,
  handlers: Record<MenuIntent, (() => void) | undefined>,
): void {
  const handleIntent = useEffectEvent((event: Event) => {
    const run = handlers[(event as CustomEvent<MenuIntent>).detail];
    // An intent without a handler, or one not meant for the mail at this moment, leaves the event
    // untouched.
    if (!run || !isMeantForMail(strip.current)) return;
    event.preventDefault();
    run();
  });
  useEffect(() => {
    document.addEventListener(MENU_INTENT_EVENT, handleIntent);
    return () => document.removeEventListener(MENU_INTENT_EVENT, handleIntent);
  }, []);
}
