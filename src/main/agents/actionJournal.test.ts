/*
 * Exercises the agents' log through real files in temporary folders: rows are written, the log is
 * opened again as after a restart, and its entries are compared with those of the separate reader.
 * An action is a pair of rows, a start from begin and an outcome from finish, tied by the id that
 * begin returns; requests and envelopes are further kinds of rows. The later tests damage, fill,
 * delete, replace or lock the files and check what survives and when opening or writing has to
 * fail.
 */
import assert from 'node:assert/strict';
import {
  appendFileSync,
  chmodSync,
  chownSync,
  existsSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { AgentActionJournal, readAgentAuditLog, type AgentCaller } from './actionJournal.ts';
import { argsEnvelope } from './argsEnvelope.ts';

/**
 * The clock stands still in most tests, so their rows share one time and their order comes from
 * the file alone.
 */
const NOON = Date.UTC(2030, 0, 7, 12);
const ACTOR = 'agent-token:0123456789abcdef';
const TOKEN = 'k'.repeat(43);
const CALLER: AgentCaller = { actor: ACTOR, scope: 'user', sessionId: 'session-1' };
const STRANGER: AgentCaller = { actor: null, scope: null, sessionId: null };
const REQUEST = { method: 'GET', path: '/accounts/list', tool: null, caller: STRANGER };
const UNAUTHORIZED = { ...REQUEST, outcome: 'unauthorized', status: 401 };

/**
 * Each log gets a new folder, as a second file with the ending .1 appears beside it.
 */
const newFile = () => join(mkdtempSync(join(tmpdir(), 'agent-log-')), 'sends.jsonl.actions');
const open = (file: string, maxBytes?: number) => AgentActionJournal.open(file, () => NOON, { maxBytes });
const issuesIn = async (file: string) => (await readAgentAuditLog(file)).integrity.map(({ issue }) => issue);

test('tells after a restart who asked for what and what came of it, and keeps no content', async () => {
  const file = newFile();
  const first = await open(file);
  first.recordRequest(UNAUTHORIZED);
  const moved = first.begin(ACTOR, 'mail_move', { account_id: 'a', message_id: 'm1', folder: 'Lab results' }, CALLER);
  first.finish(moved, 'ok');
  const move = { method: 'POST', path: '/mail/move', tool: 'mail_move', caller: CALLER, actionId: moved };
  first.recordRequest({ ...move, outcome: 'ok', status: 200 });
  first.finish(first.begin(ACTOR, 'mail_flag', { account_id: 'b', thread_id: 't2', token: TOKEN }), 'refused');
  // Left without an outcome on purpose: the next opening has to add "unknown" for it.
  first.begin(ACTOR, 'mail_flag', { account_id: 'b', thread_id: 't3' });

  const log = await open(file);
  const told = ({ tool, accountId, targetId, outcome }: ReturnType<typeof log.recent>[number]) =>
    [tool, accountId, targetId, outcome].join(' ');
  assert.deepEqual(log.recent().map(told), [
    'mail_move a m1 started',
    'mail_move a m1 ok',
    'mail_flag b t2 started',
    'mail_flag b t2 refused',
    'mail_flag b t3 started',
    'mail_flag b t3 unknown',
  ]);
  assert.deepEqual(log.recent()[0]!.args, { account_id: 'a', message_id: 'm1', folder: '[not recorded]' });
  // Eight rows in all: six of actions and two of requests. mail_move has three, as its request
  // names the tool too, and nothing is later than the fixed clock.
  const counts = [{ tool: 'mail_move' }, { tool: 'mail_flag' }, { limit: 2 }, { since: NOON + 1 }, {}];
  assert.deepEqual(
    counts.map((query) => log.query(query).entries.length),
    [3, 4, 2, 0, 8],
  );
  const text = readFileSync(file, 'utf8');
  assert.deepEqual(await readAgentAuditLog(file), log.query());
  // The reader must not change the file, not even to close an unfinished action.
  assert.equal(readFileSync(file, 'utf8'), text);
  assert.equal(statSync(file).mode & 0o777, 0o600);
  assert.doesNotMatch(text, new RegExp(`${TOKEN}|Lab results`));
});

test('of arguments only names and ids are kept', () => {
  const many = Object.fromEntries(Array.from({ length: 40 }, (_, index) => [`f${index}`, 1]));
  // 40 keys go in and 8 are counted as left over, so 32 are kept by name.
  assert.equal(argsEnvelope(many)['…'], '8 more keys');
  // An id keeps its value, and so do the plain items of a list of ids. A token or an intent is
  // redacted as a whole, and any other value here, even a nested object with an id, leaves just
  // its key.
  assert.deepEqual(
    argsEnvelope({
      account_id: 'a',
      Authorization: TOKEN,
      intent: { nonce: 1 },
      query: 'salary',
      nested: { id: 1 },
      ids: ['a', 'b', { c: 1 }],
    }),
    {
      account_id: 'a',
      Authorization: '[redacted]',
      intent: '[redacted]',
      query: '[not recorded]',
      nested: '[not recorded]',
      ids: ['a', 'b', '[object]'],
    },
  );
});

test('a torn last line stays, is told once, and swallows no later row', async () => {
  const file = newFile();
  (await open(file)).recordRequest(UNAUTHORIZED);
  // Ends inside a string, as a write that was cut off would. The é takes more than one byte, so
  // the expected size is counted in bytes and not in characters.
  const torn = '{"kind":"request","id":"é';
  appendFileSync(file, torn);
  assert.deepEqual(await issuesIn(file), ['torn_tail']);
  // Each opening meets the same torn line again; it must not be reported three times over.
  for (let start = 0; start < 3; start++) (await open(file)).recordRequest(UNAUTHORIZED);
  const { entries, integrity } = await readAgentAuditLog(file);
  assert.deepEqual(
    integrity.map(({ issue, line, bytes }) => [issue, line, bytes]),
    [['torn_tail', 2, Buffer.byteLength(torn)]],
  );
  // One row from before the damage and three from after it.
  assert.equal(entries.filter(({ kind }) => kind === 'request').length, 4);
  // The line break after the torn text is what keeps the next row from being glued to it and lost.
  assert.ok(readFileSync(file, 'utf8').includes(`${torn}\n`));
});

test('an outcome that nobody began closes the log, unless damage explains it, also once that is gone', async () => {
  const file = newFile();
  // An outcome whose start is nowhere in the log.
  const row = { id: 'x', at: 1, actor: ACTOR, tool: 'mail_move', accountId: null, targetId: null, outcome: 'ok' };
  writeFileSync(file, `${JSON.stringify(row)}\n`);
  await assert.rejects(open(file), /orphan outcome/);
  const started = `${JSON.stringify({ ...row, outcome: 'started' })}\n`;
  // The same id begun twice is refused as well.
  writeFileSync(file, started + started);
  await assert.rejects(open(file), /repeated start/);

  // With an unreadable line in the older file, the missing start may have been there, so the same
  // orphan no longer prevents opening.
  writeFileSync(`${file}.1`, 'not json\n');
  writeFileSync(file, `${JSON.stringify(row)}\n`);
  const log = await open(file, 900);
  assert.deepEqual(await issuesIn(file), ['corrupt_line', 'orphan_outcome']);
  // Writes until the small limit pushes the damaged file out. From then on the damage can't be
  // seen in the older file any more, but it must still be told, or the orphan would close the log.
  while (readFileSync(`${file}.1`, 'utf8') === 'not json\n') log.recordRequest(UNAUTHORIZED);
  assert.deepEqual(await issuesIn(file), ['corrupt_line', 'orphan_outcome']);
  await open(file, 900);
});

test('keeps the newest rows in two small files, and what is under way in the newer one', async () => {
  const file = newFile();
  const log = await open(file, 4096);
  log.begin(ACTOR, 'mail_archive', { message_id: 'm1' });
  // The status serves as a serial number here, to tell which of the 200 requests are still there.
  for (let status = 200; status < 400; status++) log.recordRequest({ ...REQUEST, outcome: 'ok', status });
  for (const one of [file, `${file}.1`]) {
    assert.ok(statSync(one).size <= 4096);
    assert.equal(statSync(one).mode & 0o777, 0o600);
  }
  const statuses = log.query().entries.flatMap((entry) => (entry.kind === 'request' ? entry.status : []));
  // The newest request is kept and the oldest is gone, so rows really were dropped.
  assert.deepEqual([statuses.at(-1), statuses.includes(200)], [399, false]);
  const outcomes = async () => (await open(file, 4096)).recent().map(({ outcome }) => outcome);
  // The start is older than every dropped request and still there, because its action had not
  // ended; opening the log then adds "unknown".
  assert.deepEqual(await outcomes(), ['started', 'unknown']);

  // A crash between the old file's new name and the new file's first row
  const other = newFile();
  (await open(other)).begin(ACTOR, 'mail_archive', {});
  // Imitates the crash: the old content is under its new name and the newer file is empty. Opening
  // must succeed.
  writeFileSync(`${other}.1`, readFileSync(other));
  writeFileSync(other, '');
  await open(other);
  // The same once more with what that opening left behind, so that a second crash at this point is
  // survived too.
  writeFileSync(`${other}.1`, readFileSync(other));
  writeFileSync(other, '');
  await open(other);
});

test('a log that was opened anew takes nothing from an earlier owner, whose work it has recorded as unknown', async () => {
  const file = newFile();
  const earlier = await open(file);
  const id = earlier.begin(ACTOR, 'mail_archive', {});
  // This opening takes the log over and records the action that is still under way as unknown.
  await open(file);
  // A late "ok" would be a second outcome for the same action, so the earlier owner gets an error
  // instead.
  assert.throws(() => earlier.finish(id, 'ok'), /opened anew/);
  assert.deepEqual(
    (await open(file)).recent().map(({ outcome }) => outcome),
    ['started', 'unknown'],
  );
});

test('what was done stays in the log, and in sight what the user agreed to, however often an agent calls', async () => {
  const file = newFile();
  let now = NOON;
  // Each look at the clock is a millisecond later than the one before.
  const reopen = () => AgentActionJournal.open(file, () => now++, { maxBytes: 4096 });
  let log = await reopen();
  // begin runs first, as its id is an argument of finish.
  const act = (tool: string, outcome: 'ok' | 'refused') => log.finish(log.begin(ACTOR, tool, {}), outcome);
  act('mail_flag', 'ok');
  act('mail_send_draft', 'ok');
  act('mail_send_draft', 'refused');
  // Three rounds of 60 searches, each with two action rows and one request row, make 540 rows, far
  // more than two files of 4096 bytes can hold. Opening anew after each round checks that the kept
  // rows survive that as well.
  for (let round = 0; round < 3; round++) {
    for (let index = 0; index < 60; index++) {
      act('mail_search', 'ok');
      log.recordRequest(UNAUTHORIZED);
    }
    log = await reopen();
  }
  // The refused sending has made room, while the one that went through keeps both of its rows.
  assert.deepEqual(
    log.query({ tool: 'mail_send_draft' }).entries.map((entry) => entry.kind === 'action' && entry.outcome),
    ['started', 'ok'],
  );
  assert.equal(log.query({ tool: 'mail_flag' }).entries.length, 2);
  // With the second argument set, the two old rows of the sending take half of the four places,
  // though hundreds of rows are newer. The false stands for a request row, which is no action.
  for (const { entries } of [log.query({ limit: 4 }, true), await readAgentAuditLog(file, { limit: 4 }, true)]) {
    assert.deepEqual(
      entries.map((entry) => entry.kind === 'action' && entry.tool),
      ['mail_send_draft', 'mail_send_draft', 'mail_search', false],
    );
  }
  for (const one of [file, `${file}.1`]) assert.ok(statSync(one).size <= 4096);
});

test('a log that is deleted while something is under way opens again', async () => {
  const file = newFile();
  const log = await open(file);
  const id = log.begin(ACTOR, 'mail_archive', {});
  rmSync(file);
  // The start went away with the file, yet the log must not end up with an orphan outcome: both
  // rows are expected after the next opening.
  log.finish(id, 'ok');
  assert.deepEqual(
    (await open(file)).recent().map(({ outcome }) => outcome),
    ['started', 'ok'],
  );
});

test('refuses a folder that everybody may write in, and a link in its place', async () => {
  const file = newFile();
  const folder = join(file, '..');
  chmodSync(folder, 0o777);
  await assert.rejects(open(file), /world-writable/);
  // The refusal comes before anything is created.
  assert.equal(existsSync(file), false);
  // The folder is put right first, so that the next refusal can be due to the link alone.
  chmodSync(folder, 0o700);
  symlinkSync('/etc/hostname', file);
  // ELOOP is the system's error for a link where none may be followed.
  await assert.rejects(open(file), /ELOOP/);
});

test('once it can’t be written, nothing begins and the probe says why, while it can still be read', async () => {
  const file = newFile();
  const user = process.getuid!();
  const nobody = 65_534;
  // Root may write in spite of a file's mode, so chmod would prove nothing. The test steps down to
  // another user, after giving that one the folder while it still may.
  if (user === 0) {
    chownSync(join(file, '..'), nobody, nobody);
    process.seteuid!(nobody);
  }
  try {
    // The folder has to belong to who runs this.
    const log = user === 0 ? await asIf(nobody, () => open(file)) : await open(file);
    log.recordRequest(UNAUTHORIZED);
    // The time taken differs from run to run, so it is overwritten before the comparison.
    assert.deepEqual({ ...(await log.probeWrite()), elapsedMs: 0 }, { ok: true, elapsedMs: 0, error: null });
    chmodSync(file, 0o400);
    assert.match((await log.probeWrite()).error ?? '', /EACCES/);
    assert.throws(() => log.begin(ACTOR, 'mail_move', {}), /EACCES/);
    // The request from before can be read, and the failed begin has left no entry.
    assert.equal(log.query().entries.length, 1);
  } finally {
    // The real user never changed, so the way back to root is open; for anybody else this changes
    // nothing.
    process.seteuid!(user);
  }
});

/**
 * seteuid leaves the real user id as it was, and getuid tells that one, so the answer is replaced
 * while the work runs.
 */
async function asIf<Result>(user: number, work: () => Promise<Result>): Promise<Result> {
  const { getuid } = process;
  process.getuid = () => user;
  try {
    // Without the await, getuid would be restored before the work has finished.
    return await work();
  } finally {
    process.getuid = getuid;
  }
}

test('of a letter that was sent only its digest stays', async () => {
  const file = newFile();
  const log = await open(file);
  const id = log.begin(ACTOR, 'mail_send_draft', { draft_id: 'd1' });
  const sha256 = 'a'.repeat(64);
  const envelope = {
    from: 'ada@quay.example',
    to: ['bo@quay.example', 'cy@quay.example'],
    cc: ['di@quay.example'],
    bcc: [],
    subject: 'Offer',
    messageId: '<1@quay>',
    date: null,
    sizeBytes: 900,
    sha256,
    attachments: [{ name: 'offer.pdf', contentType: 'application/pdf', sizeBytes: 8, sha256 }],
  };
  // An envelope needs the id of an action that was begun.
  assert.throws(() => log.recordEnvelope('other', envelope), /no such action/);
  // A digest of the wrong form is refused; as find takes the first envelope below, a row written
  // here would show up there.
  assert.throws(() => log.recordEnvelope(id, { ...envelope, sha256: 'nope' }), /malformed/);
  log.recordEnvelope(id, envelope);
  const entry = log.query().entries.find(({ kind }) => kind === 'envelope');
  // Three recipients: two in to, one in cc and none in bcc. Their number is kept, not their
  // addresses.
  const digest = { messageId: '<1@quay>', sha256, sizeBytes: 900, recipients: 3 };
  assert.deepEqual(entry && 'envelope' in entry && entry.envelope, {
    ...digest,
    attachments: [{ sizeBytes: 8, sha256 }],
  });
  // Covers addresses, subject and file name in either case. The message id is kept and passes,
  // since it has no ".example".
  assert.doesNotMatch(readFileSync(file, 'utf8'), /quay\.example|offer/i);
});
