/** The commands that go with what was typed: those before the mail that was found, and those after it. */
import { isSearching, type ParsedInput } from './commandInput.ts';
import { MAIL_ACTIONS } from '../mailbox/triage/mailActions.ts';
import { filterCommands, NAMED_SCORE, scoreCommand, type CommandDef } from './commands.ts';
import {
  interpretLocalMailAction,
  LOCAL_ACTIONS,
  type LocalActionTarget,
  type LocalMailAction,
} from './localActions.ts';

export interface Suggestions {
  first: readonly CommandDef[];
  last: readonly CommandDef[];
}

export interface SelectedMessage {
  selection: LocalActionTarget | null;
  run(action: LocalMailAction): void;
}

const MOST_BESIDE_MAIL = 3;
/** Shorter texts begin too many words. */
const LEAST_TYPED = 3;

function localCommand(action: LocalMailAction, run: SelectedMessage['run']): CommandDef {
  const { title, action: mailAction } = LOCAL_ACTIONS[action.kind];
  return {
    id: `local.${action.kind}`,
    title,
    subtitle: action.target.subject || undefined,
    glyph: `icon:${MAIL_ACTIONS[mailAction].icon}`,
    reversibility: action.reversibility,
    intent: title.charAt(0).toLowerCase() + title.slice(1),
    run: () => run(action),
    group: 'Navigate',
  };
}

export function suggestCommands(
  parsed: ParsedInput,
  commands: readonly CommandDef[],
  { selection, run }: SelectedMessage,
): Suggestions {
  const { mode, query } = parsed;
  if (mode !== 'search')
    return { first: isSearching(parsed) || mode === 'help' ? [] : filterCommands(commands, query), last: [] };

  const action = interpretLocalMailAction(query, selection);
  const local = action ? [localCommand(action, run)] : [];
  const named = query.trim().length < LEAST_TYPED ? [] : filterCommands(commands, query).slice(0, MOST_BESIDE_MAIL);
  const isNamed = (command: CommandDef) => scoreCommand(command, query) >= NAMED_SCORE;
  // "archive this" is meant for the open message; "archive" may be looked for.
  const isAboutSelection = /\b(this|it)\b/i.test(query);
  return {
    first: [...(isAboutSelection ? local : []), ...named.filter(isNamed)],
    last: [...(isAboutSelection ? [] : local), ...named.filter((command) => !isNamed(command))],
  };
}
