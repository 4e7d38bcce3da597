/** The user's own Claude account, as a page reaches it. */
import { type CallTransport, createCalls } from './calls.ts';
import { CLAUDE_IPC } from './channels.ts';

/**
 * Derived from the builder's return value, so a call added to or removed from the object below
 * changes this type too.
 */
export type TavrenClaudeBridge = ReturnType<typeof buildClaudeBridge>;

export function buildClaudeBridge(transport: CallTransport) {
  const { ask } = createCalls(transport);
  // Frozen, so nobody who holds the bridge can replace or add a call.
  return Object.freeze({
    setToken: ask(CLAUDE_IPC.claudeSetToken),
    clearToken: ask(CLAUDE_IPC.claudeClearToken),
    getStatus: ask(CLAUDE_IPC.claudeGetStatus),
    aiComplete: ask(CLAUDE_IPC.claudeAiComplete),
  });
}
