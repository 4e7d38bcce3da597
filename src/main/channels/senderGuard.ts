/** Lets only the application's own page, in its top frame, use the channels of the main process. */
import type { ChannelEvent, ChannelHandler, ChannelRegistrar } from '../../runtime/desktop.ts';

export const IPC_SENDER_REJECTED = 'ipc_sender_rejected';

export function isTrustedIpcSender(
  event: ChannelEvent | null | undefined,
  isAppDocument: (url: string) => boolean,
): boolean {
  try {
    const frame = event?.senderFrame;
    return !!frame && !frame.parent && typeof frame.url === 'string' && isAppDocument(frame.url);
  } catch {
    // The frame was disposed of while its call was on the way.
    return false;
  }
}

type GuardedRegistrar = Pick<ChannelRegistrar, 'handle' | 'on'> &
  Partial<Pick<ChannelRegistrar, 'handleOnce' | 'once'>>;

const guarded = new WeakSet<GuardedRegistrar>();

/**
 * Wraps every handler and listener that is registered from now on, so it comes before the first registration.
 * The first guard of a registrar stays: a second one answers false and changes nothing.
 */
export function installIpcSenderGuard(
  registrar: GuardedRegistrar,
  isTrusted: (event: ChannelEvent) => boolean,
  onReject?: (channel: string) => void,
): boolean {
  if (guarded.has(registrar)) return false;
  guarded.add(registrar);

  const answering =
    (channel: string, handler: ChannelHandler): ChannelHandler =>
    (event, ...args) => {
      if (isTrusted(event)) return handler(event, ...args);
      onReject?.(channel);
      throw new Error(IPC_SENDER_REJECTED);
    };
  const listening =
    (channel: string, listener: ChannelHandler): ChannelHandler =>
    (event, ...args) =>
      isTrusted(event) ? listener(event, ...args) : onReject?.(channel);

  const { handle, handleOnce, on, once } = registrar;
  registrar.handle = (channel, handler) => handle.call(registrar, channel, answering(channel, handler));
  registrar.on = (channel, listener) => on.call(registrar, channel, listening(channel, listener));
  if (handleOnce) {
    registrar.handleOnce = (channel, handler) => handleOnce.call(registrar, channel, answering(channel, handler));
  }
  if (once) registrar.once = (channel, listener) => once.call(registrar, channel, listening(channel, listener));
  return true;
}
