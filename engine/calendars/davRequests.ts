/** Asks a calendar server for the properties of its files and folders. */
import { strangeAnswer } from '../server/failures.ts';
import { createMultistatus, type DavResponse } from './multistatus.ts';
import type { Site, SiteAnswer } from './site.ts';

export interface DavFile extends Omit<DavResponse, 'href'> {
  url: string;
}

export interface DavReport {
  /** In pieces, as they arrive. It rejects at the end of an answer that is none, or was cut off. */
  files: AsyncGenerator<DavFile[], void>;
  /** Where the next report goes on, once all files were heard. */
  syncToken(): string | undefined;
}

const NAMESPACES = 'xmlns="DAV:" xmlns:C="urn:ietf:params:xml:ns:caldav" xmlns:S="http://calendarserver.org/ns/"';
const XML = { 'content-type': 'application/xml; charset=utf-8' };

export const escapeXml = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');

function oneSpelling(name: string): string {
  try {
    return encodeURIComponent(decodeURIComponent(name));
  } catch {
    return name;
  }
}

/** What a server calls a file, as one address: which characters it encodes may differ between its answers. */
export function placeOf(href: string, base: string): string | undefined {
  const url = URL.parse(href, base);
  const from = URL.parse(base);
  if (!url || !from) return undefined;
  url.pathname = url.pathname.split('/').map(oneSpelling).join('/');
  // A server behind another one, which speaks TLS for it, may not know that.
  return url.protocol === 'http:' && url.hostname === from.hostname
    ? from.origin + url.pathname + url.search
    : url.href;
}

/** Folders are spelled with and without a slash, and what lies in them is found only with it. */
export const asFolder = (url: string): string => (url.endsWith('/') ? url : `${url}/`);

/** More than anybody has in one folder, and less than the engine has memory for. */
const MOST_FILES = 200_000;

function read(site: Site, answer: SiteAnswer): DavReport {
  const multistatus = createMultistatus();
  const take = (text: string) => {
    try {
      return multistatus.take(text);
    } catch {
      throw strangeAnswer(site.host);
    }
  };
  async function* files(): DavReport['files'] {
    let count = 0;
    for await (const text of answer.text) {
      const heard = take(text).flatMap(({ href, ...rest }) => {
        const url = placeOf(href, answer.url);
        return url === undefined ? [] : [{ ...rest, url }];
      });
      count += heard.length;
      if (count > MOST_FILES) throw strangeAnswer(site.host);
      if (heard.length > 0) yield heard;
    }
    if (!multistatus.isWhole()) throw strangeAnswer(site.host);
  }
  return { files: files(), syncToken: multistatus.syncToken };
}

/** `depth` 0 asks for the folder alone, 1 for what lies in it too. `properties` are empty elements. */
export async function propfind(site: Site, url: string, depth: 0 | 1, properties: string) {
  const answer = await site.ask(url, {
    method: 'PROPFIND',
    headers: { ...XML, depth: String(depth) },
    body: `<?xml version="1.0" encoding="utf-8"?><propfind ${NAMESPACES}><prop>${properties}</prop></propfind>`,
  });
  const files: DavFile[] = [];
  for await (const heard of read(site, answer).files) files.push(...heard);
  // It always tells of the folder itself.
  if (files.length === 0) throw strangeAnswer(site.host);
  return { url: placeOf(answer.url, answer.url)!, headers: answer.headers, files };
}

/** `name` is that of the report, `content` what stands in it. */
export async function report(site: Site, url: string, name: string, content: string): Promise<DavReport> {
  const answer = await site.ask(url, {
    method: 'REPORT',
    headers: { ...XML, depth: name === 'sync-collection' ? '0' : '1' },
    body: `<?xml version="1.0" encoding="utf-8"?><${name} ${NAMESPACES}>${content}</${name}>`,
  });
  return read(site, answer);
}
