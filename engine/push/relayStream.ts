/**
 * One connection to the push relay. It stays open, and on it the relay names each mailbox in which something has changed:
 *
 *     event: mailbox_changed
 *     data: {"account_id": "…"}
 *
 * Between them it sends comments, so that a line that has died is told from a quiet one.
 */
import type { IncomingMessage } from 'node:http';
import { request } from 'node:https';
import { createParser } from 'eventsource-parser';
import * as z from 'zod/mini';
import { trustSystem } from '../oauth/providers.ts';
import { cloudIdentityFault } from './cloudIdentity.ts';

export const RELAY_EVENTS_PATH = '/api/v1/tavren-mail/push/events';
export const MAILBOX_CHANGED = 'mailbox_changed';

export interface RelayCredential {
  origin: string;
  bearer: string;
}

/** How a connection ended, or why there was none. */
export interface StreamEnd {
  /** Absent where the relay did not answer. */
  status?: number;
  /** When it wants to be asked again. */
  retryAfterMs?: number;
}

export interface StreamListeners {
  onOpen(): void;
  /** Under the id by which the relay knows the mailbox. */
  onChange(relayAccountId: string): void;
}

const NOTICE = z.object({ account_id: z.string() });
/** A notice is short. What has no end would fill the memory. */
const LONGEST_NOTICE = 16 * 1024;

export function listenToRelay(
  { origin, bearer }: RelayCredential,
  { onOpen, onChange }: StreamListeners,
  silentMs: number,
  signal: AbortSignal,
): Promise<StreamEnd> {
  trustSystem();
  return new Promise((end) => {
    const connection = request(new URL(RELAY_EVENTS_PATH, origin), {
      agent: false,
      headers: { authorization: `Bearer ${bearer}`, accept: 'text/event-stream' },
      checkServerIdentity: (host, certificate) => cloudIdentityFault(host, certificate),
      timeout: silentMs,
      signal,
    });
    connection.on('timeout', () => connection.destroy());
    connection.on('error', () => end({}));
    connection.on('close', () => end({}));
    connection.on('response', (response) => {
      const { statusCode: status = 0, headers } = response;
      response.on('error', () => {});
      if (status === 200 && headers['content-type']?.startsWith('text/event-stream')) {
        onOpen();
        readNotices(response, onChange, () => connection.destroy());
        return;
      }
      const retryAfterMs = Number(headers['retry-after']) * 1000;
      end({ status, ...(retryAfterMs > 0 && { retryAfterMs }) });
      connection.destroy();
    });
    connection.end();
  });
}

function readNotices(stream: IncomingMessage, onChange: StreamListeners['onChange'], giveUp: () => void): void {
  const parser = createParser({
    maxBufferSize: LONGEST_NOTICE,
    onEvent({ event, data }) {
      const notice = event === MAILBOX_CHANGED ? NOTICE.safeParse(parsed(data)).data : undefined;
      if (notice) onChange(notice.account_id);
    },
    onError({ type }) {
      if (type === 'max-buffer-size-exceeded') giveUp();
    },
  });
  stream.setEncoding('utf8');
  stream.on('data', (text: string) => {
    // What was on its way when it was given up is read no more: the parser would throw.
    if (!stream.destroyed) parser.feed(text);
  });
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text) as unknown;
  } catch {
    return undefined;
  }
}
