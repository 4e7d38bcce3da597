/*
 * These tests run the settings file against real temporary folders and the appearance store
 * against a store in memory. The file tests build a store, write through it and then look at the
 * folder or open a second store on it, because only a second one shows what reached the disk. The
 * appearance tests share one `MemoryStore` between several `AppearanceStore` objects, so a choice
 * made through one must be visible through the next.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { AppearanceStore } from './appearanceStore.ts';
import { buildPersistentStore, MemoryStore } from './persistentStore.ts';
import type { PersistentStore } from './persistentStore.ts';

/**
 * Spelled out instead of taken from the store's options, so that a changed name fails here.
 */
const FILE = 'tavren-mail-appearance.json';
const newFolder = () => mkdtempSync(join(tmpdir(), 'settings-'));

test('every key and value survives a restart, in a file that only its owner can read', () => {
  const folder = newFolder();
  // Starts with wider rights and an older key: the first must be narrowed, the second must survive
  // later writes.
  writeFileSync(join(folder, FILE), '{"old":1}', { mode: 0o644 });
  // Keys that a plain object or careless quoting would spoil: dots, `__proto__`, a quote and a
  // line break.
  const values: [key: string, value: unknown][] = [
    ['view.active.ann.b@mail.example.org', 'classic'],
    ['__proto__', { 'x.y': [1, null] }],
    ['quote"\n', '“ü”'],
  ];
  const store = buildPersistentStore(folder);
  // Checked before the first `set`, so it is opening the file that narrows the mode, not the later
  // rewrite.
  assert.equal(statSync(join(folder, FILE)).mode & 0o777, 0o600);
  for (const [key, value] of values) store.set(key, value);

  const reopened = buildPersistentStore(folder);
  // `toString` was never stored; a lookup that reached inherited object members would not give
  // 'none'.
  assert.deepEqual(
    [...values.map(([key]) => reopened.get(key, 'none')), reopened.get('old', 0), reopened.get('toString', 'none')],
    [...values.map(([, value]) => value), 1, 'none'],
  );
  assert.equal(statSync(join(folder, FILE)).mode & 0o777, 0o600);
  assert.deepEqual(readdirSync(folder), [FILE]);
});

// The first two fail to parse; `[]` and `null` parse but are no JSON object. All four must end in
// the store that saves nothing.
for (const damage of ['{"outbox.queue": [{"to"', '', '[]', 'null']) {
  test(`a damaged file (${damage || 'empty'}) stays as it is while the application works`, () => {
    const folder = newFolder();
    writeFileSync(join(folder, FILE), damage);
    const store = buildPersistentStore(folder);
    store.set('appearance.theme', 'light');
    assert.equal(store.state().kind, 'unreadable');
    assert.equal(store.get('appearance.theme', 'dark'), 'light');
    assert.equal(readFileSync(join(folder, FILE), 'utf8'), damage);
  });
}

test('a write that fails is told, changes nothing and leaves no other file', () => {
  const folder = newFolder();
  // The order matters: opened with no file, the store is ready and will try to save. Were the
  // folder made first, reading would fail, the store would keep to memory and `set` would not
  // throw.
  const store = buildPersistentStore(folder);
  // A folder in the file's place cannot be replaced, whoever runs the test.
  mkdirSync(join(folder, FILE));
  assert.throws(() => store.set('outbox.queue', ['lost']));
  // The value is put in memory before saving, so this holds only because a failed save takes it
  // out again.
  assert.equal(store.get('outbox.queue', 'none'), 'none');
  assert.deepEqual(readdirSync(folder), [FILE]);
});

const appearanceOf = (store: PersistentStore, isDark = false) =>
  new AppearanceStore(
    store,
    () => isDark,
    () => false,
    'linux',
  );

test('appearance: defaults, stored choices, the system’s theme, and nonsense in the file', () => {
  const store = new MemoryStore();
  // The theme is dark although the system reports light: the default preference is 'dark', not
  // 'system'.
  const first = {
    theme: 'dark',
    themePreference: 'dark',
    density: 'comfortable',
    platform: 'linux',
    reducedMotion: false,
    motion: 'system',
    direction: 'ltr',
  };
  assert.deepEqual(appearanceOf(store).resolve(), first);

  const appearance = appearanceOf(store);
  appearance.setMotionPreference('reduced');
  appearance.setThemePreference('system');
  assert.deepEqual(appearanceOf(store).resolve(), {
    ...first,
    theme: 'light',
    themePreference: 'system',
    motion: 'reduced',
  });
  assert.equal(appearanceOf(store, true).resolve().theme, 'dark');

  assert.throws(() => appearance.setMotionPreference('off'), /invalid motion/);
  assert.throws(() => appearance.setDirection('auto'), /invalid direction/);
  // Asked of the store directly, because `getDirection()` would hide a wrongly stored value behind
  // its default.
  assert.equal(store.get('appearance.direction', 'unset'), 'unset');

  // Goes round the setter, as a file edited by hand would; any JSON value is accepted at this
  // level.
  store.set('appearance.direction', 42);
  assert.equal(appearance.getDirection(), 'ltr');
});
