/** What is left of a message once it is safe to show. */

/** Everything that a frame with mail may do: be read by the page around it, and ask for a new window on a click. */
export const SAFE_IFRAME_SANDBOX = 'allow-same-origin allow-popups';

export interface RenderOptions {
  /** For the user's own outgoing mail alone. */
  allowRemoteImages?: boolean;
  /** For a frame of its own alone: in the application's document the sender's styles would restyle the application. */
  allowStyleBlocks?: boolean;
}

export interface RenderedMessage {
  readonly html: string;
  readonly iframeSandbox: string;
  /** Everything that was kept from loading. The next two are parts of it. */
  readonly blockedRemoteCount: number;
  /** What cannot be loaded later either. */
  readonly blockedOtherRemoteCount: number;
  readonly trackerCount: number;
  /** Backgrounds that can be loaded later. The markup holds only their numbers. */
  readonly remoteRefUrls: readonly string[];
  /** One entry for each element or attribute that was taken out. */
  readonly removed: readonly string[];
}

export interface RenderedText {
  fresh: string;
  quoted: string;
  hasQuote: boolean;
  removed: string[];
}
