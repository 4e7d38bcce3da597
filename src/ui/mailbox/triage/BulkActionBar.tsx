/** The strip at the foot of the list while conversations are selected, or worked on. It only draws and asks. */
import { useId, useRef, useState, type KeyboardEvent, type MouseEvent, type ReactNode } from 'react';
import { IconButton } from '../../design/Button.tsx';
import { VisuallyHidden } from '../../design/VisuallyHidden.tsx';
import { ActionMenu, joinGroups, type ActionItem } from './ActionMenu.tsx';
import { countText, listFailedIds, type BulkProgressView, type ScopeChipLabel } from './bulkActions.ts';
import { bulkBarActions, bulkKeyHandlers, shortcutHint, type BulkBarAction } from './bulkBarActions.ts';
import { BULK_ACTION_KEYSHORTCUTS, dispatchBulkKey, type SelectionKeyAction } from './bulkKeys.ts';
import { isWithinMail, type MailActionHandlers } from './mailActions.ts';
import { PickerSlot } from './PickerSlot.tsx';
import { useFocusReturn } from './useFocusReturn.ts';
import { useWidthStep } from './useWidthStep.ts';

/** A plain text is its own detail. */
export type ScopeChipText = ScopeChipLabel | string;

export interface BulkActionBarProps {
  count: number;
  /**
   * Null where the total is not known; then the whole folder is not offered.
   */
  folderTotal: number | null;
  /** The conversations that the list has read so far; without it, those that are selected. */
  loadedCount?: number;
  folderScopeActive: boolean;
  onSelectAllInFolder(): void;
  /** In a large folder that takes a moment. */
  isSelectingFolder?: boolean;
  onSelectAllLoaded(): void;
  actions: MailActionHandlers;
  labelUnavailableReason?: string | null | undefined;
  onMarkAllReadInFolder?: (() => void) | undefined;
  onClear(): void;
  /**
   * Keeps the bar open even when `count` is 0, so that the outcome of a run can still be read.
   */
  progress?: BulkProgressView | null | undefined;
  scopeHint?: string | null | undefined;
  /**
   * A chip needs both its function and its label; with one of the two missing it is left out. The
   * same holds for the domain and the subject.
   */
  onSelectBySender?: (() => void) | undefined;
  selectBySenderLabel?: ScopeChipText | undefined;
  onSelectSimilarDomain?: (() => void) | undefined;
  selectSimilarDomainLabel?: ScopeChipText | undefined;
  onSelectSimilarSubject?: (() => void) | undefined;
  selectSimilarSubjectLabel?: ScopeChipText | undefined;
  /**
   * When it ends in "Select all …?" and `onSelectAllMatches` is given, that question leaves the
   * visible line and can become the text of the button.
   */
  beyondLoadedHint?: string | null | undefined;
  onSelectAllMatches?: (() => void) | undefined;
  selectAllMatchesLabel?: string | null | undefined;
  /** Hangs from the bar. */
  picker?: ReactNode;
}

export const NARROW_BAR_PX = 400;
/**
 * Two steps, so step 0 means narrower than NARROW_BAR_PX.
 */
const BAR_STEPS = [0, NARROW_BAR_PX];
/** As long as a hand needs to see what has come under it. */
const UNSEEN_MS = 500;

/**
 * The state lives in OpenBar, which is unmounted as soon as there is neither a selection nor a
 * run. The next selection thus starts with a closed menu and a new opening time.
 */
export function BulkActionBar(props: BulkActionBarProps) {
  return props.count > 0 || props.progress ? <OpenBar {...props} /> : null;
}

function OpenBar(props: BulkActionBarProps) {
  const { count, progress, scopeHint, onClear, picker } = props;
  const barRef = useRef<HTMLDivElement>(null);
  const isNarrow = useWidthStep(barRef, BAR_STEPS) === 0;
  const [isMenuOpen, setMenuOpen] = useState(false);
  // The initializer runs on mounting only, so later renders keep the moment at which the bar
  // appeared. `passOver` measures from it.
  const [openedMs] = useState(() => performance.now());
  useFocusReturn(barRef);

  // Without a selection there is nothing to act on: actions and scopes are empty, and the progress
  // line and the button that clears remain.
  const actions = count > 0 ? bulkBarActions(props) : [];
  const scopes = count > 0 ? scopesOf(props) : [];
  // The menu repeats the actions that have a button and adds the others, then the scopes behind a
  // line. `joinGroups` skips an empty group, so no line is left hanging.
  const entries = joinGroups(actions.map(menuItem), scopes.map(scopeItem));
  // Primary actions stay at any width and secondary ones need the wider step. The rest are found
  // in the menu alone.
  const icons = actions.filter(({ tier }) => tier === 'primary' || (tier === 'secondary' && !isNarrow));
  // The handlers are made from the props and not from the buttons drawn, so a key also reaches an
  // action that has no button, such as `spam`.
  const handleKey = (event: KeyboardEvent) => {
    if (isWithinMail(event.target)) dispatchBulkKey(event, { active: true }, bulkKeyHandlers(props));
  };
  /** Whoever selects several rows with Ctrl or Shift meant the one that the bar has just covered. */
  const passOver = (event: MouseEvent) => {
    const isForRow = event.ctrlKey || event.metaKey || event.shiftKey;
    // This runs in the capture phase, so stopping the event here keeps it from the button
    // underneath. Opened at 1000, the bar swallows a click with Ctrl at 1200 and lets one at 1600
    // through.
    if (isForRow && performance.now() - openedMs < UNSEEN_MS) event.stopPropagation();
  };
  const selected = `${countText(count)} selected`;
  // Made once and drawn in one of two places: where the count would stand when nothing is
  // selected, otherwise at the foot of the bar.
  const progressLine = progress && <ProgressLine progress={progress} />;
  return (
    // oxlint-disable-next-line jsx-a11y/interactive-supports-focus -- its keys are those of the buttons in it
    <div
      ref={barRef}
      className="bulk-bar"
      role="toolbar"
      aria-label={selected}
      onKeyDown={handleKey}
      onClickCapture={passOver}
    >
      <div className="bulk-actions">
        {count > 0 ? <strong>{selected}</strong> : progressLine}
        {icons.map((action) => (
          <BarButton key={action.key} action={action} />
        ))}
        {actions.length > 0 && (
          <ActionMenu
            home="more"
            page={isMenuOpen ? { id: 'more', label: 'More actions', entries } : null}
            onPage={(page) => setMenuOpen(page !== null)}
            opensAbove
            button={<IconButton icon="more" iconSize={20} label="More actions" />}
          />
        )}
        <IconButton
          icon="close"
          iconSize={20}
          label="Clear selection"
          aria-keyshortcuts={BULK_ACTION_KEYSHORTCUTS.clear}
          onClick={onClear}
        />
      </div>
      {scopes.length > 0 && <ScopeChips scopes={scopes} />}
      {count > 0 && <BeyondLoaded {...props} />}
      {count > 0 && scopeHint && <p className="bulk-reach">{scopeHint}</p>}
      {count > 0 && progressLine}
      {picker && <PickerSlot className="bulk-picker">{picker}</PickerSlot>}
    </div>
  );
}

/**
 * The menu shows the plain text, such as "Label", where the button in the bar has the name with
 * the count, "Label 2".
 */
const menuItem = ({ key, text, icon, keys, handler, disabledReason }: BulkBarAction): ActionItem => ({
  key,
  label: text,
  icon,
  keys,
  shortcut: shortcutHint(keys),
  disabledReason,
  ...(handler && { onSelect: handler }),
});

/**
 * An action that can't be done is marked with `aria-disabled` instead of `disabled`, which would
 * take the button out of the tab order and its reason with it. The hidden span still serves as the
 * description, since `aria-describedby` may point to hidden text.
 */
function BarButton({ action }: { action: BulkBarAction }) {
  const { icon, name, keys, handler, disabledReason } = action;
  const reasonId = useId();
  return (
    <>
      <IconButton
        icon={icon}
        iconSize={20}
        label={name}
        shortcut={shortcutHint(keys)}
        aria-keyshortcuts={keys}
        {...(disabledReason && {
          'aria-disabled': true,
          'aria-describedby': reasonId,
          'data-tooltip': disabledReason,
          'data-tooltip-shortcut': undefined,
        })}
        onClick={handler}
      />
      {disabledReason && (
        <span id={reasonId} hidden>
          {disabledReason}
        </span>
      )}
    </>
  );
}

interface Scope {
  text: string;
  title: string;
  select: () => void;
  /**
   * Undefined for the chip of the folder or the loaded list, which has no key of its own. 'folder'
   * then identifies it, and that is unique because `scopesOf` adds at most one such chip.
   */
  action: SelectionKeyAction | undefined;
}

const scopeItem = ({ text, title, select, action }: Scope): ActionItem => ({
  key: action ?? 'folder',
  label: text,
  name: title,
  onSelect: select,
});

function scopesOf(props: BulkActionBarProps): Scope[] {
  // Without `loadedCount` the selection counts as all that is loaded, so the chip for the folder
  // comes first.
  const { count, folderTotal, folderScopeActive, loadedCount = count } = props;
  const chips: [text: ScopeChipText | undefined, select: (() => void) | undefined, key?: SelectionKeyAction][] = [
    [props.selectBySenderLabel, props.onSelectBySender, 'select-by-sender'],
    [props.selectSimilarDomainLabel, props.onSelectSimilarDomain, 'select-similar-domain'],
    [props.selectSimilarSubjectLabel, props.onSelectSimilarSubject, 'select-similar-subject'],
  ];
  // Whoever has selected all that is loaded sees at once that there is more.
  const add = count >= loadedCount ? 'unshift' : 'push';
  if (folderScopeActive) chips[add]([`Only the ${countText(loadedCount)} in this list`, props.onSelectAllLoaded]);
  else if (folderTotal !== null && folderTotal > loadedCount) {
    // With a total of 9953 and 200 loaded it reads "Select all 9,953 in folder", and "Selecting
    // all 9,953…" while that is under way. A total no greater than what is loaded brings no chip,
    // as there is nothing more to select.
    const [select, ending] = props.isSelectingFolder ? ['Selecting', '…'] : ['Select', ' in folder'];
    chips[add]([`${select} all ${countText(folderTotal)}${ending}`, props.onSelectAllInFolder]);
  }
  return chips.flatMap(([label, select, action]) => {
    if (!label || !select) return [];
    // A plain string serves as both the visible text and the title.
    const words = typeof label === 'string' ? { text: label, title: label } : label;
    return [{ ...words, select, action }];
  });
}

const ScopeChips = ({ scopes }: { scopes: readonly Scope[] }) => (
  <div className="bulk-scopes">
    {scopes.map(({ text, title, select, action }) => (
      <button
        key={action ?? 'folder'}
        type="button"
        className="msg-chip"
        aria-label={title}
        aria-keyshortcuts={action && BULK_ACTION_KEYSHORTCUTS[action]}
        title={title}
        onClick={select}
      >
        <span>{text}</span>
      </button>
    ))}
  </div>
);

function BeyondLoaded({ beyondLoadedHint: hint, onSelectAllMatches, selectAllMatchesLabel }: BulkActionBarProps) {
  if (!hint) return null;
  // The question at its end is what the button says.
  const question = /Select all [^?]+(?=\?$)/.exec(hint)?.[0];
  // Of "2 selected — 1,200 match this sender. Select all 1,200?" the question is "Select all
  // 1,200", 16 characters. The slice takes off 17, with the question mark, and the hidden text
  // keeps them for screen readers. Without a function there is no button, so the hint stays whole.
  const isAsked = question && onSelectAllMatches;
  return (
    <div className="bulk-line">
      <p role="status" title={hint}>
        {isAsked ? hint.slice(0, -question.length - 1) : hint}
        {isAsked && <VisuallyHidden>{question}?</VisuallyHidden>}
      </p>
      {onSelectAllMatches && (
        <button
          type="button"
          className="text-button"
          aria-keyshortcuts={BULK_ACTION_KEYSHORTCUTS['select-all-matches']}
          onClick={onSelectAllMatches}
        >
          {selectAllMatchesLabel ?? question ?? 'Select all matches'}
        </button>
      )}
    </div>
  );
}

/** A summary that names the failed ones is not made to say it twice. */
function ProgressLine({ progress }: { progress: BulkProgressView }) {
  // The line becomes a live region only once the run is done, so the steps before that are not
  // announced through it.
  const { summary, failedIds, status } = progress;
  const failed = failedIds.length > 0 ? listFailedIds(failedIds) : '';
  // "497 of 500 succeeded" doesn't contain "failed: t7", so the two are joined with a dash. The
  // test is for the exact text of `listFailedIds`: a summary that names the failed ones in other
  // words gets the list as well.
  const line = summary.includes(failed) ? summary : `${summary} — ${failed}`;
  return (
    <p role={status === 'done' ? 'status' : undefined} title={line}>
      {line}
    </p>
  );
}
