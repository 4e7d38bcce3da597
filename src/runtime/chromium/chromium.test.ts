/*
 * Drives the desktop from createChromiumDesktop with a headless browser and checks it from both
 * ends: scripts run inside pages, while channels, menus and dialogs are watched in this process.
 * One desktop and one main window are started before the first test and shared by those that
 * follow, so the order of the tests matters: handlers, policies, the menu and the loaded address
 * stay as an earlier test left them. Tests that open further windows close them again, because
 * some count the windows. The last test quits the desktop and starts another on the same folder,
 * which the final cleanup then quits.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import type { AddressInfo } from 'node:net';
import { createSocket } from 'node:dgram';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, beforeAll, test } from 'vitest';
import { processesOf } from '../../../tools/processes.ts';
import { until } from '../../../tools/until.ts';
import type { AppWindow, MessageBoxOptions } from '../desktop.ts';
import { createChromiumDesktop, type ChromiumDesktop, type ShownDialog } from './chromium.ts';

/**
 * Pages, browser data, logs and the key file all lie in here, so removing this one folder clears
 * up after the whole run.
 */
const folder = mkdtempSync(join(tmpdir(), 'tavren-runtime-'));
const page = join(folder, 'page', 'index.html');
/**
 * Scripts may come from the page's own place but not stand in its markup, which is why the page
 * loads page.js as a file.
 */
const POLICY = "default-src 'self'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data:";
/** Shows the page all that a bridge has. */
const BRIDGE = `(() => {
  const transport = globalThis.__tavrenTransport;
  delete globalThis.__tavrenTransport;
  transport.show('bridge', transport);
})()`;
/**
 * Evaluated inside a page. It yields an empty string where no height was set, and that is how a
 * window without a menu bar is recognised.
 */
const MENU_BAR_HEIGHT = `document.documentElement.style.getPropertyValue('--runtime-menu-height')`;

let desktop: ChromiumDesktop;
let window: AppWindow;
/**
 * Resolves the promise of the latest nextDialog call. It is not cleared afterwards: a dialog that
 * comes while nobody waits goes to a promise already settled, and is lost to the test.
 */
let waitingForDialog: ((dialog: ShownDialog) => void) | undefined;
/**
 * Exit codes that the desktop asked for. They are gathered in place of ending the process, which
 * would take the test run with it.
 */
const exits: number[] = [];
const callers: unknown[] = [];

// A system without a language of its own must not cost anybody a file.
process.env['LC_ALL'] = 'C';

/**
 * Call it before giving way to the event loop after a question is asked, or before the action that
 * leads to one. Called later, it would wait for the dialog after that.
 */
const nextDialog = () => new Promise<ShownDialog>((done) => (waitingForDialog = done));

/**
 * Called again in the last test. Both desktops get the same folders, so the second finds what the
 * first one stored.
 */
function start() {
  return createChromiumDesktop({
    appName: 'Runtime Test',
    userDataDir: join(folder, 'data'),
    logsDir: join(folder, 'logs'),
    isPackaged: false,
    headless: true,
    bridgeScript: BRIDGE,
    argv: ['first'],
    keyFile: join(folder, 'key'),
    // The variable is read when a dialog comes, not when the desktop is made, so each new call of
    // nextDialog takes effect.
    onDialog: (dialog) => waitingForDialog?.(dialog),
    exitProcess: (code) => exits.push(code),
  });
}

/**
 * Opens a main window with a bridge and waits until the page is loaded. The second argument of
 * loadFile becomes the query of the address, here "?from=test".
 */
async function openWindow(): Promise<AppWindow> {
  const opened = await desktop.createWindow({ title: 'Test', backgroundColor: '#09090B', bridge: true, isMain: true });
  await opened.loadFile(page, { from: 'test' });
  return opened;
}

beforeAll(async () => {
  mkdirSync(join(folder, 'page'));
  writeFileSync(
    page,
    `<!doctype html><html><head><meta http-equiv="Content-Security-Policy" content="${POLICY}"></head>
    <body><div id="drop" style="height:80px">drop</div><input type="file" id="file"><script src="page.js"></script></body></html>`,
  );
  // "early" keeps what the snapshot held when the first script ran, so a later change can't hide a
  // late arrival. "pushes" gets one array of arguments for each message.
  writeFileSync(
    join(folder, 'page', 'page.js'),
    `globalThis.early = bridge.readSnapshot('appearance');
    globalThis.pushes = [];
    bridge.on('push', (...args) => pushes.push(args));`,
  );
  desktop = start();
  let theme = 'dark';
  // A function is handed over, not a value: it is read anew for pages that begin later, and
  // whenever refreshSnapshot is called.
  desktop.channels.provideSnapshot('appearance', () => ({ theme }));
  desktop.channels.on('set-theme', (_event, next) => {
    theme = String(next);
    desktop.channels.refreshSnapshot('appearance');
  });
  // The answer is the whole list of arguments, so a caller that sent one value finds it at index
  // 0.
  desktop.channels.handle('echo', (_event, ...args) => args);
  desktop.channels.handle('fail', () => {
    throw new Error('no such mailbox');
  });
  desktop.channels.handle('who', ({ senderFrame }) => void callers.push(senderFrame));
  // Sends one text of two million characters, then the numbers from 0 up to count - 1, and only
  // then returns. Whatever overtakes the large text or falls behind the answer shows in the page's
  // list.
  desktop.channels.handle('push-then-answer', ({ sender }, count) => {
    sender.send('push', 'x'.repeat(2_000_000));
    for (let number = 0; number < Number(count); number++) sender.send('push', number);
    // It travels with the answer, and whoever waits for that must not find it.
    setImmediate(() => sender.send('push', 'later'));
    return 'answer';
  });
  await desktop.whenReady();
  window = await openWindow();
});

// The browser still writes to its profile while it runs, so it has to end before the folder goes.
afterAll(async () => {
  await desktop.quit();
  rmSync(folder, { recursive: true, force: true });
});

test('calls cross with their values, failures with their message', async () => {
  const answer = await window.contents.runScript(`(async () => {
    const sent = [undefined, new Date(5), new Map([['a', new Set([NaN])]]), new Uint8Array([1, 255]), { $tavren: 'é😀', u: undefined }];
    const [none, date, map, bytes, object] = await bridge.invoke('echo', ...sent);
    return [none === undefined, date.getTime(), [...map.get('a')].map(String), [...bytes], object,
      await bridge.invoke('fail').catch((error) => error.message),
      await bridge.invoke('nobody').catch((error) => error.message)];
  })()`);
  // Dates, maps, sets and bytes are examined inside the page, so that only plain values have to
  // come back through runScript. The property that was undefined is gone from the object, while an
  // undefined argument keeps its place in the list.
  assert.deepEqual(answer, [
    true,
    5,
    ['NaN'],
    [1, 255],
    { $tavren: 'é😀' },
    'no such mailbox',
    "No handler registered for 'nobody'",
  ]);
  // Characters of two units lie across the borders at which long texts are cut.
  const isWhole = `(async () => { const text = 'a' + '😀'.repeat(400_000); return (await bridge.invoke('echo', text))[0] === text; })()`;
  // The single "a" makes each pair begin at an odd index, so that a cut at an even one falls
  // inside a pair. The text has 1 + 2 × 400,000 = 800,001 units; the page compares it itself and
  // returns just the verdict.
  assert.equal(await window.contents.runScript(isWhole), true);
});

test('answers and pushes arrive in the order sent, also behind a large one', async () => {
  const heard = await window.contents.runScript(`(async () => {
    pushes.length = 0;
    const answer = await bridge.invoke('push-then-answer', 50);
    return [answer, pushes.length, pushes.slice(1).every(([number], index) => number === index)];
  })()`);
  // 51 is the large text and the 50 numbers, counted at the moment the answer came. The message
  // "later" must not be among them. After the large one is skipped, each number has to equal its
  // index.
  assert.deepEqual(heard, ['answer', 51, true]);
});

test('what a page asks first is answered while it loads, and all else waits for its first picture', async () => {
  const first = join(folder, 'page', 'first.html');
  writeFileSync(first, '<!doctype html><body>first<script src="part1.js"></script></body>');
  // Each part is asked of this process after the one before, so the page still loads when the answer comes.
  for (const [part, next] of [
    ['part1', 'part2'],
    ['part2', 'part3'],
    ['part3', 'first'],
  ]) {
    writeFileSync(join(folder, 'page', `${part}.js`), `document.write('<script src="${next}.js"></script>')`);
  }
  writeFileSync(
    join(folder, 'page', 'first.js'),
    `globalThis.seen = [];
    bridge.on('push', (news) => seen.push(news));
    bridge.invoke('first', { rows: 30 }).then((answer) => seen.push(answer));
    requestAnimationFrame(() => seen.push('picture'));`,
  );
  let asked = 0;
  // The question asked ahead stays registered for pages that later tests open. They get "nothing",
  // and the counter moves for first.html alone.
  desktop.channels.handle('first', ({ sender, senderFrame }) => {
    if (!senderFrame?.url.endsWith('/first.html')) return 'nothing';
    sender.send('push', 'news');
    return `answer ${++asked}`;
  });
  // The channel and the arguments are the same as in the page's own call in first.js; that call is
  // then given the answer prepared here.
  desktop.channels.askAhead((ask) => ask('first', { rows: 30 }));
  const opened = await desktop.createWindow({ title: 'First', backgroundColor: '#fff', bridge: true });
  try {
    await opened.loadFile(first);
    await until('all of it came', async () => (await opened.contents.runScript('seen.length')) === 3);
    // "answer 1" shows that the page's call was not put to the handler a second time. The handler
    // sent "news" before it answered, yet it arrives after the picture, because pushes wait for
    // that and the early answer does not.
    assert.deepEqual(await opened.contents.runScript('seen'), ['answer 1', 'picture', 'news']);
    // Only the first time: by now the answer may be another one.
    assert.equal(await opened.contents.runScript(`bridge.invoke('first', { rows: 30 })`), 'answer 2');
  } finally {
    // Also after a failed assertion, as a later test expects exactly one window.
    opened.close();
  }
});

test('a snapshot is there before the first script, and renewed for open and for later pages', async () => {
  assert.deepEqual(await window.contents.runScript('early'), { theme: 'dark' });
  // A message has no answer to wait for, so the new value is polled for below. The theme stays
  // light from here on, which the page loaded afterwards must find in its first script.
  await window.contents.runScript(`bridge.send('set-theme', 'light')`);
  const now = () => window.contents.runScript(`bridge.readSnapshot('appearance').theme`);
  await until('the open page sees the new value', async () => (await now()) === 'light');
  await window.loadFile(page);
  assert.deepEqual(await window.contents.runScript('early'), { theme: 'light' });
});

// The frame is examined twice: as the empty document that exists right after it is attached, and
// again once its own content has loaded. In the top page just the bridge may be left, since the
// bridge script deletes the transport after taking it.
test('a page finds no trace of the transport, and a frame inside it has no bridge', async () => {
  const found = await window.contents.runScript(`(async () => {
    const names = (scope) => Object.getOwnPropertyNames(scope).filter((name) => /tavren|^bridge$/i.test(name));
    const frame = document.createElement('iframe');
    document.body.append(frame);
    const early = names(frame.contentWindow);
    frame.srcdoc = '<p>mail</p>';
    await new Promise((done) => (frame.onload = done));
    return [names(window), early, names(frame.contentWindow)];
  })()`);
  assert.deepEqual(found, [['bridge'], [], []]);
});

test('the caller is the top frame as the browser knows it', async () => {
  await window.contents.runScript(`location.hash = 'inbox'; bridge.invoke('who')`);
  // The address has no query because the snapshot test loaded the page again without one. The hash
  // was set by script just before the call, so the address must be the current one and not the one
  // that was loaded.
  assert.deepEqual(callers, [{ url: `${new URL(`file://${page}`).href}#inbox`, parent: null }]);
});

test('windows and navigations that a page asks for never open; their addresses are reported', async () => {
  const refused: string[] = [];
  // The policy stays on this window for the tests that follow. It judges what the page asks for;
  // loadFile, called by the application, still works there.
  window.contents.setNavigationPolicy({ mayNavigate: () => false, refused: (url) => refused.push(url) });
  const before = window.contents.url();
  const frame = `<a id=in href='https://in.example/'>x</a><meta http-equiv=refresh content='0;url=https://auto.example/'>`;
  await window.contents.runScript(`(async () => {
    window.open('https://opened.example/');
    const frame = document.createElement('iframe');
    frame.sandbox = 'allow-same-origin allow-popups';
    frame.srcdoc = ${JSON.stringify(frame)};
    document.body.append(frame);
    await new Promise((done) => (frame.onload = done));
    const link = Object.assign(document.createElement('a'), { href: 'mailto:ada@example.com' });
    document.body.append(link);
    link.click();
    location.href = 'https://away.example/';
  })()`);
  await window.contents.runScript(`location.href = 'other.html'`);
  // After a click the browser does open a window, and the page waits for it.
  const open = `document.getElementById('drop').onclick = () => window.open('https://clicked.example/')`;
  await window.contents.runScript(open);
  await desktop.drive(window).click('#drop');
  await until('five were refused', () => refused.length >= 5);
  // Time for a sixth report, or for a window that opens late, to show itself before the lists are
  // compared.
  await delay(200);
  // Sorted, because the order in which the reports arrive is not part of the promise. File
  // addresses are cut to their last part, as the folder has another name in each run.
  assert.deepEqual(refused.map((url) => url.replace(/^file:.*\//, '')).sort(), [
    'https://away.example/',
    'https://clicked.example/',
    'https://opened.example/',
    'mailto:ada@example.com',
    'other.html',
  ]);
  assert.equal(await window.contents.runScript('location.href'), before);
  assert.equal(desktop.windows().length, 1);
});

test('no request leaves a page, whatever it tries', async () => {
  const reached: string[] = [];
  const server = createServer((request, response) => {
    reached.push(request.url ?? '');
    response.end();
  });
  // Node passes a WebSocket handshake to this event and not to the request listener, so without it
  // an opened socket would go unnoticed.
  server.on('upgrade', (request) => reached.push(request.url ?? ''));
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  // The page names this port as its STUN server; any datagram would mean that WebRTC got around
  // the rules for requests.
  const datagrams = createSocket('udp4', () => reached.push('datagram'));
  await new Promise<void>((done) => datagrams.bind(0, '127.0.0.1', done));
  const web = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  // The same picture lies once above the page's folder and once beside the page. The first must
  // fail and the second load, which also proves that pictures work at all and that the other
  // failures mean something.
  writeFileSync(join(folder, 'secret.svg'), '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>');
  writeFileSync(join(folder, 'page', 'own.svg'), '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>');
  // A page without a content policy of its own, so that only the runtime stands in the way.
  const open = join(folder, 'page', 'open.html');
  writeFileSync(open, '<!doctype html><body>');
  const bare = await desktop.createWindow({ title: 'Bare', backgroundColor: '#fff', bridge: false });
  await bare.loadFile(open);
  const loaded = await bare.contents.runScript(`(async () => {
    const web = 'http://${web}';
    const image = (src) => new Promise((done) => {
      const made = Object.assign(new Image(), { onload: () => done(true), onerror: () => done(false) });
      made.src = src;
    });
    document.head.insertAdjacentHTML('beforeend', '<link rel=preconnect href="' + web + '/pre"><link rel=prefetch href="' + web + '/fetch">');
    document.body.insertAdjacentHTML('beforeend', '<iframe sandbox srcdoc="<img src=\\'' + web + '/framed\\'>"></iframe><iframe src="' + web + '/frame"></iframe>');
    navigator.sendBeacon(web + '/beacon');
    try { new WebSocket('ws://${web}/socket'); } catch {}
    new Worker(URL.createObjectURL(new Blob(['fetch("' + web + '/worker")'])));
    const peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${datagrams.address().port}' }] });
    peer.createDataChannel('x');
    await peer.setLocalDescription(await peer.createOffer());
    const fetched = await fetch(web + '/fetched').then(() => true, () => false);
    const images = await Promise.all([image(web + '/image'), image('../secret.svg'), image('own.svg')]);
    await new Promise((done) => setTimeout(done, 500));
    return [fetched, ...images];
  })()`);
  bare.close();
  server.close();
  datagrams.close();
  // Compared as one object, so that a failure shows both what the page believed and what the
  // servers received. The four values are the fetch, the picture from the web, the one from the
  // parent folder and the page's own. The page waited 500 ms before it returned, for attempts that
  // report no end.
  assert.deepEqual({ loaded, reached }, { loaded: [false, false, false, true], reached: [] });
});

test('a page may use what the policy grants and nothing else, without a question', async () => {
  // Joining makes the comparison exact: a request for audio alone gives "audio", one for both
  // gives "audio,video" and is denied. Requests without media types give undefined and are denied
  // too.
  desktop.session.setPermissionPolicy(({ mediaTypes }) => mediaTypes?.join() === 'audio');
  await window.loadFile(page);
  const states = `Promise.all(['microphone', 'camera', 'geolocation', 'notifications'].map(async (name) =>
    (await navigator.permissions.query({ name })).state))`;
  assert.deepEqual(await window.contents.runScript(states), ['granted', 'denied', 'denied', 'denied']);
});

test('a menu shortcut works where the page leaves the key alone, and the bar takes its height from the page', async () => {
  const chosen: string[] = [];
  // Choosing an item leaves its label in the list, so both the choice and its order can be
  // checked.
  const item = (label: string, accelerator: string) => ({ label, accelerator, click: () => void chosen.push(label) });
  desktop.menus.setApplicationMenu([
    { label: 'File', submenu: [item('New', 'CmdOrCtrl+N'), item('Print', 'CmdOrCtrl+P')] },
  ]);
  await until('the bar is there', async () => (await window.contents.runScript(MENU_BAR_HEIGHT)) === '30px');
  await window.contents
    .runScript(`document.addEventListener('keydown', (event) => event.key === 'p' && event.preventDefault());
    document.dispatchEvent(new KeyboardEvent('keydown', { key: 'n', ctrlKey: true, bubbles: true }))`);
  const driver = desktop.drive(window);
  // The page keeps Ctrl+P for itself, Ctrl+T belongs to no item, and Ctrl+N chooses "New". None of
  // them may open something of the browser's own.
  for (const keys of ['Ctrl+P', 'Ctrl+T', 'Ctrl+N']) await driver.press(keys);
  // The bar by keyboard: the first menu's second item.
  for (const keys of ['F10', 'Down', 'Enter']) await driver.press(keys);
  await until('two were chosen', () => chosen.length >= 2);

  // In a frame whose document was written into it.
  await window.contents.runScript(`{
    const frame = document.createElement('iframe');
    frame.sandbox = 'allow-same-origin';
    document.body.append(frame);
    frame.contentDocument.open();
    frame.contentDocument.write('<p>Letter</p>');
    frame.contentDocument.close();
    frame.contentWindow.focus();
  }`);
  await driver.press('Ctrl+N');
  await until('it was chosen there too', () => chosen.length >= 3);
  // The first "New" comes from the key, "Print" from the bar and the second "New" from inside the
  // frame. The keydown event that the page made up earlier chose nothing, or there would be one
  // more "New".
  assert.deepEqual([chosen, desktop.windows().length], [['New', 'Print', 'New'], 1]);
});

test('another window has no menu bar, and the next start still knows the main one', async () => {
  const place = () => readFileSync(join(folder, 'data', 'windows', 'first-window.json'), 'utf8');
  const before = place();
  // Opened without isMain: neither the window nor its new colour may change the file that
  // describes the main one, whose text is compared before and after.
  const other = await desktop.createWindow({ title: 'Other', backgroundColor: '#fff', bridge: true });
  await other.loadFile(page);
  other.setBackgroundColor('#eee');
  assert.equal(await other.contents.runScript(MENU_BAR_HEIGHT), '');
  assert.equal(place(), before);
  other.close();
});

test('a page knows the paths of files that the user dropped or chose', async () => {
  // A space and a letter outside ASCII, because the locale was set to "C" above and the path must
  // still arrive unharmed.
  const file = join(folder, 'häppy file.txt');
  writeFileSync(file, 'attached');
  await window.contents.runScript(`(() => {
    globalThis.seen = [];
    const look = (kind, files) => seen.push([kind, ...[...files].map((file) => bridge.pathForFile(file))]);
    document.addEventListener('dragover', (event) => event.preventDefault());
    document.addEventListener('drop', (event) => { event.preventDefault(); look(event.target.id, event.dataTransfer.files); });
    document.getElementById('file').addEventListener('change', (event) => look('chosen', event.target.files));
    look('made', [new File(['x'], 'x.txt')]);
  })()`);
  await desktop.drive(window).dropFiles('#drop', [file]);
  // Asked for before the click, since the dialog may already come while the click is awaited.
  const shown = nextDialog();
  await desktop.drive(window).click('#file');
  (await shown).choose([file]);
  await until('both events came', async () => (await window.contents.runScript('seen.length')) === 3);
  // A file that a script made has no path and gives an empty string. The other two carry the full
  // path, whether dropped or chosen.
  assert.deepEqual(await window.contents.runScript('seen'), [
    ['made', ''],
    ['drop', file],
    ['chosen', file],
  ]);
});

test('a dialog answers what the user chose, and everything else means cancel', async () => {
  const ask = (more: object = {}, parent?: AppWindow) =>
    desktop.dialogs.showMessageBox(
      { type: 'question', message: 'Send it?', buttons: ['Send', 'Cancel'], cancelId: 1, ...more },
      parent,
    );
  const CANCEL = { response: 1, checkboxChecked: false };

  let answer = ask({ checkboxLabel: 'Always' }, window);
  let dialog = await nextDialog();
  // Asked while the first question is still open. Its dialog is expected only after the first has
  // its answer, so questions queue up.
  const second = ask();
  assert.match(await dialog.text(), /^Send it\?/);
  await dialog.click('Always');
  await dialog.click('Send');
  assert.deepEqual(await answer, { response: 0, checkboxChecked: true });

  dialog = await nextDialog();
  await dialog.press('Escape');
  assert.deepEqual(await second, CANCEL);

  // With defaultId 1 the focus begins on "Cancel", and Enter chooses that. Further down the same
  // question without a defaultId gives Enter the first button, response 0.
  answer = ask({ defaultId: 1, detail: 'To: bo@one.test\nSubject: Hello' });
  dialog = await nextDialog();
  // Whoever can't see it hears what it is about before they answer.
  assert.equal(await dialog.spoken(), 'Send it?, alertdialog, To: bo@one.test Subject: Hello\nCancel, button');
  await dialog.press('Enter');
  assert.deepEqual(await answer, CANCEL);

  answer = ask();
  dialog = await nextDialog();
  await dialog.press('Enter');
  assert.deepEqual(await answer, { response: 0, checkboxChecked: false });

  const abort = new AbortController();
  answer = ask({ signal: abort.signal });
  await nextDialog();
  abort.abort();
  assert.deepEqual(await answer, CANCEL);
  // No dialog is awaited here: a signal that was aborted beforehand must lead to the answer by
  // itself.
  assert.deepEqual(await ask({ signal: AbortSignal.abort() }), CANCEL);

  const parent = await openWindow();
  answer = ask({}, parent);
  await nextDialog();
  // The question belongs to this window and can't outlive it; whoever asked gets the cancel answer
  // and does not wait for ever.
  parent.close();
  assert.deepEqual(await answer, CANCEL);
});

test('a sign is the key that writes it, and none that moves or deletes', async () => {
  await window.contents.runScript(`{
    globalThis.places = [];
    addEventListener('keydown', ({ code, shiftKey }) => places.push(code + shiftKey));
    globalThis.field = document.body.appendChild(document.createElement('input'));
    field.value = 'xy';
    field.focus();
  }`);
  const driver = desktop.drive(window);
  // A key that belongs to an input method is none of the page's.
  await window.contents.runScript(`for (const own of [{ isComposing: true }, { keyCode: 229 }])
    field.dispatchEvent(new KeyboardEvent('keydown', { code: 'Escape', bubbles: true, ...own }))`);
  // Read as key codes, the character codes of these signs mean something else: "." is 46 like
  // Delete, "#" 35 like End, "-" 45 like Insert, and "%", "&", "'" and "(" are 37 to 40 like the
  // arrows. Mixed up, they would move the cursor or delete the "x" instead of writing.
  for (const key of ['Home', '.', '#', '(', "'", '&', '%', '-']) await driver.press(key);
  const written = await window.contents.runScript('field.value + places.slice(1, 3)');
  // Home put the cursor before "xy", so the signs stand in front. Home is also entry 0 of the
  // places, and the slice takes the two after it; had the input method's Escape events reached the
  // page, they would have shifted these. "#" is Digit3 with Shift.
  assert.equal(written, ".#('&%-xyPeriodfalse,Digit3true");
});

test('while a question is open, a frame below it that has the focus gets no key', async () => {
  await window.contents.runScript(`{
    const frame = document.body.appendChild(document.createElement('iframe'));
    globalThis.pressed = [];
    frame.contentWindow.addEventListener('keydown', (event) => pressed.push(event.key));
    frame.contentWindow.focus();
  }`);
  const driver = desktop.drive(window);
  await driver.press('A');
  const answer = desktop.dialogs.showMessageBox(
    { type: 'question', message: '?', buttons: ['Yes'], cancelId: 0 },
    window,
  );
  const dialog = await nextDialog();
  // Sent to the window below and not to the dialog: this is the key that the frame must not hear.
  await driver.press('B');
  await dialog.click('Yes');
  await answer;
  await driver.press('C');
  // "a" came before the question and "c" after it, so the frame also has its focus back once the
  // dialog is gone.
  assert.equal(await window.contents.runScript(`pressed.join('')`), 'ac');
});

test('the own file dialog saves under a name and asks before it replaces a file', async () => {
  writeFileSync(join(folder, 'taken.txt'), '');
  const answer = desktop.dialogs.showSaveDialog({ defaultPath: join(folder, 'taken.txt') }, window);
  const dialog = await nextDialog();
  await dialog.click('Save');
  await until('it asks', async () => (await dialog.text()).includes('Replace “taken.txt”?'));
  await dialog.click('Replace');
  // The dialog hands back the path alone; a cancelled one gives null, as the next lines check.
  assert.equal(await answer, join(folder, 'taken.txt'));
  const cancelled = desktop.dialogs.showOpenDialog({ files: true, folders: false }, window);
  await (await nextDialog()).press('Escape');
  assert.equal(await cancelled, null);
});

test('the own file dialog begins where the last file came from, with the newest one', async () => {
  const inside = join(folder, 'letters');
  mkdirSync(inside);
  for (const [name, day] of Object.entries({ 'a.txt': 1, 'b.txt': 3, 'c.txt': 2 })) {
    writeFileSync(join(inside, name), '');
    // The times are seconds, so the files date from the first, third and second day after the
    // epoch. Newest first, that is b, c, a, which differs from the order of the names.
    utimesSync(join(inside, name), day, day * 86_400);
  }
  const options = { files: true, folders: false };
  // The second round names no folder and must begin in the same one, because the file chosen in
  // the first round came from there.
  for (const defaultPath of [inside, undefined]) {
    const chosen = desktop.dialogs.showOpenDialog(defaultPath ? { ...options, defaultPath } : options, window);
    const dialog = await nextDialog();
    assert.match(await dialog.text(), /letters[^]*b\.txt[^]*c\.txt[^]*a\.txt/);
    // From the start, one step down reaches the first file of the list, the newest.
    await dialog.press('ArrowDown');
    await dialog.press('Enter');
    assert.deepEqual(await chosen, [join(inside, 'b.txt')]);
  }
});

test('an open question that has something else to say stays where it is, and takes the new answers alone', async () => {
  // The promise is passed along with the question and settled while the dialog is open; its value
  // replaces what the dialog says.
  const { promise: next, resolve: change } = Promise.withResolvers<MessageBoxOptions>();
  const running: MessageBoxOptions = { type: 'info', message: 'Downloading', buttons: ['OK'], cancelId: 0 };
  const answer = desktop.dialogs.showMessageBox({ ...running, next }, window);
  const dialog = await nextDialog();
  change({ ...running, message: 'It failed', buttons: ['Close', 'Try again'], defaultId: 1 });
  await until('it says so', async () => (await dialog.text()).includes('It failed'));
  // Meant for what stood there before.
  await dialog.press('Enter');
  await delay(300);
  await dialog.press('Enter');
  // 1 is "Try again" in the new list. The old one had a single button, with response 0.
  assert.equal((await answer).response, 1);
});

test('a page whose process ends is reported and comes back with a reload', async () => {
  const fragile = await openWindow();
  // Listened for before the crash, as the event could otherwise pass before anyone hears it. The
  // same holds for the two promises about loading below.
  const gone = new Promise<{ reason: string }>((done) => fragile.contents.on('process-gone', done));
  desktop.drive(fragile).crash();
  assert.equal((await gone).reason, 'crashed');
  const finished = new Promise<void>((done) => fragile.contents.once('load-finished', done));
  fragile.contents.reload();
  await finished;
  // The reloaded page has a new process, so an answered call shows that the bridge was set up in
  // it again.
  assert.deepEqual(await fragile.contents.runScript(`bridge.invoke('echo', 1)`), [1]);
  const failed = new Promise((done) => fragile.contents.once('load-failed', done));
  // A failed load is told twice: the caller's promise rejects, and the event carries the browser's
  // error code and its name.
  await assert.rejects(fragile.loadFile(join(folder, 'page', 'missing.html')));
  assert.deepEqual(await failed, { code: -6, description: 'ERR_FILE_NOT_FOUND', isMainFrame: true });
  fragile.close();
});

test('when the browser crashes, a new one shows the windows again, and an open question is answered with no', async () => {
  const question: MessageBoxOptions = {
    type: 'question',
    message: 'Erase?',
    buttons: ['Cancel', 'Erase'],
    cancelId: 0,
  };
  const answer = desktop.dialogs.showMessageBox(question, window);
  await nextDialog();
  const finished = new Promise<void>((done) => window.contents.once('load-finished', done));
  // Chromium gives its helper processes a "--type=" switch; the line without one is the browser
  // itself. Each line begins with the process id, which parseInt reads up to the first character
  // that is no digit.
  const browser = processesOf(join(folder, 'data')).find((line) => !line.includes('--type='));
  process.kill(Number.parseInt(browser!, 10), 'SIGKILL');
  // 0 is the cancelId, so the lost dialog erased nothing.
  assert.equal((await answer).response, 0);
  await finished;
  assert.deepEqual(await window.contents.runScript(`bridge.invoke('echo', location.pathname)`), [page]);
  // The window object is still the same one, and the desktop did not ask for an exit: to the
  // application the crash looks like a page that loaded again.
  assert.deepEqual([desktop.windows().includes(window), exits], [true, []]);
});

test('only the application reloads a page, also while it loads', async () => {
  const stubborn = await openWindow();
  const happened: string[] = [];
  stubborn.contents.on('load-started', () => happened.push('load-started'));
  // A global lives as long as its document, so finding it afterwards proves that the key reloaded
  // nothing.
  await stubborn.contents.runScript('globalThis.mark = 1');
  desktop.drive(stubborn).reload();
  await delay(300);
  assert.deepEqual([await stubborn.contents.runScript('mark'), stubborn.contents.isLoading()], [1, false]);
  assert.deepEqual(happened, []);
  // Pressed while the next page is on its way, the key would leave the window with the one before.
  stubborn.contents.once('load-started', () => void setImmediate(() => desktop.drive(stubborn).reload()));
  await stubborn.loadFile(page, { page: 'next' });
  assert.equal(await stubborn.contents.runScript('location.search'), '?page=next');
  stubborn.close();
});

test('a page may ask to stay when the user closes it or quits, and never where the application decides', async () => {
  const other = await openWindow();
  const happened: string[] = [];
  other.on('close-refused', () => happened.push('refused'));
  other.on('closed', () => happened.push('closed'));
  desktop.menus.setApplicationMenu([{ label: 'File', submenu: [{ role: 'close' }, { role: 'quit' }] }]);
  const driver = desktop.drive(other);
  // Only a page that somebody has used may ask.
  await driver.press('Tab');
  const askToStay = `addEventListener('beforeunload', (event) => event.preventDefault())`;
  await other.contents.runScript(askToStay);
  // F10 and Enter choose the menu's first item, which closes the window as a user would; the
  // page's listener may object to that.
  for (const keys of ['F10', 'Enter']) await driver.press(keys);
  await until('it stays', () => happened.length > 0);
  let asked = 0;
  // The counter is at least 1 when it is compared with 0, so the policy refuses each time and also
  // records that it was asked. It stays in place, yet desktop.quit() in the last test goes
  // through, being the application's own decision.
  desktop.setQuitPolicy(async () => ++asked === 0);
  for (const keys of ['F10', 'Down', 'Enter']) await driver.press(keys);
  await until('the quit was judged', () => asked > 0);
  // The page still has its listener and would object, but a load by the application does not ask
  // it. The new document has no listener, so one is added again before the close.
  await other.loadFile(page, { page: 'next' });
  assert.deepEqual([happened, exits], [['refused'], []]);
  await other.contents.runScript(askToStay);
  other.close();
  await until('it is closed', () => happened.length > 1);
  assert.deepEqual(happened, ['refused', 'closed']);
});

/** The browser's own record of what its windows show and what was typed into them, wherever it puts it. */
function sessionRecords(): string[] {
  const profile = join(folder, 'data', 'windows');
  const files = readdirSync(profile, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  // Recognised by their first four bytes and not by name or folder, so a record is also found
  // where the browser put it under another name.
  const isRecord = (path: string) => readFileSync(path).subarray(0, 4).toString() === 'SNSS';
  return files.map(({ parentPath, name }) => join(parentPath, name)).filter(isRecord);
}

test('quitting runs its steps in order and ends the browser; local storage is there after the next start', async () => {
  await window.contents.runScript(`localStorage.setItem('draft', 'unsent')`);
  // A second window must read what the first one stored: they share one profile.
  const other = await openWindow();
  assert.equal(await other.contents.runScript(`localStorage.getItem('draft')`), 'unsent');
  // The mask takes away the bits for the kind of file. What remains must let the owner in and
  // nobody else.
  assert.equal(statSync(join(folder, 'data', 'windows')).mode & 0o777, 0o700);
  const steps: string[] = [];
  // The delay makes the order visible: if quitting did not wait for this step, "second" would come
  // first in the list.
  desktop.on('before-quit', async () => {
    await delay(20);
    steps.push('first');
  });
  desktop.on('before-quit', () => void steps.push('second'));
  desktop.on('window-all-closed', () => void steps.push('never: the application is quitting already'));
  await desktop.quit();
  assert.deepEqual({ steps, exits }, { steps: ['first', 'second'], exits: [0] });
  // Looked for after the browser has ended, when anything it meant to keep for its next start
  // would be on the disk.
  assert.deepEqual(sessionRecords(), []);
  desktop = start();
  await desktop.whenReady();
  // Replaces the shared window, since the old one belonged to the desktop that has quit.
  window = await openWindow();
  assert.equal(await window.contents.runScript(`localStorage.getItem('draft')`), 'unsent');
});
