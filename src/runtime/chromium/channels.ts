/** The main process's end of the channels: who answers what a page asks. */
import type { AskAhead, ChannelEvent, ChannelHandler, ChannelRegistrar } from '../desktop.ts';
import { createEmitter } from './emitter.ts';

export interface Channels extends ChannelRegistrar {
  invoke(channel: string, event: ChannelEvent, args: unknown[]): Promise<unknown>;
  receive(channel: string, event: ChannelEvent, args: unknown[]): void;
  snapshots(): Map<string, unknown>;
  /** For a page that begins. */
  begin(ask: AskAhead): void;
}

export function createChannels(onSnapshot: (channel: string, value: unknown) => void): Channels {
  const handlers = new Map<string, ChannelHandler>();
  const messages = createEmitter<Record<string, Parameters<ChannelHandler>>>();
  const readers = new Map<string, () => unknown>();
  const firstQuestions: ((ask: AskAhead) => Promise<unknown>)[] = [];

  function handle(channel: string, handler: ChannelHandler) {
    // Two owners of one channel are a mistake in the program: the second would silently take over.
    if (handlers.has(channel)) throw new Error(`The channel '${channel}' already has a handler`);
    handlers.set(channel, handler);
  }

  return {
    handle,
    handleOnce(channel, handler) {
      handle(channel, (event, ...args) => {
        handlers.delete(channel);
        return handler(event, ...args);
      });
    },
    removeHandler: (channel) => void handlers.delete(channel),
    on: (channel, listener) => void messages.on(channel, listener),
    once: (channel, listener) => void messages.once(channel, listener),
    provideSnapshot: (channel, read) => void readers.set(channel, read),
    refreshSnapshot(channel) {
      const read = readers.get(channel);
      if (read) onSnapshot(channel, read());
    },

    askAhead: (questions) => void firstQuestions.push(questions),
    begin(ask) {
      // What fails is told to the page when it asks by itself.
      for (const questions of firstQuestions) questions(ask).catch(() => {});
    },

    async invoke(channel, event, args) {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      return handler(event, ...args);
    },
    receive: (channel, event, args) => void messages.emit(channel, event, ...args),
    snapshots: () => new Map([...readers].map(([channel, read]) => [channel, read()])),
  };
}
