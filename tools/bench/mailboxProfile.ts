/**
 * A profile with 100,000 conversations in three mailboxes. Two of them were read long ago; the third lies on a real
 * server too, so that its mail can be changed.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Application } from '../application.ts';
import { generateStore, type GeneratedStore } from '../generatedStore.ts';
import { startMailServer, type MailServer } from '../mailServer.ts';
import { profileKey } from '../profileStore.ts';
import { fillMaildir, type SampleMessage } from '../sampleMail.ts';
import { accountOn } from '../sampleMailbox.ts';
import { until } from '../until.ts';

const CONVERSATIONS = 100_000;
/** As many as are archived at once. */
export const ON_SERVER = 10_000;
const PASSWORD = 'lantern-2207';
const MINUTE_MS = 60_000;

const PEOPLE = [
  { name: 'Harbour Line', email: 'harbour@mail.example' },
  { name: 'Private', email: 'private@mail.example' },
  { name: 'Rowing club', email: 'rowing@mail.example' },
] as const;

export interface MailboxProfile {
  userData: string;
  server: MailServer;
  store: GeneratedStore;
  /** The mailbox whose mail lies on the server. */
  changeable: { name: string; email: string };
  remove(): Promise<void>;
}

/**
 * The Message-ID is the subject without its non-word characters, so "Rowing letter 7" becomes
 * Rowingletter7. Letters that are to count as different messages need subjects that differ in more
 * than spaces or punctuation.
 */
export const letter = (subject: string): string =>
  `From: Bo <bo@quay.example>\r\nTo: Ada <ada@mail.example>\r\nSubject: ${subject}\r\n` +
  `Message-ID: <${subject.replace(/\W/g, '')}@quay.example>\r\n\r\nThe boats leave at noon.\r\n`;

function* letters(): Generator<SampleMessage> {
  const now = Date.now();
  for (let number = 0; number < ON_SERVER; number++) {
    const source = letter(`Rowing letter ${number}`);
    // One letter a minute, oldest first: number 0 is 10,000 minutes old, nearly seven days, and
    // the last one a single minute.
    const receivedMs = now - (ON_SERVER - number) * MINUTE_MS;
    // Every fifth letter, beginning with number 0, is unread, which makes 2,000 of them.
    yield { folder: 'INBOX', isRead: number % 5 > 0, isStarred: false, isAnswered: false, receivedMs, source };
  }
}

/**
 * The application runs twice here. The first run only creates a store and its key. That store is
 * then replaced by a generated one under the same key, and the second run adds the three accounts
 * and lets them sync. It has quit when this returns, so the caller can open the profile itself.
 */
export async function createMailboxProfile(host: string): Promise<MailboxProfile> {
  const [folder, userData] = ['server', 'profile'].map((name) => mkdtempSync(join(tmpdir(), `tavren-${name}-`)));
  const server = await startMailServer({
    folder: folder!,
    users: Object.fromEntries(PEOPLE.map(({ email }) => [email, PASSWORD])),
  });
  const [main, other, changeable] = PEOPLE;
  // Done before any account is added, so that the first sync already finds all the letters. The
  // server knows the user by the part before the @, here "rowing".
  fillMaildir(server, changeable.email.split('@')[0]!, letters());

  // The first start makes the store's key.
  const path = join(userData!, 'tavren-mail-store.sqlite');
  const first = await Application.open({ userData: userData! }, host);
  await until('the store is there', () => existsSync(path), 30_000);
  await first.quit();
  const frame = Buffer.from((await profileKey(userData!)).bootstrapFrame());
  // The JSON begins after the first four bytes of the frame.
  const { store_key: keyHex } = JSON.parse(frame.toString('utf8', 4)) as { store_key: string };
  // SQLite keeps recent changes in the two side files. They belong to the old store and must not
  // be left beside the new one, and the application has to have quit before they go.
  for (const suffix of ['', '-wal', '-shm']) rmSync(path + suffix, { force: true });
  const accountIds: [string, string] = [`acc:${main.email}`, `acc:${other.email}`];
  // 90,000 conversations for the first two mailboxes. The other 10,000 reach the store by syncing.
  const store = generateStore(path, keyHex, CONVERSATIONS - ON_SERVER, accountIds);

  const application = await Application.open({ userData: userData! }, host);
  try {
    await application.ready();
    // Registered before the accounts are added, so that no sync can end unheard. An account that
    // turns idle several times counts once, and the wait below ends when all three have done so.
    await application.evaluate(`globalThis.idle = new Set();
      tavren.live.onEngineEvent((event) => {
        if (event.event === 'sync_status' && event.state.state === 'idle') idle.add(event.account_id);
      }); 0`);
    for (const person of PEOPLE) {
      const account = JSON.stringify(accountOn(server, { ...person, password: PASSWORD }));
      const isAdded = await application.evaluate(`tavren.accounts.add(${account}).then(({ ok }) => ok)`);
      if (!isAdded) throw new Error(`${person.name} could not be added`);
    }
    await application.until(`idle.size === ${PEOPLE.length}`, { withinMs: 120_000 });
  } finally {
    await application.quit();
  }
  return {
    userData: userData!,
    server,
    store,
    changeable,
    async remove() {
      await server.remove();
      rmSync(userData!, { recursive: true, force: true });
    },
  };
}
