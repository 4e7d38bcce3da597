/**
 * Who asked for which send, and what came of it. A send that is under way, has left or may have left is refused: whether it
 * arrived, the engine knows, but an agent that asks twice must not send twice.
 */
import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { fieldsOf, isNonEmptyText, isRecord } from '../../../bridge/values.ts';
import { appendToJournal, readJournal, shortenJournal } from './journalFile.ts';

const RECEIPT = z.object({
  id: z.string().min(1),
  /** In epoch milliseconds, when the row was written. */
  at: z.number(),
  /** The reference of a token, never the token. */
  actor: z.string().min(1),
  accountId: z.string().min(1),
  /** For a letter from a domain of the user's own, its send id. */
  draftId: z.string().min(1),
  outcome: z.enum(['started', 'sent', 'refused', 'unknown']),
  /** As the provider named the letter. */
  providerId: z.string().min(1).optional(),
  /** What the provider said last about its way, seen at `at`. */
  deliveryEvent: z.string().min(1).optional(),
  /** Without one, the mail engine sends. */
  rail: z.literal('resend').optional(),
});

export type AgentSendReceipt = z.infer<typeof RECEIPT>;
export type AgentSendOutcome = AgentSendReceipt['outcome'];

export type AgentSendClaim =
  | { ok: true; id: string }
  | { ok: false; reason: 'in_progress' | 'already_sent' | 'outcome_unknown' };

const NAME = 'agent send journal';

const keyOf = (accountId: string, draftId: string) => JSON.stringify([accountId, draftId]);

export class AgentSendJournal {
  readonly #path: string;
  readonly #now: () => number;
  readonly #receipts: AgentSendReceipt[] = [];
  /** What decides about the next claim, by its key: the last outcome, and "sent" for good. */
  readonly #standing = new Map<string, AgentSendReceipt>();

  /** Throws when the file can't be trusted. */
  constructor(path: string, now: () => number = Date.now) {
    this.#path = path;
    this.#now = now;
    for (const receipt of readReceipts(path)) this.#take(receipt);
    const attempts = new Map(this.#receipts.map((receipt) => [receipt.id, receipt]));
    for (const receipt of attempts.values()) {
      // Cut off by a crash or a quit: it may have left.
      if (receipt.outcome === 'started') this.#append({ ...receipt, at: now(), outcome: 'unknown' });
    }
  }

  /** Comes before any question to the user. A throw means that nothing may be sent. */
  claim(actor: string, accountId: string, draftId: string, rail?: 'resend'): AgentSendClaim {
    switch (this.#standing.get(keyOf(accountId, draftId))?.outcome) {
      case 'started':
        return { ok: false, reason: 'in_progress' };
      case 'sent':
        return { ok: false, reason: 'already_sent' };
      case 'unknown':
        return { ok: false, reason: 'outcome_unknown' };
    }
    const id = randomUUID();
    this.#append({ id, at: this.#now(), actor, accountId, draftId, outcome: 'started', rail });
    return { ok: true, id };
  }

  finish(
    id: string,
    actor: string,
    accountId: string,
    draftId: string,
    outcome: Exclude<AgentSendOutcome, 'started'>,
    providerId?: string,
  ): void {
    const started = this.#standing.get(keyOf(accountId, draftId));
    if (started?.id !== id || started.outcome !== 'started') throw new Error(`${NAME} has no active attempt`);
    this.#append({ id, at: this.#now(), actor, accountId, draftId, outcome, providerId, rail: started.rail });
  }

  recordDelivery(id: string, providerId: string, event: string): void {
    const sent = this.#receipts.find(
      (receipt) => receipt.id === id && receipt.outcome === 'sent' && receipt.providerId === providerId,
    );
    if (!sent) throw new Error(`${NAME} has no submitted provider send`);
    this.#append({ ...sent, at: this.#now(), deliveryEvent: event });
  }

  /** All of them, the oldest first. */
  recent(): AgentSendReceipt[] {
    return [...this.#receipts];
  }

  #append(receipt: AgentSendReceipt): void {
    // What can't be read back would end sending at the next start.
    const line = JSON.stringify(RECEIPT.parse(receipt));
    appendToJournal(this.#path, NAME, `${line}\n`);
    this.#take(JSON.parse(line));
  }

  #take(receipt: AgentSendReceipt): void {
    this.#receipts.push(receipt);
    const key = keyOf(receipt.accountId, receipt.draftId);
    if (this.#standing.get(key)?.outcome !== 'sent') this.#standing.set(key, receipt);
  }
}

function readReceipts(path: string): AgentSendReceipt[] {
  const bytes = readJournal(path, NAME);
  const wholeBytes = bytes.lastIndexOf('\n') + 1;
  const receipts = bytes
    .toString('utf8', 0, wholeBytes)
    .split('\n')
    .slice(0, -1)
    .map((line, index) => {
      const receipt = receiptIn(line);
      if (!receipt) throw new Error(`${NAME} is damaged in line ${index + 1}`);
      return receipt;
    });
  if (wholeBytes === bytes.length) return receipts;
  // A crash has torn the last line. Nothing goes on before its row is whole, so a torn start has sent nothing.
  const last = receiptIn(bytes.toString('utf8', wholeBytes));
  if (last) appendToJournal(path, NAME, '\n');
  else shortenJournal(path, NAME, wholeBytes);
  return last ? [...receipts, last] : receipts;
}

function receiptIn(line: string): AgentSendReceipt | undefined {
  try {
    return RECEIPT.safeParse(JSON.parse(line)).data;
  } catch {
    return undefined;
  }
}

/**
 * Adds to a message's timeline what this journal holds about its send. The engine knows nothing of delivery, and nothing here
 * makes it up.
 */
export function withAgentSendReceipts(output: string, receipts: readonly AgentSendReceipt[] | null): string {
  let parsed: unknown;
  try {
    parsed = JSON.parse(output);
  } catch {
    return output;
  }
  const timeline = fieldsOf(fieldsOf(parsed)['timeline']);
  const accountId = timeline['account_id'];
  if (!isRecord(parsed) || !isNonEmptyText(accountId)) return output;
  const draftId = fieldsOf(timeline['submission'])['draft_id'];
  const section = sectionOf(accountId, typeof draftId === 'string' ? draftId : undefined, receipts);
  return JSON.stringify({ ...parsed, agent_send_journal: { source: 'agent_send_journal', ...section } });
}

function sectionOf(accountId: string, draftId: string | undefined, receipts: readonly AgentSendReceipt[] | null) {
  if (!receipts) {
    return {
      available: false,
      ...(draftId !== undefined && { draft_id: draftId, delivery_notices: [] }),
      note: 'The agent send journal is not open, so plane-sent receipts could not be read.',
    };
  }
  if (draftId === undefined) {
    return {
      available: true,
      receipts: [],
      note: 'No send record on this device names this message, so there is no plane receipt to join.',
    };
  }
  const matching = receipts.filter((receipt) => receipt.accountId === accountId && receipt.draftId === draftId);
  const notices = matching.flatMap(({ deliveryEvent, providerId, at }) =>
    deliveryEvent ? { event: deliveryEvent, provider_id: providerId ?? null, recorded_at_ms: at } : [],
  );
  return {
    available: true,
    draft_id: draftId,
    receipts: matching.map(({ outcome, at, providerId, deliveryEvent }) => ({
      outcome,
      at_ms: at,
      ...(providerId && { provider_id: providerId }),
      ...(deliveryEvent && { delivery_event: deliveryEvent }),
    })),
    delivery_notices: notices,
    ...(matching.length === 0
      ? { note: 'This send was not made through the agent plane, so the plane holds no receipt for it.' }
      : notices.length === 0 && { note: 'No provider delivery notice has been recorded for this send.' }),
  };
}
