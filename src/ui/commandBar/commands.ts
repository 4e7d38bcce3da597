/** What the command bar can do, and how it is found by typing. */
import type { IconName } from '../graphics/names.ts';
import type { ActionDetails, MailActionId } from '../mailbox/triage/mailActions.ts';
import { modKey, rendererPlatform } from '../modifierKey.ts';
import { VIEW_KEYS } from './shellKeys.ts';

export type CommandView = 'cockpit' | 'classic' | 'conversation' | 'calendar';

/**
 * What a command may act on. Commands get it only when they run, so the list can be built without
 * it.
 */
export interface CommandContext {
  setView(view: CommandView): void;
  cycleTheme(): void;
  toggleDensity(): void;
  /** Opens an empty draft. */
  composeNew(): void;
  runSearch(raw: string): void;
  openThread(threadId: string): void;
  /** Says that the assistant was asked, so that it can be brought forward. */
  askTavren(nlText: string): void;
  openSettings(): void;
  openOutbox(): void;
  emptyTrash(): void;
  close(): void;
}

/**
 * The warning exists only on the irreversible kind, so `kind` has to be checked before it is read.
 */
export type CommandReversibility = { kind: 'reversible' } | { kind: 'irreversible'; warning: string };

export const REVERSIBLE: CommandReversibility = { kind: 'reversible' };

export interface CommandDef {
  id: string;
  title: string;
  subtitle?: string;
  /** "icon:" and the name of an icon, or a short text. */
  glyph: `icon:${IconName}` | (string & {});
  /**
   * Must be in lower case: `scoreCommand` lowers the typed text and the title but not these, so a
   * keyword with a capital could not be matched by that letter.
   */
  keywords?: readonly string[];
  reversibility: CommandReversibility;
  /** Follows "Tavren will ". */
  intent: string;
  run(context: CommandContext): void;
  group: 'Navigate' | 'Compose' | 'View' | 'Appearance' | 'Danger zone';
}

export interface CommandAvailability {
  hasAccount: boolean;
  /** Of the active account. */
  hasTrashFolder: boolean;
}

export interface BuildCommandsOptions {
  platform?: string;
}

/**
 * Without an availability no command is held back. Only emptying the Trash depends on it; whether
 * the window can do the others is decided by `isPossible`.
 */
export function buildCommands(
  availability?: CommandAvailability,
  { platform = rendererPlatform() ?? undefined }: BuildCommandsOptions = {},
): CommandDef[] {
  const mod = modKey(platform);
  // Wraps an action so that the bar closes after it. `close` runs second, so an action that throws
  // leaves the bar open.
  const then = (act: (context: CommandContext) => void) => (context: CommandContext) => {
    act(context);
    context.close();
  };
  // What the four views share. Each entry spreads it first and adds its own title, glyph, keywords
  // and intent. The id must keep the form `view.` and the name, because `isPossible` reads the
  // view back out of it. On Linux the classic view gets "Ctrl+2" as its subtitle.
  const view = (name: CommandView) => ({
    id: `view.${name}`,
    subtitle: mod + VIEW_KEYS[name].toUpperCase(),
    reversibility: REVERSIBLE,
    run: then(({ setView }) => setView(name)),
    group: 'Navigate' as const,
  });
  // The order matters: it is the one shown for an empty query, and it decides between commands
  // with equal scores.
  const commands: CommandDef[] = [
    {
      id: 'compose.new',
      title: 'Compose new message',
      glyph: 'icon:compose',
      keywords: ['mail', 'write', 'draft', 'email'],
      reversibility: REVERSIBLE,
      intent: 'open an empty draft',
      run: then(({ composeNew }) => composeNew()),
      group: 'Compose',
    },
    {
      ...view('cockpit'),
      title: 'Open Digest',
      glyph: 'icon:digest',
      keywords: ['brief', 'today', 'summary'],
      intent: 'open the Digest',
    },
    {
      ...view('classic'),
      title: 'Go to Mail',
      glyph: 'icon:mail',
      keywords: ['inbox', 'mailbox', 'list'],
      intent: 'show your mail',
    },
    {
      ...view('conversation'),
      title: 'Open Assistant',
      glyph: 'icon:assistant',
      keywords: ['tavren', 'ask', 'chat'],
      intent: 'open the assistant',
    },
    {
      ...view('calendar'),
      title: 'Open Calendar',
      glyph: 'icon:calendar',
      keywords: ['events', 'meetings', 'agenda'],
      intent: 'open the calendar',
    },
    {
      id: 'appearance.theme',
      title: 'Switch theme',
      glyph: 'icon:appearance',
      keywords: ['dark', 'light', 'colours', 'colors', 'appearance'],
      reversibility: REVERSIBLE,
      intent: 'switch to the next theme',
      run: then(({ cycleTheme }) => cycleTheme()),
      group: 'Appearance',
    },
    {
      id: 'appearance.density',
      title: 'Switch list density',
      glyph: 'icon:list',
      keywords: ['compact', 'comfortable', 'rows', 'spacing'],
      reversibility: REVERSIBLE,
      intent: 'switch between comfortable and compact lists',
      run: then(({ toggleDensity }) => toggleDensity()),
      group: 'Appearance',
    },
    {
      id: 'app.settings',
      title: 'Open Settings',
      glyph: 'icon:settings',
      keywords: ['preferences', 'options'],
      reversibility: REVERSIBLE,
      intent: 'open Settings',
      run: then(({ openSettings }) => openSettings()),
      group: 'Navigate',
    },
    {
      id: 'app.outbox',
      title: 'Open Outbox',
      glyph: 'icon:outbox',
      keywords: ['waiting', 'unsent', 'queue'],
      reversibility: REVERSIBLE,
      intent: 'show what waits to be sent',
      run: then(({ openOutbox }) => openOutbox()),
      group: 'Navigate',
    },
    {
      id: 'mail.emptyTrash',
      title: 'Empty trash',
      glyph: 'icon:trash',
      keywords: ['delete', 'bin', 'clear'],
      reversibility: {
        kind: 'irreversible',
        warning: 'This permanently deletes everything in Trash, here and on the mail server. It can’t be undone.',
      },
      intent: 'ask before it empties the Trash',
      run: then(({ emptyTrash }) => emptyTrash()),
      group: 'Danger zone',
    },
  ];
  // Given an availability, both the account and the folder are needed: an account without a Trash
  // folder loses the command, and so does a folder without an account.
  const canEmptyTrash = !availability || (availability.hasAccount && availability.hasTrashFolder);
  return canEmptyTrash ? commands : commands.filter(({ id }) => id !== 'mail.emptyTrash');
}

/** What the window around the bar can do. What it lacks is left out, and so are the commands that need it. */
export interface CommandHost extends Partial<Omit<CommandContext, 'close' | 'emptyTrash'>> {
  /** Where `setView` leads; everywhere without it. */
  views?: readonly CommandView[];
  /** Acts on the whole conversation of the selected message, with a way back. Without it on the message alone. */
  changeThread?(threadId: string, action: MailActionId, details?: ActionDetails): void;
}

/**
 * Ties command ids to the host member they call. A new command that needs an optional member has
 * to be entered here, or it would be offered where the host lacks that member. Views are missing
 * because `isPossible` handles them by their prefix.
 */
const NEEDED_ACTION: Record<string, keyof CommandHost> = {
  'compose.new': 'composeNew',
  'appearance.theme': 'cycleTheme',
  'appearance.density': 'toggleDensity',
  'app.settings': 'openSettings',
  'app.outbox': 'openOutbox',
};

/**
 * A view needs `setView` and, where the host lists its views, a place in that list. An id with no
 * entry in `NEEDED_ACTION`, such as `mail.emptyTrash`, counts as possible.
 */
export function isPossible({ id }: CommandDef, host: CommandHost): boolean {
  const view = /^view\.(.*)$/.exec(id)?.[1];
  if (view) return host.setView !== undefined && (!host.views || host.views.includes(view as CommandView));
  const action = NEEDED_ACTION[id];
  return !action || host[action] !== undefined;
}

/** What a command scores whose title has a word that begins with each of the typed ones. */
export const NAMED_SCORE = 3;

/** 0 for no match, 1 for one in the keywords alone, more for one in the title. */
export function scoreCommand({ title, keywords = [] }: CommandDef, query: string): number {
  // `filter(Boolean)` drops the empty pieces that spaces at either end leave behind. A blank query
  // leaves no parts at all, and `every` on an empty list is true, so it gets the full score.
  const typed = query.toLowerCase().split(/\s+/).filter(Boolean);
  const name = title.toLowerCase();
  const words = name.split(' ');
  // The parts may begin different words in any order: "mail go" names "Go to Mail".
  if (typed.every((part) => words.some((word) => word.startsWith(part)))) return NAMED_SCORE;
  // Here a part may lie anywhere in the title: "ail" is inside "go to mail" and scores 2.
  if (typed.every((part) => name.includes(part))) return 2;
  // The title counts here too, so parts may be spread over both: for "digest brief" the first is
  // in the title "Open Digest" and the second among its keywords, which scores 1. One part found
  // nowhere makes it 0.
  return typed.every((part) => [name, ...keywords].some((word) => word.includes(part))) ? 1 : 0;
}

/**
 * Returns a new array in either case, so the caller's list stays as it was. The sort is stable,
 * which keeps commands with the same score in the order they were built.
 */
export function filterCommands(commands: readonly CommandDef[], query: string): CommandDef[] {
  if (query.trim() === '') return [...commands];
  return commands
    .map((command) => ({ command, score: scoreCommand(command, query) }))
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score)
    .map(({ command }) => command);
}
