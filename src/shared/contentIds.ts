/** Finds the parts of its own message that a letter shows, most of them pictures: "cid:" and the part's Content-ID. */
import { decodeAttrEntities } from './escapeHtml.ts';

/** In quotes a name may hold anything else. */
const CID_REFERENCE = /"\s*cid:([^"]*)"|'\s*cid:([^']*)'|cid:((?:[^\s"'()<>&]|&amp;)+)/gi;

export const bareContentId = (contentId: string): string => contentId.trim().replace(/^<|>$/g, '');

export function decodeContentId(written: string): string {
  const text = decodeAttrEntities(written).trim();
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Bare and in lower case. */
export const referencedContentIds = (html: string | null): ReadonlySet<string> =>
  new Set(
    Array.from(html?.matchAll(CID_REFERENCE) ?? [], ([, quoted, singleQuoted, bare]) =>
      decodeContentId(quoted ?? singleQuoted ?? bare!).toLowerCase(),
    ),
  );

export const isReferenced = (contentId: string | null, references: ReadonlySet<string>): boolean =>
  contentId !== null && contentId.trim() !== '' && references.has(bareContentId(contentId).toLowerCase());

/** Undefined leaves a reference as it is. */
export const replaceContentIds = (html: string, change: (contentId: string) => string | undefined): string =>
  html.replace(CID_REFERENCE, (reference: string, quoted?: string, singleQuoted?: string, bare?: string) => {
    const written = (quoted ?? singleQuoted ?? bare)!;
    const next = change(decodeContentId(written));
    if (next === undefined) return reference;
    const at = reference.toLowerCase().indexOf('cid:') + 'cid:'.length;
    return reference.slice(0, at) + next + reference.slice(at + written.length);
  });
