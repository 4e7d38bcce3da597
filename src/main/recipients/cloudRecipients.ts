/** Asks the Tavren cloud whom the user may mean. */
import * as z from 'zod';
import type { RecipientSuggestion } from '../../../bridge/contacts.ts';
import { isValidRecipientAddress } from '../../shared/compose/recipientAddress.ts';
import { type PlatformApiClient, rowsIn } from '../auth/platformApiClient.ts';
import { filledText, listOf } from '../channels/schemas.ts';
import { dedupeByEmail, type RecipientSources } from './recipients.ts';

export const RECIPIENTS_PATH = '/api/v1/recipients';

export const buildRecipientQuery = (q: string, limit: number): string =>
  `?${new URLSearchParams({ q, limit: String(limit) })}`;

const textOrNull = filledText.nullable().catch(null);
const PEOPLE = listOf(
  z
    .object({
      email: z.string().refine(isValidRecipientAddress),
      name: textOrNull,
      avatar_url: textOrNull,
      avatarUrl: textOrNull,
      source: z.unknown().optional(),
    })
    .transform(({ email, name, avatar_url, avatarUrl, source }): RecipientSuggestion => ({
      name,
      email,
      avatarUrl: avatar_url ?? avatarUrl,
      source: source === 'recent' ? 'recent' : 'contact',
    })),
);

export function recipientsFromCloud(api: Pick<PlatformApiClient, 'get'>): NonNullable<RecipientSources['readCloud']> {
  return async (q, limit) => {
    const answer = await api.get(RECIPIENTS_PATH + buildRecipientQuery(q, limit));
    if (!answer.ok) return { ok: false, reason: answer.reason };
    const rows = rowsIn(answer.data);
    return rows ? { ok: true, suggestions: dedupeByEmail(PEOPLE.parse(rows)) } : { ok: false, reason: 'bad_response' };
  };
}
