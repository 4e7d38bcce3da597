/** Sends letters by the mail server of their mailbox: after a confirmation, and once for each key. */
import { randomUUID } from 'node:crypto';
import { createTransport } from 'nodemailer';
import MailComposer from 'nodemailer/lib/mail-composer/index.js';
import type { Frame } from './cloud.ts';
import { externalIdOf, NoMail, withMail } from './linkedMail.ts';
import type { LinkedMailbox, Mailboxes } from './mailboxes.ts';
import { inEnvelope, refusal, type Routes } from './routes.ts';

interface Letter {
  account_id: number;
  idempotency_key: string;
  confirm_token?: { token?: string };
  from?: string;
  to: string[];
  cc?: string[];
  bcc?: string[];
  subject?: string;
  html?: string;
  text?: string;
  inReplyTo?: string;
  references?: string[];
  attachments?: { filename: string; mimeType: string; base64: string }[];
}

/** Under one key. */
interface Send {
  /**
   * When the send began. The age of the key is counted from here.
   */
  atMs: number;
  /** The Message-ID that it left with; nothing while it is under way. */
  messageId?: string;
}

const KEYS_LAST_MS = 48 * 3_600_000;

export function createSending({ secret }: Frame, { own }: Mailboxes) {
  /** What a token confirms. */
  const confirmations = new Map<string, string>();
  // Holds a key from the start of its delivery, so it answers both for letters under way and for
  // those that have left.
  const sends = new Map<string, Send>();

  const answerFor = ({ provider }: LinkedMailbox, messageId: string, idempotent_replay: boolean) =>
    // Microsoft does not say under which name it keeps what it sent.
    inEnvelope({ provider_message_id: provider === 'm365' ? null : externalIdOf(messageId), idempotent_replay });

  const routes: Routes = {
    'POST /api/v1/messages': async ({ person, body }) => {
      const letter = body as Letter;
      const mailbox = own(person, letter.account_id);
      if (!mailbox) return refusal(404, 'account_not_found');
      if (!mailbox.rights.send) return refusal(403, 'forbidden');
      const { idempotency_key: key, to, cc = [], bcc = [] } = letter;
      if (!key || !Array.isArray(to) || [...to, ...cc, ...bcc].length === 0) return refusal(400, 'invalid_request');

      // The mailbox is part of the name, so the same key in two mailboxes means two letters. JSON
      // keeps the two parts from running into each other.
      const name = JSON.stringify([mailbox.id, key]);
      // A first request without a token gets 428 and a token; the same request with that token
      // goes on. A token given out for another mailbox or key is refused. The token is kept after
      // use, so a repeated request still gets as far as the check for replays.
      if (sending.asksToConfirm && confirmations.get(letter.confirm_token?.token ?? '') !== name) {
        if (letter.confirm_token) return refusal(403, 'bad_confirmation');
        const token = secret('confirm');
        confirmations.set(token, name);
        return { status: 428, body: { requiresConfirmation: true, confirm_token: { token, account_id: mailbox.id } } };
      }

      const before = sends.get(name);
      // Within 48 hours a key that has its messageId gets the first answer again, marked as a
      // replay, and one without it gets 409. After that the key counts as new and the letter is
      // sent.
      if (before && Date.now() - before.atMs < KEYS_LAST_MS) {
        return before.messageId ? answerFor(mailbox, before.messageId, true) : refusal(409, 'conflict');
      }
      const send: Send = { atMs: Date.now() };
      // Must stand before the first await: a second request with this key that comes during the
      // delivery then finds the entry and does not send the letter twice.
      sends.set(name, send);
      const messageId = `<${randomUUID()}@cloud.tavren.test>`;
      let raw: Buffer;
      try {
        raw = await deliver(mailbox, letter, messageId);
      } catch (error) {
        // Frees the key, so that the same request can be tried again after a failure.
        sends.delete(name);
        return error instanceof NoMail ? refusal(403, 'grant_ended') : refusal(502, 'provider_refused');
      }
      // Google's server keeps by itself what it sends.
      if (mailbox.provider !== 'google') await keep(mailbox, raw);
      // From here on, repeats are answered as replays instead of with 409.
      send.messageId = messageId;
      return answerFor(mailbox, messageId, false);
    },
  };

  // The route reads asksToConfirm from this object at every request, so a change counts from the
  // next one.
  const sending = {
    /** Otherwise the first request sends at once. */
    asksToConfirm: true,
    /** By mailbox and key, as `[7,"key"]`. A test may make one older. */
    sends,
    routes,
  };
  return sending;
}

/** What it answers is the letter as it left. */
async function deliver(mailbox: LinkedMailbox, letter: Letter, messageId: string): Promise<Buffer> {
  const { server, signIn } = mailbox.mail;
  const { from = mailbox.address, to, cc, bcc, subject, html, text, inReplyTo, references, attachments = [] } = letter;
  const mail = { from, to, cc, bcc, subject, html, text, inReplyTo, references, messageId };
  const files = attachments.map(({ filename, mimeType: contentType, base64 }) => {
    return { filename, contentType, content: Buffer.from(base64, 'base64') };
  });
  // Built once, so that the copy for the Sent folder is byte for byte what was sent. The built
  // text leaves out Bcc, while the envelope still names those recipients.
  const composed = new MailComposer({ ...mail, attachments: files }).compile();
  const raw = await composed.build();

  const login = await signIn();
  if (!login) throw new NoMail();
  // A login with a password goes to nodemailer as it is; one with an access token needs the type
  // named, or it would not be used as OAuth2.
  const auth = 'pass' in login ? login : { type: 'OAuth2' as const, ...login };
  const way = { host: server.host, port: server.smtpPort, tls: { rejectUnauthorized: false }, auth };
  await createTransport(way).sendMail({ envelope: composed.getEnvelope(), raw });
  return raw;
}

const keep = (mailbox: LinkedMailbox, raw: Buffer) =>
  withMail(mailbox, async (client) => {
    // Found by its special use, since the name of the folder differs between servers and
    // languages. The copy is marked as read.
    const sent = (await client.list()).find(({ specialUse }) => specialUse === '\\Sent');
    await client.append(sent!.path, raw, ['\\Seen']);
  });
