/** Follows one chat with the assistant: its pieces, its tool calls and its end arrive on channels of its own. */
import type { BridgeTransport } from '../src/runtime/transport.ts';
import type { ChatHandshake, ChatResult } from './auth.ts';
import { fieldsOf } from './values.ts';

export interface ChatListeners {
  onDelta(text: string): void;
  /** Once. */
  onDone(isOk: boolean, reason?: string, conversationId?: string): void;
  onToolCall?: ((tool: string, args: unknown) => void) | undefined;
}

/** A main process that never says that a chat is over must not leave its listeners behind. */
export const LONGEST_CHAT_MS = 5 * 60_000;

export function followChat(
  transport: Pick<BridgeTransport, 'on'>,
  handshake: ChatHandshake,
  { onDelta, onDone, onToolCall }: ChatListeners,
): ChatResult {
  if (!handshake.ok) return { ok: false, reason: handshake.reason };
  const { channel, toolChannel } = handshake;
  let isOver = false;
  const finish = (...outcome: Parameters<ChatListeners['onDone']>) => {
    if (isOver) return;
    isOver = true;
    clearTimeout(guard);
    leave.forEach((end) => end());
    onDone(...outcome);
  };
  const guard = setTimeout(() => finish(false, 'stream_timeout'), LONGEST_CHAT_MS);
  const leave = [
    transport.on(channel, (text) => onDelta(text as string)),
    transport.on(`${channel}:done`, (outcome) => finish(...readOutcome(outcome))),
  ];
  if (onToolCall) {
    leave.push(
      transport.on(toolChannel, (call) => {
        const { tool, args } = fieldsOf(call);
        onToolCall(tool as string, args);
      }),
    );
  }
  return { ok: true };
}

function readOutcome(outcome: unknown): Parameters<ChatListeners['onDone']> {
  const { ok, reason, conversationId } = fieldsOf(outcome);
  const isOk = outcome !== false && ok !== false;
  return [isOk, isOk ? undefined : textOrNone(reason), textOrNone(conversationId)];
}

const textOrNone = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined);
