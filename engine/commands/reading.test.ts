import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import type { EventOf } from '../../src/engine/events.ts';
import { openNewStore, startEngineParts } from '../../tools/engineParts.ts';
import type { MailServer } from '../../tools/mailServer.ts';
import { sampleAccount, startSampleMailbox } from '../../tools/sampleMailbox.ts';
import { connectImap, inMailbox } from '../server/imapClient.ts';
import { ServerFailure, type AccountSession, type ServerFailureKind } from '../types.ts';
import { createReadingFamily } from './reading.ts';

let server: MailServer;
beforeAll(async () => void (server = await startSampleMailbox(mkdtempSync(join(tmpdir(), 'reading-')), 100)));
afterAll(() => server.remove());

test('finds on the server what has not come yet, fetches what is opened, and says why it cannot', async () => {
  const config = sampleAccount(server);
  const { account_id } = config;
  const client = await connectImap(config);
  let failure: ServerFailure | undefined;
  const session: Partial<AccountSession> = {
    async withImap(work, path = '') {
      if (failure) throw failure;
      return inMailbox(client, path, () => work(client));
    },
  };
  const { parts, db } = startEngineParts(openNewStore(server.folder));
  const accounts = { ...parts.accounts, get: () => session as AccountSession };
  const handlers = createReadingFamily({ ...parts, database: db, accounts }).handlers;

  await server.deliver(
    config.email,
    'From: bo@x.example\nMessage-ID: <kite@x.example>\nSubject: Kites\n\nThe blue kite flies\n',
  );
  const search = { command: 'search', request_id: 1, account_id, query: 'blue kite' } as const;
  const { headers } = (await handlers.search!(search)) as EventOf<'search_results'>;
  assert.deepEqual(
    headers.map(({ subject, snippet }) => [subject, snippet]),
    [['Kites', null]],
  );
  const fetch = { command: 'fetch_thread', request_id: 2, thread_id: headers[0]!.thread_id, account_id } as const;

  const cases: [ServerFailureKind, said: string, answer: string][] = [
    ['tls', 'TLS handshake with x: CertExpired', 'offline: TLS handshake with x: CertExpired'],
    ['auth_required', 'auth_required: wrong password', 'auth_required: wrong password'],
  ];
  for (const [kind, said, answer] of cases) {
    failure = new ServerFailure(kind, said);
    await assert.rejects(async () => handlers.fetch_thread!(fetch), { message: answer });
  }
  failure = undefined;
  const { messages } = (await handlers.fetch_thread!(fetch)) as EventOf<'messages'>;
  assert.deepEqual(
    messages.map(({ body_text }) => body_text?.trim()),
    ['The blue kite flies'],
  );
  await assert.rejects(async () => handlers.fetch_thread!({ ...fetch, account_id: 'acc:other' }), {
    message: /^not_found: /,
  });
  client.close();
});
