/** Says which part of the program may import which, and finds the imports that do not keep to it. */
import { globSync, readFileSync } from 'node:fs';
import { isBuiltin } from 'node:module';
import { dirname, join, normalize, sep } from 'node:path';

type Area =
  | 'bridge' // runs before each page; its contracts serve both sides
  | 'engine' // the mail engine, a program of its own
  | 'main' // the privileged process
  | 'page' // windows
  | 'pure' // no disk, clock or window
  | 'runtime'
  | 'tool';

const AREAS: [prefix: string, area: Area][] = [
  ['bridge/values.ts', 'pure'], // first looks at values, for every side
  ['bridge/', 'bridge'],
  ['engine/', 'engine'],
  ['src/main/', 'main'],
  ['src/runtime/transport.ts', 'pure'], // what the runtime hands to the bridge
  ['src/runtime/', 'runtime'],
  ['src/ui/', 'page'],
  ['src/data/store/', 'main'],
  ['src/data/live/', 'page'],
  ['src/data/', 'pure'],
  ['src/engine/', 'pure'],
  ['src/pim/', 'pure'],
  ['src/shared/', 'pure'],
  ['src/connector/', 'pure'],
  ['test/', 'tool'],
  ['tools/', 'tool'],
];

const MAY_IMPORT: Record<Area, Area[]> = {
  pure: ['pure'],
  bridge: ['bridge', 'pure'],
  page: ['page', 'bridge', 'pure'],
  main: ['main', 'bridge', 'runtime', 'pure'],
  runtime: ['runtime', 'bridge', 'pure'],
  engine: ['engine', 'pure'],
  tool: ['tool', 'engine', 'main', 'runtime', 'bridge', 'page', 'pure'],
};

/** Stands in an order for the files that lie beside its folders. */
const REST = '…';

/**
 * The folders of each program, the uppermost first. Each may use those below it, and none above. A file beside them may stand
 * here by its own name.
 */
const ORDERS: Record<string, string[]> = {
  'src/ui/': [
    'main',
    'App',
    'shell',
    'onboarding',
    // Places and notices over the mail
    'assistantRail',
    'digest',
    'commandBar',
    'calendar',
    'attachments',
    'outbox',
    'settings',
    'connection',
    'engineHealth',
    'offlineOps',
    'sendWarnings',
    // The mail itself
    'mailbox',
    'composer',
    'assistant',
    'message',
    'accountsHub',
    'accountStatus',
    'accounts',
    // What all of them use
    'tavrenSession',
    'toast',
    'design',
    'graphics',
    REST,
    'bridge',
  ],
  'src/main/': [
    'main',
    'start',
    'wiring',
    // Beside the mail
    'activity',
    'menu',
    'updates',
    'mailto',
    'unsubscribe',
    'pictures',
    'recipients',
    'pushRelay',
    // The assistant and other agents, and what reaches into everything
    'domainSend',
    'assistant',
    'agents',
    'claude',
    'erase',
    'diag',
    'mailTools',
    'mailChanges',
    // Letters, and what leaves the program
    'outbox',
    'drag',
    'drafts',
    'export',
    'print',
    // Mailboxes and their mail
    'cloudMail',
    'reader',
    'search',
    'embedding',
    'cloudAccounts',
    'calendar',
    'accounts',
    'sending',
    'auth',
    'notifications',
    // What all of them use
    'attachments',
    'window',
    'settings',
    'engine',
    'letters',
    'secrets',
    'crashReporting',
    'launch',
    'network',
    'build',
    'files',
    'logs',
    'pace',
    'channels',
  ],
  'engine/': [
    'main',
    'process',
    'survivors',
    'engine',
    'push',
    'export',
    'commands',
    // Mail and calendars on their way
    'outbound',
    'providers',
    'calendars',
    'server',
    'import',
    'oauth',
    // What all of them use
    'taskResult',
    'types',
    'rules',
    'store',
    'mime',
    'system',
  ],
};

/** The place of a file in the order of the program that lies in `folder`; -1 where it has none yet. */
function placeIn(folder: string, path: string): number {
  const order = ORDERS[folder]!;
  const rest = order.indexOf(REST);
  // `src/data` reads mail for pages and main process, and knows nothing of their folders.
  if (!path.startsWith(folder)) return rest < 0 ? order.length : rest;
  const [first = '', ...more] = path.slice(folder.length).split('/');
  const place = order.indexOf(more.length > 0 ? first : first.replace(/\..*/, ''));
  return place < 0 && more.length === 0 ? rest : place;
}

const orderOf = (path: string) => Object.keys(ORDERS).find((folder) => path.startsWith(folder));

/** What is wrong with an import within a program, and the way out. */
function faultInOrder(path: string, target: string): string | undefined {
  const folder = orderOf(target);
  if (!folder) return undefined;
  const place = placeIn(folder, target);
  if (place < 0 || placeIn(folder, path) <= place) return undefined;
  return `${path}: may not import ${target}, which lies above it in ORDERS. Move what both need into a folder below, or have it handed in from above`;
}

/**
 * Of all pure code the engine shares the wire records, the first looks at their values, the rules of the trust record that
 * rides on them, how headers are written, what a letter shows of its own files, what a file is by its first bytes, how much an
 * event may say, how calendar files are read, where a text can be cut, how changes of the same thing wait for each other, and
 * which names pose as somebody else's address.
 */
const ENGINE_SHARES = [
  'bridge/values.ts',
  'src/engine/',
  'src/data/render/senderSignals.ts',
  'src/shared/accountTrust.ts',
  'src/shared/beginningOf.ts',
  'src/shared/calendarLimits.ts',
  'src/shared/contentIds.ts',
  'src/shared/fileSignatures.ts',
  'src/shared/readInOrder.ts',
  'src/shared/turns.ts',
  'src/pim/addresses.ts',
  'src/pim/headers.ts',
  'src/pim/ical/',
];

const IMPORT =
  /^\s*(?:import|export)\b[^'"]*?from\s*['"]([^'"]+)['"]|^\s*import\s*['"]([^'"]+)['"]|\bimport\(\s*['"]([^'"]+)['"]\s*\)/gm;
const SPAWNS_CHROMIUM = /--remote-debugging-pipe|Target\.setAutoAttach/;

/** One module moves the keyboard's focus: it knows whether the user asked for that. A field that just got it may mark its words. */
const FOCUS_MODULE = 'src/ui/focus.ts';
const MOVES_FOCUS = /\.focus\(|(?<!\btarget)\.select\(\)|\bautoFocus\b/;

const areaOf = (path: string) => AREAS.find(([prefix]) => path.startsWith(prefix))?.[1];

export function forbiddenImports(root: string): string[] {
  const files = globSync('{bridge,engine,src}/**/*.{ts,tsx}', { cwd: root, exclude: ['engine/target/**'] });
  return files.sort().flatMap((file) => {
    const path = file.split(sep).join('/');
    const text = readFileSync(join(root, file), 'utf8');
    const isTest = /\.test\.tsx?$/.test(path);
    const area = areaOf(path);
    if (!area) return [`${path}: lies in no known part of the program`];
    const faults: string[] = [];
    const program = orderOf(path);
    if (program && placeIn(program, path) < 0) {
      return [
        `${path}: has no place in ORDERS of tools/imports.ts. Name its folder there, or move it into one that is named`,
      ];
    }
    for (const match of text.matchAll(IMPORT)) {
      const wanted = match[1] ?? match[2] ?? match[3] ?? '';
      if (!wanted.startsWith('.')) {
        if (!isTest && isBuiltin(wanted) && ['pure', 'page', 'bridge'].includes(area)) {
          faults.push(`${path}: ${area} code may not use ${wanted}`);
        }
        continue;
      }
      const target = normalize(join(dirname(path), wanted))
        .split(sep)
        .join('/');
      const targetArea = areaOf(target);
      // What one side writes, a test may have the other side read.
      if (isTest && (targetArea === 'tool' || targetArea === 'engine')) continue;
      if (!targetArea || !MAY_IMPORT[area].includes(targetArea)) faults.push(`${path}: may not import ${target}`);
      else if (
        area === 'engine' &&
        targetArea === 'pure' &&
        !ENGINE_SHARES.some((shared) => target.startsWith(shared))
      ) {
        faults.push(`${path}: the engine shares only its wire records, not ${target}`);
      } else if (area === 'main' && target.startsWith('src/runtime/chromium/') && path !== 'src/main/main.ts') {
        faults.push(`${path}: only the start-up file names the host; use src/runtime/desktop.ts`);
      } else if (area === targetArea && !isTest) {
        // A test may bring together what lies in whatever order.
        const fault = faultInOrder(path, target);
        if (fault) faults.push(fault);
      }
    }
    if (!isTest && /^import \{[^}]*\bz\b[^}]*\} from 'zod'/m.test(text))
      faults.push(`${path}: write "import * as z", since "{ z }" brings the whole library to the start`);
    const isBound = area === 'page' && !isTest && path !== FOCUS_MODULE;
    if (isBound && MOVES_FOCUS.test(text))
      faults.push(
        `${path}: only ${FOCUS_MODULE} moves the focus; use \`moveFocus\`, \`selectWords\`, \`leaveFocus\` or \`claimFocus\``,
      );
    if (!path.startsWith('src/runtime/') && SPAWNS_CHROMIUM.test(text))
      faults.push(`${path}: only src/runtime drives Chromium`);
    return faults;
  });
}
