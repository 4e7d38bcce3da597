/** Whether the files of a conversation stay open beside it. */
import { pageStorage, readText, writeText } from '../../storedList.ts';

/** Another key would silently unpin everyone's. */
export const ATTACHMENT_RAIL_PINNED_STORAGE_KEY = 'tavren.classic.attachmentRailPinned';

export const readAttachmentRailPinned = (storage = pageStorage()): boolean =>
  readText(ATTACHMENT_RAIL_PINNED_STORAGE_KEY, storage) === '1';

export const writeAttachmentRailPinned = (isPinned: boolean, storage = pageStorage()): void =>
  writeText(ATTACHMENT_RAIL_PINNED_STORAGE_KEY, isPinned ? '1' : '0', storage);
