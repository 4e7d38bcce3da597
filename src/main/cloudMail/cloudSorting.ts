/**
 * Archives, stars and marks mail at the cloud, which alone may change these mailboxes. A conversation that the engine has
 * named is looked for there first.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type { PlatformTriageRequest, PlatformTriageResult } from '../../../bridge/cloud.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { messageIdFromThreadId, platformNumericId } from '../../shared/cloudIds.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import type { FindCloudTwin } from './cloudTwin.ts';
import type { PlatformMail } from './platformMail.ts';
import type { StoredMail } from './readRouting.ts';

export interface CloudSortingPorts {
  cloud: Pick<PlatformMail, 'triage'>;
  store(): Pick<StoredMail, 'getThreadMessagesForAccount'>;
  findTwin: FindCloudTwin;
  isServedHere(accountId: AccountId): boolean;
  engine: Pick<EngineCommandPort, 'sendCommand'>;
}

/** The list shows the store. Until that has the change, the page would show the old state again. */
const LONGEST_LOOK_MS = 10_000;

export function createCloudSorting({ cloud, store, findTwin, isServedHere, engine }: CloudSortingPorts) {
  async function cloudNameOf({ accountId, threadId }: PlatformTriageRequest): Promise<PlatformTriageResult | string> {
    const isNamedByEngine =
      platformNumericId(accountId) !== null && messageIdFromThreadId(accountId, threadId) === null;
    // What is no request at all, the cloud's client refuses with its reason.
    if (!isNamedByEngine || !threadId) return threadId;
    const messages = await store()
      .getThreadMessagesForAccount(accountId, threadId)
      .catch(() => undefined);
    if (!messages) return { ok: false, reason: 'store_unreadable' };
    const twin = await findTwin(accountId, messages);
    return twin.ok ? twin.found.message_id : twin;
  }

  /** It sees the change before it would by itself. One that does not hold the mailbox has nothing to look at. */
  const look = (accountId: AccountId) =>
    engine.sendCommand({ command: 'wake_account', account_id: accountId }).catch(() => {});

  return async function triage(request: PlatformTriageRequest): Promise<PlatformTriageResult> {
    const name = await cloudNameOf(request);
    if (typeof name !== 'string') return name;
    const { accountId } = request;
    const answer = await cloud.triage({ ...request, threadId: name });
    if (!answer.ok) return answer;
    const looked = look(accountId);
    if (isServedHere(accountId)) await Promise.race([looked, wait(LONGEST_LOOK_MS, undefined, { ref: false })]);
    return answer;
  };
}
