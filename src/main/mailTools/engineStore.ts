/**
 * Carries out what agents ask of a mailbox: each call becomes a command to the mail engine. Knows which letters agents have
 * composed since the start, and what exactly was saved of them: nothing else can be shown for a yes, and so nothing else leaves.
 */
import { createHash, randomUUID } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import { isFilledText } from '../../../bridge/values.ts';
import { type AccountSignature, normalizeAccountSignature, type SignatureScope } from '../../data/render/signatures.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { ClientCommand, Command, OutOfOffice, SettingsPatch } from '../../engine/commands.ts';
import type { EngineEvent, EventOf } from '../../engine/events.ts';
import { AGENT_REFUSALS, providerRefusal } from '../../engine/failures.ts';
import type { FolderRole } from '../../engine/mail.ts';
import { buildSaveDraftTask, type IntentPreviewToken, type MailTaskWire } from '../../engine/tasks.ts';
import { parseAddressList } from '../../pim/addresses.ts';
import { failureText } from '../../shared/failureText.ts';
import { draftLockKey } from '../../shared/sending/draftIds.ts';
import { headOf, parseRfc822Headers } from '../../shared/sending/headerReader.ts';
import { outcomeOfSend, type SendAnswer, type SendFate } from '../../shared/sending/sendOutcome.ts';
import { decodeFile, untilArrived } from '../attachments/engineFetch.ts';
import { sanitizeAttachmentFilename } from '../attachments/fileNames.ts';
import type { ToolAnswer, ToolArguments } from '../auth/toolRequest.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import { createPace } from '../pace/pace.ts';
import { buildAgentDraft, type BuiltDraft, namedAsDraft, senderOf, type SignatureState } from './agentDraft.ts';
import { isInBin } from './batchGrants.ts';
import { addressesOf } from './invitationReply.ts';
import type { MailImapStore, ReadFolders } from './mailTool.ts';
import { NO_REPLY, readSettingsPatch } from './settingsPatch.ts';

/**
 * What sendDraft hands to sendConfirmedDraft. It names the draft but does not carry its text.
 * operationId equals draftId where the caller gave none.
 */
export interface ConfirmedDraft {
  operationId: string;
  accountId: AccountId;
  draftId: string;
  intentToken: IntentPreviewToken;
}

/**
 * Each may be left out. Accounts then count as known, and a draft as not locked, not taken and not
 * handed over. Two abilities do need their function: without sendConfirmedDraft nothing is sent,
 * and without saveSignature a new signature is reported as not saved.
 */
export interface EngineMailImapStoreOptions {
  /** For agents: the engine then refuses what deletes or hides mail. */
  automated?: boolean;
  /** Whether the engine was told of all accounts since its start. */
  areAccountsKnown?(): Promise<boolean>;
  /** Whether the main process is sending the draft at this moment. */
  isDraftLocked?(accountId: AccountId, draftId: string): boolean;
  /** Whether a person has written on it since, or it was sent or thrown away. */
  isDraftTaken?(accountId: AccountId, draftId: string): boolean;
  /** Whether a mail server may have got it; undefined when nobody can say. */
  wasHandedOver?(accountId: AccountId, draftId: string): boolean | undefined;
  /** From whom a letter is that names nobody. */
  addressOf?(accountId: AccountId): string;
  /**
   * Gets the bare address of the sender where one can be read, and an empty string from
   * getSettings, which has no letter to ask about.
   */
  resolveSignature?(accountId: AccountId, fromAddress: string): AccountSignature & { scope: SignatureScope };
  /** Answers the signature that the mailbox has afterwards. */
  saveSignature?(accountId: AccountId, html: string): AccountSignature;
  /**
   * An implementation that knows that nothing was sent has to say so in its answer, because
   * sendDraft reports a thrown error as an unknown outcome.
   */
  sendConfirmedDraft?(draft: ConfirmedDraft): Promise<SendAnswer>;
}

/**
 * The conditional makes TypeScript apply Omit to each command of a union by itself. A plain Omit
 * on the union would keep only the fields that all of them share, and folder or query could no
 * longer be passed.
 */
type Unnumbered<Any> = Any extends unknown ? Omit<Any, 'request_id'> : never;
type Failure = { ok: false; error: string };
/**
 * A draft is in one of three states: not yet known to be in the mailbox, in it with a known text,
 * or in it with an unknown text because the latest save failed or has not been answered.
 */
interface OwnDraft {
  /** Whether it was ever saved. From then on others may write on it, here and elsewhere. */
  isInMailbox: boolean;
  /** What its mailbox has of it; undefined while nobody knows. */
  saved?: { rfc822: string; fromIdentity: string };
}

/**
 * Bounds the map of composed drafts. When it is full the entry added first goes, and that draft
 * can then neither be written again nor loaded here.
 */
const MOST_MINTED_DRAFTS = 1000;
/**
 * Ten looks with 500 ms before each give a new folder about 5 seconds to show up, besides the time
 * that the looks take.
 */
const FOLDER_LOOKS = 10;
const FOLDER_LOOK_MS = 500;
/**
 * 4,294,967,295, the largest number that fits in 32 bits without a sign.
 */
const HIGHEST_INDEX = 2 ** 32 - 1;
/**
 * 1 MiB. Hashing can pause only between pieces, so a larger piece means a longer stretch in which
 * nothing else runs.
 */
const HASHED_AT_ONCE = 1024 * 1024;
const LONGEST_TURN_MS = 5;

/** Also by another try than this one. */
const MAY_HAVE_LEFT: ReadonlySet<SendFate> = new Set(['uncertain', 'sent_before', 'leaving'] as const);

const refuse = (error: string): Failure => ({ ok: false, error });
/**
 * Takes the first value that is a string with something in it. Other types are passed over and not
 * converted, so the number 42 gives the fallback. A string of spaces counts as filled.
 */
const textOr = <Fallback>(fallback: Fallback, ...values: unknown[]): string | Fallback =>
  values.find((value): value is string => typeof value === 'string' && value !== '') ?? fallback;
/**
 * Turns what is not a string into '', so one check for an empty result refuses absent, wrongly
 * typed and blank ids alike.
 */
const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');
const unexpected = ({ event }: EngineEvent) => `unexpected engine response: ${event}`;
const NO_ACCOUNT = 'account_id required';
const notOwned =
  'Tavren can only send a draft she composed in this session (this draft id is not one she saved), so there is nothing she can show you to approve';

/** Ids of mail in the cloud name their account: "platform:9::msg:42". */
export function resolveScopedAccountId(args: ToolArguments): AccountId | undefined {
  if (isFilledText(args['account_id'])) return args['account_id'].trim();
  // The test is for above 0 and not merely for found: '::1' has nothing before the separator and
  // is passed over. When ids disagree the message goes first, then the thread, then the draft.
  const scoped = [args['message_id'], args['thread_id'], args['draft_id']].find(
    (id): id is string => typeof id === 'string' && id.indexOf('::') > 0,
  );
  // split cuts at the first '::', so a single colon stays in the account. If only spaces stood
  // before it, the trimmed text is empty and becomes undefined, as if no account was named.
  return scoped?.split('::')[0]!.trim() || undefined;
}

// The user is asked about the folder that these name.
export const resolveFolderKey = ({ key, folder_key, scope_key }: ToolArguments): string =>
  textOr('', key, folder_key, scope_key);
/**
 * An empty parent counts as none, and undefined lets createFolder leave the field out of the task.
 */
export const resolveCreatedFolder = ({ name, folder_name, parent, parent_folder }: ToolArguments) => ({
  name: textOr('', name, folder_name),
  parent: textOr(undefined, parent, parent_folder),
});
/**
 * With both given, new_name wins. In a rename, name is thus another word for the new name; the
 * folder to be renamed is found by resolveFolderKey.
 */
export const resolveNewFolderName = ({ new_name, name }: ToolArguments): string => textOr('', new_name, name);

/**
 * A failing port shows in two ways. Methods that use #ask directly, such as listThreads, the
 * changes to messages and composeDraft, reject with the port's error. Those that use #tryTo, such
 * as the folder changes, loadOwnDraft and the files, answer with ok false. What lasts between
 * calls is #drafts, which composeDraft fills and loadOwnDraft reads.
 */
export class EngineMailImapStore implements MailImapStore {
  readonly #port: Pick<EngineCommandPort, 'sendCommand'>;
  readonly #nextId: () => number;
  /**
   * Undefined means that this store may not change what the user has open, and navigate then
   * refuses.
   */
  readonly #navigate: ((args: ToolArguments) => unknown) | undefined;
  readonly #options: EngineMailImapStoreOptions;
  /** The drafts that were composed here. */
  readonly #drafts = new Map<string, OwnDraft>();

  constructor(
    port: Pick<EngineCommandPort, 'sendCommand'>,
    nextId: () => number,
    navigate?: (args: ToolArguments) => unknown,
    options: EngineMailImapStoreOptions = {},
  ) {
    this.#port = port;
    this.#nextId = nextId;
    this.#navigate = navigate;
    this.#options = options;
  }

  // ---------------------------------------------------------------------------------------- reading

  async listThreads(args: ToolArguments): Promise<ToolAnswer> {
    const account_id = resolveScopedAccountId(args);
    if (!account_id) return { threads: [], error: NO_ACCOUNT };
    const { folder, limit, offset } = args;
    // Arguments of the wrong type are not refused but replaced: no folder, 50 threads, from the
    // start. A limit of '10' as text therefore asks for 50.
    const answer = await this.#ask({
      command: 'list_threads',
      account_id,
      folder: typeof folder === 'string' ? folder : null,
      limit: typeof limit === 'number' ? limit : 50,
      offset: typeof offset === 'number' ? offset : 0,
    });
    // The empty list comes with an error, so that a failed listing can be told from a folder
    // without mail.
    return answer.event === 'thread_headers'
      ? { threads: answer.headers }
      : { threads: [], error: failureIn(answer, 'the conversations could not be listed') };
  }

  /**
   * Unlike a listing, this goes on without an account: the field is left out of the command if the
   * arguments name none.
   */
  async getThread(args: ToolArguments): Promise<ToolAnswer> {
    const account_id = resolveScopedAccountId(args);
    const answer = await this.#ask({
      command: 'fetch_thread',
      thread_id: textOr('', args['thread_id']),
      ...(account_id && { account_id }),
    });
    return answer.event === 'messages'
      ? { messages: answer.messages }
      : { messages: [], error: failureIn(answer, 'the thread could not be fetched') };
  }

  async searchMessages(args: ToolArguments): Promise<ToolAnswer> {
    const account_id = resolveScopedAccountId(args);
    if (!account_id) return { threads: [], error: NO_ACCOUNT };
    const answer = await this.#ask({ command: 'search', account_id, query: textOr('', args['query']) });
    return answer.event === 'search_results'
      ? { threads: answer.headers }
      : { threads: [], error: failureIn(answer, 'the search failed') };
  }

  /**
   * A null message from the engine is handed on as an answer. A failure has an error and no
   * message field, so the two stay apart.
   */
  async getMessage(args: ToolArguments): Promise<ToolAnswer> {
    const answer = await this.#ask({ command: 'fetch_message', message_id: textOr('', args['message_id']) });
    return answer.event === 'message_result'
      ? { message: answer.message }
      : { error: failureIn(answer, 'the message could not be read') };
  }

  async listAccounts(): Promise<ToolAnswer> {
    // Asked before the list is fetched. The other way round, the accounts could become known just
    // after a short list was read, and that list would pass for the whole one.
    const areKnown = (await this.#options.areAccountsKnown?.()) ?? true;
    const answer = await this.#ask({ command: 'list_accounts' });
    if (!areKnown) return { accounts: [], error: 'the mail engine does not know the accounts yet' };
    return answer.event === 'accounts'
      ? { accounts: answer.accounts }
      : { accounts: [], error: failureIn(answer, 'the accounts could not be listed') };
  }

  async navigate(args: ToolArguments): Promise<ToolAnswer> {
    if (!this.#navigate) return refuse('agents do not change what the user has open; nothing was shown');
    await this.#navigate(args);
    return { ok: true };
  }

  // --------------------------------------------------------------------------------------- settings

  async getSettings(args: ToolArguments): Promise<ToolAnswer> {
    const account_id = resolveScopedAccountId(args);
    if (!account_id) return { error: NO_ACCOUNT };
    const answer = await this.#ask({ command: 'get_settings', account_id });
    if (answer.event !== 'settings') return { error: failureIn(answer, 'the settings could not be read') };
    // The engine's own is one that no letter gets.
    const { signature_html: _, ...settings } = answer.settings ?? {};
    // The empty address stands for no particular letter. An empty signature is left out of the
    // settings and not given as ''.
    const signature = this.#options.resolveSignature?.(account_id, '').html;
    return {
      account_id: answer.account_id,
      summary: answer.summary,
      settings: { ...settings, ...(signature && { signature_html: signature }) },
    };
  }

  async getReply(args: ToolArguments): Promise<ToolAnswer> {
    const account_id = resolveScopedAccountId(args);
    if (!account_id) return refuse(NO_ACCOUNT);
    const answer = await this.#tryTo({ command: 'get_out_of_office', account_id });
    if (answer instanceof Error) return refuse(answer.message);
    if (answer.event === 'out_of_office') return { ok: true, out_of_office: answer.out_of_office };
    const reason = failureIn(answer, 'the automatic reply could not be read');
    // A refusal for want of permission is replaced by words that tell the user where to allow it.
    // Another reason is handed on as it is.
    return refuse(withoutPermission(reason) ?? reason);
  }

  /**
   * Saves in a fixed order: reply, rules, the remaining settings, signature. The first failure
   * ends the call, and what was saved before it stays saved. The arguments are read as a whole
   * beforehand, so one bad value refuses them all before anything is written.
   */
  async setSettings(args: ToolArguments): Promise<ToolAnswer> {
    const accountId = resolveScopedAccountId(args);
    if (!accountId) return refuse(NO_ACCOUNT);
    const read = readSettingsPatch(args);
    if (!read.ok) return read;
    const { out_of_office, signature_html, rules_scope_granted, ...others } = read.patch;
    // Grows by what has been confirmed. It feeds both the names in a failure and the settings in
    // the final answer.
    const done: SettingsPatch = {};
    const failed = ({ error }: Failure) => {
      // If autonomy_level is saved and the signature then fails, the error ends in '(already
      // saved: autonomy_level)'. Before the first success the error stays as it is.
      const names = Object.keys(done);
      return refuse(names.length > 0 ? `${error} (already saved: ${names.join(', ')})` : error);
    };
    if (out_of_office) {
      const replied = await this.#applyReply(accountId, out_of_office);
      if (!replied.ok) return failed(replied);
      // The reply as the mailbox gave it back, which can differ from the wish.
      done.out_of_office = replied.reply;
    }
    // Compared with undefined, since false is a wish too: it takes the mark away.
    if (rules_scope_granted !== undefined) {
      const allowed = await this.#allowRules(accountId, rules_scope_granted);
      if (!allowed.ok) return failed(allowed);
      done.rules_scope_granted = rules_scope_granted;
    }
    if (Object.keys(others).length > 0) {
      const saved = await this.#keepSettings(accountId, others);
      if (!saved.ok) return failed(saved);
      Object.assign(done, others);
    }
    if (signature_html !== undefined) {
      const { html } = normalizeAccountSignature({ html: signature_html });
      // The comparison is with the normalized html, as the raw argument would differ whenever
      // normalizing changed it. Without saveSignature the left side is undefined, which equals no
      // html, so that ends as a failure too.
      if (this.#options.saveSignature?.(accountId, html).html !== html) {
        return failed(refuse('the signature was not saved as it was given'));
      }
      done.signature_html = html;
    }
    // Everything is saved by now, so a failed read must not turn the answer into a failure. It
    // leaves settings empty, and done then fills in what this call has set.
    const { settings = {} } = await this.getSettings({ account_id: accountId }).catch((): ToolAnswer => ({}));
    return { ok: true, account_id: accountId, settings: { ...(settings as SettingsPatch), ...done } };
  }

  /** Done is what the provider says afterwards. That is kept too, also after a refusal. */
  async #applyReply(account_id: AccountId, wish: OutOfOffice): Promise<{ ok: true; reply: OutOfOffice } | Failure> {
    // The wish has to be stored first: apply_out_of_office names only the account and carries no
    // reply of its own.
    const kept = await this.#keepSettings(account_id, { out_of_office: wish });
    if (!kept.ok) return kept;
    const applied = taskAnswer(await this.#tryTo({ command: 'apply_out_of_office', account_id }));
    // Asked after a refusal as well, because the stored wish would otherwise differ from what the
    // mailbox does.
    const now = await this.#tryTo({ command: 'get_out_of_office', account_id });
    const isRead = !(now instanceof Error) && now.event === 'out_of_office';
    // If the reply can be read, the mailbox's own is stored. If it was refused and can't be read,
    // it is stored as off. If it was applied but can't be read, the stored wish is left alone, and
    // the call still ends as a failure because nothing confirms it.
    if (isRead || !applied.ok) {
      await this.#keepSettings(account_id, { out_of_office: isRead ? now.out_of_office : NO_REPLY });
    }
    if (!applied.ok) {
      const reason = applied.error ?? 'the automatic reply was not changed';
      return refuse(withoutPermission(reason) ?? reason);
    }
    if (isRead) return { ok: true, reply: now.out_of_office };
    const reason = now instanceof Error ? now.message : failureIn(now, 'no reason was given');
    return refuse(`the automatic reply was changed, but the mailbox could not be asked for it again: ${reason}`);
  }

  /** The mark alone permits nothing: the provider has to have agreed, and only the user can ask it to. */
  async #allowRules(account_id: AccountId, rules_scope_granted: boolean): Promise<{ ok: true } | Failure> {
    const kept = await this.#keepSettings(account_id, { rules_scope_granted });
    // Taking the mark away is done after this one write. Granting goes on, with the mark already
    // stored, to ask for the rules as a trial.
    if (!kept.ok || !rules_scope_granted) return kept;
    const rules = await this.#tryTo({ command: 'list_rules', account_id });
    if (!(rules instanceof Error) && rules.event === 'rules') return kept;
    // Any outcome but a list of rules takes the mark back, an engine that gave no answer included.
    await this.#keepSettings(account_id, { rules_scope_granted: false });
    const reason = rules instanceof Error ? rules.message : failureIn(rules, 'no reason was given');
    return refuse(withoutPermission(reason) ?? `rules access was not allowed: ${reason}`);
  }

  /**
   * Turns a rejected command into a failure too, so callers can stop at the first one without
   * catching. The event's name decides; the settings in it are not compared with the patch.
   */
  async #keepSettings(account_id: AccountId, patch: SettingsPatch): Promise<{ ok: true } | Failure> {
    const answer = await this.#tryTo({ command: 'set_settings', account_id, patch });
    if (answer instanceof Error) return refuse(answer.message);
    return answer.event === 'settings' ? { ok: true } : refuse(failureIn(answer, 'the settings were not saved'));
  }

  // ---------------------------------------------------------------------------------------- changes

  markRead = (args: ToolArguments): Promise<ToolAnswer> => {
    const { unread, read } = args;
    // unread decides if it is true or false; otherwise only read: false marks as unread. With
    // neither, or with read: true, the message is marked as read.
    const isUnread = typeof unread === 'boolean' ? unread : read === false;
    return this.#change(args, { op: 'set_unread', message_id: messageIdOf(args), unread: isUnread });
  };

  /**
   * Sets the star on exactly true. Anything else, 'true' as text included, takes it away.
   */
  setFlag = (args: ToolArguments): Promise<ToolAnswer> =>
    this.#change(args, {
      op: 'set_starred',
      message_id: messageIdOf(args),
      starred: args['starred'] === true || args['flagged'] === true,
    });

  archive = (args: ToolArguments): Promise<ToolAnswer> =>
    this.#change(args, { op: 'archive', message_id: messageIdOf(args) });

  // The engine refuses what is no folder.
  move = (args: ToolArguments): Promise<ToolAnswer> =>
    this.#change(args, { op: 'move', message_id: messageIdOf(args), to: args['to'] as FolderRole });

  setLabel = (args: ToolArguments): Promise<ToolAnswer> =>
    this.#change(args, {
      op: args['action'] === 'remove' || args['remove'] === true ? 'remove_label' : 'add_label',
      message_id: messageIdOf(args),
      label: args['label'] as FolderRole,
    });

  /**
   * The task names a sender and no message, so the account has to come from account_id or from a
   * scoped id among the arguments.
   */
  setFocusedOverride = (args: ToolArguments): Promise<ToolAnswer> =>
    this.#change(args, {
      op: 'set_focused_override',
      sender_address: textOr('', args['sender_address'], args['sender']),
      focused: args['focused'] === true,
    });

  async createFolder(args: ToolArguments): Promise<ToolAnswer> {
    const { name, parent } = resolveCreatedFolder(args);
    if (!name) return refuse('folder name required');
    return this.#changeFolder(args, { op: 'create_folder', name, ...(parent !== undefined && { parent }) });
  }

  renameFolder = (args: ToolArguments): Promise<ToolAnswer> =>
    this.#changeFolder(args, {
      op: 'rename_folder',
      key: resolveFolderKey(args),
      new_name: resolveNewFolderName(args),
    });

  deleteFolder = (args: ToolArguments): Promise<ToolAnswer> =>
    this.#changeFolder(args, { op: 'delete_folder', key: resolveFolderKey(args) });

  /** Lays the message aside, where it stays and can be found again. */
  async quarantine(
    args: ToolArguments,
    folders: ReadFolders | null,
    folderName: string,
    wait: (ms: number) => Promise<unknown> = delay,
  ): Promise<ToolAnswer> {
    const account_id = resolveScopedAccountId(args);
    if (!account_id) return { error: NO_ACCOUNT };
    const message_id = messageIdOf(args);
    if (!message_id) return refuse('message_id required; nothing was moved');
    if (!folders) return refuse('the folder list is unavailable; nothing was moved');
    // Serves the first look and those after creating. It gives a key only if exactly one folder of
    // that name is found outside the bin and can be selected; between two of the same name it does
    // not choose.
    const find = async () => {
      const known = await folders(account_id);
      // Other programs delete a folder by moving it into the bin.
      const named = known.filter(
        (folder) => [folder.display_name, folder.scope_key].includes(folderName) && !isInBin(folder, known),
      );
      return named.length === 1 && named[0]!.selectable ? named[0]!.scope_key : undefined;
    };

    let key: string | undefined;
    try {
      // A list that can't be read must not pass for a list without the folder, or a second one
      // might be created beside it.
      key = await find();
    } catch (error) {
      const reason = failureText(error, 'no reason was given');
      return refuse(`the folder list could not be read (${reason}); nothing was moved`);
    }
    // Fixed here, because the looks that follow overwrite key. The answer reports it as
    // folder_created.
    const isNew = key === undefined;
    if (isNew) {
      // Built from the account and the name alone, so a parent among the caller's arguments has no
      // effect on where the folder goes.
      const created = await this.createFolder({ account_id, name: folderName });
      if (created['ok'] !== true) {
        const reason = textOr('unknown error', created['error']);
        return refuse(`the ${folderName} folder could not be created (${reason}); nothing was moved`);
      }
      // The answer to creating is not searched for a key, so the folder has to be found in the
      // list. Each round waits first and then looks, and the loop ends as soon as there is a key.
      for (let looks = 0; looks < FOLDER_LOOKS && key === undefined; looks++) {
        await wait(FOLDER_LOOK_MS);
        // Here a failed reading counts as not there yet and the next round tries again, while on
        // the first look it ended the call.
        key = await find().catch(() => undefined);
      }
    }
    // The message is still where it was. A retry starts with a fresh look, which can find the
    // folder by then.
    if (key === undefined) {
      return refuse(`the ${folderName} folder was created but has not synced yet; nothing was moved — retry shortly`);
    }
    // Moves by key and not by name, as the two may differ: the folder shown as 'Aside' may have
    // the key 'INBOX.Aside'.
    const moved = await this.move({ account_id, message_id, to: { custom: key } });
    if (moved['ok'] !== true) {
      return refuse(textOr('quarantine move failed; the message was not moved', moved['error']));
    }
    return { ok: true, quarantined: true, folder: folderName, folder_key: key, folder_created: isNew, message_id };
  }

  // ----------------------------------------------------------------------------------------- drafts

  async composeDraft(args: ToolArguments): Promise<ToolAnswer> {
    const account_id = resolveScopedAccountId(args);
    if (!account_id) return { error: NO_ACCOUNT };
    // A new id gets its entry at once, so it can be passed again even if this call is refused
    // further down and saves nothing.
    const draft_id = this.#draftToWrite(account_id, args['draft_id']);
    if (draft_id === undefined) {
      return refuse(
        'draft_id is assigned by Tavren Mail: omit draft_id to create a new draft, or pass the draft_id a previous mail_compose_draft returned',
      );
    }
    const { isDraftLocked, isDraftTaken, wasHandedOver } = this.#options;
    // While the confirmed text is on its way, a save would leave the mailbox with other words than
    // those being sent. This and the two refusals below come before anything is built or saved.
    if (isDraftLocked?.(account_id, draft_id)) {
      return { ...refuse(`draft '${draft_id}' is being sent with its confirmed content; save refused`), draft_id };
    }
    if (isDraftTaken?.(account_id, draft_id)) return { ...refuse(takenText(draft_id)), draft_id };
    if (wasHandedOver?.(account_id, draft_id)) {
      return { ...refuse(`draft '${draft_id}' ${MAY_BE_THERE}; save refused`), draft_id };
    }
    const { rfc822: given, from_identity } = args;
    // Were it added only as it leaves, nobody could tell the letter by what was confirmed.
    const sender = senderOf(args) || (this.#options.addressOf?.(account_id) ?? '');
    // If rfc822 is given nothing is built: the letter is that text after namedAsDraft, no
    // signature is looked up, and the answer has no rendered field.
    const built = typeof given === 'string' ? undefined : this.#build({ ...args, from: sender }, account_id, draft_id);
    if (built?.ok === false) return { ...built, draft_id };
    const rfc822 = built?.rfc822 ?? namedAsDraft(given as string, draft_id, sender);
    const fromIdentity = textOr('', from_identity);
    const own = addressesOf(account_id, await this.listAccounts()).map((address) => address.toLowerCase());
    // What can't be read there is not sent either.
    const written = parseRfc822Headers(headOf(rfc822));
    // Both sources are gathered, the sender named in the arguments and the From line of the
    // finished letter, since a given rfc822 can bring its own.
    const senders = [
      ...parseAddressList(senderOf(args)).map(({ email }) => email),
      ...(written.ok ? written.headers.from.map(({ address }) => address) : []),
    ];
    if (own.length > 0 && senders.some((address) => !own.includes(address.toLowerCase()))) {
      return { ...refuse('its sender is none of the addresses of this mailbox; nothing was saved'), draft_id };
    }

    const key = draftLockKey(account_id, draft_id);
    const isInMailbox = this.#drafts.get(key)?.isInMailbox === true;
    // The old text is forgotten before the save goes out. If that save is refused or gets no
    // answer, nobody can tell which text the mailbox holds, and loadOwnDraft must not offer the
    // old one.
    this.#drafts.set(key, { isInMailbox });
    const task = buildSaveDraftTask(draft_id, rfc822, fromIdentity);
    // A new draft hides and deletes nothing, so agents save it as everybody does.
    const command = isInMailbox
      ? this.#mutation(account_id, task)
      : ({ command: 'execute_task', account_id, task } as const);
    const answer = await this.#ask(command);
    if (answer.event !== 'task_result') return refuse(unexpected(answer));
    const { ok, error } = answer;
    // The entry may have been pushed out while the save was under way, and adding it again would
    // carry the map past its limit. Setting an existing key keeps its place, so an entry's age
    // counts from when it was added and not from its last save.
    if (ok && this.#drafts.has(key)) this.#drafts.set(key, { isInMailbox: true, saved: { rfc822, fromIdentity } });
    return { ok, draft_id, ...(error && { error }), ...(ok && built && { rendered: built.rendered }) };
  }

  /** A new id, or that of a draft which was composed here. */
  #draftToWrite(accountId: AccountId, wanted: unknown): string | undefined {
    // Undefined, null and '' ask for a new draft. Any other value must be an id known for this
    // same account; a number or an unknown id is refused and does not quietly become a new draft.
    if (wanted !== undefined && wanted !== null && wanted !== '') {
      return typeof wanted === 'string' && this.#drafts.has(draftLockKey(accountId, wanted)) ? wanted : undefined;
    }
    const draftId = `tavren-draft-${randomUUID()}`;
    // A Map lists its keys in the order they were added, so the first is the oldest. At 1000
    // entries one goes before the new one comes, and the size stays at 1000.
    const [oldest] = this.#drafts.keys();
    if (oldest !== undefined && this.#drafts.size >= MOST_MINTED_DRAFTS) this.#drafts.delete(oldest);
    this.#drafts.set(draftLockKey(accountId, draftId), { isInMailbox: false });
    return draftId;
  }

  #build(args: ToolArguments, accountId: AccountId, draftId: string): BuiltDraft {
    const { resolveSignature } = this.#options;
    // Passes 'disabled', so that a signature left out on request can be told from one that could
    // not be resolved, which is 'unavailable'.
    if (args['signature'] === false) return buildAgentDraft(args, draftId, undefined, 'disabled');
    const sender = senderOf(args);
    const signature = resolveSignature?.(accountId, parseAddressList(sender)[0]?.email ?? sender);
    const state: SignatureState = signature?.scope ?? 'unavailable';
    return buildAgentDraft(args, draftId, signature, state);
  }

  /**
   * What the user is shown before it is sent: the very text that was saved. Saving it once more finds out whether it is still
   * the mailbox's: the engine refuses that to an agent once somebody has touched the draft, on the phone too.
   */
  async loadOwnDraft(args: ToolArguments): Promise<ToolAnswer> {
    const account_id = resolveScopedAccountId(args);
    if (!account_id) return refuse(NO_ACCOUNT);
    const draft_id = textOr('', args['draft_id']);
    if (!draft_id) return refuse('draft_id required');
    // Absent in two cases that get the same refusal: an id that was not composed here for this
    // account, and a draft whose last save was not confirmed.
    const saved = this.#drafts.get(draftLockKey(account_id, draft_id))?.saved;
    if (!saved) return refuse(notOwned);
    const { rfc822, fromIdentity } = saved;
    // A function because it is asked twice: before the engine is troubled, and again after the
    // wait, in which a person may have opened the draft.
    const isTaken = () => this.#options.isDraftTaken?.(account_id, draft_id) === true;
    if (isTaken()) return refuse(takenText(draft_id));
    // Nobody is asked for what the engine will never do.
    if (this.#options.wasHandedOver?.(account_id, draft_id)) {
      return refuse(`send outcome unknown — draft '${draft_id}' ${MAY_BE_THERE}; it is not sent again`);
    }
    // The same id, text and identity as last saved, so a save that succeeds leaves the letter as
    // it was.
    const task = buildSaveDraftTask(draft_id, rfc822, fromIdentity);
    const { ok, error } = taskAnswer(await this.#tryTo(this.#mutation(account_id, task)));
    // Comes before the look at ok: even a successful save does not count once a person has the
    // draft.
    if (isTaken() || error === AGENT_REFUSALS.draft_touched) return refuse(takenText(draft_id));
    if (!ok) return refuse(error ?? 'the draft could not be compared with the mailbox');
    return { ok: true, account_id, draft_id, rfc822, from_identity: fromIdentity };
  }

  async sendDraft(args: ToolArguments): Promise<ToolAnswer> {
    const accountId = resolveScopedAccountId(args);
    if (!accountId) return refuse(NO_ACCOUNT);
    const draftId = textOr('', args['draft_id'], args['draft_uuid']);
    if (!draftId) return refuse('draft_id required');
    // The cast checks nothing. Only an absent or empty token is refused here; any other text is
    // handed on as given.
    const intentToken = textOr('', args['intent']) as IntentPreviewToken;
    if (!intentToken) return refuse('intent token required (never-auto-send)');
    // Gives sent: false also where the outcome is unknown, so a caller has to read the error to
    // tell that from a refusal.
    const notSent = (error: string) => ({ ok: false, draft_id: draftId, sent: false, error });
    const { sendConfirmedDraft, isDraftTaken } = this.#options;
    if (!sendConfirmedDraft) {
      return notSent('send path unavailable (no confirmed-send handler) — nothing was sent');
    }
    if (isDraftTaken?.(accountId, draftId)) return notSent(`send refused: ${takenText(draftId)}`);
    // Without an id of its own the operation goes by the draft's, so repeated calls for one draft
    // carry the same operation.
    const operationId = textOr(draftId, args['operation_id']);
    try {
      const answer = await sendConfirmedDraft({ operationId, accountId, draftId, intentToken });
      if (answer.ok) return { ok: true, draft_id: draftId, sent: true };
      const reason = answer.rejectedReason || 'unknown';
      // A reason that leaves open whether the letter left must not be worded as a refusal, or
      // somebody might send it again. token_replayed is a plain refusal, post_transport_uncertain
      // is not.
      if (!MAY_HAVE_LEFT.has(outcomeOfSend(answer).fate)) return notSent(`send refused: ${reason}`);
      return notSent(`send outcome unknown (it may or may not have been sent): ${reason}`);
    } catch (error) {
      // A throw tells nothing of how far the sending got, so it is reported as unknown.
      const reason = failureText(error, 'no reason was given');
      return notSent(`send outcome unknown (no result was seen; it may or may not have been sent): ${reason}`);
    }
  }

  // ------------------------------------------------------------------------------------------ files

  async fetchAttachmentBytes(args: ToolArguments): Promise<ToolAnswer> {
    const account_id = resolveScopedAccountId(args);
    if (!account_id) return refuse(NO_ACCOUNT);
    const [message_id, attachment_id] = [trimmed(args['message_id']), trimmed(args['attachment_id'])];
    if (!message_id) return refuse('message_id required');
    if (!attachment_id) return refuse('attachment_id required');
    const command = { command: 'fetch_attachment', account_id, message_id, attachment_id } as const;
    const fetched = await this.#fetchFile(command, 'attachment fetch failed');
    if (!fetched.ok) return fetched;
    const { bytes, answer } = fetched;
    const { max_bytes } = args;
    // A cap counts if it is a number above 0, and it is rounded down: 1.9 becomes 1. With 0, a
    // negative number or NaN there is no cap. It is measured on the decoded bytes, not on their
    // longer base64 text.
    const most = typeof max_bytes === 'number' && max_bytes > 0 ? Math.floor(max_bytes) : Infinity;
    if (bytes.length > most) return refuse(`attachment exceeds size cap (${bytes.length} > ${most})`);
    // The size that the engine states is preferred if it is a finite number; otherwise the bytes
    // are counted.
    return { ok: true, bytes, size_bytes: Number.isFinite(answer.size_bytes) ? answer.size_bytes : bytes.length };
  }

  async extractAttachment(args: ToolArguments): Promise<ToolAnswer> {
    const account_id = resolveScopedAccountId(args);
    if (!account_id) return refuse(NO_ACCOUNT);
    const message_id = trimmed(args['message_id']);
    const { part, index } = args;
    if (!message_id) return refuse('message_id required');
    if (part !== 'attachment' && part !== 'inline') return refuse("part must be 'attachment' or 'inline'");
    // isInteger turns away 1.5, NaN and Infinity; counting starts at 0.
    if (typeof index !== 'number' || !Number.isInteger(index) || index < 0 || index > HIGHEST_INDEX) {
      return refuse('index must be a non-negative integer');
    }
    const command = { command: 'extract_attachment', account_id, message_id, part, index } as const;
    const fetched = await this.#fetchFile(command, 'attachment extraction failed');
    if (!fetched.ok) return fetched;
    const { bytes, answer } = fetched;
    // Hashes what was decoded here, so damage on the way or in decoding shows against the engine's
    // digest. An answer without a digest is refused as well, as undefined equals no hash.
    const sha256 = await sha256Of(bytes);
    if (answer.sha256 !== sha256) return refuse('attachment bytes do not match the engine digest; refused');
    // An absent name is passed as '' together with a fallback, such as 'attachment-0' for index 0.
    const [name, fallback] = [answer.filename ?? '', `attachment-${index}`];
    return {
      ok: true,
      message_id,
      part,
      index,
      attachment_id: answer.attachment_id ?? null,
      filename: sanitizeAttachmentFilename(name, fallback),
      ...(args['ascii_filename'] === true && {
        ascii_filename: sanitizeAttachmentFilename(name, fallback, { asciiOnly: true }),
      }),
      declared_mime: answer.declared_mime ?? null,
      detected_mime: answer.detected_mime ?? null,
      mime_mismatch: answer.mime_mismatch === true,
      size_bytes: bytes.length,
      sha256,
      data_base64: answer.base64_bytes ? textOfBytes(answer.base64_bytes) : answer.data_base64,
    };
  }

  async #fetchFile(
    command: Unnumbered<Command<'fetch_attachment'> | Command<'extract_attachment'>>,
    failure: string,
  ): Promise<{ ok: true; bytes: Buffer; answer: EventOf<'attachment_result'> } | Failure> {
    // A file that is still on its way is told by the reason, so the engine's words have to be
    // handed on unchanged for the asking to be repeated.
    const fetched = await untilArrived(async () => {
      const answer = await this.#tryTo(command);
      if (answer instanceof Error) return { ok: false, reason: answer.message } as const;
      if (answer.event !== 'attachment_result') return { ok: false, reason: failureIn(answer, failure) } as const;
      return answer.ok ? ({ ok: true, answer } as const) : ({ ok: false, reason: answer.error || failure } as const);
    });
    if (!fetched.ok) return refuse(fetched.reason);
    const { answer } = fetched;
    // Either form will do, base64 text as bytes or as a string. An empty string passes here and is
    // refused further down, as it decodes to no bytes.
    if (!answer.base64_bytes && typeof answer.data_base64 !== 'string') {
      return refuse('attachment_result ok but no data_base64');
    }
    const bytes = await decodeFile(answer);
    if (!bytes) return refuse('invalid base64 in attachment_result');
    return bytes.length > 0 ? { ok: true, bytes, answer } : refuse('empty attachment');
  }

  // --------------------------------------------------------------------------------------- commands

  #ask(command: Unnumbered<ClientCommand>): Promise<EngineEvent> {
    // The one place where commands leave the store. The number is added last, after the fields of
    // the command.
    return this.#port.sendCommand({ ...command, request_id: this.#nextId() } as ClientCommand);
  }

  #tryTo(command: Unnumbered<ClientCommand>): Promise<EngineEvent | Error> {
    return this.#ask(command).catch(
      (error: unknown) => new Error(failureText(error, 'the mail engine did not answer')),
    );
  }

  async #change(args: ToolArguments, task: MailTaskWire): Promise<ToolAnswer> {
    const account_id = resolveScopedAccountId(args);
    if (!account_id) return { error: NO_ACCOUNT };
    return taskAnswer(await this.#ask(this.#mutation(account_id, task)));
  }

  async #changeFolder(args: ToolArguments, task: MailTaskWire): Promise<ToolAnswer> {
    const account_id = resolveScopedAccountId(args);
    if (!account_id) return { error: NO_ACCOUNT };
    return taskAnswer(await this.#tryTo(this.#mutation(account_id, task)));
  }

  /**
   * With automated set, the engine is told that an agent is asking. Changes to mail and folders
   * and repeated saves of a draft pass through here; a draft not yet known to be in the mailbox is
   * saved around it.
   */
  #mutation(account_id: AccountId, task: MailTaskWire) {
    return { command: this.#options.automated ? 'execute_automated_task' : 'execute_task', account_id, task } as const;
  }
}

/** In words for the user. Undefined where it failed for another reason. */
const withoutPermission = (reason: string): string | undefined =>
  ['needs_consent_flag', 'needs_oauth_grant'].includes(providerRefusal(reason))
    ? 'the provider has not permitted this yet; the user can allow it in Settings › Rules'
    : undefined;

const messageIdOf = ({ message_id }: ToolArguments) => textOr('', message_id);

const MAY_BE_THERE = 'may have left in an earlier try, and a person has to look';

const takenText = (draftId: string) =>
  `draft '${draftId}' is no longer as it was composed: the user has opened it or written on it, or it was sent or discarded`;

/**
 * Brings a rejected command, a task result and an unfitting event into one shape. A success keeps
 * the engine's error field, so callers have to go by ok and not by whether error is there.
 */
function taskAnswer(answer: EngineEvent | Error): { ok: boolean; error?: string | null } {
  if (answer instanceof Error) return refuse(answer.message);
  return answer.event === 'task_result' ? { ok: answer.ok, error: answer.error } : refuse(unexpected(answer));
}

/** The engine refuses any command in the same words as a task. */
const failureIn = (answer: EngineEvent, fallback: string): string =>
  answer.event === 'task_result' && !answer.ok ? answer.error || fallback : unexpected(answer);

/** Without a copy of what may be a large file. */
export const textOfBytes = ({ buffer, byteOffset, length }: Uint8Array): string =>
  Buffer.from(buffer, byteOffset, length).toString('latin1');

export async function sha256Of(bytes: Buffer): Promise<string> {
  const hash = createHash('sha256');
  const pace = createPace(LONGEST_TURN_MS);
  // subarray stops at the end of the buffer, so the last piece may be shorter: 3,000,001 bytes
  // give two pieces of 1,048,576 and one of 902,849.
  for (let at = 0; at < bytes.length; at += HASHED_AT_ONCE) {
    hash.update(bytes.subarray(at, at + HASHED_AT_ONCE));
    // Updating piece by piece gives the same digest as one call over all bytes, so pausing here
    // does not change the result. The bytes must stay as they are until the digest is taken.
    if (pace.isSpent()) await pace.rest();
  }
  return hash.digest('hex');
}
