/**
 * Archives, stars and marks mail at the cloud, which alone may change these mailboxes. A conversation that the engine has
 * named is looked for there first.
 */
import { setTimeout as wait } from 'node:timers/promises';
import {
  PLATFORM_TRIAGE_ACTIONS,
  type PlatformTriageRequest,
  type PlatformTriageResult,
} from '../../../bridge/cloud.ts';
import { isFilledText, isOneOf } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { cloudFailureKind } from '../../engine/failures.ts';
import type { MessageModel } from '../../engine/mail.ts';
import { messageIdFromThreadId, platformNumericId } from '../../shared/cloudIds.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import type { CloudName, FindCloudName } from './cloudNames.ts';
import type { PlatformMail } from './platformMail.ts';
import { refusal } from './refusals.ts';
import type { StoredMail } from './readRouting.ts';

export interface CloudSortingPorts {
  cloud: Pick<PlatformMail, 'triage'>;
  store(): Pick<StoredMail, 'getThreadMessagesForAccount'>;
  findName: FindCloudName;
  isServedHere(accountId: AccountId): boolean;
  engine: Pick<EngineCommandPort, 'sendCommand'>;
}

/** The list shows the store. Until that has the change, the page would show the old state again. */
const LONGEST_LOOK_MS = 10_000;

export function createCloudSorting({ cloud, store, findName, isServedHere, engine }: CloudSortingPorts) {
  async function nameInCloud(accountId: AccountId, threadId: string): Promise<CloudName> {
    let messages: MessageModel[];
    try {
      messages = await store().getThreadMessagesForAccount(accountId, threadId);
    } catch {
      return { ok: false, reason: 'store_unreadable' };
    }
    return findName(accountId, messages);
  }

  /** It sees the change before it would by itself. One that does not hold the mailbox has nothing to look at. */
  const look = (accountId: AccountId) =>
    engine.sendCommand({ command: 'wake_account', account_id: accountId }).catch(() => {});

  return async function triage(request: PlatformTriageRequest): Promise<PlatformTriageResult> {
    const { accountId, threadId } = request;
    const isNamedByEngine = isComplete(request) && messageIdFromThreadId(accountId, threadId) === null;
    const name: CloudName = isNamedByEngine ? await nameInCloud(accountId, threadId) : { ok: true, threadId };
    // No change was asked for yet, which a reason of the line's alone would leave open.
    if (!name.ok && cloudFailureKind(name.reason)) return refusal('message_read_failed', { detail: name.reason });
    if (!name.ok) return name;
    const answer = await cloud.triage({ ...request, threadId: name.threadId });
    if (!answer.ok) return answer;
    const looked = look(accountId);
    if (isServedHere(accountId)) await Promise.race([looked, wait(LONGEST_LOOK_MS, undefined, { ref: false })]);
    return answer;
  };
}

/** Anything else the cloud's client refuses, with its reason and without a question to anybody. */
const isComplete = ({ accountId, threadId, action, targetFolderId }: PlatformTriageRequest) =>
  platformNumericId(accountId) !== null &&
  threadId !== '' &&
  isOneOf(PLATFORM_TRIAGE_ACTIONS, action) &&
  (action !== 'move' || isFilledText(targetFolderId));
