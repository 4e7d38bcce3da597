/** Gets the pictures that came inside the shown letters, from the mail engine. */
import type { AttachmentContentRequest, AttachmentContentResult } from '../../../../bridge/attachments.ts';
import { safeCidDataUri } from '../../../data/render/messageRenderer.ts';
import { createStore } from '../../createStore.ts';
import { bareContentId, isReferenced, referencedContentIds } from '../../../shared/contentIds.ts';
import type { CidState } from '../../message/inlineImages.ts';
import type { ReaderMessageVM } from '../../message/viewModels.ts';

const LARGEST_BYTES = 10 * 1024 * 1024;

type Picture = { state: 'loading' | 'failed' } | { state: 'ready'; dataUri: string };
type Pictures = ReadonlyMap<string, Picture>;

export function createInlinePictures(
  fetchContent: (request: AttachmentContentRequest) => Promise<AttachmentContentResult>,
) {
  const { snapshot, subscribe, set } = createStore<Pictures>(new Map());
  const keyOf = (message: ReaderMessageVM, contentId: string) =>
    JSON.stringify([message.accountId, message.messageId, bareContentId(contentId).toLowerCase()]);
  const put = (key: string, picture: Picture) => set(new Map(snapshot()).set(key, picture));

  async function load(message: ReaderMessageVM): Promise<void> {
    const shown = referencedContentIds(message.bodyHtml);
    const wanted = message.inlineAttachments.filter(({ contentId }) => {
      if (!contentId || !isReferenced(contentId, shown)) return false;
      const known = snapshot().get(keyOf(message, contentId));
      return known === undefined || known.state === 'failed';
    });
    for (const { contentId } of wanted) put(keyOf(message, contentId!), { state: 'loading' });
    for (const { id, name, mime, contentId } of wanted) {
      const request = {
        accountId: message.accountId,
        messageId: message.messageId,
        attachmentId: id,
        filename: name,
        mime,
        maxBytes: LARGEST_BYTES,
      };
      const answer = await fetchContent(request).catch(() => ({ ok: false }) as const);
      const dataUri = answer.ok ? safeCidDataUri(mime, answer.contentBase64) : null;
      put(keyOf(message, contentId!), dataUri ? { state: 'ready', dataUri } : { state: 'failed' });
    }
  }

  return {
    snapshot,
    subscribe,
    load,
    resolve(pictures: Pictures, contentId: string, message: ReaderMessageVM): string | null {
      const picture = pictures.get(keyOf(message, contentId));
      return picture?.state === 'ready' ? picture.dataUri : null;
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
