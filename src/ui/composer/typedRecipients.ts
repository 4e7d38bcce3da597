/** What was typed into a recipient field and is no recipient yet. It is never left out in silence. */
import type { ComposerDraft, RecipientChip, RecipientKind } from './draft.ts';
import { parseRecipients } from './model/recipients.ts';

export type TypedRecipients = Readonly<Record<RecipientKind, string>>;

export const NOTHING_TYPED: TypedRecipients = { to: '', cc: '', bcc: '' };

/** The same draft when nothing was typed. */
export function withTyped(
  draft: ComposerDraft,
  typed: TypedRecipients,
  isWanted: (chip: RecipientChip) => boolean = () => true,
): ComposerDraft {
  if (Object.values(typed).every((text) => !text.trim())) return draft;
  const chips = (kind: RecipientKind) => [...draft[kind], ...parseRecipients(typed[kind]).filter(isWanted)];
  return { ...draft, to: chips('to'), cc: chips('cc'), bcc: chips('bcc') };
}
