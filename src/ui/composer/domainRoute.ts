/**
 * The other way for a letter to leave: from a domain of the user's own, through Resend. It is chosen for each letter, begins
 * with a review of the very fields that are posted, and never happens twice.
 */
import type { DomainSendComposeResult } from '../../../bridge/domainSend.ts';
import type { OutboxItem } from '../../../bridge/outbox.ts';
import {
  htmlForSend,
  mailboxDomain,
  parseResendSendFields,
  type ResendSendFields,
} from '../../shared/sending/domainSend.ts';
import { DOUBTS, type SendFailure } from '../../shared/sending/sendOutcome.ts';
import { createStore } from '../createStore.ts';
import { domainSendStatus, verifiedDomainsOf, type TavrenDomainSendBridge } from '../domainSendStatus.ts';
import { shownFailure } from '../shownFailure.ts';
import { readDomainFrom, readDomainSender, writeDomainFrom, writeDomainSender } from './composePrefs.ts';
import type { ComposerSession } from './composerSession.ts';
import type { ComposerDraft, RecipientChip } from './draft.ts';
import { plainTextOf, typedTextOf } from './model/plainText.ts';
import { budgetEntriesOf } from './model/readiness.ts';
import type { Sanitize } from './model/seedDraft.ts';
import { markAsLeaving, unmark, type SendMarks } from './send/leavingLetter.ts';

/** Where the only copy of the letter is afterwards. */
export type CopyLeft = 'saving' | 'drafts' | { none: string };

export type DomainNotice =
  | { kind: 'none' }
  | { kind: 'review'; fields: ResendSendFields; copy: CopyLeft }
  | { kind: 'sending'; fields: ResendSendFields; copy: CopyLeft }
  | { kind: 'sent'; fields: ResendSendFields; copy: CopyLeft; sendId: string; receiptId: string }
  | { kind: 'failed'; reason: SendFailure };

export interface DomainRouteState {
  isChosen: boolean;
  /** As it is typed. */
  from: string;
  notice: DomainNotice;
}

export interface DomainRoutePorts {
  session: ComposerSession;
  marks: SendMarks;
  sanitize: Sanitize;
  /** Absent in a build that can't send from a domain. */
  send: TavrenDomainSendBridge['send'] | undefined;
  outboxList(): Promise<unknown>;
  /** Whether the mailbox keeps no drafts, as one in the cloud. */
  hasNoDrafts(): boolean;
}

const NOTHING: DomainNotice = { kind: 'none' };
const UNAVAILABLE = 'Domain send is unavailable: add a Resend API key in Settings';
const NO_SENDER = 'Nothing was sent: “Send as” needs one address on your domain.';
const NO_SUBJECT = 'Nothing was sent: from your domain a message needs a subject.';
const NO_TO = 'Nothing was sent: from your domain a message needs somebody in To.';
const CHANGED = 'This message has changed. Review it again before you send it.';
const NO_COPY_IN_CLOUD = 'Its mailbox keeps no drafts.';

export const composerSendRoute = ({ isChosen }: Pick<DomainRouteState, 'isChosen'>): 'domain' | 'mailbox' =>
  isChosen ? 'domain' : 'mailbox';

export type DomainRoute = ReturnType<typeof createDomainRoute>;

export function createDomainRoute(ports: DomainRoutePorts) {
  const { session, marks, sanitize, send, outboxList, hasNoDrafts } = ports;
  const status = domainSendStatus;
  const chosenBefore = readDomainSender(session.snapshot().draft.draftId);
  const { snapshot, subscribe, set } = createStore<DomainRouteState>({
    isChosen: chosenBefore !== undefined,
    from: chosenBefore ?? '',
    notice: NOTHING,
  });
  const change = (patch: Partial<DomainRouteState>) => set({ ...snapshot(), ...patch });
  const tell = (notice: DomainNotice) => change({ notice });
  const refuse = (detail: string) =>
    tell({ kind: 'failed', reason: { fate: 'refused', cause: 'domain_send', detail } });
  let reviewed: ComposerDraft | undefined;
  /** May have left. Its draft can be sent again only after the user has settled that in the Outbox. */
  let doubtful: { draftId: string; notice: DomainNotice } | undefined;

  /** For when the letter is opened again, also in a window of its own. */
  function remember(): void {
    const { isChosen, from } = snapshot();
    writeDomainSender(session.snapshot().draft.draftId, isChosen ? from : undefined);
  }

  const isInOutbox = (items: OutboxItem[], id: string | undefined) =>
    items.some(({ rail, draftId }) => rail === 'resend' && draftId === id);

  /** Also what an earlier run has sent goes over to another mailbox with its doubt. There it is another draft. */
  async function takeDoubtAlong(draftId: string): Promise<void> {
    const items = (await outboxList().catch(() => [])) as OutboxItem[];
    if (!isInOutbox(items, draftId)) return;
    doubtful ??= { draftId, notice: { kind: 'failed', reason: { fate: 'stopped', cause: 'unanswered' } } };
  }

  let { accountId: mailbox, draft: latest } = session.snapshot();
  session.subscribe(() => {
    const { accountId, draft } = session.snapshot();
    if (accountId !== mailbox) void takeDoubtAlong(latest.draftId);
    const isRenamed = draft.draftId !== latest.draftId;
    [mailbox, latest] = [accountId, draft];
    if (isRenamed && snapshot().isChosen) remember();
  });

  session.subscribe(() => {
    const isSame = session.snapshot().draft === reviewed && !session.isWaitingForFiles();
    if (snapshot().notice.kind !== 'review' || isSame) return;
    tell(NOTHING);
    session.say(CHANGED);
  });

  function fieldsOf(draft: ComposerDraft) {
    const files = filesOf(draft);
    if (files.length > 0) {
      const names = files.map(({ name }) => `“${name}”`).join(', ');
      return `Nothing was sent: no file and no picture in the text can leave from your domain. Remove ${names}, or send this message from your mailbox.`;
    }
    const from = withQuotedName(snapshot().from);
    if (mailboxDomain(from) === null) return NO_SENDER;
    if (!draft.subject.trim()) return NO_SUBJECT;
    if (!draft.to.some(({ valid }) => valid)) return NO_TO;
    const unreachable = [draft.to, draft.cc, draft.bcc].flatMap(addressesOf).find((one) => mailboxDomain(one) === null);
    if (unreachable !== undefined) return `Nothing was sent: from your domain nobody can write to “${unreachable}”.`;
    const isPlain = draft.bodyFormat === 'plain';
    const html = isPlain ? null : htmlForSend(sanitize(draft.bodyHtml));
    const read = parseResendSendFields({
      from,
      to: addressesOf(draft.to),
      cc: addressesOf(draft.cc),
      bcc: addressesOf(draft.bcc),
      subject: draft.subject,
      html,
      text: isPlain ? typedTextOf(draft.bodyHtml) : plainTextOf(html ?? ''),
    });
    if (!read.ok) return read.error;
    const domain = mailboxDomain(read.fields.from)!;
    const domains = verifiedDomainsOf(status.snapshot());
    return domains.length === 0 || domains.includes(domain)
      ? read.fields
      : `${domain} is not a sending-verified domain in your Resend account; nothing was sent`;
  }

  return {
    snapshot,
    subscribe,
    canSend: send !== undefined,

    /** Whether it may have left, as far as this window has heard; also after it went over to another mailbox. */
    isDoubtful: () => doubtful !== undefined,
    /** Also for whoever is about to send it from its mailbox: says so once more, unless that was settled in the Outbox. */
    async isStillDoubtful(): Promise<boolean> {
      const items = (await outboxList().catch(() => null)) as OutboxItem[] | null;
      if (items && !isInOutbox(items, doubtful?.draftId)) doubtful = undefined;
      else if (doubtful) tell(doubtful.notice);
      return doubtful !== undefined;
    },

    choose(isChosen: boolean): void {
      const from = snapshot().from || suggestedFrom(session.snapshot().draft, verifiedDomainsOf(status.snapshot()));
      change({ isChosen, from, notice: NOTHING });
      remember();
    },
    writeFrom(from: string): void {
      change({ from });
      remember();
    },

    /** Its mailbox gets the letter first: Resend files no copy anywhere. */
    async review(): Promise<void> {
      const draft = session.letter();
      const fields = fieldsOf(draft);
      if (typeof fields === 'string') {
        refuse(fields);
        // The domain may have been verified just now.
        return status.load();
      }
      reviewed = session.snapshot().draft;
      const review = { kind: 'review', fields } as const;
      if (hasNoDrafts()) return tell({ ...review, copy: { none: NO_COPY_IN_CLOUD } });
      tell({ ...review, copy: 'saving' });
      const own = snapshot().notice;
      const isSaved = await session.save();
      if (snapshot().notice !== own) return;
      tell({
        ...review,
        copy: isSaved ? 'drafts' : { none: session.snapshot().saveFailure ?? 'It could not be saved.' },
      });
    },

    /** The click that sends. */
    async confirm(): Promise<void> {
      const { notice } = snapshot();
      if (notice.kind !== 'review' || notice.copy === 'saving') return;
      // Whether it can leave the main process asks Resend at this moment.
      if (!send) return refuse(UNAVAILABLE);
      const { fields, copy } = notice;
      const { accountId, draft } = session.snapshot();
      const { draftId } = draft;
      const attachmentCount = filesOf(draft).length;
      tell({ kind: 'sending', fields, copy });
      await session.sendBy(async () => {
        const answering = send({ ...fields, accountId, draftId, attachmentCount });
        // Not before: the main process would take the mark for all that is known of the letter.
        markAsLeaving(marks, { draft, accountId });
        const answer = await answering.catch(
          // The main process may have posted it all the same.
          (error: unknown): DomainSendComposeResult => ({
            ok: false,
            error: shownFailure(error, ''),
            outcome: 'unknown',
          }),
        );
        unmark(marks, draft);
        if (answer.ok) {
          writeDomainFrom(fields.from);
          tell({ kind: 'sent', fields, copy, sendId: answer.sendId, receiptId: answer.receipt.id });
        } else if (answer.outcome === 'unknown') {
          tell({ kind: 'failed', reason: { fate: 'uncertain', cause: 'domain_unknown', detail: answer.error } });
          doubtful = { draftId, notice: snapshot().notice };
        } else if (answer.refusal === 'may_have_left') {
          tell({ kind: 'failed', reason: { fate: 'uncertain', cause: DOUBTS.inJournal } });
        } else {
          refuse(answer.error);
          void status.load();
        }
        return answer.ok;
      });
      // What was added meanwhile stays open, as another letter.
      if (snapshot().notice.kind === 'sent' && !session.isOver()) tell(NOTHING);
    },

    /** Back to the letter. What is under way can't be taken back. */
    dismiss(): void {
      const { kind } = snapshot().notice;
      if (kind === 'review' || kind === 'failed') tell(NOTHING);
    },
  };
}

/** With the pictures that its text shows. */
function filesOf(draft: ComposerDraft) {
  const { files, pictures } = budgetEntriesOf(draft);
  return [...files, ...pictures];
}

const addressesOf = (chips: readonly RecipientChip[]) => chips.filter(({ valid }) => valid).map(({ email }) => email);

/** A name with a comma reads as two senders, unless it stands in quotes. In those there is no place for others. */
function withQuotedName(from: string): string {
  const [, name = '', address = ''] = /^([^<>]*)(<[^<>]+>)\s*$/.exec(from) ?? [];
  if (!/["\\,;]/.test(name) || /^\s*"[^"\\]*"\s*$/.test(name)) return from;
  return `"${name.trim().replaceAll('"', "'").replaceAll('\\', '')}" ${address}`;
}

/** As the last letter that left from a domain; for the first one, who its writer is in the mailbox. */
function suggestedFrom({ fromAddress, fromName }: ComposerDraft, domains: readonly string[]): string {
  const last = readDomainFrom();
  if (domains.includes(mailboxDomain(last) ?? '')) return last;
  const [local] = fromAddress.split('@');
  if (!local || !domains[0]) return '';
  const address = `${local}@${domains[0]}`;
  return fromName ? withQuotedName(`${fromName} <${address}>`) : address;
}
