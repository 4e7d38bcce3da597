/**
 * Finds the exact bytes of a draft that lies here by the copy that shows it, so that it can be opened before the server has
 * it, and without a connection.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { ServerCopy } from '../store/types.ts';
import { versionName } from './drafts.ts';
import { uidOf } from './waitingCopies.ts';

interface HeldDraft {
  draft_id: string;
  sha256: string;
  uploaded_sha256: string | null;
  copies_json: string;
}

export function createHeldDrafts(queue: Database) {
  const held = queue.prepare<[string], HeldDraft>(
    'SELECT draft_id, sha256, uploaded_sha256, copies_json FROM draft WHERE account_id = ? AND sha256 IS NOT NULL',
  );
  const source = queue
    .prepare<[string, string], Buffer>('SELECT rfc822 FROM draft WHERE account_id = ? AND draft_id = ?')
    .pluck();

  function isShownBy(draft: HeldDraft, { path, uidValidity, uid }: ServerCopy): boolean {
    if (draft.sha256 !== draft.uploaded_sha256) return uid === uidOf(versionName(draft));
    const latest = (JSON.parse(draft.copies_json) as ServerCopy[]).at(-1);
    return uid > 0 && uid === latest?.uid && path === latest.path && uidValidity === latest.uidValidity;
  }

  return (accountId: string, copies: readonly ServerCopy[]): Buffer | undefined => {
    const draft = held.all(accountId).find((one) => copies.some((copy) => isShownBy(one, copy)));
    return draft && source.get(accountId, draft.draft_id);
  };
}
