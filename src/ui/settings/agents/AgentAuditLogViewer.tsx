/** What agents asked for and what came of it, as the main process reads it from the disk. */
import { useCallback, useEffect, useRef, useState } from 'react';
import type {
  AgentAuditEntry as AgentAuditLogViewEntry,
  AgentAuditIntegrityEntry,
  AgentAuditLogResult,
} from '../../../../bridge/agentAccess.ts';
import { localTimeFormat } from '../../../shared/localTime.ts';
import { Banner } from '../../design/Banner.tsx';
import { Button } from '../../design/Button.tsx';
import { deviceNoun } from '../../deviceNoun.ts';
import { shownFailure } from '../../shownFailure.ts';

/**
 * Rows are cut from the end of the list, so these are the last 100 entries as loaded. The note
 * under the list appears from exactly 100 entries on.
 */
export const VISIBLE_ROWS = 100;

export interface AgentAuditLogViewerProps {
  load(): Promise<AgentAuditLogResult>;
  /** Another number means: read again. */
  refreshSignal: number;
}

export function AgentAuditLogViewer({ load, refreshSignal }: AgentAuditLogViewerProps) {
  const [result, setResult] = useState<AgentAuditLogResult>();
  const lastRead = useRef(0);
  const read = useCallback(async () => {
    // Reads overlap when the button, a new signal or a new `load` comes before the last answer.
    // Each read takes a number and only the latest may set the result: if read 1 ends after read 2
    // has begun, 1 no longer equals 2 and its answer is dropped.
    const own = ++lastRead.current;
    // A rejected load takes the same shape as a refused one, so Log needs one path for failures
    // and “Reading…” doesn't stay after an error.
    const found = await load().catch((error: unknown): AgentAuditLogResult => {
      return { ok: false, error: shownFailure(error, 'Couldn’t read the agent audit log.') };
    });
    if (own === lastRead.current) setResult(found);
  }, [load]);
  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- each signal asks for the same anew
  useEffect(() => void read(), [read, refreshSignal]);
  return (
    <div className="tavren-agent-log">
      <Button size="small" icon="refresh" onClick={() => void read()}>
        Refresh audit log
      </Button>
      {result ? <Log result={result} /> : <p className="tavren-field-note">Reading…</p>}
    </div>
  );
}

/**
 * A failed read shows its error alone, so it can't pass for an empty log. Damage is told above the
 * list even when there are no entries.
 */
function Log({ result }: { result: AgentAuditLogResult }) {
  if (!result.ok) return <Banner tone="danger">{result.error}</Banner>;
  const { entries, integrity } = result;
  return (
    <>
      {integrity.length > 0 && (
        <Banner tone="warning" role="alert">
          {damageText(integrity)}
        </Banner>
      )}
      {entries.length === 0 ? (
        <p>No agent activity has been recorded on {deviceNoun()}.</p>
      ) : (
        <ul aria-label="Agent audit log">
          {entries
            .slice(-VISIBLE_ROWS)
            .toReversed()
            .map((entry) => (
              <li key={`${entry.id} ${'outcome' in entry ? entry.outcome : ''}`}>
                <time>{timeText(entry.at)}</time>
                <span>{summaryOf(entry)}</span>
              </li>
            ))}
        </ul>
      )}
      {entries.length >= VISIBLE_ROWS && (
        <p className="tavren-field-note">
          The log keeps more than these {VISIBLE_ROWS}. What you agreed to is shown for longer than all else.
        </p>
      )}
    </>
  );
}

const TIME = localTimeFormat({ dateStyle: 'medium', timeStyle: 'medium' });

function timeText(at: number): string {
  // Date formatting throws a RangeError for a number that is no valid date, such as NaN. The bare
  // number is shown then, so one bad entry doesn't take the whole list down.
  try {
    return TIME.format(at);
  } catch {
    return String(at);
  }
}

const issueText = ({ issue }: AgentAuditIntegrityEntry) => issue.replace('_', ' ');

function damageText(integrity: readonly AgentAuditIntegrityEntry[]): string {
  const named = integrity.map((one) => (one.line === 0 ? issueText(one) : `line ${one.line} (${issueText(one)})`));
  return `Part of this log is damaged: ${named.join(', ')}. It is kept as it is.`;
}

const counted = (count: number, noun: string) => `${count} ${noun}${count === 1 ? '' : 's'}`;

/**
 * The text leaves out `actor`, which can hold a token's reference; the test of the log checks that
 * none reaches the page.
 */
export function summaryOf(entry: AgentAuditLogViewEntry): string {
  switch (entry.kind) {
    case 'request':
      return `${entry.method} ${entry.path} · ${entry.status} ${entry.outcome} · ${whoAsked(entry)}`;
    case 'action': {
      // Missing parts are dropped before joining: `ada` and `m1` give “ada / m1”, `ada` alone
      // gives “ada”, and with neither the empty string also drops the separator below.
      const target = [entry.accountId, entry.targetId].filter(Boolean).join(' / ');
      const who = entry.scope === 'assistant' || entry.scope === 'diagnostics' ? ` · ${entry.scope}` : '';
      return `${entry.tool} · ${entry.outcome}${target && ` · ${target}`}${who}`;
    }
    case 'envelope': {
      const { recipients, attachments, sha256 } = entry.envelope;
      const files = counted(attachments.length, 'attachment');
      return `Sent envelope · ${counted(recipients, 'recipient')} · ${files} · sha256 ${sha256.slice(0, 12)}…`;
    }
    case 'integrity':
      return `Damaged log line ${entry.line} · ${issueText(entry)}`;
  }
}

/**
 * A null scope is tested first, so a request without one never shows a session.
 */
function whoAsked({ scope, sessionId }: { scope: string | null; sessionId: string | null }): string {
  if (scope === null) return 'not signed in';
  return sessionId ? `session ${sessionId.slice(0, 8)}` : scope;
}
