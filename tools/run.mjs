// Starts every command of package.json. It alone runs on whatever Node.js the machine has, so it keeps to what Node.js 12
// understands, and the first versions of 14, which don't know "node:fs": it installs what is missing, says so, and hands over
// to the application's own Node.js.
import { spawnSync } from 'child_process';
import { accessSync, constants, copyFileSync, existsSync, readdirSync, readFileSync, unlinkSync } from 'fs';
import { basename, delimiter, dirname, join } from 'path';
import { fileURLToPath } from 'url';

const root = fileURLToPath(new URL('..', import.meta.url));
const [command = 'start', ...rest] = process.argv.slice(2);
const nodePackage = join(root, 'node_modules', 'node');
const ownNode = join(nodePackage, 'bin', process.platform === 'win32' ? 'node.exe' : 'node');
const nodeLicence = join(nodePackage, 'LICENSE');

/** What each command needs besides the packages; `try` and the tests bring a throw-away mail server. */
const NEEDS = {
  start: ['chromium'],
  try: ['chromium', 'dovecot'],
  test: ['chromium', 'dovecot', 'calendars', 'keyring', 'screen', 'readers', 'speaker'],
  bench: ['chromium', 'dovecot', 'calendars', 'screen', 'indexers'],
  check: ['chromium', 'dovecot', 'calendars', 'keyring', 'screen', 'readers', 'speaker'],
  build: [],
  feed: [],
};

const PROGRAMS = {
  chromium: {
    names: ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'],
    files: [
      '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
      '/Applications/Chromium.app/Contents/MacOS/Chromium',
      'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
      'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
    ],
    setting: 'CHROMIUM',
    packages: ['chromium'],
    what: 'Chromium (or Chrome or Edge), which draws the windows',
  },
  dovecot: {
    names: ['dovecot'],
    packages: ['dovecot-imapd', 'dovecot-lmtpd', 'dovecot-submissiond', 'openssl'],
    what: 'the mail server Dovecot, which holds the sample mail',
  },
  calendars: {
    names: ['radicale', 'xandikos', 'khal', 'vdirsyncer'],
    all: true,
    packages: ['radicale', 'xandikos', 'khal', 'vdirsyncer'],
    what: 'the calendar servers Radicale and Xandikos, and khal with vdirsyncer, another program that reads them',
  },
  keyring: {
    names: ['gnome-keyring-daemon'],
    packages: ['gnome-keyring', 'dbus'],
    what: 'GNOME Keyring, against which the tests keep secrets',
  },
  screen: {
    names: ['Xvfb', 'xdotool', 'openbox', 'gio'],
    all: true,
    packages: ['xvfb', 'xdotool', 'openbox', 'libglib2.0-bin'],
    what: "Xvfb, xdotool, openbox and gio, with which the tests work windows and the system's own dialogs",
  },
  readers: {
    names: ['pdftotext', 'pdfimages', 'python3'],
    all: true,
    packages: ['poppler-utils', 'python3', 'python3-tk'],
    what: 'Poppler and Python, with which the tests read what leaves the program',
  },
  speaker: {
    names: ['espeak-ng'],
    packages: ['espeak-ng'],
    what: 'eSpeak NG, which speaks to the program in the tests',
  },
  indexers: {
    names: ['mbsync', 'notmuch'],
    all: true,
    packages: ['isync', 'notmuch'],
    what: 'mbsync and notmuch, with which the benchmark compares',
  },
};

function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}

const searched = [...(process.env.PATH || '').split(delimiter), '/usr/sbin', '/usr/local/sbin'].filter(Boolean);
const onPath = (name) =>
  searched.some((folder) => existsSync(join(folder, process.platform === 'win32' ? `${name}.exe` : name)));

function isThere(program) {
  if (program.setting && process.env[program.setting]) return true;
  if ((program.files || []).some((file) => existsSync(file))) return true;
  return program.all ? program.names.every(onPath) : program.names.some(onPath);
}

/** Runs npm on this Node.js: the one that has started this command, or else that of the machine. */
function npm(node, ...args) {
  const script = process.env.npm_execpath || '';
  const [program, first] = basename(script) === 'npm-cli.js' ? [node, [script]] : ['npm', []];
  const done = spawnSync(program, [...first, ...args, '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32' && program === 'npm',
    env: {
      ...process.env,
      PATH: [dirname(node), process.env.PATH].join(delimiter),
      // An older npm lets onnxruntime-node fetch what nobody needs, from a server that a firewall may hide.
      ONNXRUNTIME_NODE_INSTALL: 'skip',
    },
  });
  return done.status === 0;
}

function installPackages() {
  const wanted = join(root, 'package-lock.json');
  const installed = join(root, 'node_modules', '.package-lock.json');
  const isWhole = [ownNode, nodeLicence, installed].every((file) => existsSync(file));
  if (isWhole && sameVersions(wanted, installed)) return;
  const [, npmVersion] = /^npm\/(\d+)/.exec(process.env.npm_config_user_agent || '') || [];
  if (npmVersion < 8) {
    fail(
      `Tavren Mail needs npm 8 or newer, and this is npm ${npmVersion}: please run "npm install --global npm@8" first.`,
    );
  }
  try {
    accessSync(root, constants.W_OK);
  } catch {
    fail(
      `You may not write in ${root}, where the packages go: please make the folder yours, or copy it to one of yours.`,
    );
  }
  console.log('Installing the packages that Tavren Mail is built from …');
  const failure = 'The packages could not be installed: see the lines of npm above, then run this command again.';
  if (!npm(process.execPath, 'ci') || !existsSync(ownNode)) fail(failure);
  keepNodeLicence();
  // Should it break off now, the next command begins anew.
  unlinkSync(installed);
  // npm leaves out optional packages that are too new for the Node.js which runs it. The application's own takes them all.
  if (!npm(ownNode, 'install', '--no-save')) fail(failure);
}

/** Packaged programs ship it. It lies in a package inside that of Node.js, which the second look of npm takes for a stray one. */
function keepNodeLicence() {
  const inner = join(nodePackage, 'node_modules');
  const licence = readdirSync(inner)
    .map((name) => join(inner, name, 'LICENSE'))
    .find((file) => existsSync(file));
  if (!licence) fail(`The licence of Node.js is missing in ${inner}.`);
  copyFileSync(licence, nodeLicence);
}

function sameVersions(wantedFile, installedFile) {
  const versions = (file) =>
    Object.entries(JSON.parse(readFileSync(file, 'utf8')).packages)
      .filter(([path, entry]) => path && !entry.optional)
      .map(([path, entry]) => `${path}@${entry.version}`)
      .sort()
      .join('\n');
  return versions(wantedFile) === versions(installedFile);
}

function installPrograms() {
  const missing = NEEDS[command].map((name) => PROGRAMS[name]).filter((program) => !isThere(program));
  if (missing.length === 0) return;
  const packages = missing.flatMap((program) => program.packages);
  if (process.platform === 'linux' && process.getuid() === 0 && onPath('apt-get')) {
    console.log(`Installing ${packages.join(', ')} …`);
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
    const apt = (...args) => spawnSync('apt-get', ['-qq', ...args], { stdio: ['ignore', 'ignore', 'inherit'], env });
    apt('update');
    apt('install', '-y', '--no-install-recommends', ...packages);
  }
  const still = missing.filter((program) => !isThere(program));
  if (still.length > 0) {
    const hint = onPath('apt-get')
      ? ` (sudo apt-get install ${still.flatMap((program) => program.packages).join(' ')})`
      : '';
    fail(`Please install ${still.map((program) => program.what).join('; and ')}${hint}, then run this command again.`);
  }
}

if (!(command in NEEDS)) fail(`There is no command "${command}". The commands are: ${Object.keys(NEEDS).join(', ')}.`);
installPackages();
installPrograms();
const run = spawnSync(ownNode, [join(root, 'tools', `${command}.ts`), ...rest], {
  cwd: root,
  stdio: 'inherit',
  env: { ...process.env, PATH: [join(root, 'node_modules', '.bin'), process.env.PATH].join(delimiter) },
});
process.exit(run.status === null ? 1 : run.status);
