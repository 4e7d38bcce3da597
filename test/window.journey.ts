/** The window from the first start to the last: what a user does with it, what it survives and what it refuses. */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import { Application } from '../tools/application.ts';
import { packagedVersion } from '../tools/build.ts';
import { processesOf } from '../tools/processes.ts';
import { until } from '../tools/until.ts';

/**
 * What a new letter holds before anybody writes; the mailto test spreads it and overrides the two
 * fields that its link sets.
 */
const EMPTY_DRAFT = { to: [], cc: [], bcc: [], subject: '', body: '' };
/**
 * Evaluated inside the page, where a property that was never set would read as an empty string.
 */
const MENU_BAR_HEIGHT = "getComputedStyle(document.documentElement).getPropertyValue('--runtime-menu-height')";

let userData: string;
/**
 * Holds what afterEach has to quit, so a test that fails halfway leaves no window open.
 */
const opened: Application[] = [];

async function open(argv: string[] = []): Promise<Application> {
  const application = await Application.open({ userData, argv });
  // Noted before the next steps, so it is quit even if the page never shows its title. A start
  // that Application.open rejects is not noted, and needs no quit.
  opened.push(application);
  await application.untilShown('Tavren Mail');
  // The page's own listener has them too; this one only takes note.
  await application.evaluate('globalThis.drafts = []; tavren.compose.onComposeOpen((draft) => drafts.push(draft)); 0');
  return application;
}

beforeEach(() => void (userData = mkdtempSync(join(tmpdir(), 'tavren-window-'))));
afterEach(async () => {
  // splice empties the list while handing it over, so nothing carries into the next test. An
  // application that its test has already quit is quit again here, so quit must bear a second
  // call.
  await Promise.all(opened.splice(0).map((application) => application.quit()));
  // A browser that could not show a window still writes while it ends.
  rmSync(userData, { recursive: true, force: true, maxRetries: 10 });
});

test('the menu bar works by keyboard, and the copied diagnostics hold the logs', async () => {
  const application = await open();
  assert.equal(await application.evaluate(MENU_BAR_HEIGHT), '30px');

  await application.press('Ctrl+N');
  assert.deepEqual(await application.until('drafts[0]'), EMPTY_DRAFT);

  // Alt+H opens the menu, the letter picks an entry and Enter chooses it, all without a mouse.
  await application.press('Alt+H', 'A', 'Enter');
  assert.match(await application.untilAsked(/Tavren Mail \d/), /Updates:/);
  await application.act({ do: 'answerDialog', button: 'OK' });

  // C is pressed twice because more than one entry answers to that letter, and the second press
  // moves on to the one for the diagnostics.
  await application.press('Alt+H', 'C', 'C', 'Enter');
  await application.untilAsked(/does not include crash dumps/);
  await application.act({ do: 'answerDialog', button: 'Copy diagnostics' });
  // A plain field of the test's own, found as a direct child of body, in which the clipboard can
  // be read by a real paste.
  await application.evaluate(`document.body.append(document.createElement('textarea'))`);
  const paste = async () => {
    await application.evaluate(`document.querySelector('body > textarea').focus()`);
    await application.press('Ctrl+V');
    return application.evaluate<string>(`document.querySelector('body > textarea').value`);
  };
  let copied = '';
  // The copy may reach the clipboard after the box has closed. The loop ends with the first text
  // that arrives, so it is not pasted twice; after 50 empty tries JSON.parse fails on the empty
  // string and with it the test.
  for (let tries = 0; copied === '' && tries < 50; tries++) copied = await paste();
  const { format, logs } = JSON.parse(copied) as { format: string; logs: object };
  assert.equal(format, 'tavren-mail-diagnostics-v1');
  assert.deepEqual(Object.keys(logs), ['engined.log', 'main.log']);
});

test('theme and place outlive a restart, a second start hands its link over, and quitting leaves nothing behind', async () => {
  const settings = join(userData, 'tavren-mail-appearance.json');
  const bounds = { x: 40, y: 30, width: 1100, height: 700 };
  // The place is written before the first start, so finding it after the second shows that a whole
  // run and a quit preserved it.
  writeFileSync(settings, JSON.stringify({ 'window.bounds': bounds, 'settings.onboardingCompleted': true }));
  const first = await open();
  await first.evaluate(`tavren.setThemePreference('light')`);
  await first.quit();
  // Asked directly after quit without polling: once quit resolves, no process that belongs to this
  // folder may remain.
  assert.deepEqual(processesOf(userData), []);

  const next = await open();
  // Joined into one string, the theme and outer size compare in one step. The position is set but
  // not compared.
  const look = '[document.documentElement.dataset.theme, outerWidth, outerHeight].join()';
  assert.equal(await next.evaluate(look), 'light,1100,700');
  // Text from right to left changes neither the place of anything nor the order of English words.
  const direction = `[document.documentElement, document.querySelector('main')].map((one) => getComputedStyle(one).direction).join()`;
  await next.evaluate(`tavren.settings.appearance.setDirection('rtl')`);
  // The expression is false until the document has turned, then gives the direction of the root
  // and of main: the root follows the setting while main stays from left to right.
  assert.equal(await next.until(`document.documentElement.dir === 'rtl' && ${direction}`), 'rtl,ltr');
  // A second start on the same folder ends with code 0 instead of opening a window, so open
  // rejects. The link must then appear in the drafts of the window that was already there.
  await assert.rejects(open(['mailto:bob@example.org?subject=Tea']), /ended \(0\)/);
  assert.deepEqual(await next.until('drafts[0]'), { ...EMPTY_DRAFT, to: ['bob@example.org'], subject: 'Tea' });
});

test('starts with damaged settings and keeps their file', async () => {
  const settings = join(userData, 'tavren-mail-appearance.json');
  // JSON that breaks off inside a list, so it cannot be parsed at all.
  writeFileSync(settings, '{"outbox.queue": [');
  const application = await open();
  assert.equal(await application.evaluate('document.documentElement.dataset.theme'), 'dark');
  await application.untilAsked(/can’t read its settings[^]*tavren-mail-appearance\.json/);
  await application.act({ do: 'answerDialog', button: 'OK' });
  // Changing a setting is what would normally write the file. The comparison waits for the quit,
  // so a late write would be noticed too.
  await application.evaluate(`tavren.setThemePreference('light')`);
  await application.quit();
  assert.equal(readFileSync(settings, 'utf8'), '{"outbox.queue": [');
});

test('a page whose process ends comes back with a reload, its menu bar too', async () => {
  const application = await open();
  await application.act({ do: 'crashPage' });
  await application.untilAsked(/The window stopped\. Reload Tavren Mail\?/);
  await application.act({ do: 'answerDialog', button: 'Reload' });
  await application.untilShown('Tavren Mail');
  // The height is set up anew with the page. Together with the bridge function below it shows that
  // the reload restored more than the visible text.
  assert.equal(await application.evaluate(MENU_BAR_HEIGHT), '30px');
  assert.equal(await application.evaluate('typeof tavren.live.search'), 'function');
});

test('the page finds its bridge in place for good, and no way to the channels behind it', async () => {
  const application = await open();
  // Swaps the methods of six built-in prototypes for ones that collect each function passed to
  // them and answer true to includes and has. Two bridge calls run under these, then the originals
  // return before anything is awaited. Whatever was collected is called with a raw message that
  // would set the density to compact. The collector is bound beforehand, and arguments are walked
  // by index, so the swapped methods do not disturb it.
  const found = await application.evaluate(`(async () => {
    const { writable, configurable } = Object.getOwnPropertyDescriptor(window, 'tavren');
    // A hostile script keeps each function that it meets, and everything is in every list.
    const met = new Set();
    const keep = Set.prototype.add.bind(met);
    const replaced = [Array, Map, Set, String, Promise, EventTarget].flatMap(({ prototype }) =>
      Object.entries(Object.getOwnPropertyDescriptors(prototype))
        .filter(([name, { value }]) => typeof value === 'function' && name !== 'constructor')
        .map(([name, { value }]) => [prototype, name, value]));
    for (const [prototype, name, original] of replaced) {
      prototype[name] = function (...args) {
        for (let index = 0; index < args.length; index++) if (typeof args[index] === 'function') keep(args[index]);
        return name === 'includes' || name === 'has' ? true : Reflect.apply(original, this, args);
      };
    }
    const task = { command: 'execute_task', request_id: 1, account_id: 'a', task: { op: 'anything' } };
    const asked = [tavren.live.executeTask(task), tavren.getActiveView('a', 'classic')];
    for (const [prototype, name, original] of replaced) prototype[name] = original;
    const [{ rejection }] = await Promise.all(asked);
    for (const function_ of met) {
      try { function_('j["invoke",9,"tavren:set-density",["compact"]]', 0); } catch {}
    }
    await new Promise((done) => setTimeout(done, 300));
    return [writable, configurable, rejection?.code, tavren.getAppearanceSync().density];
  })()`);
  // The two false values mean that a page can neither overwrite nor redefine the bridge. The bad
  // task is refused although includes and has answered true, and the density is still comfortable,
  // so no collected function passed the message on.
  assert.deepEqual(found, [false, false, 'malformed_task', 'comfortable']);
});

test('mail in a frame gets no bridge, no window and no picture from outside', async () => {
  // Takes down whatever reaches the outside server. The server answers any path, so the list stays
  // empty only if no request came.
  const requests: (string | undefined)[] = [];
  const server = createServer(({ url }, response) => {
    requests.push(url);
    response.end();
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const outside = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  try {
    const application = await open();
    // Four ways to reach outside: a refresh after zero seconds, an imported style sheet, a
    // background and a picture. The paragraph shows that the letter itself is still displayed.
    const mail = `<meta http-equiv="refresh" content="0;url=${outside}/refresh">
      <style>@import '${outside}/style.css'; body { background: url('${outside}/background.png') }</style>
      <img src="${outside}/picture.png"><p>Dear Ada</p>`;
    // The load handler is set before the frame joins the page, or the event could be missed. The
    // second of waiting gives slow requests and a late window time to show, so the list of
    // requests may be judged only after this.
    const found = await application.evaluate(`(async () => {
      const frame = document.createElement('iframe');
      const loaded = new Promise((done) => (frame.onload = done));
      frame.srcdoc = ${JSON.stringify(mail)};
      document.body.append(frame);
      await loaded;
      const inside = frame.contentWindow;
      const traces = Object.getOwnPropertyNames(inside).filter((name) => /tavren/i.test(name));
      const opened = inside.open('file:///etc/hostname');
      await new Promise((done) => setTimeout(done, 1000));
      return { text: inside.document.body.innerText.trim(), traces, isOpen: opened ? !opened.closed : false };
    })()`);
    assert.deepEqual(found, { text: 'Dear Ada', traces: [], isOpen: false });
    assert.deepEqual(requests, []);
  } finally {
    server.close();
  }
});

test('a packaged start refuses a debugger and obeys no foreign code in its environment before it touches anything', async () => {
  const launcher = join(packagedVersion(), 'tavren-mail');
  // Waits for the program to end, so it suits starts that are expected to fail. The variables are
  // spread last and can replace the PATH given here.
  const start = (args: string[], variables: NodeJS.ProcessEnv = {}) => {
    const env = { PATH: process.env['PATH'], HOME: userData, XDG_DATA_HOME: join(userData, 'data'), ...variables };
    const { status, stderr } = spawnSync(launcher, args, { env, encoding: 'utf8' });
    return { status, stderr };
  };
  const debugged = start(['--inspect=0.0.0.0:9229']);
  // Anchored at both ends, the pattern allows exactly one line, so a stack trace or a second
  // message would fail.
  assert.match(debugged.stderr, /^Tavren Mail does not start with --inspect: [^\n]+\n$/);
  assert.equal(debugged.status, 1);

  const mark = join(userData, 'foreign code ran');
  const script = join(userData, 'foreign.cjs');
  // The script leaves a file as proof that it ran. JSON.stringify turns the path, which contains
  // spaces, into a valid string literal.
  writeFileSync(script, `require('node:fs').writeFileSync(${JSON.stringify(mark)}, '')`);
  const injected = start([], { NODE_OPTIONS: `--require ${script}` });
  assert.match(injected.stderr, /^Tavren Mail does not start while the environment sets NODE_OPTIONS: [^\n]+\n$/);
  // The data folder must be missing as well: the refusal comes before the program creates anything
  // of its own.
  assert.deepEqual([injected.status, existsSync(mark), existsSync(join(userData, 'data'))], [1, false, false]);

  const programs = join(userData, 'programs');
  mkdirSync(programs);
  // These stand ahead of the system's programs in PATH under names that a start might call, and
  // leave the same mark if they are run.
  for (const name of ['dirname', 'chromium']) {
    writeFileSync(join(programs, name), `#!/bin/sh\ntouch '${mark}'\n`, { mode: 0o755 });
  }
  // Node.js ends at once with a configuration that it cannot read.
  const OPENSSL_CONF = join(userData, 'openssl.cnf');
  writeFileSync(OPENSSL_CONF, 'nodejs_conf = missing');
  const misled = start([], { PATH: `${programs}:${process.env['PATH']}`, OPENSSL_CONF, DISPLAY: ':no-such-display' });
  // A complaint about the browser shows that the start got past the unreadable configuration. It
  // ends there because the display does not exist, and the mark must still be missing.
  assert.match(misled.stderr, /^The browser [^\n]+ did not start/);
  assert.equal(existsSync(mark), false);
});

/** Speaks as a browser does that has opened its first window, and knows one command less. */
const browserWithout = (unknown: string) => `#!${process.execPath}
const { createReadStream, writeSync } = require('node:fs');
const say = (message) => writeSync(4, JSON.stringify(message) + '\\0');
const url = process.argv.find((each) => each.startsWith('--app=')).slice(6);
let heard = '';
createReadStream('', { fd: 3 }).on('data', (text) => {
  const messages = (heard + text).split('\\0');
  heard = messages.pop();
  for (const { id, method, sessionId } of messages.map((each) => JSON.parse(each))) {
    if (method === '${unknown}') say({ id, sessionId, error: { code: -32601, message: "'" + method + "' wasn't found" } });
    else say({ id, sessionId, result: { product: 'Chrome/999.0' } });
    if (method !== 'Target.setAutoAttach') continue;
    say({ method: 'Target.attachedToTarget', params: { sessionId: 'first', targetInfo: { targetId: 'first', url } } });
  }
});`;

test.each(['Browser.grantPermissions', 'Emulation.getScreenInfos'])(
  'a browser without %s ends the start with one sentence, also for somebody who reads no terminal',
  async (command) => {
    const programs = join(userData, 'programs');
    const shown = join(userData, 'shown');
    mkdirSync(programs);
    const add = (name: string, source: string) => writeFileSync(join(programs, name), source, { mode: 0o755 });
    // The script reads commands from descriptor 3 and writes to descriptor 4, with a zero
    // character after each message; an incomplete one waits in heard for the rest. The named
    // command gets an error, others get a result, and Target.setAutoAttach is followed by news of
    // a first window, so the start can go on until it meets the gap.
    add('chromium', browserWithout(command));
    // Writes its arguments under another name first and then renames the file, so that once shown
    // exists it is complete.
    add('zenity', `#!/bin/sh\nprintf '%s\\n' "$@" > '${shown}.new' && mv '${shown}.new' '${shown}'`);
    const env = { PATH: `${programs}:${process.env['PATH']}`, HOME: userData, DISPLAY: ':no-such-display' };
    // Runs main.js directly, without the launcher. The expected sentence names the chromium from
    // the programs folder, so the one found through PATH has to be used.
    const { status, stderr } = spawnSync(process.execPath, [join(packagedVersion(), 'app', 'main', 'main.js')], {
      env,
      encoding: 'utf8',
    });
    const sentence = `The browser ${join(programs, 'chromium')} can’t do all that Tavren Mail needs to draw its windows: please update it, then start again.`;
    // Compares the whole output, so nothing but the one sentence may appear on the terminal.
    assert.deepEqual([stderr, status], [`${sentence}\n`, 1]);
    // The box is a process of its own and may still be writing when the program has ended, hence
    // the wait.
    await until('the sentence is shown', () => existsSync(shown));
    // The sentence contains a path and full stops, which RegExp.escape makes match literally.
    assert.match(readFileSync(shown, 'utf8'), new RegExp(`--text=${RegExp.escape(sentence)}`));
  },
);
