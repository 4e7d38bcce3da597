/** Writes the mail of an account, or of one of its folders, from the oldest to the newest into a file. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { EventOf } from '../../src/engine/events.ts';
import type { MessageModel } from '../../src/engine/mail.ts';
import { findInOrder, messageOfRow } from '../store/mailInOrder.ts';
import type { Sql } from '../store/statements.ts';
import { isWhole } from './isWhole.ts';
import { mboxEntry } from './mboxEntry.ts';
import type { NewFile } from './newFile.ts';
import { rebuildMessage } from '../mime/rebuildMessage.ts';

/** So long at most do others wait for the engine. */
const TURN_MS = 10;
const WRITTEN_AT_ONCE_BYTES = 1024 * 1024;

export type ExportProgress = Omit<EventOf<'export_progress'>, 'event' | 'request_id'>;
export type ExportedMailbox = Omit<EventOf<'export_finished'>, 'event' | 'request_id' | 'ok' | 'reason'>;

export interface MailboxFilePorts {
  sql: Sql;
  /** The exact message, where it lies on this computer. */
  sourceOf(message: MessageModel): Buffer | undefined;
  /** Called after each turn. Whatever it throws ends the work. */
  goOn(progress?: ExportProgress): void;
}

export async function writeMailbox(
  file: Pick<NewFile, 'write'>,
  accountId: string,
  folder: string | null,
  { sql, sourceOf, goOn }: MailboxFilePorts,
): Promise<ExportedMailbox> {
  const search = findInOrder(sql, accountId, folder);
  let found = search.next();
  for (; !found.done; found = search.next()) {
    await nextTurn();
    goOn();
  }
  const rows = found.value;
  const written: ExportedMailbox = { messages: 0, bytes_written: 0, bodies_missing: 0 };
  const tell = () =>
    goOn({
      messages_written: written.messages,
      messages_total: rows.length,
      bytes_written: written.bytes_written,
    });
  tell();

  let pieces: Buffer[] = [];
  let waitingBytes = 0;
  let turnEndsMs = performance.now() + TURN_MS;
  for (const row of rows) {
    const message = messageOfRow(sql, accountId, row);
    // It was deleted in between.
    if (!message) continue;
    const source = sourceOf(message);
    if (!source && !isWhole(message)) written.bodies_missing++;
    const entry = mboxEntry(source ?? rebuildMessage(message), message.from.email, Date.parse(message.date));
    const entryBytes = entry.reduce((sum, { length }) => sum + length, 0);
    pieces.push(...entry);
    waitingBytes += entryBytes;
    written.messages++;
    written.bytes_written += entryBytes;

    const isFull = waitingBytes >= WRITTEN_AT_ONCE_BYTES;
    if (!isFull && performance.now() < turnEndsMs) continue;
    if (isFull) {
      await file.write(pieces);
      pieces = [];
      waitingBytes = 0;
    } else await nextTurn();
    tell();
    turnEndsMs = performance.now() + TURN_MS;
  }
  await file.write(pieces);
  tell();
  return written;
}
