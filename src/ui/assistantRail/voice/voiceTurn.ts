/**
 * One turn of speaking with Tavren after another: what is heard becomes a letter, and that lies in Drafts before anybody is
 * told so or opens it. Nothing here can send.
 */
import { isFilledText } from '../../../../bridge/values.ts';
import type { Result, TavrenConnector } from '../../../connector/connector.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import { assistantFailureText } from '../../assistant/assistantFailureText.ts';
import { createStore } from '../../createStore.ts';
import type { DraftMode } from '../../composer/draft.ts';
import type { PutInDraftsResult } from '../../composer/putInDrafts.ts';
import type { TypedAhead } from '../../composer/typedAhead.ts';
import { claimFocus, type FocusClaim } from '../../focus.ts';
import { shownFailure } from '../../shownFailure.ts';
import type { Heard, Record, Recording } from './microphone.ts';
import { meaningOf } from './spokenAnswer.ts';
import { letterIn, letterOfWords, newVoiceDraftId, voiceComposerMode, type SpokenLetter } from './spokenLetter.ts';

export type MicState =
  | { phase: 'idle'; note?: string }
  | { phase: 'listening' }
  /** `words` are there once they were understood, while the letter is written. */
  | { phase: 'transcribing'; words?: string; isLong?: true }
  | { phase: 'confirming'; words: string; answer?: 'listening' | 'transcribing'; isBusy?: true; problem?: string }
  | { phase: 'sending' }
  | { phase: 'sent' }
  | { phase: 'composer' }
  | { phase: 'draft_fallback'; note: string }
  /** `isKept` while what was said can be heard once more. */
  | { phase: 'error'; message: string; isKept?: true };

export const PHASE_LABEL: { readonly [Phase in MicState['phase']]: string } = {
  idle: 'Hold to talk',
  listening: 'Listening…',
  transcribing: 'Got it…',
  confirming: 'Confirm before I send',
  sending: 'Sending…',
  sent: 'Sent',
  composer: 'Opened in composer',
  draft_fallback: 'Saved as draft',
  error: 'Something went wrong',
};

export interface VoicePorts {
  record: Record;
  putInDrafts(mode: DraftMode): Promise<PutInDraftsResult>;
  /** False when nobody can open it here. */
  openLetter(mode: DraftMode, claim: FocusClaim): boolean;
  typedAhead: Pick<TypedAhead, 'await' | 'refuse'>;
  onDraftSaved(): void;
  /** For when nothing of the pill is left to say it. */
  tell(note: string): void;
}

export interface Speaker {
  accountId: AccountId;
  connector: Pick<TavrenConnector, 'draftCompose' | 'voiceTranscribe'>;
}

/** Nobody waits any longer for a letter that opens by itself. */
const LONG_MS = 8000;

const HOLD_LONGER = 'Hold the button down while you speak.';
const NOT_UNDERSTOOD = 'Nothing was understood, so nothing was saved.';
const DECIDE_FIRST = 'Decide about this letter, then say the next one.';
const NO_COMPOSER = 'The composer couldn’t be opened.';
const BUG = 'something went wrong';
const UNREADABLE = 'Tavren’s answer could not be read.';

/** What is written for a mailbox in the cloud lies in no folder until it is sent. */
const keptWords = ({ unsaved }: DraftMode) =>
  `Your letter ${unsaved ? 'is kept on this device until you send it' : 'lies in Drafts'}. Nothing was sent.`;

const broken = (): Result<never> => ({ ok: false, error: { kind: 'upstream', message: 'Tavren doesn’t answer.' } });

export function createVoiceTurn(ports: VoicePorts) {
  const { snapshot, subscribe, set } = createStore<MicState>({ phase: 'idle' });
  let recording: Recording | undefined;
  /** The key or the click that let the button go: a letter that was asked for by it may have the cursor. */
  let claim: FocusClaim | undefined;
  let letter: { accountId: AccountId; draftId: string; draft: SpokenLetter } | undefined;
  /** Of that letter. One that has failed can be tried again. */
  let saving: Promise<PutInDraftsResult> | undefined;
  /** Has the last recording understood once more. */
  let again: (() => Promise<void>) | undefined;
  /** Another one each time that somebody begins to speak: what comes for an earlier one is dropped. */
  let turn = {};
  let hasLeft = false;

  async function listen(onBegun: () => void): Promise<Heard> {
    const own = ports.record(onBegun);
    recording = own;
    const heard = await own.heard;
    recording = undefined;
    return heard;
  }

  async function transcribe({ connector }: Speaker, audio: string): Promise<Result<string>> {
    const answer = await connector.voiceTranscribe({ audio }).catch(broken);
    return answer.ok ? { ok: true, value: answer.value.transcript.trim() } : answer;
  }

  // ------------------------------------------------------------------------------ a letter

  async function speak(speaker: Speaker): Promise<void> {
    const own = (turn = {});
    again = undefined;
    const heard = await listen(() => {
      if (turn === own) set({ phase: 'listening' });
    });
    if (turn !== own) return;
    if (!heard.ok) {
      const isShort = heard.reason === 'too_short';
      return set(isShort ? { phase: 'idle', note: HOLD_LONGER } : { phase: 'error', message: heard.message });
    }
    again = () => understand(speaker, heard.audio);
    await again();
  }

  async function understand(speaker: Speaker, audio: string): Promise<void> {
    const own = (turn = {});
    set({ phase: 'transcribing' });
    const timer = setTimeout(() => {
      const state = snapshot();
      if (turn === own && state.phase === 'transcribing') set({ ...state, isLong: true });
    }, LONG_MS);
    await write(speaker, await transcribe(speaker, audio), () => turn !== own);
    clearTimeout(timer);
  }

  async function write(speaker: Speaker, said: Result<string>, isOver: () => boolean): Promise<void> {
    const { accountId, connector } = speaker;
    if (isOver()) return;
    if (!said.ok) {
      const message = `${assistantFailureText(said.error)} Nothing was saved.`;
      return hasLeft ? ports.tell(message) : set({ phase: 'error', message, isKept: true });
    }
    again = undefined;
    const words = said.value;
    if (!isFilledText(words)) return set({ phase: 'idle', note: NOT_UNDERSTOOD });
    letter = { accountId, draftId: newVoiceDraftId(), draft: letterOfWords(words) };
    saving = undefined;
    if (hasLeft) return keepRest();
    const state = snapshot();
    if (state.phase === 'transcribing' && state.isLong) return keepWords(words);
    set({ phase: 'transcribing', words });

    const written = await connector.draftCompose({ account: { accountId }, intent: words }).catch(broken);
    if (isOver()) return;
    const draft = written.ok ? letterIn(written.value) : undefined;
    if (!draft) return keepWords(words, written.ok ? UNREADABLE : assistantFailureText(written.error));
    letter = { ...letter, draft };
    saving = undefined;
    set({ phase: 'confirming', words });
    // Whatever the user decides, and whether they still can.
    void save();
  }

  /** Nobody has written a letter of them, or not in time. */
  async function keepWords(words: string, reason?: string): Promise<void> {
    const own = (turn = {});
    const saved = await save();
    if (turn !== own) return;
    if (!saved.ok) return set({ phase: 'confirming', words, problem: saved.problem });
    const why = reason ? ` Only your own words are in it: ${reason}` : '';
    set({ phase: 'draft_fallback', note: keptWords(saved.mode) + why });
    ports.onDraftSaved();
  }

  /** Nobody will decide any more. */
  async function keepRest(): Promise<void> {
    const saved = await save();
    ports.tell(saved.ok ? keptWords(saved.mode) : saved.problem);
  }

  async function save(): Promise<{ ok: true; mode: DraftMode } | { ok: false; problem: string }> {
    const mode = letter && voiceComposerMode(letter);
    // Whatever happens, the words stay on the screen.
    if (mode)
      saving ??= ports.putInDrafts(mode).catch((error: unknown) => ({ ok: false, reason: shownFailure(error, BUG) }));
    const answer = (await saving) ?? { ok: false, reason: 'it has no mailbox' };
    if (answer.ok) return answer;
    saving = undefined;
    return { ok: false, problem: `Your letter is not saved yet: ${answer.reason}. Nothing was sent.` };
  }

  // ------------------------------------------------------------------------------ what becomes of it

  /** Undefined when it could not be saved, and the user still has to decide. */
  async function saveDecided(): Promise<DraftMode | undefined> {
    const { words } = snapshot() as MicState & { phase: 'confirming' };
    set({ phase: 'confirming', words, isBusy: true });
    const saved = await save();
    if (saved.ok) return saved.mode;
    set({ phase: 'confirming', words, problem: saved.problem });
    return undefined;
  }

  const isAsked = () => {
    const state = snapshot();
    return state.phase === 'confirming' && !state.isBusy;
  };

  async function confirm(by?: FocusClaim): Promise<void> {
    if (!isAsked()) return;
    const claimed = by ?? ports.typedAhead.await();
    const mode = await saveDecided();
    const isTaken = mode !== undefined && ports.openLetter(mode, claimed);
    if (!isTaken) ports.typedAhead.refuse();
    if (!mode) return;
    set(isTaken ? { phase: 'composer' } : { phase: 'error', message: `${NO_COMPOSER} ${keptWords(mode)}` });
  }

  async function decline(): Promise<void> {
    const mode = isAsked() && (await saveDecided());
    if (!mode) return;
    set({ phase: 'idle', note: keptWords(mode) });
    ports.onDraftSaved();
  }

  async function hearAnswer(speaker: Speaker): Promise<void> {
    const { words } = snapshot() as MicState & { phase: 'confirming' };
    const show = (more: object) => {
      if (isAsked()) set({ phase: 'confirming', words, ...more });
    };
    const heard = await listen(() => show({ answer: 'listening' }));
    if (!heard.ok) return show({ problem: heard.reason === 'too_short' ? HOLD_LONGER : heard.message });
    show({ answer: 'transcribing' });
    const said = await transcribe(speaker, heard.audio);
    show(said.ok ? {} : { problem: assistantFailureText(said.error) });
    if (said.ok) await spoken(said.value);
  }

  /** What somebody says while they are asked. */
  async function spoken(answer: string): Promise<void> {
    const meaning = meaningOf(answer);
    if (meaning === 'yes') await confirm(claim ?? claimFocus());
    else if (meaning === 'no') await decline();
    else if (answer !== '' && isAsked()) {
      const { words } = snapshot() as MicState & { phase: 'confirming' };
      set({ phase: 'confirming', words, problem: `“${answer}” is neither yes nor no. ${DECIDE_FIRST}` });
    }
  }

  return {
    snapshot,
    subscribe,
    confirm: () => confirm(),
    decline,
    spoken,

    /** The button is held down from now on. */
    async press(speaker: Speaker): Promise<void> {
      if (recording) return;
      const { phase } = snapshot();
      if (isAsked()) await hearAnswer(speaker);
      else if (phase !== 'transcribing' && phase !== 'confirming') await speak(speaker);
    },

    release(): void {
      if (recording) claim = claimFocus();
      recording?.stop();
    },

    /** Goes on from what was told: tries again, or waits no longer. */
    async reset(): Promise<void> {
      const state = snapshot();
      if (state.phase === 'confirming') return;
      if (state.phase === 'error' && again) return again();
      turn = {};
      if (state.phase === 'transcribing' && state.words) return keepWords(state.words);
      set({ phase: 'idle', ...(state.phase === 'transcribing' && { note: NOT_UNDERSTOOD }) });
    },

    /** The window is about to go, and nobody will decide any more. */
    async saveRest(): Promise<void> {
      if (letter) await save();
    },

    /** The view goes. */
    leave(): void {
      const { phase, words } = { words: undefined, ...snapshot() };
      hasLeft = true;
      recording?.stop();
      // What was said and is not understood yet is kept as soon as it is.
      if (phase === 'transcribing' && words === undefined) return;
      turn = {};
      if (phase === 'transcribing' || phase === 'confirming') void keepRest();
    },
  };
}
