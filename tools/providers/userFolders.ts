import { existsSync, globSync, readdirSync, readFileSync } from 'node:fs';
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

/** The Message-ID of each copy of a letter that a user has, folder after folder, read from the mail server's disk. */
export function messageIds(mail: MailServer, address: string): string[] {
  const home = join(mail.folder, 'mail', address.split('@')[0]!);
  const files = globSync('{.,.*}/{cur,new}/*', { cwd: home }).toSorted();
  return files.flatMap((file) => {
    const source = readFileSync(join(home, file), 'latin1');
    const id = /^Message-ID:\s*(<[^>]*>)/im.exec(source.slice(0, source.search(/\r?\n\r?\n/)))?.[1];
    return id ? [id] : [];
  });
}
