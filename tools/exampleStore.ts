/** Small stores for tests: one line a conversation. */
// oxlint-disable-next-line import/default -- its types hide the default export
import Database from 'better-sqlite3-multiple-ciphers';
import type { EmailAddress } from '../src/engine/mail.ts';
import { createStoreWriter } from './storeWriter.ts';

export interface ExampleThread {
  id: string;
  folders?: string[];
  accountId?: string;
  /** A later minute is newer. */
  minute?: number;
  subject?: string;
  from?: Partial<EmailAddress>;
  messages?: number;
  isUnread?: boolean;
  isStarred?: boolean;
}

export const EXAMPLE_ACCOUNT = 'acc:ada@mail.example';
export const EXAMPLE_START_MS = Date.UTC(2030, 0, 7, 12);

/** Plain SQLite, and still open for what else a test needs in it. Without minutes the first is the newest. */
export function writeExampleStore(path: string, threads: ExampleThread[]): Database.Database {
  const db = new Database(path);
  const writer = createStoreWriter(db);
  threads.forEach((thread, index) => {
    const { id, accountId = EXAMPLE_ACCOUNT, folders = ['inbox'], minute = -index, messages = 1 } = thread;
    const dateMs = EXAMPLE_START_MS + minute * 60_000;
    writer.addThread({
      threadId: id,
      accountId,
      folders,
      subject: thread.subject ?? id,
      messages: Array.from({ length: messages }, (_, nth) => ({
        messageId: `${id}-${nth}`,
        dateMs: dateMs - (messages - 1 - nth) * 1000,
        from: { display_name: null, email: 'bob@mail.example', ...thread.from },
        text: `text of ${id}`,
        html: `<p>${id}</p>`,
        isUnread: thread.isUnread ?? false,
        isStarred: thread.isStarred ?? false,
      })),
    });
  });
  writer.finish();
  return db;
}
