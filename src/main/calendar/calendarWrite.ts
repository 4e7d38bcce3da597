/**
 * The one way on which pages change a calendar. Each change carries the user's yes to exactly this change, as the page sent
 * it; one that was confirmed otherwise never reaches the engine.
 */
import type {
  CalendarAccountAnswer,
  CalendarAccountsAnswer,
  CalendarChangeAnswer,
  CalendarWriteAccount,
} from '../../../bridge/calendar.ts';
import { CALENDAR_WRITE_CHANNELS } from '../../../bridge/channels.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { CALENDAR_REFUSALS } from '../../engine/calendar.ts';
import { parseRsvpResponse } from '../../pim/rsvpResponse.ts';
import { type CalendarOperation, canonicalCalendarWrite } from '../../shared/sending/calendarWrite.ts';
import type { Turns } from '../../shared/turns.ts';
import type { Channels } from '../channels/channels.ts';
import { table, trimmedText } from '../channels/schemas.ts';
import type { VaultWriteOutcome } from '../secrets/recordVault.ts';
import type { ConfirmedSendLedger } from '../sending/confirmedSendLedger.ts';
import { calendarWriteBind } from '../sending/digests.ts';
import type { IntentNonceStore } from '../sending/intentNonceStore.ts';
import { type CalendarEngine, findAccount, listAccountsFromEngine, type Verdict, verdictOf } from './accountRows.ts';
import { commandOfChange, summarizeMutation } from './eventChange.ts';

type Gate = Pick<IntentNonceStore, 'validate'>;
type Ledger = Pick<ConfirmedSendLedger, 'take'>;

export interface CalendarWritePorts {
  /** Null when no engine runs. */
  port(): CalendarEngine | null;
  nextId(): number;
  gate: Gate;
  ledger?: Ledger;
  /** What the next engine will be told of the switch. */
  keepWriteEnabled(accountId: AccountId, isEnabled: boolean): VaultWriteOutcome;
  inTurn: Turns;
  /** After pages have asked which accounts there are, with those. */
  onListed(accounts: readonly CalendarWriteAccount[]): void;
  /** After the switch of an account was set. */
  onSwitched(): void;
}

const refuse = (reason: string) => ({ ok: false, reason }) as const;
const NO_ENGINE = refuse('engine_unavailable');

/** Spends the user's yes, whatever comes of the change. The token comes back when it was given for this very request. */
export function validateWriteIntent(
  gate: Gate,
  request: Record<string, unknown>,
  op: CalendarOperation,
  ledger?: Ledger,
): { ok: true; intent: string } | { ok: false; reason: string } {
  const intent = trimmedText.parse(request['intentToken']);
  const operationId = trimmedText.parse(request['operationId']);
  if (!intent) return refuse('intent_missing');
  if (!operationId) return refuse('operation_id_required');
  ledger?.take(intent);
  const write = canonicalCalendarWrite(op, request);
  const verdict = gate.validate(intent, operationId, 'send', write ? calendarWriteBind(write) : undefined);
  return verdict.ok ? { ok: true, intent } : refuse(`intent_${verdict.reason}`);
}

export function registerCalendarWrite(ipc: Channels, ports: CalendarWritePorts): void {
  const { port: engine, nextId, gate, ledger, keepWriteEnabled, inTurn, onListed, onSwitched } = ports;

  async function change(op: CalendarOperation, input: unknown): Promise<CalendarChangeAnswer> {
    const port = engine();
    if (!port) return NO_ENGINE;
    const request = table.parse(input);
    const accountId = trimmedText.parse(request['accountId']);
    const eventId = op === 'create' ? '' : trimmedText.parse(request['eventId']);
    if (op === 'create' && !accountId) return refuse('account_id_required');
    if (op !== 'create' && !(accountId && eventId)) return refuse('account_and_event_required');
    if (op === 'rsvp' && !parseRsvpResponse(request['response'])) return refuse('invalid_rsvp_response');
    const confirmed = validateWriteIntent(gate, request, op, ledger);
    if (!confirmed.ok) return confirmed;
    const made = await commandOfChange(port, nextId, { op, accountId, eventId, request, intent: confirmed.intent });
    if (!made.ok) return made;
    // An engine that ends before its answer may have written the change all the same.
    return port.sendCommand(made.command).then(summarizeMutation, () => refuse(CALENDAR_REFUSALS.unsure));
  }

  async function switchWrites(accountId: AccountId, isEnabled: boolean): Promise<CalendarAccountAnswer> {
    const port = engine();
    if (!port) return NO_ENGINE;
    const found = await findAccount(port, nextId, accountId);
    if (!found.ok) return found;
    const { account } = found;
    if (isEnabled && account.readOnlyProvider) return refuse('provider_read_only');

    const tellEngine = (writeEnabled: boolean): Promise<Verdict> => {
      const { provider, email, displayName } = account;
      const told = port.sendCommand({
        command: 'upsert_calendar_account',
        request_id: nextId(),
        account: {
          account_id: accountId,
          provider: provider as 'caldav' | 'proton',
          write_enabled: writeEnabled,
          email,
          display_name: displayName,
        },
        // Any address here would take the place of the calendar's own.
        config_json: '',
      });
      return told.then(
        (answer) => verdictOf(answer, 'upsert_failed'),
        () => NO_ENGINE,
      );
    };

    // Whatever ends the program in between, changes that were switched off never come back by themselves: "off" is kept
    // before the engine hears of it, "on" only once the engine has agreed.
    if (!isEnabled) {
      const kept = keepWriteEnabled(accountId, false);
      if (!kept.ok) return refuse(kept.error);
    }
    const told = await tellEngine(isEnabled);
    if (!told.ok) return told;
    if (isEnabled) {
      const kept = keepWriteEnabled(accountId, true);
      if (!kept.ok) {
        await tellEngine(false);
        return refuse(kept.error);
      }
    }
    onSwitched();
    return { ok: true, account: { ...account, writeEnabled: isEnabled } };
  }

  ipc.handle(CALENDAR_WRITE_CHANNELS.listAccounts, async (): Promise<CalendarAccountsAnswer> => {
    const port = engine();
    if (!port) return NO_ENGINE;
    const answer = await listAccountsFromEngine(port, nextId);
    onListed(answer.ok ? answer.accounts : []);
    return answer;
  });
  ipc.handle(CALENDAR_WRITE_CHANNELS.setWriteEnabled, async (_event, input) => {
    const { accountId: named, writeEnabled } = table.parse(input);
    const accountId = trimmedText.parse(named);
    if (!engine()) return NO_ENGINE;
    if (!accountId) return refuse('account_id_required');
    return inTurn(accountId, () => switchWrites(accountId, writeEnabled === true));
  });
  ipc.handle(CALENDAR_WRITE_CHANNELS.createEvent, (_event, request) => change('create', request));
  ipc.handle(CALENDAR_WRITE_CHANNELS.updateEvent, (_event, request) => change('update', request));
  ipc.handle(CALENDAR_WRITE_CHANNELS.deleteEvent, (_event, request) => change('delete', request));
  ipc.handle(CALENDAR_WRITE_CHANNELS.rsvp, (_event, request) => change('rsvp', request));
}
