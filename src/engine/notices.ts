/**
 * What users read when the mail engine cannot do its work. A notice travels as an `error` event; the marker in front
 * tells the windows what kind it is and is taken off before it is shown.
 */
import type { EventOf } from './events.ts';

export const STORE_KEY_UNAVAILABLE_MARKER = '[store-key-unavailable]';
export const SIDECAR_UNAVAILABLE_MARKER = '[sidecar-unavailable]';
export const STORE_TOO_NEW_MARKER = '[store-too-new]';
export const STORE_UNAVAILABLE_MARKER = '[store-unavailable]';
export const ENGINE_STOPPED_MARKER = '[engine-stopped]';
/** Withdraws the notice before it. It is never shown. */
export const ENGINE_RECOVERED_MARKER = '[engine-recovered]';

/** The engine has moved an unusable store aside and fills a new one. */
export const MAIL_STORE_REBUILDING_NEEDLE = 'Rebuilding your mailbox from the server';

/** Begins the engine's word that some of the changes and drafts which waited for a connection are lost. */
export const OFFLINE_QUEUE_UNUSABLE = 'offline op queue was unusable';
const OFFLINE_QUEUE_SAVED =
  'The file with your drafts, messages scheduled for later and changes that wait for a connection was damaged. All of them were saved.';

/** The engine's word for a file or message that takes long. It goes on fetching it for whoever asks again. */
export const STILL_ON_ITS_WAY = 'it is still on its way from the mail server; try again in a moment';

const MAX_DETAIL_CHARS = 240;

export function engineNotice(message: string): EventOf<'error'> {
  return { event: 'error', message };
}

export type StoreKeyFailure =
  | 'keychain-unavailable'
  | 'insecure-keychain'
  | 'key-unreadable'
  | 'key-missing'
  | 'key-rejected'
  | 'key-write-failed';

const START_FRESH = 'open Settings > Data > Erase all local mail data; your mail downloads again from your provider.';

const STORE_KEY_FAILURES: Record<StoreKeyFailure, string> = {
  'keychain-unavailable':
    "Your system keychain is locked or unavailable, so the key that encrypts your mail on this device can't be read. Unlock your keychain (macOS: sign in to your user account; Windows: sign in to your user account; Linux: unlock GNOME Keyring or KWallet), then reopen Tavren Mail. Nothing was deleted.",
  'insecure-keychain':
    'No system keyring is running, and Tavren Mail will not store the key that encrypts your mail without one. Install or unlock GNOME Keyring or KWallet, then reopen Tavren Mail. Nothing was deleted.',
  'key-unreadable': `The key that encrypts your mail on this device can no longer be decrypted by your system keychain (it was reset, or this profile was copied from another computer). The local copy can't be read. To start fresh, ${START_FRESH}`,
  'key-missing': `The key that encrypts your mail on this device is missing, so the local copy can't be read. If you restored this profile from a backup, restore the file tavren-mail-store-key.enc with it. Otherwise ${START_FRESH}`,
  'key-rejected': `The key in your system keychain does not unlock the mail stored on this device (the local files were copied from another install, or are damaged). Nothing was deleted. To start fresh, ${START_FRESH}`,
  'key-write-failed':
    "The key that encrypts your mail could not be saved (the app data folder is not writable). Free some disk space or fix the folder's permissions, then reopen Tavren Mail. Nothing was deleted.",
};

export function storeKeyUnavailableMessage(failure: StoreKeyFailure): string {
  return `${STORE_KEY_UNAVAILABLE_MARKER} Tavren Mail can't unlock your local mailbox. ${STORE_KEY_FAILURES[failure]}`;
}

export type SidecarFailure = 'missing' | 'unrunnable';

const SIDECAR_FAILURES: Record<SidecarFailure, string> = {
  missing: 'The mail engine program is not installed',
  unrunnable: 'The mail engine program is installed but cannot be started',
};

export function sidecarUnavailableMessage(kind: SidecarFailure, detail: string): string {
  const line = detail.replace(/\s+/g, ' ').trim().slice(0, MAX_DETAIL_CHARS);
  const inParentheses = line ? ` (${line})` : '';
  return `${SIDECAR_UNAVAILABLE_MARKER} ${SIDECAR_FAILURES[kind]}${inParentheses}. Syncing, search, sending and offline actions will not work until it can start.`;
}

export function storeTooNewMessage(): string {
  return `${STORE_TOO_NEW_MARKER} This mailbox was created by a newer Tavren Mail. Update the app to keep using it. Syncing, search, sending and offline actions will not work on this version. Check for Updates.`;
}

export function engineStoppedMessage(crashes: number): string {
  return `${ENGINE_STOPPED_MARKER} The mail engine crashed ${crashes} times in a row, so Tavren Mail has stopped restarting it. Syncing, search, sending and offline actions will not work until it is running again.`;
}

export function storeUnavailableMessage(cause: string): string {
  return `${STORE_UNAVAILABLE_MARKER} Mailbox temporarily unavailable (${cause}).`;
}

export function offlineQueueDamagedMessage(isSaved: boolean): string {
  return isSaved
    ? OFFLINE_QUEUE_SAVED
    : `${OFFLINE_QUEUE_UNUSABLE}: its file was moved aside, and what could be read of it was kept`;
}

export function engineRecoveredMessage(): string {
  return `${ENGINE_RECOVERED_MARKER} The mail engine is back, and the previous notice no longer applies.`;
}

export const isStoreKeyUnavailableMessage = (message: string) => message.includes(STORE_KEY_UNAVAILABLE_MARKER);
/** Whether the mail on this computer can't be opened ever again. */
export const isMailLostMessage = (message: string) =>
  isStoreKeyUnavailableMessage(message) && message.endsWith(START_FRESH);
export const isSidecarUnavailableMessage = (message: string) => message.includes(SIDECAR_UNAVAILABLE_MARKER);
export const isStoreTooNewMessage = (message: string) => message.includes(STORE_TOO_NEW_MARKER);
export const isStoreUnavailableMessage = (message: string) => message.includes(STORE_UNAVAILABLE_MARKER);
export const isEngineStoppedMessage = (message: string) => message.includes(ENGINE_STOPPED_MARKER);
/** Whether the engine has stopped for good, whatever the cause. */
export const isEngineGoneMessage = (message: string) =>
  [isEngineStoppedMessage, isStoreKeyUnavailableMessage, isSidecarUnavailableMessage, isStoreTooNewMessage].some(
    (recognises) => recognises(message),
  );
export const isEngineRecoveredMessage = (message: string) => message.includes(ENGINE_RECOVERED_MARKER);
export const isMailboxRebuildingEvent = (message: string) => message.includes(MAIL_STORE_REBUILDING_NEEDLE);
/** A notice that only its own retraction withdraws, which names the same key. Keys hold no "]". */
export const NOTICE_KEY_MARKER = '[notice-key:';
export const NOTICE_RETRACT_MARKER = '[notice-retract:';
export const ACCOUNTS_REPLAYING_NOTICE_KEY = 'accounts-replaying';
/** What became of letters whose time had passed. */
export const SCHEDULED_SENDS_NOTICE_KEY = 'scheduled-sends';

export const keyedNoticeMessage = (key: string, sentence: string) => `${NOTICE_KEY_MARKER}${key}] ${sentence}`;
export const keyedRetractionMessage = (key: string) => `${NOTICE_RETRACT_MARKER}${key}]`;

/** Ends with `keyedRetractionMessage(mailboxFullKey(accountId))`. */
export const mailboxFullMessage = (accountId: string, email: string) =>
  keyedNoticeMessage(
    mailboxFullKey(accountId),
    `The mailbox ${email} is full. Until there is room, new drafts and the copies of sent messages are on this computer only.`,
  );
export const mailboxFullKey = (accountId: string) => `mailbox-full ${accountId.replaceAll(']', '')}`;

/** What the engine says of failures after which it goes on, by how it begins. */
const ROUTINE_ERRORS = {
  push_left_on: ['push teardown incomplete'],
  changes_lost: [OFFLINE_QUEUE_UNUSABLE],
  request_lost: [
    'reconnect: unknown account ',
    'wake_account: unknown account ',
    'wake_account: unknown or inactive account ',
    'malformed command:',
  ],
};
export type RoutineError = keyof typeof ROUTINE_ERRORS;

export const routineErrorIn = (message: string): RoutineError | undefined =>
  (Object.keys(ROUTINE_ERRORS) as RoutineError[]).find((kind) =>
    ROUTINE_ERRORS[kind].some((beginning) => message.startsWith(beginning)),
  );

const NOTICE_KINDS = [
  ['engine_recovered', isEngineRecoveredMessage],
  ['engine_stopped', isEngineStoppedMessage],
  ['engine_unavailable', isSidecarUnavailableMessage],
  ['store_key_unavailable', isStoreKeyUnavailableMessage],
  ['store_too_new', isStoreTooNewMessage],
  ['store_unavailable', isStoreUnavailableMessage],
  ['store_rebuilt', isMailboxRebuildingEvent],
  ['mailbox_full', (message: string) => message.startsWith(`${NOTICE_KEY_MARKER}mailbox-full`)],
] as const;

/** What a notice is about, for the log. Undefined for what is no failure. */
export const noticeKind = (message: string) =>
  NOTICE_KINDS.find(([, recognises]) => recognises(message))?.[0] ?? routineErrorIn(message);

/** Whether the engine says it once, however long it goes on running: what is lost here, and what it will retract. */
export const isSaidOnce = (message: string) =>
  isMailboxRebuildingEvent(message) ||
  [OFFLINE_QUEUE_UNUSABLE, OFFLINE_QUEUE_SAVED, NOTICE_KEY_MARKER, NOTICE_RETRACT_MARKER].some((beginning) =>
    message.startsWith(beginning),
  );

/** Stands in an exported message where a file was whose bytes were not here. */
export const UNAVAILABLE_FILE = '[attachment unavailable: bytes could not be fetched]';
