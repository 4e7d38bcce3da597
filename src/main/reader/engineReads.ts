/** Reads that only the engine can answer. An answer with one bad entry is no answer. */
import { isFilledText, isNonEmptyText, isOneOf } from '../../../bridge/values.ts';
import { LABEL_CATALOG_KINDS, type LabelCatalogResult, type SnoozedEntry } from '../../data/readerPort.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent, EngineEventName, EventOf } from '../../engine/events.ts';
import { unexpectedAnswer, type EngineCommandPort } from '../engine/ports.ts';

export type EngineReadPort = Pick<EngineCommandPort, 'sendCommand' | 'nextRequestId'>;

/** Undefined when the engine answered with the wanted event. */
export function engineReplyError(event: EngineEvent, command: string, want: EngineEventName): Error | undefined {
  if (event.event === 'task_result')
    return new Error(isFilledText(event.error) ? event.error : `engine rejected ${command}`);
  if (event.event === 'error') return new Error(event.message);
  return event.event === want ? undefined : new Error(`${command}: ${unexpectedAnswer(event)}`);
}

function replyOf<Name extends 'snoozed' | 'label_catalog'>(
  event: EngineEvent,
  command: string,
  want: Name,
): Partial<EventOf<Name>> {
  const failure = engineReplyError(event, command, want);
  if (failure) throw failure;
  const reply = event as EventOf<Name>;
  if (isFilledText(reply.error)) throw new Error(reply.error);
  return reply;
}

export async function engineListSnoozed(port: EngineReadPort, accountId: AccountId): Promise<SnoozedEntry[]> {
  const command = 'list_snoozed';
  const answer = await port.sendCommand({ command, request_id: port.nextRequestId(), account_id: accountId });
  const { items } = replyOf(answer, command, 'snoozed');
  if (!Array.isArray(items)) throw new Error(`${command}: engine reply carried no items list`);
  return items.map((item) => {
    if (!isNonEmptyText(item?.message_id) || !Number.isFinite(item.wake_ms)) {
      throw new Error(`${command}: engine reply carried a malformed item`);
    }
    return { messageId: item.message_id, wakeMs: item.wake_ms };
  });
}

export async function engineListLabelCatalog(port: EngineReadPort, accountId: AccountId): Promise<LabelCatalogResult> {
  const command = 'list_label_catalog';
  const answer = await port.sendCommand({ command, request_id: port.nextRequestId(), account_id: accountId });
  const { catalog } = replyOf(answer, command, 'label_catalog');
  if (!catalog) throw new Error(`${command}: engine reply carried no catalog`);
  const { kind, labels } = catalog;
  if (!isOneOf(LABEL_CATALOG_KINDS, kind) || !Array.isArray(labels)) {
    throw new Error(`${command}: engine reply carried a malformed catalog`);
  }
  return {
    kind,
    labels: labels.map((label) => {
      if (!isNonEmptyText(label?.id) || typeof label.name !== 'string') {
        throw new Error(`${command}: engine reply carried a malformed label`);
      }
      return { id: label.id, name: label.name };
    }),
  };
}
