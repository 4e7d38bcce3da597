/** Hands a page's changes of rules, signature and absence to the engine, for accounts that it may write. */
import { gateMailboxSettings, type MailboxSettingsReply, type MailboxSettingsResult } from '../../../bridge/gates.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { failureText } from '../../shared/failureText.ts';
import type { EngineCommandPort } from '../engine/ports.ts';

export const WINDOW_IS_OPEN =
  'Nothing was changed: while diagnostics may run code in this window, mailboxes stay as they are. Start Tavren Mail without that.';

export interface MailboxSettingsPorts {
  port: Pick<EngineCommandPort, 'sendCommand'>;
  hasAccount(accountId: AccountId): boolean;
  /** Whether code that is not the program's own may press what a user could. A rule that forwards mail outlasts it. */
  isWindowOpenToCode?(): boolean;
}

export function createMailboxSettingsHandler({ port, hasAccount, isWindowOpenToCode }: MailboxSettingsPorts) {
  return async (input: unknown): Promise<MailboxSettingsResult> => {
    const decision = gateMailboxSettings(input);
    if (!decision.forward) return decision.result;
    const { command } = decision;
    if (!/^(get|list)_/.test(command.command) && isWindowOpenToCode?.()) {
      return { ok: false, rejection: { code: 'open_window', message: WINDOW_IS_OPEN } };
    }
    if (!hasAccount(command.account_id)) {
      const message = `account '${command.account_id}' is not a writable engine account (read-only platform account?)`;
      return { ok: false, rejection: { code: 'unknown_account', message } };
    }
    try {
      // The engine answers these commands with no other event.
      return { ok: true, event: (await port.sendCommand(command)) as MailboxSettingsReply };
    } catch (error) {
      return { ok: false, rejection: { code: 'no_engine', message: failureText(error, 'engine unavailable') } };
    }
  };
}
