/*
 * Checks what a build carries with it: its manifest, the cloud address it may use, and its
 * revision stamp. The manifest is sought in a disk made of a plain record, so no real file decides
 * the outcome. Addresses are judged twice, as packaged and as in development, since only a
 * packaged build is held to the allowed origins.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { findClientPackageJson, parseBuildConfig, readBuildConfig, readBuildShaFromPlist } from './buildConfig.ts';
import { checkServiceUrl, resolveTavrenApiUrl } from './serviceUrl.ts';

const filesOf = (contents: Record<string, string>) => ({
  exists: (path: string) => path in contents,
  read: (path: string) => contents[path] ?? '',
});

test('the manifest is found up to eight folders up, past damaged and foreign ones', () => {
  const files = filesOf({
    '/a/package.json':
      '{"name":"tavren-mail-client","tavrenBuild":{"crashSubmitUrl":"https://c.example","pushRelayUrl":""}}',
    '/a/b/package.json': '{"name":"other"}',
    '/a/b/c/package.json': '{',
  });
  assert.equal(findClientPackageJson('/a/b/c/d', files), '/a/package.json');
  // The starting folder counts as the first look, so from `8` the folder `/a` is the eighth and
  // last. One level deeper it is out of reach.
  assert.equal(findClientPackageJson('/a/2/3/4/5/6/7/8', files), '/a/package.json');
  assert.equal(findClientPackageJson('/a/2/3/4/5/6/7/8/9', files), undefined);
  const absent = {
    updateOrigins: { primary: undefined, secondary: undefined },
    updateKey: undefined,
    pushRelayUrl: undefined,
  };
  // The empty `pushRelayUrl` counts as absent, as an empty text is no value.
  assert.deepEqual(readBuildConfig(files, '/a'), { ...absent, crashSubmitUrl: 'https://c.example' });
  assert.deepEqual(parseBuildConfig({ tavrenBuild: { updateOrigins: 'x' } }), { ...absent, crashSubmitUrl: undefined });
});

const ORIGIN = 'https://api.tavren.example';
/**
 * Whole origins are compared: another port, scheme or longer host name is a different origin,
 * while a path makes no difference. A user name and password are refused even on the allowed host,
 * and in development too.
 */
const VERDICTS: [raw: unknown, packaged: string, development: string][] = [
  [` ${ORIGIN}/v2 `, 'ok', 'ok'],
  [`${ORIGIN}:8443`, 'origin_not_allowed', 'ok'],
  ['http://api.tavren.example', 'origin_not_allowed', 'ok'],
  [`${ORIGIN}.evil.example`, 'origin_not_allowed', 'ok'],
  ['http://127.0.0.1:3000', 'origin_not_allowed', 'ok'],
  ['https://ann:pw@api.tavren.example', 'credentials_in_url', 'credentials_in_url'],
  ['ftp://api.tavren.example', 'unsupported_scheme', 'unsupported_scheme'],
  ['::::', 'unparseable', 'unparseable'],
  ['  ', 'empty', 'empty'],
  [undefined, 'empty', 'empty'],
];

for (const [raw, packaged, development] of VERDICTS) {
  test(`service address ${String(raw)}: ${packaged} when packaged, ${development} in development`, () => {
    const verdicts = [true, false].map((isPackaged) => {
      const verdict = checkServiceUrl(raw, { isPackaged, allowedOrigins: [ORIGIN] });
      return verdict.ok ? 'ok' : verdict.reason;
    });
    assert.deepEqual(verdicts, [packaged, development]);
  });
}

test('a refused address is named once, a blank one never, and the default serves', () => {
  const lines: string[] = [];
  const resolve = (url: string) => resolveTavrenApiUrl({ TAVREN_API_URL: url }, true, (line) => lines.push(line));
  // Both fall back to the default, but a blank address counts as not set and leaves no line.
  assert.deepEqual([resolve(' '), resolve('https://evil.example')], [ORIGIN, ORIGIN]);
  assert.deepEqual(lines, [
    `[tavren-mail][security] TAVREN_API_URL ignored (origin_not_allowed) — a packaged build accepts only ${ORIGIN}; using ${ORIGIN}`,
  ]);
});

test('the build stamp is read from the property list', () => {
  const plist = (value: string) => `<dict><key>TavrenMailBuildSHA</key>\n  <string>${value}</string></dict>`;
  // Seven hex digits are the shortest stamp accepted, and capitals come back in lower case.
  assert.equal(readBuildShaFromPlist(plist('A4C123B')), 'a4c123b');
  assert.equal(readBuildShaFromPlist(plist('not-a-sha')), undefined);
});
