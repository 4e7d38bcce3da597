/** Has the engine download what the store lacks of a conversation that someone opened. */
import type { EnsureThreadBodiesResult } from '../../../bridge/reader.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { failureKind, plainWords, type FailureKind } from '../../engine/failures.ts';
import type { MessageModel } from '../../engine/mail.ts';
import type { EngineCommandPort } from './ports.ts';

export type EnsureThreadBodiesFailure = Extract<EnsureThreadBodiesResult, { ok: false }>['reason'];

export const ENSURE_BODIES_COPY: Record<EnsureThreadBodiesFailure, string> = {
  unsupported: 'This conversation is not kept on this device, so its messages cannot be downloaded here.',
  offline: 'The mail server cannot be reached. The message is downloaded as soon as the connection is back.',
  auth_required: 'The mail server asks you to sign in again before it hands out this message.',
  not_found: 'The mail server no longer has this message.',
  error: 'This message could not be downloaded.',
};

const MAX_THREAD_ID_CHARS = 1024;

export interface ThreadBodiesPorts {
  /** The conversation as the store has it; rejects while no store is open. */
  readThread(threadId: string): Promise<MessageModel[]>;
  /** Whether the user has the account here, be it to read alone. */
  isReadable(accountId: string): boolean;
  port(): Pick<EngineCommandPort, 'sendCommand'> | undefined;
  nextId(): number;
}

/** The handler never rejects: whatever happens is an answer that the reader can show. */
export function createEnsureThreadBodiesHandler({ readThread, isReadable, port, nextId }: ThreadBodiesPorts) {
  return async (threadId: unknown): Promise<EnsureThreadBodiesResult> => {
    if (typeof threadId !== 'string' || !threadId.trim() || threadId.length > MAX_THREAD_ID_CHARS) {
      return failure('error', 'invalid thread id');
    }
    let stored: MessageModel[];
    try {
      stored = await readThread(threadId);
    } catch {
      return failure('unsupported');
    }
    const accountId = stored[0]?.account_id;
    if (accountId !== undefined && !isReadable(accountId)) return failure('unsupported');
    if (stored.length > 0 && stored.every(isComplete)) return { ok: true, fetched: 0, pending: 0 };
    const engine = port();
    if (!engine) return failure('error', 'the mail engine is not running');

    let answer: EngineEvent;
    try {
      answer = await engine.sendCommand({
        command: 'fetch_thread',
        request_id: nextId(),
        thread_id: threadId,
        ...(accountId === undefined ? {} : { account_id: accountId }),
      });
    } catch (error) {
      // On a slow line the engine goes on downloading after the wait has ended.
      return failure('offline', error instanceof Error ? error.message : String(error));
    }
    if (answer.event === 'messages') {
      const now = await readThread(threadId).catch((): MessageModel[] => []);
      const pending = (now.length > 0 ? now : answer.messages).filter((message) => !hasBody(message)).length;
      return { ok: true, fetched: answer.messages.length, pending };
    }
    if (answer.event === 'task_result' && !answer.ok) {
      const isGoingOn = failureKind(answer.error) === 'unfinished';
      // Whoever asks again hears of the same download.
      if (isGoingOn) return { ok: true, fetched: 0, pending: stored.filter((one) => !isComplete(one)).length || 1 };
      return refusal(answer.error ?? '');
    }
    return failure('error', `unexpected engine response: ${answer.event}`);
  };
}

const hasBody = ({ body_html, body_text }: MessageModel) => body_html != null || body_text != null;

/** Gmail messages that were stored before their separate text parts were fetched may lack the HTML that they have. */
const owesHtmlRecheck = ({ message_id, body_html, body_rev }: MessageModel) =>
  message_id.startsWith('gml/') && body_html == null && !body_rev;

const isComplete = (message: MessageModel) => hasBody(message) && !owesHtmlRecheck(message);

function failure(reason: EnsureThreadBodiesFailure, detail = ''): EnsureThreadBodiesResult {
  return { ok: false, reason, message: ENSURE_BODIES_COPY[reason] + (detail ? ` (${detail})` : '') };
}

/** A server that lets nobody in is as good as away for a reader. */
const REASONS: Partial<Record<FailureKind, EnsureThreadBodiesFailure>> = {
  offline: 'offline',
  tls: 'offline',
  throttled: 'offline',
  auth_required: 'auth_required',
  not_found: 'not_found',
};

function refusal(error: string): EnsureThreadBodiesResult {
  const reason = REASONS[failureKind(error)];
  return failure(reason ?? 'error', plainWords(error));
}
