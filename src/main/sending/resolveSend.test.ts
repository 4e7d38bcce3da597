/*
 * Plays through what a user may decide about a letter whose fate is unknown: it arrived, or send
 * it again. `setUp` joins the resolution under test to a real token store and dialog serializer,
 * but to a made-up journal, engine and dialog. Sending again takes two steps: `confirm` asks and
 * gives a token, and `resolve` spends it. Between the two, tests change `engine` and `rows`, which
 * the fakes read afresh on each call. `resolved`, `prompts` and `settled` record what reached the
 * engine, the user and the letters.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { UnfiledSendRow } from '../../data/sendJournal.ts';
import type { ClientCommand } from '../../engine/commands.ts';
import type { EngineEvent, ResendPreview } from '../../engine/events.ts';
import type { SendConfirmPrompt } from '../../shared/sending/dialogText.ts';
import { createLetters } from '../letters/letters.ts';
import { ConfirmDialogSerializer } from './confirmDialogSerializer.ts';
import { sha256Hex } from './digests.ts';
import { IntentNonceStore } from './intentNonceStore.ts';
import { createSendResolution, NO_SAVED_COPY, type SendResolveDeps } from './resolveSend.ts';
import { SavedSendLedger } from './savedSendLedger.ts';

const DIGEST = 'd'.repeat(64);
const rowOf = (draftId: string, change: Partial<UnfiledSendRow> = {}): UnfiledSendRow => ({
  accountId: 'acc:a',
  draftId,
  messageIdHeader: `<${draftId}@x.example>`,
  submittedAt: '2030-01-07T12:00:00Z',
  phase: 'unconfirmed',
  ...change,
});

function setUp(overrides: Partial<SendResolveDeps> = {}) {
  // Two letters may be asked about, d and e; the other two are refused for their phase or for
  // being in flight.
  const rows = [rowOf('d'), rowOf('e'), rowOf('accepted', { phase: 'accepted' }), rowOf('leaving', { inFlight: true })];
  const preview: ResendPreview = {
    digest: DIGEST,
    message_id_header: '<d@x.example>',
    from: [],
    to: ['bo@x.example'],
    cc: [],
    bcc: ['cy@x.example'],
    subject: 'Boats',
  };
  // A string as `preview` makes the engine refuse the preview with that text; `refusal` does the
  // same for the command that settles the letter, and null lets it pass.
  const engine = { preview: preview as ResendPreview | string, refusal: null as string | null };
  const resolved: ClientCommand[] = [];
  const prompts: SendConfirmPrompt[] = [];
  const settled: string[] = [];
  let lastId = 0;
  const { confirmResend, resolve } = createSendResolution({
    gate: new IntentNonceStore(),
    letters: {
      ...createLetters({ windows: () => [], wasHandedOver: () => undefined }),
      // Has to follow the spread, since it replaces the real `end` by one that records the call.
      end: (accountId, draftId) => void settled.push(`${accountId} ${draftId}`),
    },
    serializer: new ConfirmDialogSerializer(),
    // Hands out the same array each time, so a row spliced out by a test is gone at the next read.
    readJournal: async () => ({ ok: true, rows, retainedAfterFiling: [], resendFailures: [] }),
    async confirm(prompt) {
      prompts.push(prompt);
      return true;
    },
    port: () => ({
      async sendCommand(command): Promise<EngineEvent> {
        const request_id = (command as { request_id: number }).request_id;
        const refuse = (error: string | null): EngineEvent => ({
          event: 'task_result',
          request_id,
          ok: error === null,
          error,
        });
        // Recorded before the answer, so an empty `resolved` proves that the engine was not even
        // asked to settle anything.
        if (command.command !== 'preview_send_submission') {
          resolved.push(command);
          return refuse(engine.refusal);
        }
        if (typeof engine.preview === 'string') return refuse(engine.preview);
        // The id follows the draft asked for, so that the one preview also fits letter e. An empty
        // id stays empty, for the case where it must not fit.
        const message_id_header = engine.preview.message_id_header && `<${command.draft_id}@x.example>`;
        return { event: 'resend_preview', request_id, preview: { ...engine.preview, message_id_header } };
      },
    }),
    nextRequestId: () => ++lastId,
    describeAccount: () => 'ann@x.example',
    ...overrides,
  });
  return {
    engine,
    preview,
    rows,
    resolved,
    prompts,
    settled,
    confirm: async (draftId = 'd') => {
      const answer = await confirmResend({ accountId: 'acc:a', draftId });
      return answer.ok ? answer.token : answer.reason;
    },
    resolve: (action: string, intent?: string, draftId = 'd') =>
      resolve({ accountId: 'acc:a', draftId, action, intent }),
  };
}

test('"It arrived" sends nothing and asks nobody', async () => {
  const { resolve, engine, resolved, prompts, settled } = setUp();
  assert.deepEqual(await resolve('delivered'), { ok: true });
  const command = { command: 'resolve_send_submission', request_id: 1, account_id: 'acc:a', draft_id: 'd' };
  // Request id 1 shows that no other command took a number first, such as one for a preview.
  assert.deepEqual([resolved, prompts, settled], [[{ ...command, action: 'delivered' }], [], ['acc:a d']]);
  engine.refusal = 'there is no such record';
  assert.deepEqual(await resolve('delivered'), { ok: false, error: 'there is no such record' });
  for (const action of ['', 'forget']) assert.match(JSON.stringify(await resolve(action)), /not understood/);
  // Still the one from the first call: neither the engine's refusal nor an unknown action settles
  // the letter.
  assert.equal(settled.length, 1);
});

test('"Send again" shows the copy that the engine has kept, and sends that one once', async () => {
  const { confirm, resolve, resolved, prompts, settled } = setUp();
  const token = await confirm();
  // The preview names no sender, so the From line has to come from `describeAccount`. The empty Cc
  // gets no line, but Bcc is shown.
  assert.deepEqual(prompts[0]!.detail.split('\n').slice(0, 6), [
    'From: ann@x.example',
    'To: bo@x.example',
    'Bcc: cy@x.example',
    'Subject: Boats',
    'Message-ID: <d@x.example>',
    'Handed to the mail server: 2030-01-07T12:00:00Z',
  ]);
  assert.deepEqual(await resolve('resend', token), { ok: true });
  assert.match(JSON.stringify(await resolve('resend', token)), /not accepted/);
  const intents = resolved.map((command) => (command as { intent?: string }).intent);
  // One intent, though `resolve` ran twice: the second use of the token never reached the engine.
  // The intent ties the token to the digest of the copy that was shown.
  assert.deepEqual([intents, settled], [[`${token};sha256=${DIGEST}`], ['acc:a d']]);
});

type Setup = ReturnType<typeof setUp>;
test.for<[name: string, change: (set: Setup) => void, error: RegExp]>([
  [
    'the copy was changed',
    ({ engine, preview }) => (engine.preview = { ...preview, digest: 'e'.repeat(64) }),
    /expired/,
  ],
  ['the copy is gone', ({ engine }) => (engine.preview = 'Check Sent and Drafts.'), /^Check Sent and Drafts\.$/],
  ['its fate became known', ({ rows }) => rows.splice(0, 1), /no longer waiting/],
])('nothing is sent again when %s after the yes, and the yes is used up', async ([, change, error]) => {
  const set = setUp();
  const token = await set.confirm();
  // Copied before the change, because `splice` alters the shared array itself.
  const rows = [...set.rows];
  change(set);
  const refused = await set.resolve('resend', token);
  assert.match(refused.ok ? '' : refused.error, error);
  // Everything is put back, so that the next refusal can only be due to the spent token and not to
  // the changed copy or journal.
  set.engine.preview = set.preview;
  set.rows.splice(0, set.rows.length, ...rows);
  assert.match(JSON.stringify(await set.resolve('resend', token)), /not accepted/);
  // A fresh yes for letter e is tried on d, the default draft of `resolve`, and does not count
  // there.
  assert.match(JSON.stringify(await set.resolve('resend', await set.confirm('e'))), /not accepted/);
  assert.deepEqual([set.resolved, set.settled], [[], []]);
});

// Rows without a draft id ask about d, since a default stands in for undefined; the empty one in
// the last row is passed on as it is. To reach nobody, `to` and `bcc` are both cleared, as `cc` is
// empty already.
test.for<[name: string, reason: string, change: (set: Setup) => void, draftId?: string]>([
  ['that the server has accepted', 'not_unconfirmed', () => {}, 'accepted'],
  ['that is still being sent', 'not_unconfirmed', () => {}, 'leaving'],
  ['without a copy', 'no_saved_copy', ({ engine }) => (engine.preview = ' ')],
  ['to nobody', 'no_saved_copy', ({ engine, preview }) => (engine.preview = { ...preview, to: [], bcc: [] })],
  ['of another id', 'no_saved_copy', ({ engine, preview }) => (engine.preview = { ...preview, message_id_header: '' })],
  [
    'with a digest that is none',
    'no_saved_copy',
    ({ engine, preview }) => (engine.preview = { ...preview, digest: 'D' }),
  ],
  ['without a name', 'bad_request', () => {}, ''],
])('nobody is asked about a letter %s', async ([, reason, change, draftId]) => {
  const set = setUp();
  change(set);
  // The prompts are checked too: the refusal has to come before the dialog, not after it.
  assert.deepEqual([await set.confirm(draftId), set.prompts], [reason, []]);
});

test('only a yes gives a token, and each failure says what it is', async () => {
  const reasonOf = (overrides: Partial<SendResolveDeps>) => setUp(overrides).confirm();
  assert.equal(await reasonOf({ confirm: async () => false }), 'user_cancelled');
  assert.equal(await reasonOf({ confirm: () => Promise.reject(new Error('no display')) }), 'dialog_failed');
  assert.equal(await reasonOf({ readJournal: () => Promise.reject(new Error('locked')) }), 'journal_unreadable');
  assert.equal(await reasonOf({ port: () => null }), 'no_saved_copy');
  const serializer = new ConfirmDialogSerializer();
  // This promise never settles and so keeps the serializer occupied; the next question is turned
  // away as busy instead of waiting.
  void serializer.tryRun(() => new Promise(() => {}));
  assert.equal(await reasonOf({ serializer }), 'busy');
  assert.match(NO_SAVED_COPY, /no saved copy/);
});

test('of what was handed to the engine only a letter with readable recipients is remembered', () => {
  const saved = new SavedSendLedger();
  const message = 'To: Bo <bo@x.example>\r\nSubject: Boats\r\n\r\nText';
  saved.remember('acc:a', 'd', message);
  const { digest, to } = saved.get('acc:a', 'd')!;
  // The digest covers the whole message, headers included, and a recipient is shown with the
  // address before the name.
  assert.deepEqual([digest, to], [sha256Hex(message), ['bo@x.example (Bo)']]);
  // Uses the same key on purpose: an unreadable message also removes the earlier copy, which would
  // otherwise stand for a letter that has since changed.
  saved.remember('acc:a', 'd', 'not a message');
  assert.deepEqual([saved.get('acc:a', 'd'), saved.size()], [null, 0]);
});
