/*
 * Runs one replay against a fake store, a real standalone store in memory and an engine that
 * accepts, refuses or throws by address. Engine calls, published notices and mail warnings land in
 * one list, so their order among each other is checked and not just their presence. Calendar
 * warnings get a list of their own, because the replay doesn't wait for the calendars.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { AccountsTaskResult } from '../engine/ports.ts';
import { MemoryStore } from '../settings/persistentStore.ts';
import { accountOf, createFakeStore } from './fakeAccounts.ts';
import { createAccountReplay } from './replay.ts';
import { StandaloneAccountStore } from './standaloneStore.ts';

test('every account is tried in order, each failure is told, and the notice always ends', async () => {
  const { store } = createFakeStore(accountOf('cy'), accountOf('ada'), accountOf('bo'));
  const standalone = new StandaloneAccountStore(new MemoryStore());
  for (const name of ['gil', 'mia']) {
    const provider = name === 'gil' ? 'google' : 'm365';
    standalone.put({ accountId: `acc:${name}`, email: `${name}@work.example`, displayName: null, provider });
  }
  // Addresses without an entry here are accepted, so of these accounts cy alone is really added.
  const verdicts: Record<string, AccountsTaskResult> = {
    'ada@mail.example': { ok: false, error: 'store busy' },
    'gil@work.example': { ok: false, error: 'no token' },
  };
  const happened: string[] = [];
  const calendars: string[] = [];
  await createAccountReplay({
    store,
    standalone,
    engine: {
      async addAccount({ email }) {
        happened.push(`add ${email}`);
        // A rejected call must count like a refused one: the replay goes on to the standalone
        // accounts after it.
        if (email.startsWith('bo')) throw new Error('engine stopped');
        return verdicts[email] ?? { ok: true, error: null };
      },
    },
    // Null for mia's m365 stands for a provider without a client; no "add" line may appear for
    // her.
    standaloneConfig: ({ email, provider }) => (provider === 'google' ? { ...accountOf('gil'), email } : null),
    replayCalendars: async () => Promise.reject(new Error('vault unreadable')),
    publish(event) {
      const message = event.event === 'error' ? event.message : '';
      // Cuts the bracketed prefix down to its first word, so the opening notice reads "key …" and
      // the closing one just "retract".
      happened.push(message.replace(/^\[notice-(\w+):.*\]/, '$1'));
    },
    // Calendars go beside the mail, at their own pace.
    warn: (line) => (line.includes('[calendar]') ? calendars : happened).push(line.replace('[tavren-mail]', '!')),
  })();
  // Stored accounts are warned about after their whole loop, standalone ones straight after each
  // attempt.
  assert.deepEqual(happened, [
    'key Restoring your mailboxes after the engine restarted.',
    'add cy@mail.example',
    'add ada@mail.example',
    'add bo@mail.example',
    '! persisted account acc:ada@mail.example was not re-added after the engine started',
    '! persisted account acc:bo@mail.example was not re-added after the engine started',
    'add gil@work.example',
    '! standalone account gil@work.example was not re-added: no token',
    '! standalone account mia@work.example was not re-added: provider is not configured',
    'retract',
  ]);
  assert.deepEqual(calendars, ['![calendar] replay failed: vault unreadable']);
});
