/** Says what a key means in a field of recipients, with what is typed there and who is offered for it. */
import { parseRecipients } from '../model/recipients.ts';

export interface RecipientKey {
  key: string;
  ctrlKey: boolean;
  metaKey: boolean;
  altKey: boolean;
}

export interface TypedPlace {
  text: string;
  /** Before all that is typed, with nothing marked. */
  isCaretAtStart: boolean;
  hasRecipients: boolean;
  isOffering: boolean;
}

export type RecipientKeyMeaning =
  | 'next_offer'
  | 'offer_before'
  | 'dismiss_offers'
  | 'add'
  /** As the first half of "Doe, Jane", which may go on. */
  | 'add_surname'
  /** And on to the next field. */
  | 'add_and_leave'
  | 'remove_last'
  | 'go_to_last';

const IN_OFFERS: Partial<Record<string, RecipientKeyMeaning>> = {
  ArrowDown: 'next_offer',
  ArrowUp: 'offer_before',
  Escape: 'dismiss_offers',
};

export function meaningInRecipients(press: RecipientKey, place: TypedPlace): RecipientKeyMeaning | null {
  const { key, ctrlKey, metaKey, altKey } = press;
  const { text, isCaretAtStart, hasRecipients, isOffering } = place;
  if (ctrlKey || metaKey || altKey) return null;
  const inOffers = isOffering && IN_OFFERS[key];
  if (inOffers) return inOffers;
  switch (key) {
    case 'Enter':
      return 'add';
    case ',':
    case ';':
      if (isInQuotes(text)) return null;
      return key === ',' && isUnfinished(text) ? 'add_surname' : 'add';
    case 'Tab':
      return 'add_and_leave';
    case 'Backspace':
      return text === '' && hasRecipients ? 'remove_last' : null;
    case 'ArrowLeft':
      return isCaretAtStart && hasRecipients ? 'go_to_last' : null;
    default:
      return null;
  }
}

/** A comma within a quoted name belongs to the name. */
const isInQuotes = (text: string) => (text.match(/"/g)?.length ?? 0) % 2 === 1;

/** No address yet, but perhaps the beginning of one, or of a name. */
export function isUnfinished(text: string): boolean {
  const [first, second] = parseRecipients(text);
  return first !== undefined && !first.valid && second === undefined;
}
