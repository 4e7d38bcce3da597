/** Reads the draft that a page left in its storage for the composer's own window. */
import type { ChannelEvent } from '../../runtime/desktop.ts';

const SNAPSHOT_KEY_PREFIX = 'tavren.composer.snapshot.v1.';

/** Answers null when there is no such draft; throws when the page could not be asked. */
export async function readPopoutSnapshot<Snapshot extends { draftId: string }>(
  event: Pick<ChannelEvent, 'sender'>,
  draftId: string,
  parse: (text: string) => Snapshot | null,
): Promise<Snapshot | null> {
  const page = event.sender as ChannelEvent['sender'] | undefined;
  if (!page || page.isDestroyed()) return null;
  const key = JSON.stringify(SNAPSHOT_KEY_PREFIX + draftId);
  let stored: unknown;
  try {
    stored = await page.runScript(`(() => { try { return localStorage.getItem(${key}); } catch { return null; } })()`);
  } catch (error) {
    console.warn('[tavren-mail][composer-popout] could not read the published snapshot', error);
    throw new Error('composer_popout_snapshot_unreadable', { cause: error });
  }
  const snapshot = typeof stored === 'string' && stored !== '' ? parse(stored) : null;
  return snapshot?.draftId === draftId ? snapshot : null;
}
