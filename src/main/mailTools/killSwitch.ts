/**
 * Stops all that agents and the assistant do with mail, without a restart and without the settings. Whatever keeps it from
 * being read counts as "on".
 */
import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import { fieldsOf } from '../../../bridge/values.ts';

export const AGENT_KILL_SWITCH_ENV = 'TAVREN_MAIL_DIAG_KILL';
/** In the profile's folder. That it is there is enough, whatever it holds. */
export const AGENT_KILL_SWITCH_FILE = 'agent-kill-switch';

const IS_ABSENT = new Set<unknown>(['ENOENT', 'ENOTDIR']);

export interface KillSwitchPlace {
  env: Partial<Record<string, string>>;
  userDataDir: string | null | undefined;
  /** Throws where there is nothing. */
  stat?: (path: string) => unknown;
}

export function isAgentKillSwitchOn({ env, userDataDir, stat = lstatSync }: KillSwitchPlace): boolean {
  if (env[AGENT_KILL_SWITCH_ENV] === '1' || !userDataDir) return true;
  try {
    stat(join(userDataDir, AGENT_KILL_SWITCH_FILE));
    return true;
  } catch (error) {
    return !IS_ABSENT.has(fieldsOf(error)['code']);
  }
}
