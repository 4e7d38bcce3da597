/** A letter that began with spoken words: it lies in Drafts before anybody opens it. */
import { fieldsOf, isFilledText, textsOf } from '../../../../bridge/values.ts';
import { textToHtml } from '../../../connector/localClaude.ts';
import { BODY_ELEMENTS, sanitizeAllowListedHtml } from '../../../data/render/allowList.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import { beginningOf } from '../../../shared/beginningOf.ts';
import { isEngineDraftId } from '../../../shared/sending/draftIds.ts';
import type { DraftMode } from '../../composer/draft.ts';
import { plainTextOf } from '../../composer/model/plainText.ts';

export interface SpokenLetter {
  to: string[];
  cc?: string[];
  subject: string;
  bodyHtml: string;
}

const VOICE_DRAFT_ID = /^voice-draft-./;
const SUBJECT_MAX = 78;
/** A picture would tell a stranger when the letter is read, or hide what it says from its own writer. */
const WRITTEN = new Set([...BODY_ELEMENTS].filter((name) => name !== 'img'));

export const newVoiceDraftId = (): string => `voice-draft-${crypto.randomUUID()}`;

export interface VoiceDraft {
  accountId: AccountId;
  draftId: string;
  draft: SpokenLetter;
}

/** Null where nobody could save it: without a mailbox, or under an id that is none of a spoken letter. */
export function voiceComposerMode({ accountId, draftId, draft }: VoiceDraft): DraftMode | null {
  if (!accountId.trim() || !VOICE_DRAFT_ID.test(draftId) || !isEngineDraftId(draftId)) return null;
  const { to, cc = [], subject, bodyHtml } = draft;
  const seed = { to, cc, bcc: [], subject, bodyHtml, fromAddress: '', attachments: [], inlineParts: [] };
  return { kind: 'draft', draftId, accountId, seed };
}

/** What a model wrote, made safe like a stranger's letter; undefined where it is none. */
export function letterIn(answer: unknown): SpokenLetter | undefined {
  const { to, subject, bodyHtml } = fieldsOf(fieldsOf(answer)['draft']);
  if (!isFilledText(bodyHtml)) return undefined;
  const safe = sanitizeAllowListedHtml(bodyHtml, WRITTEN);
  if (!plainTextOf(safe).trim()) return undefined;
  return { to: textsOf(to), subject: typeof subject === 'string' ? subject : '', bodyHtml: safe };
}

/** For when nobody else writes the letter. */
export const letterOfWords = (words: string): SpokenLetter => ({
  to: [],
  subject: words.length > SUBJECT_MAX ? `${beginningOf(words, SUBJECT_MAX - 1)}…` : words,
  bodyHtml: textToHtml(words),
});
