/** The assistant beside the mail: one signs in there, chats while the mail goes on, and finds the chat again. */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, test } from 'vitest';
import { connectImap } from '../engine/server/imapClient.ts';
import { type AssistantScene, NORA, startAssistantScene } from '../tools/assistantScene.ts';
import { accountOn } from '../tools/sampleMailbox.ts';

const INPUT = 'Ask Tavren';
let scene: AssistantScene;
let userData: string;
/** What lies on the disk of the chat. */
const files = () => readdirSync(join(userData, 'assistant-chat')).map((name) => join(userData, 'assistant-chat', name));

beforeAll(async () => {
  // The test makes the profile folder itself, so files() can look into it and it outlasts the
  // restart of the application.
  userData = mkdtempSync(join(tmpdir(), 'rail-journey-'));
  scene = await startAssistantScene({ userData });
  await scene.connectMailbox();
  for (const subject of ['Harbour', 'Oars', 'Ropes']) await scene.receive(subject, `All about ${subject}.`);
  await scene.application.untilShown('Ropes');
});
afterAll(async () => {
  await scene?.close();
  rmSync(userData, { recursive: true, force: true });
});

/**
 * Types into whatever has the focus, so the caller must have put it there. signIn uses the same to
 * submit the password.
 */
const ask = async (text: string) => {
  await scene.application.type(text);
  await scene.application.press('Enter');
};
/** Another mail program does. */
async function makeFolder(name: string): Promise<void> {
  // Works on the server directly, so the application has to learn of the folder from there.
  const client = await connectImap(accountOn(scene.server, NORA));
  await client.mailboxCreate(name);
  await client.logout();
}
const openRail = async () => {
  await scene.application.press('Ctrl+J');
  await scene.application.untilFocusOn(INPUT);
};

async function signIn(email: string, password: string): Promise<void> {
  const { application } = scene;
  await application.untilFocusOn('Email');
  await application.type(email);
  await application.goTo('Password');
  await ask(password);
  await application.untilFocusOn(INPUT);
}

test('whoever types while a reply comes, mail arrives and folders change, types into the chat and changes no mail', async () => {
  const { application, cloud } = scene;
  await application.press('Ctrl+J');
  await signIn('ann@tavren.example', 'correct horse');
  // Each array is one scripted turn. The first ends in a tool call, the second brings 60 pieces
  // with 20 ms before each, so at least 1.2 seconds of reply overlap with the typing below.
  cloud.chat.turns.push(
    ['Let me look.', { tool: 'mail_list_threads', args: { folder: 'inbox' } }],
    Array.from({ length: 60 }, (_, index) => [{ pauseMs: 20 }, `piece ${index} `]).flat(),
  );
  await ask('What is new?');
  // Each of these letters does something to the mail beside it.
  const words = 'each day archive # 3 mails juxed';
  let typed = '';
  for (const [index, letter] of words.split('').entries()) {
    await application.press(letter === ' ' ? 'Space' : letter);
    typed += letter;
    // Index 5 is the “d” of “day” and index 12 the “h” of “archive”, so the letter and the folder
    // both arrive in the middle of a word.
    if (index === 5) await scene.receive('Winch', 'A new one.');
    if (index === 12) await makeFolder('Tides');
    await sleep(30);
  }
  await application.untilShown('piece 59');
  await application.until(`document.querySelector('.chat').ariaBusy === 'false'`);
  // Compares the whole input, so a key that went to the mail list, or a redraw that emptied the
  // field, would show here.
  assert.equal(await application.evaluate('document.activeElement.value'), typed);
  // Nor does any key on one of its buttons.
  await application.goTo('Sign out', 'Shift+Tab');
  await application.press('e', '#', 'j', 'Escape');
  await application.untilShown('Winch');
  for (const subject of ['Harbour', 'Oars', 'Ropes']) await application.untilShown(subject);
});

test('the chat is there again after a restart, unreadable on the disk, and goes with the sign-out', async () => {
  // Read as latin1, any bytes give a string, so the search for the question's words also works on
  // encrypted content.
  assert.doesNotMatch(readFileSync(files()[0]!, 'latin1'), /What is/);
  await scene.application.quit();
  await scene.open();
  await scene.application.untilShown('Winch');
  await openRail();
  await scene.application.untilShown('What is new?');
  await scene.application.untilShown('piece 59');
  // Sixty paragraphs make the chat long enough to scroll; the wait below needs all of them, as 60
  // occurrences split the text into 61 parts.
  scene.cloud.chat.turns.push(['Ropes.\n\n'.repeat(60)]);
  await ask('What do we need?');
  await scene.application.until(`document.querySelector('.chat').innerText.split('Ropes.').length > 60`);
  // Whoever reads further up sees what they ask next.
  await scene.application.evaluate(`document.querySelector('.chat').scrollTop = -500`);
  await ask('Still there?');
  // Zero is the newest end of this list and older turns lie at negative positions, hence the -500
  // above. Asking has to bring the view back to zero.
  await scene.application.until(`document.querySelector('.chat').scrollTop === 0`);
  await scene.application.until(`document.querySelector('.chat-turns').lastElementChild.innerText === 'Still there?'`);

  await scene.application.goTo('Sign out', 'Shift+Tab');
  await scene.application.press('Enter');
  await scene.application.untilFocusOn('Email');
  // The folder itself remains, since listing a missing one would throw; it just has to be empty.
  assert.deepEqual(files(), []);
  await signIn('ann@tavren.example', 'correct horse');
  await scene.application.untilShown('Ask Tavren anything');
});

test('the erase of all mail takes the chat along, also the reply that is coming', async () => {
  const { application, cloud } = scene;
  // The pause holds the reply open after its first words, so the erase falls between the two
  // halves.
  cloud.chat.turns.push(['Bo wrote ', { pauseMs: 4000 }, 'about oars.']);
  await ask('Who wrote?');
  await application.untilShown('Bo wrote');
  const erased = application.evaluate<{ ok: boolean }>('tavren.settings.eraseLocalMailData()');
  await application.untilAsked(/Erase all mail data/);
  await application.act({ do: 'answerDialog', button: 'Erase' });
  assert.equal((await erased).ok, true);
  // As long as the pause in the reply. Without this wait the check would run before the second
  // half could have come, and would prove nothing about it.
  await sleep(4000);
  assert.doesNotMatch(await application.text(), /Who wrote|about oars/);
  assert.deepEqual(files(), []);
});
