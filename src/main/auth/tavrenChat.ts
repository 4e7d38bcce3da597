/**
 * One message to the assistant in the Tavren cloud, and its answer as it comes. Where the assistant wants to know something of
 * the mail on this computer, that is done here, and the conversation goes on with what came of it.
 */
import { createParser } from 'eventsource-parser';
import type { ChatMailContext } from '../../../bridge/auth.ts';
import { LONGEST_CHAT_MS } from '../../../bridge/chat.ts';
import { fieldsOf, isNonEmptyText } from '../../../bridge/values.ts';
import { failureText } from '../../shared/failureText.ts';
import { causeOf, createDeadline, type Fetch, isSuccess, networkReason, SENDABLE_TOKEN } from './cloudRequests.ts';

export interface LocalToolRequest {
  requestId: string;
  toolUseId: string;
  tool: string;
  args: Record<string, unknown>;
  conversationId?: string;
  /** Aborted once nobody hears the answer any more. */
  signal?: AbortSignal;
}

export interface LocalToolResult extends Pick<LocalToolRequest, 'requestId' | 'toolUseId' | 'tool'> {
  success: boolean;
  output: string;
  error?: string;
}

/** Does on this computer what the assistant asks for. */
export interface LocalToolExecutor {
  execute(request: LocalToolRequest): Promise<LocalToolResult>;
}

export interface TavrenChatPorts {
  baseUrl: string;
  authToken: string;
  streamFetch: Fetch;
  /** Without one, an assistant that asks for something ends the chat. */
  executor?: LocalToolExecutor;
}

export interface ChatRequest {
  /** Empty for a new conversation. */
  conversationId: string;
  text: string;
  mailContext?: unknown;
  onDelta(text: string): void;
  onToolCall?(tool: string, args: Record<string, unknown>): void;
  /** Nobody hears the answer any more. */
  signal?: AbortSignal;
}

export type ChatOutcome = ({ ok: true } | { ok: false; reason: string }) & {
  /** As the cloud names it. */
  conversationId?: string;
};

/** One answer of the assistant, up to its end or to a question. */
interface Turn {
  isDone: boolean;
  isWaiting: boolean;
  requests: LocalToolRequest[];
  fault?: string;
}

interface Listeners extends Pick<ChatRequest, 'onDelta'> {
  onNamed(conversationId: string): void;
  hasHeardEnough(): boolean;
}

const STREAM_PATH = '/api/v1/assistant/chat/stream';
/** The cloud sends something all the time, also while the assistant thinks. */
const STANDSTILL_MS = 60_000;
const MAX_TOOL_ROUNDS = 10;
const MAX_CONTEXT_LENGTH = 256;
const LONGEST_EVENT = 1024 * 1024;
/** With all that belongs to it. */
const LONGEST_ANSWER_BYTES = 16 * 1024 * 1024;
/** Nobody reads so much, and a window that shows much more stands still. */
const LONGEST_TEXT = 250_000;

/** What the user has open, by its ids alone. */
export function sanitizeMailContext(context: unknown): ChatMailContext {
  const fields = fieldsOf(context);
  const ids = (['open_thread_id', 'open_message_uid', 'folder'] as const).flatMap((name) => {
    const value = fields[name];
    const id = typeof value === 'string' ? value.trim().slice(0, MAX_CONTEXT_LENGTH) : '';
    return id ? [[name, id]] : [];
  });
  return Object.fromEntries(ids) as ChatMailContext;
}

export class TavrenChatClient {
  readonly #ports: TavrenChatPorts;

  constructor(ports: TavrenChatPorts) {
    this.#ports = ports;
  }

  async send({ conversationId, text, mailContext, onDelta, onToolCall, signal }: ChatRequest): Promise<ChatOutcome> {
    const { executor } = this.#ports;
    const isOver = AbortSignal.any([AbortSignal.timeout(LONGEST_CHAT_MS), ...(signal ? [signal] : [])]);
    let namedId: string | undefined;
    const outcome = (reason?: string): ChatOutcome => ({
      ...(reason === undefined ? { ok: true } : { ok: false, reason }),
      ...(namedId !== undefined && { conversationId: namedId }),
    });
    let textLength = 0;
    const listeners: Listeners = {
      onNamed: (id) => (namedId = id),
      onDelta(piece) {
        textLength += piece.length;
        onDelta(piece);
      },
      hasHeardEnough: () => textLength > LONGEST_TEXT,
    };

    const context = sanitizeMailContext(mailContext);
    let say: object = { message: text, ...(Object.keys(context).length > 0 && { mail_context: context }) };
    for (let round = 0; round <= MAX_TOOL_ROUNDS; round += 1) {
      const id = namedId ?? conversationId;
      const body = { origin: 'web', surface: 'mail', ...(id && { conversationId: id }), ...say };
      const turn = await this.#listen(body, listeners, isOver);
      if (turn.fault !== undefined) return outcome(turn.fault);
      if (!turn.isWaiting) return outcome();
      if (!executor) return outcome('local_tool_no_executor');
      if (turn.requests.length === 0) return outcome('local_tool_missing_frame');
      const results: LocalToolResult[] = [];
      for (const request of turn.requests) {
        if (isOver.aborted) return outcome('canceled');
        onToolCall?.(request.tool, request.args);
        results.push(await execute(executor, { ...request, signal: isOver }));
      }
      say = { message: '', local_tool_results: results };
    }
    return outcome('local_tool_too_many_rounds');
  }

  async #listen(body: object, listeners: Listeners, isOver: AbortSignal): Promise<Turn> {
    const { baseUrl, authToken, streamFetch } = this.#ports;
    const turn: Turn = { isDone: false, isWaiting: false, requests: [] };
    const fail = (fault: string): Turn => ({ ...turn, fault });
    if (!SENDABLE_TOKEN.test(authToken)) return fail(networkReason('unusable token'));
    const deadline = createDeadline(isOver);
    let reader: ReadableStreamDefaultReader<Uint8Array> | undefined;
    try {
      deadline.set(STANDSTILL_MS);
      const response = await deadline.orEnd(
        streamFetch(baseUrl.replace(/\/+$/, '') + STREAM_PATH, {
          method: 'POST',
          redirect: 'manual',
          headers: {
            authorization: `Bearer ${authToken}`,
            accept: 'text/event-stream',
            'content-type': 'application/json',
          },
          body: JSON.stringify(body),
          signal: deadline.signal,
        }),
      );
      reader = response.body?.getReader();
      if (!isSuccess(response.status)) return fail(`http_${response.status}`);
      if (!reader) return fail('stream_interrupted');
      const parser = createParser({
        maxBufferSize: LONGEST_EVENT,
        onEvent: ({ event, data }) => takeEvent(turn, event, data, listeners),
      });
      const decoder = new TextDecoder();
      for (let takenBytes = 0; !turn.isDone && takenBytes < LONGEST_ANSWER_BYTES && !listeners.hasHeardEnough();) {
        deadline.set(STANDSTILL_MS);
        const { done: isEnd, value } = await deadline.orEnd(reader.read());
        // Half an answer must not pass for a whole one.
        if (isEnd) break;
        takenBytes += value.length;
        parser.feed(decoder.decode(value, { stream: true }));
      }
      return turn.isDone ? turn : fail('stream_interrupted');
    } catch (error) {
      return fail(networkReason(causeOf(error)));
    } finally {
      deadline.clear();
      reader?.cancel().catch(() => {});
    }
  }
}

function takeEvent(turn: Turn, event: string | undefined, data: string, { onDelta, onNamed }: Listeners): void {
  if (turn.isDone) return;
  const fields = fieldsOf(parsed(data));
  const named = fields['conversation_id'];
  switch (event) {
    case 'thinking':
      if (isNonEmptyText(named)) onNamed(named);
      break;
    case 'text_delta':
      if (isNonEmptyText(fields['delta'])) onDelta(fields['delta']);
      break;
    case 'local_tool_request': {
      const { requestId, toolUseId, tool, args, conversationId } = fields;
      if (typeof requestId !== 'string' || typeof toolUseId !== 'string') break;
      turn.requests.push({
        requestId,
        toolUseId,
        tool: typeof tool === 'string' ? tool : '',
        args: fieldsOf(args),
        ...(typeof conversationId === 'string' && { conversationId }),
      });
      break;
    }
    case 'done':
      if (isNonEmptyText(named)) onNamed(named);
      turn.isDone = true;
      turn.isWaiting = fields['awaiting_local_tool'] === true;
      break;
    case 'error':
      turn.isDone = true;
      turn.fault = 'stream_error';
  }
}

async function execute(executor: LocalToolExecutor, request: LocalToolRequest): Promise<LocalToolResult> {
  try {
    return await executor.execute(request);
  } catch (error) {
    // The assistant decides what to do without it.
    const { requestId, toolUseId, tool } = request;
    return { requestId, toolUseId, tool, success: false, output: '', error: failureText(error, 'failed') };
  }
}

function parsed(data: string): unknown {
  try {
    return JSON.parse(data);
  } catch {
    return undefined;
  }
}
