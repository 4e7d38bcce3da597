/** Letters that wait, while other devices work on the same mailbox and profiles are brought back from copies. */
import assert from 'node:assert/strict';
import { createHash, randomUUID } from 'node:crypto';
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import type { EventOf } from '../../src/engine/events.ts';
import { letterCause } from '../../src/engine/failures.ts';
import type { MailTaskWire } from '../../src/engine/tasks.ts';
import { startCommandRelay } from '../../tools/commandRelay.ts';
import { MailTrial, OFFLINE, type Ways } from '../../tools/mailTrial.ts';
import { startOutgoingServer, type OutgoingServer } from '../../tools/outgoingServer.ts';
import { until } from '../../tools/until.ts';

const HOUR_MS = 3_600_000;
const trial = new MailTrial();
let outgoing: OutgoingServer;
/**
 * Kept outside the tests because those that restart the engine pass it again, or spread it and
 * replace only the IMAP port.
 */
let ways: Ways;

// The outgoing server comes first, since its port has to be known before the engine is begun with
// it. Each test gets a server of its own, as several compare the whole of `taken`.
beforeEach(async () => {
  outgoing = await startOutgoingServer(trial.server);
  ways = { smtp: { port: outgoing.port, security: 'tls' } };
  await trial.begin(ways);
  await trial.look();
});
afterEach(() => outgoing.close());

/**
 * The default id begins with what `draftStamp('letter')` yields, so a search by stamp takes the
 * message for a version of that draft; another id hides it from that search. `inDrafts` cuts at
 * the first blank line, so a body must not hold one.
 */
const text = (body: string, id = '<tavren-draft-id.letter@localhost>') =>
  `From: Alice <alice@localhost>\r\nTo: bob@two.test\r\nSubject: letter\r\nMessage-ID: ${id}\r\n\r\n${body}\r\n`;
const LETTER = text('As confirmed');
const save = (rfc822 = LETTER): MailTaskWire => ({ op: 'save_draft', draft_id: 'letter', rfc822 });
/**
 * A new UUID makes every call an intent of its own, while the digest is that of LETTER whatever
 * was saved last.
 */
const intent = () => `${randomUUID()};sha256=${createHash('sha256').update(LETTER).digest('hex')}`;

async function schedule(sendAtMs = Date.now() + HOUR_MS): Promise<void> {
  const answer = await trial.engine.ask({
    command: 'schedule_send',
    account_id: trial.accountId,
    draft_id: 'letter',
    rfc822: LETTER,
    intent: intent(),
    send_at_ms: sendAtMs,
    confirm_expires_ms: sendAtMs + 4 * HOUR_MS,
    subject: 'letter',
    recipients: ['bob@two.test'],
  });
  // A refusal must fail here: with no job in the list, `outcome` would report the letter as sent.
  assert.equal((answer as EventOf<'task_result'>).error, null);
}

/** As the outbox tries again. */
async function trySend(): Promise<string> {
  // The save goes first and can refuse; then nothing is sent and its cause is the result.
  const saved = await trial.run({ ...save(), unless_touched: true } as MailTaskWire);
  if (!saved.ok) return letterCause(saved.error) ?? saved.error!;
  const sent = await trial.run({ op: 'send_draft', draft_id: 'letter', intent: intent() });
  return sent.error ?? 'sent';
}

/** What became of the letter on the schedule. */
async function outcome(): Promise<string> {
  // Empty means not settled yet and keeps `until` asking. A job that is no longer listed counts as
  // sent, so tests look at `outgoing.taken` as well.
  let found = '';
  await until('it is settled', async () => {
    const { sends } = (await trial.engine.ask({ command: 'list_scheduled_sends' })) as EventOf<'scheduled_sends'>;
    const [job] = sends;
    found = job ? (job.state === 'not_sent' ? (letterCause(job.error) ?? job.error!) : '') : 'sent';
    return found;
  });
  return found;
}

const inDrafts = () =>
  trial.inMailbox('Drafts', async () => {
    // A fetch that fails counts as an empty folder. The bodies come back sorted, so expected lists
    // have to be in that order too.
    const rows = await trial.imap.fetchAll('1:*', { source: true }).catch(() => []);
    // One that goes in this moment has no text.
    return rows.flatMap(({ source }) => source?.toString().split('\r\n\r\n')[1]?.trim() ?? []).sort();
  });
/** Before the engine has the server's answer, it can't know that the draft was ever there. */
const uploaded = (body = 'As confirmed') =>
  trial.engine.afterRests('it is in Drafts', async () => (await inDrafts()).join() === body && trial.knowsUploads());

const remove = () => trial.inMailbox('Drafts', () => trial.imap.messageDelete('1:*'));
const OURS = 'As confirmed';
/**
 * `fate` is what `outcome` reports, and `drafts` the bodies that must end up in the folder. After
 * "touched" our own text is expected there, even where the deed had deleted it.
 */
const deeds: { name: string; act(): Promise<unknown>; fate: string; drafts: string[] }[] = [
  { name: 'nothing', act: async () => {}, fate: 'sent', drafts: [] },
  { name: 'deleted', act: remove, fate: 'touched', drafts: [OURS] },
  {
    name: 'reworded under its own id',
    // The new wording is appended as number 2 before number 1, the engine's copy, is deleted. It
    // carries the same stamp, but the known UID is gone.
    act: async () => {
      await trial.imap.append('Drafts', text('Reworded'), ['\\Draft']);
      await trial.inMailbox('Drafts', () => trial.imap.messageDelete('1'));
    },
    fate: 'touched',
    drafts: [OURS, 'Reworded'],
  },
  {
    name: 'sent, under another id',
    // The copy in Sent lacks the draft's stamp, so the absence from Drafts is the sign that
    // remains.
    act: async () => {
      await trial.imap.append('Sent', text(OURS, '<phone@localhost>'), ['\\Seen']);
      await remove();
    },
    fate: 'touched',
    drafts: [OURS],
  },
  {
    name: 'moved away and back',
    // Each move gives the message a new UID. If it was 1 in Drafts, it returns as 2 or higher, and
    // `findAsLeft` misses the known one although the text is the same.
    act: async () => {
      await trial.moveElsewhere('letter', 'Drafts', 'Archive');
      await trial.moveElsewhere('letter', 'Archive', 'Drafts');
    },
    fate: 'touched',
    drafts: [OURS],
  },
  {
    name: 'in a folder that was numbered anew',
    // A folder created anew under the old name has another UIDVALIDITY, which turns the known UIDs
    // into 0 in `findAsLeft`. The digest then decides, so exactly the bytes of LETTER must be
    // appended.
    act: async () => {
      await trial.imap.mailboxClose();
      await trial.imap.mailboxDelete('Drafts');
      await trial.imap.mailboxCreate('Drafts');
      await trial.imap.append('Drafts', LETTER, ['\\Draft', '\\Seen']);
    },
    fate: 'sent',
    drafts: [],
  },
];

test.for(deeds)('on another device: $name', async ({ act, fate, drafts }) => {
  await schedule();
  await uploaded();
  await act();
  await trial.engine.pass(HOUR_MS);
  assert.deepEqual([await outcome(), outgoing.taken.length], [fate, fate === 'sent' ? 1 : 0]);
  await trial.engine.afterRests('its text is in Drafts', async () => isSame(await inDrafts(), drafts));
});

const isSame = (one: string[], other: string[]) => one.join() === other.join();

test('a draft that was taken away before its latest version went up holds the letter back, also after a crash', async () => {
  await trial.run(save(text('An early version')));
  await uploaded('An early version');
  await trial.start(OFFLINE);
  await trial.run(save());
  assert.match(await trySend(), /^pre_transport: offline: /);
  // The server loses the early version while the later one exists only here. On its upload
  // `putDraft` finds the known UID missing and tells `onBegin` so.
  await remove();
  await trial.start(ways);
  await uploaded();
  // Killed right after the upload, the engine has to know from its files that the earlier version
  // was taken away.
  await trial.engine.stop('SIGKILL');
  await trial.start(ways);
  assert.equal(await trySend(), 'touched');
  // Whoever has seen it in Drafts and sends it anew wants it to leave.
  await trial.run(save());
  assert.equal((await trial.run({ op: 'send_draft', draft_id: 'letter', intent: intent() })).error, null);
  assert.equal(outgoing.taken.length, 1);
});

test('a letter in the outbox that was never a draft leaves', async () => {
  assert.deepEqual([await trySend(), outgoing.taken], ['sent', ['letter']]);
});

test('a letter in the outbox stays there once its draft is known to be gone', async () => {
  await trial.run(save());
  await uploaded();
  await remove();
  await trial.look();
  // The engine must have noticed the deletion before the try, unlike in the tests where it finds
  // out while sending.
  await until('it is known', () => trial.inStore('letter') === '');
  assert.deepEqual([await trySend(), outgoing.taken], ['touched', []]);
  await uploaded();
  assert.equal(trial.inStore('letter'), '["drafts"]');
});

test('what has left does not leave again from files that were copied before', async () => {
  const copy = mkdtempSync(join(tmpdir(), 'copied-profile-'));
  await schedule(Date.now() + HOUR_MS);
  // Stopped first, so that the files don't change while they are copied. The copy still holds the
  // letter as scheduled.
  await trial.engine.stop();
  cpSync(trial.folder, copy, { recursive: true });
  await trial.start(ways);
  await trial.engine.pass(HOUR_MS);
  assert.equal(await outcome(), 'sent');
  // The restored files know nothing of the sending, so the copy in Sent has to be there before
  // they come back.
  await until('it is filed', async () => (await trial.onServer('letter'))['Sent']);
  await trial.engine.stop();
  rmSync(trial.folder, { recursive: true });
  cpSync(copy, trial.folder, { recursive: true });
  rmSync(copy, { recursive: true });

  await trial.start(ways);
  await trial.engine.pass(HOUR_MS);
  assert.match(await outcome(), /lies in Sent already/);
  assert.deepEqual([await trySend(), outgoing.taken.length], ['sent_before', 1]);
});

test('a letter waits a while for a server that does not say what became of its draft, and not for ever', async () => {
  await schedule();
  await uploaded();
  // Only IMAP is cut off; SMTP still works, so what holds the letter back is the open question
  // about its draft.
  await trial.start({ ...ways, imap: { port: 1 } });
  await trial.engine.pass(HOUR_MS);
  await trial.engine.pass(60_000);
  assert.equal(outgoing.taken.length, 0);
  await trial.engine.afterRests('it leaves', () => outgoing.taken.length > 0);
});

const writeOn = () => trial.run(save(text('Written on')));
/**
 * `isDue` takes the letter through the schedule; without it, a save with `unless_touched` starts
 * the look. Where `taken` is left out, nothing may leave.
 */
const changesHere: { name: string; isDue?: true; act(): Promise<unknown>; drafts: string[]; taken?: string[] }[] = [
  { name: 'written on', act: writeOn, drafts: ['Written on'] },
  { name: 'thrown away', act: () => trial.run({ op: 'discard_draft', draft_id: 'letter' }), drafts: [] },
  {
    name: 'sent',
    act: () => trial.run({ op: 'send_draft', draft_id: 'letter', intent: intent() }),
    drafts: [],
    taken: ['letter'],
  },
  {
    name: 'taken off the schedule and written on',
    isDue: true,
    async act() {
      const letter = { account_id: trial.accountId, draft_id: 'letter' };
      await trial.engine.ask({ command: 'cancel_scheduled_send', ...letter });
      await writeOn();
    },
    drafts: ['Written on'],
  },
];

test.for(changesHere)('$name here while the server looks for it', async ({ isDue, act, drafts, taken = [] }) => {
  const relay = await startCommandRelay(trial.server);
  await trial.start({ ...ways, imap: { port: relay.port } });
  await (isDue ? schedule() : trial.run(save()));
  await uploaded();
  const answer = Promise.withResolvers<void>();
  const asked = Promise.withResolvers<void>();
  // The matching command is the one `findAsLeft` sends through `latestMessages`. Its answer is
  // held until `answer` resolves, and later looks pass at once because the promise stays resolved.
  relay.decide = (command) => {
    // Only a look for a letter reads the latest there.
    if (!/^FETCH 1:\* .*ENVELOPE/.test(command)) return undefined;
    asked.resolve();
    return { comesAfter: answer.promise };
  };
  // Not awaited here: the look can't end before `answer` resolves, which happens after the deed.
  const look = isDue ? trial.engine.pass(HOUR_MS) : trial.run({ ...save(), unless_touched: true } as MailTaskWire);
  await asked.promise;
  await act();
  answer.resolve();
  await look;
  await trial.engine.pass(HOUR_MS);
  await trial.engine.afterRests('it is as the user left it', async () => isSame(await inDrafts(), drafts));
  // More time passes once the folder is right, so that a late retry or upload would show in the
  // final comparison.
  await trial.engine.pass(HOUR_MS);
  await trial.look();
  assert.deepEqual([await inDrafts(), outgoing.taken], [drafts, taken]);
  await relay.close();
});
