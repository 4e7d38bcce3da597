/** Keeps the one notice about the mail engine that its user should see now. What the engine says is never softened. */
import type { EngineEvent } from '../../engine/events.ts';
import {
  ACCOUNTS_REPLAYING_NOTICE_KEY,
  SCHEDULED_SENDS_NOTICE_KEY,
  ENGINE_STOPPED_MARKER,
  isEngineRecoveredMessage,
  isEngineStoppedMessage,
  isMailboxRebuildingEvent,
  isSidecarUnavailableMessage,
  isStoreKeyUnavailableMessage,
  isStoreTooNewMessage,
  isStoreUnavailableMessage,
  NOTICE_KEY_MARKER,
  NOTICE_RETRACT_MARKER,
  SIDECAR_UNAVAILABLE_MARKER,
  type RoutineError,
  routineErrorIn,
  STORE_KEY_UNAVAILABLE_MARKER,
  STORE_TOO_NEW_MARKER,
  STORE_UNAVAILABLE_MARKER,
} from '../../engine/notices.ts';
import { createStore } from '../createStore.ts';

/**
 * `'error'` is the catch-all: routine errors, text that nothing recognises and keyed notices
 * without a look of their own all end there. `'replaying'` is found by its key, the kinds between
 * by the recognisers in `MARKED_NOTICES`.
 */
export type EngineHealthKind =
  | 'error'
  | 'stopped'
  | 'store-too-new'
  | 'store-key'
  | 'sidecar-unavailable'
  | 'store-unavailable'
  | 'rebuilding'
  | 'replaying';

export interface EngineHealthNotice {
  /**
   * Goes up by one with each notice shown, from 1, so that `dismiss` can tell a notice from its
   * successor.
   */
  readonly id: number;
  readonly kind: EngineHealthKind;
  /** It stays until its cause is gone. */
  readonly fatal: boolean;
  readonly label: string;
  readonly message: string;
  /** The engine's own words, where `message` explains them. */
  readonly detail: string | null;
  readonly actionHint: string | null;
  readonly tone: 'warning' | 'info';
  /** Named by the retraction that ends it. */
  readonly key?: string;
}

export interface EngineHealthBridge {
  onEngineEvent(listener: (event: EngineEvent) => void): () => void;
}

export interface RoutineErrorExplanation {
  label: string;
  message: string;
  actionHint?: string;
  tone?: 'warning' | 'info';
}

/**
 * The `Record` type demands an entry for each `RoutineError`: a new one does not compile until it
 * has its words here. An entry without `tone` becomes a warning in `describe`.
 */
const ROUTINE_ERRORS: Record<RoutineError, RoutineErrorExplanation> = {
  push_left_on: {
    label: 'Live updates weren’t fully switched off',
    message: 'Your mail isn’t affected. What was left running expires on its own.',
    tone: 'info',
  },
  changes_lost: {
    label: 'Changes you made offline were lost',
    message:
      'Some of what only this computer had could not be recovered. That may be changes and drafts that were waiting for a connection, messages scheduled for later, snoozes, rules and imported mail. Your mail itself is safe on its server.',
    actionHint: 'Please redo those changes.',
  },
  request_lost: {
    label: 'A request didn’t go through',
    message: 'Nothing was changed.',
    actionHint: 'Try again, or restart Tavren Mail if it keeps happening.',
    tone: 'info',
  },
};

export function explainRoutineEngineError(raw: string): RoutineErrorExplanation | null {
  const kind = routineErrorIn(raw);
  return kind ? ROUTINE_ERRORS[kind] : null;
}

type NoticeLook = Pick<EngineHealthNotice, 'kind' | 'label'> &
  Partial<Pick<EngineHealthNotice, 'fatal' | 'actionHint'>>;

/** The first that recognises a message decides: a store that failed for good carries the mark of both its notices. */
const MARKED_NOTICES: [recognises: (message: string) => boolean, look: NoticeLook][] = [
  [
    isEngineStoppedMessage,
    { kind: 'stopped', fatal: true, label: 'Mail engine stopped', actionHint: 'Quit and reopen Tavren Mail.' },
  ],
  [
    isStoreTooNewMessage,
    {
      kind: 'store-too-new',
      fatal: true,
      label: 'This mailbox was created by a newer Tavren Mail — update the app',
      actionHint: 'Check for Updates.',
    },
  ],
  [isSidecarUnavailableMessage, { kind: 'sidecar-unavailable', fatal: true, label: 'Mail engine unavailable' }],
  [isStoreKeyUnavailableMessage, { kind: 'store-key', fatal: true, label: 'Mailbox locked' }],
  [isStoreUnavailableMessage, { kind: 'store-unavailable', label: 'Mailbox temporarily unavailable' }],
  [isMailboxRebuildingEvent, { kind: 'rebuilding', label: 'Rebuilding your mailbox from the server…' }],
];

/**
 * A key that is missing here is no error: `describe` gives its notice a general label and keeps
 * the key, so that it can still be retracted.
 */
const KEYED_NOTICES: Partial<Record<string, NoticeLook>> = {
  [ACCOUNTS_REPLAYING_NOTICE_KEY]: { kind: 'replaying', label: 'Restoring mailboxes' },
  [SCHEDULED_SENDS_NOTICE_KEY]: { kind: 'error', label: 'About messages you scheduled' },
};

const MARKERS = [
  ENGINE_STOPPED_MARKER,
  STORE_TOO_NEW_MARKER,
  SIDECAR_UNAVAILABLE_MARKER,
  STORE_KEY_UNAVAILABLE_MARKER,
  STORE_UNAVAILABLE_MARKER,
];

/**
 * Each marker becomes a blank, not nothing, or the words on its two sides would run together. The
 * runs of blanks that this leaves shrink to one.
 */
const withoutMarkers = (message: string) =>
  MARKERS.reduce((text, marker) => text.replaceAll(marker, ' '), message)
    .replace(/ {2,}/g, ' ')
    .trim();

/** The key behind the marker, and the text after it. */
function keyedText(marker: string, message: string): { key: string; text: string } | null {
  if (!message.startsWith(marker)) return null;
  // The key ends at the first `]`. After the marker, `k] Some text` gives the key `k` and the text
  // `Some text`; without a `]` the message counts as one without a key.
  const end = message.indexOf(']');
  return end < 0 ? null : { key: message.slice(marker.length, end), text: message.slice(end + 1).trim() };
}

/**
 * The order decides: a marked look wins over a key, a key over a routine error, and what is left
 * is shown as received. The recognisers get the text as received, because `message` has already
 * lost its markers. A marked notice carries no `key`, so no retraction ends it.
 */
function describe(received: string): Omit<EngineHealthNotice, 'id'> {
  const plain = { fatal: false, detail: null, actionHint: null, tone: 'warning' as const };
  const keyed = keyedText(NOTICE_KEY_MARKER, received);
  const message = withoutMarkers(keyed?.text ?? received);
  const marked = MARKED_NOTICES.find(([recognises]) => recognises(received))?.[1];
  if (marked) return { ...plain, ...marked, message };
  if (keyed) {
    const look = KEYED_NOTICES[keyed.key] ?? ({ kind: 'error', label: 'Tavren Mail reported a problem' } as const);
    return { ...plain, ...look, message, key: keyed.key };
  }
  const explained = explainRoutineEngineError(received);
  // The later spread wins: an explanation's own `tone` or `actionHint` replaces the one in
  // `plain`, and what it leaves out stays at the default.
  if (explained) return { ...plain, kind: 'error', ...explained, detail: received };
  return { ...plain, kind: 'error', label: 'Tavren Mail reported a problem', message: received };
}

export type EngineHealthStore = ReturnType<typeof createEngineHealthStore>;

export function createEngineHealthStore(bridge: EngineHealthBridge) {
  const { snapshot, subscribe, set } = createStore<EngineHealthNotice | null>(null);
  let lastId = 0;
  /** The text of the notice that is shown. */
  let shownText: string | null = null;

  function receive(message: string): void {
    const current = snapshot();
    // Recovery clears whatever is shown, a fatal notice included.
    if (isEngineRecoveredMessage(message)) return set(null);
    const retracted = keyedText(NOTICE_RETRACT_MARKER, message);
    if (retracted) {
      // Only the notice on show can be retracted. If another has taken its place, or none is
      // there, the retraction passes without effect.
      if (current?.key === retracted.key) set(null);
      return;
    }
    // An engine that repeats itself must not keep the page busy.
    if (current && message === shownText) return;
    const notice = describe(message);
    // A lesser notice is dropped here, not kept for later, while another fatal one may take over.
    // `shownText` is set only after this check, so that it still belongs to the notice on show.
    if (current?.fatal && !notice.fatal) return;
    shownText = message;
    set({ ...notice, id: ++lastId });
  }

  const unsubscribe = bridge.onEngineEvent((event) => {
    if (event.event === 'error') receive(event.message);
  });

  return {
    getNotice: snapshot,
    subscribe,
    /** Ends the notice that the user saw, not one that has taken its place. */
    dismiss(id: number): void {
      // If notice 3 was on the screen and 4 has replaced it, `dismiss(3)` does nothing. A fatal
      // one stays even when its own id is given.
      const notice = snapshot();
      if (notice?.id === id && !notice.fatal) set(null);
    },
    dispose: unsubscribe,
  };
}
