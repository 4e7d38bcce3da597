/** Calls of the main process that are held to the contract of their channel. */
import type { BridgeTransport } from '../src/runtime/transport.ts';
import type { AnswerOf, ArgumentsOf, PushContract, RequestChannel } from './channels.ts';

export type CallTransport = Pick<BridgeTransport, 'invoke' | 'on'>;

export const createCalls = (transport: CallTransport) => ({
  ask:
    <Channel extends RequestChannel>(channel: Channel) =>
    (...args: ArgumentsOf<Channel>) =>
      transport.invoke(channel, ...args) as Promise<AnswerOf<Channel>>,

  listen:
    <Channel extends keyof PushContract>(channel: Channel) =>
    (callback: (payload: PushContract[Channel]) => void) =>
      transport.on(channel, (payload) => callback(payload as PushContract[Channel])),
});
