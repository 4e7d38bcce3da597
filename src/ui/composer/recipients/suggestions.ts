/** People of the address book as they are offered for a letter. Whoever has no address is never offered and never chosen. */
import type { RecipientSuggestion } from '../../../../bridge/contacts.ts';
import { foldedWords } from '../../../engine/contactWords.ts';
import { quotedName } from '../../../pim/addresses.ts';
import { isValidRecipientAddress } from '../../../shared/compose/recipientAddress.ts';

type NamedAddress = Pick<RecipientSuggestion, 'name' | 'email'>;

export const filterAddressableSuggestions = <Suggestion extends Pick<RecipientSuggestion, 'email'>>(
  suggestions: readonly Suggestion[],
): Suggestion[] => suggestions.filter(({ email }) => isValidRecipientAddress(email ?? ''));

export function noEmailAddressMessage({ name, email }: NamedAddress): string {
  const who = name?.trim() || email?.trim() || 'This contact';
  return `${who} has no email address`;
}

export const resolveSuggestionForChip = (suggestion: NamedAddress): { ok: true } | { ok: false; message: string } =>
  isValidRecipientAddress(suggestion.email ?? '')
    ? { ok: true }
    : { ok: false, message: noEmailAddressMessage(suggestion) };

export const isNamed = ({ name }: { name?: string | null | undefined }, beginning: string): boolean =>
  foldedWords([name]).startsWith(foldedWords([beginning]));

/** As one would type it, so that it is read as one person. */
export function suggestionText({ name, email }: NamedAddress): string {
  const shown = name?.trim();
  if (!shown || shown === email) return email;
  return `${/[()<>[\]:;@\\,"]/.test(shown) ? quotedName(shown) : shown} <${email}>`;
}
