/** Names of drafts. */

/** Such an id can stand in a header and be given to the mail engine. */
const DRAFT_ID = /^[A-Za-z0-9_.+:-]{1,128}$/;

export const isEngineDraftId = (id: unknown): id is string => typeof id === 'string' && DRAFT_ID.test(id);

/** Names a draft among those that nobody may write, because they are being sent. */
export const draftLockKey = (accountId: string, draftId: string): string => `${accountId}\0${draftId}`;

/** By it the answers to one invitation are known, whoever wrote them. */
export const endingOfAnswers = (invitationId: string): string => `.${invitationId.replace(/[^\w+-]/g, '').slice(-80)}`;

/** Of an answer to an invitation, by the Message-ID that it has until it is sent and ever after; undefined for other letters. */
export const draftIdOfAnswer = (messageIdHeader: string | null): string | undefined =>
  /^<([^<>@]+)@tavren-rsvp>$/.exec(messageIdHeader ?? '')?.[1];

/** By its Message-ID, as the composer's letters bear it and those that an agent composed; undefined for other letters. */
export function draftIdIn(messageIdHeader: string | null | undefined): string | undefined {
  const header = messageIdHeader?.trim() ?? '';
  const [, composed, byAgent] = /^<(?:tavren-draft-id\.([^@]+)@[^@]+|([^@]+)@tavren-draft)>$/.exec(header) ?? [];
  return composed ?? byAgent;
}
