/**
 * One letter that is being written, from its first word until it is closed, thrown away or sent. It knows what the view
 * shows and never has heard of React. Every pause is kept on this computer, every longer while also in its mailbox.
 */
import type { TavrenComposeBridge } from '../../../bridge/bridge.ts';
import type { DraftNews } from '../../../bridge/compose.ts';
import type { ExecuteTaskCommand } from '../../../bridge/gates.ts';
import { resolveSignatureFor } from '../../data/render/signatures.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { buildSaveDraftTask, move } from '../../engine/tasks.ts';
import type { ComposerDraftSnapshot } from '../../shared/compose/draftSnapshot.ts';
import { classifySaveDraftFailure } from '../../shared/saveDraftFailure.ts';
import { MOST_RECIPIENTS } from '../../shared/sending/dialogText.ts';
import type { SignaturesMap } from '../../shared/settings/settingsState.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { createStore } from '../createStore.ts';
import type { TaskOutcome } from '../mailTasks.ts';
import { applyTemplateToDraft, type TemplateText } from './applyTemplate.ts';
import { attachmentOf, filesToAttachments, formatDropNotices } from './attachments.ts';
import type { ComingFiles, ComposeMode, ComposerDraft, InlinePart, RecipientChip, RecipientKind } from './draft.ts';
import type { BodyEditor } from './editor/ComposeBodyEditor.tsx';
import { plainTextOf } from './model/plainText.ts';
import { joinArrived } from './model/quotedPictures.ts';
import {
  bodyIsEmpty,
  planDraftAttachmentBudget,
  validateForSend,
  type SendOverrides,
  type SendProblem,
} from './model/readiness.ts';
import { parseRecipients, recipientsFromTexts, recipientText } from './model/recipients.ts';
import { toRfc822 } from './model/rfc822.ts';
import { buildSignatureBlock, newDraftId, seedDraft, type Sanitize } from './model/seedDraft.ts';
import { DEFAULT_FROM_ADDRESS, fromSendability, type FromProblem } from './model/sendingMailbox.ts';
import { pickRestorableJournal, snapshotContentKey, snapshotFromDraft } from './model/snapshots.ts';

/** A pause in typing after which the letter is kept here, and how long that may be put off. */
const AUTOSAVE_MS = 300;
const LONGEST_UNKEPT_MS = 1000;
/** From the first change of a burst until its mailbox gets it. */
const SERVER_SAVE_MS = 8000;
/** Letters with large files are saved less often. */
const SAVED_BYTES_PER_MS = 100;
const LONG_CHARS = 50_000;
/** So long a notice can be read, whatever is typed meanwhile. */
const NOTICE_MS = 4000;

export type SaveState = 'idle' | 'saving' | 'journaled' | 'saved' | 'failed';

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
  restorable: ComposerDraftSnapshot | null;
  attachNotice: string | null;
  notice: string | null;
  overrides: SendOverrides;
  /** It was confirmed, and stays as it is until it is sent or taken back. */
  isHeld: boolean;
  ending: Ending;
}

/** What the page knows of mailboxes and settings. Both come a moment after the first letter may be opened. */
export interface ComposerFacts {
  accounts: readonly AccountSummary[];
  signatures: SignaturesMap;
  /** The address that each account last sent from; undefined until it is known. */
  lastIdentity: Readonly<Record<AccountId, string>> | undefined;
  formatOf(accountId: AccountId): 'html' | 'plain';
}

export interface ComposerSessionPorts {
  desk: Pick<
    TavrenComposeBridge,
    'forgetDraft' | 'keepDraft' | 'keptDrafts' | 'pickAttachment' | 'stagedPicture' | 'stageFile'
  >;
  /** Has the mail engine change mail. Never rejects. */
  runTask(accountId: AccountId, task: ExecuteTaskCommand['task']): Promise<TaskOutcome>;
  sanitize: Sanitize;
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

export type SendBlocker =
  | { kind: 'sender'; reason: FromProblem }
  | { kind: 'files' }
  /** More recipients than can be shown to whoever confirms. */
  | { kind: 'crowd' }
  | { kind: 'coming'; count: number }
  | { kind: 'content'; reasons: SendProblem[] };

interface MailboxTask {
  accountId: AccountId;
  task: ExecuteTaskCommand['task'];
}

const NOTHING_TYPED = { to: '', cc: '', bcc: '' };
const OPEN: Ending = { kind: 'open' };
const KINDS = ['to', 'cc', 'bcc'] as const;
const PICTURE_TYPES: ReadonlySet<string> = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp']);
const HELD_ELSEWHERE = 'This message is being sent, from the Outbox or another window.';
const SENT_WITHOUT_LATEST =
  'This message was sent without what you wrote last. All of it is kept here, as a new message.';
const NOT_ATTACHED = 'Those files were not attached — this message is sending. Undo to add them.';
const WRONG_PICTURE = 'Only PNG, JPEG, GIF and WebP pictures can stand in a message. Attach the file instead.';

export type ComposerSession = ReturnType<typeof createComposerSession>;

export function createComposerSession(ports: ComposerSessionPorts, opening: Opening, firstFacts: ComposerFacts) {
  const { desk, runTask, sanitize, writerId } = ports;
  const { mode: firstMode, kept } = opening;
  const isReopened = firstMode.kind === 'draft';
  const startedAt = Date.now();
  let facts = firstFacts;
  let isBodyPristine = !isReopened;
  /** From now on the sender changes only when the user chooses another. */
  let isSenderSettled = isReopened && firstMode.seed.fromAddress !== '';
  /** The editor's newest text, until the draft has it. */
  let unread: BodyText | undefined;
  /** Shows the text, as long as the letter is drawn. */
  let editor: BodyEditor | null = null;
  /** When the letter last changed. It grows with each change and so names the version, in every window that shows it. */
  let changedAt = kept?.savedAt ?? startedAt;
  /** The version that the main process has, and the one that last began to leave. */
  let keptAt = changedAt;
  let leftAt = changedAt;
  /** The version that its mailbox has. */
  let serverSavedAt = kept ? kept.serverSavedAt : isReopened && !firstMode.replaces ? startedAt : 0;
  let isTouched = kept !== undefined && serverSavedAt < changedAt;
  let projection: { draft: ComposerDraft; rfc822: string } | undefined;
  let fineTimer: ReturnType<typeof setTimeout> | undefined;
  let coarseTimer: ReturnType<typeof setTimeout> | undefined;
  let unkeptSince = 0;
  let noticedAt = -Infinity;
  /** One save after another. */
  let saving = Promise.resolve(true);
  /** Takes away what lies in mailboxes of the letter's earlier lives, once it is safe in its own. */
  const cleanUp: MailboxTask[] =
    isReopened && firstMode.replaces ? [{ accountId: opening.accountId, task: move(firstMode.replaces, 'trash') }] : [];
  let isEnded = false;
  /** Its own send says how it ended. */
  let isSending = false;
  let endedMeanwhile: 'sent' | 'discarded' | undefined;

  const { snapshot, subscribe, set } = createStore<ComposerState>(firstState());
  const change = (patch: Partial<ComposerState>) => {
    const state = snapshot();
    const isNew = Object.entries(patch).some(([name, value]) => !Object.is(state[name as keyof ComposerState], value));
    if (isNew) set({ ...state, ...patch });
  };
  const hasUnsaved = () => isTouched && !isEnded && serverSavedAt < changedAt;

  // ------------------------------------------------------------------------------- how it begins

  function accountOf(accountId: AccountId): AccountSummary | undefined {
    return facts.accounts.find((one) => one.accountId === accountId);
  }

  function usualSender(accountId: AccountId): string {
    const account = accountOf(accountId);
    const identities = account?.sendAsIdentities ?? [];
    const last = facts.lastIdentity?.[accountId]?.toLowerCase();
    const identity =
      identities.find(({ address }) => address.toLowerCase() === last) ??
      identities.find(({ isDefault }) => isDefault) ??
      identities[0];
    return identity?.address ?? account?.email ?? '';
  }

  function nameOf(accountId: AccountId, address: string): Pick<ComposerDraft, 'fromName'> {
    const account = accountOf(accountId);
    const identity = account?.sendAsIdentities.find((one) => one.address === address);
    const name = identity?.displayName ?? account?.importedDisplayName;
    return name && name !== address ? { fromName: name } : {};
  }

  /** Under its first id, which its quoted pictures go on bearing. */
  function seed(accountId: AccountId, fromAddress: string): ComposerDraft {
    const signature = resolveSignatureFor(facts.signatures, { accountId, fromAddress });
    return seedDraft(opening.draftId, firstMode, fromAddress, signature, sanitize);
  }

  /** A text that nobody has written in gets the sender's signature. */
  function withSender(draft: ComposerDraft, accountId: AccountId, fromAddress: string): ComposerDraft {
    const { fromName: _, ...rest } = draft;
    const bodyHtml = isBodyPristine ? seed(accountId, fromAddress).bodyHtml : draft.bodyHtml;
    return { ...rest, fromAddress, ...nameOf(accountId, fromAddress), bodyHtml };
  }

  function settleSender(accountId: AccountId): void {
    isSenderSettled ||= facts.lastIdentity !== undefined && accountOf(accountId)?.identitiesEnumerated === true;
  }

  function firstState(): ComposerState {
    const { accountId, coming } = opening;
    const seeded = seed(accountId, usualSender(accountId));
    const bodyFormat = isReopened ? seeded.bodyFormat : facts.formatOf(accountId);
    const draft = { ...seeded, ...(bodyFormat && { bodyFormat }), ...nameOf(accountId, seeded.fromAddress) };
    settleSender(accountId);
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
      restorable: null,
      attachNotice: null,
      notice: null,
      overrides: {},
      isHeld: false,
      ending: OPEN,
    };
  }

  // ------------------------------------------------------------------------------ what is written

  /** The letter as it is at this moment, with what the editor has not told yet. */
  function letter(): ComposerDraft {
    if (unread) {
      const bodyHtml = unread.html();
      unread = undefined;
      change({ draft: { ...snapshot().draft, bodyHtml } });
    }
    return snapshot().draft;
  }

  /** Also what stands in a recipient field, which is never left out in silence. */
  function wholeLetter(): ComposerDraft {
    const draft = letter();
    const { typed } = snapshot();
    if (KINDS.every((kind) => !typed[kind].trim())) return draft;
    const chips = (kind: RecipientKind) => [...draft[kind], ...parseRecipients(typed[kind])];
    return { ...draft, to: chips('to'), cc: chips('cc'), bcc: chips('bcc') };
  }

  const nextVersion = () => (changedAt = Math.max(Date.now(), changedAt + 1));

  /** Called for everything that the user does to the letter. */
  function touch(patch: Partial<ComposerState> = {}): void {
    if (isEnded) return;
    nextVersion();
    isTouched = true;
    const { draft, ending, notice } = snapshot();
    ports.onDirty(draft.draftId);
    if (patch.notice) noticedAt = Date.now();
    change({
      notice: Date.now() - noticedAt < NOTICE_MS ? notice : null,
      ...patch,
      saveState: 'saving',
      // Whoever writes on has answered what was asked.
      ending: isBusy(ending) ? ending : OPEN,
    });
    // After a deletion no timer may write the letter anew.
    if (ending.kind !== 'discarding') armTimers();
  }

  function armTimers(): void {
    const now = Date.now();
    if (fineTimer === undefined) unkeptSince = now;
    clearTimeout(fineTimer);
    fineTimer = setTimeout(
      () => void keep(),
      Math.max(0, Math.min(AUTOSAVE_MS, unkeptSince + LONGEST_UNKEPT_MS - now)),
    );
    coarseTimer ??= setTimeout(() => saveInPause(), SERVER_SAVE_MS + largeFilesMs());
  }

  /** All files go along with each version. */
  function largeFilesMs(): number {
    const { attachments, inlineParts = [] } = snapshot().draft;
    return [...attachments, ...inlineParts].reduce((sum, { sizeBytes }) => sum + sizeBytes, 0) / SAVED_BYTES_PER_MS;
  }

  /** A long letter holds up the next key. But someone who never pauses wants it saved too. */
  function saveInPause(waitedMs = 0): void {
    const pauseMs = changedAt + AUTOSAVE_MS - Date.now();
    const isLong = snapshot().draft.bodyHtml.length > LONG_CHARS;
    if (!isLong || pauseMs <= 0 || waitedMs >= SERVER_SAVE_MS) return void save();
    coarseTimer = setTimeout(() => saveInPause(waitedMs + pauseMs), pauseMs);
  }

  function disarmTimers(): void {
    clearTimeout(fineTimer);
    clearTimeout(coarseTimer);
    fineTimer = coarseTimer = undefined;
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

  /** The letter goes on under an id that nobody knows yet. */
  function rename(draft: ComposerDraft, patch: Partial<ComposerState> = {}): void {
    const { draftId: formerId } = draft;
    const draftId = newDraftId();
    serverSavedAt = 0;
    show({ ...draft, draftId }, patch);
    ports.onRenamed(draftId);
    if (!isTouched) return;
    void keep().then((isKept) => {
      if (isKept) desk.forgetDraft(formerId).catch(() => {});
    });
  }

  const snapshotNow = () =>
    snapshotFromDraft(wholeLetter(), snapshot().accountId, {
      revision: changedAt,
      writerId,
      savedAt: changedAt,
      serverSavedAt,
    });

  /** Keeps the letter on this computer and shows it to other windows that have it open. False when that failed. */
  async function keep(): Promise<boolean> {
    clearTimeout(fineTimer);
    fineTimer = undefined;
    if (isEnded) return false;
    const keeping = changedAt;
    const { ok } = await desk.keepDraft(snapshotNow()).catch(() => ({ ok: false }));
    if (ok) keptAt = Math.max(keptAt, keeping);
    // Otherwise its mailbox gets it soon, or says why not.
    if (ok && keeping === changedAt && snapshot().saveState === 'saving') change({ saveState: 'journaled' });
    return ok;
  }

  // -------------------------------------------------------------------------------- its mailbox

  /** The same bytes for the same letter: whoever has confirmed them need not be asked again. */
  function project(): string {
    const draft = wholeLetter();
    if (projection?.draft !== draft) projection = { draft, rfc822: toRfc822(draft, sanitize) };
    return projection.rfc822;
  }

  /** A letter bears the time at which its writer last looked it over, and not that of its last save. */
  const renew = () => (projection = undefined);

  /** True when the mailbox has all that was written until this was called. */
  function save(): Promise<boolean> {
    clearTimeout(coarseTimer);
    coarseTimer = undefined;
    saving = saving.catch(() => false).then(saveNow);
    return saving;
  }

  async function saveNow(): Promise<boolean> {
    if (isEnded) return false;
    if (serverSavedAt === changedAt) {
      carryOutCleanUp();
      return true;
    }
    const { accountId } = snapshot();
    const { draftId, fromAddress } = letter();
    const writing = changedAt;
    const from = fromAddress === DEFAULT_FROM_ADDRESS ? undefined : fromAddress;
    const outcome = await runTask(accountId, buildSaveDraftTask(draftId, project(), from));
    if (isEnded || draftId !== snapshot().draft.draftId) return false;
    if (!outcome.ok) {
      // While a letter is being sent nobody else may save it, which is no failure.
      const isGone = facts.accounts.length > 0 && !accountOf(accountId);
      const reason = isGone ? 'this mailbox is not connected any more' : outcome.error;
      if (!isSending) change({ saveState: 'failed', saveFailure: reason || 'the mail engine gave no reason' });
      return false;
    }
    serverSavedAt = writing;
    // A review saves also what nobody has written in: whoever discards that means the copy too.
    isTouched = true;
    if (changedAt === writing) change({ saveState: 'saved', saveFailure: null });
    // The copy here need not be offered after a crash any more.
    void keep();
    carryOutCleanUp();
    return true;
  }

  function carryOutCleanUp(): void {
    const tasks = cleanUp.splice(0);
    // What could not be done is tried again with the next save.
    for (const one of tasks) void runTask(one.accountId, one.task).then(({ ok }) => !ok && cleanUp.push(one));
  }

  // --------------------------------------------------------------------------- changed from outside

  /** What becomes known of mailboxes and settings after the letter was opened. */
  function know(next: ComposerFacts): void {
    facts = next;
    const { accountId } = snapshot();
    const before = letter();
    const sender = (!isSenderSettled && usualSender(accountId)) || before.fromAddress;
    settleSender(accountId);
    const draft = withSender(before, accountId, sender);
    const isSame =
      draft.fromAddress === before.fromAddress &&
      draft.fromName === before.fromName &&
      draft.bodyHtml === before.bodyHtml;
    if (isSame || isEnded) return;
    show(draft);
    if (isTouched) touch({ notice: snapshot().notice });
  }

  function hear(news: DraftNews): void {
    const { draft, accountId, ending } = snapshot();
    if (isEnded) return;
    if (news.kind === 'changed') {
      if (news.draft.draftId === draft.draftId && news.draft.writerId !== writerId) takeVersion(news.draft);
    } else if (news.kind === 'held') {
      // Its own send locks it by itself.
      if (news.draftId !== draft.draftId || isSending) return;
      if (news.isHeld) leftAt = keptAt;
      void keep();
      change({ isHeld: news.isHeld, notice: news.isHeld ? HELD_ELSEWHERE : null });
    } else if (news.kind === 'ended' && news.draftId === draft.draftId && news.accountId === accountId) {
      if (isSending) {
        endedMeanwhile = news.how;
        end();
      } else if (news.how === 'sent' && changedAt > leftAt) startAnew(SENT_WITHOUT_LATEST);
      else finish(ending.kind === 'discarding' ? undefined : news.how);
    }
  }

  /** The same words as another letter: the earlier one may have arrived. */
  function startAnew(notice: string): void {
    rename(letter(), { isHeld: false });
    touch({ notice });
  }

  /** Another window has written on. */
  function takeVersion(other: ComposerDraftSnapshot): void {
    if (snapshot().isHeld || (isTouched && other.savedAt < changedAt)) return;
    const own = snapshotNow();
    changedAt = keptAt = other.savedAt;
    serverSavedAt = other.serverSavedAt;
    disarmTimers();
    // Whoever wrote last puts it into the mailbox, unless that window has gone.
    if (serverSavedAt < changedAt) coarseTimer = setTimeout(() => void save(), 2 * SERVER_SAVE_MS);
    const saveState = serverSavedAt < changedAt ? 'journaled' : 'saved';
    if (snapshotContentKey(own) === snapshotContentKey(other)) return change({ saveState });
    const { accountId, draft } = snapshot();
    const { fromAddress, bodyFormat = 'html', bodyHtml, subject, attachments, inlineParts } = other;
    isBodyPristine = false;
    const next: ComposerDraft = {
      ...draft,
      to: recipientsFromTexts(other.to),
      cc: recipientsFromTexts(other.cc),
      bcc: recipientsFromTexts(other.bcc),
      subject,
      bodyFormat,
      bodyHtml: bodyHtml === own.bodyHtml ? bodyHtml : sanitize(bodyHtml),
      attachments,
      inlineParts,
    };
    show(withSender(next, accountId, fromAddress || draft.fromAddress), { typed: NOTHING_TYPED, saveState });
  }

  /** From now on nothing is written down any more. */
  function end(): void {
    isEnded = true;
    disarmTimers();
  }

  function finish(elsewhere?: 'sent' | 'discarded'): void {
    if (snapshot().ending.kind === 'closed') return;
    end();
    change({ ending: { kind: 'closed' } });
    ports.onClosed(elsewhere);
  }

  void opening.coming?.arrived.then((arrived) => {
    if (isEnded) return;
    nextVersion();
    change({ draft: joinArrived(letter(), arrived), coming: 0 });
    if (isTouched) armTimers();
  });

  // ------------------------------------------------------------------------------------ the user

  function addFiles(added: ComposerDraft['attachments'], attachNotice: string | null): void {
    const { draft, isHeld } = snapshot();
    if (isHeld && added.length > 0) return change({ attachNotice: NOT_ATTACHED });
    if (added.length === 0) change({ attachNotice });
    else touch({ draft: { ...draft, attachments: [...draft.attachments, ...added] }, attachNotice });
  }

  /** What was written in it is gone again, so it need not lie among the drafts. */
  function isBlank(): boolean {
    if (isReopened || snapshot().coming > 0) return false;
    const draft = wholeLetter();
    return draft.attachments.length === 0 && wordsOf(draft) === wordsOf(seed(snapshot().accountId, draft.fromAddress));
  }

  async function dropBlank(): Promise<void> {
    const { accountId, draft } = snapshot();
    disarmTimers();
    change({ ending: { kind: 'discarding' } });
    await saving;
    if (serverSavedAt > 0) await runTask(accountId, discardOf(accountId, draft.draftId).task);
    await desk.forgetDraft(draft.draftId).catch(() => {});
  }

  /** Brings the letter into its mailbox, which then has the only copy. When that fails, the user is asked. */
  async function putAway(): Promise<boolean> {
    if (!isTouched || isEnded) return true;
    if (isBlank()) {
      await dropBlank();
      return true;
    }
    const fail = (reason: string) => {
      change({ ending: { kind: 'close_failed', reason } });
      return false;
    };
    change({ ending: { kind: 'closing' } });
    const isKept = await keep();
    if (snapshot().coming > 0) return fail('files of the original message are still on their way');
    // A file that was on its way may join the letter meanwhile.
    while (hasUnsaved()) {
      if (await save()) continue;
      const { saveFailure } = snapshot();
      return fail(isKept ? `${saveFailure}` : `${saveFailure}. It could not be kept on this computer either`);
    }
    await desk.forgetDraft(snapshot().draft.draftId).catch(() => {});
    return true;
  }

  return {
    snapshot,
    subscribe,
    know,
    hear,
    keep,
    letter: wholeLetter,
    project,
    renew,
    save,
    putAway,
    isPristine: () => !isTouched,
    /** The classification of the last save, for whoever is about to send. */
    isSaveRefused: () => classifySaveDraftFailure(snapshot().saveFailure) === 'provider_refused',

    /** Offers what an earlier run could not put away. */
    async lookForRest(declined: ReadonlySet<string>): Promise<void> {
      if (kept) return;
      const answer = await desk.keptDrafts().catch(() => ({ ok: false }) as const);
      if (!answer.ok || isEnded) return;
      const offered = answer.drafts.filter(({ draftId }) => !declined.has(draftId));
      const restorable = pickRestorableJournal(snapshot().draft.draftId, startedAt, offered);
      if (restorable) change({ restorable });
    },

    declineRest: () => change({ restorable: null }),

    showIn: (next: BodyEditor | null) => void (editor = next),
    /** As it stands in a letter of plain text. */
    signature(): string {
      const { accountId, draft } = snapshot();
      const own = resolveSignatureFor(facts.signatures, { accountId, fromAddress: draft.fromAddress });
      return plainTextOf(buildSignatureBlock(own));
    },

    writeBody(body: BodyText): void {
      isBodyPristine = false;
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
      const draft = wholeLetter();
      if (draft !== snapshot().draft) touch({ draft, typed: NOTHING_TYPED });
    },
    showRow: (kind: 'cc' | 'bcc') => change({ shownRows: { ...snapshot().shownRows, [kind]: true } }),

    /** An address of another mailbox takes a new letter there; an answer stays in its own. */
    chooseSender(accountId: AccountId, fromAddress: string): void {
      const { accountId: formerId } = snapshot();
      const before = letter();
      const draft = withSender(before, accountId, fromAddress);
      isSenderSettled = true;
      if (accountId === formerId) show(draft);
      else {
        if (isTouched || isReopened) cleanUp.push(discardOf(formerId, before.draftId));
        rename(draft, { accountId });
      }
      // A new letter without a word in it is not worth keeping yet.
      if (isTouched || isReopened) touch();
    },

    toggleFormat(): void {
      const draft = letter();
      isBodyPristine = false;
      show({ ...draft, bodyFormat: isPlain(draft) ? 'html' : 'plain' });
      touch();
    },

    insertTemplate(template: TemplateText): void {
      const draft = letter();
      const result = applyTemplateToDraft(draft, template);
      if (!result.ok) return change({ notice: result.message });
      const { to, cc, bcc, subject, applied } = result;
      isBodyPristine = false;
      // There it can be undone.
      if (applied.includes('body')) editor?.putFirst(template.body);
      const { bodyHtml } = editor ? letter() : result;
      show({ ...letter(), to, cc, bcc, subject, bodyHtml });
      touch({ notice: 'The template was inserted. Nothing was sent.' });
    },

    async pickFiles(): Promise<void> {
      let result;
      try {
        result = await desk.pickAttachment();
      } catch (error) {
        const why = error instanceof Error && error.message.trim() ? error.message.trim() : String(error);
        const attachNotice = `Tavren Mail couldn’t open the file picker (${why}). Nothing was attached — try again.`;
        return change({ attachNotice });
      }
      if (result) addFiles(result.picked.map(attachmentOf), formatDropNotices(result.dropped, result.picked) ?? null);
    },

    async addFiles(files: readonly File[]): Promise<void> {
      const { added, picked, dropped } = await filesToAttachments(files, snapshot().draft.attachments, desk.stageFile);
      addFiles(added, formatDropNotices(dropped, picked) ?? null);
    },

    removeFile(id: string): void {
      const { draft } = snapshot();
      const attachments = draft.attachments.filter((file) => file.id !== id);
      touch({ draft: { ...draft, attachments }, attachNotice: null });
    },

    /** For a picture in the text. */
    async takePicture(file: File): Promise<{ ok: true; cid: string } | { ok: false; message: string }> {
      const { picked, dropped } = await desk
        .stageFile(file)
        .catch(() => ({ picked: [], dropped: [{ name: file.name, reason: 'unreadable' as const }] }));
      const [picture] = picked;
      if (!picture) return { ok: false, message: formatDropNotices(dropped) ?? WRONG_PICTURE };
      const { detectedMime, sizeBytes, sha256, fileName } = picture;
      if (!detectedMime || !PICTURE_TYPES.has(detectedMime)) return { ok: false, message: WRONG_PICTURE };
      const { draft } = snapshot();
      const cid = `tn-picture-${crypto.randomUUID()}.${draft.draftId}@tavren-mail`;
      const part: InlinePart = { cid, mime: detectedMime, sizeBytes, sha256, ...(fileName && { filename: fileName }) };
      change({ draft: { ...draft, inlineParts: [...(draft.inlineParts ?? []), part] } });
      return { ok: true, cid };
    },

    async pictureOf(cid: string): Promise<string | null> {
      if (snapshot().draft.comingPictures?.some((picture) => picture.cid === cid)) await opening.coming?.arrived;
      const part = snapshot().draft.inlineParts?.find((one) => one.cid === cid);
      return part ? desk.stagedPicture(part.sha256).catch(() => null) : null;
    },

    grant: (override: keyof SendOverrides) => change({ overrides: { ...snapshot().overrides, [override]: true } }),
    say(notice: string | null): void {
      noticedAt = Date.now();
      change({ notice });
    },
    dismissAttachNotice: () => change({ attachNotice: null }),

    startAnew: () => startAnew('This is now a new message — nothing has been sent'),

    /** Has the letter sent. Meanwhile only this send says how it ended. */
    async sendBy(send: () => Promise<boolean>): Promise<void> {
      isSending = true;
      leftAt = changedAt;
      const isSent = await send().finally(() => (isSending = false));
      if (isSent) end();
      else if (endedMeanwhile) finish(endedMeanwhile);
      else if (hasUnsaved()) armTimers();
    },

    async close(): Promise<void> {
      if (isSending || isBusy(snapshot().ending)) return;
      if (await putAway()) finish();
    },

    /** The copy on this computer stays, and the next composer offers it. */
    closeAnyway(): void {
      void keep();
      finish();
    },

    hold: (isHeld: boolean) => change({ isHeld }),
    askDiscard: () => change({ ending: { kind: 'discard_asked' } }),
    keepEditing: () => change({ ending: OPEN }),

    async discard(): Promise<void> {
      const { accountId, draft } = snapshot();
      disarmTimers();
      change({ ending: { kind: 'discarding' } });
      await saving;
      const own = isTouched || isReopened ? [discardOf(accountId, draft.draftId)] : [];
      for (const { accountId: placeId, task } of [...cleanUp, ...own]) {
        const outcome = await runTask(placeId, task);
        if (outcome.ok) continue;
        change({ ending: { kind: 'discard_failed', reason: outcome.error || 'the mail engine gave no reason' } });
        if (hasUnsaved()) armTimers();
        return;
      }
      await desk.forgetDraft(draft.draftId).catch(() => {});
      finish();
    },

    /** Another letter has taken its place. */
    leave: end,
    /** The window goes: nothing can wait for a pause any more. */
    keepLastWords(): void {
      if (fineTimer !== undefined) void keep();
    },

    /** What keeps the letter from being sent, the gravest first; null when nothing does. */
    blocker(): SendBlocker | null {
      const { accountId, draft, typed, isBodyEmpty, coming, overrides } = snapshot();
      const account = accountOf(accountId);
      const isPlatform = account?.source === 'platform';
      const sender = fromSendability({
        route: isPlatform ? 'platform' : 'engine',
        writable: isPlatform ? account.capabilities?.send === true : account !== undefined,
        sendIdentityCount: account?.sendAsIdentities.length ?? 0,
        effectiveFrom: draft.fromAddress,
      });
      if (!sender.ok) return { kind: 'sender', reason: sender.reason };
      if (!planDraftAttachmentBudget(draft.attachments).withinBudget) return { kind: 'files' };
      if (coming > 0) return { kind: 'coming', count: coming };
      if (KINDS.some((kind) => draft[kind].length > MOST_RECIPIENTS)) return { kind: 'crowd' };
      // What is being typed is judged when it is finished: until then it can only help.
      const chips = (kind: RecipientKind) => [
        ...draft[kind],
        ...parseRecipients(typed[kind]).filter(({ valid }) => valid),
      ];
      // The text itself may be long, and whether it is empty is known.
      const bodyHtml = isBodyEmpty ? '' : 'text';
      const content = validateForSend(
        { ...draft, to: chips('to'), cc: chips('cc'), bcc: chips('bcc'), bodyHtml },
        overrides,
      );
      return content.ok ? null : { kind: 'content', reasons: content.reasons };
    },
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
const discardOf = (accountId: AccountId, draftId: string): MailboxTask => ({
  accountId,
  task: { op: 'discard_draft', draft_id: draftId },
});
const rowsOf = ({ cc, bcc }: ComposerDraft) => ({ cc: cc.length > 0, bcc: bcc.length > 0 });
const isBusy = ({ kind }: Ending) => kind === 'closing' || kind === 'discarding';
