import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import type { AccountSummary } from '../../engine/accounts.ts';
import { RailMapStore } from './railMap.ts';
import {
  buildAccountRoutes,
  registerOAuthAccountsWithEngine,
  routeOAuthAccount,
  type RoutedAccount,
  type RoutingPorts,
} from './rails.ts';

const running: RoutingPorts = { env: {}, engineStatus: () => ({ phase: 'running' }) };
const off = { isRailSettingOn: () => false };
const confirmed = { platformIds: new Set(['platform:2']) };

const routes: [account: RoutedAccount, ports: Partial<RoutingPorts>, isServedByEngine: boolean][] = [
  [{ provider: ' Google ' }, {}, true],
  [{ provider: 'proton' }, {}, false],
  [{ provider: 'google' }, off, false],
  [{ provider: 'google' }, { ...off, env: { TAVREN_ENGINE_OAUTH_RAIL: '1' } }, true],
  [{ provider: 'google', source: 'platform' }, { env: { TAVREN_ENGINE_OAUTH_RAIL: '0' } }, false],
  [{ provider: 'google' }, { engineStatus: () => ({ phase: 'starting' }) }, false],
  [{ provider: 'google' }, { engineStatus: () => undefined }, false],
  [{ provider: 'm365', account_id: 'platform:99', source: 'local' }, confirmed, false],
  [{ provider: 'm365', account_id: 'platform:2', source: 'local' }, confirmed, true],
];

test('the engine serves only cloud-linked mailboxes of its providers, while it runs and may', () => {
  for (const [account, ports, isServedByEngine] of routes) {
    const route = routeOAuthAccount(account, { ...running, ...ports });
    assert.equal(route, isServedByEngine ? 'engineRail' : 'platformReadThrough', JSON.stringify(account));
  }
  const ports = {
    providerFor: () => 'google',
    engineHolds: (id: string) => id === 'acc:ada',
    maySend: (id: string) => id === 'platform:1',
    isLocalAccount: (id: string) => id.startsWith('acc:'),
  };
  assert.deepEqual(buildAccountRoutes(['acc:ada', '', 'platform:1', 'platform:2'], ports, { ...running, ...off }), {
    'acc:ada': { route: 'engine', writable: true },
    'platform:1': { route: 'platform', writable: true },
    'platform:2': { route: 'platform', writable: false },
  });
});

test('the rail map outlives the process, and keeps only what makes sense', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'rails-'));
  const map = new RailMapStore(dir, { now: () => 7 });
  map.upsert('platform:1', ' ', 'engine');
  map.remove('platform:1');
  assert.equal(existsSync(map.filePath), false);
  map.rememberEngineRail('platform:7', 'Google');
  assert.deepEqual(new RailMapStore(dir).getAll(), {
    'platform:7': { provider: 'google', rail: 'engine', resolvedAt: 7 },
  });

  const entries = '{"platform:1":{"provider":"m365","rail":"engine"},"platform:2":{"rail":"engine"}}';
  writeFileSync(map.filePath, entries);
  assert.deepEqual(map.accountIds(), ['platform:1']);
  writeFileSync(map.filePath, `{"v":99,"accounts":${entries}}`);
  assert.deepEqual(map.accountIds(), []);
  assert.match(readFileSync(map.filePath, 'utf8'), /99/);
});

test('registration goes on after a failure, and sends each account once', async () => {
  const rows = [1, 2, 3, 4, 1].map((n): AccountSummary => {
    return { account_id: `platform:${n}`, email: `${n}@work.example`, display_name: null };
  });
  const sent: string[] = [];
  const result = await registerOAuthAccountsWithEngine(rows, {
    providerOf: (accountId) => (accountId === 'platform:3' ? 'proton' : 'M365'),
    engine: {
      async addAccount({ account_id, oauth }) {
        sent.push(`${account_id} ${oauth?.provider}`);
        if (account_id === 'platform:2') throw new Error('engine stopped');
        return { ok: true, error: null };
      },
    },
    onRegistered() {
      throw new Error('disk full');
    },
  });
  assert.deepEqual(result, { registered: ['platform:1', 'platform:4'], skipped: ['platform:2', 'platform:3'] });
  assert.deepEqual(sent, ['platform:1 m365', 'platform:2 m365', 'platform:4 m365']);
});
