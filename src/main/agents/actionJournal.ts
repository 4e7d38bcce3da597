/**
 * The log of what agents asked for and what came of it, in two files that replace each other. Nothing runs before its row is
 * on the disk. Damage is told and never hidden, and a log that somebody has changed does not open.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, realpathSync, renameSync, statSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { dirname } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import * as z from 'zod';
import type {
  AgentAuditIntegrityEntry,
  AgentAuditQuery,
  AgentAuditReadback,
  AgentAuditRequestEntry,
} from '../../../bridge/agentAccess.ts';
import { fieldsOf } from '../../../bridge/values.ts';
import { present } from '../channels/schemas.ts';
import type { AgentSendEnvelope } from '../mailTools/sendEnvelope.ts';
import { ARGS_MAX_STRING, argsEnvelope } from './argsEnvelope.ts';
import {
  agreedActions,
  digestOf,
  parseGeneration,
  select,
  withoutRepeats,
  unaskedActions,
  type AgentActionReceipt,
  type AuditRow,
  type Damage,
  type Generation,
} from './auditRows.ts';
import { APPEND_TO_JOURNAL, appendToJournal, readJournal } from './journalFile.ts';

export type { AgentActionReceipt };

/** Of each of the two files: a thousand calls. Both are in memory while agents have access, and are read while somebody waits. */
export const AGENT_AUDIT_MAX_BYTES = 1024 * 1024;
const AGENT_AUDIT_PROBE_TIMEOUT_MS = 2000;
const PATH_MAX = 256;
const METHOD_MAX = 16;

const NAME = 'agent action journal';
const LOG_NAME = 'agent audit log';

/** Who called. */
export interface AgentCaller {
  /** The reference of the token, never the token; null for whoever had no valid one. */
  actor: string | null;
  scope: string | null;
  sessionId: string | null;
}

export interface AgentRequestRecord extends Pick<
  AgentAuditRequestEntry,
  'method' | 'path' | 'tool' | 'outcome' | 'status'
> {
  caller: AgentCaller;
  actionId?: string | null;
}

export interface AgentAuditProbe {
  ok: boolean;
  elapsedMs: number;
  error: string | null;
}

const sha256Digits = z.string().regex(/^[\da-f]{64}$/);

const ENVELOPE = z.object({
  from: z.string().nullable(),
  to: z.array(z.string()),
  cc: z.array(z.string()),
  bcc: z.array(z.string()),
  subject: z.string(),
  messageId: z.string().nullable(),
  date: z.string().nullable(),
  sizeBytes: z.number(),
  sha256: sha256Digits,
  attachments: z.array(
    z.object({ name: z.string(), contentType: z.string().nullable(), sizeBytes: z.number(), sha256: sha256Digits }),
  ),
});

const lineOf = (row: AuditRow) => `${JSON.stringify(row)}\n`;
const textOrNull = (value: unknown) => (typeof value === 'string' ? value.slice(0, ARGS_MAX_STRING) : null);
const earlierOf = (file: string) => `${file}.1`;
const damageKey = ({ line, sha256 }: Pick<Damage, 'line' | 'sha256'>) => `${line}:${sha256}`;

/** What was opened last writes. What an earlier one still had under way, the later one has recorded as unknown. */
const writers = new Map<string, AgentActionJournal>();

export class AgentActionJournal {
  readonly #file: string;
  readonly #now: () => number;
  readonly #maxBytes: number;
  #previous: AuditRow[] = [];
  #current: AuditRow[] = [];
  /** What has begun and has no outcome yet. */
  readonly #active = new Map<string, AgentActionReceipt>();
  /** What the next file begins with, so that it stays in the log. */
  #lasting: AuditRow[] = [];
  #sizeBytes = 0;
  /** The next row must not run into the remainder of another. */
  #mayBeTorn = false;

  private constructor(file: string, now: () => number, maxBytes: number) {
    this.#file = file;
    this.#now = now;
    this.#maxBytes = maxBytes;
  }

  /** Rejects when the log can't be trusted. */
  static async open(
    file: string,
    now: () => number = Date.now,
    { maxBytes = AGENT_AUDIT_MAX_BYTES }: { maxBytes?: number } = {},
  ): Promise<AgentActionJournal> {
    assertSafeDirectory(dirname(file));
    const journal = new AgentActionJournal(file, now, maxBytes);
    writers.set(file, journal);
    const previous = await parseGeneration(readJournal(earlierOf(file), LOG_NAME));
    appendToJournal(file, NAME, '');
    const current = await parseGeneration(readJournal(file, LOG_NAME));
    journal.#recover(previous, current);
    return journal;
  }

  #recover(previous: Generation, current: Generation): void {
    const damage = [...previous.damage, ...current.damage];
    const recorded = new Set(
      [...previous.rows, ...current.rows].flatMap((row) => (row.kind === 'integrity' ? damageKey(row) : [])),
    );
    const orphans: Damage[] = [];
    for (const { rows } of [previous, current]) {
      const started = new Set<string>();
      for (const row of rows) {
        if (row.kind !== undefined) continue;
        if (row.outcome === 'started') {
          if (started.has(row.id)) throw new Error(`${NAME} has a repeated start`);
          started.add(row.id);
          if (!this.#active.has(row.id)) this.#active.set(row.id, row);
        } else if (!this.#active.delete(row.id)) {
          const orphan: Damage = { issue: 'orphan_outcome', line: 0, ...digestOf(JSON.stringify(row)) };
          // The damage that explains it may have gone with an older file.
          if (damage.length === 0 && !recorded.has(damageKey(orphan))) throw new Error(`${NAME} has an orphan outcome`);
          orphans.push(orphan);
        }
      }
    }
    this.#previous = previous.rows;
    this.#current = current.rows;
    this.#sizeBytes = current.sizeBytes;
    this.#mayBeTorn = current.isTorn;
    const news = [...damage, ...orphans].filter((one) => !recorded.has(damageKey(one)));
    this.#append([
      ...news.map((one): AuditRow => ({ kind: 'integrity', ...this.#stamp(), ...one })),
      // Cut off by a crash or a quit.
      ...Array.from(this.#active.values(), (start): AuditRow => ({ ...start, at: this.#now(), outcome: 'unknown' })),
    ]);
  }

  /** Answers the id of the attempt. A throw means that nothing may run. */
  begin(actor: string, tool: string, args: Readonly<Record<string, unknown>>, caller?: Omit<AgentCaller, 'actor'>) {
    const stamp = this.#stamp();
    this.#append([
      {
        ...stamp,
        actor,
        tool,
        accountId: textOrNull(args['account_id']),
        targetId: textOrNull(args['draft_id'] ?? args['message_id'] ?? args['thread_id']),
        outcome: 'started',
        ...(caller && { scope: caller.scope, sessionId: caller.sessionId }),
        args: argsEnvelope(args),
      },
    ]);
    return stamp.id;
  }

  finish(id: string, outcome: Exclude<AgentActionReceipt['outcome'], 'started'>): void {
    const start = this.#active.get(id);
    if (!start) throw new Error(`${NAME} has no active attempt`);
    const { args: _, ...members } = start;
    this.#append([{ ...members, at: this.#now(), outcome }]);
  }

  recordRequest({ method, path, tool, caller, outcome, status, actionId = null }: AgentRequestRecord): void {
    const { actor, scope, sessionId } = caller;
    this.#append([
      {
        kind: 'request',
        ...this.#stamp(),
        method: method.slice(0, METHOD_MAX),
        path: path.slice(0, PATH_MAX),
        tool,
        actor,
        scope,
        sessionId,
        outcome,
        status,
        actionId,
      },
    ]);
  }

  /** Of a letter that the user confirmed. No address, subject or name of a file stays. */
  recordEnvelope(actionId: string, envelope: AgentSendEnvelope): void {
    const isOfAction = (row: AuditRow) => row.kind === undefined && row.id === actionId;
    if (!this.#current.some(isOfAction) && !this.#previous.some(isOfAction)) {
      throw new Error(`${LOG_NAME} has no such action`);
    }
    const read = ENVELOPE.safeParse(envelope).data;
    if (!read) throw new Error('agent send envelope is malformed');
    const { messageId, sha256, sizeBytes, to, cc, bcc } = read;
    const recipients = to.length + cc.length + bcc.length;
    const attachments = read.attachments.map((file) => ({ sizeBytes: file.sizeBytes, sha256: file.sha256 }));
    const digest = { messageId, sha256, sizeBytes, recipients, attachments };
    this.#append([{ kind: 'envelope', ...this.#stamp(), actionId, envelope: digest }]);
  }

  /** The oldest first. */
  rows(): AuditRow[] {
    return withoutRepeats([...this.#previous, ...this.#current]);
  }

  recent(limit = 200): AgentActionReceipt[] {
    return this.rows()
      .filter((row) => row.kind === undefined)
      .slice(-limit);
  }

  query(query: AgentAuditQuery = {}, isForUser = false): AgentAuditReadback {
    return select(this.rows(), query, isForUser);
  }

  /** Whether the log still takes rows. A stuck disk holds nobody. */
  async probeWrite(timeoutMs = AGENT_AUDIT_PROBE_TIMEOUT_MS): Promise<AgentAuditProbe> {
    const beganAt = performance.now();
    const row: AuditRow = { kind: 'probe', ...this.#stamp() };
    const line = lineOf(row);
    const answered = new AbortController();
    const passed = sleep(timeoutMs, undefined, { signal: answered.signal }).then(() => {
      throw new Error(`write probe timed out after ${timeoutMs} ms`);
    });
    let error: string | null = null;
    try {
      await Promise.race([writeProbe(this.#file, line, row.id), passed]);
      this.#current.push(row);
      this.#sizeBytes += Buffer.byteLength(line);
    } catch (failure) {
      this.#mayBeTorn = true;
      error = (failure instanceof Error && failure.message) || 'write probe failed';
    } finally {
      passed.catch(() => {});
      answered.abort();
    }
    return { ok: error === null, elapsedMs: Math.round(performance.now() - beganAt), error };
  }

  readonly #stamp = () => ({ id: randomUUID(), at: this.#now() });

  /** All of them, or none. */
  #append(rows: AuditRow[]): void {
    if (rows.length === 0 && !this.#mayBeTorn) return;
    if (writers.get(this.#file) !== this) throw new Error(`${NAME} has been opened anew`);
    // Somebody has deleted it. What is under way is begun again there, or its outcome would pass for forged.
    if (this.#sizeBytes > 0 && !existsSync(this.#file)) this.#sizeBytes = 0;
    const lines = rows.map(lineOf).join('');
    if (this.#sizeBytes > 0 && this.#sizeBytes + Buffer.byteLength(lines) > this.#maxBytes) this.#rotate();
    // A new file begins with what is under way, so that a crash leaves it known.
    const carried = this.#sizeBytes === 0 ? [...this.#lasting, ...this.#active.values()] : [];
    const text = (this.#mayBeTorn ? '\n' : '') + carried.map(lineOf).join('') + lines;
    this.#sizeBytes += appendToJournal(this.#file, NAME, text);
    this.#mayBeTorn = false;
    this.#lasting = [];
    for (const row of [...carried, ...rows]) {
      this.#current.push(row);
      if (row.kind !== undefined) continue;
      if (row.outcome === 'started') this.#active.set(row.id, row);
      else this.#active.delete(row.id);
    }
  }

  #rotate(): void {
    renameSync(this.#file, earlierOf(this.#file));
    let roomBytes = this.#maxBytes / 2;
    // Whoever only reads, or asks every few seconds whether all is well, must not push out what was done.
    const acts = [...unaskedActions(this.#previous), ...agreedActions(this.#previous)];
    const lasting = acts.toReversed().filter((rows) => {
      roomBytes -= Buffer.byteLength(rows.map(lineOf).join(''));
      return roomBytes >= 0;
    });
    this.#lasting = lasting.toSorted(([a], [b]) => a!.at - b!.at).flat();
    this.#previous = this.#current;
    this.#current = [];
    this.#sizeBytes = 0;
  }
}

/** Whoever may write there could put another log in its place. */
function assertSafeDirectory(path: string): void {
  const folder = statSync(realpathSync(path));
  if (!folder.isDirectory()) throw new Error(`${LOG_NAME} directory is not a directory`);
  // Windows knows neither.
  if (!process.getuid) return;
  if (folder.mode & 0o002) throw new Error(`${LOG_NAME} directory is world-writable`);
  if (folder.uid !== process.getuid()) throw new Error(`${LOG_NAME} directory is owned by another user`);
}

async function writeProbe(file: string, line: string, id: string): Promise<void> {
  const handle = await open(file, APPEND_TO_JOURNAL);
  try {
    if (!(await handle.stat()).isFile()) throw new Error(`${LOG_NAME} is not a regular file`);
    const length = Buffer.byteLength(line);
    if ((await handle.write(line)).bytesWritten !== length) throw new Error('short write');
    await handle.sync();
    const { size } = await handle.stat();
    const tail = Buffer.alloc(Math.min(size, 4 * length + 4096));
    await handle.read(tail, 0, tail.length, size - tail.length);
    if (!tail.includes(id)) throw new Error('probe row did not read back');
  } finally {
    await handle.close();
  }
}

/** Reads the log as it lies there, also while nothing may write it. */
export async function readAgentAuditLog(
  file: string,
  query: AgentAuditQuery = {},
  isForUser = false,
): Promise<AgentAuditReadback> {
  // Both before anything else happens: they could change places.
  const [earlier, later] = [readJournal(earlierOf(file), LOG_NAME), readJournal(file, LOG_NAME)];
  const previous = await parseGeneration(earlier);
  const current = await parseGeneration(later);
  const { entries, integrity } = select(withoutRepeats([...previous.rows, ...current.rows]), query, isForUser);
  const recorded = new Set(integrity.map(damageKey));
  const unrecorded = [...previous.damage, ...current.damage]
    .filter((damage) => !recorded.has(damageKey(damage)))
    .map((damage): AgentAuditIntegrityEntry => {
      return { kind: 'integrity', id: `unrecorded-${damage.line}-${damage.sha256.slice(0, 12)}`, at: 0, ...damage };
    });
  return { entries, integrity: [...integrity, ...unrecorded] };
}

const TOOL_NAME = /^[a-z_]{1,64}$/;

/** A member that can't be meant is left out. */
export function sanitizeAgentAuditQuery(raw: unknown): AgentAuditQuery {
  const { since, tool, limit } = fieldsOf(raw);
  const count = (value: unknown) => (Number.isInteger(value) && (value as number) >= 0 ? (value as number) : undefined);
  return present({
    since: count(since),
    tool: typeof tool === 'string' && TOOL_NAME.test(tool) ? tool : undefined,
    limit: count(limit),
  });
}
