/**
 * How the bridge layer reaches the main process. The bridge is one classic script that runs beside a window's top
 * frame, before the page's own scripts and in a script world that those cannot reach:
 *
 *     const transport = takeTransport();
 *     transport?.show('tavren', createBridge(transport));
 *
 * What crosses, both ways: JSON values, and also `undefined`, `NaN`, `Infinity`, `Date`, `Map`, `Set`,
 * `ArrayBuffer` and `Uint8Array` (a `Buffer` arrives as `Uint8Array`). Properties that hold `undefined` or a function
 * are left out, instances of classes arrive as plain objects, a cycle throws. Of an error that rejects a call the
 * message crosses.
 */
export interface BridgeTransport {
  /** Rejects with the handler's message, or with "No handler registered for '<channel>'". */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  /** The latest value of a provided snapshot, without waiting; `undefined` when nobody provides it. */
  readSnapshot(channel: string): unknown;
  /** The listener gets the pushed arguments alone. Calling the answer ends exactly this registration. */
  on(channel: string, listener: (...args: unknown[]) => void): () => void;
  /** The path of a file that the user dropped or chose; the empty string for any other `File`. */
  pathForFile(file: File): string;
  /** The operating system as Node.js names it: "darwin", "win32", "linux". */
  platform: string;
}

export interface WindowTransport extends BridgeTransport {
  /**
   * Gives the page a frozen copy of the object under this name, for good. Its functions still run here. Their direct
   * arguments may also be functions and files, and a function that such a call gives back ends what the call began.
   */
  show(name: string, object: object): void;
}

declare global {
  var __tavrenTransport: WindowTransport | undefined;
}

/** Answers undefined outside the application's own window. */
export function takeTransport(): WindowTransport | undefined {
  const transport = globalThis.__tavrenTransport;
  delete globalThis.__tavrenTransport;
  return transport;
}
