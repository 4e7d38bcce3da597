/** What the Tavren cloud tells the running program: that mail has come somewhere, and what its assistant answers. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { Application } from '../tools/application.ts';
import { openWithKey, profileKey } from '../tools/profileStore.ts';
import { startProviders, type Providers } from '../tools/providers/providers.ts';
import { type SecretWatch, watchForSecrets } from '../tools/secretWatch.ts';
import { until } from '../tools/until.ts';

/**
 * Takes the program through push from connecting accounts to signing out, against the providers
 * and the cloud that `startProviders()` runs. Mail is put on the server, announced through the
 * relay, and then looked up in the program's own store file. The page keeps the latest push
 * message by account in a global `push`, which the later waits read. The steps build on each
 * other, so their order matters.
 */
const GOOGLE = 'alice@gmail.com';
const MICROSOFT = 'bob@contoso.com';
/** Linked in the cloud alone. */
const LINKED = 'carol@gmail.com';
/** By itself the engine looks at all folders once a minute. */
const SOON_MS = 25_000;

let providers: Providers;
let secretWatch: SecretWatch;
let folder: string;
let application: Application;

beforeAll(async () => {
  providers = await startProviders();
  secretWatch = watchForSecrets();
  folder = mkdtempSync(join(tmpdir(), 'push-journey-'));
  application = await Application.open({
    userData: join(folder, 'profile'),
    among: providers.forkOptions,
    toldFile: join(folder, 'told'),
  });
  await application.ready();
});
afterAll(async () => {
  await application?.quit();
  secretWatch?.stop();
  await providers?.close();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Opens the store anew for each look and closes it even if the query throws, since `until` may
 * call this many times. While no row has the subject, `get` gives undefined and the answer is
 * false.
 */
async function isHere(subject: string): Promise<boolean> {
  const userData = join(folder, 'profile');
  const db = openWithKey(join(userData, 'tavren-mail-store.sqlite'), await profileKey(userData));
  try {
    return db.prepare('SELECT 1 FROM message WHERE subject = ?').get(subject) !== undefined;
  } finally {
    db.close();
  }
}

const letter = (subject: string) =>
  `From: Bo <bo@two.example>\nSubject: ${subject}\nMessage-ID: <${subject}@two.example>\n\nHello`;

/** Outside of the Inbox, where no connection watches. */
async function receiveAside(subject: string, mailbox = GOOGLE): Promise<void> {
  await providers.google.mail.deliver(mailbox.split('@')[0]!, letter(subject), { labels: ['Clients'] });
  assert.equal(providers.cloud.pushRelay.tellOf(mailbox), 1);
  // 25 seconds is less than the minute between the engine's own looks, so a letter that had to
  // wait a full round would fail here.
  await until(`${subject} is here`, () => isHere(subject), SOON_MS);
}

test('mail that the cloud announces is here at once, its assistant answers, and a sign-out leaves nothing there', async () => {
  const { cloud } = providers;
  const { pushRelay } = cloud;
  // Listens before an account is connected, so that the first status isn't missed. The closing `0`
  // is the script's value, in place of whatever `onEngineEvent` returns.
  await application.evaluate(`globalThis.push = {};
    tavren.live.onEngineEvent((event) => { if (event.event === 'push_status') push[event.account_id] = event.message }); 0`);
  for (const [provider, email] of [
    ['google', GOOGLE],
    ['m365', MICROSOFT],
  ]) {
    const answer = await application.evaluate<{ ok: boolean }>(
      `tavren.accounts.connectStandalone(${JSON.stringify({ provider, email })})`,
    );
    assert.ok(answer.ok, JSON.stringify(answer));
  }
  await application.until(`push['acc:${GOOGLE}']?.includes('sign in to Tavren to turn on push')`);
  await application.evaluate('tavren.settings.set({ ingestionAutoPopulate: true })');
  const { id } = await cloud.mailboxes.link('ann@tavren.example', 'google', LINKED);
  await application.evaluate(`tavren.auth.login('ann@tavren.example', 'correct horse')`);
  const accountIds = JSON.stringify([`acc:${GOOGLE}`, `acc:${MICROSOFT}`, `platform:${id}`]);
  // This is script text, not a result: the page works it out again whenever it is asked.
  const allListen = `${accountIds}.every((id) => push[id] === 'push active')`;
  await application.until(allListen);
  assert.deepEqual(pushRelay.registered.map(({ mailbox }) => mailbox).toSorted(), [GOOGLE, MICROSOFT, LINKED]);
  await receiveAside('First');
  await receiveAside('Linked', LINKED);

  pushRelay.refuseBearers();
  cloud.cutLines();
  // Comes before the wait for `allListen`, because `push` may still say 'push active' from before
  // the lines were cut.
  await until('the engine listens with another key', () => pushRelay.bearerCount === 1);
  await application.until(allListen);
  await receiveAside('Second');

  cloud.chat.turns.push(['The ferry leaves ', { pauseMs: 500 }, 'at nine.']);
  const answer = await application.evaluate(`new Promise((done) => {
    const heard = [];
    tavren.auth.chat('', 'When?', (text) => heard.push(text), (isOk) => done([isOk, ...heard]));
  })`);
  // The two pieces must arrive apart and in order; joined into one text they would make a shorter
  // array.
  assert.deepEqual(answer, [true, 'The ferry leaves ', 'at nine.']);

  await application.evaluate('tavren.auth.logout()');
  // Neither count can be below zero, so a sum of 0 means that both are.
  await until('the relay has forgotten all', () => pushRelay.registered.length + pushRelay.bearerCount === 0);
  await application.until(`push['acc:${GOOGLE}'].includes('signed out of Tavren')`);
  // Goes out without the label and without `tellOf`, so it has to arrive without word from the
  // cloud.
  await providers.google.mail.deliver('alice', letter('Third'));
  await until('mail comes as before', () => isHere('Third'));

  await application.quit();
  // Searched after the program has quit, so what it writes while closing is covered too, as is the
  // `told` file.
  assert.deepEqual(secretWatch.findIn([folder], cloud.secrets), []);
});
