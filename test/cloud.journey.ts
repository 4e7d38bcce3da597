/** Mailboxes that lie in the Tavren cloud, as somebody works with them; what was done is looked up on their mail servers. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, test } from 'vitest';
import { Application } from '../tools/application.ts';
import { withMail } from '../tools/cloud/linkedMail.ts';
import type { LinkedMailbox } from '../tools/cloud/mailboxes.ts';
import { startProviders, type Providers } from '../tools/providers/providers.ts';
import { until } from '../tools/until.ts';

const ANN = 'ann@tavren.example';
const PASSWORD = 'correct horse';
const ADDRESSES = ['alice@gmail.com', 'carol@gmail.com', 'ann@proton.me'] as const;
type Address = (typeof ADDRESSES)[number];

let providers: Providers;
let folder: string;
let application: Application;

const quoted = (value: unknown) => JSON.stringify(value);
const LIST = `document.querySelector('[aria-label="Message list"] [role=listbox]')`;
const untilListed = (...subjects: string[]) =>
  application.until(
    `((wanted, rows) => rows.length === wanted.length &&
      wanted.every((subject) => rows.some((row) => row.querySelector('.thread-subject > span').innerText === subject))
    )(${quoted(subjects)}, [...${LIST}?.querySelectorAll('[role=option]') ?? []])`,
    { withinMs: 30_000 },
  );

let minutes = 0;
/** The newest last. */
async function receive(address: Address, subject: string, answers = ''): Promise<void> {
  const id = (name: string) => `<${`${name} ${address}`.replace(/\W/g, '.')}@two.example>`;
  const date = new Date(Date.now() - 3_600_000 + (minutes += 1) * 60_000);
  const letter = [
    `From: Bo Lind <bo@two.example>\nTo: ${address}\nSubject: ${subject}\nDate: ${date.toUTCString()}`,
    `Message-ID: ${id(subject)}${answers && `\nIn-Reply-To: ${id(answers)}`}\nMIME-Version: 1.0`,
    'Content-Type: multipart/mixed; boundary=b\n\n--b\nContent-Type: text/plain\n',
    `All about ${subject}.\n--b\nContent-Type: text/plain; name=tide.txt\nContent-Disposition: attachment\n`,
    'High at noon\n--b--\n',
  ].join('\n');
  if (address === 'ann@proton.me') await providers.cloud.forwarding.forward(ANN, address, letter);
  else await providers.google.mail.deliver(address.split('@')[0]!, letter);
}

const mailboxOf = (address: Address): LinkedMailbox => providers.cloud.mailboxes.find(ANN, address)!;

/** What lies in a folder on the mail server: each subject with its marks. */
const onServer = (address: Address, use = 'INBOX') =>
  withMail(mailboxOf(address), async (client) => {
    const path = (await client.list()).find((one) => one.path === use || one.specialUse === use)!.path;
    const { exists } = await client.mailboxOpen(path, { readOnly: true });
    const messages = exists ? await client.fetchAll('1:*', { envelope: true, flags: true }) : [];
    return Object.fromEntries(messages.map(({ envelope, flags }) => [envelope!.subject!, flags!]));
  });

async function open(): Promise<void> {
  application = await Application.open({ userData: join(folder, 'profile'), among: providers.forkOptions });
  await application.ready();
}

beforeAll(async () => void (providers = await startProviders()));
afterAll(() => providers?.close());
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'cloud-journey-'));
  await open();
  // What is sent leaves at once.
  await application.evaluate(`localStorage.setItem('tavren.compose.preferences', '{"undoSendDelayMs":0}')`);
});
afterEach(async () => {
  await application?.quit();
  rmSync(folder, { recursive: true, force: true });
  for (const { id } of [...providers.cloud.mailboxes.linked]) await providers.cloud.mailboxes.unlink(id);
});

async function chooseInAccountMenu(item: string): Promise<void> {
  await application.until(`!!document.querySelector('.tavren-account-trigger')`);
  await application.evaluate(`document.querySelector('.tavren-account-trigger').focus()`);
  await application.press('Enter');
  await application.until(`!!document.activeElement.closest('[role=menu]')`);
  await application.goTo(item, 'ArrowDown');
  await application.press('Enter');
}

async function signIn(isRailOn: boolean): Promise<void> {
  await application.evaluate(
    `tavren.settings.set({ ingestionAutoPopulate: true, engineOAuthRail: ${isRailOn} })
      .then(() => tavren.auth.login(${quoted(ANN)}, ${quoted(PASSWORD)}, false))`,
  );
}

async function linkInBrowser(address: Address): Promise<void> {
  providers.google.identity.behaviour.whoSignsIn = address;
  await chooseInAccountMenu('Add account');
  await application.goTo('Google Workspace / Gmail');
  await application.press('Enter');
  await application.goTo('Other options');
  await application.press('Enter');
  await application.goTo('Connect through Tavren');
  await application.press('Enter');
  await until(`${address} is linked`, () => mailboxOf(address));
  await application.goTo('Done');
  await application.press('Enter');
  await application.untilShown(address, { withinMs: 20_000 });
}

for (const isRailOn of [false, true]) {
  const where = isRailOn ? 'with their mail on this computer' : 'in the cloud alone';
  test(`mailboxes are linked in the browser, read, searched, sorted and answered with files, ${where}`, async () => {
    for (const address of ADDRESSES) {
      for (const subject of [`Boats ${address}`, `Tides ${address}`]) await receive(address, subject);
      await receive(address, `Re: Boats ${address}`, `Boats ${address}`);
    }
    await signIn(isRailOn);
    for (const address of ADDRESSES) if (address.endsWith('gmail.com')) await linkInBrowser(address);
    const all = ADDRESSES.flatMap((address) => [`Re: Boats ${address}`, `Tides ${address}`]);
    await untilListed(...all);
    writeFileSync(`/tmp/st/j-${isRailOn}.png`, await application.picture());

    await application.press('/');
    await application.type('tides');
    await untilListed(...ADDRESSES.map((address) => `Tides ${address}`));
    await application.press('Escape');
    await untilListed(...all);

    for (const address of ADDRESSES) {
      await application.openConversation(`Re: Boats ${address}`);
      await application.untilShown(`All about Re: Boats ${address}.`);
      await until('it is read at the mail server', async () =>
        (await onServer(address))[`Re: Boats ${address}`]?.has('\\Seen'),
      );
      await application.press('s');
      await until('it is starred at the mail server', async () =>
        (await onServer(address))[`Re: Boats ${address}`]?.has('\\Flagged'),
      );

      await application.press('r');
      await application.untilFocusOn('Message body');
      await application.act({ do: 'type', text: 'Here is the plan.' });
      const plan = join(folder, 'plan.txt');
      writeFileSync(plan, 'Noon, at the quay');
      await application.act({ do: 'dropFiles', selector: '.composer', paths: [plan] });
      await application.untilShown('plan.txt');
      await application.press('Ctrl+Enter');
      await application.untilFocusOn('Back to editing');
      await application.goTo('Send…');
      await application.press('Enter');
      await application.untilAsked(/Send this message\?/);
      await application.act({ do: 'answerDialog', button: 'Send' });
      const { sent } = mailboxOf(address).mail.server;
      const isAnswer = ({ data }: { data: string }) => data.includes(`Subject: Re: Boats ${address}`);
      await until('the answer has left', () => sent.some(isAnswer));
      const [answer] = sent.filter(isAnswer);
      assert.match(answer!.data, /In-Reply-To: <Re\.+Boats[^]*filename=plan\.txt[^]*Tm9vbiwgYXQgdGhlIHF1YXk=/);
      await application.untilFocusOn('Done');
      await application.press('Enter');
      assert.ok(`Re: Boats ${address}` in (await onServer(address, '\\Sent')));

      await application.openConversation(`Re: Boats ${address}`);
      await application.press('e');
      await until('it is archived at the mail server', async () => !(`Boats ${address}` in (await onServer(address))));
      assert.deepEqual(Object.keys(await onServer(address)), [`Tides ${address}`]);
    }
    await untilListed(...ADDRESSES.map((address) => `Tides ${address}`));
  });
}
