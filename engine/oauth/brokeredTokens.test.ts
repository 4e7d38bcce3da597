/** Mailboxes that are linked in the Tavren cloud, whose tokens the engine gets through the main process's bridge from a stand-in. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, test } from 'vitest';
import type { EngineEvent, EventOf } from '../../src/engine/events.ts';
import type { EngineProcess } from '../../tools/engineProcess.ts';
import { endEngineAmong, giveTokensOfCloud, linkAmong, startEngineAmong } from '../../tools/providers/engineAmong.ts';
import { type Providers, startProviders } from '../../tools/providers/providers.ts';
import { until } from '../../tools/until.ts';
import { openKeyed } from '../store/open.ts';

const ANN = 'ann@tavren.example';

/**
 * The providers serve all tests here; the folder and the engine are new for each one, so events
 * and stored mail start empty.
 */
let providers: Providers;
let folder: string;
let engine: EngineProcess;
beforeAll(async () => void (providers = await startProviders()));
// If starting failed there is nothing to close, and a second error here would only distract from
// the first.
afterAll(() => providers?.close());
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'brokered-'));
  engine = startEngineAmong(providers, join(folder, 'mail.sqlite'), new Map());
  giveTokensOfCloud(engine, providers, ANN);
});
// The engine goes first, since its database lies in the folder that is removed next.
afterEach(async () => {
  await endEngineAmong(engine);
  rmSync(folder, { recursive: true, force: true });
});

const open = async (provider: 'google' | 'm365', address: string): Promise<string> =>
  (await linkAmong(providers, engine, ANN, provider, address)).account_id;

function subjects(accountId: string): string[] {
  // Opened anew at each call, beside the running engine, so that `until` can poll it and no
  // connection is left over when the folder goes.
  const db = openKeyed(join(folder, 'mail.sqlite'), 'ab'.repeat(32));
  try {
    return db.prepare<[string], string>('SELECT subject FROM message WHERE account_id = ?').pluck().all(accountId);
  } finally {
    db.close();
  }
}

/** Those of Google, after a life that is long enough to have been one. */
async function endTokens(): Promise<void> {
  // `hungUp` declares a token ended only if it was held for more than 30,000 ms. 31,000 is just
  // past that; a sooner end would not make the engine drop the token this way.
  await engine.pass(31_000);
  providers.google.endTokens();
}

const letter = (subject: string) => `From: Bo <bo@two.test>\r\nTo: you\r\nSubject: ${subject}\r\n\r\nHello\r\n`;
/**
 * Everything of that name since the engine started, in order, so `.at(-1)` is the latest.
 */
const said = <Name extends EngineEvent['event']>(name: Name) =>
  engine.events.filter((event): event is EventOf<Name> => event.event === name);
/**
 * Messages of the error states of one account; other states leave no entry, so an empty list means
 * that it never reported an error.
 */
const troubles = (accountId: string) =>
  said('sync_status').flatMap(({ account_id, state }) =>
    account_id === accountId && state.state === 'error' ? [state.message] : [],
  );

test('mailboxes at Google and Microsoft are read with tokens of the cloud, and nothing else is done with them', async () => {
  const { google, microsoft } = providers;
  const boxes = [
    { ...google, user: 'alice', id: await open('google', 'alice@gmail.com') },
    { ...microsoft, user: 'bob', id: await open('m365', 'bob@contoso.com') },
  ];
  for (const { mail, user, id } of boxes) {
    await mail.deliver(user, letter('First'));
    await until('the first letter is here', () => subjects(id).includes('First'));
    assert.deepEqual(troubles(id), []);
  }
  // Both accounts must have come to rest once before the requests are counted, or a late second
  // one could be missed.
  await until('all was looked at', () =>
    boxes.every(({ id }) =>
      said('sync_status').some((event) => event.account_id === id && event.state.state === 'idle'),
    ),
  );
  // Several connections at a time share one token.
  assert.deepEqual(
    said('token_request').map(({ account_id }) => account_id),
    boxes.map(({ id }) => id),
  );
  // An answer that is no `task_result`, or that carries no error, turns into an empty text here
  // and fails the match.
  for (const { id } of boxes) {
    for (const command of ['list_rules', 'get_out_of_office'] as const) {
      const answer = await engine.ask({ command, account_id: id });
      assert.match((answer.event === 'task_result' && answer.error) || '', /not supported by this provider$/);
    }
  }
  // These tokens live in memory only, so the engine must not ask anybody to store them.
  assert.deepEqual(said('provider_capability_status'), []);
  assert.deepEqual(said('persist_oauth_tokens'), []);
});

test('a token that ends sooner than anybody said is replaced, and nobody is told of it', async () => {
  const { google } = providers;
  const id = await open('google', 'alice@gmail.com');
  // Compares for equality: if the engine asked more often than once per ended token, the count
  // would run past `times` and the wait would not succeed.
  const isAsked = (times: number) => () => said('token_request').length === times;
  // The first request comes from opening the mailbox, the second and third from the ends of tokens
  // in the rounds before. The letter in each round shows that the new token really reads mail.
  for (const times of [1, 2, 3]) {
    await until('it is asked for', isAsked(times));
    await google.mail.deliver('alice', letter(`With token ${times}`));
    await until('the letter is here', () => subjects(id).includes(`With token ${times}`));
    await endTokens();
  }
  assert.deepEqual(troubles(id), []);
});

test('a cloud that is away is an outage; a grant that was taken back is told as such, and both end', async () => {
  const { cloud, google } = providers;
  const id = await open('google', 'alice@gmail.com');
  // Looks at the last status of whichever account, which is enough because this test opens only
  // one.
  const isIdle = () => said('sync_status').at(-1)?.state.state === 'idle';
  await until('it is read', isIdle);

  // The cloud has to fail before the token ends; otherwise the engine could fetch a replacement in
  // between and notice no outage.
  cloud.behaviour.conduct = 'failing';
  await endTokens();
  // The engine's own sentence for each failure that is not `auth_required`, whatever the cloud
  // said.
  const away = 'offline: the Tavren cloud gives no access to this mailbox now';
  await until('it is told', () => troubles(id).at(-1) === away);
  // No command follows: the engine has to recover from an outage by itself.
  cloud.behaviour.conduct = 'well';
  await until('it is read again', isIdle);

  google.identity.revokeAccess('alice@gmail.com');
  await engine.ask({ command: 'reconnect', account_id: id });
  const gone = 'auth_required: Google no longer gives the Tavren cloud access to this mailbox';
  await until('it is told', () => troubles(id).at(-1) === gone);
  // Unlike after the outage, the mailbox is linked again here and the engine is then woken by a
  // command. The order matters, as waking it first would meet the missing grant again.
  await cloud.mailboxes.link(ANN, 'google', 'alice@gmail.com');
  await engine.ask({ command: 'wake_account', account_id: id });
  await until('it is read again', isIdle);
});
