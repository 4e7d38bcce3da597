/**
 * How the bridge layer reaches the main process. The bridge is one classic script that runs in a window's top
 * frame before the page's own scripts; it calls `globalThis.__tavrenTransport` once and so receives its transport:
 *
 *     const transport = takeTransport();
 *
 * The host runs its own part and the bridge as one script, so no page ever sees the name.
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

declare global {
  var __tavrenTransport: (() => BridgeTransport) | undefined;
}

/** Answers undefined outside the application's own window. */
export function takeTransport(): BridgeTransport | undefined {
  const take = globalThis.__tavrenTransport;
  delete globalThis.__tavrenTransport;
  return take?.();
}
