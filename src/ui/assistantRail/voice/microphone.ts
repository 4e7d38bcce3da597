/** The microphone, on for no longer than somebody holds the button down. */
import { fieldsOf } from '../../../../bridge/values.ts';

export type Heard =
  /** In Base64, as it was recorded. */
  | { ok: true; audio: string }
  /** Nobody had the time to say anything. */
  | { ok: false; reason: 'too_short' }
  | { ok: false; reason: 'failed'; message: string };

export interface Recording {
  /** The button was let go. */
  stop(): void;
  /** Settles once the microphone is off again. */
  heard: Promise<Heard>;
}

export type Record = (onBegun: () => void) => Recording;

const SHORTEST_MS = 300;
/** Plenty for speech, and a minute of it is sent in a moment. */
const BITS_PER_SECOND = 32_000;

const FAULTS: { [name: string]: string } = {
  NotAllowedError: 'Tavren Mail may not use the microphone. Your system’s privacy settings can allow it.',
  NotFoundError: 'No microphone was found.',
  NotReadableError: 'The microphone can’t be used. Another program may have it.',
};

export const recordVoice: Record = (onBegun) => {
  const letGo = new AbortController();
  return { stop: () => letGo.abort(), heard: listen(letGo.signal, onBegun).catch(toFault) };
};

function toFault(error: unknown): Heard {
  const message = FAULTS[String(fieldsOf(error)['name'])] ?? 'The microphone can’t be used.';
  return { ok: false, reason: 'failed', message };
}

async function listen(letGo: AbortSignal, onBegun: () => void): Promise<Heard> {
  // Some systems ask the user first.
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
  try {
    if (letGo.aborted) return { ok: false, reason: 'too_short' };
    const parts: Blob[] = [];
    const recorder = new MediaRecorder(stream, { audioBitsPerSecond: BITS_PER_SECOND });
    // Also by itself, when the microphone is unplugged.
    const hasStopped = new Promise<void>((resolve, reject) => {
      recorder.addEventListener('stop', () => resolve());
      recorder.addEventListener('error', () => reject(new Error('the recorder failed')));
    });
    recorder.addEventListener('dataavailable', ({ data }) => void parts.push(data));
    recorder.start();
    const begunMs = performance.now();
    onBegun();
    letGo.addEventListener('abort', () => {
      if (recorder.state !== 'inactive') recorder.stop();
    });
    await hasStopped;
    if (performance.now() - begunMs < SHORTEST_MS) return { ok: false, reason: 'too_short' };
    return { ok: true, audio: toBase64(new Uint8Array(await new Blob(parts).arrayBuffer())) };
  } finally {
    for (const track of stream.getTracks()) track.stop();
  }
}

export const toBase64 = (bytes: Uint8Array): string =>
  btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
