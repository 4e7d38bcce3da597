/**
 * One letter that is being written, from its first word until it is closed, thrown away or sent. It knows what the view
 * shows and never has heard of React. Every pause is kept on this computer, every longer while also in its mailbox.
 */
import type { DraftNews } from '../../../bridge/compose.ts';
import type { TavrenComposeBridge } from '../../../bridge/bridge.ts';
import type { ExecuteTaskCommand } from '../../../bridge/gates.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { buildSaveDraftTask } from '../../engine/tasks.ts';
import { resolveSignatureFor } from '../../data/render/signatures.ts';
import type { ComposerDraftSnapshot } from '../../shared/compose/draftSnapshot.ts';
import { classifySaveDraftFailure } from '../../shared/saveDraftFailure.ts';
import type { SignaturesMap } from '../../shared/settings/settingsState.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { createStore } from '../createStore.ts';
import type { TaskOutcome } from '../mailTasks.ts';
import { applyTemplateToDraft, type TemplateText } from './applyTemplate.ts';
import { attachmentOf, filesToAttachments, formatDropNotices } from './attachments.ts';
import type { ComingFiles, ComposeMode, ComposerDraft, InlinePart, RecipientChip, RecipientKind } from './draft.ts';
import { joinArrived } from './model/quotedPictures.ts';
import {
  bodyIsEmpty,
  planDraftAttachmentBudget,
  validateForSend,
  type SendOverrides,
  type SendProblem,
} from './model/readiness.ts';
import { parseRecipients, recipientsFromTexts } from './model/recipients.ts';
import { toRfc822 } from './model/rfc822.ts';
import { newDraftId, seedDraft, type Sanitize } from './model/seedDraft.ts';
import { DEFAULT_FROM_ADDRESS, fromSendability, type FromProblem } from './model/sendingMailbox.ts';
import {
  composeModeFromSnapshot,
  pickRestorableJournal,
  snapshotContentKey,
  snapshotFromDraft,
} from './model/snapshots.ts';

/** A pause in typing after which the letter is kept here, and how long that may be put off. */
const AUTOSAVE_MS = 300;
const LONGEST_UNKEPT_MS = 1000;
/** From the first change of a burst until its mailbox gets it. */
const SERVER_SAVE_MS = 8000;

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
  /** Has the mail engine change mail; absent where none can be reached. */
  runTask: ((accountId: AccountId, task: ExecuteTaskCommand['task']) => Promise<TaskOutcome>) | undefined;
  sanitize: Sanitize;
  /** Tells the window that words are in the letter now. */
  onDirty(draftId: string): void;
  /** The letter goes on under another id. */
  onRenamed(draftId: string): void;
  /** Says it when the letter came to its end somewhere else. */
  onClosed(elsewhere?: 'sent' | 'discarded'): void;
  writerId: string;
  autosaveMs?: number;
  serverSaveMs?: number;
}

export interface Opening {
  mode: ComposeMode;
  draftId: string;
  accountId: AccountId;
  coming?: ComingFiles | undefined;
  /** A letter that another window handed over is no rest of an earlier run. */
  isHandedOver?: boolean;
}

/** What the editor has, computed only when someone needs it. */
export interface BodyText {
  html(): string;
  isEmpty: boolean;
}

export type SendBlocker =
  | { kind: 'sender'; reason: FromProblem }
  | { kind: 'files' }
  | { kind: 'coming'; count: number }
  | { kind: 'content'; reasons: SendProblem[] };

const NOTHING_TYPED = { to: '', cc: '', bcc: '' };
const OPEN: Ending = { kind: 'open' };
const KINDS = ['to', 'cc', 'bcc'] as const;
const PICTURE_TYPES: ReadonlySet<string> = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp']);
const WRONG_PICTURE = 'Only PNG, JPEG, GIF and WebP pictures can stand in a message. Attach the file instead.';

export type ComposerSession = ReturnType<typeof createComposerSession>;

export function createComposerSession(ports: ComposerSessionPorts, opening: Opening, firstFacts: ComposerFacts) {
  const { desk, runTask, sanitize, writerId, autosaveMs = AUTOSAVE_MS, serverSaveMs = SERVER_SAVE_MS } = ports;
  const startedAt = Date.now();
  let facts = firstFacts;
  let isBodyPristine = opening.mode.kind !== 'draft';
  let isSenderChosen = opening.mode.kind === 'draft' && opening.mode.seed.fromAddress !== '';
  /** The editor's newest text, until the draft has it. */
  let unread: BodyText | undefined;
  /** Grows with every change of the letter, by whomever. */
  let version = 0;
  /** The one that its mailbox has. */
  let savedVersion: number | undefined;
  let isTouched = false;
  let changedAt = startedAt;
  let serverSavedAt = 0;
  let revision = 0;
  let projection: { version: number; rfc822: string } | undefined;
  let fineTimer: ReturnType<typeof setTimeout> | undefined;
  let coarseTimer: ReturnType<typeof setTimeout> | undefined;
  let unkeptSince = 0;
  let saving: Promise<boolean> | undefined;
  /** Left behind in another mailbox when the letter moved to this one. */
  let leftBehind: { accountId: AccountId; draftId: string } | undefined;
  let isEnded = false;
  /** Its own send says how it ended. */
  let isSending = false;

  const { snapshot, subscribe, set } = createStore<ComposerState>(firstState());
  const change = (patch: Partial<ComposerState>) => {
    const state = snapshot();
    const isNew = Object.entries(patch).some(([name, value]) => !Object.is(state[name as keyof ComposerState], value));
    if (isNew) set({ ...state, ...patch });
  };

  // ------------------------------------------------------------------------------- how it begins

  function senderOf(accountId: AccountId): Pick<ComposerDraft, 'fromAddress' | 'fromName'> {
    const account = facts.accounts.find((one) => one.accountId === accountId);
    const identities = account?.sendAsIdentities ?? [];
    const last = facts.lastIdentity?.[accountId]?.toLowerCase();
    const identity =
      identities.find(({ address }) => address.toLowerCase() === last) ??
      identities.find(({ isDefault }) => isDefault) ??
      identities[0];
    return { fromAddress: identity?.address ?? account?.email ?? '', ...nameOf(accountId, identity?.address) };
  }

  function nameOf(accountId: AccountId, address: string | undefined): Pick<ComposerDraft, 'fromName'> {
    const account = facts.accounts.find((one) => one.accountId === accountId);
    const identity = account?.sendAsIdentities.find((one) => one.address === address);
    const name = identity?.displayName ?? account?.importedDisplayName;
    return name && name !== address ? { fromName: name } : {};
  }

  function seed(mode: ComposeMode, draftId: string, accountId: AccountId): ComposerDraft {
    const sender = senderOf(accountId);
    const signature = resolveSignatureFor(facts.signatures, { accountId, fromAddress: sender.fromAddress });
    const draft = seedDraft(draftId, mode, sender.fromAddress, signature, sanitize);
    const bodyFormat = mode.kind === 'draft' ? draft.bodyFormat : facts.formatOf(accountId);
    return {
      ...draft,
      ...(bodyFormat && { bodyFormat }),
      ...(draft.fromAddress === sender.fromAddress ? sender : nameOf(accountId, draft.fromAddress)),
    };
  }

  function firstState(): ComposerState {
    const draft = seed(opening.mode, opening.draftId, opening.accountId);
    return {
      draft,
      accountId: opening.accountId,
      bodyKey: 0,
      isBodyEmpty: bodyIsEmpty(draft.bodyHtml),
      typed: NOTHING_TYPED,
      shownRows: rowsOf(draft),
      saveState: 'idle',
      saveFailure: null,
      coming: opening.coming?.count ?? 0,
      restorable: null,
      attachNotice: null,
      notice: null,
      overrides: {},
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

  /** Called for everything that the user does to the letter. */
  function touch(patch: Partial<ComposerState> = {}): void {
    if (isEnded) return;
    version++;
    changedAt = Date.now();
    isTouched = true;
    ports.onDirty(snapshot().draft.draftId);
    change({ ...patch, notice: patch.notice ?? null, saveState: 'saving' });
    // After a deletion no timer may write the letter anew.
    if (snapshot().ending.kind === 'discarding') return;
    armTimers();
  }

  function armTimers(): void {
    const now = Date.now();
    if (fineTimer === undefined) unkeptSince = now;
    clearTimeout(fineTimer);
    fineTimer = setTimeout(() => void keep(), Math.max(0, Math.min(autosaveMs, unkeptSince + LONGEST_UNKEPT_MS - now)));
    if (runTask) coarseTimer ??= setTimeout(() => void save(), serverSaveMs);
  }

  function disarmTimers(): void {
    clearTimeout(fineTimer);
    clearTimeout(coarseTimer);
    fineTimer = coarseTimer = undefined;
  }

  /** With what stands in a recipient field, which is never left out in silence. */
  function withTyped(draft: ComposerDraft): ComposerDraft {
    const { typed } = snapshot();
    const chips = (kind: RecipientKind) =>
      typed[kind].trim() ? [...draft[kind], ...parseRecipients(typed[kind])] : draft[kind];
    return { ...draft, to: chips('to'), cc: chips('cc'), bcc: chips('bcc') };
  }

  /** Gives the letter a new id, under which nobody knows it yet. */
  function startUnder(draft: ComposerDraft): void {
    void desk.forgetDraft(draft.draftId).catch(() => {});
    draft.draftId = newDraftId();
    savedVersion = undefined;
    serverSavedAt = 0;
  }

  const snapshotNow = () =>
    snapshotFromDraft(withTyped(letter()), snapshot().accountId, {
      revision,
      writerId,
      savedAt: changedAt,
      serverSavedAt,
    });

  /** Keeps the letter on this computer and shows it to another window that has it open. */
  async function keep(): Promise<void> {
    clearTimeout(fineTimer);
    fineTimer = undefined;
    if (isEnded) return;
    const keeping = version;
    revision++;
    const answer = await desk.keepDraft(snapshotNow()).catch(() => ({ ok: false, reason: 'not_written' }) as const);
    if (version !== keeping) return;
    if (answer.ok) {
      if (snapshot().saveState === 'saving') change({ saveState: 'journaled' });
    } else if (answer.reason !== 'ended') {
      change({ saveState: 'failed', saveFailure: 'it could not be kept on this computer' });
    }
  }

  // -------------------------------------------------------------------------------- its mailbox

  /** The same bytes for the same letter: whoever has confirmed them need not be asked again. */
  function project(): string {
    const draft = withTyped(letter());
    if (projection?.version !== version) projection = { version, rfc822: toRfc822(draft, sanitize) };
    return projection.rfc822;
  }

  /** True when the mailbox has all that was written by now. */
  async function save(): Promise<boolean> {
    clearTimeout(coarseTimer);
    coarseTimer = undefined;
    if (saving) await saving;
    if (isEnded || !runTask) return false;
    if (savedVersion === version) return true;
    saving = saveOnce(runTask).finally(() => (saving = undefined));
    return saving;
  }

  async function saveOnce(run: NonNullable<typeof runTask>): Promise<boolean> {
    const { accountId } = snapshot();
    const { draftId, fromAddress } = letter();
    const writing = version;
    const beganAt = Date.now();
    const from = fromAddress === DEFAULT_FROM_ADDRESS ? undefined : fromAddress;
    const outcome = await run(accountId, buildSaveDraftTask(draftId, project(), from)).catch(
      (error: unknown): TaskOutcome => ({ ok: false, error: error instanceof Error ? error.message : String(error) }),
    );
    if (isEnded || draftId !== snapshot().draft.draftId) return false;
    if (!outcome.ok) {
      change({ saveState: 'failed', saveFailure: outcome.error || 'the mail engine gave no reason' });
      return false;
    }
    savedVersion = writing;
    serverSavedAt = beganAt;
    if (version === writing) change({ saveState: 'saved', saveFailure: null });
    // The copy here need not be offered after a crash any more.
    void keep();
    if (leftBehind) {
      const { accountId: formerId, draftId: formerDraft } = leftBehind;
      leftBehind = undefined;
      void run(formerId, { op: 'discard_draft', draft_id: formerDraft });
    }
    return version === writing;
  }

  // --------------------------------------------------------------------------- replaced from outside

  /** Puts another text into the editor. */
  function replace(draft: ComposerDraft, patch: Partial<ComposerState> = {}): void {
    unread = undefined;
    const { bodyKey, shownRows } = snapshot();
    const rows = rowsOf(draft);
    change({
      draft,
      bodyKey: bodyKey + 1,
      isBodyEmpty: bodyIsEmpty(draft.bodyHtml),
      shownRows: { cc: shownRows.cc || rows.cc, bcc: shownRows.bcc || rows.bcc },
      ...patch,
    });
  }

  /** Late answers about mailboxes and settings reach a letter that nobody has written in. */
  function know(next: ComposerFacts): void {
    const hadFormat = facts.formatOf(snapshot().accountId);
    facts = next;
    const { accountId, draft } = snapshot();
    const sender = isSenderChosen
      ? { fromAddress: draft.fromAddress, ...nameOf(accountId, draft.fromAddress) }
      : senderOf(accountId);
    if (!sender.fromAddress) return;
    const signature = resolveSignatureFor(facts.signatures, { accountId, fromAddress: sender.fromAddress });
    if (isBodyPristine && !isTouched) {
      const fresh = seedDraft(draft.draftId, draft.mode, sender.fromAddress, signature, sanitize);
      if (fresh.bodyHtml !== draft.bodyHtml || hadFormat !== facts.formatOf(accountId)) {
        replace({ ...draft, ...sender, bodyHtml: fresh.bodyHtml, bodyFormat: facts.formatOf(accountId) });
        return;
      }
    }
    if (sender.fromAddress !== draft.fromAddress || sender.fromName !== draft.fromName) {
      change({ draft: { ...snapshot().draft, ...sender } });
    }
  }

  function hear(news: DraftNews): void {
    const { draft, accountId } = snapshot();
    if (news.kind === 'ended') {
      if (news.draftId !== draft.draftId || news.accountId !== accountId || isEnded) return;
      if (isSending) end();
      else finish(news.how);
      return;
    }
    const { draft: other } = news;
    if (other.draftId !== draft.draftId || other.writerId === writerId || isEnded) return;
    revision = Math.max(revision, other.revision);
    const own = snapshotNow();
    if (snapshotContentKey(own) === snapshotContentKey(other)) return;
    version++;
    const { subject, bodyHtml, bodyFormat, fromAddress, attachments, inlineParts } = other;
    const next: ComposerDraft = {
      ...draft,
      to: recipientsFromTexts(other.to),
      cc: recipientsFromTexts(other.cc),
      bcc: recipientsFromTexts(other.bcc),
      subject,
      bodyFormat: bodyFormat ?? 'html',
      attachments,
      inlineParts,
      ...(fromAddress && { fromAddress, ...nameOf(accountId, fromAddress) }),
    };
    if (bodyHtml === own.bodyHtml) change({ draft: { ...next, bodyHtml }, typed: NOTHING_TYPED });
    else replace({ ...next, bodyHtml: sanitize(bodyHtml) }, { typed: NOTHING_TYPED });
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
    version++;
    change({ draft: joinArrived(letter(), arrived), coming: 0 });
    if (isTouched) armTimers();
  });

  // ------------------------------------------------------------------------------------ the user

  return {
    snapshot,
    subscribe,
    know,
    hear,
    keep,
    letter: () => withTyped(letter()),
    project,
    save,
    isPristine: () => !isTouched,
    hasUnsaved: () => isTouched && savedVersion !== version,
    /** The classification of the last save, for whoever is about to send. */
    isSaveRefused: () => classifySaveDraftFailure(snapshot().saveFailure) === 'provider_refused',

    /** Offers what an earlier run could not put away. */
    async lookForRest(): Promise<void> {
      if (opening.isHandedOver) return;
      const kept = await desk.keptDrafts().catch(() => ({ ok: false }) as const);
      if (!kept.ok || isEnded) return;
      const restorable = pickRestorableJournal(snapshot().draft.draftId, startedAt, kept.drafts);
      if (restorable) change({ restorable });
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
      if (KINDS.every((kind) => !snapshot().typed[kind].trim())) return;
      touch({ draft: withTyped(letter()), typed: NOTHING_TYPED });
    },
    showRow: (kind: 'cc' | 'bcc') => change({ shownRows: { ...snapshot().shownRows, [kind]: true } }),

    /** An address of another mailbox takes a new letter there; an answer stays in its own. */
    chooseSender(accountId: AccountId, fromAddress: string): void {
      const former = { accountId: snapshot().accountId, draftId: snapshot().draft.draftId };
      const isMoving = accountId !== former.accountId;
      const { fromName: _, ...rest } = letter();
      const draft: ComposerDraft = { ...rest, fromAddress, ...nameOf(accountId, fromAddress) };
      isSenderChosen = true;
      if (isMoving) {
        if (saving || serverSavedAt > 0) leftBehind = former;
        startUnder(draft);
      }
      if (isBodyPristine) {
        const signature = resolveSignatureFor(facts.signatures, { accountId, fromAddress });
        const { bodyHtml } = seedDraft(draft.draftId, draft.mode, fromAddress, signature, sanitize);
        replace({ ...draft, bodyHtml }, { accountId });
      } else {
        change({ draft, accountId });
      }
      if (isMoving) ports.onRenamed(draft.draftId);
      if (isTouched) touch();
    },

    toggleFormat(): void {
      const draft = letter();
      isBodyPristine = false;
      replace({ ...draft, bodyFormat: draft.bodyFormat === 'plain' ? 'html' : 'plain' });
      touch();
    },

    insertTemplate(template: TemplateText): void {
      const result = applyTemplateToDraft(letter(), template);
      if (!result.ok) return change({ notice: result.message });
      const { to, cc, bcc, subject, bodyHtml } = result;
      isBodyPristine = false;
      replace({ ...snapshot().draft, to, cc, bcc, subject, bodyHtml });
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
      if (!result || isEnded) return;
      const added = result.picked.map(attachmentOf);
      const attachNotice = formatDropNotices(result.dropped, result.picked) ?? null;
      if (added.length === 0) return change({ attachNotice });
      const { draft } = snapshot();
      touch({ draft: { ...draft, attachments: [...draft.attachments, ...added] }, attachNotice });
    },

    async addFiles(files: readonly File[]): Promise<void> {
      const { added, picked, dropped } = await filesToAttachments(files, snapshot().draft.attachments, desk.stageFile);
      if (isEnded) return;
      const attachNotice = formatDropNotices(dropped, picked) ?? null;
      if (added.length === 0) return change({ attachNotice });
      const { draft } = snapshot();
      touch({ draft: { ...draft, attachments: [...draft.attachments, ...added] }, attachNotice });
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
    say: (notice: string | null) => change({ notice }),

    /** The same words as another letter: the earlier one may have arrived. */
    startAnew(): void {
      const draft = { ...letter() };
      startUnder(draft);
      change({ draft });
      ports.onRenamed(draft.draftId);
      touch({ notice: 'This is now a new message — nothing has been sent' });
    },

    /** Around its own send, which says itself how it ended. */
    beginSending: () => void (isSending = true),
    endSending(isSent: boolean): void {
      isSending = false;
      if (isSent) end();
    },

    async close(): Promise<void> {
      const { ending, draft } = snapshot();
      if (ending.kind === 'closing' || ending.kind === 'discarding') return;
      if (isTouched && !isEnded) {
        disarmTimers();
        change({ ending: { kind: 'closing' } });
        await keep();
        if (!(await save())) {
          const reason = snapshot().saveFailure ?? 'no mail engine is running';
          return change({ ending: { kind: 'close_failed', reason } });
        }
        await desk.forgetDraft(draft.draftId).catch(() => {});
      }
      finish();
    },

    /** The copy on this computer stays, and the next composer offers it. */
    closeAnyway: () => finish(),

    askDiscard: () => change({ ending: { kind: 'discard_asked' } }),
    keepEditing: () => change({ ending: OPEN }),

    async discard(): Promise<void> {
      const { accountId, draft } = snapshot();
      disarmTimers();
      change({ ending: { kind: 'discarding' } });
      await saving;
      if (runTask && (isTouched || opening.mode.kind === 'draft')) {
        const outcome = await runTask(accountId, { op: 'discard_draft', draft_id: draft.draftId });
        if (!outcome.ok) {
          change({ ending: { kind: 'discard_failed', reason: outcome.error || 'the mail engine gave no reason' } });
          if (savedVersion !== version) armTimers();
          return;
        }
      }
      await desk.forgetDraft(draft.draftId).catch(() => {});
      finish();
    },

    /** The letter of an earlier run takes this one's place, under its own name and with all that it had. */
    restorableMode(): Opening | undefined {
      const { restorable } = snapshot();
      if (!restorable) return undefined;
      const mode = composeModeFromSnapshot(restorable);
      return { mode, draftId: mode.draftId, accountId: mode.accountId, isHandedOver: true };
    },

    /** The view is gone without a word: the letter is put away all the same. */
    leave(): void {
      if (isEnded || !isTouched) return disarmTimers();
      void keep();
      void save();
    },

    /** What keeps the letter from being sent, the gravest first; null when nothing does. */
    blocker(): SendBlocker | null {
      const { accountId, draft, isBodyEmpty, coming, overrides } = snapshot();
      const account = facts.accounts.find((one) => one.accountId === accountId);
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
      // The text itself may be long, and whether it is empty is known.
      const letter = { ...withTyped(draft), bodyHtml: isBodyEmpty ? '' : 'text' };
      const content = validateForSend(letter, overrides);
      return content.ok ? null : { kind: 'content', reasons: content.reasons };
    },
  };
}

const rowsOf = ({ cc, bcc }: ComposerDraft) => ({ cc: cc.length > 0, bcc: bcc.length > 0 });
