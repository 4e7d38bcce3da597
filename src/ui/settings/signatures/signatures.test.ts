import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { MessageModel } from '../../../engine/mail.ts';
import { SETTINGS_DEFAULTS } from '../../../shared/settings/settingsFields.ts';
import { normalizeSignaturesMap, type SignaturesMap } from '../../../data/render/signatures.ts';
import { wireSummaryToUi } from '../../accountsHub/accountRecord.ts';
import { createSettingsStore } from '../../settingsStore.ts';
import { readSamplesHere, readSentSamples } from './sentSamples.ts';
import { readBackPhase, serverIdentityOf } from './serverSignature.ts';
import { createSignatureDrafts } from './signatureDrafts.ts';
import { DEFAULT_TARGET, SIGNATURE_HTML_LIMIT, signatureTargets, type SigTarget } from './signatureTargets.ts';

const identity = (email: string, more = {}) => ({
  address: { email, display_name: null },
  is_default: false,
  send_on_behalf: false,
  ...more,
});
const ADA = wireSummaryToUi({
  account_id: 'ada',
  email: 'ada@x.example',
  display_name: 'Ada',
  send_as_identities: [
    identity('boats@x.example'),
    identity('Ada@x.example', { is_default: true, signature_ref: 'A' }),
  ],
});
const BOB = wireSummaryToUi({ account_id: 'bob', email: 'bob@x.example', display_name: 'Bob' });
const ACCOUNT: SigTarget = { kind: 'account', accountId: 'ada' };

/**
 * `state` plays the disk: it is changed in place, so a test can read it after a save. With a
 * `refusal` each write fails and the signatures stay as they were.
 */
function draftsOver(refusal?: Error) {
  const state: { signatures: SignaturesMap; writes: number } = { signatures: SETTINGS_DEFAULTS.signatures, writes: 0 };
  const settings = createSettingsStore(() => ({
    getAll: async () => ({ ...SETTINGS_DEFAULTS, signatures: state.signatures }),
    async set({ signatures }) {
      // Counted before the refusal, so `writes` is the number of attempts, not of successes.
      state.writes++;
      if (refusal) throw refusal;
      // Normalizing also drops an account whose signature is empty; the check for an empty
      // `accounts` below depends on it.
      state.signatures = normalizeSignaturesMap(signatures);
      return { ...SETTINGS_DEFAULTS, signatures: state.signatures };
    },
  }));
  return { state, drafts: createSignatureDrafts(settings) };
}

test('a signature is stored as it is safe, and the editor then holds what is stored', async () => {
  const { state, drafts } = draftsOver();
  drafts.type(DEFAULT_TARGET, '<p>All</p>');
  drafts.type(ACCOUNT, '<p onclick="x()">Ada</p><script>x()</script>');
  // Both saves are asked for before either has finished. `save` chains them, so the second is
  // added to the map that the first has stored, and the check finds both.
  await Promise.all([drafts.save(DEFAULT_TARGET), drafts.save(ACCOUNT)]);
  assert.deepEqual(
    [state.signatures.default, state.signatures.accounts],
    [{ html: '<p>All</p>', text: 'All' }, { ada: { html: '<p>Ada</p>', text: 'Ada' } }],
  );
  // The stored text differs from the typed one, so the draft takes the stored text and its version
  // goes from 0 to 1, which tells the editor to begin anew.
  const { html, isDirty, phase } = drafts.draftAt(ACCOUNT);
  assert.deepEqual([html, isDirty, phase], ['<p>Ada</p>', false, 'saved']);
  // A paragraph without words shows nothing, so it is saved as the empty signature. Reading
  // nothing back then counts as success, where for any other text it would be an error.
  drafts.type(ACCOUNT, '<p></p>');
  await drafts.save(ACCOUNT);
  assert.deepEqual(state.signatures.accounts, {});
  assert.equal(drafts.draftAt(ACCOUNT).phase, 'saved');
});

test('one that is too large, or that nobody stored, stays in the editor as it was written', async () => {
  const { state, drafts } = draftsOver();
  // The first is refused for its length as typed. The second has half the limit in `<` signs plus
  // 7 characters of markup, so it passes that check; escaped as `&lt;`, each sign takes four
  // characters, which makes about twice the limit.
  const tooLarge = [
    `<p>Ada</p><img src="data:image/png;base64,${'A'.repeat(1_000_000)}">`,
    // It grows when it is made safe.
    `<p>${'<'.repeat(SIGNATURE_HTML_LIMIT / 2)}</p>`,
  ];
  for (const html of tooLarge) {
    drafts.type(ACCOUNT, html);
    await drafts.save(ACCOUNT);
    assert.deepEqual([drafts.draftAt(ACCOUNT).html === html, drafts.draftAt(ACCOUNT).phase], [true, 'too_large']);
  }
  // Both were turned away before the settings were asked to write anything.
  assert.equal(state.writes, 0);

  const { drafts: refused } = draftsOver(new Error('disk full'));
  refused.type(ACCOUNT, '<p>Ada</p>');
  await refused.save(ACCOUNT);
  // The draft stays dirty, so another `save` would try again. Version 0 means that the editor
  // keeps its text and cursor.
  assert.deepEqual(refused.draftAt(ACCOUNT), { html: '<p>Ada</p>', isDirty: true, phase: 'error', version: 0 });
});

test('words that are typed during a save are neither lost nor called saved', async () => {
  const { drafts } = draftsOver();
  drafts.type(ACCOUNT, '<p>Ada</p>');
  // `save` takes its copy of the text at once, before the next line types more. When the write
  // ends, the draft no longer equals that copy, so it stays dirty and only its phase goes back
  // from `saving` to `idle`.
  const saving = drafts.save(ACCOUNT);
  drafts.type(ACCOUNT, '<p>Ada L</p>');
  await saving;
  assert.deepEqual(drafts.draftAt(ACCOUNT), { html: '<p>Ada L</p>', isDirty: true, phase: 'idle', version: 0 });
});

test('each sender can have a signature; an account’s only address is the account', () => {
  const labels = (signatures: SignaturesMap) =>
    signatureTargets([ADA, BOB], signatures).map(({ label }) => label.trim());
  // Ada has two identities, so both are listed below the account. Bob's single identity is his
  // email, so only the account is shown.
  const all = ['All mailboxes', 'Ada', 'boats@x.example', 'Ada@x.example', 'Bob'];
  assert.deepEqual(labels(SETTINGS_DEFAULTS.signatures), all);
  // A signature already stored for Bob's address brings its row back; otherwise nobody could see
  // or change it here.
  const own = normalizeSignaturesMap({ identities: { 'bob@x.example': 'Bob' } });
  assert.deepEqual(labels(own), [...all, 'bob@x.example']);
});

test('the server copy belongs to an address, and is confirmed only by a new answer', () => {
  // In order: the default identity for an account; a match that ignores case and spaces but
  // returns the provider's spelling; the email when there are no identities; null when there is no
  // address. The comparison is strict, so a missing `signatureRef` must be left out, not set to
  // undefined.
  assert.deepEqual(
    [
      serverIdentityOf(ADA, ACCOUNT),
      serverIdentityOf(ADA, { kind: 'identity', accountId: 'ada', address: ' BOATS@x.example' }),
      serverIdentityOf({ ...BOB, sendAsIdentities: [] }, { kind: 'account', accountId: 'bob' }),
      serverIdentityOf({ ...BOB, sendAsIdentities: [], email: '' }, { kind: 'account', accountId: 'bob' }),
    ],
    [
      { address: 'Ada@x.example', signatureRef: 'A' },
      { address: 'boats@x.example' },
      { address: 'bob@x.example' },
      null,
    ],
  );
  // Undefined counts as no signature. Clearing `old` is therefore confirmed by an answer without
  // one, while the last row has the same nothing before and after and stays unverified.
  const cases: [sent: string, before: string | undefined, after: string | undefined, phase: string][] = [
    ['new', undefined, 'new', 'ok'],
    ['', 'old', undefined, 'ok'],
    ['new', 'old', 'other', 'mismatch'],
    ['new', 'old', 'old', 'unverified'],
    ['new', undefined, undefined, 'unverified'],
  ];
  for (const [sent, before, after, phase] of cases) assert.equal(readBackPhase(sent, before, after), phase);
});

test('only what the user has sent is looked through', async () => {
  // The text defaults to the id, so results can be told apart. An explicit null is kept, since a
  // default replaces only undefined.
  const message = (id: string, from: string, labels: string[], text: string | null = id) =>
    ({
      message_id: id,
      from: { email: from },
      labels,
      body_html: null,
      body_text: text,
      message_id_header: id,
    }) as MessageModel;
  const read = (messages: MessageModel[]) =>
    readSamplesHere(
      {
        listThreads: async () =>
          [{ thread_id: 't' }] as Awaited<ReturnType<Parameters<typeof readSamplesHere>[0]['listThreads']>>,
        getThreadMessages: async () => messages,
      },
      ADA,
      25,
    );
  // The two `sent` messages share an id and give one sample, from the first; their senders differ
  // only in case. `forged` has Ada's address but lacks the sent label, and `answer` has the label
  // but another sender.
  const samples = await read([
    message('sent', 'ADA@x.example', ['sent']),
    message('sent', 'ada@x.example', ['sent']),
    message('forged', 'ada@x.example', ['inbox']),
    message('answer', 'bob@x.example', ['sent']),
  ]);
  assert.deepEqual(samples, [{ html: null, text: 'sent', fromAddress: 'ADA@x.example' }]);
  // A message with neither HTML nor text leads to a refusal, not to an empty list that would look
  // like an answer.
  await assert.rejects(read([message('unread', 'ada@x.example', ['sent'], null)]), /not on this computer yet/);
});

test('of a mailbox in the cloud, the user’s letters are read in its conversations', async () => {
  const cloudAccount = wireSummaryToUi({
    account_id: 'platform:7',
    email: 'ada@x.example',
    display_name: null,
    source: 'platform',
  });
  // These messages carry no labels, so only sender, recipient and conversation can tell whose
  // letter it is.
  const message = (id: string, from: string, to: string) =>
    ({ message_id: id, from: { email: from }, to: [{ email: to }], body_html: null, body_text: id }) as MessageModel;
  const own = message('own', 'Ada@x.example', 'bob@x.example');
  // Both go to Ada; the second also names her as its sender, and differs from `own` in its
  // recipient.
  const [answer, forged] = ['bob@x.example', 'ada@x.example'].map((from) => message(from, from, 'ada@x.example'));
  const read = (pages: object[], conversations: Record<string, MessageModel[]>) => {
    const cloud = {
      // The offset is used as an index into `pages`: `nextOffset: 1` leads to the second entry. A
      // page without headers gets an empty list.
      platformListThreads: async ({ offset = 0 }: { offset?: number }) => ({ headers: [], ...pages[offset] }),
      platformGetThreadMessages: async ({ threadId }: { threadId: string }) => conversations[threadId] ?? [],
    };
    return readSentSamples(cloud as unknown as Parameters<typeof readSentSamples>[0], cloudAccount, 25);
  };
  const row = (thread_id: string, message_count = 2) => ({ thread_id, message_count });
  // The first page may hold nothing but another mailbox's mail.
  const pages = [{ nextOffset: 1 }, { headers: [row('a'), row('lonely', 1)] }];
  assert.deepEqual(await read(pages, { a: [answer!, own, forged!], lonely: [own] }), [
    { html: null, text: 'own', fromAddress: 'Ada@x.example' },
  ]);
  // The row for `lost` counts two messages but its conversation comes back empty. The whole read
  // is then refused, although `a` holds a usable letter.
  const withLost = [{ headers: [row('a'), row('lost')] }];
  await assert.rejects(read(withLost, { a: [answer!, own] }), /can’t be read at the moment/);
  await assert.rejects(read([{ unavailable: true }], {}), /can’t be read at the moment/);
  // Everything could be read here, but nothing was written by the user, so the reason given is a
  // different one.
  await assert.rejects(read([{ headers: [row('a')] }], { a: [answer!] }), /only within conversations/);
});
