/** Carries engine events to a window, or to any other reader outside the main process. */
import type { EngineEvent, EngineEventName } from '../../engine/events.ts';
import type { EngineCommandPort } from './ports.ts';

export type EngineEventSource = Pick<EngineCommandPort, 'onEvent'>;

/** A window's page contents: they report each page that has loaded, the first and every reload. */
export interface ReloadSignal {
  on(name: 'load-finished', listener: () => void): () => void;
}

/** Tokens, and the address at which a user signs in, are for the main process alone. */
const SECRET_EVENTS: ReadonlySet<EngineEventName> = new Set(['persist_oauth_tokens', 'oauth_authorize_url']);

/** The one rule for what may leave the main process. Everything that hands events on asks it. */
export function mayLeaveMainProcess(event: EngineEvent): boolean {
  return !SECRET_EVENTS.has(event.event);
}

/** Answers that hold whole files. Whoever asked hands them on: with megabytes in them, twice would be slow. */
const LONG_ANSWERS: ReadonlySet<EngineEventName> = new Set([
  'attachment_result',
  'raw_message_result',
  'calendar_events',
]);

export const isLongAnswer = ({ event }: EngineEvent): boolean => LONG_ANSWERS.has(event);

export function wireEnginePublisher(source: EngineEventSource, send: (event: EngineEvent) => void): () => void {
  return source.onEvent((event) => {
    if (!mayLeaveMainProcess(event)) return;
    try {
      send(event);
    } catch {
      // The window went away in the middle of the send.
    }
  });
}

/**
 * Subscribes anew after every page load: a reloaded page has forgotten everything, and each new subscription is told
 * once more why the engine has stopped.
 */
export function wireEnginePublisherWithReload(
  source: EngineEventSource,
  reloads: ReloadSignal,
  send: (event: EngineEvent) => void,
): () => void {
  let unsubscribe = wireEnginePublisher(source, send);
  let isDetached = false;
  const stopListening = reloads.on('load-finished', () => {
    if (isDetached) return;
    unsubscribe();
    unsubscribe = wireEnginePublisher(source, send);
  });
  return () => {
    isDetached = true;
    stopListening();
    unsubscribe();
  };
}
