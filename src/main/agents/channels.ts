/** What the settings may ask about access for agents on this computer. */
import { IPC } from '../../../bridge/channels.ts';
import type { Channels } from '../channels/channels.ts';
import { sanitizeAgentAuditQuery } from './actionJournal.ts';
import type { AgentAccessRuntime } from './agentAccessRuntime.ts';

/**
 * The handlers need no order of their own: changes that arrive together are queued inside the
 * runtime, while status answers at once with what holds at that moment.
 */
export function registerAgentAccessChannels(channels: Channels, access: AgentAccessRuntime): void {
  channels.handle(IPC.agentAccessStatus, () => access.status());
  channels.handle(IPC.agentAccessEncryptionAvailable, () => access.isEncryptionAvailable());
  // The port is passed on just as the page sent it; enable sanitizes it, and setPort does the
  // same.
  channels.handle(IPC.agentAccessEnable, (_event, port) => access.enable(port));
  channels.handle(IPC.agentAccessDisable, () => access.disable());
  channels.handle(IPC.agentAccessRegenerate, () => access.regenerateToken());
  channels.handle(IPC.agentAccessSetPort, (_event, port) => access.setPort(port));
  // The query is sanitized here, since auditLog uses it as it comes.
  channels.handle(IPC.agentAccessAuditLog, (_event, query) => access.auditLog(sanitizeAgentAuditQuery(query)));
  channels.handle(IPC.agentAccessNewLog, () => access.beginNewLog());
}
