/** What pages may ask of the mail on this computer. */
import { IPC } from '../../../bridge/channels.ts';
import { isFilledText, isNonEmptyText } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { MessageModel } from '../../engine/mail.ts';
import { draftIdIn } from '../../shared/sending/draftIds.ts';
import type { Channels } from '../channels/channels.ts';
import { engineListLabelCatalog, engineListSnoozed, type EngineReadPort } from './engineReads.ts';
import type { LiveReaderHost } from './liveReaderHost.ts';
import {
  parseListThreadsRequest,
  parseScopeFields,
  parseSearchRequest,
  parseThreadIdsMatchingRequest,
  parseThreadRefsRequest,
  parseThreadRequest,
} from './requests.ts';

/**
 * Tells whether the draft with this id has left the given account.
 */
type WasSent = (accountId: AccountId, draftId: string) => boolean;

/** What left from a domain of the user's own stays among the drafts. */
function markSent(message: MessageModel, wasSent: WasSent): MessageModel {
  // Only messages labelled as drafts can be in question, so the others are returned as they are,
  // without a lookup.
  if (!message.labels.includes('drafts')) return message;
  const draftId = draftIdIn(message.message_id_header);
  // The mark goes on a copy, and the message that came from the host stays unchanged. Without a
  // draft id in the header, or when the draft was not sent, the same message is returned.
  return draftId && wasSent(message.account_id, draftId) ? { ...message, was_sent: true } : message;
}

/**
 * What pages send is unknown input, so each handler checks it before the host sees it. Structured
 * requests go through parsers that throw the reason of a refusal, while most channels that take a
 * bare account id answer a blank one with nothing. Without `wasSent` no message is ever marked as
 * sent.
 */
export function registerReaderChannels(
  channels: Pick<Channels, 'handle'>,
  host: LiveReaderHost,
  wasSent: WasSent = () => false,
): void {
  channels.handle(IPC.getInitialPage, () => host.getInitialPage());
  // A page may ask before it has an account. Null then means that there is no page to show, and is
  // not an error.
  channels.handle(IPC.getInitialPageForAccount, (_event, id) =>
    isFilledText(id) ? host.getInitialPageForAccount(id) : null,
  );
  channels.handle(IPC.listThreads, (_event, request) => host.listThreads(parseListThreadsRequest(request)));
  channels.handle(IPC.getThreadMessages, async (_event, threadId) => {
    if (!isNonEmptyText(threadId)) throw new Error(`${IPC.getThreadMessages} requires a non-empty threadId`);
    // The mark is worked out anew at each reading, so a draft that has left since the last one
    // shows it the next time.
    return (await host.getThreadMessages(threadId)).map((message) => markSent(message, wasSent));
  });
  channels.handle(IPC.search, (_event, request) => host.searchForUi(parseSearchRequest(request)));
  channels.handle(IPC.folderCounts, () => host.folderCounts());
  channels.handle(IPC.folderCountsForAccount, (_event, id) =>
    isFilledText(id) ? host.folderCountsForAccount(id) : [],
  );
  channels.handle(IPC.foldersForAccount, (_event, id) => (isFilledText(id) ? host.foldersForAccount(id) : []));
  channels.handle(IPC.listUnfiledSends, () => host.listUnfiledSends());
  channels.handle(IPC.threadIdsMatching, (_event, request) =>
    host.threadIdsMatching(parseThreadIdsMatchingRequest(request)),
  );
  channels.handle(IPC.threadRefs, (_event, request) => host.threadRefs(parseThreadRefsRequest(request)));
  // The parser is told the channel's name so that a refusal begins with it, as in `count-threads:
  // vipEmails`.
  channels.handle(IPC.countThreads, (_event, request) => host.countThreads(parseScopeFields(request, 'count-threads')));
  channels.handle(IPC.getThread, (_event, request) => host.getThreadHeader(parseThreadRequest(request)));
  // Unlike the other channels that take an account id, this one refuses a blank one, so the caller
  // can tell a bad request from an account without findings.
  channels.handle(IPC.folderDiscoveryForAccount, (_event, id) => {
    if (isFilledText(id)) return host.folderDiscoveryForAccount(id);
    throw new Error('folder-discovery-for-account: non-empty accountId required');
  });
  channels.handle(IPC.viewCountsForAccount, (_event, id) => (isFilledText(id) ? host.viewCountsForAccount(id) : []));
}

/** The engine is looked for at each call, because it may have been started again. */
export function registerEngineReadChannels(
  channels: Pick<Channels, 'handle'>,
  getPort: () => EngineReadPort | undefined,
): void {
  // The steps shared by both engine channels. Being async, it turns each throw into a rejected
  // promise, and the label begins the message, as in `list-label-catalog: no live engine running`.
  async function ask<Answer>(
    label: string,
    accountId: unknown,
    read: (port: EngineReadPort, accountId: AccountId) => Promise<Answer>,
  ): Promise<Answer> {
    // The id is checked before the engine is looked for, so a bad id gets its own reason even
    // while no engine runs.
    if (!isFilledText(accountId)) throw new Error(`${label}: non-empty accountId required`);
    // Taken once for each call and used for the whole of it, so an engine started meanwhile serves
    // only the next call.
    const port = getPort();
    if (!port) throw new Error(`${label}: no live engine running`);
    return read(port, accountId);
  }
  channels.handle(IPC.listSnoozed, (_event, id) => ask('list-snoozed', id, engineListSnoozed));
  channels.handle(IPC.listLabelCatalog, (_event, id) => ask('list-label-catalog', id, engineListLabelCatalog));
}
