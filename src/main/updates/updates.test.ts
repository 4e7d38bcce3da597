/** The plain parts of updates: addresses, their file, the record of the last check, and release notes. */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { formatLastUpdateCheckLine, LAST_UPDATE_CHECK_FILENAME, loadLastUpdateCheck } from './lastUpdateCheck.ts';
import { formatUpdatePromptDetail } from './releaseNotes.ts';
import { applyRuntimeAppUpdateConfig, parseAppUpdateYml } from './updateConfig.ts';
import { resolveSecondaryUpdateFeedUrl, resolveUpdateFeedUrl } from './updateOrigins.ts';
import { compareVersions } from './versions.ts';

/**
 * It has no slash at its end. The first origin is expected back just so, while an accepted second
 * origin gets a slash added.
 */
const PRIMARY = 'https://one.example/mail';
const newFolder = () => mkdtempSync(join(tmpdir(), 'updates-'));

// Each row holds what the environment names, the address that must be used and how many lines are
// logged. Nothing or a blank falls back to the first origin silently. Another host, plain http or
// a loopback address falls back too, but with one line.
test.each([
  [undefined, PRIMARY, 0],
  [' ', PRIMARY, 0],
  ['https://one.example/staged', 'https://one.example/staged', 0],
  ['https://two.example/mail', PRIMARY, 1],
  ['http://one.example/mail', PRIMARY, 1],
  ['https://127.0.0.1/mail', PRIMARY, 1],
])('the environment may name another folder of the first origin: %s', (named, url, warnings) => {
  const lines: string[] = [];
  const env = { TAVREN_MAIL_UPDATE_FEED_URL: named };
  assert.equal(
    resolveUpdateFeedUrl(env, (line) => lines.push(line), PRIMARY),
    url,
  );
  assert.equal(lines.length, warnings);
  // Without a first origin it must throw, whatever the environment names. With `assert.fail` as
  // the log, a line written before that would throw an error of its own.
  assert.throws(() => resolveUpdateFeedUrl(env, assert.fail, ''), /updateOrigins\.primary is missing/);
});

// Null and blanks mean that there is no second origin, which is no mistake and logs nothing. An
// accepted address comes back trimmed and with a slash at its end. Port 8443 makes another origin
// of the same host, but another folder on it doesn't.
test.each([
  [null, undefined, undefined],
  ['  ', undefined, undefined],
  [' https://two.example/mail', 'https://two.example/mail/', undefined],
  ['https://one.example:8443/', 'https://one.example:8443/', undefined],
  ['http://two.example/', undefined, 'not a safe https URL'],
  ['https://two.example/#x', undefined, 'not a safe https URL'],
  ['https://ann:pw@two.example/', undefined, 'credentials in URL'],
  ['https://one.example/other', undefined, 'same origin as the primary (not an independent origin)'],
])('the second origin is one of its own: %s', (candidate, url, refusal) => {
  const lines: string[] = [];
  assert.equal(
    resolveSecondaryUpdateFeedUrl(PRIMARY, candidate, (line) => lines.push(line)),
    url,
  );
  assert.deepEqual(
    lines,
    refusal ? [`[auto-update] CONFIG ERROR: secondary update origin refused (${refusal}) — running single-origin`] : [],
  );
});

test('the client is pointed at a feed by a file that only its owner reads, and at nothing unsafe', async () => {
  // The folder `new` doesn't exist yet, so that the test can tell whether a refused call has
  // created anything.
  const userDataDir = join(newFolder(), 'new');
  const updater = { configPath: undefined as string | undefined };
  const lines: string[] = [];
  const apply = (feedUrl: string, channel?: string) =>
    applyRuntimeAppUpdateConfig({ updater, userDataDir, feedUrl, channel, log: (line) => lines.push(line) });
  // Both values end up as lines of a text file. The line break in the second address would add a
  // `channel` line of its own there.
  for (const url of [
    'http://a.example',
    'https://a.example/\nchannel: x',
    "https://a.example/'",
    'https://a.example/#',
  ]) {
    assert.equal(await apply(url), undefined);
  }
  for (const channel of ['a b', 'a/b', 'a"b']) assert.equal(await apply(PRIMARY, channel), undefined);
  // Four addresses and three channels make seven refusals. All calls share `lines`, so the count
  // covers both loops.
  assert.equal(lines.filter((line) => line.includes('refusing to write')).length, 7);
  assert.throws(() => statSync(userDataDir), /ENOENT/);

  const path = await apply(PRIMARY, 'beta');
  assert.equal(updater.configPath, path);
  const text = readFileSync(path!, 'utf8');
  assert.equal(
    text,
    `provider: generic\nurl: ${PRIMARY}\nupdaterCacheDirName: tavren-mail-client-updater\nchannel: beta\n`,
  );
  // The mask drops the bits for the kind of file and leaves the permissions.
  assert.equal(statSync(path!).mode & 0o777, 0o600);
  assert.equal(parseAppUpdateYml(text)?.url, PRIMARY);
  // The text ends with a line break, so the `x` becomes a further line that is no setting. One bad
  // line makes the whole file count for nothing.
  for (const other of [
    text.replace('https', 'http'),
    text.replace('tavren-mail-client-updater', '../..'),
    `${text}x`,
    '',
  ]) {
    assert.equal(parseAppUpdateYml(other), undefined);
  }
});

test('a damaged record stays as it is, and is never taken for good news', () => {
  const good = { at: 1, outcome: 'up-to-date', detail: '0.7.0' };
  // Broken JSON, a list instead of a record, a time that is text, and an unknown outcome.
  const damaged = ['{', '[]', JSON.stringify({ ...good, at: '1' }), JSON.stringify({ ...good, outcome: 'fine' })];
  for (const text of damaged) {
    const folder = newFolder();
    writeFileSync(join(folder, LAST_UPDATE_CHECK_FILENAME), text);
    const lines: string[] = [];
    const record = loadLastUpdateCheck(folder, (line) => lines.push(line));
    assert.equal(formatLastUpdateCheckLine(record), 'Updates: not checked yet this install.');
    // The dot matches no line break, so this also proves that just one line was logged.
    assert.match(lines.join('\n'), /^\[auto-update\] lastUpdateCheck .* — not treating as empty$/);
    assert.equal(readFileSync(join(folder, LAST_UPDATE_CHECK_FILENAME), 'utf8'), text);
    // Neither a copy nor a temporary file may appear beside the damaged one.
    assert.equal(readdirSync(folder).length, 1);
  }
  // A missing record is no damage: it gives undefined, and a logged line would fail the test.
  assert.equal(loadLastUpdateCheck(newFolder(), assert.fail), undefined);
  const failed = formatLastUpdateCheckLine({ at: 1, outcome: 'error', detail: 'HTTP 403 from feed' });
  assert.match(failed, /^Updates: last check FAILED \(.+\): HTTP 403 from feed$/);
});

/**
 * 1000 characters. The cut keeps 399, which is 79 times `word ` and one more `word`, and the
 * ellipsis makes it 400.
 */
const LONG = `word `.repeat(200);
// A line with nothing but a space also ends the first paragraph, and an empty note in a list is
// passed over. The flood guards the running time: a pattern that searched to the end from each of
// the 250,000 brackets would take about 31 billion steps.
test.each([
  { name: 'none', notes: null, detail: 'fallback' },
  { name: 'only marks', notes: '****\n# __', detail: 'fallback' },
  { name: 'tags', notes: '<b>Calm</b> mail <img src=x onerror=y>', detail: 'Calm mail' },
  {
    name: 'the first paragraph',
    notes: '# Calm\n- **Mail** waits\n* _once_\n \nLater',
    detail: 'Calm\nMail waits\nonce',
  },
  { name: 'a list of notes', notes: [{ note: null }, { note: ' One ' }, { note: 'Two' }], detail: 'One' },
  { name: 'six lines', notes: '1\n2\n3\n4\n5\n6\n7', detail: '1\n2\n3\n4\n5\n6' },
  { name: 'a flood of tags that never end', notes: `Calm\n\n${'<'.repeat(250_000)}`, detail: 'Calm' },
  { name: '400 characters', notes: LONG, detail: `${LONG.slice(0, 399)}…` },
])('release notes become a few plain lines: $name', ({ notes, detail }) => {
  assert.equal(formatUpdatePromptDetail(notes, 'fallback'), detail);
});

test('versions are compared by their numbers', () => {
  // Sorted as text, `0.10.0` would come before `0.9.0`. By numbers, `0.9.12` and `0.9.2` first
  // differ in the third part, and 12 - 2 = 10 puts `0.9.12` later.
  assert.deepEqual(['0.10.0', '1.0.0', '0.9.0', '0.9.12', '0.9.2'].sort(compareVersions), [
    '0.9.0',
    '0.9.2',
    '0.9.12',
    '0.10.0',
    '1.0.0',
  ]);
});
