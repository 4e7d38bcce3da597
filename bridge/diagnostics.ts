/** What a page tells of itself to whoever looks for a fault: ids and names, and nothing that stands in a letter. */

export interface UiStateSnapshot {
  /** The place that is open, such as `classic`. */
  route: string;
  selectedAccountId: string | null;
  /** Null for the Inbox. */
  selectedFolder: string | null;
  selectedThreadId: string | null;
  accountCount: number;
  /** As it is shown: `light` or `dark`. */
  theme: string;
  /** The layer above the place, such as `settings`. A post without it leaves the open one as it was. */
  overlay?: string | null;
}

/** That a layer has opened, or with null that it has closed. */
export type UiOverlayPost = Required<Pick<UiStateSnapshot, 'overlay'>>;
