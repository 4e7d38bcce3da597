/**
 * Drafts whose text a damaged file has lost are written anew from what their folder shows of them. The files that were in
 * them are gone, and the text says so: nobody is to send a letter that lacks them unawares.
 */
import type { MessageModel } from '../../src/engine/mail.ts';
import { rebuildMessage } from '../mime/rebuildMessage.ts';
import { LAST_OWN_UID } from '../store/types.ts';
import type { Engine } from '../types.ts';
import { sha256Hex } from '../system/digest.ts';
import { versionName } from './drafts.ts';
import { draftIdOf } from './draftsFolder.ts';
import { uidOf } from './waitingCopies.ts';

interface ShownDraft {
  accountId: string;
  messageId: string;
  uid: number;
}

/**
 * A shown draft counts as lost when no draft with a text in the queue has a current version of the
 * same number. Each lost one is rebuilt from the store's message and put into the queue with the
 * digest of its new bytes.
 */
export function restoreLostDrafts({ store, database, queue }: Pick<Engine, 'store' | 'database' | 'queue'>): void {
  const kept = queue.prepare<[], { draft_id: string; sha256: string }>(
    'SELECT draft_id, sha256 FROM draft WHERE sha256 IS NOT NULL',
  );
  const known = new Set(kept.all().map((draft) => uidOf(versionName(draft))));
  // Numbers up to `LAST_OWN_UID` belong to copies that only lie here. A draft shown by its server
  // copy has a higher one and is left out.
  const shown = database.prepare<[], ShownDraft>(
    `SELECT message.account_id AS accountId, message_id AS messageId, uid FROM known_copy
     JOIN message ON row_id = message_row WHERE known_copy.is_draft = 1 AND uid <= ${LAST_OWN_UID}`,
  );
  // A row that is already there under the same key wins over the rebuilt text.
  const insert = queue.prepare(
    'INSERT OR IGNORE INTO draft (account_id, draft_id, rfc822, sha256) VALUES (?, ?, ?, ?)',
  );
  for (const { accountId, messageId, uid } of shown.all()) {
    const message = known.has(uid) ? undefined : store.message(messageId);
    if (!message) continue;
    const source = rebuildMessage(withoutFiles(message));
    // Without an id in the header, the number of the copy makes one, so the same copy gets the
    // same id each time.
    const draftId = draftIdOf(message.message_id_header ?? '') ?? `restored${uid}`;
    insert.run(accountId, draftId, source, sha256Hex(source));
  }
}

/**
 * With a file a.pdf, the text "Hi" becomes "[Missing: a.pdf]", a line break and "Hi". A body that
 * is null stays null, so no second form of the letter arises that holds nothing but notes.
 */
function withoutFiles(message: MessageModel): MessageModel {
  const { attachments, inline_attachments: pictures, body_text: text, body_html: html } = message;
  const lines = [...attachments, ...pictures].map(({ filename }) => `[Missing: ${filename}]`);
  // The ampersand has to be replaced first, or the one in "&lt;" would be escaped again: "a<b"
  // would become "a&amp;lt;b".
  const inHtml = lines.map((line) => `<p>${line.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</p>`).join('');
  return {
    ...message,
    attachments: [],
    inline_attachments: [],
    body_text: text === null ? null : [...lines, text].join('\n'),
    body_html: html === null ? null : inHtml + html,
  };
}
