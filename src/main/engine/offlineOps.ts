/** Changes made offline that a server refused for good: the engine keeps them listed until the user has seen them. */
import type { DismissOfflineOpResult, ListOfflineOpsResult } from '../../../bridge/reader.ts';
import { type EngineCommandPort, unexpectedAnswer } from './ports.ts';

/**
 * An unfit answer from the engine becomes a result with ok false, but a failed send rejects. The
 * functions listOfflineOps and dismissOfflineOp below turn that rejection into a result as well.
 */
export interface OfflineOpsEnginePort {
  /** Whether an engine is there at all. One that does not answer is there. */
  available(): boolean;
  nextRequestId(): number;
  listOfflineOps(request: { requestId: number }): Promise<ListOfflineOpsResult>;
  dismissOfflineOp(request: { requestId: number; accountId: string; opId: number }): Promise<DismissOfflineOpResult>;
}

export function buildOfflineOpsEnginePort({
  sendCommand,
  nextRequestId,
  available,
}: Pick<EngineCommandPort, 'sendCommand' | 'nextRequestId'> &
  Pick<OfflineOpsEnginePort, 'available'>): OfflineOpsEnginePort {
  return {
    available,
    nextRequestId,
    async listOfflineOps({ requestId }) {
      const answer = await sendCommand({ command: 'list_offline_ops', request_id: requestId });
      if (answer.event === 'error') return unreadable(answer.message || 'engine error');
      if (answer.event !== 'offline_ops') return unreadable(unexpectedAnswer(answer));
      // The type promises a list, yet the reply came from another process. A missing one must read
      // as a failure, not as "nothing failed".
      return Array.isArray(answer.ops)
        ? { ok: true, ops: answer.ops }
        : unreadable('engine offline_ops reply carried no ops list');
    },
    async dismissOfflineOp({ requestId, accountId, opId }) {
      const answer = await sendCommand({
        command: 'dismiss_offline_op',
        request_id: requestId,
        account_id: accountId,
        op_id: opId,
      });
      if (answer.event !== 'task_result') return { ok: false, error: unexpectedAnswer(answer) };
      // A blank error such as ' ' becomes 'dismiss failed'; any other text is passed on untrimmed.
      return answer.ok ? { ok: true } : { ok: false, error: answer.error?.trim() ? answer.error : 'dismiss failed' };
    },
  };
}

export async function listOfflineOps(port: OfflineOpsEnginePort | undefined): Promise<ListOfflineOpsResult> {
  if (!port?.available()) return { ok: false, reason: 'no_engine', error: 'no local mail engine' };
  try {
    // The await keeps a rejection inside this try; a bare return would let it past the catch.
    return await port.listOfflineOps({ requestId: port.nextRequestId() });
  } catch (error) {
    return unreadable(textOf(error) || 'engine list_offline_ops dispatch failed');
  }
}

export async function dismissOfflineOp(
  port: OfflineOpsEnginePort | undefined,
  accountId: unknown,
  opId: unknown,
): Promise<DismissOfflineOpResult> {
  // Both values arrive unchecked, so they are tested before the port is touched, and a bad one
  // sends no command. ' acc-1 ' passes and is sent as 'acc-1'.
  if (typeof accountId !== 'string' || !accountId.trim()) return { ok: false, error: 'missing account' };
  // Refuses undefined, 1.5 and the string '7', which makes the cast to number below sound.
  if (!Number.isInteger(opId)) return { ok: false, error: 'missing op id' };
  if (!port?.available()) return { ok: false, error: 'engine unavailable' };
  try {
    return await port.dismissOfflineOp({
      requestId: port.nextRequestId(),
      accountId: accountId.trim(),
      opId: opId as number,
    });
  } catch (error) {
    return { ok: false, error: textOf(error) || 'engine dismiss_offline_op dispatch failed' };
  }
}

const unreadable = (error: string): ListOfflineOpsResult => ({ ok: false, reason: 'read_failed', error });

/**
 * Anything can be thrown, not only an Error. An empty text is falsy, so the callers' own wording
 * takes its place.
 */
const textOf = (error: unknown) => (error instanceof Error ? error.message : String(error)).trim();
