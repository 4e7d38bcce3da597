/*
 * Checks the parts of the runtime whose results depend on the operating system, the keyboard
 * layout or the folders of the user. Platform, environment and file lookups are handed in as
 * arguments, so one machine can check the answers for Linux, macOS and Windows. Most tests compare
 * returned values and start no browser, dialog or other program. The last one needs real files,
 * builds them step by step in a temporary home folder, and depends on that order.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { test } from 'vitest';
import { commandKey } from '../../shared/commandKey.ts';
import { formatAccelerator, matches, parseAccelerator } from './accelerators.ts';
import { findBrowser } from './browser.ts';
import { systemFileDialog, type FileRequest } from './fileDialogs.ts';
import { lastWords, refusedStart } from './lastWords.ts';
import { mayLoad } from './requests.ts';
import { openerFor } from './systemShell.ts';
import { userFolder } from './userFolders.ts';

test('the browser is found where each system keeps it; only an unpackaged build lets CHROMIUM name one', () => {
  // Exactly one path, `there`, exists in this imagined system. `env` is spread last, so a case can
  // add to the basic variables or replace them.
  const find = (platform: NodeJS.Platform, there: string, env = {}, isPackaged = false) => {
    const place = {
      platform,
      isPackaged,
      env: { PATH: '/usr/bin', ProgramFiles: 'C:\\Programs', HOME: '/home/a', ...env },
    };
    return findBrowser({ ...place, exists: (path) => path === there });
  };
  const chrome = '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome';
  const edge = 'C:\\Programs\\Microsoft\\Edge\\Application\\msedge.exe';
  assert.equal(find('linux', '/usr/bin/chromium'), '/usr/bin/chromium');
  assert.equal(find('darwin', chrome), chrome);
  assert.equal(find('darwin', `/home/a${chrome}`), `/home/a${chrome}`);
  assert.equal(find('win32', edge), edge);
  // The named browser wins although `exists` denies it: only `/usr/bin/chromium` is there, yet
  // `/my/own` comes back.
  assert.equal(find('linux', '/usr/bin/chromium', { CHROMIUM: '/my/own' }), '/my/own');
  assert.equal(find('linux', '/usr/bin/chromium', { CHROMIUM: '/my/own' }, true), '/usr/bin/chromium');
  assert.throws(() => find('linux', 'nowhere'), /Chromium, which draws the windows, is missing: please install/);
});

test('a shortcut means the same key on every system and in every layout', () => {
  const press = { key: 'U', code: 'KeyU', ctrl: true, meta: false, alt: false, shift: true };
  const text = 'Shift+CmdOrCtrl+U';
  const isHit = (platform: NodeJS.Platform, change = {}) =>
    matches({ ...press, ...change }, parseAccelerator(text, platform)!);
  // The press holds Ctrl and Shift. On macOS `CmdOrCtrl` wants Command, so the same press misses
  // there.
  assert.deepEqual([isHit('linux'), isHit('darwin'), isHit('linux', { shift: false })], [true, false, false]);
  assert.equal(isHit('darwin', { ctrl: false, meta: true }), true);
  // A Cyrillic layout reports another letter for this key, so the match has to come from its
  // position, `KeyU`.
  assert.equal(isHit('linux', { key: 'Г' }), true);
  // Expected letter first. A Cyrillic letter gives way to the Latin one at its position, but a
  // Latin letter stands wherever the layout puts it: `c` on `KeyI` stays `c`. The dotless `ı` and
  // a character typed with a modifier such as AltGr are kept too.
  const presses = [
    ['j', { key: 'о', code: 'KeyJ' }],
    ['C', { key: 'С', code: 'KeyC', shiftKey: true }],
    ['c', { key: 'c', code: 'KeyI' }],
    ['ı', { key: 'ı', code: 'KeyI' }],
    ['€', { key: '€', code: 'KeyE', getModifierState: () => true }],
  ] as const;
  for (const [letter, pressed] of presses) assert.equal(commandKey(pressed), letter);
  assert.deepEqual([formatAccelerator(text, 'win32'), formatAccelerator(text, 'darwin')], ['Ctrl+Shift+U', '⇧⌘U']);
});

test('a page loads its own folder and nothing beside it', () => {
  const rule = { pageUrl: 'file:///app/renderer/index.html?x=1', developmentOrigin: undefined };
  // `renderer-other` begins with the same text as the folder, so a bare prefix comparison would
  // let it in. URL parsing resolves `%2e%2e` to the parent folder but leaves `..%2f` as it is, so
  // the encoded slash needs a refusal of its own.
  const cases: [url: string, isAllowed: boolean][] = [
    ['file:///app/renderer/assets/a.js', true],
    ['data:image/png;base64,AA', true],
    ['file:///app/renderer-other/a.js', false],
    ['file:///app/renderer/%2e%2e/main.js', false],
    ['file:///app/renderer/..%2fmain.js', false],
    ['file://server/app/renderer/a.js', false],
    ['https://example.com/', false],
    ['http://127.0.0.1:5173/a.js', false],
  ];
  assert.deepEqual(
    cases.map(([url]) => [url, mayLoad(url, rule)]),
    cases,
  );
  assert.equal(mayLoad('http://127.0.0.1:5173/a.js', { ...rule, developmentOrigin: 'http://127.0.0.1:5173' }), true);
});

test('names and addresses reach other programs as arguments or data, never as part of a script', () => {
  // Quotes of both kinds, a semicolon and `$(` would each end or change a string in some script
  // language.
  const hostile = `"; rm -rf ~; '$(id)`;
  const request: FileRequest = { kind: 'save', title: hostile, filters: [{ name: 'Mail', extensions: ['eml'] }] };
  const command = (platform: NodeJS.Platform, has = '') =>
    systemFileDialog(request, {
      platform,
      searched: ['/bin'],
      isProgram: (path) => path === has,
      isFolder: () => true,
    });
  assert.ok(command('linux', '/bin/zenity')?.args.includes(`--title=${hostile}`));
  assert.ok(command('linux', '/bin/kdialog')?.args.includes(hostile));
  assert.equal(command('linux'), undefined);
  // On Windows the title travels in an environment variable and must not show up in the arguments
  // at all.
  const windows = command('win32');
  assert.ok(!windows?.args.join().includes('rm -rf') && windows?.env?.['TAVREN_REQUEST']?.includes('rm -rf'));
  // On macOS the title must be missing from the argument at index 3 and arrive as data at index 4.
  const mac = command('darwin');
  assert.ok(!mac?.args[3]?.includes('rm -rf') && mac?.args[4]?.includes('rm -rf'));
  const cancelled = { exitCode: 1, output: '', errorText: 'execution error: User canceled. (-128)' };
  assert.deepEqual([command('linux', '/bin/zenity')?.read(cancelled), mac?.read(cancelled)], [null, null]);
  // No exit code means that the dialog did not finish, which must not pass for a cancelled choice.
  assert.throws(() => command('linux', '/bin/zenity')?.read({ exitCode: null, output: '', errorText: 'no display' }));
  for (const platform of ['darwin', 'win32', 'linux'] as const) {
    const { args } = lastWords('Mail', hostile, { platform, searched: [], isProgram: () => false });
    // An argument that holds the text must be the whole text or its JSON literal, so it cannot sit
    // unescaped inside a longer script.
    assert.ok(args.every((arg) => !arg.includes('rm -rf') || [hostile, JSON.stringify(hostile)].includes(arg)));
  }
  // The `&` stays within a single argument; a Windows command shell would take it as the start of
  // a second command.
  assert.deepEqual(openerFor('win32', 'https://a.example/?a=1&calc'), [
    'explorer.exe',
    ['https://a.example/?a=1&calc'],
  ]);
});

test('a start that is refused says what can be done, and every other one why', () => {
  const words = (code?: string) =>
    refusedStart(Object.assign(new Error('a mistake'), { code }), 'Harbour Mail', '/home/ada/mail');
  assert.match(words('EACCES'), /you may not write in its folder \/home\/ada\/mail\./);
  assert.match(words('ENOSPC'), /the disk is full/);
  assert.equal(words(), 'Harbour Mail can’t start: a mistake');
});

test('downloads go where the desktop has them, whatever that folder is called', () => {
  const home = mkdtempSync(join(tmpdir(), 'home-'));
  const places = { platform: 'linux', env: {}, home } as const;
  // Writes the settings file anew for each case, so `.config` must exist before the first call.
  // The result is relative to `home`, which makes the home folder itself an empty string.
  const folderNamed = (text: string) => {
    writeFileSync(join(home, '.config', 'user-dirs.dirs'), text);
    return relative(home, userFolder('Downloads', places));
  };
  try {
    // Must run before the folders are made: with neither settings nor `Downloads`, the home folder
    // is the answer.
    assert.equal(userFolder('Downloads', places), home);
    for (const name of ['.config', 'Downloads', 'Hämtningar "$"']) mkdirSync(join(home, name));
    assert.equal(userFolder('Downloads', places), join(home, 'Downloads'));
    // The commented line is skipped and `\"\$\"` is read as `"$"`. A folder that is missing, is
    // really a file, contains a null character or is not absolute falls back to `Downloads`.
    const cases: [text: string, folder: string][] = [
      ['# XDG_DOWNLOAD_DIR="$HOME/x"\nXDG_DOWNLOAD_DIR="$HOME/Hämtningar \\"\\$\\""\n', 'Hämtningar "$"'],
      [`XDG_DOWNLOAD_DIR="${home}/.config"`, '.config'],
      ['XDG_DOWNLOAD_DIR="$HOME/"', ''],
      ['XDG_DOWNLOAD_DIR="$HOME/gone"', 'Downloads'],
      ['XDG_DOWNLOAD_DIR="$HOME/.config/user-dirs.dirs"', 'Downloads'],
      ['XDG_DOWNLOAD_DIR="$HOME/\0"', 'Downloads'],
      ['XDG_DOWNLOAD_DIR="relative"', 'Downloads'],
    ];
    assert.deepEqual(
      cases.map(([text]) => folderNamed(text)),
      cases.map(([, folder]) => folder),
    );
    assert.equal(userFolder('Downloads', { ...places, platform: 'darwin' }), join(home, 'Downloads'));
  } finally {
    rmSync(home, { recursive: true });
  }
});
