/*
 * Checks the search for the engine's program against a made-up set of existing paths, so no real
 * file is touched. One test goes through the search order, the other through the error when
 * nothing is found.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { type EngineBinaryLocation, resolveEngineBinary } from './engineBinary.ts';

const RELEASE = '/repo/engine/target/release/tavren-mail-engined';
const DEBUG = '/repo/engine/target/debug/tavren-mail-engined';
const MAC = '/app/engine/tavren-mail-engined-mac';
const WINDOWS = '/app/engine/tavren-mail-engined-win.exe';

/**
 * In the first case the release build exists as well, yet the shipped program wins. In the third,
 * the shipped one is ignored because `isPackaged` stays false.
 */
const cases: { found: string; there: string[]; at: Partial<EngineBinaryLocation> }[] = [
  { found: MAC, there: [RELEASE, MAC], at: { isPackaged: true, resourcesDir: '/app', platform: 'darwin' } },
  { found: WINDOWS, there: [WINDOWS], at: { isPackaged: true, resourcesDir: '/app', platform: 'win32' } },
  { found: RELEASE, there: [DEBUG, RELEASE, MAC], at: { resourcesDir: '/app' } },
  { found: DEBUG, there: [DEBUG], at: {} },
];

test('the engine is found where it was shipped or built', () => {
  for (const { found, there, at } of cases) {
    const exists = (path: string) => there.includes(path);
    // `at` is spread last, so a case overrides these defaults.
    const location = { isPackaged: false, developmentRoot: '/repo', platform: 'linux' as const, exists, ...at };
    assert.equal(resolveEngineBinary(location), found);
  }
});

test('a missing engine is reported with the places that were searched', () => {
  const nowhere = { isPackaged: false, platform: 'linux' as const, exists: () => false };
  assert.throws(
    () => resolveEngineBinary({ ...nowhere, developmentRoot: '/repo' }),
    new Error(`tavren-mail-engined binary not found (tried: ${RELEASE}, ${DEBUG})`),
  );
  // Without a development root there is nothing to try, and the message says so.
  assert.throws(() => resolveEngineBinary(nowhere), /\(tried: <no candidates>\)$/);
});
