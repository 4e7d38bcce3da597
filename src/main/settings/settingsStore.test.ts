import assert from 'node:assert/strict';
import { test } from 'vitest';
import { SETTINGS_DEFAULTS } from '../../shared/settings/settingsFields.ts';
import { MemoryStore } from './persistentStore.ts';
import { SettingsStore } from './settingsStore.ts';

function open(stored: Record<string, unknown> = {}) {
  const file = new MemoryStore();
  for (const [field, value] of Object.entries(stored)) file.set(`settings.${field}`, value);
  return { file, settings: new SettingsStore(file) };
}
const signature = (text: string) => ({ html: text, text });

test('what is damaged in the file reads as its default, field by field', () => {
  assert.deepEqual(open().settings.getAll(), SETTINGS_DEFAULTS);
  const damaged = {
    ingestionAutoPopulate: 'not-a-bool',
    autonomyDefault: {},
    loadRemoteImagesByDefault: 7,
    signature: 12345,
    syncFrequencySec: 42,
    agentAccess: { enabled: true, port: 80, tokenRef: 'the token itself' },
    remoteImageRules: [1, 2, 3],
    classicPrefs: { listColumnWidthPx: 700, foldersDisclosure: 'sideways', savedSearches: [{ id: 1 }] },
  };
  assert.deepEqual(open(damaged).settings.getAll(), SETTINGS_DEFAULTS);
});

test('a choice that does not exist changes nothing; other nonsense means the default', () => {
  const { settings } = open();
  settings.setPartial({ autonomyDefault: 'auto', syncFrequencySec: 60, onboardingCompleted: true, unknown: 1 });
  for (const wrong of ['superhuman', 42, Number.NaN, null]) {
    settings.setPartial({ autonomyDefault: wrong, syncFrequencySec: wrong, onboardingCompleted: wrong });
  }
  const { autonomyDefault, syncFrequencySec, onboardingCompleted } = settings.getAll();
  assert.deepEqual([autonomyDefault, syncFrequencySec, onboardingCompleted], ['auto', 60, false]);
  assert.deepEqual(settings.setPartial(null), settings.getAll());
});

test('tables are cleaned and replaced as a whole', () => {
  const { settings } = open();
  settings.setRemoteImageRules({
    senders: { ' Ada@A.example ': 'allow', b: 'maybe', '': 'block' },
    domains: { 'B.example': 'block' },
  });
  assert.deepEqual(settings.getAll().remoteImageRules, {
    senders: { 'ada@a.example': 'allow' },
    domains: { 'b.example': 'block' },
  });
  const { remoteImageRules, accountColors } = settings.setPartial({
    remoteImageRules: { senders: {} },
    accountColors: { a: '#ABCDEF', b: 'nope', c: '#fff' },
  });
  assert.deepEqual([remoteImageRules, accountColors], [{ senders: {}, domains: {} }, { a: '#abcdef' }]);
});

test('no page can make the file so large that each start has to wait for it', () => {
  const endless = 'x'.repeat(100_000);
  const { settings } = open();
  settings.setPartial({
    classicPrefs: { savedSearches: [{ id: '1', name: endless, query: 'a' }], pinnedFolderKeys: [endless] },
    lastIdentity: { [endless]: 'a@a.example' },
    accountColors: { [endless]: '#abcdef' },
    remoteImageRules: { senders: { [endless]: 'allow' } },
    signatures: { accounts: { [endless]: signature('Ada') } },
  });
  assert.deepEqual(settings.getAll(), SETTINGS_DEFAULTS);
});

test('the signature of an earlier version serves until one is chosen, and never comes back', () => {
  const { settings } = open({ signature: 'Ada\nFerries & more' });
  assert.deepEqual(settings.signatureFor('a'), { html: 'Ada<br>Ferries &amp; more', text: 'Ada\nFerries & more' });
  settings.setAccountSignature('a', signature('Own'));
  assert.deepEqual([settings.signatureFor('a').text, settings.signatureFor('b').text], ['Own', 'Ada\nFerries & more']);
  settings.setAccountSignature('a', '');
  settings.setAccountSignature(null, '');
  assert.deepEqual([settings.signatureFor('a').text, settings.getAll().signature], ['', '']);
  assert.equal(settings.setSignature('\n\nAda\u0000\t\r\nQuay  \n\n').signatures.default.text, 'Ada\nQuay');
});

test('what belongs to accounts that are gone is forgotten, the rest stays', () => {
  const { settings } = open();
  settings.setSignatures({
    default: signature('All'),
    accounts: { a: signature('A'), b: signature('B') },
    identities: { 'X@a.example': signature('X'), 'y@b.example': signature('Y') },
  });
  settings.setLastIdentity('a', ' X@a.example ');
  settings.setLastIdentity('b', 'y@b.example');
  const { signatures, lastIdentity } = settings.pruneForAccounts(['a'], ['x@A.example']);
  assert.deepEqual(
    [signatures.default.text, Object.keys(signatures.accounts), Object.keys(signatures.identities), lastIdentity],
    ['All', ['a'], ['x@a.example'], { a: 'x@a.example' }],
  );
  // A list that could not be read must not take anything away.
  assert.throws(() => settings.pruneForAccounts(undefined, []));
  assert.deepEqual(Object.keys(settings.getAll().signatures.accounts), ['a']);
  settings.reset();
  assert.deepEqual(settings.getAll(), SETTINGS_DEFAULTS);
});

test('a removed mailbox takes what was set for it along, and nothing of another', () => {
  const { settings } = open();
  const both = <Value>(of: (name: string) => Value, key = (name: string) => `acc:${name}@mail.example`) =>
    Object.fromEntries(['ada', 'bo'].map((name) => [key(name), of(name)]));
  settings.setPartial({
    signatures: {
      default: signature('All'),
      accounts: both(signature),
      identities: { ...both(signature, (name) => `${name}@mail.example`), 'team@mail.example': signature('Team') },
    },
    lastIdentity: both((name) => `${name}@mail.example`),
    accountColors: both(() => '#112233'),
    classicPrefs: { pinnedFolderKeys: Object.keys(both(String)).map((id) => `${id}::Ferries`) },
  });
  settings.forgetAccount('acc:ada@mail.example');
  const left = JSON.stringify(settings.getAll());
  assert.doesNotMatch(left, /ada/);
  assert.deepEqual([left.match(/bo@mail/g)?.length, left.match(/All|Team/g)?.length], [6, 4]);
});
