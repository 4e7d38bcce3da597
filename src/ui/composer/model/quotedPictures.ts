/** Takes the pictures of an answered letter along, under names of the new one. Those that are on their way join it later. */
import { isSha256 } from '../../../shared/compose/stagedFiles.ts';
import { replaceContentIds } from '../../../shared/contentIds.ts';
import type { ArrivedFiles, ComposeMode, ComposerDraft, InlinePart, SourceInlineImage } from '../draft.ts';

interface CarriedPictures {
  html: string;
  inlineParts: InlinePart[];
  comingPictures: NonNullable<ComposerDraft['comingPictures']>;
  areSomeMissing: boolean;
}

export function carryPictures(html: string, pictures: readonly SourceInlineImage[], draftId: string): CarriedPictures {
  const bySourceId = new Map(pictures.map((picture) => [picture.cid.toLowerCase(), picture]));
  const newIds = new Map<string, string>();
  const carried: CarriedPictures = { html, inlineParts: [], comingPictures: [], areSomeMissing: false };
  carried.html = replaceContentIds(html, (sourceId) => {
    const key = sourceId.toLowerCase();
    const known = newIds.get(key);
    if (known) return known;
    const picture = bySourceId.get(key);
    const cid = `tn-quote-${newIds.size + 1}.${draftId}@tavren-mail`;
    const part = picture && partOf(picture, cid);
    if (part) carried.inlineParts.push(part);
    else if (picture?.isComing) carried.comingPictures.push({ cid, sourceCid: picture.cid });
    else {
      carried.areSomeMissing = true;
      return undefined;
    }
    newIds.set(key, cid);
    return cid;
  });
  return carried;
}

function partOf({ mime, filename, sha256, sizeBytes = 0 }: SourceInlineImage, cid: string): InlinePart | undefined {
  return isSha256(sha256) && sizeBytes > 0 ? { cid, mime, sizeBytes, sha256, filename } : undefined;
}

/** The draft with what has arrived. What has not is told of. */
export function joinArrived(draft: ComposerDraft, arrived: ArrivedFiles): ComposerDraft {
  const { comingPictures = [], ...rest } = draft;
  const parts = comingPictures.flatMap(({ cid, sourceCid }) => {
    const picture = arrived.pictures.find((one) => one.cid === sourceCid);
    return (picture && partOf(picture, cid)) ?? [];
  });
  const inlineParts = [...(draft.inlineParts ?? []), ...parts];
  const areSomeMissing = arrived.areSomeMissing || parts.length < comingPictures.length;
  return {
    ...rest,
    attachments: [...draft.attachments, ...arrived.attachments],
    ...(inlineParts.length > 0 && { inlineParts }),
    mode: areSomeMissing ? withOmission(draft.mode) : draft.mode,
  };
}

export const withOmission = (mode: ComposeMode): ComposeMode =>
  mode.kind === 'reply' || mode.kind === 'forward'
    ? { ...mode, source: { ...mode.source, originalAttachmentsOmitted: true } }
    : mode;
