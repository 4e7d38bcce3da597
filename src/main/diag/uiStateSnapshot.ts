/** What the window shows right now, in ids and names only. Pages post it; diagnostics read it. */
import type { UiStateSnapshot } from '../../../bridge/diagnostics.ts';

export type DiagUiStateSnapshot = Required<UiStateSnapshot>;

const MAX_TEXT_LENGTH = 256;

const boundedText = (value: unknown): string | null =>
  typeof value === 'string' && value !== '' ? value.slice(0, MAX_TEXT_LENGTH) : null;

/** Merges a post into the last snapshot. A new route resets the selection; only an `overlay` key changes the overlay. */
export function sanitizeUiStateSnapshot(
  raw: unknown,
  previous: DiagUiStateSnapshot | null | undefined,
): DiagUiStateSnapshot | null {
  if (typeof raw !== 'object' || raw === null) return null;
  const post = raw as Partial<Record<keyof DiagUiStateSnapshot, unknown>>;
  const changesRoute = 'route' in post;
  const selection = (key: 'selectedAccountId' | 'selectedFolder' | 'selectedThreadId') =>
    boundedText(post[key]) ?? (changesRoute ? null : (previous?.[key] ?? null));
  const { accountCount } = post;
  return {
    route: (changesRoute ? boundedText(post.route) : previous?.route) ?? '',
    selectedAccountId: selection('selectedAccountId'),
    selectedFolder: selection('selectedFolder'),
    selectedThreadId: selection('selectedThreadId'),
    accountCount:
      typeof accountCount === 'number' && Number.isFinite(accountCount)
        ? Math.max(0, Math.floor(accountCount))
        : (previous?.accountCount ?? 0),
    theme: boundedText(post.theme) ?? previous?.theme ?? '',
    overlay: 'overlay' in post ? boundedText(post.overlay) : (previous?.overlay ?? null),
  };
}

export type UiStateStore = ReturnType<typeof createUiStateStore>;

/** Keeps the latest snapshot and no history. */
export function createUiStateStore() {
  let latest: DiagUiStateSnapshot | null = null;
  return {
    post(raw: unknown): void {
      latest = sanitizeUiStateSnapshot(raw, latest) ?? latest;
    },
    latest: () => latest,
  };
}
