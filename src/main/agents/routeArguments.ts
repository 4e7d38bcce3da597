/**
 * What each route takes, in words for whoever writes an agent. `GET /health` tells it, so the port and its token are all that
 * one needs to begin.
 */
const account_id = 'as /accounts/list names it';
/**
 * The name of this constant is also the name of the argument: MESSAGE takes it over as a key by
 * shorthand, so renaming it would change what agents are told to send.
 */
const message_id = 'as /mail/get_thread names it';
/**
 * Stands alone as the `to` of /mail/move, while /mail/list_threads adds what happens without it.
 * The wording must therefore read well both as a whole and as the start of a longer sentence.
 */
const folder = 'a folder as people see it ("Receipts"), its path, or inbox, sent, archive';
/**
 * Used for both ends of the period in SENT. /audit/log has its own words for `since`, which name
 * milliseconds alone.
 */
const time = 'a date as 2030-01-31, or milliseconds since 1970';

/**
 * Some routes spread this and add arguments of their own, others use the object itself as their
 * whole entry. A key added here shows up in all of them.
 */
const MESSAGE = { account_id, message_id };
/**
 * Shared by /mail/was_sent and /mail/prove_never_sent, so both describe the same question in the
 * same words.
 */
const SENT = {
  account_id,
  recipient: 'one address or a domain',
  subject: 'beside the recipient, or in its place',
  since: `${time}; without it, the last 30 days are looked at`,
  until: time,
};

/** By path. What is not here takes nothing. */
const ROUTE_ARGUMENTS: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  '/mail/list_threads': {
    account_id,
    folder: `${folder}; without it, all of them`,
    limit: 'how many at most; without it, 25',
    offset: 'where to go on: how many you have, or the next_offset of a shortened answer',
  },
  '/mail/get_thread': { account_id, thread_id: 'as /mail/list_threads names it' },
  '/mail/search': {
    account_id: `${account_id}; without it, all are searched`,
    query: 'whole words that all occur, and "words in a row" in quotes',
    limit: 'how many at most',
    server: 'true to ask the mail server too',
    control_query: 'a word that surely occurs; if it is not found, the answer is an error',
  },
  '/mail/mark_read': { ...MESSAGE, unread: 'true to mark it as unread' },
  '/mail/flag': { ...MESSAGE, flagged: 'true to star it; anything else takes the star away' },
  '/mail/archive': MESSAGE,
  '/mail/move': { ...MESSAGE, to: folder },
  '/mail/send_draft': { account_id, draft_id: 'of a draft that the assistant has written since the program started' },
  '/mail/send_domain': {
    send_id: '8 to 128 letters and digits of your own; the same one is never sent twice',
    from: 'an address of a domain that /mail/domain_send_capability names',
    to: 'one address or a list; so are cc, bcc and reply_to',
    subject: 'one line',
    text: 'the letter, or html in its place',
  },
  '/mail/send_delivery': { provider_id: 'as /mail/send_domain answered it' },
  '/mail/quarantine': MESSAGE,
  '/audit/log': { since: 'milliseconds since 1970', tool: 'a tool of these routes', limit: 'how many at most' },
  '/mail/extract_attachment': { ...MESSAGE, part: 'attachment or inline', index: 'its place among these, from 0' },
  '/mail/export_raw': { ...MESSAGE, max_bytes: 'a longer message is refused, never cut' },
  '/mail/timeline': MESSAGE,
  '/mail/was_sent': SENT,
  '/mail/prove_never_sent': SENT,
  '/mail/wait_for_otp': {
    account_id,
    recipient: 'the address to which the code is mailed',
    sender: 'an address or a domain; without it, a code of another sign-in may come first',
    timeout_ms: 'how long to wait; at most 120000, and without it 60000',
    regex: 'for a code that is no number of 4 to 8 digits',
  },
};

/**
 * The path must match a key exactly. '/mail/archive' gives account_id and message_id, while
 * '/accounts/list' has no entry and gives an empty object, so a caller need not handle undefined.
 * The texts only describe; nothing here checks the arguments of a call.
 */
export const argumentsOf = (path: string): Readonly<Record<string, string>> => ROUTE_ARGUMENTS[path] ?? {};
