/** Asks where mail should go. Some letters of a folder's name are enough to find it. */
import { useEffect, useId, useLayoutEffect, useMemo, useRef, useState, type KeyboardEvent } from 'react';
import type { FolderTreeItem } from '../../../data/live/folderNavigation.ts';
import { roleOfFolderKey, type FolderRole } from '../../../engine/mail.ts';
import { DirectedIcon } from '../../graphics/direction.tsx';
import type { IconName } from '../../graphics/names.ts';
import { useWaysOut } from '../triage/ActionMenu.tsx';
import { FolderName } from './FolderName.tsx';
import { iconOfFolder } from './sidebarModel.ts';
import { folded, fuzzyMatch } from './unifiedFolders.ts';
import { moveFocus } from '../../focus.ts';

export interface FolderPickerProps {
  id?: string;
  folders: readonly FolderTreeItem[];
  /** Why there is nowhere to move to. What is typed must still not mean the mail. */
  unavailableReason?: string | undefined;
  onPick(role: FolderRole, name: string): void;
  onJunk?(): void;
  onNotJunk?(): void;
  onClose(): void;
}

interface Choice {
  key: string;
  label: string;
  /** The folders above it. */
  path: string;
  icon: IconName;
  choose(): void;
}

const MOST_SHOWN = 100;

export function FolderPicker(props: FolderPickerProps) {
  const { id, folders, unavailableReason, onPick, onJunk, onNotJunk, onClose } = props;
  const [text, setText] = useState('');
  const [activeKey, setActiveKey] = useState<string>();
  const frameRef = useRef<HTMLDivElement>(null);
  const listRef = useRef<HTMLDivElement>(null);
  const inputRef = useRef<HTMLInputElement>(null);
  const idPrefix = useId();
  useEffect(() => moveFocus(inputRef.current, { preventScroll: true }), []);
  useLayoutEffect(() => {
    const frame = frameRef.current!;
    // Above its button it would shrink away from under the hand with each letter.
    frame.style.minHeight = `${frame.offsetHeight}px`;
  }, []);
  useWaysOut(frameRef, true, { onLeave: onClose, onEscape: onClose });

  const all = useMemo(() => (unavailableReason ? [] : placesOf(folders)), [folders, unavailableReason]);
  const found = all.filter((place) => fuzzyMatch(text, wholeName(place))).sort(byNearness(text));
  const places = found
    .slice(0, MOST_SHOWN)
    .map((place): Choice => ({ ...place, choose: () => onPick(roleOfFolderKey(place.role), place.label) }));
  const verdicts: Choice[] = unavailableReason
    ? []
    : [
        {
          key: '\njunk',
          label: 'Junk',
          path: '',
          icon: 'spam',
          choose: () => (onJunk ? onJunk() : onPick('spam', 'Spam')),
        },
        {
          key: '\nnot junk',
          label: 'Not junk',
          path: '',
          icon: 'not-spam',
          choose: () => (onNotJunk ? onNotJunk() : onPick('inbox', 'Inbox')),
        },
      ];
  const choices = [...places, ...verdicts];
  // A name that no folder has must not make Enter report junk, so nothing is chosen then.
  const nearest = places[0] ?? verdicts.find(({ label }) => text.trim() !== '' && fuzzyMatch(text, label));
  const activeAt = choices.findIndex(({ key }) => key === (activeKey ?? nearest?.key));

  const moveTo = (index: number) => {
    setActiveKey(choices[index]?.key);
    listRef.current?.querySelectorAll('[role="menuitem"]')[index]?.scrollIntoView({ block: 'nearest' });
  };
  const handleKey = (event: KeyboardEvent) => {
    const keys: Record<string, () => void> = {
      ArrowDown: () => moveTo((activeAt + 1) % choices.length),
      ArrowUp: () => moveTo(activeAt > 0 ? activeAt - 1 : choices.length - 1),
      Enter: () => choices[activeAt]?.choose(),
    };
    const run = keys[event.key];
    if (!run) return;
    event.preventDefault();
    // What lies below, such as the list of mail, has the same keys.
    event.stopPropagation();
    run();
  };
  const rowOf = ({ key, label, path, icon, choose }: Choice) => {
    const index = choices.findIndex((choice) => choice.key === key);
    return (
      <button
        key={key}
        id={`${idPrefix}-${index}`}
        type="button"
        role="menuitem"
        tabIndex={-1}
        className="tavren-menu-item"
        data-highlighted={index === activeAt ? '' : undefined}
        onPointerMove={() => setActiveKey(key)}
        onClick={choose}
      >
        <DirectedIcon name={icon} />
        <FolderName path={path} label={label} />
      </button>
    );
  };

  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the field inside has the focus
    <div
      ref={frameRef}
      id={id}
      className="tavren-menu folder-picker"
      role="dialog"
      aria-label="Move to folder"
      onKeyDown={handleKey}
    >
      <input
        ref={inputRef}
        className="folder-picker-input"
        type="text"
        aria-label="Folder name"
        placeholder="Move to…"
        aria-controls={`${idPrefix}-menu`}
        aria-activedescendant={activeAt < 0 ? undefined : `${idPrefix}-${activeAt}`}
        autoComplete="off"
        spellCheck={false}
        value={text}
        onChange={(event) => {
          setText(event.target.value);
          setActiveKey(undefined);
        }}
      />
      <div ref={listRef} id={`${idPrefix}-menu`} role="menu" aria-label="Folders" className="folder-picker-places">
        {places.map(rowOf)}
        {places.length === 0 && (
          <p className="folder-picker-none" role="status">
            {unavailableReason ?? (all.length === 0 ? 'No folders' : 'No folder matches')}
          </p>
        )}
        {verdicts.length > 0 && <hr className="tavren-menu-separator" />}
        {verdicts.map(rowOf)}
      </div>
    </div>
  );
}

type Place = Omit<Choice, 'choose'> & Pick<FolderTreeItem, 'role'>;

/** All that can be opened, each with its path. Spam has an entry of its own, which also tells the provider. */
function placesOf(items: readonly FolderTreeItem[], above: readonly string[] = []): Place[] {
  const path = above.join(' / ');
  return items.flatMap((item) => {
    const { key, role, label, selectable, children } = item;
    const below = placesOf(children, item.wellKnown ? above : [...above, label]);
    return selectable && role !== 'spam' ? [{ key, role, label, path, icon: iconOfFolder(item) }, ...below] : below;
  });
}

const wholeName = ({ path, label }: Pick<Place, 'path' | 'label'>) => (path ? `${path} / ${label}` : label);

/**
 * What is called so comes before what only begins with the letters, and that before what has them somewhere. Of two that
 * differ by their accents, the one that was typed comes first.
 */
function byNearness(text: string): (one: Place, other: Place) => number {
  const distanceIn = (written: (name: string) => string) => {
    const wanted = written(text.trim());
    return (place: Place) => {
      const [name, whole] = [place.label, wholeName(place)].map(written);
      const checks = [
        wanted === '' || name === wanted || whole === wanted,
        name!.startsWith(wanted),
        name!.includes(wanted),
        whole!.includes(wanted),
        true,
      ];
      return checks.indexOf(true);
    };
  };
  const [distance, exactDistance] = [distanceIn(folded), distanceIn((name) => name.normalize().toLowerCase())];
  return (one, other) => distance(one) - distance(other) || exactDistance(one) - exactDistance(other);
}
