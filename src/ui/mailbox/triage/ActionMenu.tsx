/**
 * A menu that hangs from its button and can show one page after another. It takes the focus only from those who work
 * with the keyboard, so a click on it loses nobody's place.
 */
import {
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  type ReactElement,
  type ReactNode,
  type RefObject,
} from 'react';
import { Slot } from 'radix-ui';
import { DirectedIcon } from '../../graphics/direction.tsx';
import type { IconName } from '../../graphics/names.ts';
import { moveInMenu } from '../../design/moveInMenu.ts';
import { moveFocus } from '../../focus.ts';

export interface ActionItem {
  kind?: 'item';
  /** Where several entries may carry the same label, or one may change its own while the menu is open. */
  key?: string;
  label: string;
  /** For assistive technology, where the label alone says too little. */
  name?: string;
  icon?: IconName;
  /** Quieter, behind the label. */
  detail?: string | undefined;
  shortcut?: string | undefined;
  /** As `aria-keyshortcuts` writes them. */
  keys?: string | undefined;
  /** Given for an item that is switched on and off. */
  isChecked?: boolean;
  /** Why it can't be chosen. */
  disabledReason?: string | undefined;
  depth?: number;
  /** The page that it leads to. */
  opens?: string;
  isBack?: boolean;
  onSelect?(): void;
}

export type ActionEntry =
  | ActionItem
  | { kind: 'separator'; key?: string }
  | { kind: 'heading'; key?: string; label: string; depth: number };

export interface ActionMenuPage {
  id: string;
  label: string;
  entries: readonly ActionEntry[];
}

/** Lines part the groups that hold something. */
export const joinGroups = (...groups: readonly (readonly ActionEntry[])[]): ActionEntry[] =>
  groups
    .filter((group) => group.length > 0)
    .flatMap((group, index) => (index === 0 ? [...group] : [{ kind: 'separator' } as const, ...group]));

export interface ActionMenuProps {
  button: ReactElement;
  /** The page that is open, if any. */
  page: ActionMenuPage | null;
  /** The page that the button opens, and to which Escape leads back. */
  home: string;
  onPage(page: string | null): void;
  opensAbove?: boolean;
  /** What else hangs from the button. */
  children?: ReactNode;
}

export function ActionMenu({ button, page, home, onPage, opensAbove, children }: ActionMenuProps) {
  const frameRef = useRef<HTMLDivElement>(null);
  const buttonRef = useRef<HTMLElement>(null);
  const landingRef = useRef<'first' | 'last' | 'nowhere'>('first');
  const pageId = page?.id ?? null;

  const land = useEffectEvent((previous: string | null) => {
    const items = itemsIn(frameRef.current);
    const landing = landingRef.current;
    landingRef.current = 'first';
    if (landing === 'nowhere') return;
    const opener = items.find(({ dataset }) => previous !== null && dataset['opens'] === previous);
    moveFocus(opener ?? items.at(landing === 'last' ? -1 : 0));
  });
  const previousRef = useRef<string | null>(null);
  useLayoutEffect(() => {
    if (pageId !== null) land(previousRef.current);
    previousRef.current = pageId;
  }, [pageId]);

  const close = () => {
    if (itemsIn(frameRef.current).some((item) => item === document.activeElement)) moveFocus(buttonRef.current);
    onPage(null);
  };
  useWaysOut(frameRef, pageId !== null, {
    onLeave: () => onPage(null),
    onEscape() {
      if (pageId !== home) return onPage(home);
      moveFocus(buttonRef.current);
      onPage(null);
    },
  });

  const open = (landing: 'first' | 'last' | 'nowhere') => {
    landingRef.current = landing;
    onPage(home);
  };
  // A click without a pointer comes from the keyboard.
  const click = ({ detail }: MouseEvent) => (pageId === null ? open(detail === 0 ? 'first' : 'nowhere') : close());
  const pressButton = (event: KeyboardEvent<HTMLElement>) => {
    const menu = frameRef.current?.querySelector<HTMLElement>(':scope > [role="menu"]');
    // The keyboard stays on the button when a click opens the menu, and means that all the same.
    if (menu) return moveInMenu(event, close, menu);
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
    event.preventDefault();
    open(event.key === 'ArrowDown' ? 'first' : 'last');
  };

  const choose = ({ opens, onSelect }: ActionItem) => {
    if (opens) return onPage(opens);
    // First the focus goes back, so that a dialog that opens now can return it.
    close();
    onSelect?.();
  };
  return (
    <div ref={frameRef} className="action-menu">
      <Slot.Root
        ref={buttonRef}
        aria-haspopup="menu"
        aria-expanded={pageId !== null}
        onClick={click}
        onKeyDown={pressButton}
      >
        {button}
      </Slot.Root>
      {page && (
        <div
          key={page.id}
          role="menu"
          aria-label={page.label}
          tabIndex={-1}
          className={`tavren-menu${opensAbove ? ' tavren-menu--above' : ''}`}
          onKeyDown={(event) => moveInMenu(event, close)}
        >
          {page.entries.map((entry, index) => (
            <EntryView key={entry.key ?? ('label' in entry ? entry.label : index)} entry={entry} onChoose={choose} />
          ))}
        </div>
      )}
      {children}
    </div>
  );
}

const indent = (depth = 0): CSSProperties | undefined =>
  depth > 0 ? { paddingInlineStart: `calc(var(--space-2) + ${depth} * var(--space-4))` } : undefined;

function EntryView({ entry, onChoose }: { entry: ActionEntry; onChoose(item: ActionItem): void }) {
  if (entry.kind === 'separator') return <hr className="tavren-menu-separator" />;
  if (entry.kind === 'heading') {
    return (
      <div role="presentation" className="tavren-menu-heading" style={indent(entry.depth)}>
        {entry.label}
      </div>
    );
  }
  const { label, name = label, icon, detail, shortcut, keys, isChecked, disabledReason, depth, opens, isBack } = entry;
  const opensFurther = opens !== undefined && !isBack;
  return (
    <button
      type="button"
      role={isChecked === undefined ? 'menuitem' : 'menuitemcheckbox'}
      aria-checked={isChecked}
      aria-label={name}
      aria-description={disabledReason ?? detail}
      aria-disabled={disabledReason ? true : undefined}
      aria-keyshortcuts={keys}
      aria-haspopup={opensFurther ? 'menu' : undefined}
      data-opens={opens}
      title={name}
      tabIndex={-1}
      className="tavren-menu-item"
      style={indent(depth)}
      onClick={() => !disabledReason && onChoose(entry)}
      // One entry is lit, whether a pointer or a key leads to it.
      onPointerMove={({ currentTarget }) => moveFocus(currentTarget, { preventScroll: true })}
    >
      {icon && <DirectedIcon name={icon} />}
      <span className="tavren-menu-label">
        {label}
        {disabledReason && <span className="tavren-menu-detail">{disabledReason}</span>}
      </span>
      {detail && <span aria-hidden="true" className="action-menu-detail" data-drawn={detail} />}
      {shortcut && !disabledReason && (
        <kbd aria-hidden="true" data-is-letter={shortcut.length === 1}>
          {shortcut}
        </kbd>
      )}
      {isChecked && <DirectedIcon name="accept" />}
      {opensFurther && <DirectedIcon name="chevron-end" />}
    </button>
  );
}

const itemsIn = (frame: Element | null): HTMLElement[] => [
  ...(frame?.querySelectorAll<HTMLElement>(':scope > [role="menu"] > [role^="menuitem"]') ?? []),
];

/** An open menu ends when something else is pressed, or has the focus: a letter too, which is a document of its own. */
export function useWaysOut(
  frameRef: RefObject<HTMLElement | null>,
  isOpen: boolean,
  { onLeave, onEscape }: { onLeave(): void; onEscape(): void },
): void {
  const leave = useEffectEvent((event: Event) => {
    const isInside = event.target instanceof Node && frameRef.current?.contains(event.target);
    if (!isInside) onLeave();
  });
  const escape = useEffectEvent((event: DocumentEventMap['keydown']) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    onEscape();
  });
  useEffect(() => {
    if (!isOpen) return;
    const ending = new AbortController();
    const options = { capture: true, signal: ending.signal };
    for (const name of ['pointerdown', 'focusin'] as const) document.addEventListener(name, leave, options);
    window.addEventListener('blur', (event) => event.target === window && leave(event), options);
    document.addEventListener('keydown', escape, options);
    return () => ending.abort();
  }, [isOpen]);
}
