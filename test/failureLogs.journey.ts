/** Whoever gets nothing but copied diagnostics can tell what failed, and learns nothing of whose mail it was. */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { Application } from '../tools/application.ts';
import { startMailServer, type MailServer } from '../tools/mailServer.ts';
import { startOutgoingServer, type OutgoingServer } from '../tools/outgoingServer.ts';
import { domainOf, startResend } from '../tools/resend.ts';
import { accountOn } from '../tools/sampleMailbox.ts';
import { until } from '../tools/until.ts';

/**
 * These values serve twice: to run the mailbox, and at the end as words that the copied
 * diagnostics must not contain.
 */
const NORA = { email: 'nora@feldt.example', name: 'Nora Feldt', password: 'lantern-4471-quay' };
const JOERG = 'joerg@two.example';
/**
 * The server gives these words as its reason for a refusal. The log may carry the code of the
 * refusal, but not this text.
 */
const WORDS = 'Quokkas are unwelcome here';

let resend: Awaited<ReturnType<typeof startResend>>;
let server: MailServer;
let outgoing: OutgoingServer;
let folder: string;
let application: Application;

beforeAll(async () => {
  resend = await startResend();
  resend.domains.push(domainOf('harbour.example'));
  folder = mkdtempSync(join(tmpdir(), 'failure-logs-'));
  server = await startMailServer({
    folder: mkdtempSync(join(tmpdir(), 'failure-logs-server-')),
    users: { [NORA.email]: NORA.password },
  });
  outgoing = await startOutgoingServer(server);
  // The environment is handed on whole, with the address of the local sending service added, so
  // that domain mail goes to this test's server.
  application = await Application.open({
    userData: join(folder, 'profile'),
    among: { env: { ...process.env, TAVREN_RESEND_URL: resend.url } },
  });
  await application.ready();
  // With a delay of zero a letter is sent at once instead of waiting for an undo. It is set before
  // the first letter is written.
  await application.evaluate(`localStorage.setItem('tavren.compose.preferences', '{"undoSendDelayMs":0}')`);
  const account = accountOn(server, NORA);
  // Only the port and the security of the outgoing side are replaced. Mail is read from one server
  // and sent through another, whose failures can be chosen separately.
  await application.addMailbox({ ...account, smtp: { ...account.smtp, port: outgoing.port, security: 'tls' } });
  await application.untilShown('Drafts');
});
afterAll(async () => {
  await application?.quit();
  outgoing?.close();
  await server?.remove();
  await resend?.close();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Sends a letter that is meant to fail, waits for the words that the user is told, and then clears
 * away dialog and composer, so that the next call starts from the plain window.
 */
async function sendInVain(subject: string, outcome: string): Promise<void> {
  await application.writeLetter(subject);
  await application.send();
  await application.untilShown(outcome);
  // The question mark allows for an outcome that is shown without a dialog. Then there is nothing
  // to close and the steps go on.
  await application.evaluate(`document.querySelector('[role=dialog] [aria-label="Close"]')?.click()`);
  await application.press('Escape');
  await application.until(`!document.querySelector('[role=dialog]')`);
  await application.evaluate(`document.querySelector('[aria-label="Close composer"]')?.click()`);
  await application.until(`!document.querySelector('.composer')`);
}

/**
 * Looks into both logs for a failure that is awaited there and not in the window. Waiting for it
 * before the next step keeps the lines in the order in which EXPECTED has them.
 */
const noted = (what: string) =>
  until(`the log has ${what}`, () =>
    ['engined.log', 'main.log'].some((name) =>
      readFileSync(join(folder, 'profile', 'logs', name), 'utf8').includes(what),
    ),
  );

async function copyDiagnostics(): Promise<string> {
  await application.press('Alt+H', 'C', 'C', 'Enter');
  await application.untilAsked(/does not include crash dumps/);
  await application.act({ do: 'answerDialog', button: 'Copy diagnostics' });
  // The text is pasted into a field of the test's own, so what is examined is what a user would
  // really paste. As a direct child of the body it can't be confused with fields of the
  // application.
  await application.evaluate(`document.body.append(document.createElement('textarea'))`);
  let copied = '';
  // The clipboard may be filled a little after the button was pressed, so the paste is tried up to
  // 50 times. If it stays empty, an empty string is returned and JSON.parse fails in the test.
  for (let tries = 0; copied === '' && tries < 50; tries++) {
    await application.evaluate(`document.querySelector('body > textarea').focus()`);
    await application.press('Ctrl+V');
    copied = await application.evaluate<string>(`document.querySelector('body > textarea').value`);
  }
  return copied;
}

/** What each of them is told by, in the order of their times. */
const EXPECTED = [
  /send-1\]\[not-sent\]\[refused\]\[554\]/,
  /send-1\]\[not-sent\]\[auth-required\]\[535\]/,
  /send-1\]\[may-have-left\]/,
  /accounts-test\]\[imap-auth\]/,
  /domain-send-compose\]\[refused\]\[422\]/,
  /create-folder\]\[folder-exists\]/,
  /import-1\]\[enoent\]/,
  /mailbox-1\]\[offline\]\[(?:closed|nobody-listens)\]/,
];

test('eight failures leave eight lines by which they are told apart, and nothing of the mail', async () => {
  const { email, password } = NORA;
  const account = accountOn(server, { ...NORA, password: 'wrong-lantern' });
  const accountId = account.account_id;
  // Builds a call as text for the page: ask('accounts.startImport', 'x', '/y') becomes
  // tavren.accounts.startImport("x","/y"). The arguments go through JSON, so only plain data can
  // be passed.
  const ask = (question: string, ...args: unknown[]) =>
    application.evaluate(`tavren.${question}(${args.map((arg) => JSON.stringify(arg)).join()})`);

  outgoing.fate = { refusal: WORDS };
  await sendInVain('Boats', 'The mail server refused this message for good');
  outgoing.refusesLogins = true;
  await sendInVain('Oars', 'The mail server refused the login');
  // Logins must work again before the next letter. Otherwise it would fail at the login too, and
  // never reach the point where the server takes it and hangs up.
  outgoing.refusesLogins = false;
  outgoing.fate = 'take and hang up';
  await sendInVain('Ropes', 'The mail server’s last answer was lost');

  await ask('accounts.test', account);
  await ask('settings.domainSend.setKey', resend.key);
  // Only the request that sends a letter is made to fail. The key set just before is accepted as
  // usual.
  resend.faults['POST /emails'] = { status: 422 };
  const fields = { from: 'nora@harbour.example', to: [JOERG], cc: [], bcc: [], reply_to: [], subject: 'Tides' };
  const letter = { ...fields, html: null, text: 'All of Tides', accountId, draftId: 'tides', attachmentCount: 0 };
  await ask('settings.domainSend.send', letter);
  const task = { op: 'create_folder', name: 'Drafts' };
  // The setup has waited until Drafts is shown, so creating a folder of this name must fail. The
  // number 2 ** 52 lies far above small running numbers and is still an exact integer.
  await ask('live.executeTask', { command: 'execute_task', request_id: 2 ** 52, account_id: accountId, task });
  await noted('[create-folder]');
  await ask('accounts.startImport', accountId, '/nowhere/Sails.mbox');
  await noted('[import-1]');
  // The server is stopped last, because the failures before it need a mailbox that can be reached.
  await server.stop();
  await noted('[mailbox-1]');

  const copied = await copyDiagnostics();
  const { logs } = JSON.parse(copied) as { logs: Record<string, string> };
  const lines = Object.values(logs).flatMap((log) => log.split('\n').filter(Boolean));
  for (const line of lines) assert.match(line, /^\[\d{4}-\d\d-\d\dT[\d:.]+Z\] /);
  // For each pattern all lines that fit are gathered. Comparing their number with one finds a
  // failure that left no line as well as one that left two or can't be told from another.
  const found = EXPECTED.map((words) => lines.filter((line) => words.test(line)));
  assert.deepEqual(
    found.map(({ length }) => length),
    EXPECTED.map(() => 1),
    lines.join('\n'),
  );
  // The bracketed time takes 26 characters: 24 for the time with milliseconds and two brackets.
  // All are UTC and equally long, so sorting them as text sorts them by time, and equal times do
  // no harm.
  const times = found.map(([line]) => line!.slice(0, 26));
  assert.deepEqual(times, times.toSorted());

  const subjects = ['Boats', 'Oars', 'Ropes', 'Tides', 'Sails'];
  const people = [email, JOERG, 'nora', 'feldt', 'joerg', 'harbour.example', 'two.example'];
  // Names are also looked for in parts and without regard to case, so that 'feldt' is found even
  // where the full address was shortened.
  for (const secret of [...subjects, ...people, password, 'wrong-lantern', resend.key, server.host, WORDS, 'Quokkas']) {
    assert.ok(!copied.toLowerCase().includes(secret.toLowerCase()), `${secret}\n${copied}`);
  }
});
