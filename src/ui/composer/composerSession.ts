/**
 * One letter that is being written, from its first word until it is closed, thrown away or sent. It knows what the view
 * shows and never has heard of React. Its saves, files, sender and what other windows do to it have modules of their own.
 */
import type { TavrenComposeBridge } from '../../../bridge/bridge.ts';
import type { DraftNews } from '../../../bridge/compose.ts';
import type { ExecuteTaskCommand } from '../../../bridge/gates.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { ComposerDraftSnapshot } from '../../shared/compose/draftSnapshot.ts';
import { classifySaveDraftFailure } from '../../shared/saveDraftFailure.ts';
import { createStore, until } from '../createStore.ts';
import { claimFocus } from '../focus.ts';
import { toasts } from '../toast/toasts.ts';
import type { TaskOutcome } from '../mailTasks.ts';
import { applyTemplateToDraft, type TemplateText } from './applyTemplate.ts';
import {
  firstFieldOf,
  type ComingFiles,
  type ComposeMode,
  type ComposerDraft,
  type FileBeingRead,
  type RecipientChip,
  type RecipientKind,
} from './draft.ts';
import type { BodyEditor } from './editor/ComposeBodyEditor.tsx';
import { createLetterElsewhere } from './letterElsewhere.ts';
import { createLetterFiles } from './letterFiles.ts';
import { createLetterSaving, type SaveState } from './letterSaving.ts';
import { createLetterSender, type ComposerFacts } from './letterSender.ts';
import { toCloudLetter } from './model/cloudLetter.ts';
import { plainTextOf, plainTextToEditorHtml, typedTextOf } from './model/plainText.ts';
import { joinArrived } from './model/quotedPictures.ts';
import { bodyIsEmpty, type SendOverrides } from './model/readiness.ts';
import { recipientText } from './model/recipients.ts';
import { toRfc822 } from './model/rfc822.ts';
import { newDraftId, type Sanitize } from './model/seedDraft.ts';
import { pickRestorableJournal } from './model/snapshots.ts';
import { sendBlockerOf, type SendBlocker } from './sendBlocker.ts';
import { NOTHING_TYPED, withTyped } from './typedRecipients.ts';
import { untoldOf } from './unreadableDrafts.ts';

export type { ComposerFacts, SaveState, SendBlocker };

/** So long a notice can be read, whatever is typed meanwhile. */
const NOTICE_MS = 4000;

/** How the letter comes to its end. */
export type Ending =
  | { kind: 'open' }
  | { kind: 'closing' }
  | { kind: 'close_failed'; reason: string }
  | { kind: 'discard_asked' }
  | { kind: 'discarding' }
  | { kind: 'discard_failed'; reason: string }
  | { kind: 'closed' };

export interface ComposerState {
  /** Its text may be a moment old while someone types: `session.letter()` has the newest. */
  draft: ComposerDraft;
  accountId: AccountId;
  /** Another one mounts the editor anew. */
  bodyKey: number;
  isBodyEmpty: boolean;
  /** What was typed into a recipient field and is no recipient yet. */
  typed: Readonly<Record<RecipientKind, string>>;
  shownRows: { cc: boolean; bcc: boolean };
  saveState: SaveState;
  saveFailure: string | null;
  /** How many files of the answered letter are still on their way. */
  coming: number;
  /** What the user has added and is still being read. */
  reading: readonly FileBeingRead[];
  restorable: ComposerDraftSnapshot | null;
  /** How many others are damaged, of which the user does not know yet. */
  unreadable: number;
  attachNotice: string | null;
  notice: string | null;
  overrides: SendOverrides;
  /** It was confirmed, and stays as it is until it is sent or taken back. */
  isHeld: boolean;
  /** The user or another program has taken it out of Drafts, and that may have sent it. */
  isGone: boolean;
  ending: Ending;
}

export interface ComposerSessionPorts {
  desk: Pick<
    TavrenComposeBridge,
    'forgetDraft' | 'keepDraft' | 'keptDrafts' | 'pickAttachment' | 'stageChosenFile' | 'stagedPicture' | 'stageFile'
  >;
  /** Has the mail engine change mail. Never rejects. */
  runTask(accountId: AccountId, task: ExecuteTaskCommand['task']): Promise<TaskOutcome>;
  sanitize: Sanitize;
  /** Whether letters of the mailbox leave through the cloud. */
  isPlatformSend(accountId: AccountId): boolean;
  /** Tells the window that words are in the letter now. */
  onDirty(draftId: string): void;
  /** The letter goes on under another id. */
  onRenamed(draftId: string): void;
  /** Says it when the letter came to its end somewhere else. */
  onClosed(elsewhere?: 'sent' | 'discarded'): void;
  writerId: string;
}

export interface Opening {
  mode: ComposeMode;
  draftId: string;
  accountId: AccountId;
  coming?: ComingFiles | undefined;
  /** For a letter that another window or an earlier run has kept: what its mailbox has of it. */
  kept?: Pick<ComposerDraftSnapshot, 'savedAt' | 'serverSavedAt'>;
}

/** What the editor has, computed only when someone needs it. */
export interface BodyText {
  html(): string;
  isEmpty: boolean;
}

const HEAD = ['to', 'cc', 'bcc', 'subject'] as const;
type LetterHead = Pick<ComposerDraft, (typeof HEAD)[number]>;

/** Meanwhile only its own send says how the letter ends, also when it ended elsewhere. */
interface OwnSend {
  kind: 'sending';
  endedElsewhere?: 'sent' | 'discarded';
}

/** Once it is over nothing is written down any more, though its view may stay for a while. */
type Life = { kind: 'written' } | OwnSend | { kind: 'over' };

const OPEN: Ending = { kind: 'open' };
const HELD_ELSEWHERE = 'This message is being sent, from the Outbox or another window.';
const SENT_WITHOUT_LATEST =
  'This message was sent without what you wrote last. All of it is kept here, as a new message.';

const keptHereText = (subject: string) =>
  `“${subject.trim() || '(no subject)'}” is kept on this device until you send it.`;
/** Only the latest is told, and none any more to somebody who writes again. */
export const KEPT_HERE = 'a letter kept here';

export type ComposerSession = ReturnType<typeof createComposerSession>;

const FILES_ARE_COMING = 'some of its files are still on their way';
/** Whoever closes a letter waits so long for files that are being read. One may hang. */
const LONGEST_READING_MS = 2000;

export function createComposerSession(ports: ComposerSessionPorts, opening: Opening, firstFacts: ComposerFacts) {
  const { desk, runTask, sanitize, writerId } = ports;
  const isReopened = opening.mode.kind === 'draft';
  toasts.dismissAbout(KEPT_HERE);
  const sender = createLetterSender(opening, sanitize, firstFacts);
  const { snapshot, subscribe, set } = createStore(firstState(sender.begin(opening.accountId), opening));
  let life: Life = { kind: 'written' };
  /** The editor's newest text, until the draft has it. */
  let unread: BodyText | undefined;
  /** Shows the text, as long as the letter is drawn. */
  let editor: BodyEditor | null = null;
  let projection: { draft: ComposerDraft; rfc822: string } | undefined;
  let noticedAt = -Infinity;

  const saving = createLetterSaving(
    {
      desk,
      runTask,
      writerId,
      snapshot,
      letter,
      project,
      isMailboxGone: sender.isMailboxGone,
      isPlatformSend: ports.isPlatformSend,
      isOver,
      report(progress) {
        // While a letter is being sent nobody else may save it, which is no failure.
        if (progress.saveState === 'failed' && life.kind === 'sending') return;
        const isAnswered = progress.saveState === 'saved' && snapshot().ending.kind === 'close_failed';
        change({ ...progress, ...(isAnswered && { ending: OPEN }) });
      },
    },
    opening,
  );
  const files = createLetterFiles({
    desk,
    coming: opening.coming,
    snapshot,
    newestDraft,
    attach(attachments, attachNotice) {
      const { draft, notice } = snapshot();
      const reading = snapshot().reading.filter(({ id }) => !attachments.some((file) => file.id === id));
      // A file that arrives is no sign that somebody has read the notice.
      const isArrival = reading.length < snapshot().reading.length;
      const isLast = isArrival && reading.length === 0;
      touch({ draft: { ...draft, attachments }, attachNotice, reading, ...(isArrival && { notice }) });
      if (isLast) change(endingOfWait());
    },
    embed: (inlineParts) => change({ draft: { ...snapshot().draft, inlineParts } }),
    read(reading, isNew) {
      if (isNew) touch({ reading });
      else change({ reading, ...(reading.length === 0 && endingOfWait()) });
    },
    say: (attachNotice) => change({ attachNotice }),
    isOver: () => life.kind === 'over',
  });
  const elsewhere = createLetterElsewhere({
    writerId,
    sanitize,
    saving,
    sender,
    snapshot,
    onWritten: (draft) => show(draft, { typed: NOTHING_TYPED }),
    onHeld(isHeld) {
      // Its own send locks it by itself.
      if (life.kind === 'sending') return;
      if (isHeld) saving.noteLeaving('elsewhere');
      void saving.keep();
      change({ isHeld, notice: isHeld ? HELD_ELSEWHERE : null });
    },
    onEnded(how) {
      if (life.kind === 'sending') {
        life.endedElsewhere = how;
        saving.pause();
      } else if (how === 'sent' && saving.hasChangedSinceLeaving()) startAnew(SENT_WITHOUT_LATEST);
      else finish(snapshot().ending.kind === 'discarding' ? undefined : how);
    },
  });

  function change(patch: Partial<ComposerState>): void {
    const state = snapshot();
    const isNew = Object.entries(patch).some(([name, value]) => !Object.is(state[name as keyof ComposerState], value));
    if (isNew) set({ ...state, ...patch });
  }

  // ------------------------------------------------------------------------------ what is written

  /** The draft as it is at this moment, with what the editor has not told yet. */
  function newestDraft(): ComposerDraft {
    if (unread) {
      const bodyHtml = unread.html();
      unread = undefined;
      change({ draft: { ...snapshot().draft, bodyHtml } });
    }
    return snapshot().draft;
  }

  /** Also with what still stands in a recipient field. */
  function letter(): ComposerDraft {
    return withTyped(newestDraft(), snapshot().typed);
  }

  /** The same bytes for the same letter: whoever has confirmed them need not be asked again. */
  function project(): string {
    const draft = letter();
    if (projection?.draft !== draft) projection = { draft, rfc822: toRfc822(draft, sanitize) };
    return projection.rfc822;
  }

  /** Called for everything that the user does to the letter. */
  function touch(patch: Partial<ComposerState> = {}): void {
    // What comes while its own send ends goes on as another letter.
    if (life.kind === 'over') return;
    const { draft, ending, notice } = snapshot();
    saving.noteChange('writer');
    ports.onDirty(draft.draftId);
    if (patch.notice) noticedAt = Date.now();
    change({
      notice: Date.now() - noticedAt < NOTICE_MS ? notice : null,
      ...patch,
      // Whoever writes on has answered what was asked.
      ending: isBusy(ending) ? ending : OPEN,
    });
    // After a deletion no timer may write the letter anew.
    if (ending.kind !== 'discarding') saving.resume();
  }

  /** Shows another version of the letter. The editor begins anew only for another text. */
  function show(draft: ComposerDraft, patch: Partial<ComposerState> = {}): void {
    const { draft: before, bodyKey, shownRows } = snapshot();
    const isSameText = draft.bodyHtml === before.bodyHtml && isPlain(draft) === isPlain(before);
    const rows = rowsOf(draft);
    change({
      draft,
      ...(!isSameText && { bodyKey: bodyKey + 1, isBodyEmpty: bodyIsEmpty(draft.bodyHtml) }),
      shownRows: { cc: shownRows.cc || rows.cc, bcc: shownRows.bcc || rows.bcc },
      ...patch,
    });
  }

  /** The letter goes on under an id that nobody knows yet, in another mailbox if it moves. */
  function rename(draft: ComposerDraft, patch: Partial<ComposerState>, movedFrom?: AccountId): void {
    const draftId = newDraftId();
    show({ ...draft, draftId }, patch);
    ports.onRenamed(draftId);
    saving.noteRenamed(draft.draftId, movedFrom);
  }

  /** The same words as another letter: the earlier one may have arrived. */
  function startAnew(notice: string): void {
    rename(newestDraft(), { isHeld: false });
    touch({ notice });
  }

  /** Whoever could not close the letter because of its files has nothing to answer once they are there. */
  function endingOfWait(): Partial<ComposerState> {
    const { ending } = snapshot();
    return ending.kind === 'close_failed' && ending.reason === FILES_ARE_COMING ? { ending: OPEN } : {};
  }

  const countComing = () => snapshot().coming + snapshot().reading.length;

  void opening.coming?.arrived.then((arrived) => {
    // They were left out.
    if (isOver() || snapshot().coming === 0) return;
    change({ draft: joinArrived(newestDraft(), arrived), coming: 0, ...endingOfWait() });
    saving.noteChange('itself');
    saving.resume();
  });

  /** Recipients and subject, each only as long as nobody has changed it. */
  function exchange(former: LetterHead, next: LetterHead): void {
    const { draft } = snapshot();
    const unchanged = HEAD.filter((field) => draft[field] === former[field]);
    touch({
      draft: { ...draft, ...Object.fromEntries(unchanged.map((field) => [field, next[field]])) },
      notice: null,
    });
  }

  // ---------------------------------------------------------------------------------- how it ends

  function isOver(): boolean {
    return life.kind === 'over' || (life.kind === 'sending' && life.endedElsewhere !== undefined);
  }

  function end(): void {
    life = { kind: 'over' };
    saving.pause();
  }

  function finish(how?: 'sent' | 'discarded'): void {
    if (snapshot().ending.kind === 'closed') return;
    end();
    change({ ending: { kind: 'closed' } });
    ports.onClosed(how);
  }

  /** What was written in it is gone again, so it need not lie among the drafts. */
  function isBlank(): boolean {
    const { accountId } = snapshot();
    if (isReopened || countComing() > 0) return false;
    const draft = letter();
    return draft.attachments.length === 0 && wordsOf(draft) === wordsOf(sender.seed(accountId, draft.fromAddress));
  }

  const filesArrived = () => until(() => countComing() === 0, [subscribe], LONGEST_READING_MS);

  let isWantedBack = false;

  /**
   * Brings the letter into its mailbox, which then has the only copy. When that fails, the user is asked. In their sight it
   * waits for files that are being read, and not for long.
   */
  async function putAway(isInSight = true): Promise<boolean> {
    if (!saving.isTouched() || isOver()) return true;
    if (isBlank()) {
      change({ ending: { kind: 'discarding' } });
      await saving.dropBlank();
      return true;
    }
    const { fulfil } = claimFocus();
    const fail = (reason: string) => {
      fulfil(() => change({ ending: { kind: 'close_failed', reason } }));
      return false;
    };
    const closing: Ending = { kind: 'closing' };
    change({ ending: closing });
    const isStopped = () => snapshot().ending !== closing;
    await saving.keep();
    await until(
      () => (isInSight ? snapshot().reading.length : countComing()) === 0 || isStopped(),
      [subscribe],
      isInSight ? LONGEST_READING_MS : undefined,
    );
    if (isStopped()) return false;
    if (countComing() > 0) return fail(FILES_ARE_COMING);
    const failure = await saving.putAway();
    return failure === null || fail(failure);
  }

  /** Its mailbox lacks words that nobody is about to send, or throws away. */
  function hasUnsaved(): boolean {
    const { isHeld, ending } = snapshot();
    return saving.hasUnsaved() && !isHeld && ending.kind !== 'discarding' && life.kind === 'written' && !isBlank();
  }

  return {
    snapshot,
    subscribe,
    hasUnsaved,
    keep: saving.keep,
    letter,
    /** The newest words, for where the editor has failed. */
    text: (): string => typedTextOf(unread?.html() ?? snapshot().draft.bodyHtml),
    project,
    projectForCloud: (draft: ComposerDraft) => toCloudLetter(draft, sanitize),
    /** A letter bears the time at which its writer last looked it over, and not that of its last save. */
    renew: () => (projection = undefined),
    save: saving.save,
    /** The names of those that do not arrive in time, for whoever can't wait. */
    async hangingFiles(): Promise<string[]> {
      await filesArrived();
      const { coming, reading } = snapshot();
      return [...reading.map(({ name }) => name), ...(coming > 0 ? ['Files of the original message'] : [])];
    },
    /** Its window is about to go. */
    async saveWithFiles(): Promise<void> {
      await saving.save();
      await filesArrived();
      if (saving.hasUnsaved()) await saving.save();
    },
    putAway,
    isPristine: () => !saving.isTouched(),
    /** The classification of the last save, for whoever is about to send. */
    isSaveRefused: () => classifySaveDraftFailure(snapshot().saveFailure) === 'provider_refused',

    /** What becomes known of mailboxes and settings after the letter was opened. */
    know(next: ComposerFacts): void {
      const before = newestDraft();
      const draft = sender.know(next, before, snapshot().accountId);
      // What was confirmed stays as it is, or the user would be asked about it anew.
      if (draft === before || isOver() || snapshot().isHeld) return;
      show(draft);
      // The name beside the address is no word of its writer's, and holds back nothing that waits in the outbox.
      const isRewritten = draft.fromAddress !== before.fromAddress || draft.bodyHtml !== before.bodyHtml;
      if (isRewritten && saving.isTouched()) touch({ notice: snapshot().notice });
    },

    keepAgain: saving.keepAgain,

    hear(news: DraftNews): void {
      if (!isOver()) elsewhere.hear(news);
    },
    noteGone: (): void => change({ isGone: true }),

    /** Offers what an earlier run could not put away, or what waits on this computer to be sent. */
    async lookForRest(isWanted: (draftId: string) => boolean): Promise<void> {
      if (opening.kept) return;
      const answer = await desk.keptDrafts().catch(() => ({ ok: false }) as const);
      if (isOver()) return;
      const { draftId: ownId } = snapshot().draft;
      // Clocks are set back, so no time tells what was there before this letter.
      const isOwn = (draftId: string) => draftId === ownId && saving.hasBeenKept();
      const offered = answer.ok ? answer.drafts.filter(({ draftId }) => isWanted(draftId) && !isOwn(draftId)) : [];
      change({
        restorable: pickRestorableJournal(ownId, offered) ?? null,
        unreadable: answer.ok ? untoldOf(answer.unreadable) : 0,
      });
    },

    showIn: (next: BodyEditor | null) => void (editor = next),
    /** As it stands in a letter of plain text. */
    signature: (): string => sender.plainSignature(snapshot().accountId, snapshot().draft.fromAddress),

    /** What was typed for the letter before it was there, with a tab where the next field began. */
    writeAhead(words: string): void {
      const fields = words.split('\t');
      const { draft, typed } = snapshot();
      const [to = '', subject = ''] = firstFieldOf(opening.mode) === 'to' ? fields.splice(0, 2) : [];
      const text = fields.join('\n');
      if (text) sender.noteTextWritten();
      touch({
        typed: { ...typed, to },
        draft: {
          ...draft,
          subject: draft.subject + subject,
          // An empty first line gives way.
          ...(text && { bodyHtml: plainTextToEditorHtml(text) + draft.bodyHtml.replace(/^<p><\/p>/, '') }),
        },
        ...(text && { isBodyEmpty: false }),
      });
    },

    writeBody(body: BodyText): void {
      sender.noteTextWritten();
      unread = body;
      touch({ isBodyEmpty: body.isEmpty });
    },
    writeSubject: (subject: string) => touch({ draft: { ...snapshot().draft, subject } }),
    writeRecipients: (kind: RecipientKind, chips: RecipientChip[]) =>
      touch({ draft: { ...snapshot().draft, [kind]: chips } }),
    typeRecipient(kind: RecipientKind, text: string): void {
      if (snapshot().typed[kind] !== text) touch({ typed: { ...snapshot().typed, [kind]: text } });
    },
    /** Makes recipients of all that stands in their fields. */
    settleRecipients(): void {
      const draft = letter();
      if (draft !== snapshot().draft) touch({ draft, typed: NOTHING_TYPED });
    },
    showRow: (kind: 'cc' | 'bcc') => change({ shownRows: { ...snapshot().shownRows, [kind]: true } }),

    /** An address of another mailbox takes a new letter there; an answer stays in its own. */
    chooseSender(accountId: AccountId, fromAddress: string): void {
      const { accountId: formerId } = snapshot();
      const draft = sender.choose(newestDraft(), accountId, fromAddress);
      if (accountId === formerId) show(draft);
      else rename(draft, { accountId }, formerId);
      // A new letter without a word in it is not worth keeping yet.
      if (saving.isTouched() || isReopened) touch();
    },

    toggleFormat(): void {
      const draft = newestDraft();
      sender.noteTextWritten();
      show({ ...draft, bodyFormat: isPlain(draft) ? 'html' : 'plain' });
      touch();
    },

    insertTemplate(template: TemplateText): void {
      const before = newestDraft();
      const result = applyTemplateToDraft(before, template);
      if (!result.ok) return change({ notice: result.message });
      const { to, cc, bcc, subject, applied } = result;
      sender.noteTextWritten();
      // There it can be undone, and takes along what came with it.
      if (applied.includes('body')) {
        editor?.putFirst(template.body, (isIn) => (isIn ? exchange(before, result) : exchange(result, before)));
      }
      const { bodyHtml } = editor ? newestDraft() : result;
      show({ ...newestDraft(), to, cc, bcc, subject, bodyHtml });
      touch({ notice: 'The template was inserted. Nothing was sent.' });
    },

    ...files,
    /** The files of the answered letter, for whoever does not wait for them. */
    leaveOutComing(): void {
      const none = { pictures: [], attachments: [], areSomeMissing: true };
      touch({ draft: joinArrived(newestDraft(), none), coming: 0 });
    },

    grant: (override: keyof SendOverrides) => change({ overrides: { ...snapshot().overrides, [override]: true } }),
    say(notice: string | null): void {
      noticedAt = Date.now();
      change({ notice });
    },

    startAnew: () => startAnew('This is now a new message — nothing has been sent'),

    /** Has the letter sent. Meanwhile only this send says how it ended. */
    async sendBy(send: () => Promise<boolean>): Promise<void> {
      const own: OwnSend = { kind: 'sending' };
      if (life.kind === 'written') life = own;
      saving.noteLeaving('here');
      let isSent = false;
      let hasMore = false;
      try {
        isSent = await send();
        hasMore = isSent && life === own && saving.hasChangedSinceLeaving();
      } finally {
        if (life === own) life = { kind: own.endedElsewhere && !hasMore ? 'over' : 'written' };
      }
      if (hasMore) startAnew(SENT_WITHOUT_LATEST);
      else if (isSent) end();
      else if (own.endedElsewhere) finish(own.endedElsewhere);
      else saving.resume();
    },

    /** The user has changed the letter since the click that was to send it. */
    hasChangedSinceLeaving: saving.hasChangedSinceLeaving,
    /** It was sent, and nothing of it is left to be written on. */
    isOver,
    isWaitingForFiles: () => countComing() > 0,

    /** Whoever goes back to a letter that is just being put away writes on in it. */
    stay(): void {
      if (snapshot().ending.kind !== 'closing') return;
      isWantedBack = true;
      change({ ending: OPEN });
    },

    async close(isInSight = true): Promise<void> {
      if (life.kind === 'sending' || isBusy(snapshot().ending)) return;
      isWantedBack = false;
      const { fulfil } = claimFocus();
      const { accountId, draft } = snapshot();
      const staysHere = ports.isPlatformSend(accountId) && saving.isTouched() && !isOver() && !isBlank();
      if (!(await putAway(isInSight)) || isWantedBack) return;
      if (staysHere) {
        toasts.dismissAbout(KEPT_HERE);
        toasts.info(keptHereText(draft.subject), { about: KEPT_HERE });
      }
      fulfil(() => finish());
    },

    /** The copy on this computer stays, and the next composer offers it. */
    closeAnyway(): void {
      void saving.keep();
      finish();
    },

    hold: (isHeld: boolean) => change({ isHeld }),
    askDiscard: () => change({ ending: { kind: 'discard_asked' } }),
    keepEditing: () => change({ ending: OPEN }),

    async discard(): Promise<void> {
      const { fulfil } = claimFocus();
      change({ ending: { kind: 'discarding' } });
      const reason = await saving.discard();
      if (reason === null) return fulfil(() => finish());
      fulfil(() => change({ ending: { kind: 'discard_failed', reason } }));
      saving.resume();
    },

    /** Another letter has taken its place. */
    leave: end,
    keepLastWords: saving.keepLastWords,

    /** What keeps the letter from being sent, the gravest first; null when nothing does. */
    blocker(): SendBlocker | null {
      const { accountId, draft } = snapshot();
      return sendBlockerOf({ ...snapshot(), coming: countComing() }, sender.problemOf(accountId, draft.fromAddress));
    },
  };
}

function firstState(draft: ComposerDraft, { accountId, coming }: Opening): ComposerState {
  return {
    draft,
    accountId,
    bodyKey: 0,
    isBodyEmpty: bodyIsEmpty(draft.bodyHtml),
    typed: NOTHING_TYPED,
    shownRows: rowsOf(draft),
    saveState: 'idle',
    saveFailure: null,
    coming: coming?.count ?? 0,
    reading: [],
    restorable: null,
    unreadable: 0,
    attachNotice: null,
    notice: null,
    overrides: {},
    isHeld: false,
    isGone: false,
    ending: OPEN,
  };
}

/** What its writer would miss. */
function wordsOf({ to, cc, bcc, subject, bodyHtml }: ComposerDraft): string {
  const pictures = bodyHtml.match(/<img\b/gi)?.length;
  return JSON.stringify([
    ...[to, cc, bcc].map((chips) => chips.map(recipientText)),
    subject,
    plainTextOf(bodyHtml),
    pictures,
  ]);
}

const isPlain = ({ bodyFormat }: ComposerDraft) => bodyFormat === 'plain';
const rowsOf = ({ cc, bcc }: ComposerDraft) => ({ cc: cc.length > 0, bcc: bcc.length > 0 });
const isBusy = ({ kind }: Ending) => kind === 'closing' || kind === 'discarding';
