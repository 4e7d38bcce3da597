/**
 * Every control of the design system on one page, for whoever works on them. Build it as `page` beside a copy of
 * `src/ui/index.html`; the page's address may end in `#light`, `#compact`, `#rtl`, `#dialog`, or several of them.
 */
import '../src/ui/design/tokens.css';
import '../src/ui/design/fonts.css';
import '../src/ui/shell/shell.css';
import '../src/ui/graphics/graphics.css';
import '../src/ui/design/controls.css';
import '../src/ui/design/motion.css';
import '../src/ui/toast/toast.css';
import { useState, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { applyAppearance } from '../src/ui/appearance.ts';
import { Banner } from '../src/ui/design/Banner.tsx';
import { Button, IconButton } from '../src/ui/design/Button.tsx';
import { Checkbox, RadioGroup, SegmentedControl, Switch } from '../src/ui/design/Choice.tsx';
import { Dialog } from '../src/ui/design/Dialog.tsx';
import { EmptyState, ReadFailure } from '../src/ui/design/EmptyState.tsx';
import { PasswordField, Select, TextField } from '../src/ui/design/Field.tsx';
import { Card, ListRow } from '../src/ui/design/ListRow.tsx';
import { Menu, type MenuEntry } from '../src/ui/design/Menu.tsx';
import { ProgressBar } from '../src/ui/design/ProgressBar.tsx';
import { Spinner } from '../src/ui/design/Spinner.tsx';
import { Badge, Tag } from '../src/ui/design/Tag.tsx';
import { TooltipHost } from '../src/ui/design/TooltipHost.tsx';
import { DirectionProvider } from '../src/ui/graphics/direction.tsx';
import { EmptyStateVisual } from '../src/ui/graphics/EmptyStateVisual.tsx';
import { ICONS } from '../src/ui/graphics/icons.ts';
import type { IconName, PlateName } from '../src/ui/graphics/names.ts';
import { TavrenIcon } from '../src/ui/graphics/TavrenIcon.tsx';
import { TavrenMailMark } from '../src/ui/graphics/TavrenMailMark.tsx';
import { TavrenPlate } from '../src/ui/graphics/TavrenPlate.tsx';
import { emptyVisual, RESOLVED_STATES } from '../src/ui/graphics/visualState.ts';
import { ToastHost } from '../src/ui/toast/ToastHost.tsx';
import { toasts } from '../src/ui/toast/toasts.ts';

/**
 * Draws the controls in prepared states, with the look chosen by words in the page's address. The
 * words are read while the module loads, put on the document, and only then is the page rendered,
 * so a changed hash shows after a reload. Words are found anywhere in the hash: `#rtl-light` gives
 * both, in any order. Gallery holds the little state that the samples need, and the two toasts are
 * raised from outside React once rendering has been asked for.
 */
const wants = (word: string) => location.hash.includes(word);
/**
 * Kept in a constant because three places must agree on it: the document, the DirectionProvider
 * and the row of icons.
 */
const direction = wants('rtl') ? 'rtl' : 'ltr';
// Comes before the first render, so that nothing is drawn in another look first. Without any word
// the page is dark, comfortable and left to right. `#still` asks for reduced motion, while the two
// preferences stay at "system" whatever the address says.
applyAppearance(
  {
    theme: wants('light') ? 'light' : 'dark',
    themePreference: 'system',
    density: wants('compact') ? 'compact' : 'comfortable',
    platform: 'linux',
    reducedMotion: wants('still'),
    motion: 'system',
    direction,
  },
  document.documentElement,
);

/**
 * For samples that only show a state. A control with this handler and a fixed value, such as the
 * Switch "Off", stays as it is when clicked.
 */
const nothing = () => {};
/**
 * `as const` keeps the literal types; as plain strings the entries would not fit a `look` that
 * takes only certain words.
 */
const LOOKS = ['primary', 'plain', 'quiet', 'danger'] as const;
/**
 * For the banners. The tags have a list of their own further down, with "neutral" and "accent" but
 * without "info".
 */
const TONES = ['info', 'success', 'warning', 'danger'] as const;
/**
 * The type refuses a misspelt name but does not ask for completeness: a new plate appears here
 * only once it is added by hand, whereas the icons are taken from the keys of ICONS.
 */
const PLATES: PlateName[] = [
  'ai-marker',
  'outbox',
  'status-danger',
  'status-info',
  'status-success',
  'status-warning',
  'tracker-blocked',
  'trackers-clean',
];
/**
 * Used by both the Select and the RadioGroup, so that one list shows a choice with a hint, one
 * without and one that is disabled. The starting value of `sync` has to be one of these values.
 */
const SYNC_CHOICES = [
  { value: 'all', label: 'All mail', hint: 'Needs the most space.' },
  { value: 'year', label: 'The last year' },
  { value: 'none', label: 'Only what you open', isDisabled: true },
];
const VIEWS = [
  { value: 'list', label: 'List' },
  { value: 'split', label: 'Split' },
  { value: 'focus', label: 'Focus' },
];
/**
 * Between them the entries show what a menu can hold: heading, separator, shortcut, detail, check
 * mark, a disabled entry and a dangerous one. Entries without `kind` are the ones that can be
 * chosen.
 */
const MENU: MenuEntry[] = [
  { kind: 'heading', label: 'Message' },
  { label: 'Reply', icon: 'reply', shortcut: 'R', onSelect: nothing },
  { label: 'Move to…', icon: 'move', detail: 'Folders of this account', onSelect: nothing },
  { label: 'Mute', icon: 'mute', isChecked: true, onSelect: nothing },
  { label: 'Not here', icon: 'lock', isDisabled: true, onSelect: nothing },
  { kind: 'separator' },
  { label: 'Delete', icon: 'delete', isDanger: true, shortcut: 'Del', onSelect: nothing },
];

/**
 * The page is laid out in columns, and `breakInside` keeps a section in one piece; without it the
 * browser could end a column in the middle of a sample and carry on at the top of the next.
 */
function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section style={{ breakInside: 'avoid', marginBottom: 28 }}>
      <h3 style={{ fontSize: 12, fontWeight: 500, color: 'var(--color-text-tertiary)', margin: '0 0 10px' }}>
        {title}
      </h3>
      {children}
    </section>
  );
}

/**
 * Wraps, because a column may be little more than 400 px wide and the row of icons is far longer
 * than that.
 */
const Row = ({ children }: { children: ReactNode }) => (
  <div style={{ display: 'flex', flexWrap: 'wrap', gap: 8, alignItems: 'center', marginBottom: 8 }}>{children}</div>
);

/**
 * The outer box scrolls by itself at the height of the window. 400 px is the least width of a
 * column, not their number: a `main` 1000 px wide has 944 px inside its padding, room for two
 * columns of 452 px with the gap of 40 between them. At 800 px there is one.
 */
function Gallery() {
  // Shared by the Select under "Fields" and the RadioGroup under "Choices": a choice in one shows
  // in the other.
  const [sync, setSync] = useState('all');
  const [view, setView] = useState('split');
  // Shared as well, by the checkbox "Show pictures" and the switch "Notify me", which therefore
  // change together.
  const [isOn, setOn] = useState(true);
  // The address decides only how the dialog starts. Cancel and the dialog's own closing set this
  // to false, and nothing on the page sets it back, so seeing it again takes a reload.
  const [isDialogOpen, setDialogOpen] = useState(wants('dialog'));
  // Among the pictures, each resolved state is tried with the digest view, "folder_empty" is
  // added, and those for which emptyVisual gives only text are dropped, as they have nothing to
  // draw. The index can serve as key there because the list is the same at each render. In
  // "Waiting", a share of 0.42 shows known progress and null shows progress without a figure.
  return (
    <div style={{ height: '100vh', overflow: 'auto', background: 'var(--color-surface)' }}>
      <main style={{ columns: '400px', columnGap: 40, padding: 28 }}>
        <Section title="Buttons">
          <Row>
            {LOOKS.map((look) => (
              <Button key={look} look={look}>
                Save draft
              </Button>
            ))}
          </Row>
          <Row>
            <Button icon="archive" size="small">
              Archive
            </Button>
            <Button look="primary" isBusy>
              Sending
            </Button>
            <Button disabled>Disabled</Button>
            <IconButton icon="reply" label="Reply" shortcut="R" />
            <IconButton icon="sidebar" label="Folders" isPressed />
            <IconButton icon="star" label="Star" size="small" />
            <Menu trigger={<IconButton icon="more" label="More" />} entries={MENU} />
          </Row>
        </Section>
        <Section title="Fields">
          <TextField label="Address" placeholder="you@example.org" hint="The address that others write to." />
          <TextField label="Server" defaultValue="mail.example" error="This server did not answer." />
          <PasswordField label="Password" defaultValue="correct horse" />
          <Select
            label="Keep on this computer"
            options={SYNC_CHOICES}
            value={sync}
            onChange={setSync}
            hint="Older mail stays on the server."
          />
          <TextField label="Not now" disabled defaultValue="Disabled" />
        </Section>
        <Section title="Choices">
          <Checkbox
            label="Show pictures"
            hint="Senders may learn that you read it."
            isChecked={isOn}
            onChange={setOn}
          />
          <Checkbox label="Some selected" isChecked={false} isMixed onChange={nothing} />
          <Checkbox label="Disabled" isChecked isDisabled onChange={nothing} />
          <div style={{ margin: '14px 0' }}>
            <Switch label="Notify me" hint="For mail from people you know." isChecked={isOn} onChange={setOn} />
            <Switch label="Off" isChecked={false} onChange={nothing} />
          </div>
          <RadioGroup label="Keep" options={SYNC_CHOICES} value={sync} onChange={setSync} />
          <div style={{ marginTop: 14 }}>
            <SegmentedControl label="View" options={VIEWS} value={view} onChange={setView} />
          </div>
        </Section>
        <Section title="Banners">
          {TONES.map((tone) => (
            <Banner
              key={tone}
              tone={tone}
              title="Work mailbox."
              actions={<Button size="small">Sign in</Button>}
              onDismiss={nothing}
            >
              The server asks for a new sign-in.
            </Banner>
          ))}
        </Section>
        <Section title="Waiting">
          <Row>
            <Spinner label="Loading" />
            <Spinner size={24} />
          </Row>
          <ProgressBar label="Downloading mail" share={0.42} detail="4,200 of 10,000" />
          <div style={{ height: 14 }} />
          <ProgressBar label="Connecting" share={null} />
        </Section>
        <Section title="Rows, tags and badges">
          <Card label="Accounts">
            <ListRow
              title="Ada Byron"
              detail="Notes on the engine, with the figures that you asked for"
              end={<Badge count={1234} what="unread" />}
              onClick={nothing}
            />
            <ListRow
              title="Selected"
              detail="ada@example.org"
              end={<Tag tone="accent">Primary</Tag>}
              isSelected
              onClick={nothing}
            />
            <ListRow title="Plain row" start={<TavrenPlate name="outbox" />} end={<Button size="small">Open</Button>} />
          </Card>
          <Row>
            {(['neutral', 'accent', 'success', 'warning', 'danger'] as const).map((tone) => (
              <Tag key={tone} tone={tone}>
                {tone}
              </Tag>
            ))}
          </Row>
        </Section>
        <Section title="Nothing there, and not readable">
          <EmptyState
            title="Inbox zero"
            hint="Everything has been dealt with."
            visual={{ state: 'folder_empty', inventory: 'connected', folder: 'inbox' }}
            action={<Button>Write a message</Button>}
          />
          <ReadFailure what="your contacts" message="The file is locked by another program." onRetry={nothing} />
        </Section>
        <Section title="Pictures">
          <Row>
            {RESOLVED_STATES.map((state) => ({ state, inventory: 'connected', view: 'digest' }) as const)
              .concat({ state: 'folder_empty', inventory: 'connected', view: 'digest' })
              .filter((visual) => emptyVisual(visual).kind !== 'text')
              .map((visual, index) => (
                // oxlint-disable-next-line react/no-array-index-key -- the list never changes
                <EmptyStateVisual key={index} visual={visual} />
              ))}
            <EmptyStateVisual visual={{ state: 'no_accounts', inventory: 'zero' }} />
            <EmptyStateVisual visual={{ state: 'no_accounts', inventory: 'zero' }} isCompact />
            <TavrenMailMark size={64} title="Tavren Mail" />
            <TavrenMailMark />
          </Row>
          <Row>
            {PLATES.map((name) => (
              <TavrenPlate key={name} name={name} />
            ))}
            {(['star', 'vip', 'pin', 'select', 'mic'] as const).map((name) => (
              <TavrenIcon key={name} name={name} size={20} isFilled />
            ))}
          </Row>
          <Row>
            {(Object.keys(ICONS) as IconName[]).map((name) => (
              <span key={name} title={name}>
                <TavrenIcon name={name} size={20} direction={direction} />
              </span>
            ))}
          </Row>
        </Section>
      </main>
      {isDialogOpen && (
        <Dialog
          title="Remove this account?"
          description="Its mail is deleted from this computer. The server keeps its own copy."
          width="narrow"
          onClose={() => setDialogOpen(false)}
          actions={
            <>
              <Button onClick={() => setDialogOpen(false)}>Cancel</Button>
              <Button look="danger">Remove account</Button>
            </>
          }
        >
          <TextField label="Type the address to confirm" />
        </Dialog>
      )}
    </div>
  );
}

/**
 * The page makes its own root, so it does not depend on what the HTML beside it contains.
 */
const root = document.createElement('div');
root.id = 'root';
// Empties the body first: an element that the copied HTML has there goes away, and with it a
// possible second "root".
document.body.replaceChildren(root);
// Both hosts stand beside the gallery but inside the provider, so that toasts and tooltips can
// take their direction from the same place as the controls.
createRoot(root).render(
  <DirectionProvider dir={direction}>
    <Gallery />
    <ToastHost />
    <TooltipHost />
  </DirectionProvider>,
);
// render() only schedules the first drawing, so this runs before ToastHost is mounted and relies
// on `toasts` to keep the entry until then. A minute leaves time to look at the toast and its undo
// button.
toasts.success('Archived', { undo: { onUndo: nothing }, durationMs: 60_000 });
// Infinity means no end by time, so this one stays beside the other for comparison. It is no delay
// for setTimeout, which would fire at once with it.
toasts.danger('The message could not be moved: the folder is gone.', { durationMs: Infinity });
