/*
 * These tests pass patches to the function from `createSettingsChange` and compare three things:
 * what is stored, what is answered and which followers were told, in what order. `start` gives
 * each run a fresh store in memory and followers that only write down their calls in `told`. Two
 * tests control the timing or failure of a follower by hand, to see what the answer and the store
 * hold meanwhile. The last test is apart from this and feeds `createViewPrefs` good and broken
 * messages.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { AgentAccessStatus } from './agentAccessOutcome.ts';
import { MemoryStore } from './persistentStore.ts';
import { createSettingsChange } from './settingsChange.ts';
import { SettingsStore } from './settingsStore.ts';
import { createViewPrefs } from './viewPrefs.ts';

const AGENT_ACCESS = { enabled: true, port: 7766, tokenRef: 'agent-token:0123456789abcdef' };

const LISTENING: AgentAccessStatus = { enabled: true, listeningPort: 7766, collisionMessage: null };

/**
 * With `isLive` false the optional followers are missing altogether, not merely silent, as before
 * those parts have started. `agentAccess` can be replaced by a promise that the test settles
 * later.
 */
function start({ isLive = true, agentAccess = Promise.resolve(LISTENING) } = {}) {
  const settings = new SettingsStore(new MemoryStore());
  const told: string[] = [];
  // All followers write to one list, so the order between them is compared as well as the calls.
  const tell = (what: string) => () => void told.push(what);
  const change = createSettingsChange(settings, {
    pushSyncFrequency: (seconds) => void told.push(`every ${seconds} s`),
    broadcastAccountRoutesChanged: tell('routes'),
    ...(isLive && {
      reapplyPlatformImport: tell('import'),
      armBrokeredTokenBridge: tell('tokens'),
      agentAccess: () => agentAccess,
    }),
  });
  return { settings, told, change };
}

/**
 * Patches of a case run one after another on the same store. Asking for 30 seconds after 300 still
 * tells 300, so a follower that was handed the patch's own number would fail. In the cloud mailbox
 * case the import is expected twice, with the tokens between and the routes last.
 */
const cases: { name: string; patches: object[]; isLive?: boolean; told: string[] }[] = [
  {
    name: 'what nothing runs by tells nobody',
    patches: [{ semanticSearch: true }, { gmailShortcuts: false }],
    told: [],
  },
  {
    name: 'the engine hears the interval that is stored, not the one that was asked for',
    patches: [{ syncFrequencySec: 300 }, { syncFrequencySec: 30 }],
    told: ['every 300 s', 'every 300 s'],
  },
  {
    name: 'the way to the mail of cloud mailboxes changes at once',
    patches: [{ engineOAuthRail: false, ingestionAutoPopulate: true }],
    told: ['import', 'tokens', 'import', 'routes'],
  },
  {
    name: 'what has yet to start is left out',
    patches: [{ engineOAuthRail: false, ingestionAutoPopulate: true }],
    isLive: false,
    told: ['routes'],
  },
];

for (const { name, patches, isLive = true, told } of cases) {
  test(name, async () => {
    const started = start({ isLive });
    for (const patch of patches) {
      // The comparison is strict: for these patches the answer must equal the stored settings,
      // with no additional property.
      assert.deepEqual(await started.change(patch), started.settings.getAll());
    }
    assert.deepEqual(started.told, told);
  });
}

// The follower does the storing of this switch itself, so when it throws, the old value has to
// remain.
test('the search by meaning is never stored as off with what it knows still there', async () => {
  const settings = new SettingsStore(new MemoryStore());
  // Set on the store directly, so the switch starts as on without telling a follower.
  settings.setSemanticSearch(true);
  let failure: Error | undefined = new Error('the file is in use');
  const change = createSettingsChange(settings, {
    pushSyncFrequency() {},
    broadcastAccountRoutesChanged() {},
    async switchSemanticSearch(isOn) {
      if (failure) throw failure;
      settings.setSemanticSearch(isOn);
    },
  });
  const patch = { semanticSearch: false, gmailShortcuts: false };
  await assert.rejects(change(patch), /in use/);
  const { semanticSearch, gmailShortcuts } = settings.getAll();
  // The failure holds back only the search: the other half of the same patch is stored although
  // the call rejects.
  assert.deepEqual([semanticSearch, gmailShortcuts], [true, false]);
  failure = undefined;
  // The same patch sent again must go through once the obstacle is gone, so the failed try may
  // leave nothing behind that blocks it.
  assert.equal((await change(patch)).semanticSearch, false);
});

test('whether agents can really reach the mail is told beside what is stored', async () => {
  const off = start({ isLive: false });
  // No runtime follower exists here, so the setting is stored but its effect cannot be reported
  // yet.
  assert.deepEqual((await off.change({ agentAccess: AGENT_ACCESS })).agentAccessRuntime, { state: 'deferred' });

  const starting = Promise.withResolvers<AgentAccessStatus>();
  const { settings, change } = start({ agentAccess: starting.promise });
  // Left without `await`: it must hang on the runtime while the next change runs to its end.
  const slow = change({ agentAccess: AGENT_ACCESS });
  await change({ semanticSearch: true });
  // Enabled with no port counts as failed, and the collision message takes precedence over the
  // general text.
  starting.resolve({ ...LISTENING, listeningPort: null, collisionMessage: 'Port 7766 is taken.' });
  // The later answer would otherwise bring back what was before the quicker change.
  assert.deepEqual(await slow, {
    ...settings.getAll(),
    semanticSearch: true,
    agentAccess: AGENT_ACCESS,
    agentAccessRuntime: { state: 'failed', error: 'Port 7766 is taken.' },
  });
});

test('each mailbox’s muted conversations and VIPs stand until a page tells others that can be read', () => {
  const prefs = createViewPrefs();
  // Capitals and surrounding spaces are expected back unchanged, so nothing may be trimmed or
  // folded on the way in.
  const sent = { accountId: 'a', mutedThreadIds: ['t1', ' T2 '], vipSenders: ['Ada@x.example'] };
  prefs.take(sent);
  prefs.take({ accountId: 'b' });
  // Changes the sender's array after it was taken; 'later' must not show up, which requires a
  // copy.
  sent.mutedThreadIds.push('later');
  // Each of these is refused as a whole: a bad `vipSenders` must not clear the muted conversations
  // that the same message leaves out. An entry of 513 characters and a list of 10,001 entries are
  // already too much.
  for (const broken of [
    null,
    [],
    'a',
    { accountId: '' },
    { accountId: ' ' },
    { accountId: 'a', mutedThreadIds: ['t', 7] },
    { accountId: 'a', mutedThreadIds: [' '] },
    { accountId: 'a', vipSenders: 'ada' },
    { accountId: 'a', vipSenders: ['v'.repeat(513)] },
    { accountId: 'a', vipSenders: Array(10_001).fill('v') },
  ]) {
    prefs.take(broken);
  }
  // 'c' was never mentioned and still reads as two empty lists, so callers need no check for
  // unknown accounts.
  assert.deepEqual(
    ['a', 'b', 'c'].map((accountId) => [prefs.mutedThreadIds(accountId), prefs.vipSenders(accountId)]),
    [
      [['t1', ' T2 '], ['Ada@x.example']],
      [[], []],
      [[], []],
    ],
  );
});
