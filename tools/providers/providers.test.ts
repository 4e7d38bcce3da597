/*
 * Runs whole sign-ins against the local Google and Microsoft, from a child process in their
 * network, and compares what it reports with what the providers hold. One set of providers serves
 * all the tests, so mailboxes, shared lists and conduct set in one test are still there in the
 * next. A test takes a plan, changes scopes, user or requests in a copy, and hands it to `signIn`.
 * The providers live in the test's own process, so a test can prepare or inspect their state
 * directly while the child sees them over the wire.
 */
import assert from 'node:assert/strict';
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { MICROSOFT_TENANT } from './identityProvider.ts';
import { startProviders, type Providers } from './providers.ts';
import type { Plan, Told } from './signIn.fixture.ts';

let providers: Providers;
beforeAll(async () => void (providers = await startProviders()));
// Runs even when `beforeAll` has failed, and then `providers` is still undefined, hence the `?.`.
afterAll(() => providers?.close());

async function signIn(plan: Plan): Promise<Told> {
  // The fork options start Node through the command that enters the network, because the test
  // process itself stays outside, where these host names do not lead to the providers.
  const program = fork(join(import.meta.dirname, 'signIn.fixture.ts'), [], providers.forkOptions);
  program.send(plan);
  // A child that dies before it reports would otherwise leave the test waiting until its timeout.
  // When it exits after its report, the late failure goes unnoticed, because the race is already
  // settled.
  const [told] = (await Promise.race([
    once(program, 'message'),
    once(program, 'exit').then(() => assert.fail('the program ended')),
  ])) as [Told];
  return told;
}

/**
 * A function and not a constant, since `providers` is assigned in `beforeAll`, after this module
 * has loaded.
 */
function googlePlan(): Plan {
  const { id, secret } = providers.google.identity.client;
  return {
    issuer: 'https://accounts.google.com',
    authorize: 'https://accounts.google.com/o/oauth2/v2/auth',
    token: 'https://oauth2.googleapis.com/token',
    clientId: id,
    secret,
    scope: 'openid email https://mail.google.com/ https://www.googleapis.com/auth/gmail.modify',
    user: 'alice@gmail.com',
    mailbox: 'alice@gmail.com',
    imap: 'imap.gmail.com',
    smtp: 'smtp.gmail.com',
  };
}

function microsoftPlan(): Plan {
  const base = 'https://login.microsoftonline.com/common/oauth2/v2.0';
  return {
    issuer: `https://login.microsoftonline.com/${MICROSOFT_TENANT}/v2.0`,
    authorize: `${base}/authorize`,
    token: `${base}/token`,
    clientId: providers.microsoft.identity.client.id,
    scope: 'openid profile offline_access Mail.ReadWrite https://outlook.office.com/IMAP.AccessAsUser.All',
    mailScope: 'https://outlook.office.com/IMAP.AccessAsUser.All offline_access',
    user: 'bob@contoso.com',
    mailbox: 'team@contoso.com',
    imap: 'outlook.office365.com',
    smtp: 'smtp.office365.com',
  };
}

test('one signs in at Google, and the mailbox opens with the token', async () => {
  const told = await signIn(googlePlan());
  const usedTwice = 'refused: invalid_grant';
  assert.deepEqual(told, { who: 'alice@gmail.com', imapWithFirst: 'ok', imap: 'ok', smtp: 'ok', usedTwice });
  assert.deepEqual(providers.google.identity.grants(), [], 'a refresh token used twice ends the sign-in');
});

test('a shared mailbox at Microsoft opens only with a token for mail, of one who may', async () => {
  const plan = microsoftPlan();
  // The token check reads this list anew for each token, so an entry made after the start counts
  // at once.
  providers.microsoft.shared['team@contoso.com'] = ['bob@contoso.com'];
  const { who, imapWithFirst, imap, smtp } = await signIn(plan);
  assert.deepEqual([who, imap, smtp], ['bob@contoso.com', 'ok', 'ok']);
  assert.match(imapWithFirst, /refused/);
  // Eve's token is valid, but the check names just her own mailbox for it, as she is not in the
  // list for the team's.
  assert.match((await signIn({ ...plan, user: 'eve@contoso.com' })).imap, /refused/);
});

test('Google keeps settings for those who were allowed to change them', async () => {
  const gmail = 'https://gmail.googleapis.com/gmail/v1/users/me/settings';
  const people = 'https://people.googleapis.com/v1/people/me/connections?personFields=names&requestSyncToken=true';
  const filter = { criteria: { from: 'ann@example.com' }, action: { removeLabelIds: ['INBOX'] } };
  const { settings } = providers.google;
  settings.mailbox('alice@gmail.com').people = [{ resourceName: 'people/c1', names: [{ displayName: 'Ann' }] }];
  const plan = googlePlan();
  const requests = [
    { url: `${gmail}/filters` },
    { method: 'POST', url: `${gmail}/filters`, body: filter },
    { url: `${gmail}/filters/{id}` },
    { method: 'PUT', url: `${gmail}/vacation`, body: { enableAutoReply: true, responseSubject: 'Away', endTime: 5 } },
    { url: people },
  ];
  const scope = (name: string) => `https://www.googleapis.com/auth/${name}`;
  const allowed = `${plan.scope} ${scope('gmail.settings.basic')} ${scope('contacts.readonly')}`;
  const { answers } = await signIn({ ...plan, scope: allowed, requests });
  const [none, created, read, vacation, contacts] = answers!.map(({ body }) => body as Record<string, unknown>);
  assert.deepEqual([none, read], [{}, { id: created!.id, ...filter }]);
  // The number 5 comes back as the text "5", as Google's JSON writes 64-bit integers.
  assert.deepEqual(vacation, { enableAutoReply: true, responseSubject: 'Away', endTime: '5' });
  assert.partialDeepStrictEqual(contacts, { connections: [{ names: [{ displayName: 'Ann' }] }], totalItems: 1 });

  // Without the two added scopes, listing filters still works, but the POST gets 403. No new id
  // then exists for `{id}`, so the third request ends in 404, although the mailbox still holds the
  // filter from the first sign-in.
  const refused = await signIn({ ...plan, requests });
  assert.deepEqual(
    refused.answers!.map(({ status }) => status),
    [200, 403, 404, 403, 403],
  );
  assert.equal(settings.mailbox('alice@gmail.com').filters.length, 1);
});

test('Microsoft keeps settings, for a token of that interface alone, and badly when told so', async () => {
  const me = 'https://graph.microsoft.com/v1.0/me';
  const rules = `${me}/mailFolders/inbox/messageRules`;
  const rule = {
    displayName: 'Ann',
    sequence: 1,
    conditions: { subjectContains: ['a'] },
    actions: { markAsRead: true },
  };
  const away = {
    status: 'scheduled',
    scheduledStartDateTime: { dateTime: '2030-07-01T09:00:00', timeZone: 'W. Europe Standard Time' },
    scheduledEndDateTime: { dateTime: '2030-07-02T09:00:00', timeZone: 'Europe/Berlin' },
  };
  const plan = { ...microsoftPlan(), user: 'carol@contoso.com', mailbox: 'carol@contoso.com' };
  const requests = [
    { method: 'POST', url: rules, body: rule },
    { method: 'PATCH', url: `${rules}/{id}`, body: { displayName: 'Bob' } },
    { method: 'PATCH', url: `${me}/mailboxSettings`, body: { automaticRepliesSetting: away } },
    { url: `${me}/contacts` },
  ];
  const graph = 'https://graph.microsoft.com/MailboxSettings.ReadWrite';
  const allowed = { ...plan, scope: `${plan.scope} ${graph}`, mailScope: `${graph} offline_access`, requests };
  const { settings } = providers.microsoft;
  // The site hands out the same object each time, so `held` shows later changes too.
  const held = settings.mailbox('carol@contoso.com');
  const statuses = async (wanted: Plan) => (await signIn(wanted)).answers!.map(({ status }) => status);
  // The token is meant for this interface, so it passes the first check; the contacts fail at the
  // scopes of their route, which gives 403.
  assert.deepEqual(await statuses(allowed), [201, 200, 200, 403]);
  assert.partialDeepStrictEqual(held.rules, [{ ...rule, displayName: 'Bob' }]);
  // 09:00 in that zone is 07:00 UTC, as summer time puts it two hours ahead in July.
  assert.equal(held.automaticReplies.scheduledStartDateTime.dateTime, '2030-07-01T07:00:00.0000000');
  // Here the token is for Outlook's mail, and the audience is checked before any route is looked
  // up, so all four get 401 and not 403.
  assert.deepEqual(await statuses({ ...plan, requests }), [401, 401, 401, 401]);

  // `which` is tested against the method and path, and `times` falls to 0 with the first POST, so
  // the PATCH after it is treated well. It gets 404 because the rule it names was reported as
  // created but not kept.
  Object.assign(settings.behaviour, { conduct: 'forgetful', which: /^POST/, times: 1 });
  assert.deepEqual(await statuses({ ...allowed, requests: requests.slice(0, 2) }), [201, 404]);
  assert.equal(held.rules.length, 1);
});
