/** One row of recipients: those who are in it, what is being typed, and who may be meant. */
import {
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
  type ClipboardEvent,
  type FocusEvent,
  type KeyboardEvent,
  type ReactNode,
} from 'react';
import type { RecipientSuggestion, RecipientSuggestResult } from '../../../../bridge/contacts.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { moveFocus } from '../../focus.ts';
import type { RecipientChip, RecipientKind } from '../draft.ts';
import { parseRecipients, recipientText } from '../model/recipients.ts';
import { focusChip, RecipientChips } from './RecipientChips.tsx';
import { isUnfinished, meaningInRecipients } from './recipientKeys.ts';
import { SuggestionList } from './SuggestionList.tsx';
import { filterAddressableSuggestions, isNamed, resolveSuggestionForChip, suggestionText } from './suggestions.ts';

export interface RecipientFieldProps {
  kind: RecipientKind;
  label: string;
  chips: readonly RecipientChip[];
  onChange(chips: RecipientChip[]): void;
  /** What is typed and not yet a chip. Its owner keeps it, so that it is never left out. */
  text: string;
  onText(text: string): void;
  isDisabled?: boolean;
  /** The user begins here. */
  isFirst?: boolean;
  /** At the end of the row. The Tab key passes them only on its way back. */
  children?: ReactNode;
  suggest?(typed: string, limit: number): Promise<RecipientSuggestResult>;
}

const ASKS_AFTER_MS = 120;
const SHORTEST_QUESTION = 2;
const MOST_SUGGESTIONS = 6;

const askAddressBook = (q: string, limit: number) => getBridge().live.recipients({ q, limit });

export function RecipientField({
  kind,
  label,
  chips,
  onChange,
  text,
  onText,
  isDisabled = false,
  isFirst = false,
  children,
  suggest = askAddressBook,
}: RecipientFieldProps) {
  const inputRef = useRef<HTMLInputElement>(null);
  const peopleRef = useRef<HTMLDivElement>(null);
  const listId = useId();
  const { offer, ask, find, keep, dismiss } = useSuggestions(suggest);
  const [chosen, setChosen] = useState(-1);
  const [refusal, setRefusal] = useState('');
  /** What a comma has ended, as the last of so many recipients. Of "Doe, Jane" it is only the first half. */
  const [ended, setEnded] = useState(NOTHING_ENDED);
  const surname = chips.length === ended.count ? ended.words : '';
  const isLastOne = (person: Named | undefined) => person !== undefined && isWholeName(person, surname, text);

  useLayoutEffect(() => {
    if (isFirst) moveFocus(inputRef.current);
  }, [isFirst]);

  const absent = (people: readonly RecipientSuggestion[]) => {
    const present = new Set(chips.map(({ email }) => email.toLowerCase()));
    return people.filter((person) => isLastOne(person) || !present.has(person.email.toLowerCase()));
  };
  const suggestions = absent(offer.people);
  const isOpen = suggestions.length > 0 && !isDisabled;
  const highlighted = chosen < 0 && isUnfinished(text) ? 0 : chosen;

  // What is being typed stays in sight however many there are.
  useLayoutEffect(() => {
    const people = peopleRef.current;
    if (people && document.activeElement === inputRef.current) people.scrollTop = people.scrollHeight;
  });

  const settle = () => {
    ask('');
    setChosen(-1);
  };
  /** By key or pointer. The next answer would put somebody else in this place. */
  const highlight = (index: number) => {
    keep();
    setChosen(index);
  };
  const write = (next: string) => {
    setRefusal('');
    setChosen(-1);
    onText(next);
    ask(next, surname);
  };
  const add = (typed: string, others = chips) => {
    if (typed.trim()) onChange([...others, ...parseRecipients(typed)]);
    onText('');
    settle();
  };
  const choose = (suggestion: RecipientSuggestion) => {
    const answer = resolveSuggestionForChip(suggestion);
    if (answer.ok) add(suggestionText(suggestion), isLastOne(suggestion) ? chips.slice(0, -1) : chips);
    else setRefusal(answer.message);
  };
  /** `at` is where it stood when it was asked about. */
  const complete = useEffectEvent((typed: string, before: string, at: number, people: RecipientSuggestion[]) => {
    const index = chips.findLastIndex(({ raw, valid }) => !valid && raw === typed);
    const whole = people.find((person) => isWholeName(person, before, typed));
    const meant = whole ?? absent(people)[0];
    if (!meant || index < 0) return;
    const start = whole && index === at ? index - 1 : index;
    onChange(chips.toSpliced(start, index + 1 - start, ...parseRecipients(suggestionText(meant))));
  });
  /** Whoever has typed no whole address means the first person who is offered for it. */
  const commit = () => {
    const typed = text.trim();
    const isAnswered = offer.question === typed;
    const meant = suggestions[highlighted];
    if (meant && (isAnswered || chosen >= 0)) return choose(meant);
    if (isLastOne(chips.at(-1))) return add('');
    add(text);
    // The key was quicker than the address book.
    if (!isAnswered && isUnfinished(typed)) {
      void find(typed, surname).then((people) => complete(typed, surname, chips.length, people));
    }
  };
  const remove = (index: number) => {
    setEnded(NOTHING_ENDED);
    onChange(chips.toSpliced(index, 1));
  };
  /** Back to what was typed. Whatever stands in the field becomes a recipient first. */
  const edit = (index: number) => {
    setEnded(NOTHING_ENDED);
    onChange([...chips.toSpliced(index, 1), ...parseRecipients(text)]);
    onText(recipientText(chips[index]!));
    settle();
    moveFocus(inputRef.current);
  };

  const press = (event: KeyboardEvent<HTMLInputElement>) => {
    const { selectionStart, selectionEnd } = event.currentTarget;
    const meaning = meaningInRecipients(event, {
      text,
      isCaretAtStart: selectionStart === 0 && selectionEnd === 0,
      hasRecipients: chips.length > 0,
      isOffering: isOpen,
    });
    switch (meaning) {
      case null:
        return;
      case 'add_and_leave':
        return commit();
      case 'next_offer':
        highlight((highlighted + 1) % suggestions.length);
        break;
      case 'offer_before':
        highlight(highlighted <= 0 ? suggestions.length - 1 : highlighted - 1);
        break;
      case 'dismiss_offers':
        dismiss(text);
        // The composer would close as well.
        event.stopPropagation();
        break;
      case 'add_surname':
        setEnded({ words: text.trim(), count: chips.length + 1 });
        commit();
        break;
      case 'add':
        commit();
        break;
      case 'remove_last':
        remove(chips.length - 1);
        break;
      case 'go_to_last':
        focusChip(peopleRef.current, chips.length - 1);
        break;
    }
    event.preventDefault();
  };
  const paste = (event: ClipboardEvent) => {
    const pasted = event.clipboardData.getData('text/plain');
    const people = parseRecipients(pasted);
    if (people.length < 2) return;
    event.preventDefault();
    onChange([...chips, ...people]);
  };
  const leave = ({ currentTarget: row, relatedTarget }: FocusEvent) => {
    const input = inputRef.current;
    // Another window has come to the front, perhaps the one with the address.
    const isOnlyAway = !document.hasFocus() && document.activeElement === input;
    if (isOnlyAway || row.contains(relatedTarget)) return;
    if (text.trim()) add(isLastOne(chips.at(-1)) ? '' : text);
    else settle();
  };

  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- hears when the focus has left all of it
    <div className="recipient-row" role="group" aria-label={`${label} recipients`} data-kind={kind} onBlur={leave}>
      {children && <div className="recipient-end">{children}</div>}
      <label htmlFor={`${listId}-input`}>{label}</label>
      {/* oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions -- a larger place to click */}
      <div
        ref={peopleRef}
        className="recipient-people"
        onClick={({ target, currentTarget }) => target === currentTarget && moveFocus(inputRef.current)}
      >
        <RecipientChips
          chips={chips}
          isDisabled={isDisabled}
          onRemove={remove}
          onEdit={edit}
          onLeave={() => moveFocus(inputRef.current)}
        />
        <input
          ref={inputRef}
          id={`${listId}-input`}
          role="combobox"
          aria-label={label}
          aria-autocomplete="list"
          aria-expanded={isOpen}
          aria-controls={isOpen ? listId : undefined}
          aria-activedescendant={isOpen && highlighted >= 0 ? `${listId}-${highlighted}` : undefined}
          aria-describedby={refusal ? `${listId}-refusal` : undefined}
          autoComplete="off"
          autoCapitalize="off"
          spellCheck={false}
          dir="auto"
          disabled={isDisabled}
          value={text}
          onChange={(event) => write(event.target.value)}
          onKeyDown={press}
          onPaste={paste}
        />
      </div>
      {isOpen && (
        <SuggestionList
          id={listId}
          label={`${label} suggestions`}
          suggestions={suggestions}
          highlighted={highlighted}
          onHighlight={highlight}
          onChoose={choose}
        />
      )}
      {refusal && (
        <p id={`${listId}-refusal`} className="recipient-refusal" role="alert">
          {refusal}
        </p>
      )}
    </div>
  );
}

const NOTHING_ENDED = { words: '', count: 0 };

type Named = Pick<RecipientChip, 'name'> | Pick<RecipientSuggestion, 'name'>;

/** Many are known as "Doe, Jane", and are typed like that. */
const isWholeName = (person: Named, surname: string, typed: string) =>
  surname !== '' && typed.trim() !== '' && isNamed(person, `${surname}, ${typed}`);

interface Offer {
  /** For which text it is. */
  question: string;
  people: RecipientSuggestion[];
}

/** Asks after a pause in typing. Only the answer to the latest question counts. */
function useSuggestions(suggest: NonNullable<RecipientFieldProps['suggest']>) {
  const [offer, setOffer] = useState<Offer>({ question: '', people: [] });
  const asked = useRef({ count: 0, timer: undefined as ReturnType<typeof setTimeout> | undefined });
  useEffect(() => {
    const latest = asked.current;
    return () => {
      clearTimeout(latest.timer);
      latest.count++;
    };
  }, []);

  async function look(question: string): Promise<RecipientSuggestion[]> {
    // Without an address book one can still type.
    const answer = await suggest(question, MOST_SUGGESTIONS).catch(() => null);
    return answer?.ok ? filterAddressableSuggestions(answer.suggestions) : [];
  }
  /** First those whose whole name it is, if it follows a surname. */
  async function find(question: string, surname: string): Promise<RecipientSuggestion[]> {
    if (!surname) return look(question);
    const [family, others] = await Promise.all([look(`${surname}, ${question}`), look(question)]);
    const meant = family.filter((person) => isWholeName(person, surname, question));
    return [...meant, ...others.filter(({ email }) => meant.every((person) => person.email !== email))];
  }
  /** The offer stays as it is until something else is typed. */
  function keep(): void {
    clearTimeout(asked.current.timer);
    asked.current.count++;
  }
  /** Offers nobody for this text. */
  function dismiss(typed: string): void {
    keep();
    setOffer({ question: typed.trim(), people: [] });
  }
  function ask(typed: string, surname = ''): void {
    const question = typed.trim();
    if (question.length < SHORTEST_QUESTION) return dismiss(typed);
    clearTimeout(asked.current.timer);
    const number = ++asked.current.count;
    asked.current.timer = setTimeout(() => {
      void find(question, surname).then((people) => {
        if (number === asked.current.count) setOffer({ question, people });
      });
    }, ASKS_AFTER_MS);
  }
  return { offer, ask, find, keep, dismiss };
}
