/** New mail in the real application, whose user has muted and singled out as many as a mailbox can have. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Application } from '../application.ts';
import { buildApplication } from '../build.ts';
import { startMailServer } from '../mailServer.ts';
import { fillMaildir, generateMessages, SAMPLE_OWNER, type SampleMessage } from '../sampleMail.ts';
import { accountOn } from '../sampleMailbox.ts';
import { figure, type Figure } from './figure.ts';
import { showMailbox } from './showMailbox.ts';

const OLD_MESSAGES = 200;
const NEW_MESSAGES = 1000;
const LISTED = 10_000;
const PASSWORD = 'beacon-1180';

/**
 * Mail goes through four stages here: 200 old messages are synchronised and shown, the server
 * stops, 1,000 new ones are written while it is away, and one synchronisation brings them in. The
 * figure is the answer to the last `longestBlock`, asked once the arrivals have been counted.
 */
export async function benchNotifications(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  const [serverFolder, userData] = ['server', 'profile'].map((name) => mkdtempSync(join(tmpdir(), `tavren-${name}-`)));
  const server = await startMailServer({ folder: serverFolder!, users: { [SAMPLE_OWNER.email]: PASSWORD } });
  const application = await Application.open({ userData: userData! });
  try {
    const [user] = SAMPLE_OWNER.email.split('@');
    fillMaildir(server, user!, generateMessages(OLD_MESSAGES));
    const account = accountOn(server, { ...SAMPLE_OWNER, password: PASSWORD });
    await showMailbox(application, account);
    // Registered before the new mail is written, so no arrival goes uncounted. A set holds the
    // thread ids, so a thread reported in two deltas counts once. The closing 0 gives `evaluate` a
    // plain number as its result.
    await application.evaluate(`globalThis.arrived = new Set();
      tavren.live.onEngineEvent((event) => {
        if (event.event === 'delta') for (const threadId of event.arrived) arrived.add(threadId);
      }); 0`);
    // All at once, as after a night without a connection.
    await server.stop();
    fillMaildir(server, user!, newMail());
    // This answer is dropped; only the one asked for after the arrival is reported.
    await application.act({ do: 'longestBlock' });
    await application.evaluate(`tavren.mail.syncViewPrefs(${JSON.stringify(account.account_id)},
      Array.from({ length: ${LISTED} }, (_, at) => 't-00tqy27l-e31b83294b4f0a0e' + at),
      Array.from({ length: ${LISTED} }, (_, at) => 'Person.' + at + '@Quay.example'))`);
    await server.start();
    await application.evaluate(`tavren.accounts.syncNow(${JSON.stringify(account.account_id)})`);
    // Counts threads, not messages, so it relies on each new message opening a conversation of its
    // own.
    await application.until(`arrived.size >= ${NEW_MESSAGES}`, { withinMs: 60_000 });
    const longestMs = (await application.act({ do: 'longestBlock' })) as number;
    return [figure('1,000 new messages, 10,000 muted and VIPs: longest block', longestMs, 'ms', 16)];
  } finally {
    await application.quit();
    await server.remove();
    rmSync(userData!, { recursive: true, force: true });
  }
}

function* newMail(): Generator<SampleMessage> {
  // Sender, Message-ID and subject all carry the number, and no message refers to another, which
  // keeps the 1,000 letters apart as separate conversations.
  for (let number = 0; number < NEW_MESSAGES; number++) {
    const from = `Person ${number} <person.${number}@quay.example>`;
    yield {
      folder: 'INBOX',
      isRead: false,
      isStarred: false,
      isAnswered: false,
      receivedMs: Date.now(),
      source: `From: ${from}\nMessage-ID: <new.${number}@quay.example>\nSubject: New letter ${number}\n\nHello from the quay\n`,
    };
  }
}
