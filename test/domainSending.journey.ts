/** Letters that leave from a domain of the user's own: their own, and those of an agent. None of them leaves twice. */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import type { AgentTokenResult } from '../bridge/agentAccess.ts';
import { callAgentPort } from '../src/main/agents/trialAgent.ts';
import { Application } from '../tools/application.ts';
import { startMailServer, type MailServer } from '../tools/mailServer.ts';
import { domainOf, startResend } from '../tools/resend.ts';
import { accountOn } from '../tools/sampleMailbox.ts';

const NORA = { email: 'nora@feldt.example', name: 'Nora Feldt', password: 'lantern-4471-quay' };

let resend: Awaited<ReturnType<typeof startResend>>;
let server: MailServer;
let folder: string;
let application: Application;

/**
 * Starts the program on the same profile each time, with its letters directed to the local server
 * through the environment. That server has to run before this is called, since its address is read
 * here.
 */
async function open(): Promise<void> {
  application = await Application.open({
    userData: join(folder, 'profile'),
    among: { env: { ...process.env, TAVREN_RESEND_URL: resend.url } },
  });
  await application.ready();
}

beforeAll(async () => {
  resend = await startResend();
  // One domain that may send and one still pending, so the settings have to show both outcomes
  // side by side.
  resend.domains.push(domainOf('harbour.example'), domainOf('two.example', 'pending'));
  folder = mkdtempSync(join(tmpdir(), 'domain-journey-'));
  server = await startMailServer({
    folder: mkdtempSync(join(tmpdir(), 'domain-journey-server-')),
    users: { [NORA.email]: NORA.password },
  });
  await open();
  await application.addMailbox(accountOn(server, NORA));
  await application.untilShown('Drafts');
});
afterAll(async () => {
  await application?.quit();
  await server?.remove();
  await resend?.close();
  rmSync(folder, { recursive: true, force: true });
});

async function openSettings(): Promise<void> {
  await application.press('Ctrl+,');
  await application.untilFocusOn('Appearance');
  // The arrow key walks the list of settings from its first entry, so focus must have arrived
  // there before.
  await application.goTo('Domain sending', 'ArrowDown');
  await application.untilShown('Resend API key');
}

async function write(subject: string): Promise<void> {
  await application.press('c');
  await application.untilFocusOn('To');
  await application.act({ do: 'type', text: 'bo@two.example' });
  // Enter turns the typed address into a recipient before focus moves on to the subject.
  await application.press('Enter');
  await application.goTo('Subject');
  await application.act({ do: 'type', text: subject });
  await application.goTo('Message body');
  await application.act({ do: 'type', text: `All of ${subject}` });
}

/**
 * Space ticks the choice and Control+Enter opens the review. The letter has not left when this
 * returns; that takes one more Enter on the sending button.
 */
async function reviewFromDomain(): Promise<void> {
  await application.goTo('Send from my domain');
  await application.press('Space', 'Control+Enter');
  await application.untilShown('Its text will stay in Drafts');
}

/**
 * Evaluated in the page. While no composer is open the result is undefined, so a wait for it goes
 * on until the choice exists and is disabled.
 */
const isChoiceOff = `document.querySelector('.composer-domain input')?.disabled`;

test('with a key a letter leaves as it was reviewed, and its copy opens as another letter, also after a restart', async () => {
  await openSettings();
  await application.goTo('Resend API key');
  // The key is typed with a blank behind it and must work all the same.
  await application.act({ do: 'type', text: `${resend.key} ` });
  await application.press('Enter');
  // The pending domain's row is waited for first; the verified one is then read from the same
  // list.
  await application.untilShown('Can’t send');
  assert.match(await application.text(), /harbour\.example\s+verified\s+Can send/);
  await application.press('Escape');

  await write('Boats');
  await reviewFromDomain();
  await application.press('Escape');
  await application.untilFocusOn('Message body');
  // Going back from the review keeps the choice of the domain, so this opens the review again
  // without ticking anything.
  await application.press('Control+Enter');
  await application.untilShown('Its text will stay in Drafts');
  // Kept from before the sending, to be compared with what the provider received: sender,
  // recipient, subject and text must each have stood here.
  const review = await application.text();
  await application.goTo('Send from my domain');
  // The second Enter comes right behind the first. It must not hand over another letter, which the
  // empty rest of the list below confirms.
  await application.press('Enter', 'Enter');
  await application.untilShown('Handed to Resend');
  const [{ fields }, ...more] = resend.emails as [(typeof resend.emails)[0]];
  assert.equal(more.length, 0);
  for (const words of [fields['from'], 'bo@two.example', fields['subject'], fields['text']]) {
    assert.ok(review.includes(String(words)), `${String(words)} stands in the review`);
  }
  assert.equal(fields['text'], 'All of Boats');
  await application.press('Enter');
  assert.match(await application.text(), /Handed to Resend/);

  await application.quit();
  await open();
  // A click returns undefined, so its negation is true and the search ends with the Drafts folder,
  // opened in passing. Until that folder is listed, the wait tries again.
  await application.until(
    `[...document.querySelectorAll('nav .folder')].some((one) => /^Drafts/.test(one.innerText) && !one.click())`,
  );
  await application.openConversation('Boats');
  await application.until(`document.querySelector('.msg-head-sub .tavren-tag')?.innerText === 'Sent'`);
  await application.press('Enter');
  await application.untilShown('It opens as a new one');
  await application.press('Escape');
});

test('a letter whose answer is lost is told as one that may have left, and leaves no second time', async () => {
  // With this fault the letter is taken but the answer is cut off, so the sender can't know
  // whether it left. The last line of this test finds it received once.
  resend.faults['POST /emails'] = 'cut_after';
  await write('Oars');
  await reviewFromDomain();
  await application.goTo('Send from my domain');
  await application.press('Enter');
  await application.untilShown('outcome unknown');
  // The provider works again before the next attempt. A repeated sending would therefore succeed
  // and be counted, instead of being hidden by the fault.
  resend.faults['POST /emails'] = 'none';
  await application.press('Control+Enter');
  await application.settled();
  await application.quit();
  await open();
  // Read after a restart, so the uncertain state must have been stored and not merely held in
  // memory.
  const outbox = await application.evaluate<{ subject: string; status: string }[]>(`tavren.live.outboxList()`);
  assert.deepEqual(
    outbox.map(({ subject, status }) => [subject, status]),
    [['Oars', 'uncertain']],
  );
  assert.equal(resend.emails.filter(({ fields }) => fields['subject'] === 'Oars').length, 1);
});

test('an agent sends after a yes what that showed, reads what became of it, and can’t repeat it', async () => {
  const access = await application.evaluate<AgentTokenResult>(`tavren.settings.agentAccess.enable()`);
  assert.ok(access.ok);
  const call = (route: string, body: object) =>
    callAgentPort(access.status.listeningPort, route, { token: access.token, body });
  // The send_id follows from the subject, so calling with the same subject again is the same
  // sending and not a new letter.
  const letter = (subject: string) => ({
    from: 'Harbour <office@harbour.example>',
    to: 'bo@two.example',
    subject,
    html: '<p onclick="x()">All aboard</p>',
    send_id: `agent-${subject}`,
  });
  const sendWithYes = async (subject: string) => {
    // Left pending while the question is answered, because the call returns only after the yes.
    const sending = call('POST /mail/send_domain', letter(subject));
    await application.untilAsked(new RegExp(`office@harbour\\.example> — domain send[^]*${subject}`));
    await application.act({ do: 'answerDialog', button: 'Send' });
    return (await sending).body;
  };
  const sent = await sendWithYes('Ferry');
  assert.equal(sent['ok'], true, JSON.stringify(sent));
  // The script attribute is removed before the letter leaves, while the paragraph stays.
  assert.equal(resend.emails.at(-1)!.fields['html'], '<p>All aboard</p>');
  // The output is JSON inside a string of the answer, so it has to be parsed once more.
  const { provider_id } = JSON.parse(sent['output'] as string) as { provider_id: string };
  resend.emails.at(-1)!.event = 'delivered';
  const delivery = await call('POST /mail/send_delivery', { provider_id });
  assert.match(String(delivery.body['output']), /"event":"delivered"/);
  const record = readFileSync(join(folder, 'profile', 'tavren-mail-agent-sends.jsonl'), 'utf8');
  // The file holds one record a line. Its final line break is cut first, or the last piece would
  // be empty.
  assert.match(record.trimEnd().split('\n').at(-1)!, /"delivered"/);
  const before = resend.emails.length;
  // Awaited without answering any dialog: a repeated sending is turned down without a new
  // question.
  assert.notEqual((await call('POST /mail/send_domain', letter('Ferry'))).body['ok'], true);

  resend.faults['POST /emails'] = 'cut_after';
  const lost = await sendWithYes('Tug');
  assert.match(JSON.stringify(lost), /outcome unknown/);
  resend.faults['POST /emails'] = 'none';
  assert.notEqual((await call('POST /mail/send_domain', letter('Tug'))).body['ok'], true);
  // Ferry was counted before, so of the three calls since then only the first for Tug may have
  // added a letter.
  assert.equal(resend.emails.length, before + 1);
});

test('without its key nothing can be chosen, and no file has ever held it', async () => {
  await openSettings();
  await application.goTo('Remove key');
  await application.press('Enter');
  await application.untilShown('No Resend API key');
  await application.press('Escape', 'c');
  await application.until(isChoiceOff);
  await application.untilShown('not set up');
  const files = readdirSync(join(folder, 'profile'), { recursive: true, encoding: 'utf8' })
    .map((name) => join(folder, 'profile', name))
    .filter((path) => statSync(path, { throwIfNoEntry: false })?.isFile());
  // Files are compared as bytes, so databases and other binary files are searched as well as text.
  assert.deepEqual(
    files.filter((path) => readFileSync(path).includes(resend.key)),
    [],
  );
});
