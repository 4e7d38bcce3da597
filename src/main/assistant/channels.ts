/** What pages may ask of the assistant in the cloud. */
import { IPC } from '../../../bridge/channels.ts';
import type { CloudSignIn } from '../auth/cloudSignIn.ts';
import type { Channels } from '../channels/channels.ts';
import type { Sending } from '../sending/sending.ts';
import type { ShowAbortableBox } from '../window/abortableBox.ts';
import type { BookedActions } from './bookedActions.ts';
import {
  createActionQuestion,
  createCommitConnectedActionHandler,
  createConfirmConnectedActionHandler,
  createConnectedActionPostCommit,
} from './connectedActions.ts';
import { createConnectorConfig, createConnectorProxy } from './connectorProxy.ts';
import { createContextAwareness } from './contextAwareness.ts';

/**
 * The parts that must be the app's own rather than fresh copies, as the state in them outlives a
 * single call: the yeses waiting in the gate and the record of booked actions.
 */
export interface AssistantPorts {
  cloud: Pick<CloudSignIn, 'api' | 'apiUrl' | 'isSignedOut' | 'runtime' | 'thinkingApi'>;
  questions: Sending['questions'];
  booked: BookedActions;
  showBox: ShowAbortableBox;
}

export function registerAssistantChannels(
  channels: Channels,
  { cloud, questions, booked, showBox }: AssistantPorts,
): void {
  const { api, thinkingApi, apiUrl, runtime, isSignedOut } = cloud;
  // Both belong to sending as well, so letters and connected actions draw on one gate and one
  // serializer. A token carries its kind, and one minted for a letter is turned down at a commit
  // with kind_mismatch.
  const { gate, serializer } = questions;
  // Handed on as a function, so that a call reads the token of that moment. A string taken here
  // would stay as it was at registration.
  const getJwt = runtime.getCurrentJwt;
  const config = createConnectorConfig({ apiUrl, getJwt, isSignedOut });
  const proxy = createConnectorProxy(thinkingApi, getJwt);
  const awareness = createContextAwareness(api, { getJwt, log: (line) => console.log(line) });
  channels.handle(IPC.getConnectorConfig, config);
  channels.handle(IPC.connectorFetch, (_event, path, body) => proxy(path, body));
  channels.handle(IPC.documentOpened, (_event, document) => awareness.reportThreadFocus(document));

  // Confirm and commit must get the same gate and the same booked: the token that one mints is
  // redeemed by the other, and the warning of one rests on what the other has added.
  const confirm = createConfirmConnectedActionHandler({
    gate,
    booked,
    confirm: createActionQuestion(serializer, showBox),
  });
  const commit = createCommitConnectedActionHandler({ gate, booked, postCommit: createConnectedActionPostCommit(api) });
  channels.handle(IPC.confirmConnectedAction, (_event, request) => confirm(request));
  channels.handle(IPC.commitConnectedAction, (_event, request) => commit(request));
}
