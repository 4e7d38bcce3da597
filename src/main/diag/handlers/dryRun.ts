/** Tells what a send or a sorting would do. Nothing is sent, changed or confirmed, and no confirmation is taken. */
import { isNonEmptyText, isOneOf } from '../../../../bridge/values.ts';
import { PLATFORM_READ_IPC } from '../../../../bridge/channels.ts';
import type { PlatformCalendarSource } from '../../calendar/platformCalendar.ts';
import { failureText } from '../../../shared/failureText.ts';
import type { DiagContext, DiagHandler } from '../diagContext.ts';
import { json, sendError } from '../router.ts';
import { describeUnavailable, holderOf, readAllRegistries, rowsOf } from './accountsRead.ts';
import { bodyFields } from './requestBody.ts';

export type CalendarSeam = Pick<PlatformCalendarSource, 'list'>;

export type SendCapabilityResult =
  | { capable: true; accountId: string }
  | { capable: false; reason: 'no_account' | 'engine_unavailable' | 'account_cannot_send' }
  | { capable: false; reason: 'registry_unavailable'; detail: string };

export const TRIAGE_ACTIONS = ['archive', 'star', 'unstar', 'mark_read', 'mark_unread', 'move'] as const;

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

export async function checkSendCapability(accountId: string, context: DiagContext): Promise<SendCapabilityResult> {
  if (context.status().phase !== 'running') return { capable: false, reason: 'engine_unavailable' };
  if (!accountId) return { capable: false, reason: 'no_account' };
  const registries = await readAllRegistries(context);
  const holds = (source: 'engine' | 'platform' | 'native') =>
    rowsOf(registries[source]).some(({ account_id }) => account_id === accountId);
  if (holds('engine')) return { capable: true, accountId };
  if (holds('platform')) return { capable: false, reason: 'account_cannot_send' };
  // Each start of the engine gets it from there.
  if (holds('native')) return { capable: true, accountId };
  const { unavailable } = registries;
  return unavailable.length > 0
    ? { capable: false, reason: 'registry_unavailable', detail: describeUnavailable(unavailable) }
    : { capable: false, reason: 'no_account' };
}

export const makeRegisterDryRun =
  (calendar: CalendarSeam | null): DiagHandler =>
  (router, context) => {
    router.add('POST', '/send/dry-run', async (_request, response, { body }) => {
      const fields = bodyFields(body);
      if (isNonEmptyText(fields['intentToken'])) {
        const message =
          'dry-run /send must never carry an intentToken — the dry-run gate never mints or consumes a nonce';
        return sendError(response, 400, 'intent_token_present', message);
      }
      const verdict = await checkSendCapability(trimmed(fields['accountId']), context);
      if (!verdict.capable) {
        return json(response, 200, { dryRun: true, wouldSend: false, rejectedReason: verdict.reason });
      }
      const { accountId } = verdict;
      const assembledCommand = {
        command: 'execute_task',
        request_id: context.engineRequestId(),
        account_id: accountId,
        task: {
          op: 'send_draft',
          draft_id: trimmed(fields['draftId']) || '(no draftId supplied)',
          intent: '(dry-run — no nonce minted)',
        },
      };
      const intentNonceCount = context.intentNonceCount();
      return json(response, 200, { dryRun: true, wouldSend: true, accountId, assembledCommand, intentNonceCount });
    });

    router.add('POST', '/triage/dry-run', async (_request, response, { body }) => {
      const fields = bodyFields(body);
      const [accountId, threadId] = [trimmed(fields['accountId']), trimmed(fields['threadId'])];
      const { action } = fields;
      const targetFolderId =
        typeof fields['targetFolderId'] === 'string' ? trimmed(fields['targetFolderId']) : undefined;
      const refuse = (message: string) => sendError(response, 400, 'bad_request', message);
      if (!accountId) return refuse("field 'accountId' must be a non-empty string");
      if (!threadId) return refuse("field 'threadId' must be a non-empty string");
      if (!isOneOf(TRIAGE_ACTIONS, action)) {
        return refuse(`field 'action' must be one of: ${TRIAGE_ACTIONS.join(', ')}`);
      }
      if (action === 'move' && !targetFolderId) {
        return refuse("field 'targetFolderId' is required when action === 'move'");
      }
      const registries = await readAllRegistries(context);
      const { unavailable: registriesUnavailable } = registries;
      const holder = holderOf(registries, accountId, ['platform', 'engine', 'native']);
      if (!holder) {
        const isUnknown = registriesUnavailable.length > 0;
        return json(response, 200, {
          dryRun: true,
          wouldTriage: false,
          ...(isUnknown
            ? {
                reason: 'registry_unavailable',
                detail: `account '${accountId}' is not in the readable registries; ${describeUnavailable(registriesUnavailable)} — a failed read is not evidence of an ownership mismatch`,
                registriesUnavailable,
              }
            : { reason: 'ownership_mismatch', detail: `account '${accountId}' is not in the accounts registry` }),
        });
      }
      return json(response, 200, {
        dryRun: true,
        wouldTriage: true,
        accountOrigin: holder.origin,
        wouldCall: { accountId, threadId, action, ...(targetFolderId !== undefined && { targetFolderId }) },
        ipcChannel: PLATFORM_READ_IPC.platformTriage,
        registriesUnavailable,
      });
    });

    router.add('GET', '/calendar', async (_request, response, { query }) => {
      if (!calendar) {
        const message = 'no calendar source was wired into this DCP instance';
        return sendError(response, 503, 'calendar_unavailable', message);
      }
      const [since, until, most] = ['since', 'until', 'limit'].map((name) => query.get(name));
      const limit = Number(most || Number.NaN);
      const request = {
        ...(since !== null && { since }),
        ...(until !== null && { until }),
        ...(Number.isFinite(limit) && { limit: Math.floor(limit) }),
      };
      try {
        return await json(response, 200, await calendar.list(request));
      } catch (error) {
        return sendError(response, 502, 'calendar_error', failureText(error, 'the calendar could not be read'));
      }
    });
  };
