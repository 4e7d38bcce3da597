/** Hands one message to the outgoing server and tells what is certain afterwards. */
import { Readable } from 'node:stream';
import type { Transporter } from 'nodemailer';
import { readableWords, timedOut, toServerFailure } from '../server/failures.ts';
import type { ServerFailure } from '../types.ts';
import { JournalError } from './journal.ts';
import type { Outgoing } from './outgoing.ts';

export interface RefusedRecipient {
  address: string;
  reply: string;
}

export type HandoverResult =
  | { kind: 'accepted'; refused: RefusedRecipient[] }
  /** The server cannot have the whole message. */
  | { kind: 'not_sent'; reason: string; failure?: ServerFailure }
  /** Nor will it ever take this one. */
  | { kind: 'refused'; reason: string; status?: number }
  /** The server may have the whole message and did not say so. */
  | { kind: 'uncertain'; reason: string };

export interface HandoverOptions {
  host: string;
  /** Runs once the server has agreed to take the message, before its first byte. A throw sends nothing. */
  beforeFirstByte(): void;
  /** Gives up where the server has not yet agreed to take the message; later it has no effect. */
  giveUp: AbortSignal;
}

const CHUNK_BYTES = 64 * 1024;
/** A server may look at a large message for minutes before it answers. Giving up earlier leaves everyone in doubt. */
const SILENCE_MS = 10 * 60_000;

interface SmtpError extends Error {
  code?: string;
  originalCode?: string;
  command?: string;
  response?: string;
  responseCode?: number;
  recipient?: string;
  rejected?: string[];
}

/** Domains are in ASCII already. A name travels as it is, and only over servers that have learned to take such names. */
const INTERNATIONAL = /[^\0-\u007f]/;
const NAME_REFUSED = 'the mail server takes no letters beyond A to Z in the name before the "@"';

export async function handOver(
  transport: Transporter,
  { sender, recipients, wire }: Outgoing,
  { host, beforeFirstByte, giveUp }: HandoverOptions,
): Promise<HandoverResult> {
  let isStarted = false;
  let isWholeMessageOut = false;
  let offset = 0;
  // Nothing reads this before the server has answered DATA, and the closing dot follows only its end.
  const source = new Readable({
    read() {
      try {
        if (!isStarted) beforeFirstByte();
      } catch (error) {
        this.destroy(error as Error);
        return;
      }
      isStarted = true;
      if (offset >= wire.length) {
        isWholeMessageOut = true;
        this.push(null);
        return;
      }
      this.push(wire.subarray(offset, (offset += CHUNK_BYTES)));
    },
  });
  const abandon = new AbortController();
  const onGiveUp = () => !isStarted && abandon.abort();
  giveUp.addEventListener('abort', onGiveUp, { once: true });
  if (giveUp.aborted) onGiveUp();

  Object.assign((transport.transporter as { options?: object }).options ?? {}, { socketTimeout: SILENCE_MS });
  transport.use('stream', (mail, done) => {
    const message = mail.message as { getEnvelope(): unknown; processFunc(stage: () => Readable): void };
    const use8BitMime = wire.some((byte) => byte > 0x7f);
    message.getEnvelope = () => ({ from: sender, to: [...recipients], size: wire.length, use8BitMime });
    message.processFunc(() => source);
    done();
  });
  try {
    const info = (await transport.sendMail({
      envelope: { from: sender, to: recipients },
      text: '',
      signal: abandon.signal,
    })) as { rejectedErrors?: SmtpError[] };
    const errors = info.rejectedErrors ?? [];
    return { kind: 'accepted', refused: errors.map((e) => ({ address: e.recipient ?? '', reply: replyOf(e) })) };
  } catch (thrown) {
    const error = thrown as SmtpError;
    if (isWholeMessageOut && !isAnswerToMessage(error)) {
      return { kind: 'uncertain', reason: 'the connection ended before the mail server answered' };
    }
    if (error instanceof JournalError) return { kind: 'not_sent', reason: error.message };
    if (error.code === 'EMESSAGE' && !error.responseCode) {
      return { kind: 'refused', reason: 'the message is larger than the mail server takes' };
    }
    if (abandon.signal.aborted) return notSent(timedOut(host));
    const refused = error.command === 'MAIL FROM' ? [sender] : (error.rejected ?? []);
    const international = refused.find((address) => INTERNATIONAL.test(address));
    const explain = (words: string) => (international ? `${international}: ${NAME_REFUSED} (${words})` : words);
    const isFinal = isAboutMessage(error) && (error.responseCode ?? 0) >= 500;
    if (isFinal) return { kind: 'refused', reason: explain(replyOf(error)), status: error.responseCode! };
    const failure = toServerFailure(error, host);
    return notSent(failure, explain(failure.message));
  } finally {
    source.destroy();
    giveUp.removeEventListener('abort', onGiveUp);
    transport.close();
  }
}

const notSent = (failure: ServerFailure, reason = failure.message): HandoverResult => ({
  kind: 'not_sent',
  reason,
  failure,
});

/** And not about the connection or the password, which may be better next time. */
const isAboutMessage = ({ code }: SmtpError) => code === 'EENVELOPE' || code === 'EMESSAGE';

/** A lost connection may be reported as the refusal of one recipient, which says nothing about the message. */
function isAnswerToMessage({ code, command, responseCode = 0 }: SmtpError): boolean {
  return code === 'EMESSAGE' && command === 'DATA' && responseCode >= 400;
}

/** One line of the server's own words, which say best why it refused. */
function replyOf(error: SmtpError): string {
  const words = readableWords(error.response ?? 'refused');
  return INTERNATIONAL.test(error.recipient ?? '') ? `${NAME_REFUSED} (${words})` : words;
}
