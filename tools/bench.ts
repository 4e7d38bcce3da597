/**
 * `npm run bench`: measures what the program promises, each figure beside its limit. With `--json` one object a line.
 * Words after it choose the groups: `npm run bench -- window engine`. It ends with 1 where a limit was missed, and with 3
 * where a group could not be measured to its end.
 */
import type { Figure } from './bench/figure.ts';

/**
 * Takes the group names from the command line, measures the groups one after another, prints their
 * figures and turns the outcome into the exit code. The keys of this table are both the words that
 * a user may type and the list shown after a wrong one. Each entry imports its module only when
 * its turn comes, so a group that was not chosen costs nothing and can't break the others.
 */
const GROUPS: Record<string, () => Promise<Figure[]>> = {
  window: async () => (await import('./bench/window.ts')).benchWindow(),
  conversations: async () => (await import('./bench/conversations.ts')).benchConversations(),
  mailbox: async () => (await import('./bench/mailbox.ts')).benchMailbox(),
  composer: async () => (await import('./bench/composer.ts')).benchComposer(),
  settings: async () => (await import('./bench/settings.ts')).benchSettings(),
  engine: async () => (await import('./bench/engine.ts')).benchEngine(),
  reader: async () => (await import('./bench/reader.ts')).benchReader(),
  lists: async () => (await import('./bench/lists.ts')).benchLists(),
  labels: async () => (await import('./bench/labels.ts')).benchLabels(),
  notifications: async () => (await import('./bench/notifications.ts')).benchNotifications(),
  print: async () => (await import('./bench/print.ts')).benchPrint(),
  attachments: async () => (await import('./bench/attachments.ts')).benchAttachments(),
  'cloud-sending': async () => (await import('./bench/cloudSending.ts')).benchCloudSending(),
  'sign-in': async () => (await import('./bench/signIn.ts')).benchSignIn(),
  'cloud-mailbox': async () => (await import('./bench/cloudMailbox.ts')).benchCloudMailbox(),
  calendar: async () => (await import('./bench/calendar.ts')).benchCalendar(),
  contacts: async () => (await import('./bench/contacts.ts')).benchContacts(),
  erase: async () => (await import('./bench/erase.ts')).benchErase(),
  meaning: async () => (await import('./bench/meaning.ts')).benchMeaning(),
  assistant: async () => (await import('./bench/assistant.ts')).benchAssistant(),
  'agent-search': async () => (await import('./bench/agentSearch.ts')).benchAgentSearch(),
  'agent-port': async () => (await import('./bench/agentPort.ts')).benchAgentPort(),
  'agent-log': async () => (await import('./bench/agentLog.ts')).benchAgentLog(),
  'missing-vectors': async () => (await import('./bench/missingVectors.ts')).benchMissingVectors(),
};

const words = process.argv.slice(2);
const asJson = words.includes('--json');
const chosen = words.filter((word) => !word.startsWith('--'));
/**
 * One unknown name stops everything with 2 before anything is measured, so a typing mistake can't
 * pass for a short, good run.
 */
const unknown = chosen.filter((name) => !(name in GROUPS));
if (unknown.length > 0) {
  console.error(`There is no group "${unknown.join('", "')}". The groups are: ${Object.keys(GROUPS).join(', ')}.`);
  process.exit(2);
}

let allOk = true;
const failed: string[] = [];
// The table sets the order, not the command line: `engine window` still measures the window first.
// Without names every group runs.
for (const [name, measure] of Object.entries(GROUPS)) {
  if (chosen.length > 0 && !chosen.includes(name)) continue;
  try {
    for (const figure of await measure()) {
      // Once false it stays false, whatever the later figures say. A group is awaited whole before
      // its first figure is printed, so one that throws on the way prints none.
      allOk &&= figure.ok;
      console.log(asJson ? JSON.stringify(figure) : line(figure));
    }
  } catch (error) {
    // The others are worth having all the same.
    failed.push(name);
    // Goes to stderr, apart from the figures on stdout.
    console.error(`✗ ${name}:`, error);
  }
}
if (failed.length > 0) console.error(`Not measured: ${failed.join(', ')}`);
// An unfinished group outweighs a missed limit: with both, the code is 3. Exiting outright also
// ends whatever a group left running.
process.exit(failed.length > 0 ? 3 : allOk ? 0 : 1);

/**
 * Amounts are rounded to three digits, and `Number` turns the text back into a plain figure:
 * 1234.5 gives `1.23e+3` and is shown as 1230. The mark comes from `ok`, not from the rounded
 * values, so 50.04 against a limit of 50 can show 50 on both sides and still be a miss.
 */
function line({ name, value, unit, limit, ok }: Figure): string {
  const shown = (amount: number) => `${Number(amount.toPrecision(3))} ${unit}`;
  return `${ok ? '✓' : '✗'} ${name.padEnd(64)} ${shown(value).padStart(10)}   (limit ${shown(limit)})`;
}
