/** For tests of composers: what they rely on in the main process and the mail engine, in memory, for several windows. */
import type { AttachmentPick, DraftNews, PickAttachmentResult } from '../../../bridge/compose.ts';
import type { DomainSendComposeRequest, DomainSendComposeResult } from '../../../bridge/domainSend.ts';
import type { EnqueueOutboxInput, OutboxItem } from '../../../bridge/outbox.ts';
import type { ConfirmIntentResponse, SendDraftResult } from '../../../bridge/sending.ts';
import { isPlatformShapedAccountId } from '../../engine/accounts.ts';
import type { ComposerDraftSnapshot } from '../../shared/compose/draftSnapshot.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import type { ComposerFacts, ComposerSessionPorts } from './composerSession.ts';
import type { LetterSendingPorts } from './letterSending.ts';
import type { SendBridge } from './send/sendController.ts';

const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
const DISK_MS = 5;
/**
 * Longer than the disk takes, so a copy kept at the same moment as a save is there before the save
 * is done.
 */
const ENGINE_MS = 40;
/** Until the user has answered, and until the mail server has. */
const ANSWER_MS = 1000;

export type TestPost = ReturnType<typeof createTestPost>;

/**
 * One call stands for one main process: the windows that get their ports from it share its maps,
 * and another call shares nothing with it. The ports read refusals, answers and picks from the
 * returned object when they need them, so a test may change these between two steps.
 */
export function createTestPost() {
  /** What would be there after a crash. */
  const kept = new Map<string, ComposerDraftSnapshot>();
  /** The drafts of all mailboxes, by mailbox and id. */
  const saved = new Map<string, string>();
  // Entries stay for good, so a save or a kept copy that begins after the end of its draft is
  // refused.
  const ended = new Set<string>();
  // By writer id: ports asked for again under the same id replace the former listener.
  const windows = new Map<string, (news: DraftNews) => void>();
  // Without a writer id everybody hears, also the window that caused the news.
  const tell = (news: DraftNews, writerId?: string) =>
    windows.forEach((hear, window) => window !== writerId && hear(news));

  const post = {
    kept,
    /** Further ones, whose files are damaged. */
    unreadable: 0,
    saved,
    tell,
    tasks: [] as string[],
    /** Why the mail engine refuses, or why the disk does. */
    refusals: {} as { save?: string; discard?: string; keep?: true },
    picked: null as PickAttachmentResult | null,
    // A test may put another function here, for example a slow one, because `stageFile` looks it
    // up at each call.
    read: async ({ name, size }: File): Promise<PickAttachmentResult> => ({
      picked: [pickOf(name, size)],
      dropped: [],
    }),
    /** What the user answers when asked whether to send, and what the mail server does then. */
    consent: { ok: true, token: 'yes' } as ConfirmIntentResponse,
    outcome: { ok: true, queuedTaskId: 'task' } as SendDraftResult,
    outbox: [] as EnqueueOutboxInput[],
    /** The subjects of the letters that the user was asked about. */
    questions: [] as (string | undefined)[],

    // The stores are changed before the news goes out, so a listener that looks at them finds the
    // draft gone. Kept copies go by draft id alone, saved ones by mailbox and id.
    end(accountId: string, draftId: string, how: 'sent' | 'discarded'): void {
      ended.add(`${accountId} ${draftId}`);
      kept.delete(draftId);
      saved.delete(`${accountId} ${draftId}`);
      tell({ kind: 'ended', accountId, draftId, how });
    },

    portsOf(
      writerId: string,
      hear: (news: DraftNews) => void,
    ): Pick<ComposerSessionPorts, 'desk' | 'isPlatformSend' | 'runTask'> {
      windows.set(writerId, hear);
      return {
        isPlatformSend: isPlatformShapedAccountId,
        desk: {
          // Other windows hear of the change before the write, and so even when the disk then
          // refuses. A draft that has ended is refused at once, and nobody is told.
          async keepDraft(draft) {
            if (ended.has(`${draft.accountId} ${draft.draftId}`)) return { ok: false, reason: 'ended' };
            tell({ kind: 'changed', draft }, writerId);
            await sleep(DISK_MS);
            if (post.refusals.keep) return { ok: false, reason: 'not_written' };
            kept.set(draft.draftId, draft);
            return { ok: true };
          },
          keptDrafts: async () => ({ ok: true, drafts: [...kept.values()], unreadable: post.unreadable }),
          // With `isKept` the copy stays and the other windows learn that it was put away.
          // Otherwise it is deleted without news.
          async forgetDraft(draftId, isKept) {
            await sleep(DISK_MS);
            if (isKept) tell({ kind: 'put_away', draftId }, writerId);
            else kept.delete(draftId);
          },
          // The file name doubles as the id by which `stageChosenFile` finds the file again.
          // Dropped files are offered too, so that choosing one yields its refusal.
          async pickAttachment() {
            if (!post.picked) return null;
            const { picked, dropped } = post.picked;
            return [...picked.map(({ fileName }) => fileName), ...dropped.map(({ name }) => name)].map((name) => ({
              id: name,
              name,
            }));
          },
          // Two files of one name share an id, so choosing either brings both.
          async stageChosenFile(id) {
            const { picked = [], dropped = [] } = post.picked ?? {};
            return {
              picked: picked.filter(({ fileName }) => fileName === id),
              dropped: dropped.filter(({ name }) => name === id),
            };
          },
          stageFile: (file) => post.read(file),
          stagedPicture: async (sha256) => `data:${sha256}`,
        },
        // The operation is noted before the wait, so `tasks` has refused ones as well, in the
        // order in which they were asked for.
        async runTask(accountId, task) {
          post.tasks.push(task.op);
          await sleep(ENGINE_MS);
          // Drafts lie here under their draft id, so a moved message takes a draft away only if
          // its id is the same.
          if (task.op === 'move') saved.delete(`${accountId} ${task.message_id}`);
          if (task.op !== 'save_draft' && task.op !== 'discard_draft') return { ok: true };
          const key = `${accountId} ${task.draft_id}`;
          // For a save, the end of the draft counts before any refusal that the test has set. A
          // discard looks only at its own refusal.
          const error =
            task.op === 'discard_draft' ? post.refusals.discard : ended.has(key) ? 'it has ended' : post.refusals.save;
          if (error !== undefined) return { ok: false, error };
          if (task.op === 'save_draft') saved.set(key, String(task.rfc822));
          else post.end(accountId, task.draft_id, 'discarded');
          return { ok: true };
        },
      };
    },

    /** One header of each draft that lies in a mailbox. */
    draftsIn: (accountId: string, header = 'Subject') =>
      [...saved].flatMap(([key, rfc822]) => (key.startsWith(`${accountId} `) ? [headerOf(rfc822, header)] : [])),
  };
  /** What was posted from a domain of the user's own, and what Resend says to it. */
  const fromDomain = {
    requests: [] as DomainSendComposeRequest[],
    answer: { ok: true, sendId: 's-1', receipt: { id: 'r-1', status: 'submitted' } } as DomainSendComposeResult,
  };
  const bridge: SendBridge = {
    settings: {
      domainSend: {
        async send(request) {
          fromDomain.requests.push(request);
          await sleep(ANSWER_MS);
          // Only the news goes out here. Unlike `end`, this changes neither the kept and saved
          // drafts nor the set of ended ones.
          if (fromDomain.answer.ok)
            tell({ kind: 'ended', accountId: request.accountId, draftId: request.draftId, how: 'sent' });
          return fromDomain.answer;
        },
      },
    },
    async confirmIntent(request) {
      // A letter without a subject still adds an entry, undefined, so the length tells how often
      // such a question was asked.
      if ('rfc822' in request) post.questions.push(headerOf(request.rfc822, 'Subject'));
      await sleep(ANSWER_MS);
      // Read after the wait: a test can still change the answer while the question is open.
      return post.consent;
    },
    async sendDraft({ accountId, draftId }) {
      await sleep(ANSWER_MS);
      if (post.outcome.ok) post.end(accountId, draftId, 'sent');
      return post.outcome;
    },
    live: {
      // An answer without `ok` does not count as one from the cloud in `sendThroughCloud`.
      platformSend: async () => ({}),
      scheduleSend: async () => ({}),
      async outboxEnqueue(item) {
        post.outbox.push(item);
        return { items: post.outbox as OutboxItem[] };
      },
      outboxList: async () => post.outbox,
      outboxRemove: async () => {},
    },
  };

  const marks: LetterSendingPorts['marks'] = {
    keepPendingSend: async () => ({ ok: true }),
    forgetPendingSend: async () => {},
  };

  // This is `post` itself with more members, not a copy. The closures above read from `post`, so
  // changes to a copy would not reach them.
  return Object.assign(post, { bridge, fromDomain, marks });
}

/**
 * Needs lines that end in CRLF: "Subject: Minutes\r\n" gives "Minutes". Of a folded header only
 * the first line is found, and a missing one gives undefined.
 */
const headerOf = (rfc822: string, name: string) => new RegExp(`^${name}: (.*)\r$`, 'm').exec(rfc822)?.[1];

/**
 * The hash is the same for each pick, so files can't be told apart by it.
 */
export const pickOf = (fileName: string, sizeBytes = 3): AttachmentPick => ({
  fileName,
  mimeType: 'application/pdf',
  sizeBytes,
  sha256: 'a'.repeat(64),
  detectedMime: 'application/pdf',
});

/**
 * The first address is the default and the account's own. Without addresses the account has an
 * empty one and no identities to send from.
 */
export const accountOf = (accountId: string, ...addresses: string[]): AccountSummary => ({
  accountId,
  displayName: accountId,
  importedDisplayName: null,
  email: addresses[0] ?? '',
  kind: 'Primary',
  source: 'local',
  sendAsIdentities: addresses.map((address, index) => ({
    address,
    isDefault: index === 0,
    sendOnBehalf: false,
    verified: true,
  })),
  identitiesEnumerated: true,
});

export const factsOf = (...accounts: AccountSummary[]): ComposerFacts => ({
  accounts,
  signatures: { default: { html: '', text: '' }, accounts: {}, identities: {} },
  lastIdentity: {},
  formatOf: () => 'html',
});
