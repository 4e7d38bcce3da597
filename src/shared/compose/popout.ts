/** The composer's own window: where its page lies, and what the user reads when it does not open. */
import { isEngineDraftId } from '../sending/draftIds.ts';

/** Tells the application's page to show one draft and nothing else. */
const DRAFT_PARAMETER = 'tavrenComposer';

export const POPOUT_OPEN_FAILED = 'Couldn’t open a composer window — this draft stays here. Nothing was sent.';
export const POPOUT_BAD_ID = 'This draft can’t move to a window of its own. It stays here. Nothing was sent.';
export const POPOUT_NO_SNAPSHOT =
  'This draft couldn’t be handed over to a new window, so it stays here. Nothing was sent.';
export const POPOUT_NO_ACCOUNT = 'This draft has no mailbox to leave from, so it stays here. Nothing was sent.';

/** From the address of the application's page, with whatever that carries. */
export function composerPopoutUrl(pageUrl: string, draftId: string): string | null {
  const url = URL.parse(pageUrl);
  if (!url || !['file:', 'http:', 'https:'].includes(url.protocol) || !isEngineDraftId(draftId)) return null;
  url.searchParams.set(DRAFT_PARAMETER, draftId);
  url.hash = '';
  return url.href;
}

/** Null in every other window. */
export function draftIdFromPopoutUrl(url: string): string | null {
  const draftId = URL.parse(url)?.searchParams.get(DRAFT_PARAMETER);
  return isEngineDraftId(draftId) ? draftId : null;
}
