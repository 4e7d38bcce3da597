/** The settings in the real window, and what rules cost that the engine runs on new mail. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { LocalRule } from '../../src/engine/rules.ts';
import { Application } from '../application.ts';
import { buildApplication } from '../build.ts';
import { EngineProcess } from '../engineProcess.ts';
import { startMailServer, type MailServer } from '../mailServer.ts';
import { fillMaildir, generateMessages } from '../sampleMail.ts';
import { accountOn, sampleAccount, startSampleMailbox } from '../sampleMailbox.ts';
import { BenchedWindow } from './benchedWindow.ts';
import { figure, percentile, timed, type Figure } from './figure.ts';
import { showMailbox } from './showMailbox.ts';

const TIMES = 20;
const REST_MS = 400;
const RULES = 20;
const NEW_MESSAGES = 1000;
const ROUNDS = 7;
const PASSWORD = 'lantern-2207';

export async function benchSettings(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  return [...(await measureWindow()), await measureRules()];
}

async function measureWindow(): Promise<Figure[]> {
  const [serverFolder, userData] = ['server', 'profile'].map((name) => mkdtempSync(join(tmpdir(), `tavren-${name}-`)));
  const server = await startSampleMailbox(serverFolder!, 200);
  const application = await Application.open({ userData: userData! });
  try {
    await showMailbox(application, sampleAccount(server));
    const window = new BenchedWindow(application);
    await window.prepare();
    // The order matters: `openSettings` leaves the dialog open after its last round, and
    // `openSections` counts and walks the tabs of that open dialog.
    return [await openSettings(window), await openSections(window)];
  } finally {
    await application.quit();
    await server.remove();
    rmSync(userData!, { recursive: true, force: true });
  }
}

async function openSettings(window: BenchedWindow): Promise<Figure> {
  const { application } = window;
  const times: number[] = [];
  for (let round = 0; round < TIMES; round++) {
    // Closes the dialog of the round before, outside the timed part, and waits until it is gone
    // from the page; otherwise the key would meet settings that are open already. Closing at the
    // start of a round rather than at its end is what leaves the dialog open after the last one.
    if (round > 0) {
      await application.press('Escape');
      await application.until(`!document.querySelector('[role=dialog]')`);
    }
    await sleep(REST_MS);
    times.push(await window.time('keydown', 'section', () => application.press('Ctrl+,')));
  }
  return figure('settings opened by key, 95th percentile', percentile(times, 0.95), 'ms', 50);
}

async function openSections(window: BenchedWindow): Promise<Figure> {
  const { application } = window;
  // Read from the page, so a section added to the settings is measured without a change here.
  const sections = await application.evaluate<number>(`document.querySelectorAll('[role=dialog] [role=tab]').length`);
  const times: number[] = [];
  for (const key of ['ArrowDown', 'ArrowUp', 'ArrowDown', 'ArrowUp']) {
    // One press fewer than there are tabs leads from the first to the last, and as many lead back.
    // With 8 tabs that makes 7 presses each way and 28 times over the four passes.
    for (let section = 1; section < sections; section++) {
      await sleep(REST_MS);
      times.push(await window.time('keydown', 'section', () => application.press(key)));
    }
  }
  return figure('another section of the settings, 95th percentile', percentile(times, 0.95), 'ms', 50);
}

/** A few of them find something, as those of a user do. */
const RULE_SET: Omit<LocalRule, 'position'>[] = Array.from({ length: RULES }, (_, number) => ({
  name: `Rule ${number}`,
  enabled: true,
  ...([
    { conditions: { subject_contains: ['your order'] }, actions: { move_to_folder: 'Receipts' } },
    { conditions: { subject_contains: ['timetable'] }, actions: { star: true } },
    { conditions: { sender_domain: 'bigprizes.example' }, actions: { mark_read: true } },
  ][number] ?? {
    conditions: { from: [`nobody-${number}@quay.example`], subject_contains: ['nothing', 'at all'] },
    actions: { archive: true },
  }),
}));

async function measureRules(): Promise<Figure> {
  // Each measurement needs a mailbox that no engine has fetched yet, so each has its own user: 2 ×
  // (7 + 1) = 16, eight without rules and eight with them.
  const users = Array.from({ length: 2 * (ROUNDS + 1) }, (_, number) => `reader-${number}`);
  const server = await startMailServer({
    folder: mkdtempSync(join(tmpdir(), 'tavren-server-')),
    users: Object.fromEntries(users.map((user) => [user, PASSWORD])),
  });
  const [without, withRules]: [number[], number[]] = [[], []];
  try {
    for (const [number, user] of users.entries()) {
      // Even numbers go without rules and odd ones with them, so both kinds take turns and meet
      // the same state of the machine.
      const rules = number % 2 === 0 ? [] : RULE_SET;
      (rules.length > 0 ? withRules : without).push(await receiveWhileClosed(server, user, rules));
    }
  } finally {
    await server.remove();
  }
  // The first of each is the cold one.
  const median = (times: number[]) => percentile(times.slice(1), 0.5);
  // Each median rests on the seven times left after the cold one. A result of 1.1 would mean that
  // the rules add a tenth to the time of fetching.
  return figure('1,000 new messages and 20 rules, times without rules', median(withRules) / median(without), 'x', 1.1);
}

/** How long a mailbox, known already, takes to fetch what has arrived since. */
async function receiveWhileClosed(server: MailServer, user: string, rules: typeof RULE_SET): Promise<number> {
  // Two engines use this folder one after the other. The first learns the mailbox and stores the
  // rules; the second opens the same store and is timed while it fetches what came in between.
  const folder = mkdtempSync(join(tmpdir(), 'tavren-rules-'));
  const config = accountOn(server, { email: user, name: null, password: PASSWORD });
  const synchronise = async (engine: EngineProcess) => {
    // The wait begins before the command is sent. Begun after the answer, it could miss an idle
    // state reported in the meantime and wait for one that does not come.
    const idle = engine.until((event) => event.event === 'sync_status' && event.state.state === 'idle');
    await engine.ask({ command: 'add_account', config });
    await idle;
  };
  fillMaildir(server, user, [...generateMessages(10)].map(toInbox));
  const first = new EngineProcess(join(folder, 'store.sqlite'), { isBuilt: true });
  await synchronise(first);
  // Stored only after the first synchronisation, so the ten old messages arrive before there are
  // rules. The place in the array becomes the rule's position, which `RULE_SET` leaves out.
  for (const [position, rule] of rules.entries()) {
    const command = { command: 'upsert_local_rule' as const, account_id: config.account_id };
    const answer = await first.ask({ ...command, rule: { ...rule, position } });
    if (answer.event !== 'task_result' || !answer.ok)
      throw new Error(`a rule was not stored: ${JSON.stringify(answer)}`);
  }
  // Stopped before the new mail is written, so that none of it is fetched outside the timed part
  // and the store file is free for the second engine.
  await first.stop();
  fillMaildir(server, user, [...generateMessages(NEW_MESSAGES, { seed: 2 })].map(toInbox));
  const second = new EngineProcess(join(folder, 'store.sqlite'), { isBuilt: true });
  try {
    // Waiting for any answer shows that the process has started and takes commands, which keeps
    // its start out of the time.
    await second.ask({ command: 'list_accounts' });
    // Sends `add_account` again with the same configuration, this time to a store that knows the
    // account, and ends at the next idle state.
    return await timed(() => synchronise(second));
  } finally {
    await second.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}

/**
 * The two fields come after the spread, so they replace whatever the generated message had: all
 * mail lands unread in the inbox.
 */
const toInbox = <Message extends object>(message: Message) => ({ ...message, folder: 'INBOX', isRead: false });
