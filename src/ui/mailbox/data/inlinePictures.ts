/** Gets the pictures that came inside the letters of a conversation, from the mail engine. */
import type { AttachmentContentRequest, AttachmentContentResult } from '../../../../bridge/attachments.ts';
import { safeCidDataUri } from '../../../data/render/messageRenderer.ts';
import { failureKind } from '../../../engine/failures.ts';
import { createStore } from '../../createStore.ts';
import { bareContentId, isReferenced, referencedContentIds } from '../../../shared/contentIds.ts';
import type { CidState } from '../../message/inlineImages.ts';
import { createRecentPictures, type RecentPictures } from '../../message/recentPictures.ts';
import type { ReaderMessageVM } from '../../message/viewModels.ts';
import type { IsStillThere } from '../../place.ts';

const LARGEST_BYTES = 10 * 1024 * 1024;

type Picture =
  | { state: 'loading' }
  | { state: 'ready'; dataUri: string }
  | { state: 'failed'; part: AttachmentContentRequest; isOffline: boolean };
type Pictures = ReadonlyMap<string, Picture>;

const always = () => true;

export function createInlinePictures(
  fetchContent: (request: AttachmentContentRequest) => Promise<AttachmentContentResult>,
  recent: RecentPictures = createRecentPictures(),
) {
  const { snapshot, subscribe, set } = createStore<Pictures>(new Map());
  const keyOf = (message: ReaderMessageVM, contentId: string) =>
    JSON.stringify([message.accountId, message.messageId, bareContentId(contentId).toLowerCase()]);
  const put = (pictures: [key: string, picture: Picture][]) => {
    if (pictures.length > 0) set(new Map([...snapshot(), ...pictures]));
  };

  async function fetchAll(parts: ReadonlyMap<string, AttachmentContentRequest>, isWanted: IsStillThere) {
    put(Array.from(parts.keys(), (key) => [key, { state: 'loading' }]));
    for (const [key, part] of parts) {
      if (!isWanted()) return;
      const answer = await fetchContent(part).catch(() => ({ ok: false, reason: '' }) as const);
      const dataUri = answer.ok ? safeCidDataUri(part.mime ?? '', answer.contentBase64) : null;
      if (dataUri) recent.put(key, dataUri);
      const isOffline = !answer.ok && failureKind(answer.reason) === 'offline';
      put([[key, dataUri ? { state: 'ready', dataUri } : { state: 'failed', part, isOffline }]]);
    }
  }

  return {
    snapshot,
    subscribe,

    /** Those that nobody has asked for yet. */
    async load(message: ReaderMessageVM, isWanted: IsStillThere = always): Promise<void> {
      const { accountId, messageId } = message;
      const shown = referencedContentIds(message.bodyHtml);
      const known: [string, Picture][] = [];
      const parts = new Map<string, AttachmentContentRequest>();
      for (const { id: attachmentId, name: filename, mime, contentId } of message.inlineAttachments) {
        const key = keyOf(message, contentId ?? '');
        if (!isReferenced(contentId, shown) || snapshot().has(key)) continue;
        const dataUri = recent.get(key);
        if (dataUri) known.push([key, { state: 'ready', dataUri }]);
        else parts.set(key, { accountId, messageId, attachmentId, filename, mime, maxBytes: LARGEST_BYTES });
      }
      put(known);
      await fetchAll(parts, isWanted);
    },

    async retry(isWanted: IsStillThere = always): Promise<void> {
      const failed = [...snapshot()].flatMap(([key, picture]) =>
        picture.state === 'failed' ? [[key, picture.part] as const] : [],
      );
      await fetchAll(new Map(failed), isWanted);
    },

    resolve(pictures: Pictures, contentId: string, message: ReaderMessageVM): string | null {
      const key = keyOf(message, contentId);
      const picture = pictures.get(key);
      return (picture?.state === 'ready' ? picture.dataUri : recent.get(key)) ?? null;
    },

    /** A part that nobody has asked for yet is about to be. */
    stateOf(pictures: Pictures, contentId: string, message: ReaderMessageVM): CidState {
      const isThere = message.inlineAttachments.some(
        (part) =>
          part.contentId && bareContentId(part.contentId).toLowerCase() === bareContentId(contentId).toLowerCase(),
      );
      return pictures.get(keyOf(message, contentId))?.state ?? (isThere ? 'loading' : undefined);
    },
  };
}
