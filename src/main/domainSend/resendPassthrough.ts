/**
 * The one client of Resend, through which letters leave from a domain of the user's own. It keeps nothing: a domain may lose
 * its records at any time, so each letter has its domain looked up anew. What may have left is never posted again.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { fieldsOf, isFilledText, isRecord } from '../../../bridge/values.ts';
import type { ResendDomainState } from '../../../bridge/domainSend.ts';
import { mailboxDomain, SEND_ID_PATTERN, type ResendSendFields } from '../../shared/sending/domainSend.ts';
import { isSuccess, SENDABLE_TOKEN } from '../auth/cloudRequests.ts';
import { RESEND_API_BASE } from '../build/serviceUrl.ts';

export const GET_TRANSPORT_RETRY_BACKOFF_MS = 750;
/** With a hundred domains each. */
export const MAX_DOMAIN_PAGES = 20;
/**
 * Covers the whole exchange, the reading of the body included. A GET that is tried twice may take
 * this long twice, plus the pause between.
 */
const LONGEST_ANSWER_MS = 30_000;
const MOST_ANSWER_BYTES = 4 * 1024 * 1024;
/**
 * Checked for ids that go out in a path as well as for those that come back in an answer.
 */
const RESEND_ID = /^[A-Za-z0-9_-]{1,128}$/;
export const isResendId = (id: unknown): id is string => typeof id === 'string' && RESEND_ID.test(id);
export const NO_EMAIL_ID = 'Resend accepted the request without a readable email id; outcome unknown';
const EVENT = /^[a-z_]{1,64}$/;
/**
 * Only a name of this form gets into messages and error codes; anything else counts as no slug.
 */
const SLUG = /^[a-z][a-z0-9_]{0,63}$/;
const LONGEST_MESSAGE_CHARS = 300;
const NOTHING_SENT = '; nothing was sent';

export interface ResendKeySource {
  get(): string | null;
}

export interface ResendRequest {
  method: 'GET' | 'POST';
  url: string;
  headers: Record<string, string>;
  body?: string;
}

/**
 * Any status is an answer, 500 as well. What it means is decided in #ask, not by the transport.
 */
export interface ResendAnswer {
  status: number;
  text: string;
}

/** Throws when no whole answer comes. */
export type ResendTransport = (request: ResendRequest) => Promise<ResendAnswer>;

export interface ResendReceipt {
  id: string;
  /** Of the delivery this says nothing. */
  status: 'submitted';
}

export interface ResendDelivery {
  id: string;
  /** In Resend's word, such as "delivered" or "bounced". */
  event: string;
  /** Epoch milliseconds. */
  readAt: number;
}

/** Nothing was submitted, or nothing usable was read. */
export class ResendUnavailable extends Error {
  override readonly name = 'ResendUnavailable';
  /**
   * For code to branch on: a word from here such as "no_key" or "invalid_id", Resend's own slug,
   * or the status, as in "http_404".
   */
  readonly code: string;

  constructor(message: string, code: string) {
    super(message);
    this.code = code;
  }
}

/** Resend may have the letter. Nobody may post it again without a person who has looked. */
export class ResendSubmissionUnknown extends Error {
  override readonly name = 'ResendSubmissionUnknown';

  constructor(
    message = 'Resend gave no clear answer, so this message may have left; outcome unknown. Look in your Resend account before you send it again',
  ) {
    super(message);
  }
}

const unreadable = (message: string) => new ResendUnavailable(message, 'unreadable');

/**
 * The order matters. A key that can only send also comes with 401 and would otherwise be told as a
 * refused key. A 404 with slug "not_found" and no message ends as "Resend refused the request
 * (HTTP 404 not_found)".
 */
export function refusalMessage(status: number, slug: string | null, message: string | null): string {
  if (slug === 'restricted_api_key' && status === 401) {
    return 'This Resend key can only send. Tavren reads domain verification and delivery status from Resend, which needs a full-access key — add one in Settings.';
  }
  const facts = `HTTP ${status}${slug ? ` ${slug}` : ''}${message ? `: ${message}` : ''}`;
  // The wording counts whatever the status: a 400 whose message speaks of an "API key" also points
  // to Settings.
  if (status === 401 || status === 403 || message?.toLowerCase().includes('api key')) {
    return `Resend refused the API key (${facts}) — check it in Settings`;
  }
  if (status === 429) return `Resend rate or quota limit reached (${slug ?? 'HTTP 429'})${NOTHING_SENT}`;
  return `Resend refused the request (${facts})`;
}

/** A domain may be known in part: what it needs to send has to be verified, whatever becomes of the rest. */
export function sendingVerifiedFromDetail(detail: unknown): boolean {
  const { records } = fieldsOf(detail);
  const needed = (Array.isArray(records) ? records : [])
    .map(fieldsOf)
    .filter(({ record }) => record === 'SPF' || record === 'DKIM');
  // The length has to be tested, because every is true for an empty list and a domain without such
  // records would pass. SPF verified and DKIM pending gives false; a failed record of another kind
  // changes nothing.
  return needed.length > 0 && needed.every(({ status }) => status === 'verified');
}

export interface ResendPassthroughOptions {
  userAgent?: string;
  sleep?(ms: number): Promise<unknown>;
  apiBase?(): string;
  /** Resolves when the next request may begin. */
  turn?(): Promise<unknown>;
}

export interface ResendSendOptions {
  /** Has the last word: much can change while Resend takes its time. */
  mayLeave?: (() => Promise<boolean>) | undefined;
  /** As they were read for this very letter a moment ago. Otherwise they are read anew. */
  domains?: readonly ResendDomainState[];
}

/**
 * Every request goes through #ask, which reads the key and sorts the outcomes. Reads reach it by
 * #get, which waits for a turn first; send waits for its own turn, because it has one more
 * question to ask between the turn and the post.
 */
export class ResendPassthrough {
  readonly #keys: ResendKeySource;
  readonly #transport: ResendTransport;
  readonly #userAgent: string;
  readonly #sleep: (ms: number) => Promise<unknown>;
  readonly #apiBase: () => string;
  readonly #turn: () => Promise<unknown>;

  constructor(
    keys: ResendKeySource,
    transport: ResendTransport = fetchResend,
    {
      userAgent = 'TavrenMail',
      sleep = delay,
      apiBase = () => RESEND_API_BASE,
      turn = async () => {},
    }: ResendPassthroughOptions = {},
  ) {
    this.#keys = keys;
    this.#transport = transport;
    this.#userAgent = userAgent;
    this.#sleep = sleep;
    this.#apiBase = apiBase;
    this.#turn = turn;
  }

  /**
   * Follows the list by the id of the last row of each page. At most 20 pages of 100, so 2000
   * domains; if more are announced after that it throws, since a list cut short would make a good
   * domain look unverified.
   */
  async domains(): Promise<ResendDomainState[]> {
    const found: ResendDomainState[] = [];
    let after = '';
    for (let page = 0; page < MAX_DOMAIN_PAGES; page++) {
      const { data, has_more: hasMore } = await this.#get(`/domains?limit=100${after}`);
      if (!Array.isArray(data)) throw unreadable('Resend domain list is unreadable');
      // One after the other: a partly verified domain costs a further request, and that takes a
      // turn too.
      for (const row of data) found.push(await this.#readDomain(fieldsOf(row)));
      // Anything but true ends the list, a missing field included.
      if (hasMore !== true) return found;
      const { id } = fieldsOf(data.at(-1));
      // Without this id the next request could not move on.
      if (typeof id !== 'string' || !id) throw unreadable('Resend domain list could not be paged');
      after = `&after=${encodeURIComponent(id)}`;
    }
    throw new ResendUnavailable('Resend domain list is too large to verify', 'too_many_domains');
  }

  async #readDomain({ id, name, status, capabilities }: Record<string, unknown>): Promise<ResendDomainState> {
    if (typeof name !== 'string' || typeof status !== 'string') throw unreadable('Resend domain list is unreadable');
    let sendingVerified = status === 'verified';
    // A disabled sending capability outweighs even the status "verified". For "partially_verified"
    // and "partially_failed" the single records decide; any other status counts by itself.
    if (fieldsOf(capabilities)['sending'] === 'disabled') sendingVerified = false;
    else if (/^partially_(?:verified|failed)$/.test(status) && isResendId(id)) {
      sendingVerified = sendingVerifiedFromDetail(await this.#get(`/domains/${encodeURIComponent(id)}`));
    }
    // Lower case because assertSendable compares names exactly.
    return { name: name.toLowerCase(), status, sendingVerified };
  }

  async verifiedDomains(): Promise<string[]> {
    return (await this.domains()).filter(({ sendingVerified }) => sendingVerified).map(({ name }) => name);
  }

  /**
   * Returns the domain or throws, before anything is posted. The match is exact: a verified
   * example.org does not cover mail.example.org. An empty known list counts as known and is not
   * read again.
   */
  async assertSendable(from: string, known?: readonly ResendDomainState[]): Promise<string> {
    const domain = mailboxDomain(from);
    if (domain === null) throw new ResendUnavailable('the From address is not a valid mailbox', 'invalid_from');
    const domains = known ?? (await this.domains());
    if (domains.some(({ name, sendingVerified }) => sendingVerified && name === domain)) return domain;
    const why = `${domain} is not a sending-verified domain in your Resend account${NOTHING_SENT}`;
    throw new ResendUnavailable(why, 'domain_not_verified');
  }

  /** By its send id Resend knows a letter that it was given before. */
  async send(
    fields: ResendSendFields,
    sendId: string,
    { mayLeave = async () => true, domains }: ResendSendOptions = {},
  ): Promise<ResendReceipt> {
    // Tested first, because the id becomes part of a header and a bad one should cost no request.
    if (!SEND_ID_PATTERN.test(sendId)) throw new ResendUnavailable('the send id is invalid', 'invalid_send_id');
    await this.assertSendable(fields.from, domains);
    const { from, to, cc, bcc, reply_to, subject, html, text } = fields;
    // Empty lists and null bodies are left out of the JSON altogether. An empty string for html or
    // text is not null and stays in.
    const body = {
      from,
      to,
      ...(cc.length > 0 && { cc }),
      ...(bcc.length > 0 && { bcc }),
      ...(reply_to.length > 0 && { reply_to }),
      subject,
      ...(html !== null && { html }),
      ...(text !== null && { text }),
    };
    // The turn comes before mayLeave, as the wait can last. Asked the other way round, the consent
    // could be out of date when the letter goes.
    await this.#turn();
    if (!(await mayLeave()))
      throw new ResendUnavailable(`it was stopped before it could leave${NOTHING_SENT}`, 'stopped');
    // The same send id gives the same header, which is how Resend can tell a repeated request from
    // a new letter. A caller that wants a second letter needs a new id.
    const { id } = await this.#ask('POST', '/emails', body, { 'Idempotency-Key': `tavren-${sendId}` });
    // The request was accepted, so an unreadable id must not look like a failure: the letter may
    // be on its way, and the error says so.
    if (isResendId(id)) return { id, status: 'submitted' };
    throw new ResendSubmissionUnknown(NO_EMAIL_ID);
  }

  async deliveryStatus(id: string, now: () => number = Date.now): Promise<ResendDelivery> {
    if (!isResendId(id)) throw new ResendUnavailable('the Resend email id is invalid', 'invalid_id');
    const { id: told, last_event: event } = await this.#get(`/emails/${encodeURIComponent(id)}`);
    // The answer has to name the very email that was asked for; an event of another one, or one of
    // odd form, counts as none.
    if (told === id && typeof event === 'string' && EVENT.test(event)) return { id, event, readAt: now() };
    throw new ResendUnavailable('Resend has no delivery event for this email', 'no_event');
  }

  readonly #get = async (path: string) => {
    await this.#turn();
    return this.#ask('GET', path);
  };

  /**
   * Sorts what came back. A record with a success status is returned. Where a post may have been
   * taken, ResendSubmissionUnknown is thrown; a clear refusal, or any failed read, becomes
   * ResendUnavailable.
   */
  async #ask(
    method: ResendRequest['method'],
    path: string,
    payload?: object,
    more: Record<string, string> = {},
  ): Promise<Record<string, unknown>> {
    // Read for each request, so a new key applies at once. A missing key throws here, before
    // anything has gone out.
    const key = this.#usableKey();
    const { status, text } = await this.#exchange({
      method,
      url: this.#apiBase().replace(/\/+$/, '') + path,
      headers: {
        Authorization: `Bearer ${key}`,
        'User-Agent': this.#userAgent,
        Accept: 'application/json',
        ...(payload && { 'Content-Type': 'application/json' }),
        ...more,
      },
      ...(payload && { body: JSON.stringify(payload) }),
    });
    const body = parsed(text);
    if (isSuccess(status)) {
      if (isRecord(body)) return body;
      // A post with a success status but no readable record may have been carried out, so it is
      // unknown. A read can simply be asked for again.
      throw method === 'POST' ? new ResendSubmissionUnknown() : unreadable('Resend returned an unreadable response');
    }
    const slug = errorSlug(body);
    const isBusyWithIt = slug === 'concurrent_idempotent_requests' || slug === 'resource_locked';
    // A server error, or word that the same request is still being worked on, leaves open whether
    // the letter was taken. A GET with 500 goes on to the next line and ends as "http_500".
    if (method === 'POST' && (status >= 500 || isBusyWithIt)) throw new ResendSubmissionUnknown();
    throw new ResendUnavailable(refusalMessage(status, slug, safeMessage(body, key)), slug ?? `http_${status}`);
  }

  /** The platform refuses other characters in a header, and would repeat all of it in its error. */
  #usableKey(): string {
    const key = this.#keys.get();
    if (!isFilledText(key)) {
      throw new ResendUnavailable('Domain send is unavailable: add a Resend API key in Settings', 'no_key');
    }
    // Tested and returned without outer spaces, so what was tested is what goes into the header.
    if (SENDABLE_TOKEN.test(key.trim())) return key.trim();
    throw new ResendUnavailable('This Resend API key can’t be used: enter it again in Settings', 'no_key');
  }

  /**
   * A GET is tried twice, with a pause between. A post is tried once: a broken connection does not
   * tell whether the letter arrived, and a second try could send it twice.
   */
  async #exchange(request: ResendRequest): Promise<ResendAnswer> {
    try {
      // The await is needed: a promise returned bare would reject outside this try, and its
      // failure would escape the catch.
      return await this.#transport(request);
    } catch {
      if (request.method === 'POST') throw new ResendSubmissionUnknown();
    }
    await this.#sleep(GET_TRANSPORT_RETRY_BACKOFF_MS);
    try {
      return await this.#transport(request);
    } catch {
      throw new ResendUnavailable('Resend could not be reached', 'unreachable');
    }
  }
}

/** Resend may refuse what comes faster. */
const MOST_IN_A_WHILE = 2;
const A_WHILE_MS = 1100;

/** Requests that come too fast wait for their turn. */
export function createTurns(sleep: (ms: number) => Promise<unknown> = delay, now = () => performance.now()) {
  // Holds when the latest requests begin, oldest first, and keeps its length. The minus infinity
  // lets the first two go at once.
  const begun: number[] = Array(MOST_IN_A_WHILE).fill(-Infinity);
  return async (): Promise<void> => {
    const present = now();
    // A request may begin 1100 ms after the one two places before it. Five calls at time 0 begin
    // at 0, 0, 1100, 1100 and 2200.
    const begins = Math.max(present, begun.shift()! + A_WHILE_MS);
    // Noted before the sleep, with no await since the shift, so callers that come meanwhile reckon
    // with this turn and do not take it as well.
    begun.push(begins);
    if (begins > present) await sleep(begins - present);
  };
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function errorSlug(body: unknown): string | null {
  const { name } = fieldsOf(body);
  return typeof name === 'string' && SLUG.test(name) ? name : null;
}

/** Null for one that says something about a person, or repeats the key. */
function safeMessage(body: unknown, key: string): string | null {
  // Too long a message is dropped whole, not cut. An at sign, plain or encoded, is taken as the
  // mark of an address. In what remains, runs of white space become one space, so the text fits on
  // a line.
  const { message } = fieldsOf(body);
  if (!isFilledText(message) || message.length > LONGEST_MESSAGE_CHARS) return null;
  return /@|%40/.test(message) || message.includes(key) ? null : message.replace(/\s+/g, ' ').trim();
}

export const fetchResend: ResendTransport = async ({ url, ...request }) => {
  // The key would go along with a redirect.
  const response = await fetch(url, {
    ...request,
    redirect: 'manual',
    signal: AbortSignal.timeout(LONGEST_ANSWER_MS),
  });
  // Kept as bytes and decoded only when joined, because a character of several bytes may be split
  // between two chunks.
  const received: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.byteLength;
    // Counted while it arrives, so an oversized body is given up early. The throw counts as no
    // whole answer: #exchange tries a GET once more and reports a post as unknown.
    if (size > MOST_ANSWER_BYTES) throw new Error('its answer has no end');
    received.push(chunk);
  }
  return { status: response.status, text: Buffer.concat(received).toString() };
};
