/**
 * What agents may do with mail and calendars, put together: one store of what they composed, one way to ask the user, and an
 * executor for each side from which they come. Nothing of it is loaded before the first of them asks.
 */
import type { LocalToolExecutor } from '../auth/tavrenChat.ts';
import type { MailToolRunner } from '../auth/toolRequest.ts';
import type { ExecutorPorts } from './executors.ts';
import { isAgentKillSwitchOn } from './killSwitch.ts';
import type { MailKillSwitch } from './mailTool.ts';

export interface MailToolsPorts extends Omit<ExecutorPorts, 'killSwitch'> {
  env: Partial<Record<string, string>>;
  userData: string;
}

export function createMailTools({ env, userData, ...ports }: MailToolsPorts) {
  const killSwitch: MailKillSwitch = { isKilled: () => isAgentKillSwitchOn({ env, userDataDir: userData }) };
  const load = async () => (await import('./executors.ts')).createExecutors({ ...ports, killSwitch });
  let executors: ReturnType<typeof load> | undefined;
  const loaded = () => (executors ??= load());

  return {
    killSwitch,
    /** For the assistant in the Tavren cloud. */
    assistant: { execute: async (request) => (await loaded()).assistant.execute(request) } satisfies MailToolRunner,
    /** The same in its chats. */
    chat: { execute: async (request) => (await loaded()).chat.execute(request) } satisfies LocalToolExecutor,
    /** What the user has allowed for a chat holds for that one alone. */
    endChatGrants: (): void => void executors?.then(({ assistant }) => assistant.endGrants()),
    /** For agents on this computer, which get whole files. */
    localAgents: { execute: async (request) => (await loaded()).localAgents.execute(request) } satisfies MailToolRunner,
  };
}
