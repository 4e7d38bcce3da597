/** What a window shows until its page has painted. A token in its address tells the windows apart while they open. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

export interface StartLook {
  title: string;
  backgroundColor: string;
}

function htmlOf({ title, backgroundColor }: StartLook): string {
  const escape = (text: string) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);
  return `<title>${escape(title)}</title><body bgcolor="${escape(backgroundColor)}">`;
}

/** For the browser all of them are one application, whose name ends before the "?": it keeps a place for each name. */
export function startPage(token: string, look: StartLook): string {
  return `data:text/html;charset=utf-8,%3C!--?${encodeURIComponent(`${token}-->${htmlOf(look)}`)}`;
}

/**
 * The same from a file, for windows whose page comes from a file: within one origin the browser keeps the old picture
 * until the new one is there, and shows no white window in between.
 */
export function startFile(folder: string, token: string, look: StartLook): string {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const file = join(folder, 'start.html');
  writeFileSync(file, htmlOf(look), { mode: 0o600 });
  return `${pathToFileURL(file).href}?start=${token}`;
}

/**
 * For a window that stays in the empty document with which it begins: the browser can show nothing of what lies there.
 * A window may have the keyboard before its first page is there, and between two documents keys get lost.
 */
export const noPage = (token: string): string =>
  `data:application/octet-stream;charset=utf-8,%3C!--?${encodeURIComponent(`${token}-->`)}`;

/** Undefined for every other address. */
export function startTokenOf(url: string): string | undefined {
  return /^(?:data:(?:text\/html|application\/octet-stream);charset=utf-8,(?:%3C|<)!--\?|file:.*\/start\.html\?start=)([\w-]+?)(?:--|$)/i.exec(
    url,
  )?.[1];
}
