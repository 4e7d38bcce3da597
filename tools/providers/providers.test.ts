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
afterAll(() => providers?.close());

async function signIn(plan: Plan): Promise<Told> {
  const program = fork(join(import.meta.dirname, 'signIn.fixture.ts'), [], providers.forkOptions);
  program.send(plan);
  const [told] = (await Promise.race([
    once(program, 'message'),
    once(program, 'exit').then(() => assert.fail('the program ended')),
  ])) as [Told];
  return told;
}

test('one signs in at Google, and the mailbox opens with the token', async () => {
  const { id, secret } = providers.google.identity.client;
  const told = await signIn({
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
  });
  const usedTwice = 'refused: invalid_grant';
  assert.deepEqual(told, { who: 'alice@gmail.com', imapWithFirst: 'ok', imap: 'ok', smtp: 'ok', usedTwice });
  assert.deepEqual(providers.google.identity.grants(), [], 'a refresh token used twice ends the sign-in');
});

test('a shared mailbox at Microsoft opens only with a token for mail, of one who may', async () => {
  const base = 'https://login.microsoftonline.com/common/oauth2/v2.0';
  const plan: Plan = {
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
  providers.microsoft.shared['team@contoso.com'] = ['bob@contoso.com'];
  const { who, imapWithFirst, imap, smtp } = await signIn(plan);
  assert.deepEqual([who, imap, smtp], ['bob@contoso.com', 'ok', 'ok']);
  assert.match(imapWithFirst, /refused/);
  assert.match((await signIn({ ...plan, user: 'eve@contoso.com' })).imap, /refused/);
});
