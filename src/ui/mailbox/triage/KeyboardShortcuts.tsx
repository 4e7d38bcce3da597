/** Every key of the mailbox on one sheet. */
import { createStore } from '../../createStore.ts';
import { Dialog } from '../../design/Dialog.tsx';
import { modKeyHere } from '../../modifierKey.ts';
import { useSettings } from '../../settingsStore.ts';
import { BULK_ACTION_KEYSHORTCUTS } from './bulkKeys.ts';
import { MAIL_ACTION_IDS, MAIL_ACTIONS, RESPONSES } from './mailActions.ts';

/** Whether it is open: the menu of the application shows it too. */
export const shortcutsSheet = createStore(false);

export interface KeyboardShortcutsProps {
  onClose(): void;
  /** False where nothing can be written yet. */
  canCompose: boolean;
  /** Those that open over the mail. Their keys go with Cmd or Ctrl. */
  views: readonly { label: string; key: string }[];
}

interface Shortcut {
  /**
   * Also the React key of its row, so it must be unique within its group. "New message" may stand
   * in two groups.
   */
  what: string;
  /** Any of them will do; a blank parts keys that are pressed one after another. */
  keys: readonly string[];
  /**
   * Left out where the keys work under any settings. 'both' asks for the extended keys and the
   * composer together.
   */
  needs?: 'extended keys' | 'composer' | 'both';
}

/**
 * In these strings a blank parts alternatives, whereas in `Shortcut.keys` it parts presses that
 * follow one another. Without the split, two alternatives would be drawn as "A then B".
 */
const keysOf = (chord = '') => chord.split(' ');

/**
 * Builds the whole sheet, including the keys that don't work at present; KeyboardShortcuts filters
 * them afterwards. `mod` is set directly before the key, so any sign that joins the two must
 * already be part of it.
 */
const shortcutGroups = (
  mod: string,
  views: KeyboardShortcutsProps['views'],
): [title: string, shortcuts: Shortcut[]][] => [
  [
    'Anywhere',
    [
      { what: 'Search or do anything', keys: [`${mod}K`] },
      { what: 'Mail', keys: [`${mod}2`] },
      ...views.map(({ label, key }) => ({ what: label, keys: [mod + key] })),
      { what: 'Settings', keys: [`${mod},`] },
      { what: 'New message', keys: [`${mod}N`], needs: 'composer' },
    ],
  ],
  [
    'In the mail',
    [
      { what: 'New message', keys: ['C'], needs: 'both' },
      { what: 'Search this list', keys: ['/'], needs: 'extended keys' },
      { what: 'Go to the Inbox', keys: ['G I'], needs: 'extended keys' },
      { what: 'Go to Starred', keys: ['G S'], needs: 'extended keys' },
      { what: 'Folded letters', keys: ['W'], needs: 'both' },
      { what: 'Undo the last action', keys: ['Z'], needs: 'extended keys' },
      { what: 'This list of keys', keys: ['?'], needs: 'extended keys' },
    ],
  ],
  [
    'In the list',
    [
      { what: 'Next, previous', keys: ['J', 'K', '↓', '↑'] },
      { what: 'Next unread, previous unread', keys: ['N', 'P'] },
      { what: 'First, last', keys: ['Home', 'End'] },
      { what: 'Open', keys: ['Enter'] },
      { what: 'Select', keys: ['X'] },
      { what: 'Select further', keys: ['Shift+↓', 'Shift+↑'] },
      { what: 'Select all in the list', keys: [`${mod}A`] },
      { what: 'Clear the selection', keys: ['Esc'] },
    ],
  ],
  [
    'Selected or open conversations',
    MAIL_ACTION_IDS.map((id) => MAIL_ACTIONS[id])
      .filter(({ keys }) => keys)
      .map(({ text, keys, hasBasicKey }): Shortcut => {
        // Actions without keys have been filtered out by now. One without a basic key is shown
        // only while the extended keys are switched on.
        return { what: text, keys: keysOf(keys), ...(!hasBasicKey && { needs: 'extended keys' }) };
      }),
  ],
  [
    'Open conversation',
    [
      ...Object.values(RESPONSES).map(({ text, keys }) => ({ what: text, keys: [keys], needs: 'composer' }) as const),
      { what: 'Next page, previous page', keys: ['Space', 'Shift+Space'] },
      { what: 'Next message, previous message', keys: ['J', 'K'] },
      { what: 'Find in the conversation', keys: [`${mod}F`] },
      { what: 'Back to the list', keys: ['U'], needs: 'extended keys' },
    ],
  ],
  [
    'In the bar below a selection',
    [
      { what: 'Select all from this sender', keys: keysOf(BULK_ACTION_KEYSHORTCUTS['select-by-sender']) },
      { what: 'Select all from this domain', keys: keysOf(BULK_ACTION_KEYSHORTCUTS['select-similar-domain']) },
      { what: 'Select similar subjects', keys: keysOf(BULK_ACTION_KEYSHORTCUTS['select-similar-subject']) },
      { what: 'Select all matches in the folder', keys: keysOf(BULK_ACTION_KEYSHORTCUTS['select-all-matches']) },
    ],
  ],
];

/**
 * Titles serve as the keys of the sections and so must differ from group to group. The rows are
 * worked out anew in each render, so a change of the setting or of `canCompose` shows while the
 * sheet is open.
 */
export function KeyboardShortcuts({ onClose, canCompose, views }: KeyboardShortcutsProps) {
  // This setting is what 'extended keys' stands for in `needs`.
  const { gmailShortcuts } = useSettings().settings;
  // Each half checks one condition and lets pass what doesn't depend on it. With the setting on
  // and `canCompose` false, "Go to the Inbox" passes both halves, while "Folded letters", which
  // needs both, fails the second.
  const works = ({ needs }: Shortcut) =>
    (gmailShortcuts || !needs || needs === 'composer') && (canCompose || !needs || needs === 'extended keys');
  return (
    <Dialog title="Keyboard shortcuts" width="wide" isForReading onClose={onClose}>
      <div className="shortcuts">
        {shortcutGroups(modKeyHere(), views).map(([title, shortcuts]) => (
          <section key={title}>
            <h3>{title}</h3>
            <dl>
              {shortcuts.filter(works).map(({ what, keys }) => (
                <div key={what}>
                  <dt>{what}</dt>
                  <dd>
                    {keys.map((key) => (
                      <Keys key={key} pressed={key} />
                    ))}
                  </dd>
                </div>
              ))}
            </dl>
          </section>
        ))}
      </div>
    </Dialog>
  );
}

/**
 * Draws one alternative. The blank in front of it keeps neighbouring alternatives apart, since the
 * list that calls this puts nothing between them.
 */
function Keys({ pressed }: { pressed: string }) {
  // "G I" gives G, then I, with the word "then" between them. "Shift+Space" has no blank and stays
  // one key. At most two presses are drawn, and a single letter is shown as a capital, so "e"
  // appears as "E".
  const [first = '', then] = pressed.split(' ');
  return (
    <>
      {' '}
      <kbd>{first.length === 1 ? first.toUpperCase() : first}</kbd>
      {then && (
        <>
          {' then '}
          <kbd>{then}</kbd>
        </>
      )}
    </>
  );
}
