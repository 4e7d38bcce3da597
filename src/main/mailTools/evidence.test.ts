/*
 * Checks that questions about stored mail end in an answer or in an error that gives its reason.
 * `start` puts an EngineMailEvidence over a scripted port: the script sees the command and the
 * current fake time, and the commands sent are kept for the assertions. Small builders fill in
 * replies, and the tables `failures`, `likely`, `unlikely` and `waits` feed the tests that loop
 * over them. Where one `evidence` is called several times, the order of the calls matters, because
 * the clock and the letters already handed out carry over.
 */
import assert from 'node:assert/strict';
import { expect, test } from 'vitest';
import type { ClientCommand, Command } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import type { Evidence, EvidenceMessage, SendRecord } from '../../engine/evidence.ts';
import { marksOf } from '../../shared/contentFence.ts';
import {
  EngineMailEvidence,
  extractCode,
  OTP_DEFAULT_LOOKBACK_MS,
  OTP_DEFAULT_PATTERN,
  OTP_WAIT_MAX_MS,
  parseTimeArg,
} from './evidence.ts';

/**
 * Months count from zero in `Date.UTC`, so this is 7 January 2030, noon UTC. A fixed start keeps
 * window bounds and latencies exact.
 */
const START = Date.UTC(2030, 0, 7, 12);
/**
 * The second argument is the fake time at which the command arrives, which lets a script deliver a
 * letter later, as with `atMs >= START + 6000`.
 */
type Answer = (command: ClientCommand, atMs: number) => object;

/** Time passes only while somebody sleeps. */
function start(answer: Answer) {
  let now = START;
  const sent: ClientCommand[] = [];
  const port = {
    async sendCommand(command: ClientCommand) {
      // Recorded before the script runs, so a command whose answer throws still counts as sent;
      // the `dead` case in `failures` relies on that.
      sent.push(command);
      // The cast lets scripts return partial or wrong events, so the compiler won't notice when a
      // reply here drifts from the real event types.
      return { request_id: 1, ...answer(command, now) } as unknown as EngineEvent;
    },
  };
  // Resolves at once after moving the clock, so a wait of minutes costs no real time.
  const sleep = async (ms: number) => void (now += ms);
  return { sent, evidence: new EngineMailEvidence(port, () => sent.length + 1, { now: () => now, sleep }) };
}

/**
 * Thrown inside the async `sendCommand`, this reaches the caller as a rejected promise, as a lost
 * engine would.
 */
const dead: Answer = () => {
  throw new Error('no live engine running');
};
/**
 * A successful reply with nothing in it; `part` replaces whole fields, so a test states just what
 * the store found.
 */
const found = (part: Partial<Evidence>) => ({
  event: 'evidence_results',
  ok: true,
  evidence: { source: 'local_store', answered_at_ms: START, messages: [], submissions: [], ...part },
});
const letter = (part: Partial<EvidenceMessage>) =>
  ({ message_id: 'm1', subject: '', body_text: '', to: [], cc: [], bcc: [], ...part }) as EvidenceMessage;

const account_id = 'acc:a@b.test';
const named = { account_id, message_id: 'm1' };
/**
 * Holds no `since` or `until`, so questions asked with it alone fall back to the default window.
 */
const about = { account_id, recipient: 'bob@b.test' };
const noTable = 'the local search index could not answer: sqlite error: no such table: thread_search';
const meta = { status: 'unavailable', source: 'local_fts', query: 'x', hits: 0, answered_at_ms: 1, error: noTable };

type Verb = 'searchLocal' | 'exportRawMessage' | 'messageTimeline' | 'wasSent' | 'proveNeverSent';
/**
 * A row without an answer must be refused before any command goes out; a row with one must fail on
 * what the engine said. The word limit counts words, not spaces: 'a.' repeated 31 times inside
 * quotes is still 31 words and over 30. Times are judged in two steps: `since: 2, until: 1` passes
 * as milliseconds and fails on the window's order, while 1_798_994_175 isn't taken as a time at
 * all. Recipients that could mean several people, or nobody exactly, are refused rather than
 * narrowed down.
 */
const failures: [verb: Verb, args: object, error: string, answer?: Answer][] = [
  ['searchLocal', {}, 'query required'],
  ['searchLocal', { query: 'a '.repeat(31) }, 'query too long: at most 30 words'],
  ...['from:bo ferry', 'ferry -pier', 'ferry OR pier', 'has:cake'].map((query): [Verb, object, string] => [
    'searchLocal',
    { query },
    'query takes words alone, and "words in a row" in quotes; leave out operators such as from:, OR and -',
  ]),
  ['searchLocal', { query: 'x', control_query: `"${'a.'.repeat(31)}"` }, 'query too long: at most 30 words'],
  [
    'searchLocal',
    { query: 'x' },
    'local search unavailable: the mail engine did not answer: no live engine running',
    dead,
  ],
  [
    'searchLocal',
    { query: 'x' },
    `local search unavailable (source local_fts, query "x"): ${noTable}`,
    () => ({ event: 'local_search_results', hits: [], meta }),
  ],
  ['exportRawMessage', { account_id }, 'message_id required'],
  [
    'exportRawMessage',
    { ...named, max_bytes: 100 },
    'raw export refused: the message is 4096 bytes, over max_bytes 100 (a truncated source is not evidence — raise max_bytes up to 26214400)',
    () => ({ event: 'raw_message_result', ok: true, data_base64: Buffer.alloc(4096).toString('base64') }),
  ],
  [
    'exportRawMessage',
    named,
    'raw export failed: the engine returned no bytes',
    () => ({ event: 'raw_message_result', ok: true, data_base64: '' }),
  ],
  [
    'messageTimeline',
    named,
    "timeline unavailable: unexpected engine response 'task_result': still at it",
    () => ({ event: 'task_result', ok: false, error: 'still at it' }),
  ],
  ['wasSent', { account_id }, 'was_sent could not answer: recipient or subject required'],
  ...['last tuesday', 'yesterday 1', {}, 1_798_994_175].map((since): [Verb, object, string] => [
    'wasSent',
    { ...about, since },
    'was_sent could not answer: since must be unix milliseconds or an ISO-8601 date',
  ]),
  ['wasSent', { ...about, since: 2, until: 1 }, 'was_sent could not answer: the window starts after it ends'],
  ['proveNeverSent', about, 'prove_never_sent could not answer: the store returned no verdict', () => found({})],
  ...[
    'Bo',
    'Bo Lind',
    'mailto:bo@two.example',
    'bo@two.example, ann@two.example',
    'ann@two.example, Bo <bo@two.example>',
    marksOf('f1').join('bo@two.example'),
    ['bo@two.example'],
    '*@two.example',
  ].map((recipient): [Verb, object, string] => [
    'proveNeverSent',
    { account_id, recipient, subject: 'Invoice' },
    'prove_never_sent could not answer: recipient must be exactly one address or a domain, as "bo@two.example"',
  ]),
  [
    'wasSent',
    { account_id, subject: marksOf('f1').join('Invoice') },
    'was_sent could not answer: subject holds the marks of an earlier answer; give only what stands between them',
  ],
];

test.for(failures)('%s %j is a failure, with its reason: %s', async ([verb, args, error, answer]) => {
  const { evidence, sent } = start(answer ?? dead);
  // Strict equality on the whole object: a failure carries `error` and nothing else that could be
  // read as a partial answer.
  assert.deepEqual(await evidence[verb]({ ...args }), { error });
  // Ties the table's optional fourth entry to behaviour: no answer given means that zero commands
  // were sent.
  assert.equal(sent.length > 0, answer !== undefined);
});

test('what the provider found stands beside the answer, with whether that can be relied on', async () => {
  // One script serves both halves of a search: `search` goes to the provider, anything else gets
  // an empty but healthy local result.
  const { evidence } = start(({ command }) =>
    command === 'search'
      ? { event: 'search_results', headers: [] }
      : { event: 'local_search_results', hits: [], meta: { ...meta, status: 'ok' } },
  );
  const search = async (args: object) =>
    ((await evidence.searchLocal({ query: 'x', server: true, ...args }))['provider'] as { status: string }).status;
  // Without an account the provider can't be asked, giving 'unavailable'. With one it replies with
  // no headers, and that counts as 'unknown', not as proof that nothing exists.
  assert.deepEqual([await search({}), await search({ account_id })], ['unavailable', 'unknown']);
});

test('one person is named by an address, with a name or without, and many by a domain', async () => {
  const never_sent = { proven: true, blockers: [] };
  for (const recipient of [' bo+x@two.example', 'Lind, Bo <bo@two.example>', 'bö@localhost', 'two.example', '@two']) {
    const { evidence } = start(() => found({ never_sent, incomplete_threads: [] }));
    assert.equal((await evidence.proveNeverSent({ account_id, recipient }))['answer'], 'never_sent', recipient);
  }
});

test('a send without an answer is neither sent nor unsent', async () => {
  const record = { matches: true, phase: 'unconfirmed' } as SendRecord;
  // Returns the verdict together with whether the window was defaulted, which is true throughout
  // since `about` names no times.
  const wasSent = async (part: Partial<Evidence>) => {
    const answer = await start(() => found(part)).evidence.wasSent(about);
    return [answer['answer'], (answer['window'] as { defaulted: boolean }).defaulted];
  };
  assert.deepEqual(await wasSent({ submissions: [record] }), ['outcome_unknown', true]);
  assert.deepEqual(await wasSent({ submissions: [{ ...record, phase: 'accepted' }] }), ['sent', true]);
  // The phase is still 'unconfirmed' here; `matches: null` alone turns 'outcome_unknown' into
  // 'no_record_found'.
  assert.deepEqual(await wasSent({ submissions: [{ ...record, matches: null }] }), ['no_record_found', true]);
  assert.deepEqual(await wasSent({ messages: [letter({})] }), ['sent', true]);
});

test('who writes to somebody often gets an answer too', async () => {
  // Bodies alone come to 200 × 500 = 100,000 characters, more than the 80,000 allowed below, so
  // the answer has to shorten or drop copies.
  const messages = Array.from({ length: 200 }, () => letter({ body_text: 'x'.repeat(500) }));
  const answer = await start(() => found({ messages })).evidence.wasSent(about);
  const { sent_copies, left_out } = answer as { sent_copies: unknown[]; left_out: number };
  assert.ok(answer['answer'] === 'sent' && sent_copies.length > 50 && JSON.stringify(answer).length < 80_000);
  // Whatever is dropped must be counted: the copies shown and `left_out` add up to the 200 found.
  assert.equal(sent_copies.length + left_out, 200);
});

test('reads times and codes', () => {
  const iso = '2026-01-01T00:00:00Z';
  // Fractions are cut (5.9 gives 5), digit strings count as milliseconds, and a bare date means
  // midnight UTC. 'May 1' must give null although V8's `Date.parse` would accept it. `map` also
  // passes the index, so a second parameter added to `parseTimeArg` would receive it here.
  assert.deepEqual([5.9, '42', ` ${iso} `, '2026-01-01', 'yesterday-ish', 'May 1', '', null, NaN].map(parseTimeArg), [
    5,
    42,
    Date.parse(iso),
    Date.parse(iso),
    null,
    null,
    null,
    null,
    null,
  ]);
  // Ten digits in a row give null, not a slice of them, and a missing text gives null instead of
  // throwing.
  const codes = ['Your code is 123456.', 'ref 1234567890 only', undefined];
  assert.deepEqual(
    codes.map((text) => extractCode(OTP_DEFAULT_PATTERN, text)),
    ['123456', null, null],
  );
});

const isWake = ({ command }: ClientCommand) => command === 'wake_account';

test('waits for a code, and looks for it where it is likely', async () => {
  const { evidence, sent } = start((command, atMs) => {
    if (isWake(command)) return { event: 'task_result', ok: true, error: null };
    const other = letter({ message_id: 'm0', body_text: 'Nothing here' });
    // The letter without a code is there from the start and stands first, so the wait has to go on
    // past it and then look beyond the first message.
    return found({ messages: [other, ...(atMs >= START + 6000 ? [letter({ body_text: 'code: 48213' })] : [])] });
  });
  const answer = await evidence.waitForOtp({ ...about, sender: 'shop.test' }, null);
  // Latency is measured on the fake clock, so it equals the 6000 ms after which the letter
  // appears.
  assert.deepEqual(answer, { code: '48213', matched_in: 'body', message_id: 'm1', latency_ms: 6000 });
  // The account is woken more than once in six seconds, but not before each look at the store; the
  // exact count pins that pace.
  assert.equal(sent.filter(isWake).length, 2);
  const { query } = sent.find(({ command }) => command === 'query_evidence') as Command<'query_evidence'>;
  // The window opens before the wait does, so a code that arrived shortly before the question is
  // still found.
  assert.partialDeepStrictEqual(query, {
    kind: 'received',
    recipient: 'bob@b.test',
    sender: 'shop.test',
    since_ms: START - OTP_DEFAULT_LOOKBACK_MS,
  });

  const both = letter({ subject: 'Your code: 123456', body_text: 'Order 654321' });
  const read = async (regex?: string) =>
    start(() => found({ messages: [both] })).evidence.waitForOtp({ ...about, regex }, null);
  assert.partialDeepStrictEqual(await read(), { code: '123456', matched_in: 'subject' });
  // With a capture group the group is the code: 'Order (\d{3})' on 'Order 654321' gives 654, not
  // the whole match. The subject doesn't match, so the body answers.
  assert.partialDeepStrictEqual(await read('Order (\\d{3})'), { code: '654', matched_in: 'body' });
});

/**
 * Each row holds a code beside numbers that could be mistaken for it: years, amounts, postcodes,
 * phone numbers. The code comes back normalised: 'G-662190' loses its prefix, '739 204' is joined,
 * digits on separate lines become 503178, and full-width or Arabic digits turn into ASCII.
 * 'KXJ-92F' keeps its hyphen. A year isn't ruled out as such, since 2027 is right after 'Your
 * verification code is'.
 */
const likely: [subject: string, text: string, code: string][] = [
  ['Sign in', '2 January 2027\nUse this code to sign in to your account:\nG-662190', '662190'],
  ['482913 is your Harbour code', '© 2026 Harbour, 1200 Quay Road', '482913'],
  ['Order 654321', 'Your verification code is 2027.', '2027'],
  ['Anmeldung', 'Ihr Bestätigungscode lautet: 4711', '4711'],
  ['Rechnung 2026-10', 'PIN: 0815', '0815'],
  ['Confirm', 'Enter 771122 on the page', '771122'],
  ['Harbour 662190', 'Use it to sign in.\n\n118273\n\nHarbour', '662190'],
  ['Payment', 'Your code for the payment of 2500 USD to Bo is 443321.', '443321'],
  ['Sign in', 'Hi anna4471, your code is 223344.', '223344'],
  ['Order 88231', 'Order 88231 - your code is 447100', '447100'],
  ['[Ticket 90210] code', 'Your code: 443321', '443321'],
  ['Überweisung', 'Ihre TAN für die Überweisung von 1500 EUR lautet 443321', '443321'],
  ['Sign in 443321', 'Harbour Ltd, postcode 20457', '443321'],
  ['Confirm', 'Your one-time password\n\n 443321 \n\nHarbour GmbH, 20457 Hamburg', '443321'],
  ['Harbour', 'Here is the code to sign in to your account.\n\n481921\n\n1200 Quay Road, SE1 2AB', '481921'],
  ['Log in', 'Your login code is:\n\n 739 204\n\nRequest #88213377 from 192.168.10.44', '739204'],
  ['Confirm your email', 'Enter this confirmation code:\n5\n0\n3\n1\n7\n8\nPMB 99012, San Francisco', '503178'],
  ['Harbour confirmation code', 'Your code is below.\n\nKXJ-92F\n\nSan Francisco, CA 94105', 'KXJ-92F'],
  ['mTAN', 'Die TAN für 1.250,00 EUR an DE89 3704 0044 0532 0130 00 lautet 773120.', '773120'],
  ['您的验证码', '您好，您的验证码是481921，请在10分钟内使用。客服电话：4008123123', '481921'],
  ['【海港】', '您正在登录，动态码640128，5分钟内有效。', '640128'],
  ['लॉगिन', 'आपका ओटीपी 190274 है।', '190274'],
  ['Autentificare', 'Codul tău de verificare este 190274.\n010011 București', '190274'],
  ['Harbour: 48291', 'Use 48291 to verify your email address. 1200 Quay Road', '48291'],
  ['安全提醒', '【海港】583920（验证码），请勿告诉他人。', '583920'],
  ['登錄', '您的驗證碼為 583920，10 分鐘內有效。', '583920'],
  ['Connexion', 'Utilisez 774410 pour vous connecter.', '774410'],
  ['認証番号', '以下の認証番号を入力してください。\n５５０１８２\n〒105-0011 東京都', '550182'],
  ['인증번호 안내', '인증번호는 481921입니다. 고객센터 1588-1234', '481921'],
  ['رمز الدخول', 'رمز الدخول: ٤٨١٩٢١', '481921'],
  ['Вход', 'Ваш код подтверждения — 810233. ООО «Порт», 101000 Москва', '810233'],
];
/**
 * Numbers or words that no sign-in wording vouches for. They are still returned, but flagged as a
 * guess, even where the text says 'code', as with SAVE20.
 */
const unlikely: [subject: string, text: string, guess: string][] = [
  ['Crane hire 2026', 'From 2 January 2027', '2026'],
  ['Receipt', 'Total 1500 EUR', '1500'],
  ['Password changed', 'The password of account 4471220 was changed.', '4471220'],
  ['20% off', 'Use discount code SAVE20 before 31 January.', 'SAVE20'],
  ['Tickets', 'Show this code at the gate: 77120391', '77120391'],
  ['Figures', 'Log in to see all\n12500\n13700\n14100', '12500'],
];
test('a letter’s code ends the wait, and another number is the answer only once no time is left', async () => {
  const codeIn = async ([subject, body_text]: [subject: string, text: string, code: string]) => {
    const { evidence } = start(() => found({ messages: [letter({ subject, body_text })] }));
    // `is_guess` is absent on a sure answer, hence the default.
    const { code, is_guess = false } = await evidence.waitForOtp(about, null);
    return [subject, body_text, code, is_guess];
  };
  for (const one of likely) assert.deepEqual(await codeIn(one), [...one, false]);
  for (const one of unlikely) assert.deepEqual(await codeIn(one), [...one, true]);

  const receipt = letter({ message_id: 'm0', body_text: 'Total 1500 EUR' });
  const code = letter({ body_text: 'Your code: 48213' });
  // For six seconds 1500 is the one candidate. Settling on it early would return the wrong number,
  // so a guess has to be held back while time remains.
  const { evidence } = start((_, atMs) => found({ messages: atMs < START + 6000 ? [receipt] : [code, receipt] }));
  assert.partialDeepStrictEqual(await evidence.waitForOtp(about, null), { code: '48213', latency_ms: 6000 });
});

test('the next sign-in gets the next code, also where both are the same', async () => {
  const [first, second] = ['m1', 'm2'].map((message_id) => letter({ message_id, subject: 'Your code: 48213' }));
  // Both ways of finding a code, the built-in one and the caller's pattern, must keep track of
  // what was handed out.
  for (const regex of [undefined, '\\d{5}']) {
    // The letters share their text and differ just in `message_id`, so remembering codes instead
    // of messages would swallow the second sign-in.
    const { evidence } = start((_, atMs) => found({ messages: atMs < START + 6000 ? [first!] : [second!, first!] }));
    const next = async (signal?: AbortSignal) =>
      (await evidence.waitForOtp({ ...about, regex }, null, signal))['message_id'];
    const line = new AbortController();
    assert.equal(await next(line.signal), 'm1');
    // It was cut before the answer was through.
    line.abort();
    // The abort gives m1 back, so it is handed out again. The next call waits until m2 arrives at
    // 6000 ms, and the last finds nothing new and ends without a `message_id`.
    assert.deepEqual([await next(), await next(), await next()], ['m1', 'm2', undefined]);
  }
});

/**
 * Waking fails throughout these cases, yet the wait goes on; the reason turns up in the timeout
 * message instead.
 */
const woken = (command: ClientCommand, answer: object) =>
  isWake(command) ? { event: 'task_result', ok: false, error: 'unknown or inactive account a' } : answer;
/**
 * The time allowed is the smallest of what was asked, the maximum, and the deadline less 2000 ms:
 * 10,000 ms left gives 8000, and 1000 left gives none at all. A broken pattern or a failed read
 * ends the wait with its own reason.
 */
const waits: [args: object, deadlineMs: number | null, error: RegExp, answer?: Answer][] = [
  [{ timeout_ms: 600_000 }, null, new RegExp(`timed out after ${OTP_WAIT_MAX_MS} ms`)],
  [{ timeout_ms: 30_000 }, 10_000, /timed out after 8000 ms/],
  [{ timeout_ms: 30_000 }, 1000, /no time left/],
  [{ timeout_ms: 3000 }, null, /timed out after 3000 ms.*could not be woken \(unknown or inactive account a\)/],
  [{ regex: '(' }, null, /regex is not a valid pattern/],
  [
    {},
    null,
    /could not read mail: database is locked/,
    () => ({ event: 'evidence_results', ok: false, error: 'database is locked' }),
  ],
];

test.for(waits)('a wait with %j and %s ms left ends with %s', async ([args, leftMs, error, answer]) => {
  const { evidence } = start((command, atMs) => woken(command, answer?.(command, atMs) ?? found({})));
  // The table gives the time left, but `waitForOtp` takes an absolute deadline, or null for none.
  const ended = await evidence.waitForOtp({ ...about, ...args }, leftMs === null ? null : START + leftMs);
  assert.match(String(ended['error']), error);
});

test('a pattern that never ends holds up nobody', async () => {
  // Forty letters and a final '!' make '^(a+)+$' try about 2^40 ways to split them before it
  // fails.
  const evil = letter({ body_text: `${'a'.repeat(40)}!` });
  const { evidence } = start(() => found({ messages: [evil] }));
  let turns = 0;
  // A real timer, unlike the fake clock: a match running on this thread would keep it from firing,
  // so more than 20 turns show that the event loop stayed free.
  const counting = setInterval(() => turns++, 10);
  const answer = await evidence.waitForOtp({ ...about, regex: '^(a+)+$' }, null);
  clearInterval(counting);
  assert.match(String(answer['error']), /too long/);
  expect(turns).toBeGreaterThan(20);
});

test('a wait whose agent has lost its access answers no code', async () => {
  const access = new AbortController();
  const { evidence } = start((command, atMs) => {
    // Access is lost while a command is being answered, and from then on the replies hold a code.
    // The signal therefore has to be checked after the reply too, or '1234' would leak out.
    if (atMs >= START + 2000) access.abort();
    return isWake(command)
      ? { event: 'task_result', ok: true }
      : found({ messages: access.signal.aborted ? [letter({ subject: '1234' })] : [] });
  });
  assert.deepEqual(await evidence.waitForOtp(about, null, access.signal), { error: 'the wait was ended' });
});
