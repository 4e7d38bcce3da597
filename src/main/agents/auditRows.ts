/** The rows of the log of what agents did: how they are read, judged and chosen. */
import { createHash } from 'node:crypto';
import type {
  AgentAuditActionEntry,
  AgentAuditEntry,
  AgentAuditEnvelopeEntry,
  AgentAuditIntegrityEntry,
  AgentAuditQuery,
  AgentAuditReadback,
  AgentAuditRequestEntry,
} from '../../../bridge/agentAccess.ts';
import { isNonEmptyText, isOneOf, isRecord } from '../../../bridge/values.ts';
import { needsYes, READ_TOOLS } from '../mailTools/toolClasses.ts';
import { createPace } from '../pace/pace.ts';

/** What began, or what came of it; both have the same id. */
export type AgentActionReceipt = Omit<AgentAuditActionEntry, 'kind'> & { kind?: undefined };

/** Written to see whether the log still takes rows. */
interface ProbeRow {
  kind: 'probe';
  id: string;
  at: number;
}

export type AuditRow =
  | AgentActionReceipt
  | AgentAuditRequestEntry
  | AgentAuditEnvelopeEntry
  | AgentAuditIntegrityEntry
  | ProbeRow;

export type Damage = Pick<AgentAuditIntegrityEntry, 'issue' | 'line' | 'bytes' | 'sha256'>;

const AGENT_AUDIT_DEFAULT_LIMIT = 200;
const AGENT_AUDIT_MAX_LIMIT = 1000;

type Check = (value: unknown) => boolean;

const isText: Check = (value) => typeof value === 'string';
const isTextOrNull: Check = (value) => value === null || isText(value);
const isNumber: Check = (value) => typeof value === 'number';
const isSize: Check = (value) => typeof value === 'number' && value >= 0;
const isSha256: Check = (value) => typeof value === 'string' && /^[\da-f]{64}$/.test(value);
const oneOf =
  (...choices: string[]): Check =>
  (value) =>
    isOneOf(choices, value);
const perhaps =
  (check: Check): Check =>
  (value) =>
    value === undefined || check(value);
const record = (members: Record<string, Check>): Check => {
  const checks = Object.entries(members);
  return (value) => isRecord(value) && checks.every(([name, check]) => check(value[name]));
};

const stamp = { id: isNonEmptyText, at: isNumber };
const isDigestOfFile = record({ sizeBytes: isSize, sha256: isSha256 });

/** By their kind. Schemas would take twice as long for a full log, and somebody waits for it. */
const ROWS = new Map<unknown, Check>([
  [
    undefined,
    record({
      ...stamp,
      actor: isNonEmptyText,
      tool: isNonEmptyText,
      accountId: isTextOrNull,
      targetId: isTextOrNull,
      outcome: oneOf('started', 'ok', 'refused', 'unknown'),
      scope: perhaps(isTextOrNull),
      sessionId: perhaps(isTextOrNull),
      args: perhaps(isRecord),
    }),
  ],
  [
    'request',
    record({
      ...stamp,
      method: isText,
      path: isText,
      tool: isTextOrNull,
      actor: isTextOrNull,
      scope: isTextOrNull,
      sessionId: isTextOrNull,
      outcome: isText,
      status: isNumber,
      actionId: isTextOrNull,
    }),
  ],
  [
    'envelope',
    record({
      ...stamp,
      actionId: isText,
      envelope: record({
        messageId: isTextOrNull,
        sha256: isSha256,
        sizeBytes: isSize,
        recipients: isSize,
        attachments: (value) => Array.isArray(value) && value.every(isDigestOfFile),
      }),
    }),
  ],
  [
    'integrity',
    record({
      ...stamp,
      issue: oneOf('torn_tail', 'corrupt_line', 'orphan_outcome'),
      line: isNumber,
      bytes: isNumber,
      sha256: isText,
    }),
  ],
  ['probe', () => true],
]);

function rowIn(line: string): AuditRow | null {
  try {
    const row: unknown = JSON.parse(line);
    return isRecord(row) && ROWS.get(row['kind'])?.(row) ? (row as unknown as AuditRow) : null;
  } catch {
    return null;
  }
}

export const digestOf = (text: string): Pick<Damage, 'bytes' | 'sha256'> => ({
  bytes: Buffer.byteLength(text),
  sha256: createHash('sha256').update(text).digest('hex'),
});

/** One file of the log. */
export interface Generation {
  rows: AuditRow[];
  damage: Damage[];
  /** Its last line has no end. */
  isTorn: boolean;
  sizeBytes: number;
}

/** The main process answers others in between. */
const LONGEST_TURN_MS = 2;

export async function parseGeneration(contents: Buffer): Promise<Generation> {
  const isTorn = contents.length > 0 && contents.at(-1) !== 0x0a;
  const generation: Generation = { rows: [], damage: [], isTorn, sizeBytes: contents.length };
  const pace = createPace(LONGEST_TURN_MS);
  for (let start = 0, line = 1; start < contents.length; line++) {
    const lineEnd = contents.indexOf(0x0a, start);
    const text = contents.toString('utf8', start, lineEnd < 0 ? contents.length : lineEnd);
    const row = lineEnd < 0 ? null : rowIn(text);
    if (row) generation.rows.push(row);
    else if (text !== '') {
      generation.damage.push({ issue: lineEnd < 0 ? 'torn_tail' : 'corrupt_line', line, ...digestOf(text) });
    }
    start = lineEnd < 0 ? contents.length : lineEnd + 1;
    if (pace.isSpent()) await pace.rest();
  }
  return generation;
}

/** What is under way is written again into each new file, and counts once. The oldest first. */
export function withoutRepeats(rows: readonly AuditRow[]): AuditRow[] {
  const started = new Set<string>();
  const once = rows.filter((row) => {
    if (row.kind !== undefined || row.outcome !== 'started') return true;
    const isNew = !started.has(row.id);
    started.add(row.id);
    return isNew;
  });
  return once.sort((a, b) => a.at - b.at);
}

/**
 * What was done with the user's yes, each with what it sent. There are never many of these, while
 * any number of other calls could push them out of the log.
 */
export const agreedActions = (rows: readonly AuditRow[]): AuditRow[][] => doneBy(rows, needsYes);

/** What was done without a question and changed something. */
export const unaskedActions = (rows: readonly AuditRow[]): AuditRow[][] =>
  doneBy(rows, (tool) => !needsYes(tool) && !READ_TOOLS.has(tool));

function doneBy(rows: readonly AuditRow[], isWanted: (tool: string) => boolean): AuditRow[][] {
  const done = new Map<string, AuditRow[]>();
  for (const row of rows) {
    if (row.kind !== undefined || !isWanted(row.tool)) continue;
    if (row.outcome === 'ok' || row.outcome === 'unknown') done.set(row.id, []);
  }
  for (const row of rows) {
    if (row.kind === undefined) done.get(row.id)?.push(row);
    else if (row.kind === 'envelope') done.get(row.actionId)?.push(row);
  }
  return [...done.values()];
}

/** With `isForUser`, up to half of the entries are what the user agreed to, however much came later. */
export function select(
  rows: readonly AuditRow[],
  { since, tool, limit = AGENT_AUDIT_DEFAULT_LIMIT }: AgentAuditQuery,
  isForUser = false,
): AgentAuditReadback {
  const chosen = rows.filter((row): row is Exclude<AuditRow, ProbeRow> => {
    if (row.kind === 'probe' || (since !== undefined && row.at < since)) return false;
    return tool === undefined || ((row.kind === undefined || row.kind === 'request') && row.tool === tool);
  });
  const most = Math.min(Math.max(Math.trunc(limit), 1), AGENT_AUDIT_MAX_LIMIT);
  const agreed = new Set(
    isForUser
      ? agreedActions(chosen)
          .flat()
          .slice(-Math.floor(most / 2))
      : [],
  );
  const newest = new Set(chosen.filter((row) => !agreed.has(row)).slice(-(most - agreed.size)));
  return {
    entries: chosen
      .filter((row) => agreed.has(row) || newest.has(row))
      .map((row): AgentAuditEntry => (row.kind === undefined ? { ...row, kind: 'action' } : row)),
    integrity: rows.filter((row) => row.kind === 'integrity'),
  };
}
