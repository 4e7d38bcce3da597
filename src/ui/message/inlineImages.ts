/** Puts the pictures that came with a letter into it. */
import { decodeContentId, isReferenced, referencedContentIds } from '../../shared/contentIds.ts';
import type { ReaderInlineAttachment, ReaderMessageVM } from './viewModels.ts';

export type CidState = 'loading' | 'ready' | 'failed' | undefined;

/** A part that the letter does not show is a file like any other. */
export function unshownInlineParts({ bodyHtml, inlineAttachments }: ReaderMessageVM): ReaderInlineAttachment[] {
  if (inlineAttachments.length === 0) return [];
  const shown = referencedContentIds(bodyHtml);
  return inlineAttachments.filter(({ contentId }) => !isReferenced(contentId, shown));
}

const UNAVAILABLE =
  'data:image/svg+xml;utf8,' +
  encodeURIComponent(
    '<svg xmlns="http://www.w3.org/2000/svg" width="200" height="40"><rect width="200" height="40" rx="4" fill="#888" fill-opacity=".16"/>' +
      '<text x="100" y="24" text-anchor="middle" font-family="system-ui,sans-serif" font-size="12" fill="#888">Inline image unavailable</text></svg>',
  );
const MISSING_PIXEL = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';

export interface CidResolver {
  resolve(contentId: string): string | null;
  state(contentId: string): CidState;
}

const SOURCE = /(\ssrc="\s*)cid:([^"]*)/gi;
const BACKGROUND = /(\sbackground="\s*|url\((?:&quot;|["'])?)cid:((?<=="\s*cid:)[^"]*|(?:(?!&quot;)[^"')])*)/gi;

/** No reference of this kind reaches the frame: each becomes a picture, a box, or a note that there is none. */
export const withInlineImages = (html: string, resolver: CidResolver): string =>
  withInlineSources(withInlineBackgrounds(html, resolver), resolver);

export const withInlineBackgrounds = (html: string, { resolve }: CidResolver): string =>
  html.replace(BACKGROUND, (_, before: string, id: string) => before + (resolve(decodeContentId(id)) ?? MISSING_PIXEL));

/** What is missing keeps its name, under which it can still arrive. */
export const withInlineSources = (html: string, { resolve, state }: CidResolver): string =>
  html.replace(SOURCE, (_, before: string, id: string) => {
    const contentId = decodeContentId(id);
    const picture = resolve(contentId);
    if (picture) return before + picture;
    const known = state(contentId);
    return known === 'loading' || known === 'failed'
      ? ` data-tavren-cid="${id}" data-tavren-cid-ph="${known}"${before}${MISSING_PIXEL}`
      : ` data-tavren-cid="${id}"${before}${UNAVAILABLE}`;
  });
