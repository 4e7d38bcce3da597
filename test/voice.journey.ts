/** A sentence is spoken into the microphone, and a letter of it opens in the composer. */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { connectImap } from '../engine/server/imapClient.ts';
import type { Application } from '../tools/application.ts';
import { NORA, startAssistantScene, type AssistantScene } from '../tools/assistantScene.ts';
import { accountOn } from '../tools/sampleMailbox.ts';
import { until } from '../tools/until.ts';

/**
 * Serves three times: as the speech in the sound file, as the transcript the cloud returns, and as
 * text that the prompt must contain.
 */
const WORDS = 'Tell Ravi that he has the early boat on the 17th.';
const BUTTON = '.voice-hold > button';

let folder: string;
let scene: AssistantScene;
let application: Application;

/** A browser whose microphone hears the sentence over and over. */
function browserThatHears(words: string): string {
  const [sound, browser] = [join(folder, 'words.wav'), join(folder, 'browser')];
  execFileSync('espeak-ng', ['-w', sound, words]);
  // The browser then plays the file as its microphone. The quotes keep a path with spaces together
  // in the script, and "$@" passes on the switches that the application adds.
  const switches = `--use-fake-device-for-media-stream "--use-file-for-fake-audio-capture=${sound}"`;
  const program = process.env['CHROMIUM'] ?? 'chromium';
  writeFileSync(browser, `#!/bin/sh\nexec "${program}" ${switches} "$@"\n`, { mode: 0o700 });
  return browser;
}

/**
 * Lists the subjects in a folder over a connection of its own. A given letter is appended before
 * the folder is opened, so it is among those listed.
 */
async function inFolder(path: string, letter?: string): Promise<string[]> {
  const client = await connectImap(accountOn(scene.server, NORA));
  try {
    if (letter) await client.append(path, letter, ['\\Seen']);
    await client.mailboxOpen(path);
    const subjects: string[] = [];
    for await (const { envelope } of client.fetch('1:*', { envelope: true })) subjects.push(envelope?.subject ?? '');
    return subjects;
  } finally {
    await client.logout();
  }
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'voice-journey-'));
  const userData = join(folder, 'profile');
  mkdirSync(userData);
  const bounds = { x: 0, y: 0, width: 960, height: 600 };
  // A fixed, low window gives the check of the last typed line the same conditions in each run.
  writeFileSync(join(userData, 'tavren-mail-appearance.json'), JSON.stringify({ 'window.bounds': bounds }));
  scene = await startAssistantScene({ userData, among: { env: { CHROMIUM: browserThatHears(WORDS) } } });
  const style = `From: ${NORA.name} <${NORA.email}>\r\nTo: bo@two.example\r\nSubject: Ropes`;
  // Stored before the mailbox is connected, as the sample of how Nora writes. Its "Ahoy Bo" must
  // turn up in the prompt later.
  await inFolder('Sent', `${style}\r\n\r\nAhoy Bo, the ropes lie on the pier. Fair winds, Nora\r\n`);
  await scene.connectMailbox();
  await scene.connectClaude();
  // The test depends on this: there the cloud fails draft/compose, and Claude is expected to be
  // asked instead.
  await scene.application.evaluate('tavren.settings.set({ aiLocalFallback: true })');
  // Without a delay for undoing, the letter can leave as soon as Send is answered.
  await scene.application.evaluate(`localStorage.setItem('tavren.compose.preferences', '{"undoSendDelayMs":0}')`);
  await scene.signIn();
  ({ application } = scene);
});
afterAll(async () => {
  await scene?.close();
  rmSync(folder, { recursive: true, force: true });
});

test('what was spoken opens as a draft in the user’s tone, and leaves only through its review', async () => {
  const { cloud, claude, server } = scene;
  let audio = '';
  // Keeps the recording for the loudness check and answers with fixed words, so the test does not
  // depend on how well speech is recognised.
  cloud.capabilities.says['voice/transcribe'] = (request: { audio: string }) => {
    ({ audio } = request);
    return { transcript: WORDS };
  };
  cloud.capabilities.says['draft/compose'] = { error: { kind: 'upstream', message: 'no pen' } };
  claude.says(
    /professional e-mail/,
    '{"subject":"Early boat","bodyHtml":"<p>Ahoy Ravi, the early boat is yours.</p>"}',
  );

  await application.press('Ctrl+J');
  await application.untilShown('Hold to talk');
  // A busy machine opens the microphone late, and what is said before is not heard.
  const hasSpoken = `(globalThis.heardSinceMs ??= document.body.innerText.includes('Listening…')
    ? performance.now() : undefined) < performance.now() - 2500`;
  await application.act({ do: 'hold', selector: BUTTON, until: hasSpoken });
  await application.untilShown('Nothing sends from here.');
  // The browser itself reads what was sent, and hears somebody speak.
  const loudness = await application.evaluate<number>(`(async () => {
    const bytes = Uint8Array.from(atob('${audio}'), (sign) => sign.charCodeAt(0));
    const sound = await new OfflineAudioContext(1, 1, 48000).decodeAudioData(bytes.buffer);
    return sound.duration > 2 && sound.getChannelData(0).reduce((most, value) => Math.max(most, Math.abs(value)), 0);
  })()`);
  // The page gives false for a sound of two seconds or less and otherwise its highest amplitude.
  // As false > 0.1 is false too, a recording that is too short fails just like a silent one.
  assert.ok(loudness > 0.1, `heard ${loudness}`);
  // The latest prompt must join what was spoken with the earlier letter from Sent, which is where
  // the tone comes from.
  const { prompt } = claude.asked.at(-1)!;
  assert.ok(prompt.includes(WORDS) && prompt.includes('Ahoy Bo'), prompt);

  await application.goTo('Review in composer');
  await application.press('Enter');
  await application.untilFocusOn('To');
  assert.match(await application.text(), /the early boat is yours/);
  // Saving takes a while, so this polls the server's folder. The draft must be there while nothing
  // has been sent.
  await until('the draft is on the server', async () => (await inFolder('Drafts')).includes('Early boat'));
  assert.equal(server.sent.length, 0);

  await application.act({ do: 'type', text: 'ravi@boats.example' });
  await application.goTo('Message body');
  // Seven new lines move the end of the letter down, so that the name typed next tests whether the
  // composer follows the caret.
  await application.press('Control+End', ...Array<string>(7).fill('Enter'));
  await application.act({ do: 'type', text: 'Nora' });
  // Asks which element lies one pixel above the lower edge of the caret's line. Outside the window
  // there is none, and under a bar it is another one; either way the result is false.
  const isLineInSight = `(() => {
    const { left, bottom } = getSelection().getRangeAt(0).getBoundingClientRect();
    return document.elementFromPoint(left, bottom - 1)?.closest('[aria-label="Message body"]') != null;
  })()`;
  assert.ok(await application.evaluate(isLineInSight));
  // The question must name recipient and subject, and [^]* lets the match cross line breaks. Until
  // it is answered the server must have received nothing.
  assert.match(await application.askToSend(), /To: ravi@boats\.example[^]*Subject: Early boat/);
  assert.equal(server.sent.length, 0);
  await application.act({ do: 'answerDialog', button: 'Send' });
  await until('it has arrived', () => server.sent.length === 1);
});
