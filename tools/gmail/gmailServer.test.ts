import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import type { AccountConfig } from '../../src/engine/accounts.ts';
import { openNewStore, startEngineParts, until } from '../engineParts.ts';
import { accountOn } from '../sampleMailbox.ts';
import { startGmailServer, type GmailServer } from './gmailServer.ts';

const PASSWORD = 'lantern-4471-quay';
const USERS = ['ada@gmail.com', 'bo@gmail.com'];

let server: GmailServer;
beforeAll(async () => {
  const users = Object.fromEntries(USERS.map((user) => [user, PASSWORD]));
  server = await startGmailServer({ folder: mkdtempSync(join(tmpdir(), 'gmail-')), users });
});
afterAll(() => server?.remove());

const accountOf = (email: string): AccountConfig => accountOn(server, { email, name: null, password: PASSWORD });

const letter = (subject: string) =>
  `Message-ID: <${subject}@x.example>\nFrom: Bo <bo@x.example>\nTo: ada@gmail.com\nSubject: ${subject}\n\nHello\n`;

test('a mailbox comes whole into the engine', async () => {
  const engine = startEngineParts(openNewStore(server.folder));
  for (let index = 0; index < 300; index++) {
    const labels = [['\\Inbox'], ['\\Inbox', 'Work'], ['Work', 'Work/Invoices'], []][index % 4]!;
    await server.deliver('bo', letter(`L${index}`), { labels });
  }
  await engine.add(accountOf('bo@gmail.com'));
  await until('all is here', () => engine.states().at(-1)?.state === 'idle');
  assert.equal(engine.countMessages(), 300);
  await server.deliver('bo', letter('new'));
  await until('new mail is here', () => engine.folder('inbox').includes('new unread'), 20_000);
  await engine.stop();
});
