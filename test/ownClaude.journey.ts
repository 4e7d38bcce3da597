/** Whoever has the assistant on their own Claude pays for each answer, and so gets only those that they did something for. */
import assert from 'node:assert/strict';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, test } from 'vitest';
import { type AssistantScene, NORA, startAssistantScene } from '../tools/assistantScene.ts';
import { until } from '../tools/until.ts';

/** Longer than it takes from the user's doing to the question. */
const QUIET_MS = 3000;

/**
 * Drives the application against a scripted Claude and checks when it is asked something. Both
 * letters are shown before Claude is connected, and the program is then opened again, so the first
 * test starts with the mail in place and an empty list of questions. Reading the questions also
 * takes them off `scene.claude.asked`, so a later check sees just what came since. The second test
 * goes on with the scene that the first one left.
 */
let scene: AssistantScene;

beforeAll(async () => {
  scene = await startAssistantScene();
  const { claude } = scene;
  claude.says(/hidden or open/, '{"risk":0,"reason":"Nothing."}');
  await scene.connectMailbox();
  for (const subject of ['Ropes', 'Oars']) await scene.receive(subject, `All about ${subject}.`);
  await scene.application.untilShown('Ropes');
  await scene.connectClaude();
  await scene.application.quit();
  await scene.open();
  claude.asked.length = 0;
});
afterAll(() => scene?.close());

const pointAt = (selector: string) => scene.application.act({ do: 'pointAt', selector });
/**
 * `splice(0)` hands over what was asked and empties the list in one go.
 */
const questions = () => scene.claude.asked.splice(0).map(({ prompt }) => prompt);
/**
 * Fails if more than one question had come by the time of the look, so a doubled call shows up
 * here. One that comes later is left for the next check.
 */
async function nextQuestion(): Promise<string> {
  await until('Claude is asked', () => scene.claude.asked.length > 0);
  const [question, ...others] = questions();
  assert.deepEqual(others, []);
  return question!;
}

async function receiveAnswer(id: number): Promise<void> {
  const headers = `From: Bo <bo@two.example>\nTo: ${NORA.email}\nSubject: Re: Oars\nDate: ${new Date().toUTCString()}`;
  const place = `Message-ID: <answer.${id}@two.example>\nIn-Reply-To: <Oars@two.example>\nContent-Type: text/html`;
  await scene.server.deliver('nora', `${headers}\n${place}\n\n<h1 style="color:navy">Answer ${id}</h1>\n`);
}

test('letters that come while nobody is there wait beside the open assistant, and one is read once somebody is', async () => {
  const { application } = scene;
  await application.openConversation('Oars');
  await application.press('Ctrl+J');
  assert.match(await nextQuestion(), /All about Oars/);
  // The number of frames has to equal the id: after answer 2 there are two, so the plain Oars
  // letter adds none.
  for (const id of [1, 2, 3]) {
    await receiveAnswer(id);
    await application.until(`document.querySelectorAll('.reading-pane iframe').length === ${id}`);
  }
  // Nothing can be awaited when no question should come. Without the pause the check below would
  // pass before a late question had time to arrive.
  await sleep(QUIET_MS);
  assert.deepEqual(questions(), []);
  // It is over the letter, whose document is another one.
  await pointAt('.reading-pane iframe');
  assert.match(await nextQuestion(), /Answer 3/);
  await application.until(`document.querySelector('.shield-badge')?.dataset.level === 'safe'`);
});

test('a window that begins with the Digest makes a brief for whoever is there, and its letters open without a call', async () => {
  const { application, claude } = scene;
  await application.press('Ctrl+1');
  // The prompt names a conversation as `[thread:…]` ahead of its subject. The scripted pick below
  // needs that real id to lead to the Oars letter.
  const [, threadId] = /\[thread:([^\]]+)\].*Oars/.exec(await nextQuestion())!;
  claude.says(/Pick the few/, JSON.stringify([{ threadId, title: 'Say which oars', why: 'Today' }]));
  await application.quit();
  await scene.open();
  await scene.application.untilShown('Your brief is made as soon as');
  await sleep(QUIET_MS);
  assert.deepEqual(questions(), []);
  await pointAt('.digest');
  assert.match(await nextQuestion(), /Ropes/);
  await scene.application.untilShown('Say which oars');

  await scene.application.goTo('Say which oars');
  await scene.application.press('Enter');
  await scene.application.until(`!document.querySelector('.digest') && document.querySelector('.reading-pane iframe')`);
  assert.deepEqual(questions(), []);

  // Nor does a summary that doesn't come keep anybody from the letter.
  claude.says(/Sum up/, 'It is about oars.', { latency: 60_000 });
  await scene.application.press('Ctrl+1');
  await scene.application.untilShown('Say which oars');
  await scene.application.goTo('Catch me up');
  await scene.application.press('Enter');
  // The answer is held back for 60 seconds, so the summary is still pending when the conversation
  // is opened below.
  await scene.application.untilShown('Summarising…');
  await scene.application.goTo('Open the conversation');
  await scene.application.press('Enter');
  await scene.application.until(`!document.querySelector('.digest') && document.querySelector('.reading-pane iframe')`);
});
