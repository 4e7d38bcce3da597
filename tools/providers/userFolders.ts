import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { MailServer } from '../mailServer.ts';

const SPECIAL = new Set(['.Drafts', '.Sent', '.Archive', '.Trash', '.Junk']);
const decoded = (name: string) =>
  name.replace(/&([^-]*)-/g, (_, coded: string) =>
    coded ? Buffer.from(coded.replaceAll(',', '/'), 'base64').swap16().toString('utf16le') : '&',
  );

/** The folders that a user has made, as "Work/Invoices", read from the mail server's disk. */
export function userFolders(mail: MailServer, address: string): string[] {
  const home = join(mail.folder, 'mail', address.split('@')[0]!);
  const names = existsSync(home) ? readdirSync(home) : [];
  return names
    .filter((name) => name.startsWith('.') && !SPECIAL.has(name))
    .map((name) => decoded(name.slice(1).replaceAll('.', '/')))
    .toSorted();
}
