// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { ConfirmIntentRequest } from '../../../../bridge/sending.ts';
import { disconnectedConnector, type TavrenConnector } from '../../../connector/connector.ts';
import { LAST_SAVE_EVENT } from '../../../shared/compose/lastSave.ts';
import { assistantOfPage } from '../../assistant/aiConnector.ts';
import type { DraftMode } from '../../composer/draft.ts';
import { putInDrafts } from '../../composer/putInDrafts.ts';
import { accountOf, createTestPost, factsOf, type TestPost } from '../../composer/testPost.ts';
import { NO_CLAIM } from '../../focus.ts';
import { MicPill, type MicPillProps } from './MicPill.tsx';
import { recordVoice, toBase64, type Heard } from './microphone.ts';
import { letterIn, newVoiceDraftId, voiceComposerMode } from './spokenLetter.ts';
import { VoiceSendGate } from './voiceSendGate.ts';
import type { VoicePorts } from './voiceTurn.ts';

const FACTS = factsOf(accountOf('ann', 'ann@home.example'), accountOf('platform:7', 'ann@cloud.example'));
/**
 * With a default signature set, the first test can see that a spoken letter is signed when it is
 * put in Drafts.
 */
const SIGNED = {
  ...FACTS,
  signatures: { ...FACTS.signatures, default: { html: '<b>Ann Berg</b>', text: 'Ann Berg' } },
};

let post: TestPost;
/** What a composer opened, with the drafts that lay in the mailbox at that moment. */
let opened: { mode: DraftMode; drafts: unknown[] }[];
let hasComposer: boolean;
/**
 * Counts `onDraftSaved`, which a voice turn calls after a fallback draft or a no, but not when the
 * composer opens.
 */
let savedCalls: number;
/**
 * Notes given through `tell`, which a voice turn uses once the view has gone and can show nothing
 * itself.
 */
let told: string[];
let heard: Heard;
/**
 * The request is typed `never` so that a handler with any parameter type can be put in.
 */
let said: Partial<Record<'voiceTranscribe' | 'draftCompose', (request: never) => unknown>>;

const ok = (value: unknown) => ({ ok: true, value });
const letter = (bodyHtml: string) => ok({ draft: { to: ['ravi@boats.example'], subject: 'Early boat', bodyHtml } });

beforeEach(() => {
  // The clock is fake before anything renders, so the eight-second limit of a turn passes only
  // when a test moves it.
  vi.useFakeTimers();
  post = createTestPost();
  opened = [];
  told = [];
  [hasComposer, savedCalls] = [true, 0];
  heard = { ok: true, audio: 'AQID' };
  // A new object for each test: the table of outcomes writes into it with `Object.assign`, and
  // that must not reach the next test.
  said = {
    voiceTranscribe: () => ok({ transcript: 'Tell Ravi yes' }),
    draftCompose: () => letter('<p>Yes, Ravi.</p>'),
  };
  // This store belongs to the whole page, so the state without a cloud that one test sets is
  // undone here.
  assistantOfPage.set({ entitlements: [], hasCloud: true, isKnown: true });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const connector = {
  ...disconnectedConnector(),
  // Looks the handler up at each call, so replacing it in `said` works after rendering. Being
  // async, it also turns a thrown error into a rejection.
  voiceTranscribe: async (request: never) => said.voiceTranscribe!(request),
  draftCompose: async (request: never) => said.draftCompose!(request),
} as TavrenConnector;

const ports: Omit<VoicePorts, 'onDraftSaved'> = {
  tell: (note) => told.push(note),
  // Reports the beginning at once, but resolves only after `stop`, and reads `heard` at that
  // moment rather than when the recording began.
  record(onBegun) {
    const { promise, resolve } = Promise.withResolvers<void>();
    onBegun();
    return { stop: resolve, heard: promise.then(() => heard) };
  },
  typedAhead: { await: () => NO_CLAIM, refuse: () => {} },
  // The real `putInDrafts` runs here over the test mailbox, so signatures and refusals take their
  // usual way; only the cleaning of HTML is left out.
  putInDrafts: (mode) => putInDrafts(mode, { ...post.portsOf('voice', () => {}), sanitize: (html) => html }, SIGNED),
  // Notes the drafts at the moment of opening, which proves that the save came first. Returning
  // false takes the turn to its error about the composer.
  openLetter(mode) {
    if (hasComposer) opened.push({ mode, drafts: post.draftsIn(mode.accountId) });
    return hasComposer;
  },
};

const show = (props: Partial<MicPillProps> = {}) =>
  render(<MicPill connector={connector} accountId="ann" onDraftSaved={() => savedCalls++} ports={ports} {...props} />);
/**
 * Even with 0 ms this lets waiting promises run, and `act` has React apply what they changed.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const click = async (name: string) => {
  fireEvent.click(screen.getByRole('button', { name }));
  await pass(200);
};
const words = () => document.body.textContent;

/**
 * Holds on to the button it found first, because its text changes to “Listening…” while the key is
 * down. The name to look for differs while a letter waits for an answer.
 */
async function speak(name = 'Hold to talk'): Promise<void> {
  const button = screen.getByRole('button', { name });
  fireEvent.keyDown(button, { key: ' ' });
  await pass(0);
  assert.equal(button.textContent, 'Listening…');
  fireEvent.keyUp(button, { key: ' ' });
  await pass(200);
}

test('a letter lies in Drafts before the composer is asked for it, each under an id of its own', async () => {
  show();
  // Two turns in one view: the second letter must lie beside the first, not replace it.
  for (const drafts of [['Early boat'], ['Early boat', 'Early boat']]) {
    await speak();
    assert.match(screen.getByRole('group', { name: 'Review before sending' }).textContent, /Tell Ravi yes/);
    // A program that ends now takes no words along.
    assert.deepEqual(post.draftsIn('ann'), drafts);
    await click('Review in composer');
    assert.deepEqual(opened.at(-1)?.drafts, drafts);
    assert.match(words(), /Opened in composer\. Nothing has been sent/);
    await click('OK');
  }
  const [first, second] = opened.map(({ mode }) => mode);
  // A random UUID has 36 characters, so at least 30 must follow the prefix.
  assert.match(first!.draftId, /^voice-draft-.{30}/);
  assert.notEqual(first!.draftId, second!.draftId);
  assert.match(first!.seed.bodyHtml, /^<p>Yes, Ravi\.<\/p><div class="tn-signature"><b>Ann Berg/);
  assert.equal(first!.accountId, 'ann');
  // One save task for each letter, although `save` runs twice: once when the letter is shown and
  // again on the yes. The second run shares the promise in `saving`.
  assert.deepEqual([post.questions, post.tasks], [[], ['save_draft', 'save_draft']]);
});

const failure = (message: string) => ({ ok: false, error: { kind: 'upstream', message } });
/**
 * A rejection, unlike `failure`, is no result at all; the turn has to catch it and make one.
 */
const refuse = () => Promise.reject(new Error('gone'));

/**
 * Where `drafts` is left out nothing may be saved, and where `said` or `heard` is left out the
 * usual answer from `beforeEach` stays.
 */
const outcomes: { name: string; said?: typeof said; heard?: Heard; shows: RegExp; drafts?: string[] }[] = [
  {
    name: 'saves nothing where nothing was understood',
    said: { voiceTranscribe: () => ok({ transcript: '  ' }) },
    shows: /Nothing was understood, so nothing was saved\..*Hold to talk/,
  },
  {
    name: 'keeps the words themselves where nobody writes the letter',
    said: { draftCompose: () => failure('No pen.') },
    shows: /Saved as draft\. Your letter lies in Drafts\..*your own words are in it: No pen\./,
    drafts: ['Tell Ravi yes'],
  },
  {
    name: 'takes no empty letter for one',
    said: { draftCompose: () => letter('<p><img src="https://spy.example/a"> </p>') },
    shows: /Saved as draft\..*answer could not be read/,
    drafts: ['Tell Ravi yes'],
  },
  {
    name: 'says why nobody listened',
    said: { voiceTranscribe: () => failure('Tavren can’t be reached.') },
    shows: /Something went wrong\..*Tavren can’t be reached\. Nothing was saved/,
  },
  { name: 'survives a connector that breaks', said: { voiceTranscribe: refuse }, shows: /Something went wrong/ },
  {
    name: 'tells of a missing microphone',
    heard: { ok: false, reason: 'failed', message: 'No microphone was found.' },
    shows: /Something went wrong\. No microphone was found\..*Hold to talk/,
  },
  {
    name: 'explains itself to who only clicks',
    heard: { ok: false, reason: 'too_short' },
    shows: /Hold the button down while you speak/,
  },
];
for (const { name, said: answers, heard: sound, shows, drafts = [] } of outcomes) {
  test(name, async () => {
    Object.assign(said, answers);
    heard = sound ?? heard;
    show();
    await speak();
    assert.match(words(), shows);
    // None of these opens a composer, and `onDraftSaved` is called once for each draft, so its
    // count equals the length of the list.
    assert.deepEqual([post.draftsIn('ann'), savedCalls, opened], [drafts, drafts.length, []]);
  });
}

test('who has waited for long gets a draft and no question, and need not wait', async () => {
  // Stays open until the test resolves it, so the understanding can outlast the eight seconds.
  const late = Promise.withResolvers<object>();
  said.voiceTranscribe = () => late.promise;
  show();
  await speak();
  await pass(8000);
  assert.match(words(), /longer than usual/);
  // The words come after the limit, so they are saved as they are and no model is asked for a
  // letter.
  late.resolve(ok({ transcript: 'Tell Ravi late' }));
  await pass(200);
  assert.match(words(), /Saved as draft/);
  await click('OK');

  said.voiceTranscribe = () => ok({ transcript: 'Tell Ravi soon' });
  // Never settles: the words are understood here, but the letter would be waited for without end.
  // Giving up saves the words under a new turn.
  said.draftCompose = () => new Promise(() => {});
  await speak();
  await pass(8000);
  await click('Don’t wait');
  assert.match(words(), /Saved as draft/);
  assert.deepEqual(post.draftsIn('ann'), ['Tell Ravi late', 'Tell Ravi soon']);
});

test('a letter that can’t be saved stays with its words, and neither yes nor no loses it', async () => {
  post.refusals = { save: 'the mailbox is full' };
  show();
  await speak();
  // A failed save leads back to the same question, so the second button is still there. The failed
  // promise is dropped each time, and each click therefore tries again.
  for (const button of ['Review in composer', 'No — hold it']) {
    await click(button);
    assert.match(screen.getByRole('alert').textContent, /not saved yet: the mailbox is full/);
    assert.match(words(), /Tell Ravi yes/);
  }
  assert.deepEqual([opened, savedCalls], [[], 0]);
  // The save works now but the composer does not, so the message has to say both that it failed to
  // open and where the letter lies.
  post.refusals = {};
  hasComposer = false;
  await click('Review in composer');
  assert.match(
    screen.getByRole('alert').textContent,
    /composer couldn’t be opened\. Your letter lies in Drafts\. Nothing was sent/,
  );
  // The refused attempts left nothing behind, and the one that worked made a single draft.
  assert.deepEqual(post.draftsIn('ann'), ['Early boat']);
});

test('what was said need not be said twice when the cloud was away', async () => {
  const heardBy: unknown[] = [];
  // The comma expression notes the request and then returns the answer.
  said.voiceTranscribe = (request) => (heardBy.push(request), failure('Tavren can’t be reached.'));
  show();
  await speak();
  said.voiceTranscribe = (request) => (heardBy.push(request), ok({ transcript: 'Tell Ravi' }));
  await click('Try again');
  assert.match(words(), /Confirm before I send/);
  // The second request carries the same audio: the turn keeps the recording until it has been
  // understood.
  assert.deepEqual(heardBy, [{ audio: 'AQID' }, { audio: 'AQID' }]);
});

/**
 * For “No, don’t send it yet” the text becomes “no, do not send it yet”; the negated part shrinks
 * to “not”, so “send it” no longer counts as a yes and the “no” decides. In “um maybe later” the
 * word “maybe” is unknown, which makes it neither.
 */
const answers = [
  { answer: 'yes go ahead', meaning: 'yes', shows: /Opened in composer/ },
  { answer: 'Yes, of course. I’d like to review it.', meaning: 'yes', shows: /Opened in composer/ },
  { answer: 'No, I’ll do it later.', meaning: 'no', shows: /lies in Drafts/ },
  { answer: 'No, thanks.', meaning: 'no', shows: /lies in Drafts\. Nothing was sent\..*Hold to talk/ },
  { answer: 'No, don’t send it yet', meaning: 'no', shows: /lies in Drafts/ },
  { answer: 'um maybe later', meaning: 'neither', shows: /Confirm before I send/ },
  {
    answer: 'Write to Bo that I am not coming',
    meaning: 'neither',
    shows: /“Write to Bo that I am not coming” is neither/,
  },
  { answer: 'Ask Anna whether she is sure', meaning: 'neither', shows: /“Ask Anna whether she is sure” is neither/ },
  { answer: 'yes, no, wait', meaning: 'neither', shows: /Confirm before I send/ },
];
for (const { answer, meaning, shows } of answers) {
  test(`“${answer}” means ${meaning}`, async () => {
    show();
    await speak();
    // Changed only after the first turn, so the first recording makes the letter and the second
    // one answers the question about it.
    said.voiceTranscribe = () => ok({ transcript: answer });
    await speak('Hold to answer');
    assert.match(words(), shows);
    // A yes opens the composer once, a no reports one saved draft, and anything else does neither.
    assert.deepEqual([opened.length, savedCalls], [Number(meaning === 'yes'), Number(meaning === 'no')]);
  });
}

test('nobody decides before the window or the rail goes: the letter is saved', async () => {
  const { unmount } = show();
  await speak();
  const work: Promise<void>[] = [];
  // The event carries a function, and whoever has something to save hands it a promise; here these
  // are collected and awaited.
  window.dispatchEvent(new CustomEvent(LAST_SAVE_EVENT, { detail: (one: Promise<void>) => work.push(one) }));
  await pass(200);
  await Promise.all(work);
  assert.deepEqual(post.draftsIn('ann'), ['Early boat']);
  // The window has stayed after all.
  await click('Review in composer');
  await speak();
  // The second letter is still waiting for an answer when the view goes. It is kept, and not saved
  // a second time.
  unmount();
  await pass(200);
  assert.deepEqual(post.draftsIn('ann'), ['Early boat', 'Early boat']);
});

test('what is only being understood when the rail goes is kept too, and told', async () => {
  const late = Promise.withResolvers<object>();
  said.voiceTranscribe = () => late.promise;
  const { unmount } = show();
  await speak();
  unmount();
  // The words arrive after the view has gone. The turn was not ended, so they are saved without
  // asking for a letter, and `tell` brings the news.
  late.resolve(ok({ transcript: 'Tell Ravi late' }));
  await pass(200);
  assert.deepEqual(
    [post.draftsIn('ann'), told],
    [['Tell Ravi late'], ['Your letter lies in Drafts. Nothing was sent.']],
  );
});

test('a letter for a mailbox in the cloud waits on this computer, and opens as one that does', async () => {
  show({ accountId: 'platform:7' });
  await speak();
  await click('No — hold it');
  assert.match(words(), /is kept on this device until you send it/);
  await speak();
  await click('Review in composer');
  // Only the second letter was opened; the first was held back, so this is the first entry.
  const { mode } = opened[0]!;
  assert.equal(post.kept.get(mode.draftId)?.subject, 'Early boat');
  // No mailbox task ran, and the mode is marked `unsaved`, which is also what changes the wording
  // of the note.
  assert.deepEqual([mode.unsaved?.serverSavedAt, post.tasks], [0, []]);
});

test('without a mailbox or the cloud nobody is asked to speak', () => {
  const { rerender } = show({ accountId: undefined });
  assert.match(words(), /needs a connected mail account/);
  // The account comes back with the next render, so the missing cloud is the only reason left not
  // to offer the button.
  act(() => assistantOfPage.set({ entitlements: [], hasCloud: false, isKnown: true }));
  rerender(<MicPill connector={connector} accountId="ann" ports={ports} />);
  assert.match(words(), /needs the Tavren cloud/);
  assert.equal(screen.queryByRole('button'), null);
});

// ------------------------------------------------------------------------------- the microphone

/** Records the bytes 1 to 8 from as many tracks as were asked for. */
function installMicrophone(getStream?: () => Promise<never>) {
  // Handed back to the test, which reads from it whether each track has been stopped.
  const tracks: { isOn: boolean; stop(): void }[] = [];
  class Recorder extends EventTarget {
    state = 'inactive';
    start = () => void (this.state = 'recording');
    stop() {
      this.state = 'inactive';
      const data = new Blob([Uint8Array.of(1, 2, 3, 4, 5, 6, 7, 8)]);
      // The data goes out before the `stop` event, as a browser does it, so a listener for `stop`
      // can count on having the bytes.
      this.dispatchEvent(Object.assign(new Event('dataavailable'), { data }));
      this.dispatchEvent(new Event('stop'));
    }
  }
  const getUserMedia = async () => {
    const track = { isOn: true, stop: () => void (track.isOn = false) };
    tracks.push(track);
    return { getTracks: () => [track] };
  };
  vi.stubGlobal('MediaRecorder', Recorder);
  // `configurable` lets a later call in the same test define the property again; without it that
  // would throw.
  Object.defineProperty(navigator, 'mediaDevices', {
    configurable: true,
    value: { getUserMedia: getStream ?? getUserMedia },
  });
  return tracks;
}

const endings: [how: string, end: (button: HTMLElement) => void][] = [
  ['the key is let go', (button) => fireEvent.keyUp(button, { key: ' ' })],
  ['the focus goes elsewhere', (button) => fireEvent.blur(button)],
  ['the window loses the keyboard', () => fireEvent.blur(window)],
  ['the pointer is lost', (button) => fireEvent.lostPointerCapture(button)],
  ['the rail goes', () => cleanup()],
];
for (const [how, end] of endings) {
  test(`the microphone is off as soon as ${how}`, async () => {
    const tracks = installMicrophone();
    // Stays empty if no recording is ever sent to be understood.
    let audio = '';
    said.voiceTranscribe = (request: { audio: string }) => {
      ({ audio } = request);
      return ok({ transcript: '' });
    };
    // Puts the real recorder in place of the resolved promise used elsewhere.
    show({ ports: { ...ports, record: recordVoice } });
    const button = screen.getByRole('button');
    fireEvent.keyDown(button, { key: ' ' });
    await pass(1000);
    assert.deepEqual([button.textContent, tracks.map(({ isOn }) => isOn)], ['Listening…', [true]]);
    end(button);
    await pass(100);
    // Eight bytes make twelve base64 characters with one “=” at the end. When the rail goes while
    // listening, the turn is ended first, so the audio is never sent, but the track is off all the
    // same.
    assert.deepEqual([audio, tracks.map(({ isOn }) => isOn)], [how === 'the rail goes' ? '' : 'AQIDBAUGBwg=', [false]]);
  });
}

test('a microphone that comes only after the button was let go is turned off at once', async () => {
  const tracks = installMicrophone();
  // `stop` runs before the stream has arrived, so the callback for a begun recording must not be
  // called.
  const { stop, heard: sound } = recordVoice(() => assert.fail('it was not to listen'));
  stop();
  assert.deepEqual(await sound, { ok: false, reason: 'too_short' });
  assert.deepEqual(
    tracks.map(({ isOn }) => isOn),
    [false],
  );
  installMicrophone(() => Promise.reject(new DOMException('', 'NotAllowedError')));
  assert.match(JSON.stringify(await recordVoice(() => {}).heard), /may not use the microphone/);
  assert.equal(toBase64(new Uint8Array()), '');
});

// ------------------------------------------------------------------------------- letters and tokens

test('a model’s letter is cleaned like a stranger’s, and opens only under a voice draft’s id', () => {
  const written = {
    draft: {
      to: ['a@b.example', 7],
      bodyHtml: '<p onclick="x()">Hi<img src="https://spy.example"></p><script>x()</script>',
    },
  };
  const draft = letterIn(written)!;
  // The number among the recipients is dropped, a missing subject becomes empty, and the handler,
  // the picture and the script are gone from the body.
  assert.deepEqual(draft, { to: ['a@b.example'], subject: '', bodyHtml: '<p>Hi</p>' });
  const draftId = newVoiceDraftId();
  assert.equal(voiceComposerMode({ accountId: ' ', draftId, draft }), null);
  assert.equal(voiceComposerMode({ accountId: 'ann', draftId: 'not a draft id', draft }), null);
  assert.equal(voiceComposerMode({ accountId: 'ann', draftId, draft })?.draftId, draftId);
});

test('one presented letter gives one token at most, and only after a yes', async () => {
  const asked: ConfirmIntentRequest[] = [];
  // Replaced further down to let the bridge refuse or break; the gate has to give null for both.
  let answer: () => Promise<never> | object = () => ({ ok: true, token: 'yes' });
  const gate = new VoiceSendGate({
    async confirmIntent(request) {
      asked.push(request);
      return (await answer()) as never;
    },
  });
  // The inner `operationId` differs on purpose: the gate spreads `send` first and sets its own id
  // last, so the bridge must be asked about “o”.
  const context = {
    operationId: 'o',
    send: { rail: 'platform', source: 'voice', operationId: 'other', send: {} },
  } as const;
  assert.equal(await gate.confirmYes(), null);
  gate.present(context);
  assert.ok(gate.hasPendingPreview);
  // The first call takes the presented letter away before it waits for anything, so the second
  // finds none although both began together.
  const both = await Promise.all([gate.confirmYes(), gate.confirmYes()]);
  assert.deepEqual(both, [{ token: 'yes', operationId: 'o' }, null]);
  gate.present(context);
  gate.reject();
  assert.equal(await gate.confirmYes(), null);
  for (const refusal of [() => ({ ok: false, reason: 'user_cancelled' }), refuse]) {
    answer = refusal;
    gate.present(context);
    assert.equal(await gate.confirmYes(), null);
  }
  // Three questions reached the bridge: one from the double call and one for each refusal.
  // Confirming with nothing presented, or after `reject`, asked nothing.
  assert.deepEqual(
    asked.map((request) => 'operationId' in request && request.operationId),
    ['o', 'o', 'o'],
  );
});
