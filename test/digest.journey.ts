/** The day's brief over real mail: written by the cloud, by the user's own Claude without it, and by nobody without both. */
import assert from 'node:assert/strict';
import { afterAll, beforeAll, test } from 'vitest';
import { type AssistantScene, startAssistantScene } from '../tools/assistantScene.ts';
import { CAPABILITIES } from '../tools/cloud/capabilities.ts';

/**
 * Both tests share it. Opening a window again replaces its application, so that has to be read
 * from the scene after each start.
 */
let scene: AssistantScene;

beforeAll(async () => {
  scene = await startAssistantScene();
  await scene.connectMailbox();
  await scene.receive('Crane', 'Who meets the inspector?');
  await scene.application.untilShown('Crane');
});
afterAll(() => scene?.close());

/**
 * The same key closes an open Digest, which the second test uses to ask for a new brief.
 */
const openDigest = () => scene.application.press('Control+1');
const choose = async (name: string) => {
  await scene.application.goTo(name);
  await scene.application.press('Enter');
};
/**
 * Counts the requests for a brief that reached the cloud. The second test empties the list of
 * requests first, so its numbers start at zero.
 */
const briefsAsked = () => scene.cloud.asked(CAPABILITIES).filter(({ path }) => path.endsWith('brief/generate')).length;

test('an action of the brief is previewed, booked after one yes and undone, all by keyboard', async () => {
  const { cloud } = scene;
  cloud.behaviour.entitlements = ['tavren', 'ostrel'];
  const action = {
    kind: 'ostrel_journal_entry',
    tenant: 'Harbour Line',
    amount: 1840,
    currency: 'EUR',
    account: 'Repairs',
  };
  const common = { why: 'It is due.', confidence: 'high' };
  // Set before signing in, so that the first brief already holds these two items. The question
  // asked later is put together from the fields of the action: "EUR 1840 → Repairs (Harbour
  // Line)".
  cloud.capabilities.says['brief/generate'] = {
    items: [
      { ...common, id: 'a', section: 'needs_response', title: 'Say who meets the inspector' },
      { ...common, id: 'b', section: 'connected_actions', title: '', actionSpec: { sourceMessageId: 'm', action } },
    ],
  };
  await scene.signIn();
  const { application } = scene;
  await application.untilShown('Crane');
  await application.press('Ctrl+J');
  await application.untilFocusOn('Ask Tavren');
  await openDigest();
  await application.untilShown('Say who meets the inspector');
  // The next keys scroll it.
  await application.act({ do: 'click', selector: '[aria-label="Close Tavren assistant"]' });
  await application.until(`document.activeElement.matches('.brief')`);
  await application.until(`document.querySelector('.digest h3').innerText.endsWith(', Nora')`);

  await choose('Preview action');
  await application.untilShown('Write the draft');
  // This is source text for the page, not a value, so each wait looks at the button as it is at
  // that moment.
  const isClosed = `document.querySelector('.action-card button').disabled`;
  await application.evaluate(`document.querySelector('[value=observe], .autonomy input').focus()`);
  // Home sets the slider to its lowest step, where the action can't be committed. Two steps to the
  // right open the button again.
  await application.press('Home');
  await application.until(isClosed);
  await application.press('ArrowRight', 'ArrowRight');
  await application.until(`!${isClosed}`);

  await choose('Confirm & commit');
  await application.untilAsked(/commit this connected action:\nOstrel JE EUR 1840 → Repairs \(Harbour Line\)/);
  // Checked while the question is still open: nothing may be booked before the yes.
  assert.equal(cloud.capabilities.records.length, 0);
  await application.act({ do: 'answerDialog', button: 'Confirm & commit' });
  await application.untilShown('Verified · receipt record-1');
  // The comma focuses each button before its label is tested, and the search stops at the first
  // match. Focus thus rests on the Undo button, which the next Enter presses.
  await application.until(
    `[...document.querySelectorAll('.action-card button')].some((one) => (one.focus(), /^Undo/.test(one.innerText)))`,
  );
  await application.press('Enter');
  await application.untilShown('This action was undone.');
  // An undone record is kept and marked, so the list still has one entry.
  assert.deepEqual(
    cloud.capabilities.records.map(({ isUndone }) => isUndone),
    [true],
  );
});

test('a window begins with the Digest that the last one was left with, and asks for one brief', async () => {
  const { cloud, claude } = scene;
  await scene.connectClaude();
  await scene.application.quit();
  // Setting the length to zero empties both lists in place, so only what the new window asks for
  // is counted.
  cloud.requests.length = claude.asked.length = 0;
  await scene.open();
  const { application } = scene;
  // Where the cloud fails, the user would pay for the brief.
  await application.untilShown('Your brief is made as soon as');
  // Showing the Digest alone asks neither the cloud nor Claude. The pointer over it brings the one
  // request, and a working cloud leaves Claude unasked.
  assert.deepEqual([briefsAsked(), claude.asked.length], [0, 0]);
  await application.act({ do: 'pointAt', selector: '.digest' });
  await application.untilShown('Say who meets the inspector');
  assert.deepEqual([briefsAsked(), claude.asked.length], [1, 0]);

  // Without the cloud the user's own Claude reads the mail itself.
  claude.says(/Pick the few/, '[{"title":"The inspector waits","why":"Tomorrow","confidence":"certain"}]');
  cloud.behaviour.conduct = 'failing';
  await application.press('Control+1');
  // The Digest must be gone before the key is pressed again, or that press could close it instead
  // of opening it.
  await application.until(`!document.querySelector('.digest')`);
  await openDigest();
  await application.untilShown('The inspector waits');
  assert.match(claude.asked.at(-1)!.prompt, /Crane/);

  await application.evaluate(`Promise.all([tavren.claude.clearToken(), tavren.auth.logout(false)])`);
  // Closes the Digest before quitting, so the next window must begin without it.
  await application.press('Escape');
  await application.quit();
  await scene.open();
  await scene.application.untilShown('Crane');
  // Read from the scene, as the local application still means the window that was quit.
  assert.equal(await scene.application.evaluate(`document.querySelector('.digest')`), null);
  await openDigest();
  await scene.application.untilShown('Connect Tavren to enable AI');
});
