/**
 * The one place where what an agent asks for is done. Whoever brings the request, it passes the same questions in the same
 * order: is everything stopped, is it too late, may agents do that at all, can it be done, does the user agree, and does all
 * of that still hold after their yes.
 */
import { fieldsOf, isFilledText, isNonEmptyText } from '../../../bridge/values.ts';
import type { FolderTreeNode } from '../../data/threadLists.ts';
import { type AccountId, isPlatformShapedAccountId } from '../../engine/accounts.ts';
import type { AutonomyLevel } from '../../engine/commands.ts';
import { QUARANTINE_FOLDER, type IntentPreviewToken } from '../../engine/tasks.ts';
import { failureText } from '../../shared/failureText.ts';
import type { LocalToolExecutor, LocalToolRequest, LocalToolResult } from '../auth/tavrenChat.ts';
import type {
  MailToolRequest,
  MailToolResult,
  MailToolRunner,
  ToolAnswer,
  ToolArguments,
} from '../auth/toolRequest.ts';
import { batchFolderAllowed, batchScopeOf, createBatchGrants, grantKey, placeOf } from './batchGrants.ts';
import { withFolderKeys } from './calledFolders.ts';
import { sendDomain } from './domainSending.ts';
import { resolveScopedAccountId } from './engineStore.ts';
import { withOpenNames } from './eventNames.ts';
import { writeInvitationReply } from './invitationReply.ts';
import type {
  ConfirmedAction,
  MailDomainSendSeam,
  MailEvidence,
  MailImapStore,
  MailIntentPreviewUI,
  MailKillSwitch,
  ReadFolders,
} from './mailTool.ts';
import { needsFolders, obstacleTo, targetOf } from './obstacles.ts';
import type { MailCalendarStore } from './platformBackedCalendarStore.ts';
import { createRepeatedRequests } from './repeatedRequests.ts';
import { buildSendEnvelope } from './sendEnvelope.ts';
import {
  autonomyRefusal,
  BATCHABLE_TOOLS,
  DEFERRED_P4,
  mailboxRefusal,
  MESSAGE_TOOLS,
  READ_TOOLS,
} from './toolClasses.ts';
import { failed, type Failed } from './toolFailure.ts';
import { readFor } from './toolReads.ts';
import { failureOf, resultOf, TOOL_OUTPUT_MAX_CHARS } from './toolResult.ts';

/**
 * Ten minutes. It applies only where `batchTtlMs` is left out.
 */
export const BATCH_APPROVAL_TTL_MS = 10 * 60 * 1000;
export { mostRestrictiveAutonomy } from './toolClasses.ts';
/** For what the assistant asks in a chat. */
const CHAT_TOOL_LIFETIME_MS = 60_000;

export interface MailToolExecutorOptions {
  /**
   * Must tell epoch milliseconds, since it is compared with the parsed `expires_at` and also times
   * the batch grants. `Date.now` stands in where it is missing.
   */
  now?(): number;
  /** Without it, agents may do whatever the user agrees to. Rejects where the user's setting can't be read. */
  autonomy?: { level(args: ToolArguments): Promise<AutonomyLevel> };
  /** Gets notes without any content or address. */
  audit?(note: string): void;
  batchTtlMs?: number;
  /**
   * Without it, folder checks run on an empty list, and `mail_quarantine` is refused before the
   * user is asked.
   */
  foldersForAccount?: ReadFolders;
  /** Whether nobody knows of an answer to this invitation if it has left. A second one might contradict it. */
  isAnswerInDoubt?(accountId: AccountId, messageId: string): Promise<boolean>;
  /** Whether mail there takes labels that are no folders. */
  hasCategories?(accountId: AccountId): boolean;
  evidence?: MailEvidence;
  /**
   * Counts as true when left out, so content goes unfenced only where this is explicitly false.
   */
  fenceContent?: boolean;
  domainSend?: MailDomainSendSeam;
  attachmentOutputMaxChars?: number;
  /** Writes down what a request does, and keeps it from running where that can't be. */
  record?(request: MailToolRequest, run: () => Promise<MailToolResult>): Promise<MailToolResult>;
}

/**
 * What one request carries from step to step. A step that rewrites the arguments makes a new copy
 * instead of changing this one, so the caller's object still holds what was asked.
 */
interface Call {
  tool: string;
  args: ToolArguments;
  /** In epoch milliseconds. */
  deadline: number;
  /**
   * Empty where the request names no conversation. Then no batch is offered, and every gated
   * change is asked about on its own.
   */
  conversationId: string;
  signal: AbortSignal | undefined;
  /** The message that it is about, as the store answers it. */
  target?: ToolAnswer;
}

/**
 * A message ready to leave. The same `rfc822` text goes into the question to the user and into the
 * envelope that is reported after sending.
 */
interface Letter {
  accountId: string;
  draftId: string;
  fromIdentity: string;
  rfc822: string;
}

const withdrawn = (tool: string) => failed(`${tool}: stopped — whoever asked may not ask any more; nothing was done`);
const undecided = (tool: string) => failed(`${tool}: explicit user confirmation required (no token obtained)`);

/**
 * A request goes from `execute` to `#run`, which answers reads itself and hands changes to `#act`,
 * by way of `#actOnMessage` where a message has to be found first. Changes that need a yes end in
 * `#confirmGatedWrite`, letters in `#confirmAndSend`. Grants and remembered requests belong to the
 * instance, so a second executor knows nothing of them.
 */
export class MailToolExecutor implements MailToolRunner {
  readonly #store: MailImapStore;
  readonly #calendars: MailCalendarStore;
  readonly #questions: MailIntentPreviewUI;
  /**
   * Null means that there is no switch, which reads as not stopped. A switch that throws reads as
   * stopped.
   */
  readonly #killSwitch: MailKillSwitch | null;
  readonly #options: MailToolExecutorOptions;
  readonly #now: () => number;
  readonly #grants: ReturnType<typeof createBatchGrants>;
  readonly #once = createRepeatedRequests(TOOL_OUTPUT_MAX_CHARS);

  constructor(
    imapStore: MailImapStore,
    calStore: MailCalendarStore,
    intentPreview: MailIntentPreviewUI,
    killSwitch: MailKillSwitch | null = null,
    options: MailToolExecutorOptions = {},
  ) {
    this.#store = imapStore;
    this.#calendars = calStore;
    this.#questions = intentPreview;
    this.#killSwitch = killSwitch;
    this.#options = options;
    this.#now = options.now ?? Date.now;
    // Needs `#now` to be set already. Grants and deadlines thus run on the same clock.
    this.#grants = createBatchGrants(this.#now);
  }

  async execute(request: MailToolRequest): Promise<MailToolResult> {
    // Asked before `#once`, so that a repeated request is refused as well while the switch is on.
    if (this.#isKilled()) return failureOf(request, failed('surfaces kill-switch active'));
    const run = async () => {
      const { fenceContent = true, attachmentOutputMaxChars: fileMaxChars = TOOL_OUTPUT_MAX_CHARS } = this.#options;
      const rules = { isFenced: fenceContent, fileMaxChars, audit: (note: string) => this.#audit(note) };
      try {
        // The `await` matters: without it, a rejection while the result is being shaped would get
        // past the catch below and reach the caller as an exception.
        return await resultOf(request, await this.#run(request), rules);
      } catch (error) {
        return failureOf(request, failed(failureText(error, `${request.tool}: failed`)));
      }
    };
    const { record } = this.#options;
    let answer: Promise<MailToolResult>;
    try {
      // Not awaited inside the try, so only what is thrown before a promise exists lands in the
      // catch. A later rejection goes to the caller, because by then "nothing was done" might be
      // untrue.
      answer = this.#once(request, () => (record ? record(request, run) : run()));
    } catch {
      // Nested too deeply to be written down, for one. So nothing has begun.
      return failureOf(request, failed(`${request.tool}: its arguments can't be read; nothing was done`));
    }
    return answer;
  }

  /** The conversation in which the user allowed more than one change is over. Its name proves nothing: who asks gives it. */
  endGrants(): void {
    this.#grants.revokeAll();
  }

  #audit(note: string): void {
    this.#options.audit?.(note);
  }

  // -------------------------------------------------------------------------------------- what may be done

  #isKilled(): boolean {
    try {
      return this.#killSwitch?.isKilled('surfaces') ?? false;
    } catch {
      // A switch that can't be read counts as turned on.
      return true;
    }
  }

  /** Also without a deadline that can be read. */
  #isLate = ({ deadline }: Call) => !(this.#now() < deadline);

  async #run({ tool, args, expires_at, conversation_id, signal }: MailToolRequest): Promise<ToolAnswer> {
    // `Date.parse` gives NaN for a text such as "soon". As `now < NaN` is false, `#isLate` then
    // says yes and the request ends at the next check. The deadline itself is already too late:
    // with both at 1000, `1000 < 1000` is false.
    const call: Call = {
      tool,
      args: withOpenNames(fieldsOf(args)),
      deadline: Date.parse(expires_at),
      conversationId: typeof conversation_id === 'string' ? conversation_id : '',
      signal,
    };
    if (this.#isLate(call)) return failed(`${tool}: request expired before it could run (nothing was done)`);
    if (signal?.aborted) return withdrawn(tool);
    const refusal = await this.#autonomyRefusalFor(call);
    if (refusal) return refusal;
    // Only an explicit true lets these through. A calendar store without `supportsLocalWrites`
    // yields undefined and is refused.
    if (DEFERRED_P4.has(tool) && this.#calendars.supportsLocalWrites?.() !== true) {
      return failed(`${tool} deferred to P4 (calendar-write phase)`);
    }
    const { evidence, domainSend } = this.#options;
    const sources = { store: this.#store, calendars: this.#calendars, evidence, domainSend };
    // Gives nothing for a tool that isn't a read, and control goes on to the changes. A read's
    // answer is withheld if the kill switch was turned on or the request withdrawn while it was
    // being fetched.
    const read = await readFor(call, sources);
    // Some wait for minutes.
    if (read) return this.#stopped(call) ?? read;
    return MESSAGE_TOOLS.has(tool) ? this.#actOnMessage(call) : this.#act(call);
  }

  /**
   * Leaves out the deadline on purpose of its callers: a read that took long may still be answered
   * after it. `#lateRefusal` is the check that includes the time.
   */
  #stopped({ tool, signal }: Call): Failed | undefined {
    if (this.#isKilled()) return failed('surfaces kill-switch active');
    return signal?.aborted ? withdrawn(tool) : undefined;
  }

  /**
   * Reads pass at any level. It is called again whenever the account becomes clearer or a question
   * has been open, so it keeps no result between calls.
   */
  async #autonomyRefusalFor({ tool, args }: Call): Promise<Failed | undefined> {
    const { autonomy } = this.#options;
    if (!autonomy || READ_TOOLS.has(tool)) return undefined;
    // Otherwise a mailbox that allows nothing could never allow anything again. The user is asked in any case.
    const isAboutLevel = tool === 'settings_set' && 'autonomy_level' in args;
    let level: AutonomyLevel;
    try {
      // Empty arguments name no account, so a change of the level itself is not measured against
      // the mailbox it is about.
      level = await autonomy.level(isAboutLevel ? {} : args);
    } catch (error) {
      this.#audit(`autonomy unreadable tool=${tool}`);
      const why = failureText(error, 'no reason given');
      // An unreadable setting refuses instead of falling back to some level, as a guess might
      // allow more than the user did.
      return failed(`${tool}: refused — Tavren could not read your autonomy setting (${why}); nothing was done`);
    }
    const refusal = autonomyRefusal(tool, level);
    if (refusal === null) return undefined;
    this.#audit(`autonomy refused tool=${tool} level=${level}`);
    // Asked only to choose the wording; the refusal stands either way. If the level without an
    // account refuses the tool too, that text is used, otherwise the one about this mailbox. If
    // this second reading fails, `level` takes its place, which is already known to refuse.
    const appLevel = await autonomy.level({}).catch(() => level);
    return failed(autonomyRefusal(tool, appLevel) ?? mailboxRefusal(tool, level));
  }

  /** Much can change while a question is open. Nothing may be waited for between this and what follows. */
  async #lateRefusal(call: Call, nothing: 'nothing was done' | 'nothing was sent'): Promise<Failed | undefined> {
    const { tool, signal } = call;
    // The only wait in here, so it comes first. Time, switch and signal are read after it and are
    // current when the caller goes on.
    const refusal = await this.#autonomyRefusalFor(call);
    if (this.#isLate(call)) return failed(`${tool}: confirmed after the request expired — ${nothing}`);
    if (this.#isKilled()) {
      this.#audit(`late kill-switch stop tool=${tool}`);
      return failed(`${tool}: stopped — the agent kill switch was turned on before this could run; nothing was done`);
    }
    if (refusal) return failed(`${refusal.error} (the setting changed while the confirmation was open)`);
    return signal?.aborted ? withdrawn(tool) : undefined;
  }

  // --------------------------------------------------------------------------------------------- changes

  async #actOnMessage(call: Call): Promise<ToolAnswer> {
    const { tool, args } = call;
    const target = await targetOf(tool, args, this.#store);
    if (!target.ok) return target;
    // `targetOf` hands back the same `args` object where it had nothing to add, and then the check
    // made in `#run` still holds. Only a new object leads to a second look at the autonomy
    // setting.
    const known = { ...call, args: target.args, target: target.answer };
    // Only now is it certain whose account it is, which may allow less.
    const refusal = target.args === args ? undefined : await this.#autonomyRefusalFor(known);
    // Finding the message may have taken a while, so the switch and the signal are asked once more
    // before any change starts.
    return refusal ?? this.#stopped(call) ?? this.#act(known);
  }

  async #act(given: Call): Promise<ToolAnswer> {
    const { tool } = given;
    const named = withFolderKeys(tool, given.args, await this.#foldersFor(given), this.#options.hasCategories);
    if (!named.ok) return named;
    const { args } = named;
    // From here on, the question to the user, the obstacle check and the store all work with the
    // same rewritten arguments. Passing `given` on instead could ask about one folder name and act
    // on another.
    const call = { ...given, args };
    const [store, calendars] = [this.#store, this.#calendars];
    switch (tool) {
      case 'mail_compose_draft':
        // Drafts, read marks and flags run without a question; only an obstacle keeps them back.
        return (await obstacleTo(tool, args, [], store)) ?? store.composeDraft(args);
      case 'mail_mark_read':
        return (await obstacleTo(tool, args, [], store)) ?? store.markRead(args);
      case 'mail_flag':
        return (await obstacleTo(tool, args, [], store)) ?? store.setFlag(args);

      case 'mail_archive':
        return this.#confirmGatedWrite(call, () => store.archive(args));
      case 'mail_move':
        return this.#confirmGatedWrite(call, () => store.move(args));
      case 'mail_label':
        return this.#confirmGatedWrite(call, () => store.setLabel(args));
      case 'mail_quarantine': {
        const { foldersForAccount: folders } = this.#options;
        // Both are checked before the question, so the user isn't asked about something that can't
        // be done. This also makes the `!` in the next line hold.
        if (!store.quarantine || !folders) return failed(`${tool}: not available on this mailbox`);
        return this.#confirmGatedWrite(call, () => store.quarantine!(args, folders, QUARANTINE_FOLDER));
      }
      case 'mail_create_folder':
        return this.#confirmGatedWrite(call, () => store.createFolder(args));
      case 'mail_rename_folder':
        return this.#confirmGatedWrite(call, () => store.renameFolder(args));
      case 'mail_delete_folder':
        return this.#confirmGatedWrite(call, () => store.deleteFolder(args));
      case 'settings_set':
        return this.#confirmGatedWrite(call, () => store.setSettings(args));
      case 'cal_create_event':
        // Calendar changes take the token of the user's yes along, unlike the mailbox changes
        // above.
        return this.#confirmGatedWrite(call, (token) => calendars.createEvent!(args, token));
      case 'cal_update_event':
        return this.#confirmGatedWrite(call, (token) => calendars.updateEvent!(args, token));
      case 'cal_delete_event':
        return this.#confirmGatedWrite(call, (token) => calendars.deleteEvent!(args, token));

      case 'mail_send_draft':
        return this.#sendOwnDraft(call);
      case 'mail_rsvp':
        return this.#answerInvitation(call);
      case 'mail_send_domain': {
        // Handed over as a function because `sendDomain` asks its own question, and the check is
        // of use only when made after the answer.
        const lateRefusal = () => this.#lateRefusal(call, 'nothing was sent');
        return sendDomain({ ...call, lateRefusal }, this.#options.domainSend, this.#questions);
      }
      default:
        return failed('unknown mail tool');
    }
  }

  /** Empty where nobody can tell them, or where they don't matter. */
  async #foldersFor({ tool, args }: Call): Promise<FolderTreeNode[]> {
    const { foldersForAccount } = this.#options;
    const accountId = resolveScopedAccountId(args);
    if (!foldersForAccount || !accountId || !needsFolders(tool)) return [];
    try {
      return await foldersForAccount(accountId);
    } catch {
      // The note names the tool but not the error, whose text might hold an address. The request
      // goes on with no folders known.
      this.#audit(`batch-folder-read-unavailable tool=${tool}`);
      return [];
    }
  }

  /**
   * Order counts here: find out whether a batch is possible, look for obstacles, use a standing
   * grant or ask, check again, then apply. `apply` is called at most once, and not at all after an
   * obstacle, a missing yes or a late refusal.
   */
  async #confirmGatedWrite(call: Call, apply: (token: string) => Promise<ToolAnswer>): Promise<ToolAnswer> {
    const { tool, args, deadline, conversationId, signal } = call;
    const folders = await this.#foldersFor(call);
    // Null where the tool can't be batched, the request names no conversation, or no scope can be
    // made of its arguments.
    const batch = BATCHABLE_TOOLS.has(tool) && conversationId ? batchScopeOf(tool, args) : null;
    const key = batch ? grantKey(conversationId, tool, batch) : '';
    // Takes the folders as a parameter because it is asked twice, before the question and after
    // it, with a fresh list. Archiving needs no look at the folder.
    const mayBeBatched = (known: FolderTreeNode[]) =>
      batch !== null && (tool === 'mail_archive' || batchFolderAllowed(placeOf(tool, args), known));
    const isBatchable = mayBeBatched(folders);
    // What its folder is may have changed since the user allowed it.
    if (!isBatchable) this.#grants.revoke(key);

    const obstacle = await obstacleTo(tool, args, folders, this.#store, this.#options.hasCategories);
    if (obstacle) return obstacle;
    // A grant replaces the question and nothing else: obstacles were looked for above, and the
    // kill switch and the signal are still asked.
    if (isBatchable && this.#grants.holds(key)) {
      const stop = this.#stopped(call);
      if (stop) return stop;
      this.#audit(`batch-approved tool=${tool}`);
      return apply('');
    }

    const answer = await this.#questions.confirm(tool, args, {
      deadline,
      ...(signal && { signal }),
      ...(isBatchable && { offerBatch: true, batchScope: batch!.scope }),
    });
    const yes = consentOf(answer);
    if (!yes) return undecided(tool);
    // The folders are read again, since they may have changed while the question was open. If the
    // folder no longer qualifies, the yes still counts for this one change but leaves no grant.
    // This waits, so it has to come before `#lateRefusal`.
    const isBatch = yes.scope === 'batch' && isBatchable && mayBeBatched(await this.#foldersFor(call));
    const refusal = await this.#lateRefusal(call, 'nothing was done');
    if (refusal) return refusal;
    if (isBatch) {
      // Only after the late check, so a refused change leaves no grant behind. It is set before
      // `apply`, so it stays even if this change then fails.
      this.#grants.allow(key, this.#options.batchTtlMs ?? BATCH_APPROVAL_TTL_MS);
      this.#audit(`batch-granted tool=${tool}`);
    }
    return apply(yes.token);
  }

  // ------------------------------------------------------------------------------------------------ sends

  /** What leaves is what the store has saved. Whatever else the agent names says nothing. */
  async #sendOwnDraft(call: Call): Promise<ToolAnswer> {
    const { tool, args } = call;
    // Runs twice: first to get the letter that the user is shown, then as `look` after the yes,
    // where only its success counts.
    const load = async (): Promise<({ ok: true } & Letter) | Failed> => {
      const draft = await this.#store.loadOwnDraft?.(args);
      if (draft?.['ok'] !== true)
        return failed(`${tool}: ${failureText(draft?.['error'], 'not available on this mailbox')}`);
      const { account_id, draft_id, from_identity, rfc822 } = draft as Record<string, string>;
      return { ok: true, accountId: account_id!, draftId: draft_id!, fromIdentity: from_identity!, rfc822: rfc822! };
    };
    const letter = await load();
    return letter.ok ? this.#confirmAndSend(call, letter, {}, load) : letter;
  }

  async #answerInvitation(call: Call): Promise<ToolAnswer> {
    const { tool, args, target = {} } = call;
    const [accountId, messageId] = [String(args['account_id']), String(args['message_id'])];
    // Comes before the reply is written and before any question. If the check itself rejects, the
    // request ends as failed with nothing sent.
    if (await this.#options.isAnswerInDoubt?.(accountId, messageId)) {
      return failed(`${tool}: send outcome unknown — an earlier answer may have left, and a person has to look`);
    }
    const reply = await writeInvitationReply(this.#store, args, target);
    if (!reply.ok) return reply;
    // `partstat` is no part of the letter; it only goes into the answer that the agent gets.
    const { partstat, ...letter } = reply;
    return this.#confirmAndSend(call, letter, { response: args['response'], partstat });
  }

  /** `look` finds out whether the letter may still leave: its draft lies in the mailbox while the question is open. */
  async #confirmAndSend(
    call: Call,
    letter: Letter,
    extra: ToolAnswer,
    look?: () => Promise<{ ok: true } | Failed>,
  ): Promise<ToolAnswer> {
    const { tool, deadline, signal } = call;
    const { accountId, draftId, fromIdentity, rfc822 } = letter;
    // This and the next check come before the question, so nobody is asked to agree to a letter
    // that can't leave.
    if (!this.#questions.confirmSend) return failed(`${tool}: send confirmation is unavailable — nothing was sent`);
    if (isPlatformShapedAccountId(accountId)) {
      return failed(`${tool}: agents only read a mailbox in the Tavren cloud — nothing was sent`);
    }
    const question = { accountId, draftId, fromIdentity, rfc822, deadline, ...(signal && { signal }) };
    const token = await this.#questions.confirmSend(question);
    if (!token) return undecided(tool);
    // The envelope and `look` both wait, so they stand before `#lateRefusal`. It also means that a
    // text no envelope can be built from fails while nothing has left yet.
    const envelope = await buildSendEnvelope(rfc822);
    const obstacle = await look?.();
    if (obstacle?.ok === false) return obstacle;
    const refusal = await this.#lateRefusal(call, 'nothing was sent');
    if (refusal) return refusal;
    // The draft's id serves as the operation's id too, so another attempt at the same draft
    // carries the same one.
    const order = { account_id: accountId, draft_id: draftId, operation_id: draftId, intent: token };
    // A rejection becomes an answer without `ok`. `sendFailure` therefore reports it as unknown
    // and not as failed, since the letter may have left before the connection broke.
    const sent = await this.#store.sendDraft(order).catch((error: unknown): ToolAnswer => ({
      error: `no result was seen: ${failureText(error, 'no answer')}`,
    }));
    if (sent['ok'] !== true) return failed(sendFailure(tool, sent));
    return { ...sent, ...extra, draft_id: draftId, envelope };
  }
}

/** Whoever reads "failed" may send it again, so that is said only of what certainly has not left. */
function sendFailure(tool: string, { ok, error }: ToolAnswer): string {
  // An `ok` of false with the error "quota exceeded" is reported as failed. The same error without
  // `ok`, or a false without any text, is reported as unknown. A text that already begins with
  // "send outcome unknown" is passed on without saying so twice.
  const why = failureText(error, 'unknown error');
  if (why.startsWith('send outcome unknown')) return `${tool}: ${why}`;
  return ok === false && isFilledText(error)
    ? `${tool}: send_draft failed — ${why}`
    : `${tool}: send outcome unknown — ${why}`;
}

/**
 * A bare token is a yes to one change; only the object form can carry a batch. An empty token,
 * alone or in an object, is no yes.
 */
function consentOf(answer: ConfirmedAction): { token: IntentPreviewToken; scope: 'once' | 'batch' } | null {
  if (typeof answer === 'string') return answer ? { token: answer, scope: 'once' } : null;
  return isNonEmptyText(answer?.token) ? answer : null;
}

/** Does what the assistant asks for in a chat. */
export class MailToolAsLocalExecutor implements LocalToolExecutor {
  readonly #executor: MailToolRunner;

  constructor(executor: MailToolRunner) {
    this.#executor = executor;
  }

  /**
   * Translates names both ways and sets the deadline itself. The minute also covers the time a
   * question is open: for a request made at 12:00:00, a yes at 12:01:00 comes too late. Without a
   * conversation the field is left out, so no batch is offered.
   */
  async execute({
    requestId,
    toolUseId,
    tool,
    args,
    conversationId,
    signal,
  }: LocalToolRequest): Promise<LocalToolResult> {
    // The ids come back from the executor's answer under their chat names. `correlation_id` is
    // taken out here so that it doesn't slip into `result`; it was only the request's id again.
    const {
      request_id,
      tool_use_id,
      correlation_id: _,
      ...result
    } = await this.#executor.execute({
      id: requestId,
      correlation_id: requestId,
      tool_use_id: toolUseId,
      tool,
      surface: 'mail',
      args,
      expires_at: new Date(Date.now() + CHAT_TOOL_LIFETIME_MS).toISOString(),
      ...(conversationId !== undefined && { conversation_id: conversationId }),
      ...(signal && { signal }),
    });
    return { requestId: request_id, toolUseId: tool_use_id, ...result };
  }
}
