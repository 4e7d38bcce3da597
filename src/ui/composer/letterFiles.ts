/** The files that go along with a letter, and the pictures in its text. It does not leave while one of them is on its way. */
import type { TavrenComposeBridge } from '../../../bridge/bridge.ts';
import {
  attachmentOf,
  dropNoticeFor,
  filesToAttachments,
  formatDropNotices,
  newAttachmentId,
  refusalFor,
} from './attachments.ts';
import type { AttachmentRef, ComingFiles, ComposerDraft, FileBeingRead, InlinePart } from './draft.ts';
import { shownAttachmentName } from '../../shared/compose/attachmentBudget.ts';
import { shownFailure } from '../shownFailure.ts';
import { toasts } from '../toast/toasts.ts';
import { withoutDataPictures } from './model/readiness.ts';

export interface LetterFilesPorts {
  desk: Pick<TavrenComposeBridge, 'pickAttachment' | 'stageChosenFile' | 'stagedPicture' | 'stageFile'>;
  /** Files of the answered letter that are still on their way. */
  coming: ComingFiles | undefined;
  /** The text in it may be a moment old. */
  snapshot(): { draft: ComposerDraft; isHeld: boolean; reading: readonly FileBeingRead[] };
  newestDraft(): ComposerDraft;
  /** The user has changed which files go along. */
  attach(attachments: AttachmentRef[], notice: string | null): void;
  /** For a picture that the text is about to show. */
  embed(inlineParts: InlinePart[]): void;
  /** Which files are being read. `isNew` when the user has just added some. */
  read(reading: readonly FileBeingRead[], isNew: boolean): void;
  say(notice: string | null): void;
  /** It was sent or closed, and nothing can join it any more. */
  isOver(): boolean;
}

/** Takes one file in, unless it was removed meanwhile. Answers what there is to say of it, as when it does not come along. */
export type TakeFile<One> = (file: One, removal: AbortSignal, id: string) => Promise<string | undefined>;

const PICTURE_TYPES: ReadonlySet<string> = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp']);
const NOT_ATTACHED = 'Those files were not attached — this message is sending. Undo to add them.';
const TOO_LATE = 'Those files were not attached: their message was sent or closed before.';
const WRONG_PICTURE = 'Only PNG, JPEG, GIF and WebP pictures can stand in a message. Attach the file instead.';

export function createLetterFiles(ports: LetterFilesPorts) {
  const { desk, coming, snapshot, newestDraft, attach, embed, read, say, isOver } = ports;
  const removals = new Map<string, AbortController>();
  /** What was said of files since none was on its way. */
  const said = new Set<string>();
  const allSaid = () => [...said].join(' ') || null;

  function tell(words: string): void {
    if (snapshot().reading.length === 0) said.clear();
    said.add(words);
    say(allSaid());
  }

  function end(id: string): void {
    removals.delete(id);
    const { reading } = snapshot();
    const others = reading.filter((file) => file.id !== id);
    if (others.length < reading.length) read(others, false);
  }

  function forgetSaid(): void {
    said.clear();
    say(null);
  }

  /** One after another, each until it is in the letter, refused or removed: one that hangs holds up the rest only until then. */
  async function bring<One extends { name: string }>(files: readonly One[], take: TakeFile<One>): Promise<void> {
    const { isHeld, reading } = snapshot();
    if (files.length === 0) return;
    if (isOver()) return void toasts.danger(TOO_LATE);
    if (isHeld) return tell(NOT_ATTACHED);
    if (reading.length === 0) said.clear();
    const added = files.map(({ name }) => ({ id: newAttachmentId(), name: shownAttachmentName(name) }));
    for (const { id } of added) removals.set(id, new AbortController());
    read([...reading, ...added], true);
    for (const [index, { id }] of added.entries()) {
      const removal = removals.get(id)?.signal;
      if (!removal) continue;
      const removed = new Promise<undefined>((done) => removal.addEventListener('abort', () => done(undefined)));
      try {
        const problem = await Promise.race([take(files[index]!, removal, id), removed]);
        if (problem) tell(problem);
      } finally {
        end(id);
      }
    }
  }

  /** All at once, in the place of the one that was being read: nobody reviews the letter without the file, or without the word on it. */
  function add(id: string, [file]: readonly AttachmentRef[], words: string | undefined): void {
    const { draft, isHeld } = snapshot();
    if (!file) return;
    if (isHeld) return tell(NOT_ATTACHED);
    if (words) said.add(words);
    attach([...draft.attachments, { ...file, id }], allSaid());
  }

  return {
    bring,

    /** Which files and pictures did not come along; nothing once that was read. */
    sayOfFiles: (words: string): void => (words ? tell(words) : forgetSaid()),

    /** For a letter that is on its way already. */
    refuseFiles: async (): Promise<void> => tell(NOT_ATTACHED),

    /** A dialog that is merely open holds nothing up. */
    async pickFiles(): Promise<void> {
      let chosen;
      try {
        chosen = await desk.pickAttachment();
      } catch (error) {
        const why = shownFailure(error, 'no reason was given');
        return say(`Tavren Mail couldn’t open the file picker (${why}). Nothing was attached — try again.`);
      }
      if (!chosen) return;
      await bring(chosen, async (file, removal, id) => {
        const { picked, dropped } = await desk.stageChosenFile(file.id);
        const words = formatDropNotices(dropped, picked);
        if (!removal.aborted) add(id, picked.map(attachmentOf), words);
        return words;
      });
    },

    addFiles: (files: readonly File[]): Promise<void> =>
      bring(files, async (file, removal, id) => {
        const { added, picked, dropped } = await filesToAttachments([file], newestDraft(), desk.stageFile);
        const words = formatDropNotices(dropped, picked);
        if (!removal.aborted) add(id, added, words);
        return words;
      }),

    /** Also one that is still being read. */
    removeFile(id: string): void {
      const removal = removals.get(id);
      if (removal) {
        removal.abort();
        return end(id);
      }
      said.clear();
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
