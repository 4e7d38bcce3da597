/** How far an agent may go in a mailbox: as far as the application's setting and the mailbox's own both allow. */
import { DIAL_STOPS, type DialStop } from '../../../bridge/sending.ts';
import { isFilledText, isOneOf, fieldsOf } from '../../../bridge/values.ts';
import type { ToolArguments } from '../auth/toolRequest.ts';
import { resolveScopedAccountId } from './engineStore.ts';
import { mostRestrictiveAutonomy } from './executor.ts';
import type { MailImapStore } from './mailTool.ts';

/** Rejects where a setting can't be read, since it may forbid what is asked for. */
export async function autonomyLevel(
  args: ToolArguments,
  /** Of the application, as it is stored. */
  appLevel: unknown,
  getSettings: MailImapStore['getSettings'],
): Promise<DialStop> {
  if (!isOneOf(DIAL_STOPS, appLevel)) throw new Error('the app autonomy setting is unreadable');
  const accountId = resolveScopedAccountId(args);
  // The store refuses to change anything without an account.
  if (!accountId) return appLevel;

  const { settings, error } = fieldsOf(await getSettings({ account_id: accountId }));
  if (settings === undefined || isFilledText(error)) {
    const why = isFilledText(error) ? `: ${error}` : '';
    throw new Error(`this account's autonomy setting could not be read${why}`);
  }
  const accountLevel = fieldsOf(settings)['autonomy_level'] ?? null;
  if (accountLevel !== null && !isOneOf(DIAL_STOPS, accountLevel))
    throw new Error("this account's stored autonomy setting is not a known level");
  return mostRestrictiveAutonomy(appLevel, accountLevel);
}
