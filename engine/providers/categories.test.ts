/** What can be put on mail as a label, and Microsoft's categories and Focused Inbox. */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, test } from 'vitest';
import type { AccountConfig } from '../../src/engine/accounts.ts';
import type { OAuthTokensWire } from '../../src/engine/commands.ts';
import type { EventOf } from '../../src/engine/events.ts';
import { addLabel, copyInto, type MailTaskWire, setUnread, takeBackCategory } from '../../src/engine/tasks.ts';
import type { EngineProcess } from '../../tools/engineProcess.ts';
import { accountAmong, connectAmong, endEngineAmong, startEngineAmong } from '../../tools/providers/engineAmong.ts';
import { startProviders, type Providers } from '../../tools/providers/providers.ts';
import { until } from '../../tools/until.ts';
import { openKeyed } from '../store/open.ts';

/**
 * Gives the engine tasks about categories, folders and the Focused Inbox, then compares its
 * answers, its database and the simulated Microsoft mailbox. `receive` brings letters in and
 * yields the ids that `run` needs for its tasks. A task may be answered before the provider has
 * the change, so several tests go on looking until it is there. The servers and their mailboxes
 * stay for the whole run, while engine, database and tokens are new for each test; letters
 * therefore have a different name in each test, as their categories are kept by Message-ID.
 */
const EMAIL = 'bob@contoso.com';
const SETTINGS = 'https://graph.microsoft.com/MailboxSettings.ReadWrite';
/**
 * As a label this may mean a folder or a category of that name. The task decides which, and
 * several tests check that the two are not mixed up.
 */
const RED = { custom: 'Red category' };

let providers: Providers;
let folder: string;
let engine: EngineProcess;
const kept = new Map<string, OAuthTokensWire>();

beforeAll(async () => void (providers = await startProviders()));
afterAll(() => providers?.close());
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'categories-'));
  engine = startEngineAmong(providers, join(folder, 'mail.sqlite'), kept);
});
// The engine ends before the folder with its database is removed. The conduct is set back together
// with `which` and `times`, because some tests set just one or two of the three and would
// otherwise go on with a filter or a count from the test before.
afterEach(async () => {
  await endEngineAmong(engine);
  rmSync(folder, { recursive: true, force: true });
  kept.clear();
  Object.assign(providers.microsoft.settings.behaviour, { conduct: 'well', which: /^/, times: Infinity });
});

/**
 * The mailbox's live record, from a letter's Message-ID to the names of its categories. Tests
 * write to it as another program would, or put a getter in it to act at the moment the server
 * looks.
 */
const categories = (email = EMAIL) => providers.microsoft.settings.mailbox(email).categories;

/**
 * Opens a connection of its own for each query, beside the running engine, so it sees what the
 * engine has committed by then. It is closed even when the query fails.
 */
function read<Row>(sql: string, ...values: unknown[]): Row[] {
  const db = openKeyed(join(folder, 'mail.sqlite'), 'ab'.repeat(32));
  try {
    return db.prepare(sql).all(...values) as Row[];
  } finally {
    db.close();
  }
}

/** Delivers letters and answers their ids here. */
async function receive(name: string, count = 1, user = 'bob'): Promise<string[]> {
  for (let index = 0; index < count; index++) {
    const fields = `From: ann@example.com\nMessage-ID: <${name}${index}@example.com>\nSubject: ${name}`;
    await providers.microsoft.mail.deliver(user, `${fields}\n\nHello ${index}\n`);
  }
  // A letter counts once its text is stored too. The order is that of text, so with 50 letters
  // number 10 comes before number 2: the first id belongs to letter 0, but a later id need not
  // belong to the letter of its index.
  const rows = () =>
    read<{ message_id: string }>(
      'SELECT message_id FROM message WHERE subject = ? AND body_text IS NOT NULL ORDER BY message_id_header',
      name,
    );
  // Waits for exactly `count` letters with this subject, so a name can be used for one delivery
  // per test.
  await until(`${name} is here`, () => rows().length === count);
  return rows().map(({ message_id }) => message_id);
}

/**
 * Answers null when the engine took the task without an error, otherwise the text of the error.
 */
async function run({ account_id }: AccountConfig, task: MailTaskWire): Promise<string | null> {
  const answer = await engine.ask({ command: 'execute_task', account_id, task });
  return (answer as EventOf<'task_result'>).error;
}

/**
 * A failure comes as a `task_result` in place of a catalog. Its text is handed on, so that a test
 * can tell it from an empty catalog.
 */
const catalogOf = async (account_id: string) => {
  const answer = await engine.ask({ command: 'list_label_catalog', account_id });
  return answer.event === 'label_catalog' ? answer.catalog : (answer as EventOf<'task_result'>).error;
};

test('the catalog names the categories once the user allows it, and a failure is no empty catalog', async () => {
  const { account_id } = await connectAmong(providers, engine, 'm365', EMAIL, []);
  const none = { kind: 'none', labels: [] };
  assert.deepEqual(await catalogOf(account_id), none);
  const patch = { rules_scope_granted: true };
  await engine.ask({ command: 'set_settings', account_id, patch });
  // The setting alone changes nothing, because the tokens still lack the scope.
  assert.deepEqual(await catalogOf(account_id), none);
  await connectAmong(providers, engine, 'm365', EMAIL, [SETTINGS]);
  const labels = providers.microsoft.settings
    .mailbox(EMAIL)
    .masterCategories.map(({ id, displayName: name }) => ({ id, name }));
  assert.deepEqual(await catalogOf(account_id), { kind: 'categories', labels });
  Object.assign(providers.microsoft.settings.behaviour, { conduct: 'page', which: /masterCategories/ });
  // The answer may be a catalog or a text. As JSON both can be matched, and a catalog would fail
  // here by its content.
  assert.match(JSON.stringify(await catalogOf(account_id)), /cannot be understood/);
  assert.match(JSON.stringify(await catalogOf('acc:nobody')), /unknown or inactive account/);
});

test('a category is given to all copies and taken back, the others and earlier ones stay, and no folder has to do with it', async () => {
  const account = await connectAmong(providers, engine, 'm365', EMAIL, []);
  // A folder with the very name of the category, so that a mix-up of the two would show.
  assert.equal(await run(account, { op: 'create_folder', name: RED.custom }), null);
  const [id] = (await receive('Twice')) as [string];
  assert.equal(await run(account, copyInto(id, RED)), null);
  const places = () => read<{ labels_json: string }>('SELECT labels_json FROM message')[0]!.labels_json;
  // Here the label stands for the folder: the letter lies in the inbox and, as a copy, in the
  // folder. The giving and taking of the category below must leave this as it is.
  const inBoth = `["inbox",${JSON.stringify(RED)}]`;
  assert.equal(places(), inBoth);
  // The server keeps the two copies apart by a " 2" after the Message-ID of the second.
  const [first, second] = ['<Twice0@example.com>', '<Twice0@example.com> 2'] as const;
  const before = { [first]: ['Blue category'], [second]: ['red category', 'Own'] };
  Object.assign(categories(), before);

  assert.equal(await run(account, addLabel(id, RED)), null);
  // The second copy already has the category in small letters. That counts as having it, so
  // nothing is added there.
  const given = { [first]: ['Blue category', RED.custom], [second]: ['red category', 'Own'] };
  assert.partialDeepStrictEqual(categories(), given);
  // Given once more, each takes back what it did.
  assert.equal(await run(account, addLabel(id, RED)), null);
  // The second giving found the category on both copies and changed nothing, so taking it back
  // changes nothing either. The next one undoes the first giving, which had added it to the first
  // copy alone; the second keeps what it had before.
  assert.equal(await run(account, takeBackCategory(id, RED)), null);
  assert.partialDeepStrictEqual(categories(), given);
  assert.equal(await run(account, takeBackCategory(id, RED)), null);
  assert.partialDeepStrictEqual(categories(), before);
  // Unlike taking back, this removes the category whoever gave it, and in whatever case it is
  // written. `Own` stays.
  assert.equal(await run(account, { op: 'remove_label', message_id: id, label: RED }), null);
  assert.partialDeepStrictEqual(categories(), { ...before, [second]: ['Own'] });
  assert.equal(places(), inBoth);
});

test('a category that is given before the mailbox runs is no folder once it does', async () => {
  const account = await connectAmong(providers, engine, 'm365', EMAIL, []);
  const [id] = (await receive('Early')) as [string];
  // The new process has the same database and tokens, but the account is not added yet. The task
  // has to be kept until `add_account` sets the mailbox going.
  await endEngineAmong(engine);
  engine = startEngineAmong(providers, join(folder, 'mail.sqlite'), kept);
  assert.equal(await run(account, addLabel(id, RED)), null);
  await engine.ask({ command: 'add_account', config: account });
  await until('it has the category', () => categories()['<Early0@example.com>']?.includes(RED.custom));
  // The category must not have been noted as a place of the letter, or it would be shown in a
  // folder that does not exist.
  assert.equal(read<{ labels_json: string }>('SELECT labels_json FROM message')[0]!.labels_json, '["inbox"]');
});

test('what another program changes at the same moment is kept, and what the provider does not do is said', async () => {
  const account = await connectAmong(providers, engine, 'm365', EMAIL, []);
  const [id] = (await receive('Busy')) as [string];
  let own: string[] = [];
  let reads = 0;
  // The first look finds nothing, and at the second another program has just added `Theirs`. If
  // the engine wrote back a list based on its first look alone, that name would be lost. The
  // property is configurable because it is deleted below, which would throw otherwise.
  Object.defineProperty(categories(), '<Busy0@example.com>', {
    get: () => (++reads === 2 ? (own = [...own, 'Theirs']) : own),
    set(value: string[]) {
      own = value;
    },
    configurable: true,
  });
  assert.equal(await run(account, addLabel(id, RED)), null);
  assert.deepEqual(own, ['Theirs', RED.custom]);
  delete categories()['<Busy0@example.com>'];

  const { behaviour } = providers.microsoft.settings;
  // The server says yes to the change but does not store it. Only a look afterwards can show that,
  // so the engine must not take the answer for proof.
  Object.assign(behaviour, { conduct: 'forgetful', which: /^PATCH/ });
  assert.match(String(await run(account, addLabel(id, RED))), /reported success, but it did not keep/);
  behaviour.conduct = 'well';
  const [, other] = (await receive('Gone', 2)) as [string, string];
  // Takes the files out of the mailbox behind the engine's back. Its database still knows the
  // letter, so it is the provider that has to say it is gone.
  for (const place of ['new', 'cur'].map((name) => join(providers.microsoft.mail.folder, 'mail', 'bob', name))) {
    for (const file of readdirSync(place)) rmSync(join(place, file));
  }
  assert.match(String(await run(account, addLabel(other, RED))), /not_found: /);
});

test('many letters take few questions, and a slow or busy interface holds up neither them for ever nor other changes', async () => {
  const account = await connectAmong(providers, engine, 'm365', EMAIL, []);
  const ids = await receive('Many', 50);
  const { answered, behaviour } = providers.microsoft.settings;
  const inAll = () => ids.every((_, index) => categories()[`<Many${index}@example.com>`]?.includes(RED.custom));
  // Seven changes are turned away as busy, and still no task may answer with an error.
  Object.assign(behaviour, { conduct: 'busy', which: /^PATCH/, times: 7 });
  // Emptied in place, since the server goes on writing to this same array. From here on it holds
  // the requests for the 50 letters.
  answered.length = 0;
  const given = Promise.all(ids.map((id) => run(account, addLabel(id, RED))));
  assert.deepEqual([...new Set(await given)], [null]);
  await engine.afterRests('all have it', inAll);
  const requests = answered.filter((asked) => asked.startsWith('POST'));
  // A request for each letter would make 50, so staying within 20 is possible only if many letters
  // share one, even with the seven that are tried again.
  assert.ok(requests.length <= 20, `${requests.length}`);

  Object.assign(behaviour, { conduct: 'silent', which: /batch/, times: Infinity });
  // Not awaited here, as the answer cannot come while the server is silent.
  const waiting = run(account, takeBackCategory(ids[0]!, RED));
  const isWaiting = () => providers.microsoft.settings.unanswered > 0;
  // The request must hang both before and after the other change. That proves the change was made
  // during the wait and not once it was over.
  await engine.afterRests(
    'another change is made meanwhile',
    async () => isWaiting() && (await run(account, setUnread(ids[0]!, false))) === null && isWaiting(),
  );
  behaviour.conduct = 'well';
  assert.equal(await waiting, null);
  // `ids[0]` is letter 0 in the order of text as well, so this is the letter whose category was
  // taken back.
  await engine.afterRests('it is taken back', () => categories()['<Many0@example.com>']!.length === 0);
});

test('a category whose answer was lost was not there before, so Undo takes it away', async () => {
  const account = await connectAmong(providers, engine, 'm365', EMAIL, []);
  const [id] = (await receive('Lost')) as [string];
  const { behaviour } = providers.microsoft.settings;
  let own: string[] | undefined;
  Object.defineProperty(categories(), '<Lost0@example.com>', {
    // Runs when the server looks up the letter's categories. Since `own` is set right after the
    // first look, the fault is set up once, and `times` confines it to a single request.
    get() {
      // From the first look on: the next request is the change.
      if (!own) Object.assign(behaviour, { conduct: 'cut', which: /batch/, times: 1 });
      return (own ??= []);
    },
    set(value: string[]) {
      own = value;
    },
  });
  assert.equal(await run(account, addLabel(id, RED)), null);
  // `times` is down to 0, so the connection really was cut, and the category is there all the
  // same. The engine has to remember that it had not been there, or trying again would take it for
  // an earlier one and Undo would leave it.
  assert.deepEqual([own, behaviour.times], [[RED.custom], 0]);
  assert.equal(await run(account, takeBackCategory(id, RED)), null);
  await engine.afterRests('it is taken back', () => own?.length === 0);
});

test('a sender is put into the Focused Inbox or out of it, and a refusal is told', async () => {
  const account = await connectAmong(providers, engine, 'm365', EMAIL, []);
  const put = (sender_address: string, focused: boolean) =>
    run(account, { op: 'set_focused_override', sender_address, focused });
  assert.deepEqual([await put('Ann@example.com', true), await put('news@example.com', true)], [null, null]);
  assert.equal(await put('news@example.com', false), null);
  const { focusedOverrides } = providers.microsoft.settings.mailbox(EMAIL);
  // Addresses are kept in small letters, and the second choice for a sender replaces the first:
  // there is one entry for the news, and it says `other`.
  assert.deepEqual(focusedOverrides, { 'ann@example.com': 'focused', 'news@example.com': 'other' });
  assert.match(String(await put('nobody', true)), /address is not valid/);
  assert.match(String(await put('', true)), /no complete set_focused_override/);
  const google = await connectAmong(providers, engine, 'google', 'ada@gmail.com', []);
  // A complete task, so that the refusal comes from the kind of account and not from its fields.
  const task = { op: 'set_focused_override', sender_address: 'ann@example.com', focused: true } as const;
  assert.match(String(await run(google, task)), /^unsupported: /);
});

test('without a connection it waits, also through kill -9, and a shared mailbox is its own', async () => {
  const { microsoft } = providers;
  microsoft.shared['team@contoso.com'] = [EMAIL];
  await connectAmong(providers, engine, 'm365', EMAIL, []);
  // The shared mailbox is an account with an id of its own, but it is opened with the tokens of
  // the member.
  kept.set(`acc:${EMAIL}::team@contoso.com`, kept.get(`acc:${EMAIL}`)!);
  const account = accountAmong(providers, 'm365', EMAIL, { mailbox: 'team@contoso.com' });
  await engine.ask({ command: 'add_account', config: account });
  const [id] = (await receive('Shared', 1, 'team')) as [string];
  // Set up before the server stops, so that the error state cannot slip by unseen.
  const isOffline = engine.until(
    (event) =>
      event.event === 'sync_status' && event.account_id === account.account_id && event.state.state === 'error',
  );
  await microsoft.mail.stop();
  await isOffline;
  categories('team@contoso.com')['<Shared0@example.com>'] = ['Theirs'];
  // Without a connection the task is accepted and answered without an error. The next line shows
  // that the provider has not been changed yet.
  assert.equal(await run(account, addLabel(id, RED)), null);
  assert.deepEqual(categories('team@contoso.com')['<Shared0@example.com>'], ['Theirs']);
  engine.kill();
  // The old process must be gone before the next one opens the same database. As it was killed, it
  // could save nothing on its way out, so the task must have been stored before it was answered.
  await engine.ended;
  await microsoft.mail.start();
  engine = startEngineAmong(providers, join(folder, 'mail.sqlite'), kept);
  await engine.ask({ command: 'add_account', config: account });
  // Two names: the one that was there and the one given while offline.
  await engine.afterRests('it is given', () => categories('team@contoso.com')['<Shared0@example.com>']!.length === 2);
  // The member's own mailbox must have no entry for this letter, or the change would have gone to
  // the wrong one.
  assert.equal(categories()['<Shared0@example.com>'], undefined);
});
