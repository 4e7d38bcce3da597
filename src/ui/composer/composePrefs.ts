/** How letters begin and leave by default, kept in the window's storage. What cannot be read counts as the default, and says so. */
import { fieldsOf, isRecord } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { pageStorage, type ListStorage } from '../storedList.ts';

/**
 * All preferences lie under this one key as a single JSON record, so each change reads the whole
 * record and writes it back.
 */
export const COMPOSE_PREFS_KEY = 'tavren.compose.preferences';

export const UNDO_SEND_DELAY_DEFAULT_MS = 10_000;
/**
 * Holds for reading too: a stored delay above it is not shortened but counts as unreadable.
 */
export const UNDO_SEND_DELAY_MAX_MS = 30_000;

export type ComposeFormat = 'html' | 'plain';
export type ComposePrefSource = 'default' | 'stored' | 'unreadable';

/** `recovered`: nobody could read what was stored before, and this has taken its place. */
export type ComposePrefWritten<Reason extends string> =
  | { ok: true; recovered: boolean }
  | { ok: false; reason: Reason | 'storage' };

/**
 * The values are unknown because they come from stored text. Each reader checks its own field, so
 * a bad value in one does not cost the others.
 */
interface ComposePrefs {
  undoSendDelayMs?: unknown;
  /** By account. */
  formats?: unknown;
  domainFrom?: unknown;
  domainLetter?: unknown;
}

/**
 * Damaged text may be replaced by the next write. An unreachable storage is not written to at all,
 * as nobody knows what it holds.
 */
type Stored = { kind: 'read'; prefs: ComposePrefs } | { kind: 'damaged' } | { kind: 'unreachable' };

function readPrefs(storage: ListStorage | undefined): Stored {
  let text: string | null;
  try {
    if (!storage) return { kind: 'unreachable' };
    text = storage.getItem(COMPOSE_PREFS_KEY);
  } catch {
    return { kind: 'unreachable' };
  }
  try {
    // An absent key reads as an empty record, so a window without preferences counts as read and
    // not as damaged.
    const prefs = JSON.parse(text ?? '{}') as unknown;
    return isRecord(prefs) ? { kind: 'read', prefs } : { kind: 'damaged' };
  } catch {
    return { kind: 'damaged' };
  }
}

function changePrefs(
  storage: ListStorage | undefined,
  change: (prefs: ComposePrefs) => ComposePrefs,
): ComposePrefWritten<never> {
  const stored = readPrefs(storage);
  if (!storage || stored.kind === 'unreachable') return { ok: false, reason: 'storage' };
  try {
    // The change gets the whole record and has to return what it wants kept. Of damaged text
    // nothing is carried over: the change begins with an empty record.
    storage.setItem(COMPOSE_PREFS_KEY, JSON.stringify(change(stored.kind === 'read' ? stored.prefs : {})));
  } catch {
    return { ok: false, reason: 'storage' };
  }
  return { ok: true, recovered: stored.kind === 'damaged' };
}

// ------------------------------------------------------------------------------------- undo send

export function parseUndoSendDelayMs(value: unknown): number | undefined {
  // Nothing is converted: '10', 1.5, NaN and null are refused, while 0 and 30,000 pass.
  const isDelay = Number.isInteger(value) && (value as number) >= 0 && (value as number) <= UNDO_SEND_DELAY_MAX_MS;
  return isDelay ? (value as number) : undefined;
}

export function readUndoSendDelay(storage = pageStorage()): { ms: number; source: ComposePrefSource } {
  const stored = readPrefs(storage);
  // A delay that was never chosen is told apart from one that can't be used: no field gives
  // 'default', a stored 40,000 gives 'unreadable', and both give 10,000 ms.
  if (stored.kind === 'read' && stored.prefs.undoSendDelayMs === undefined) {
    return { ms: UNDO_SEND_DELAY_DEFAULT_MS, source: 'default' };
  }
  const ms = stored.kind === 'read' ? parseUndoSendDelayMs(stored.prefs.undoSendDelayMs) : undefined;
  // Compared with undefined, since 0 is a delay of its own. Damaged and unreachable storage arrive
  // here as undefined too.
  return ms === undefined ? { ms: UNDO_SEND_DELAY_DEFAULT_MS, source: 'unreadable' } : { ms, source: 'stored' };
}

export const readUndoSendDelayMs = (storage = pageStorage()): number => readUndoSendDelay(storage).ms;

export function writeUndoSendDelayMs(ms: unknown, storage = pageStorage()): ComposePrefWritten<'invalid_delay'> {
  const undoSendDelayMs = parseUndoSendDelayMs(ms);
  // Refused before the storage is touched, so a wrong value leaves the stored delay in place.
  if (undoSendDelayMs === undefined) return { ok: false, reason: 'invalid_delay' };
  return changePrefs(storage, (prefs) => ({ ...prefs, undoSendDelayMs }));
}

// ------------------------------------------------------------------------------- from a domain

/** As whom the last letter left from a domain of the user's own; empty before that. */
export function readDomainFrom(storage = pageStorage()): string {
  const stored = readPrefs(storage);
  const from = stored.kind === 'read' ? stored.prefs.domainFrom : '';
  return typeof from === 'string' ? from : '';
}

export const writeDomainFrom = (domainFrom: string, storage = pageStorage()): ComposePrefWritten<never> =>
  changePrefs(storage, (prefs) => ({ ...prefs, domainFrom }));

/** A letter that was to leave from a domain goes over to a window of its own, and still is to. */
export const handOverDomainLetter = (
  domainLetter: { draftId: string; from: string },
  storage = pageStorage(),
): ComposePrefWritten<never> => changePrefs(storage, (prefs) => ({ ...prefs, domainLetter }));

/** As whom it is to leave; undefined for any other letter. */
export function takeDomainLetter(draftId: string, storage = pageStorage()): string | undefined {
  const stored = readPrefs(storage);
  const { draftId: handedOver, from } = fieldsOf(stored.kind === 'read' ? stored.prefs.domainLetter : undefined);
  // An entry for another letter stays where it is until that letter asks for it.
  if (handedOver !== draftId || typeof from !== 'string') return undefined;
  // Taken out once it is read, so that a second call for the same letter finds nothing. The sender
  // is returned even if this write fails.
  changePrefs(storage, (prefs) => {
    const { domainLetter: _, ...others } = prefs;
    return others;
  });
  return from;
}

// ---------------------------------------------------------------------------------------- format

export function readAccountComposeFormat(
  accountId: AccountId,
  storage = pageStorage(),
): { format: ComposeFormat; source: ComposePrefSource } {
  const stored = readPrefs(storage);
  if (stored.kind !== 'read') return { format: 'html', source: 'unreadable' };
  const { formats } = stored.prefs;
  // Only an own entry counts. Otherwise an account called 'constructor' would find what every
  // object inherits.
  const format = isRecord(formats) && Object.hasOwn(formats, accountId) ? formats[accountId] : undefined;
  // A stored value that is neither of the two counts as never chosen: 'default', not 'unreadable'.
  return format === 'plain' || format === 'html' ? { format, source: 'stored' } : { format: 'html', source: 'default' };
}

export function writeAccountComposeFormat(
  accountId: AccountId,
  format: ComposeFormat,
  storage = pageStorage(),
): ComposePrefWritten<'invalid_account'> {
  if (!accountId.trim()) return { ok: false, reason: 'invalid_account' };
  // The computed key makes even '__proto__' an entry of its own. Where formats is no record, false
  // is spread, which adds nothing, and the map starts afresh.
  return changePrefs(storage, (prefs) => ({
    ...prefs,
    formats: { ...(isRecord(prefs.formats) && prefs.formats), [accountId]: format },
  }));
}

/** The mailbox goes on as another account, which keeps what was chosen there. */
export function moveAccountComposeFormat(from: AccountId, to: AccountId, storage = pageStorage()): void {
  const { format, source } = readAccountComposeFormat(from, storage);
  // Only a real choice moves, and one already made for the new account wins. The entry of the old
  // account stays until forgetAccountComposeFormat removes it.
  if (source !== 'stored' || readAccountComposeFormat(to, storage).source === 'stored') return;
  writeAccountComposeFormat(to, format, storage);
}

export function forgetAccountComposeFormat(accountId: AccountId, storage = pageStorage()): void {
  // The source 'stored' also proves that formats is a record with this entry, on which the cast
  // below relies. Without an entry nothing is written.
  if (readAccountComposeFormat(accountId, storage).source !== 'stored') return;
  changePrefs(storage, (prefs) => {
    const { [accountId]: _, ...formats } = prefs.formats as Record<AccountId, unknown>;
    return { ...prefs, formats };
  });
}
