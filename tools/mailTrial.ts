/**
 * For tests of what the user does to mail: the engine as a program, a real server, and another program that looks at the
 * same mailbox. Each test begins with an empty one.
 */
import assert from 'node:assert/strict';
import { randomUUID, X509Certificate } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ImapFlow } from 'imapflow';
import { afterAll, afterEach, beforeAll } from 'vitest';
import { openKeyed } from '../engine/store/open.ts';
import { LAST_OWN_UID } from '../engine/store/types.ts';
import type { AccountConfig, ServerConfig } from '../src/engine/accounts.ts';
import type { EventOf } from '../src/engine/events.ts';
import type { MailTaskWire } from '../src/engine/tasks.ts';
import { EngineProcess } from './engineProcess.ts';
import { startMailServer, type MailServer, type MailServerOptions } from './mailServer.ts';
import { until } from './until.ts';

const KEY = 'ab'.repeat(32);

/** What differs from the usual way to the server. */
export interface Ways {
  imap?: Partial<ServerConfig>;
  smtp?: Partial<ServerConfig>;
}
export const OFFLINE: Ways = { imap: { port: 1 }, smtp: { port: 1 } };

export class MailTrial {
  readonly accountId = 'acc:alice@localhost';
  server!: MailServer;
  /** Where the engine's files lie. */
  folder!: string;
  imap!: ImapFlow;
  engine!: EngineProcess;
  #capabilities = '';

  /** A server of another kind can take the usual one's place, such as `startGmailServer`. */
  constructor(options: Pick<MailServerOptions, 'specialFolders'> = {}, start = startMailServer) {
    beforeAll(async () => {
      this.server = await start({ folder: mkdtempSync(join(tmpdir(), 'mail-trial-server-')), ...options });
    });
    afterAll(() => this.server.remove());
    afterEach(async () => {
      this.engine?.kill();
      this.imap?.close();
      // Whatever happened, its log names no address and no secret.
      assert.doesNotMatch((await this.engine?.ended)?.errorOutput ?? '', /@|pw1/);
      rmSync(this.folder, { recursive: true, force: true });
    });
  }

  /** With other capabilities than its own, the server is one of the old ones. */
  async begin(ways?: Ways, capabilities = ''): Promise<void> {
    await this.#limit(capabilities);
    this.folder = mkdtempSync(join(tmpdir(), 'mail-trial-'));
    this.server.sent.length = 0;
    this.imap = await this.signIn();
    if (this.imap.capabilities.has('X-GM-EXT-1')) {
      // What is deleted elsewhere stays there.
      await this.inMailbox('[Gmail]/All Mail', () => this.imap.messageMove('1:*', '[Gmail]/Trash'));
    }
    for (const path of await this.#folders()) await this.inMailbox(path, () => this.imap.messageDelete('1:*'));
    await this.start(ways);
  }

  /** Starts the engine, after the one before has died if there was one. */
  async start(ways: Ways = {}): Promise<void> {
    this.engine?.kill();
    await this.engine?.ended;
    this.engine = new EngineProcess(join(this.folder, 'mail.sqlite'));
    await this.setWays(ways);
  }

  /** Tells the running engine, as an edited mailbox does. */
  async setWays(ways: Ways): Promise<void> {
    const added = await this.engine.ask({ command: 'add_account', config: this.#account(ways) });
    assert.equal((added as EventOf<'task_result'>).ok, true);
  }

  async run(
    task: MailTaskWire,
    command: 'execute_task' | 'execute_automated_task' = 'execute_task',
  ): Promise<{ ok: boolean; error: string | null }> {
    const answer = await this.engine.ask({ command, account_id: this.accountId, task });
    assert.equal(answer.event, 'task_result');
    const { ok, error } = answer;
    return { ok, error };
  }

  /** Everything that the server has now is here when this settles. */
  async look(): Promise<void> {
    await this.engine.ask({ command: 'wake_account', account_id: this.accountId });
  }

  /** Delivers a message and answers its id here. */
  async receive(subject: string, fields = `Message-ID: <${randomUUID()}@two.test>\n`): Promise<string> {
    const text = `From: Bob <bob@two.test>\nTo: alice@localhost\nSubject: ${subject}\n${fields}\nHello\n`;
    await this.server.deliver('alice', text);
    return this.idOf(subject);
  }

  async idOf(subject: string): Promise<string> {
    const sql = 'SELECT message_id FROM message WHERE subject = ? AND body_text IS NOT NULL';
    const looked = this.look().catch(() => {});
    const find = () => this.readStore<{ message_id: string }>(sql, [subject])[0]?.message_id;
    await until(`${subject} is here`, find);
    // Or what the test does next would be seen half.
    await looked;
    return find()!;
  }

  async inMailbox<T>(path: string, work: () => Promise<T>): Promise<T> {
    const lock = await this.imap.getMailboxLock(path);
    try {
      await this.imap.noop();
      return await work();
    } finally {
      lock.release();
    }
  }

  /** Where a message lies on the server, with its flags: { Archive: '\\Seen' }. What is marked as deleted is gone. */
  async onServer(subject: string): Promise<Record<string, string>> {
    const found: Record<string, string> = {};
    for (const path of await this.#folders()) {
      await this.inMailbox(path, async () => {
        const messages = await this.imap.fetchAll('1:*', { flags: true, envelope: true }).catch(() => []);
        for (const { envelope, flags = new Set<string>() } of messages) {
          if (envelope?.subject !== subject || flags.has('\\Deleted')) continue;
          const shown = [...flags].filter((flag) => flag !== '\\Recent').sort();
          found[path] = [found[path], shown.join(' ')].filter((text) => text !== undefined).join(' + ');
        }
      });
    }
    return found;
  }

  /** Another program of the same user moves a message. */
  async moveElsewhere(subject: string, from: string, to: string): Promise<void> {
    await this.inMailbox(from, async () => {
      const uids = (await this.imap.search({ subject }, { uid: true })) || [];
      await this.imap.messageMove(uids.join(), to, { uid: true });
    });
  }

  readStore<Row>(sql: string, values: string[] = []): Row[] {
    const db = openKeyed(join(this.folder, 'mail.sqlite'), KEY);
    try {
      return db.prepare<string[], Row>(sql).all(...values);
    } finally {
      db.close();
    }
  }

  /** The folders in which the user sees a message. */
  inStore(subject: string): string {
    const sql = 'SELECT labels_json FROM message WHERE subject = ?';
    const rows = this.readStore<{ labels_json: string }>(sql, [subject]);
    return rows.map(({ labels_json }) => labels_json).join();
  }

  /** Whether the engine has heard that the server has its drafts and letters, which those may be there for some time before. */
  knowsUploads(): boolean {
    return this.readStore(`SELECT 1 FROM known_copy WHERE uid <= ${LAST_OWN_UID}`).length === 0;
  }

  async #limit(capabilities: string): Promise<void> {
    if (capabilities === this.#capabilities) return;
    this.#capabilities = capabilities;
    const file = join(this.server.folder, 'dovecot.conf');
    const [standard] = readFileSync(file, 'utf8').split('# for one test\n');
    writeFileSync(file, `${standard}# for one test\n${capabilities && `imap_capability = ${capabilities}\n`}`);
    await this.server.stop();
    await this.server.start();
  }

  async #folders(): Promise<string[]> {
    const listed = await this.imap.list();
    return listed.filter(({ flags }) => !flags.has('\\Noselect')).map(({ path }) => path);
  }

  #account({ imap, smtp }: Ways): AccountConfig {
    const pin = new X509Certificate(this.server.certificatePem).fingerprint256.replaceAll(':', '').toLowerCase();
    const login = { host: '127.0.0.1', username: 'alice', password: 'pw1' };
    return {
      account_id: this.accountId,
      email: 'alice@localhost',
      display_name: null,
      imap: { ...login, port: this.server.imapsPort, security: 'tls', ...imap },
      smtp: { ...login, port: this.server.smtpPort, security: 'starttls', ...smtp },
      trust: { imap_loopback_cert_sha256: pin, smtp_loopback_cert_sha256: pin },
    };
  }

  async signIn(user = 'alice', pass = 'pw1'): Promise<ImapFlow> {
    const client = new ImapFlow({
      host: '127.0.0.1',
      port: this.server.imapPort,
      secure: false,
      tls: { rejectUnauthorized: false },
      auth: { user, pass },
      logger: false,
    });
    client.on('error', () => {});
    await client.connect();
    return client;
  }
}
