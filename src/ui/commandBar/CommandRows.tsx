/** The rows of the command bar's list. */
import { Command } from 'cmdk';
import type { ReactNode } from 'react';
import { VisuallyHidden } from '../design/VisuallyHidden.tsx';
import { absoluteTimeTitle, relativeTime } from '../message/viewModels.ts';
import { CommandGlyph } from './CommandGlyph.tsx';
import type { CommandDef } from './commands.ts';
import { threadValue } from './paletteSearch.ts';
import type { ThreadResult } from './threadResults.ts';

/**
 * `value` is what cmdk tells items apart by, so it must be unique across the whole list and not
 * only within a group. `detail` is left out when it is empty or missing.
 */
export interface ChoiceRowProps {
  value: string;
  glyph: string;
  children: ReactNode;
  detail?: string;
  isDanger?: boolean;
  onChoose(): void;
}

/**
 * Hyphenated attributes such as `data-interpret-thread` pass the type check undeclared and arrive
 * in `rest`. They are spread first, so `value`, the class and `onSelect` set here win over them.
 */
export function ChoiceRow({ value, glyph, children, detail, isDanger, onChoose, ...rest }: ChoiceRowProps) {
  return (
    <Command.Item {...rest} value={value} className="command-next" data-danger={isDanger} onSelect={onChoose}>
      <CommandGlyph glyph={glyph} />
      <span>{children}</span>
      {detail && <small>{detail}</small>}
    </Command.Item>
  );
}

/**
 * The id serves as the item's value, not the title, so a reworded title doesn't change which item
 * is which.
 */
export function CommandRow({ command, onChoose }: { command: CommandDef; onChoose(command: CommandDef): void }) {
  const { id, title, subtitle, glyph, group } = command;
  return (
    <ChoiceRow
      value={id}
      glyph={glyph}
      detail={subtitle}
      isDanger={group === 'Danger zone'}
      onChoose={() => onChoose(command)}
    >
      {title}
    </ChoiceRow>
  );
}

export interface ThreadResultRowProps {
  result: ThreadResult;
  /** The time of its latest message, where that is known. */
  iso: string | undefined;
  /**
   * Needs exactly one capturing group, around the whole match, because the text is split by it.
   * Null marks nothing.
   */
  words: RegExp | null;
  onOpen(threadId: string): void;
}

/**
 * `time` is the fallback for a result without `iso`; such a row gets neither a tooltip nor a
 * machine-readable date.
 */
export function ThreadResultRow({ result, iso, words, onOpen }: ThreadResultRowProps) {
  const { threadId, sender, subject, snippet, time, unread } = result;
  return (
    <Command.Item
      value={threadValue(threadId)}
      className={`found${unread ? ' found--unread' : ''}`}
      onSelect={() => onOpen(threadId)}
    >
      <i data-unread={unread}>{unread && <VisuallyHidden>Unread</VisuallyHidden>}</i>
      <span dir="auto">
        <Marked text={sender} words={words} />
      </span>
      <p>
        <span dir="auto">
          <Marked text={subject || '(no subject)'} words={words} />
        </span>
        {snippet && (
          <small dir="auto">
            <Marked text={snippet} words={words} />
          </small>
        )}
      </p>
      <time dateTime={iso} title={iso && absoluteTimeTitle(iso)}>
        {iso ? relativeTime(iso) : time}
      </time>
    </Command.Item>
  );
}

function Marked({ text, words }: { text: string; words: RegExp | null }) {
  // Splitting by a pattern with a capturing group keeps the matches between the other parts:
  // "Series B" split by /(ser)/i gives "", "Ser" and "ies B", so the odd index 1 is marked. A
  // match at the very start still leaves an empty part before it, which keeps the count right.
  if (!words) return text;
  // Every second part is one of the words.
  // oxlint-disable-next-line react/no-array-index-key -- the parts of a text have no other name
  return text.split(words).map((part, index) => (index % 2 ? <mark key={index}>{part}</mark> : part));
}
