/*
 * Checks how the OAuth client of each provider is chosen, which scopes it asks for, how a build's
 * packed clients are read, and how a secret from the environment reaches the encrypted store. The
 * tests of choice and scopes put plain objects in place of the three sources, so that nothing
 * outside the test decides the result. The last two work on real files in temporary folders, with
 * a fake cipher for the secrets. They share the constants below, but no state that they change.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { packedClientsFrom } from '../../../../tools/packedClients.ts';
import type { OAuthProvider } from '../../../engine/accounts.ts';
import { createFakeCipher } from '../../secrets/fakeCipher.ts';
import {
  CAPABILITY_SCOPES,
  type ClientSources,
  DEFAULT_GOOGLE_CLIENT_ID,
  DEFAULT_GOOGLE_SCOPES,
  DEFAULT_M365_CLIENT_ID,
  DEFAULT_M365_SCOPES,
  isStandaloneConfigured,
  PACKED_CLIENTS_FILE,
  parsePackedOAuthClients,
  PROVIDER_SOURCES,
  defaultPackedClientsGet,
  readStandaloneConfig,
} from './clientConfig.ts';
import { migrateOAuthSecretsFromEnv, OAuthSecretStore, secretMigrationLine } from './clientSecrets.ts';

const { google, m365 } = PROVIDER_SOURCES;
const [googleScopes, m365Scopes] = [DEFAULT_GOOGLE_SCOPES, DEFAULT_M365_SCOPES];
const packed = { google: { clientId: 'packed', clientSecret: 'packed-s' }, m365: { clientId: 'packed' } };
/**
 * The blanks around the Microsoft id are there to be trimmed: it has to come out as 'env' in the
 * cases below.
 */
const env = { [google.clientIdEnv]: 'env', [google.clientSecretEnv]: 'env-s', [m365.clientIdEnv]: ' env\n' };
const keychain = {
  [google.clientIdKeychain]: 'key',
  [google.clientSecretKeychain]: 'key-s',
  [m365.clientIdKeychain]: 'key',
};

interface Held {
  env?: Record<string, string>;
  keychain?: Record<string, string>;
  packed?: typeof packed;
}
/**
 * A source left out of a case is empty, and a key that is not held gives null, so that the next
 * source is asked.
 */
const sources = (held: Held): ClientSources => ({
  env: held.env ?? {},
  keychainGet: (key) => held.keychain?.[key] ?? null,
  packedGet: () => held.packed ?? null,
});
const asGoogle = (clientId: string, clientSecret: string) => ({ clientId, clientSecret, scopes: googleScopes });
const asMicrosoft = (clientId: string, tenant = 'common') => ({ clientId, tenant, scopes: m365Scopes });

/**
 * Null stands for a provider without a complete client. Where no source gives a client id, the
 * built-in default takes its place, so only a missing Google secret leads to null.
 */
const cases: [name: string, provider: OAuthProvider, held: Held, client: object | null][] = [
  ['the environment comes first', 'google', { env, keychain, packed }, asGoogle('env', 'env-s')],
  ['then the keychain', 'google', { keychain, packed }, asGoogle('key', 'key-s')],
  ['then what was packed', 'google', { packed }, asGoogle('packed', 'packed-s')],
  [
    'an id and a secret may come from different places',
    'google',
    { env: { [google.clientSecretEnv]: 'env-s' } },
    asGoogle(DEFAULT_GOOGLE_CLIENT_ID, 'env-s'),
  ],
  ['without a secret there is no Google', 'google', { env: { [google.clientIdEnv]: 'env' } }, null],
  ['Microsoft in the same order', 'm365', { env, keychain, packed }, asMicrosoft('env')],
  ['a blank value is none', 'm365', { env: { [m365.clientIdEnv]: ' ' }, packed }, asMicrosoft('packed')],
  ['Microsoft needs nothing', 'm365', {}, asMicrosoft(DEFAULT_M365_CLIENT_ID)],
  ['one organisation', 'm365', { env: { ...env, TAVREN_M365_TENANT: 'acme' } }, asMicrosoft('env', 'acme')],
];
test.each(cases)('the client: %s', (_name, provider, held, client) => {
  assert.deepEqual(readStandaloneConfig(provider, sources(held)), client);
  assert.equal(isStandaloneConfigured(provider, sources(held)), client !== null);
});

test('a capability adds its own permission and takes none away; nothing else adds any', () => {
  const scopesOf = (provider: OAuthProvider, asked: string[], sharedMailbox = false) =>
    readStandaloneConfig(provider, sources({ env }), { capabilities: asked as never, sharedMailbox })?.scopes;
  const { mailbox_settings: settings, calendar, contacts } = CAPABILITY_SCOPES.m365;
  // The scopes follow the order of the table, not that of the request, and calendar, asked for
  // twice, is added once.
  assert.deepEqual(scopesOf('m365', ['calendar', 'mailbox_settings', 'contacts', 'calendar']), [
    ...m365Scopes,
    settings,
    calendar,
    contacts,
  ]);
  // Unknown names add nothing, nor does 'toString', because the lookup goes through the table's
  // own entries instead of indexing it by the asked name.
  assert.deepEqual(scopesOf('google', ['calendar_write', 'Mail.Send', '../x', 'toString']), googleScopes);
  const shared = scopesOf('m365', ['mailbox_settings'], true);
  assert.ok(
    shared?.includes('Mail.ReadWrite.Shared') && shared.includes(settings) && !shared.includes('Mail.ReadWrite'),
  );
});

test('a build packs whole clients alone, and a damaged file holds none', () => {
  const folder = mkdtempSync(join(tmpdir(), 'packed-'));
  const path = join(folder, PACKED_CLIENTS_FILE);
  const packedClients = packedClientsFrom(env);
  writeFileSync(path, JSON.stringify(packedClients));
  assert.deepEqual(defaultPackedClientsGet(folder), {
    google: { clientId: 'env', clientSecret: 'env-s' },
    m365: { clientId: 'env' },
  });
  assert.deepEqual(parsePackedOAuthClients(packedClientsFrom({})), { google: null, m365: null });
  assert.throws(() => packedClientsFrom({ [google.clientIdEnv]: 'env' }), /Set both/);
  // The first text is no JSON, and the next two have the wrong shape. In the last, Google lacks
  // its secret, and this discards the complete Microsoft client as well.
  for (const damaged of ['{', 'null', '[]', '{"google":{"clientId":"a"},"m365":{"clientId":"b"}}']) {
    writeFileSync(path, damaged);
    assert.equal(defaultPackedClientsGet(folder), null, damaged);
  }
  assert.equal(defaultPackedClientsGet(undefined), null);
});

test('the secret of the environment is kept encrypted for starts without it, and follows its changes', () => {
  const folder = mkdtempSync(join(tmpdir(), 'secrets-'));
  const cipher = createFakeCipher();
  const store = new OAuthSecretStore(folder, cipher);
  const key = google.clientSecretKeychain;
  const lines: (string | null)[] = [];
  const migrate = (secret?: string) => {
    const [result] = migrateOAuthSecretsFromEnv(
      store,
      secret === undefined ? {} : { [google.clientSecretEnv]: secret },
    );
    lines.push(secretMigrationLine(result!));
    return result!.status;
  };
  // While the cipher can't encrypt, the secret is refused and no file may appear.
  cipher.isAvailable = false;
  assert.equal(migrate('first-s'), 'refused');
  assert.equal(existsSync(store.filePath), false);
  cipher.isAvailable = true;
  assert.deepEqual([migrate(' '), migrate('first-s'), migrate('first-s')], ['absent', 'seeded', 'unchanged']);
  // A start without the variable leaves the copy alone, and a second store on the same folder then
  // reads it from the file.
  assert.deepEqual([migrate('second-s'), migrate()], ['updated', 'absent']);
  assert.equal(new OAuthSecretStore(folder, cipher).get(key), 'second-s');
  assert.doesNotMatch(lines.join('\n'), /first-s|second-s/);
  // Latin1 turns each byte into one character, so the search works even on bytes that are no valid
  // UTF-8.
  assert.ok(!/first-s|second-s/.test(readFileSync(store.filePath, 'latin1')), store.filePath);
  assert.deepEqual(lines.slice(0, 3), [
    `[tavren-mail][oauth-secret] could NOT move ${key} into the OS keychain (the system's keychain is unavailable) — it stays env-only for this launch, and a launch without the env will fail closed`,
    null,
    `[tavren-mail][oauth-secret] seeded ${key} from TAVREN_GOOGLE_CLIENT_SECRET → encrypted at rest (OS keychain)`,
  ]);

  // One key outside the list, then an empty text, a number, and 4097 characters where 4096 are
  // allowed.
  const refused = [store.put('tavren.other', 'x'), ...['', 7, 'x'.repeat(4097)].map((value) => store.put(key, value))];
  assert.ok(refused.every(({ ok }) => !ok));
  // The second removal finds nothing and says so; with the last record the file goes too.
  assert.deepEqual([store.get('tavren.other'), store.remove(key), store.remove(key)], [null, true, false]);
  assert.equal(existsSync(store.filePath), false);
});
