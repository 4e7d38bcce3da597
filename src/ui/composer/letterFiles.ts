/** The files that go along with a letter, and the pictures in its text. */
import type { TavrenComposeBridge } from '../../../bridge/bridge.ts';
import { attachmentOf, dropNoticeFor, filesToAttachments, formatDropNotices, refusalFor } from './attachments.ts';
import type { AttachmentRef, ComingFiles, ComposerDraft, InlinePart } from './draft.ts';
import { shownFailure } from '../shownFailure.ts';
import { withoutDataPictures } from './model/readiness.ts';

export interface LetterFilesPorts {
  desk: Pick<TavrenComposeBridge, 'pickAttachment' | 'stagedPicture' | 'stageFile'>;
  /** Files of the answered letter that are still on their way. */
  coming: ComingFiles | undefined;
  /** The text in it may be a moment old. */
  snapshot(): { draft: ComposerDraft; isHeld: boolean };
  newestDraft(): ComposerDraft;
  /** The user has changed which files go along. */
  attach(attachments: AttachmentRef[], notice: string | null): void;
  /** For a picture that the text is about to show. */
  embed(inlineParts: InlinePart[]): void;
  say(notice: string | null): void;
}

const PICTURE_TYPES: ReadonlySet<string> = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp']);
const NOT_ATTACHED = 'Those files were not attached — this message is sending. Undo to add them.';
const WRONG_PICTURE = 'Only PNG, JPEG, GIF and WebP pictures can stand in a message. Attach the file instead.';

export function createLetterFiles(ports: LetterFilesPorts) {
  const { desk, coming, snapshot, newestDraft, attach, embed, say } = ports;

  function add(added: AttachmentRef[], notice: string | undefined): void {
    const { draft, isHeld } = snapshot();
    if (added.length === 0) say(notice ?? null);
    else if (isHeld) say(NOT_ATTACHED);
    else attach([...draft.attachments, ...added], notice ?? null);
  }

  return {
    async pickFiles(): Promise<void> {
      let result;
      try {
        result = await desk.pickAttachment();
      } catch (error) {
        const why = shownFailure(error, 'no reason was given');
        return say(`Tavren Mail couldn’t open the file picker (${why}). Nothing was attached — try again.`);
      }
      if (result) add(result.picked.map(attachmentOf), formatDropNotices(result.dropped, result.picked));
    },

    async addFiles(files: readonly File[]): Promise<void> {
      const { added, picked, dropped } = await filesToAttachments(files, newestDraft(), desk.stageFile);
      add(added, formatDropNotices(dropped, picked));
    },

    removeFile(id: string): void {
      const { attachments } = snapshot().draft;
      attach(
        attachments.filter((file) => file.id !== id),
        null,
      );
    },

    /** For a picture in the text. */
    async takePicture(file: File): Promise<{ ok: true; cid: string } | { ok: false; message: string }> {
      // Else it would be judged beside itself.
      const refusal = refusalFor(file, withoutDataPictures(newestDraft()));
      if (refusal) return { ok: false, message: `${dropNoticeFor(refusal)}.` };
      const { picked, dropped } = await desk
        .stageFile(file)
        .catch(() => ({ picked: [], dropped: [{ name: file.name, reason: 'unreadable' as const }] }));
      const [picture] = picked;
      if (!picture) return { ok: false, message: formatDropNotices(dropped) ?? WRONG_PICTURE };
      const { detectedMime, sizeBytes, sha256, fileName } = picture;
      if (!detectedMime || !PICTURE_TYPES.has(detectedMime)) return { ok: false, message: WRONG_PICTURE };
      const { draftId, inlineParts = [] } = snapshot().draft;
      const cid = `tn-picture-${crypto.randomUUID()}.${draftId}@tavren-mail`;
      embed([...inlineParts, { cid, mime: detectedMime, sizeBytes, sha256, ...(fileName && { filename: fileName }) }]);
      return { ok: true, cid };
    },

    async pictureOf(cid: string): Promise<string | null> {
      if (snapshot().draft.comingPictures?.some((picture) => picture.cid === cid)) await coming?.arrived;
      const part = snapshot().draft.inlineParts?.find((one) => one.cid === cid);
      return part ? desk.stagedPicture(part.sha256).catch(() => null) : null;
    },
  };
}
