/** What Google and Microsoft keep for a mailbox beside its mail, read and changed through their own interfaces. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, test } from 'vitest';
import type { OAuthProvider } from '../../src/engine/accounts.ts';
import type { ClientCommand, OAuthTokensWire, OutOfOffice } from '../../src/engine/commands.ts';
import type { EngineEvent, EventOf } from '../../src/engine/events.ts';
import type { MailRule } from '../../src/engine/rules.ts';
import type { EngineProcess } from '../../tools/engineProcess.ts';
import { accountAmong, connectAmong, endEngineAmong, startEngineAmong } from '../../tools/providers/engineAmong.ts';
import { startProviders, type Providers } from '../../tools/providers/providers.ts';
import { until } from '../../tools/until.ts';
import { openKeyed } from '../store/open.ts';

/**
 * One set of providers serves all the tests here, while the folder and the engine are made anew
 * for each. So what a test leaves in a mailbox is met by the next one, which is why several tests
 * empty the rules at their end.
 */
let providers: Providers;
let folder: string;
let engine: EngineProcess;
/**
 * Each engine of a test is started with this same map, so one that replaces another within a test
 * finds the sign-ins of before. It is emptied between tests.
 */
const kept = new Map<string, OAuthTokensWire>();

// The `void` keeps the providers from being the result of the hook, since vitest calls a function
// that such a hook returns as its cleanup.
beforeAll(async () => void (providers = await startProviders()));
afterAll(() => providers?.close());
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'provider-settings-'));
  engine = startEngineAmong(providers, join(folder, 'mail.sqlite'), kept);
});
// The engine ends first, because its database lies in the folder that is deleted next. The conduct
// is set back here as well, so that a test that fails halfway does not hand a misbehaving provider
// to the next.
afterEach(async () => {
  await endEngineAmong(engine);
  rmSync(folder, { recursive: true, force: true });
  kept.clear();
  for (const { settings } of [providers.google, providers.microsoft]) settings.behaviour.conduct = 'well';
});

/**
 * The keys are the provider names that the tests loop over, so `SETTINGS[provider]` is the scope
 * to ask for.
 */
const SETTINGS = {
  google: 'https://www.googleapis.com/auth/gmail.settings.basic',
  m365: 'https://graph.microsoft.com/MailboxSettings.ReadWrite',
};
const CONTACTS = {
  google: 'https://www.googleapis.com/auth/contacts.readonly',
  m365: 'https://graph.microsoft.com/Contacts.Read',
};

/**
 * It takes the engine of the moment, also after a test has replaced it. Calling it again for the
 * same address is how a test adds a consent.
 */
const connect = (provider: OAuthProvider, email: string, scopes: string[]) =>
  connectAmong(providers, engine, provider, email, scopes);

/**
 * This is the user's yes within the program. It is apart from the scope that the provider grants,
 * and the rules need both.
 */
async function allow(account_id: string): Promise<void> {
  await engine.ask({ command: 'set_settings', account_id, patch: { rules_scope_granted: true } });
}

/** The answer without its number, or the words of a refusal. */
async function ask(command: Parameters<EngineProcess['ask']>[0]): Promise<unknown> {
  const answer = await engine.ask(command);
  // A task that went well has null here, so the tests compare with null for success and match
  // words for a refusal.
  if (answer.event === 'task_result') return answer.error;
  if (answer.event === 'rules') return answer.rules;
  if (answer.event === 'out_of_office') return answer.out_of_office;
  if (answer.event === 'rule_result') {
    // The request number differs from call to call and would defeat a deep comparison.
    const { event: _, request_id: __, ...result } = answer;
    return result;
  }
  return answer;
}

/** What the provider holds, as it would be for anybody. */
const held = {
  // These are the provider's own arrays and no copies: writing to an element or shortening the
  // array changes what the provider answers from then on.
  google: (email: string) => providers.google.settings.mailbox(email).filters,
  m365: (email: string) => providers.microsoft.settings.mailbox(email).rules,
};

const FROM_ANN: MailRule = {
  name: 'Ann',
  enabled: true,
  conditions: { from: ['ann@example.com', 'ann@example.org'], subject_contains: ['urgent', 'last call'] },
  actions: { mark_read: true, delete: true },
};

/**
 * The two refusals tell apart who has not agreed yet: the first means that the setting in the
 * program is missing, the second that the provider has not granted the scope.
 */
const CONSENT_FIRST = /^scope not granted: this capability needs the opt-in mailbox-settings scope/;
const NOT_GRANTED = /^unsupported by this provider: .*re-consent for this account to enable it/;

// With `as const` the provider stays a literal type, which lets it index `SETTINGS`, `CONTACTS`
// and `held`.
for (const [provider, email] of [
  ['google', 'alice@gmail.com'],
  ['m365', 'bob@contoso.com'],
] as const) {
  // The three answers come in a fixed order: without any yes the program's own setting is asked
  // for, with it the provider's scope is missing, and with both the list is there, though empty.
  test(`${provider}: rules wait for the user's yes, here and at the provider`, async () => {
    const { account_id } = await connect(provider, email, []);
    const list = { command: 'list_rules', account_id } as const;
    assert.match(String(await ask(list)), CONSENT_FIRST);
    await allow(account_id);
    assert.match(String(await ask(list)), NOT_GRANTED);
    await connect(provider, email, [SETTINGS[provider]]);
    assert.deepEqual(await ask(list), []);

    // A start of the program names the usual scopes alone.
    await engine.stop();
    // The same database and the same tokens are used again, and the variable is replaced so that
    // `afterEach` ends the engine that is running.
    engine = startEngineAmong(providers, join(folder, 'mail.sqlite'), kept);
    await engine.ask({ command: 'add_account', config: accountAmong(providers, provider, email) });
    assert.deepEqual(await ask(list), []);
  });

  test(`${provider}: a rule is made, changed and deleted, and what only the provider knows of it stays`, async () => {
    const { account_id } = await connect(provider, email, [SETTINGS[provider]]);
    await allow(account_id);
    const created = (await ask({ command: 'create_rule', account_id, rule: FROM_ANN })) as { rule: MailRule };
    const first = created.rule;
    // The id comes from the answer itself, so this checks that all the rest of the rule comes back
    // just as it was sent.
    assert.deepEqual(created, { ok: true, rule: { ...FROM_ANN, id: first.id } });
    assert.deepEqual(await ask({ command: 'list_rules', account_id }), [first]);

    // This condition is written straight into the provider's copy, as if the user had set it
    // there. The update below does not mention it and must not lose it.
    if (provider === 'google') held.google(email)[0]!.criteria.to = 'team@example.com';
    else held.m365(email)[0]!.conditions.sentToMe = true;
    const rule: MailRule = {
      name: 'Everybody there',
      enabled: true,
      conditions: { sender_domain: 'example.com', has_attachment: true },
      actions: { move_to_folder: 'archive' },
    };
    const update = { command: 'update_rule', account_id, rule_id: first.id!, rule } as const;
    // The id is read from this answer and not taken from `first`, because Gmail has no way to
    // change a filter: it is replaced by a new one with another id.
    const changed = (await ask(update)) as { ok: boolean; rule: MailRule };
    const told = provider === 'google' ? { to: true } : { sent_to_me: true };
    assert.deepEqual(changed.rule, { ...rule, id: changed.rule.id, conditions: { ...rule.conditions, ...told } });
    // Exactly one rule in the list also shows that the earlier one is gone.
    assert.deepEqual(await ask({ command: 'list_rules', account_id }), [changed.rule]);
    // The mailbox is asked again here, since the filter that was changed above may no longer be
    // the one in force.
    const foreign =
      provider === 'google' ? held.google(email)[0]!.criteria.to : held.m365(email)[0]!.conditions.sentToMe;
    assert.ok(foreign);

    assert.equal(await ask({ command: 'delete_rule', account_id, rule_id: changed.rule.id! }), null);
    assert.deepEqual(held[provider](email), []);
  });

  test(`${provider}: whatever the provider answers, a rule is there once or the user hears that it is not`, async () => {
    const { account_id } = await connect(provider, email, [SETTINGS[provider]]);
    await allow(account_id);
    const { behaviour } = providers[provider === 'google' ? 'google' : 'microsoft'].settings;
    const create = { command: 'create_rule', account_id, rule: FROM_ANN } as const;
    // Each entry has the conduct, the number of rules held afterwards, and the words of the
    // refusal, where undefined means that the rule is made. The order matters, as nothing is
    // emptied in between: the first four must leave 0, 'busy' makes the one rule, and 'cut' asks
    // for the same rule again and must still find 1, not 2.
    const conducts = [
      ['forgetful', 0, /reported success/],
      ['page', 0, /cannot be understood/],
      ['refusal as 200', 0, /cannot be understood/],
      ['silent', 0, /did not answer in time/],
      ['busy', 1, undefined],
      ['cut', 1, undefined],
    ] as const;
    for (const [conduct, count, words] of conducts) {
      // Just one POST is answered badly, so a second attempt meets a provider that behaves.
      Object.assign(behaviour, { conduct, which: /^POST/, times: 1 });
      const answer = await ask(create);
      if (words) assert.match(String(answer), words, conduct);
      else assert.partialDeepStrictEqual(answer, { ok: true, rule: { name: 'Ann' } }, conduct);
      assert.equal(held[provider](email).length, count, conduct);
    }
    // Two equal requests at the same time must make one rule: the one from above and this one are
    // 2, and a duplicate would give 3.
    const twice = { ...create, rule: { ...FROM_ANN, name: 'Twice', actions: { mark_read: true } } };
    await Promise.all([ask(twice), ask(twice)]);
    assert.equal(held[provider](email).length, 2);
    // This leaves the first rule alone, which the failing change further down starts from.
    held[provider](email).length = 1;

    // A list that cannot be read is no empty one.
    Object.assign(behaviour, { conduct: 'page', which: /^GET/, times: Infinity });
    // With `times` at Infinity no repeated attempt gets through either, so the failure must reach
    // the user.
    assert.match(String(await ask({ command: 'list_rules', account_id })), /cannot be understood/);
    behaviour.conduct = 'well';

    // Of a change that fails on its way, the rule of before is left.
    const rule_id = held[provider](email)[0]!.id;
    // The pattern covers both ways of changing a rule, a POST of a new one at Google and a PATCH
    // at Microsoft.
    Object.assign(behaviour, { conduct: 'page', which: /^(POST|PATCH)/, times: Infinity });
    const rule = { ...FROM_ANN, actions: { mark_read: true } };
    assert.match(String(await ask({ command: 'update_rule', account_id, rule_id, rule })), /cannot be understood/);
    behaviour.conduct = 'well';
    assert.partialDeepStrictEqual(await ask({ command: 'list_rules', account_id }), [FROM_ANN]);
    // The mailbox outlives this test, and later ones count its rules from zero.
    held[provider](email).length = 0;
  });

  test(`${provider}: an absence is set for a while, for now, and ended`, async () => {
    const { account_id } = await connect(provider, email, [SETTINGS[provider]]);
    await allow(account_id);
    // Applying takes two steps in this order: the wish is first kept as a setting, and the second
    // command, which carries no content, sends what is kept.
    const apply = async (out_of_office: OutOfOffice) => {
      await engine.ask({ command: 'set_settings', account_id, patch: { out_of_office } });
      return ask({ command: 'apply_out_of_office', account_id });
    };
    const read = () => ask({ command: 'get_out_of_office', account_id });
    // Both texts are equal because Gmail has a single reply text for everybody; two different ones
    // could not come back unchanged there.
    const away: OutOfOffice = {
      enabled: true,
      start: '2030-07-01T07:00:00.000Z',
      end: '2030-07-08T07:00:00.000Z',
      internal_html: '<p>Away</p>',
      external_html: '<p>Away</p>',
      external_audience: 'contacts',
    };
    assert.equal(await apply(away), null);
    assert.deepEqual(await read(), away);
    // What is left has a start but no end, and a period with one side is refused.
    const { end: _, ...half } = away;
    assert.match(String(await apply(half)), /needs both/);
    // The end is equal to the start here, so a period of no length counts as ending too early.
    assert.match(String(await apply({ ...away, end: away.start! })), /before it begins/);
    assert.match(String(await apply({ external_audience: 'all' } as OutOfOffice)), /whether the reply is on/);
    // Markup around a blank is no text: '<p> </p>' is treated like the empty string beside it.
    assert.match(String(await apply({ ...away, internal_html: '<p> </p>', external_html: '' })), /has no text/);
    // None of the four refused wishes may have reached the provider, so the first absence is still
    // read.
    assert.deepEqual(await read(), away);
    const { start: __, ...always } = half;
    assert.equal(await apply({ ...always, external_audience: 'all' }), null);
    // The deep comparison also shows that the start and end of the former absence are gone, and
    // not merely left out of the request.
    assert.deepEqual(await read(), { ...always, external_audience: 'all' });

    const { behaviour } = providers[provider === 'google' ? 'google' : 'microsoft'].settings;
    // A forgetful provider answers that all went well but keeps nothing, so the failure can be
    // noticed only by comparing what it holds afterwards with what was asked.
    Object.assign(behaviour, { conduct: 'forgetful', which: /^(PUT|PATCH)/, times: 1 });
    const other = { ...always, external_audience: 'all', internal_html: '<p>Back</p>', external_html: '<p>Back</p>' };
    assert.match(String(await apply(other as OutOfOffice)), /reported success/);
    // The conduct is still 'forgetful', and the new count lets one more write be lost. As the
    // former one was lost too, the reply is still on with 'Away', so switching it off makes a
    // difference that must be missed.
    behaviour.times = 1;
    const off: OutOfOffice = { enabled: false, external_audience: 'none' };
    assert.match(String(await apply(off)), /reported success/);
    behaviour.times = 1;
    const others = { internal_html: '<p>Back soon</p>', external_html: '<p>Back soon</p>' };
    assert.match(String(await apply({ ...always, ...others, external_audience: 'all' })), /reported success/);
    // The count is used up by now, so the same wish goes through.
    assert.equal(await apply(off), null);
    // Switching off sends no texts and must not wipe those at the provider. 'Away' also shows that
    // none of the lost writes was kept.
    assert.partialDeepStrictEqual(await read(), { enabled: false, internal_html: '<p>Away</p>' });
  });

  test(`${provider}: with the user's yes the address book is read, and what the user did here stays`, async () => {
    const { account_id } = await connect(provider, email, []);
    // The type guard is what allows `event.state` to be read below.
    const isStatus = (event: EngineEvent): event is EventOf<'provider_capability_status'> =>
      event.event === 'provider_capability_status' && event.capability === 'contacts';
    const status = async (state: string) => {
      const isIt = (event: EngineEvent) => isStatus(event) && event.state === state;
      // The status may have come before anybody waits for it, so the past events are searched
      // first. For a state that comes a second time this would find the old event, which is why
      // the second 'ok' below is awaited directly.
      return engine.events.find(isIt) ?? (await engine.until(isIt, 30_000));
    };
    assert.partialDeepStrictEqual(await status('not_connected'), { account_id, capability: 'contacts' });

    const people = Array.from(
      { length: 1200 },
      (_, index) => [`Person ${index}`, `person${index}@example.com`] as const,
    );
    providers.google.settings.mailbox(email).people = people.map(([displayName, value], index) => ({
      resourceName: `people/c${index}`,
      names: [{ displayName }],
      emailAddresses: [{ value }],
    }));
    providers.microsoft.settings.mailbox(email).contacts = people.map(([displayName, address], index) => ({
      id: `AAA${index}`,
      displayName,
      emailAddresses: [{ address }],
    }));
    // This contact of the user's own shares its address with person 7 of the provider, and neither
    // may swallow the other.
    const typed = { account_id, contact_id: 'own', display_name: 'My Ann', emails: ['person7@example.com'] };
    await engine.ask({ command: 'upsert_contact', contact: typed });
    // The two scopes are granted one after the other, so that the second consent has an earlier
    // one to lose. The list of rules below fails if it does.
    await connect(provider, email, [SETTINGS[provider]]);
    await connect(provider, email, [CONTACTS[provider]]);
    await status('ok');
    // One permission does not take the place of another.
    await allow(account_id);
    assert.ok(Array.isArray(await ask({ command: 'list_rules', account_id })));
    const contacts = async (prefix: string) => {
      const answer = await engine.ask({ command: 'query_contacts', prefix, limit: 5000 });
      return (answer as EventOf<'contacts'>).contacts;
    };
    // The 1200 people and the user's own contact make 1201. 'My Ann' is among them because the
    // prefix is also compared with addresses, and hers begins with 'person'.
    assert.equal((await contacts('person')).length, 1201);
    // Many names begin with 'Person 8', such as 'Person 80', so the first one is checked by its
    // address before it is deleted.
    const [eighth] = await contacts('Person 8');
    assert.partialDeepStrictEqual(eighth, { source: 'provider', email: 'person8@example.com' });
    await engine.ask({ command: 'delete_contact', account_id, contact_id: eighth!.contact_id! });
    const [ninth] = await contacts('Person 9');
    await engine.ask({ command: 'upsert_contact', contact: { ...ninth!, display_name: 'Mum' } });

    // People 0 to 99 are left at the provider, with 8 and 9 among them, so the next reading meets
    // both contacts that the user has touched.
    providers.google.settings.mailbox(email).people.splice(100);
    providers.microsoft.settings.mailbox(email).contacts.splice(100);
    // Both waits begin before the clock is moved, or the events could pass unheard.
    const changed = engine.until((event) => event.event === 'contacts_changed', 60_000);
    const isRead = engine.until((event) => isStatus(event) && event.state === 'ok', 60_000);
    // An hour lies between two readings of the address book, and 61 minutes take the clock past
    // it.
    await engine.pass(61 * 60_000);
    await Promise.all([changed, isRead]);
    const left = await contacts('');
    // The 100 people left at the provider less the deleted person 8 make 99: the new reading must
    // not bring the deleted one back.
    assert.equal(left.filter(({ source }) => source === 'provider').length, 99);
    const nameOf = (id: string) => left.find(({ contact_id }) => contact_id === id)?.display_name;
    assert.deepEqual([nameOf('own'), nameOf(ninth!.contact_id!)], ['My Ann', 'Mum']);
  });
}

for (const [provider, email] of [
  ['google', 'alice@gmail.com'],
  ['m365', 'bob@contoso.com'],
] as const) {
  test(`${provider}: a rule moves mail into the folder that the mail server has, and says what it cannot do`, async () => {
    const { account_id } = await connect(provider, email, [SETTINGS[provider]]);
    await allow(account_id);
    // The folders are read straight from the engine's database. It is opened and closed at each
    // call, so that every look sees the present state; `pluck` gives bare values in place of rows.
    const folders = () => {
      const db = openKeyed(join(folder, 'mail.sqlite'), 'ab'.repeat(32));
      const keys = db
        .prepare('SELECT role FROM account_folder WHERE account_id = ?')
        .pluck()
        .all(account_id) as string[];
      db.close();
      return keys;
    };
    await until('the folders are known', () => folders().length > 0);
    // 'Work' comes first, because 'Invoices' is made inside it.
    for (const task of [
      { op: 'create_folder', name: 'Work' },
      { op: 'create_folder', name: 'Invoices', parent: 'Work' },
    ] as const) {
      // The providers may still have the folder from before. Only the end of the key is compared,
      // since the key of a nested folder can carry more than its own name.
      if (!folders().some((key) => key.endsWith(task.name))) {
        assert.equal(await ask({ command: 'execute_task', account_id, task }), null);
      }
    }
    await until('the new folder is known', () => folders().some((key) => key.endsWith('Invoices')));
    const move_to_folder = folders().find((key) => key.endsWith('Invoices'))!;
    const rule: MailRule = { ...FROM_ANN, actions: { move_to_folder, star: true } };
    const created = (await ask({ command: 'create_rule', account_id, rule })) as EventOf<'rule_result'>;
    const isGoogle = provider === 'google';
    // Microsoft cannot star by rule, so the rule is made without it and `lossy` says so; the list
    // then shows the move alone. At Google both actions stay.
    assert.equal(created.lossy, isGoogle ? undefined : true);
    const actions = isGoogle ? rule.actions : { move_to_folder };
    assert.partialDeepStrictEqual(await ask({ command: 'list_rules', account_id }), [{ ...rule, actions }]);

    // Each part takes the place of a whole field of the rule: with `{ from: [' '] }` the subjects
    // of `FROM_ANN` are gone too, so that nothing but a blank sender would be left to match on.
    // The last entry is well formed but too large, and its words are those of the provider's own
    // answer.
    const refusals: [Partial<MailRule>, RegExp][] = [
      [{ conditions: { from: [' '] } }, /would match EVERY message/],
      [{ conditions: { from: ['ann'] } }, /"ann" is no email address/],
      [{ conditions: { from: ['-ann@example.com'] } }, /no email address/],
      [{ conditions: { from: ['*@*'] } }, /no email address/],
      [{ conditions: { sender_domain: '*' } }, /no email address/],
      [{ conditions: 7 as never }, /this is no rule/],
      [{ conditions: { from: ['a@b.c'], sent_to_me: true } as never }, /no rules with "sent_to_me"/],
      [{ actions: {} }, /nothing to do/],
      [{ actions: { move_to_folder: 'Gone' } }, /no such folder/],
      [{ conditions: { from: Array.from({ length: 9000 }, (_, index) => `a${index}@example.com`) } }, /HTTP 400/],
    ];
    for (const [part, words] of refusals) {
      const answer = await ask({ command: 'create_rule', account_id, rule: { ...FROM_ANN, ...part } });
      assert.match(String(answer), words);
    }
    // The one rule is that from above, so no refused rule was made halfway.
    assert.equal(held[provider](email).length, 1);
    held[provider](email).length = 0;
  });
}

test('Gmail: the labels that its user hides there are hidden here, also offline', async () => {
  const email = 'alice@gmail.com';
  const { account_id } = await connect('google', email, []);
  // A `sort_order` from 100000 on is how the database marks a hidden folder here. The roles are
  // joined, so one hidden label reads 'Attic' and none reads ''.
  const hidden = () => {
    const db = openKeyed(join(folder, 'mail.sqlite'), 'ab'.repeat(32));
    const keys = db
      .prepare('SELECT role FROM account_folder WHERE account_id = ? AND sort_order >= 100000 ORDER BY role')
      .pluck()
      .all(account_id);
    db.close();
    return keys.join();
  };
  for (const name of ['Trips', 'Seldom', 'Attic']) {
    assert.equal(await ask({ command: 'execute_task', account_id, task: { op: 'create_folder', name } }), null);
  }
  const { labelVisibility } = providers.google.settings.mailbox(email);
  // 'Seldom' is the counter-example: only 'labelHide' counts as hidden, not a label that is shown
  // while it has unread mail.
  Object.assign(labelVisibility, { Seldom: 'labelShowIfUnread', Attic: 'labelHide' });
  // The labels are read again an hour after the last success, and a changed list also starts a
  // synchronisation that makes the folders anew.
  await engine.pass(61 * 60_000);
  await engine.afterRests('one is hidden', () => hidden() === 'Attic');
  delete labelVisibility.Attic;
  labelVisibility.Trips = 'labelHide';
  const { behaviour } = providers.google.settings;
  // The labels are now unreadable although they have changed. What was kept before must stay in
  // force, and a failed reading must not count as a list without hidden labels.
  Object.assign(behaviour, { conduct: 'page', which: /labels/, times: Infinity });
  await engine.pass(61 * 60_000);
  // Waking makes the folders anew without a fresh list of labels, so 'Attic' can come only from
  // the kept setting.
  await ask({ command: 'wake_account', account_id });
  assert.equal(hidden(), 'Attic');
  behaviour.conduct = 'well';
  // After a failure the next attempt comes in 5 minutes and not in an hour, so 6 are enough.
  await engine.pass(6 * 60_000);
  await engine.afterRests('the other one is hidden', () => hidden() === 'Trips');
});

test('Gmail: a change whose end fails leaves two rules and not none, and says so', async () => {
  const { account_id } = await connect('google', 'alice@gmail.com', [SETTINGS.google]);
  await allow(account_id);
  const created = (await ask({ command: 'create_rule', account_id, rule: FROM_ANN })) as EventOf<'rule_result'>;
  const { behaviour } = providers.google.settings;
  // A filter is changed by making the new one and then deleting the old one. Here every deletion
  // fails, so the change stops between the two steps, with both rules in place.
  Object.assign(behaviour, { conduct: 'busy', which: /^DELETE/, times: Infinity, retryAfterSeconds: 3600 });
  const rule = { ...FROM_ANN, actions: { star: true } };
  const answer = await ask({ command: 'update_rule', account_id, rule_id: created.rule!.id!, rule });
  assert.match(String(answer), /the changed rule is in force, but the earlier one may be too/);
  assert.equal(held.google('alice@gmail.com').length, 2);
  held.google('alice@gmail.com').length = 0;
});

test('Microsoft: a change keeps what only Outlook can set, forwarding shows, and it is done when the rule really has the new senders', async () => {
  const email = 'bob@contoso.com';
  const { account_id } = await connect('m365', email, [SETTINGS.m365]);
  await allow(account_id);
  const created = (await ask({ command: 'create_rule', account_id, rule: FROM_ANN })) as EventOf<'rule_result'>;
  const change = { command: 'update_rule', account_id, rule_id: created.rule!.id! } as const;
  // This is the provider's own object: it is edited below as Outlook would do it and looked at
  // again after the change.
  const [rule] = held.m365(email);
  // No list of folders has this id.
  const forwardTo = [{ emailAddress: { address: 'eve@example.com' } }];
  rule!.actions = { moveToFolder: 'deleteditems', markAsRead: true, forwardTo };
  const actions = { mark_read: true, forward: 'eve@example.com' };
  assert.partialDeepStrictEqual(await ask({ command: 'list_rules', account_id }), [{ actions }]);
  // The wish names marking as read alone, without the move or the forwarding. Both must still be
  // there afterwards, since what the program cannot set is not taken as a wish to remove it.
  const renamed = { ...FROM_ANN, name: 'Renamed', actions: { mark_read: true } };
  assert.partialDeepStrictEqual(await ask({ ...change, rule: renamed }), { ok: true });
  assert.deepEqual(rule!.actions, { moveToFolder: 'deleteditems', markAsRead: true, forwardTo });

  // The PATCH is answered with success but changes nothing, so the old senders are still in the
  // rule. The answer alone must not be believed.
  Object.assign(providers.microsoft.settings.behaviour, { conduct: 'forgetful', which: /^PATCH/, times: 1 });
  const fromEve = { ...renamed, conditions: { from: ['eve@example.com'] } };
  assert.match(String(await ask({ ...change, rule: fromEve })), /reported success/);
  // As a part of an address it would mean the Inbox itself.
  await ask({ command: 'delete_rule', account_id, rule_id: '..' });
  // Each entry begins with the method. If the id is refused before anything is sent, the list has
  // no such deletion, and that passes too.
  const deletions = providers.microsoft.settings.answered.filter((asked) => asked.startsWith('DELETE'));
  assert.ok(
    deletions.every((asked) => asked.includes('/messageRules/')),
    deletions.join(),
  );
  held.m365(email).length = 0;
});

test('mail and settings renew their tokens one after another, so that no sign-in ends', async () => {
  const { microsoft } = providers;
  const { account_id } = await connect('m365', 'bob@contoso.com', [SETTINGS.m365]);
  await allow(account_id);
  // The rounds build on each other: a sign-in that is spoilt by one renewal fails in the next
  // round at the latest.
  for (let round = 0; round < 5; round++) {
    await engine.pass(57 * 60_000);
    // With the tokens ended, both commands below need a new one at the same moment, one for the
    // settings and one for the mail.
    microsoft.endTokens();
    const [rules, woken] = await Promise.all([
      ask({ command: 'list_rules', account_id }),
      ask({ command: 'wake_account', account_id }),
    ]);
    // An empty list and null mean that both went well; a lost sign-in would put the words of a
    // refusal in either place.
    assert.deepEqual([rules, woken], [[], null]);
  }
});

test('Gmail keeps a signature for each address, and tells what it made of it', async () => {
  const email = 'alice@gmail.com';
  const identities = providers.google.settings.mailbox(email).sendAs;
  // The address is added before the account connects, because the identities are read when it
  // first comes online and then not for an hour. Pending is what later shows as `verified: false`.
  identities.push({ sendAsEmail: 'sales@example.com', signature: '', verificationStatus: 'pending' });
  const { account_id } = await connect('google', email, [SETTINGS.google]);
  await allow(account_id);
  const push = {
    command: 'set_signature',
    account_id,
    identity: ' Sales@example.com',
    html: '<b>Al</b><script>1</script>',
  } as const;
  assert.equal(await ask(push), null);
  const { accounts } = (await engine.ask({ command: 'list_accounts' })) as EventOf<'accounts'>;
  // The signature is told without the script, so it is the provider's version that is kept and not
  // the one that was sent.
  assert.partialDeepStrictEqual(accounts[0]!.send_as_identities, [
    { address: { email }, is_default: true, verified: true },
    { address: { email: 'sales@example.com' }, signature_ref: '<b>Al</b>', verified: false },
  ]);
  assert.match(String(await ask({ ...push, identity: 'eve@example.com' })), /does not let this account send as/);
});

test('what no provider of a mailbox offers is refused in the words that the windows know', async () => {
  // No server is started for this account, so the refusals must come without a connection.
  const server = { host: '127.0.0.1', port: 9, security: 'tls', username: 'me', password: 'secret' } as const;
  const account_id = 'acc:me@one.test';
  const config = { account_id, email: 'me@one.test', display_name: null, imap: server, smtp: server };
  await engine.ask({ command: 'add_account', config });
  // Each subject brings its own verb, 'is' or 'are', to fit into the sentence that is built below.
  const refusals: [Omit<ClientCommand, 'request_id'>, string][] = [
    [{ command: 'list_rules', account_id } as ClientCommand, 'server rules are'],
    [{ command: 'create_rule', account_id, rule: FROM_ANN } as ClientCommand, 'creating server rules is'],
    [{ command: 'delete_rule', account_id, rule_id: '1' } as ClientCommand, 'deleting server rules is'],
    [{ command: 'get_out_of_office', account_id } as ClientCommand, 'out-of-office is'],
    [{ command: 'apply_out_of_office', account_id } as ClientCommand, 'setting out-of-office is'],
    [{ command: 'set_signature', account_id, identity: 'me', html: '' } as ClientCommand, 'server-side signatures are'],
  ];
  // The user's yes was not given for this account either, yet the answer is not the one that asks
  // for it: what the provider lacks is said first, as a yes would not help. The whole sentence is
  // compared, since the windows go by these words.
  for (const [command, subject] of refusals) {
    const words = `unsupported by this provider: ${subject} not supported by this provider`;
    assert.equal(await ask(command as ClientCommand), words);
  }
  assert.equal(await ask({ command: 'list_rules', account_id: 'acc:no' }), 'unknown or inactive account: acc:no');
});
