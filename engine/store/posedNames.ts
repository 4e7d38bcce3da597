/** An earlier version learned whatever a sender called themselves, also by somebody else's address. */
import { isSpoofedDisplayName } from '../../src/data/render/senderSignals.ts';
import { foldedWords } from '../../src/engine/contactWords.ts';
import { readInOrder } from '../../src/shared/readInOrder.ts';
import { IS_MORE_THAN_LEARNED } from './contacts.ts';
import type { KeyedDatabase } from './open.ts';

/**
 * Takes back the names that rows outside IS_MORE_THAN_LEARNED hold by mistake, judging each name
 * against the first address of its row. A cleared row has no name and is not selected again, so a
 * repeated run passes over it.
 */
export function unlearnPosedNames(db: KeyedDatabase): void {
  const learned = db
    .prepare(
      `SELECT account_id, contact_id, display_name AS name, details_json ->> '$.emails[0]' AS email FROM contact
       WHERE display_name IS NOT NULL AND NOT ${IS_MORE_THAN_LEARNED}`,
    )
    .all() as { account_id: string; contact_id: string; name: string; email: string }[];
  // The words column is rewritten from the address in the same statement, so that it does not keep
  // the name.
  const unlearn = db.prepare(
    'UPDATE contact SET display_name = NULL, words = ? WHERE account_id = ? AND contact_id = ?',
  );
  for (const { account_id: accountId, contact_id: contactId, name, email } of learned) {
    if (isSpoofedDisplayName(readInOrder(name), email)) unlearn.run(foldedWords([email]), accountId, contactId);
  }
}
