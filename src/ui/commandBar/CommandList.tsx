/** What the command bar lists: commands, the mail that was found, and the next steps with what was typed. */
import { Command } from 'cmdk';
import { useMemo } from 'react';
import type { ThreadHeader } from '../../engine/mail.ts';
import { isSearching, PREFIXES, shouldOfferAskTavren, type ParsedInput } from './commandInput.ts';
import { ChoiceRow, CommandRow, ThreadResultRow } from './CommandRows.tsx';
import type { CommandDef } from './commands.ts';
import { InterpretedThreads } from './InterpretArea.tsx';
import { foundHeader } from './mailboxSearch.ts';
import { SEARCH_ALL_VALUE, type Found } from './paletteSearch.ts';
import type { Suggestions } from './suggestions.ts';
import { typedWords } from './threadResults.ts';

export interface CommandListProps {
  parsed: ParsedInput;
  suggestions: Suggestions;
  found: Found;
  /**
   * Empty unless the assistant's latest answer is a list of threads. The ids may belong to threads
   * that headerOf does not know.
   */
  interpretedIds: readonly string[];
  /**
   * False where the window has no askTavren, and then the row for it is left out, since choosing
   * it would call something that is not there.
   */
  canAsk: boolean;
  headerOf(threadId: string): ThreadHeader | undefined;
  onCommand(command: CommandDef): void;
  onOpenThread(threadId: string): void;
  onSearchAll(): void;
  onAsk(): void;
}

/**
 * The order of the rows is fixed: first suggestions, mail, searching all mail, asking the
 * assistant, last suggestions, and the threads from its answer. Arrow keys follow this order, so
 * moving a block changes what they reach next.
 */
export function CommandList(props: CommandListProps) {
  const { parsed, suggestions, interpretedIds, canAsk, headerOf, onCommand, onOpenThread } = props;
  // Trimmed for the labels and for the check whether there is anything to find; a lone space shows
  // no mail group. The callbacks get no query, as the panel uses its own.
  const query = parsed.query.trim();
  const rowsOf = (commands: readonly CommandDef[]) =>
    commands.map((command) => <CommandRow key={command.id} command={command} onChoose={onCommand} />);
  // Help takes the place of the whole list, so Enter has no row to choose while it is shown.
  if (parsed.mode === 'help') return <Help />;
  // A press of the mouse in the list would take the focus from the input, so its default is
  // prevented; the click still arrives. Headings appear only on the launchpad, where the groups
  // stand in the order in which their first command comes.
  return (
    <Command.List label="Results" className="command-list" onMouseDown={(event) => event.preventDefault()}>
      {parsed.isLaunchpad
        ? [...Map.groupBy(suggestions.first, ({ group }) => group)].map(([group, commands]) => (
            <Command.Group key={group} heading={group}>
              {rowsOf(commands)}
            </Command.Group>
          ))
        : rowsOf(suggestions.first)}
      {isSearching(parsed) && query !== '' && <FoundMail {...props} />}
      {parsed.mode === 'search' && (
        <ChoiceRow value={SEARCH_ALL_VALUE} glyph="icon:search" onChoose={props.onSearchAll}>
          {`Search all mail for "${query}"`}
        </ChoiceRow>
      )}
      {canAsk && shouldOfferAskTavren(parsed) && (
        <ChoiceRow value="ask-tavren" glyph="icon:assistant" onChoose={props.onAsk}>
          {`Ask Tavren: ${query}`}
        </ChoiceRow>
      )}
      {rowsOf(suggestions.last)}
      <InterpretedThreads
        threadIds={interpretedIds}
        subjectOf={(threadId) => headerOf(threadId)?.subject}
        onOpen={onOpenThread}
      />
    </Command.List>
  );
}

function FoundMail({ parsed, found, headerOf, onOpenThread }: CommandListProps) {
  // The panel keeps the same parsed object until the text changes, so the words are worked out
  // once per text and not on each move of the highlight.
  const words = useMemo(() => typedWords(parsed), [parsed]);
  // The date is taken from the header that the search found, then from the loaded ones, and is
  // undefined if neither has it. An empty result says "Searching…" until the search has ended, so
  // that nobody takes a pause for a final answer.
  return (
    <Command.Group heading="Mail" data-search-source={found.source}>
      {found.rows.map((result) => (
        <ThreadResultRow
          key={result.threadId}
          result={result}
          iso={(foundHeader(result.threadId) ?? headerOf(result.threadId))?.last_message_at}
          words={words}
          onOpen={onOpenThread}
        />
      ))}
      {found.rows.length === 0 && (
        <p className="command-none">{found.isSearching ? 'Searching…' : 'No mail was found.'}</p>
      )}
    </Command.Group>
  );
}

/**
 * The entries come from PREFIXES, so a new prefix explains itself here. Plain searching has no
 * sigil and is therefore written out at the end.
 */
function Help() {
  return (
    <section className="command-help" aria-label="Command bar help">
      <h2>What you can type</h2>
      <dl>
        {PREFIXES.map(({ sigil, label, hint }) => (
          <div key={sigil}>
            <dt>
              <kbd>{sigil}</kbd> <span>{label}</span>
            </dt>
            <dd>{hint}</dd>
          </div>
        ))}
        <div>
          <dt>
            <kbd>a</kbd> <span>Search</span>
          </dt>
          <dd>Anything else looks through your mail, also with from:, is:unread or has:attachment</dd>
        </div>
      </dl>
    </section>
  );
}
