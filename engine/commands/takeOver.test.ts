/** A mailbox that goes on under another id: with the mail that is here, and without two accounts that read it. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, beforeEach, test } from 'vitest';
import type { AccountConfig } from '../../src/engine/accounts.ts';
import type { OAuthTokensWire } from '../../src/engine/commands.ts';
import type { EngineEvent } from '../../src/engine/events.ts';
import type { EngineProcess } from '../../tools/engineProcess.ts';
import { accountAmong, endEngineAmong, startEngineAmong } from '../../tools/providers/engineAmong.ts';
import { startProviders, type Providers } from '../../tools/providers/providers.ts';
import { until } from '../../tools/until.ts';
import { openKeyed } from '../store/open.ts';

const CLOUD = 'platform:7';
const LETTERS = 30;
/**
 * One text has 26 × 400 = 10,400 characters, so 30 letters come to about 312,000. The first test
 * allows fewer than 31,200 bytes after the change of id, which a second download would far exceed.
 */
const TEXT = 'The boats leave at noon.\r\n'.repeat(400);

let providers: Providers;
let folder: string;
let engine: EngineProcess;
/**
 * Handed to every engine that a test starts, so the sign-ins outlive a kill. Emptied after each
 * test.
 */
const kept = new Map<string, OAuthTokensWire>();
let onDevice: AccountConfig;
let inCloud: AccountConfig;

const start = () => void (engine = startEngineAmong(providers, join(folder, 'mail.sqlite'), kept));
const restart = async () => {
  engine.kill();
  // The killed process must be gone before the next one opens the same file.
  await engine.ended;
  start();
};

beforeAll(async () => void (providers = await startProviders()));
afterAll(() => providers?.close());
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'take-over-'));
  onDevice = accountAmong(providers, 'm365', 'bob@contoso.com');
  // The same mailbox and settings under another id: the two accounts differ in nothing else.
  inCloud = { ...onDevice, account_id: CLOUD };
  start();
});
afterEach(async () => {
  await endEngineAmong(engine);
  rmSync(folder, { recursive: true, force: true });
  kept.clear();
});

/**
 * Gives the error of a task result, or null for success, so a refusal can be compared like any
 * other value.
 */
async function ask(command: Parameters<EngineProcess['ask']>[0]): Promise<string | null> {
  const answer = await engine.ask(command);
  assert.equal(answer.event, 'task_result');
  return answer.error;
}
const signIn = (config: AccountConfig, takes_over?: string) =>
  ask({ command: 'begin_standalone_oauth', config, ...(takes_over !== undefined && { takes_over }) });
const add = (config: AccountConfig) => ask({ command: 'add_account', config });
const rekey = () => ask({ command: 'rekey_account', from_account_id: CLOUD, to_account_id: onDevice.account_id });

const isIdle = (accountId: string) => (event: EngineEvent) =>
  event.event === 'sync_status' && event.account_id === accountId && event.state.state === 'idle';
/**
 * Looks at the engine that runs now. After a restart this is the new process.
 */
const spokeOf = (accountId: string) =>
  engine.events.some((event) => event.event === 'sync_status' && event.account_id === accountId);

/**
 * Not reset between tests, because one provider serves both. It stays the number of letters
 * delivered so far, and no Message-ID comes twice.
 */
let letters = 0;
const deliver = () =>
  providers.microsoft.mail.deliver(
    'bob',
    `From: Bo <bo@two.test>\r\nTo: bob\r\nSubject: Letter ${++letters}\r\nMessage-ID: <${letters}@two.test>\r\n\r\n${TEXT}`,
  );

/** How many messages each account has. */
function counts(): Record<string, number> {
  // A second connection reads the file while the engine runs. An account without messages has no
  // entry, so comparing with a single entry also shows that the other account has nothing.
  const db = openKeyed(join(folder, 'mail.sqlite'), 'ab'.repeat(32));
  try {
    const rows = db.prepare('SELECT account_id AS id, count(*) AS n FROM message GROUP BY account_id').all();
    return Object.fromEntries((rows as { id: string; n: number }[]).map(({ id, n }) => [id, n]));
  } finally {
    db.close();
  }
}

test('the new account downloads nothing that is here, whenever the engine dies, and the old one never reads again', async () => {
  for (let count = 0; count < LETTERS; count++) await deliver();
  const everything = engine.until(isIdle(CLOUD));
  assert.equal(await signIn(inCloud), null);
  await everything;
  assert.deepEqual(counts(), { [CLOUD]: letters });

  assert.equal(await signIn(onDevice, CLOUD), null);
  await restart();
  assert.equal(await add(onDevice), null);
  const reads = engine.until(isIdle(CLOUD));
  assert.equal(await add(inCloud), null);
  await reads;
  // Silence can't be awaited, so the new account gets a moment in which it could wrongly begin to
  // read.
  await sleep(300);
  assert.equal(spokeOf(onDevice.account_id), false, 'it reads before it has the mail');
  assert.deepEqual(counts(), { [CLOUD]: letters });

  const before = providers.microsoft.saidBytes;
  // The engine is killed at several moments after the request, so that it may die before, during
  // or after the move of the mail.
  for (const afterMs of [0, 5, 10, 20]) {
    // Not awaited, since the engine may die before it answers.
    void rekey();
    await sleep(afterMs);
    await restart();
  }
  const done = engine.until(isIdle(onDevice.account_id));
  assert.equal(await add(onDevice), null);
  // Asked once more after the kills. It must succeed however far the earlier attempts came.
  assert.equal(await rekey(), null);
  await done;
  assert.deepEqual(counts(), { [onDevice.account_id]: letters });
  assert.ok(providers.microsoft.saidBytes - before < TEXT.length * 3, 'mail was downloaded again');

  assert.match((await add(inCloud)) ?? '', /^refused: /);
  assert.equal(await ask({ command: 'remove_account', account_id: CLOUD }), null);
  // Removing the old account doesn't lift the refusal, as long as the new one has the mailbox.
  assert.match((await add(inCloud)) ?? '', /^refused: /);
  await deliver();
  // The delivery has raised the count to 31, so this waits until the new account has stored that
  // letter too.
  await until('new mail arrives', () => counts()[onDevice.account_id] === letters);
  assert.equal(spokeOf(CLOUD), false);

  // Without the account that has it now, the mailbox is the cloud's again.
  assert.equal(await ask({ command: 'remove_account', account_id: onDevice.account_id }), null);
  const back = engine.until(isIdle(CLOUD));
  assert.equal(await add(inCloud), null);
  await back;
  assert.deepEqual(counts(), { [CLOUD]: letters });
});

test('an account that waits for mail reads its mailbox itself once nobody can give it any', async () => {
  await deliver();
  const everything = engine.until(isIdle(CLOUD));
  assert.equal(await signIn(inCloud), null);
  await everything;
  assert.equal(await signIn(onDevice, CLOUD), null);
  // The account on the device is signed in but waits for the mail of the other. Removing that one
  // is what makes it begin.
  const begins = engine.until(isIdle(onDevice.account_id));
  assert.equal(await ask({ command: 'remove_account', account_id: CLOUD }), null);
  await begins;
  // Just the owner is compared, not the number, as letters from the other test may lie in the same
  // mailbox.
  assert.deepEqual(Object.keys(counts()), [onDevice.account_id]);
});
