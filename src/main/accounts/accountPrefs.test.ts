import assert from 'node:assert/strict';
import { test } from 'vitest';
import { MemoryStore } from '../settings/persistentStore.ts';
import { AccountPrefsStore } from './accountPrefs.ts';

test('a name is kept clean and short, an empty one gives the account its own back', () => {
  const settings = new MemoryStore();
  const prefs = new AccountPrefsStore(settings);
  assert.deepEqual(prefs.setDisplayName('a', ' Ada\tat\r\n  work\u0085'), { a: 'Ada at work' });
  assert.deepEqual(prefs.setDisplayName('b', 'x'.repeat(130)), { a: 'Ada at work', b: 'x'.repeat(80) });
  assert.deepEqual(prefs.setDisplayName(' ', 'Nobody'), prefs.getOverrides());
  assert.deepEqual(prefs.rekeyAccount('platform:1', 'a'), prefs.getOverrides());
  assert.deepEqual(prefs.rekeyAccount('a', ' c '), { b: 'x'.repeat(80), c: 'Ada at work' });
  assert.deepEqual(prefs.setDisplayName('b', '   '), { c: 'Ada at work' });

  for (const foreign of [['Ada'], 'Ada', null]) {
    settings.set('accounts.displayNameOverrides', foreign);
    assert.deepEqual(prefs.getOverrides(), {});
  }
  settings.set('accounts.displayNameOverrides', { '': 'Nobody', a: ' ', b: 5, c: 'Cy' });
  assert.deepEqual([prefs.getOverrides(), prefs.getOverride('toString')], [{ c: 'Cy' }, null]);
});
