/*
 * Runs the mail store against a small fake engine port and checks both what the caller is told and
 * which commands went out, in which order. setUp builds the pair: each command is recorded first
 * and then answered from a table that the test fills in, with success where the table is silent.
 * Many checks are tables of rows walked by one loop, so a new case is often just a new row. The
 * draft test is one long story instead: its steps depend on the flags and saves before them, so
 * their order matters.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'vitest';
import type { FolderTreeNode } from '../../data/threadLists.ts';
import type { ClientCommand, OutOfOffice } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { AGENT_REFUSALS } from '../../engine/failures.ts';
import { STILL_ON_ITS_WAY } from '../../engine/notices.ts';
import type { MailTaskWire } from '../../engine/tasks.ts';
import type { SendAnswer } from '../../shared/sending/sendOutcome.ts';
import type { ToolAnswer, ToolArguments } from '../auth/toolRequest.ts';
import { EngineMailImapStore, type EngineMailImapStoreOptions, resolveScopedAccountId } from './engineStore.ts';
import type { MailImapStore } from './mailTool.ts';

/**
 * The engine's plain yes. Changes hand both of its fields on, which is why a successful one reads
 * { ok: true, error: null } and not just { ok: true }.
 */
const DONE = { event: 'task_result', ok: true, error: null };
/**
 * Answers by command name. A plain object is given each time; a function gets the number of
 * earlier commands of the same name, so that one command can be answered differently as it is
 * repeated.
 */
type Answers = { [Name in ClientCommand['command']]?: object | ((nth: number) => object) };

/** An engine that does every task, and all else as the test says. An error stands for no answer. */
function setUp(answers: Answers = {}, options: EngineMailImapStoreOptions = {}) {
  const heard: (ClientCommand & { task?: MailTaskWire })[] = [];
  const port = {
    async sendCommand(command: ClientCommand) {
      // Counted before the command is pushed, so the first of its name gets 0 and the third gets
      // 2.
      const nth = heard.filter((one) => one.command === command.command).length;
      heard.push(command);
      const given = answers[command.command] ?? DONE;
      const answer = typeof given === 'function' ? (given as (nth: number) => object)(nth) : given;
      // Thrown inside an async method, so the store sees a rejected promise and not an answer.
      if (answer instanceof Error) throw answer;
      return answer as EngineEvent;
    },
  };
  let lastId = 0;
  const store = new EngineMailImapStore(port, () => ++lastId, undefined, options);
  /** Without what is the same in all of them. */
  const sent = () =>
    heard.map(({ command, task, ...fields }) => ({ command, ...(task ?? { ...fields, request_id: undefined }) }));
  // For a task, sent gives the command's name and the fields of the task on one level, without
  // account and request number. heard still has the whole commands.
  return { store, heard, sent };
}

/**
 * Rows for the order of search. ' acc:a ' wins over the id beside it and is trimmed; a blank
 * account is passed over, and 'platform:9::msg:42' is cut at '::' to give 'platform:9'. In '::1'
 * nothing stands before the '::', so the draft id is looked at next. 'm1' has no '::' and names
 * nobody.
 */
const scopes: [args: ToolArguments, accountId: string | undefined][] = [
  [{ account_id: ' acc:a ', message_id: 'acc:b::1' }, 'acc:a'],
  [{ account_id: ' ', thread_id: 'platform:9::msg:42' }, 'platform:9'],
  [{ message_id: '::1', draft_id: 'acc:a::d' }, 'acc:a'],
  [{ message_id: 'm1' }, undefined],
];
test('a call names its account, or its mail does', () => {
  for (const [args, accountId] of scopes) assert.equal(resolveScopedAccountId(args), accountId);
});

/**
 * The store's listAccounts takes no arguments and its quarantine takes several, so neither fits a
 * loop that calls store[name] with one argument object.
 */
type Change = Exclude<keyof MailImapStore, 'listAccounts' | 'quarantine'>;
/**
 * The rows show what wins when arguments disagree or are left out: unread beats read, so { unread:
 * false, read: false } marks as read. With no arguments markRead marks as read, setFlag takes the
 * star away and setLabel adds.
 */
const changes: [name: Change, args: ToolArguments, task: object][] = [
  ['markRead', {}, { op: 'set_unread', unread: false }],
  ['markRead', { read: false }, { op: 'set_unread', unread: true }],
  ['markRead', { unread: false, read: false }, { op: 'set_unread', unread: false }],
  ['setFlag', { flagged: true }, { op: 'set_starred', starred: true }],
  ['setFlag', {}, { op: 'set_starred', starred: false }],
  ['archive', {}, { op: 'archive' }],
  ['move', { to: { custom: 'Work' } }, { op: 'move', to: { custom: 'Work' } }],
  ['setLabel', { label: 'x' }, { op: 'add_label', label: 'x' }],
  ['setLabel', { label: 'x', action: 'remove' }, { op: 'remove_label', label: 'x' }],
];
test('each change is one task for the engine, which knows that an agent wants it', async () => {
  for (const [name, args, task] of changes) {
    const { store, sent } = setUp({}, { automated: true });
    assert.deepEqual(await store[name]({ account_id: 'a', message_id: 'm1', ...args }), { ok: true, error: null });
    assert.deepEqual(sent(), [{ command: 'execute_automated_task', message_id: 'm1', ...task }]);
    // 'm1' names no account and none is given, so the call has to end before the engine is asked.
    const nobody = setUp();
    assert.deepEqual(await nobody.store[name]({ message_id: 'm1', ...args }), { error: 'account_id required' });
    assert.deepEqual(nobody.heard, []);
  }
});

test('folders are made, named and taken away, and an engine that is gone is a failure', async () => {
  // Without the automated option the tasks go out as execute_task, unlike in the test above.
  const { store, sent } = setUp();
  await store.createFolder({ account_id: 'a', folder_name: 'New', parent_folder: 'Work' });
  await store.createFolder({ account_id: 'a', name: 'Top' });
  await store.renameFolder({ account_id: 'a', key: 'Work', name: 'Job' });
  await store.deleteFolder({ account_id: 'a', key: 'Job' });
  assert.deepEqual(sent(), [
    { command: 'execute_task', op: 'create_folder', name: 'New', parent: 'Work' },
    { command: 'execute_task', op: 'create_folder', name: 'Top' },
    { command: 'execute_task', op: 'rename_folder', key: 'Work', new_name: 'Job' },
    { command: 'execute_task', op: 'delete_folder', key: 'Job' },
  ]);
  // Folder changes turn a rejected command into an answer. Changes to messages let the rejection
  // through, so this case would not fit in their table.
  const gone = setUp({ execute_task: new Error('no engine') }).store;
  assert.deepEqual(await gone.deleteFolder({ account_id: 'a', key: 'Job' }), { ok: false, error: 'no engine' });
});

/**
 * Each row pairs a call with the engine's answer and what the store must make of it. An error
 * event is reported by its name, a refused task_result by its own words. Empty headers and a null
 * message are real answers, so those two rows expect no error.
 */
const reads: [call: (store: EngineMailImapStore) => Promise<ToolAnswer>, answer: object, read: ToolAnswer][] = [
  [(store) => store.listThreads({ account_id: 'a' }), { event: 'thread_headers', headers: [] }, { threads: [] }],
  [
    (store) => store.searchMessages({ account_id: 'a', query: 'x' }),
    { event: 'error' },
    { threads: [], error: 'unexpected engine response: error' },
  ],
  [
    (store) => store.getThread({ thread_id: 't' }),
    { event: 'task_result', ok: false, error: 'offline: no line' },
    { messages: [], error: 'offline: no line' },
  ],
  [(store) => store.getMessage({ message_id: 'm' }), { event: 'message_result', message: null }, { message: null }],
  [(store) => store.listAccounts(), { event: 'error' }, { accounts: [], error: 'unexpected engine response: error' }],
];
test('what could not be read is never an empty answer', async () => {
  for (const [call, answer, read] of reads) {
    // The same answer is put under all five reading commands, so a row need not say which of them
    // its call sends.
    const answers = Object.fromEntries(
      ['list_threads', 'search', 'fetch_thread', 'fetch_message', 'list_accounts'].map((name) => [name, answer]),
    );
    assert.deepEqual(await call(setUp(answers).store), read);
  }
});

// ------------------------------------------------------------------------------------------ settings

const WISH: OutOfOffice = { enabled: true, external_audience: 'none', internal_html: 'Away' };
/**
 * The store goes by the event's name alone, so this serves as the yes to any patch.
 */
const KEPT = { event: 'settings', account_id: 'a', summary: '' };
/**
 * kept lists the patches expected at set_settings, in order. Two for one wish show a step taken
 * back: rules_scope_granted goes out as true, list_rules is refused, and false follows.
 */
const settings: [name: string, args: ToolArguments, answers: Answers, answer: ToolAnswer, kept: object[]][] = [
  ['a level is kept', { autonomy_level: 'observe' }, {}, { ok: true }, [{ autonomy_level: 'observe' }]],
  [
    'an unknown level is none',
    { autonomy_level: 'all', rules_scope_granted: true },
    {},
    { ok: false, error: 'autonomy_level must be one of observe, propose, confirm, auto — nothing was saved' },
    [],
  ],
  [
    'what nothing acts on is refused',
    { auto_archive: false, autonomy_level: 'observe' },
    {},
    {
      ok: false,
      error: 'auto_archive is not supported yet — nothing in Tavren Mail acts on it, so it was not saved',
    },
    [],
  ],
  [
    'a setting that nobody knows is not called saved',
    { theme: 'dark' },
    {},
    {
      ok: false,
      error:
        'name at least one of signature_html, autonomy_level, rules_scope_granted, out_of_office — nothing was saved',
    },
    [],
  ],
  ['a reply is on once the mailbox says so', { out_of_office: WISH }, {}, { ok: true }, [{ out_of_office: WISH }]],
  [
    'a refused reply leaves the settings as the mailbox is, and all else undone',
    { out_of_office: WISH, autonomy_level: 'auto' },
    {
      apply_out_of_office: { event: 'task_result', ok: false, error: 'unsupported' },
      get_out_of_office: { event: 'task_result', ok: false, error: 'unsupported' },
    },
    { ok: false, error: 'unsupported' },
    [{ out_of_office: WISH }, { out_of_office: { enabled: false, external_audience: 'none' } }],
  ],
  [
    'rules are allowed by the provider alone',
    { rules_scope_granted: true },
    { list_rules: { event: 'task_result', ok: false, error: 'refused: re-consent for this account to enable it' } },
    { ok: false, error: 'the provider has not permitted this yet; the user can allow it in Settings › Rules' },
    [{ rules_scope_granted: true }, { rules_scope_granted: false }],
  ],
  [
    'a signature that cannot be kept is a failure, which names what was done before',
    { signature_html: 'Bob', autonomy_level: 'observe' },
    {},
    { ok: false, error: 'the signature was not saved as it was given (already saved: autonomy_level)' },
    [{ autonomy_level: 'observe' }],
  ],
];
// Each row becomes a test of its own, so a failing one is reported by name and the others still
// run.
for (const [name, args, answers, answer, kept] of settings) {
  test(name, async () => {
    const read = { event: 'out_of_office', out_of_office: WISH };
    // Answers 'Ada' whatever it is given, so 'Bob' comes back different and has to be reported as
    // not saved.
    const saveSignature = () => ({ html: 'Ada', text: 'Ada' });
    // The row's answers are spread last and win over the two defaults, which accept any patch and
    // read the reply back as it was wished.
    const { store, heard } = setUp({ set_settings: KEPT, get_out_of_office: read, ...answers }, { saveSignature });
    // get_settings has no entry here and gets the plain yes, which is no settings event. Saving
    // still succeeds then, so only ok and error are compared.
    const { ok, error } = await store.setSettings({ account_id: 'a', ...args });
    assert.deepEqual({ ok, ...(error !== undefined && { error }) }, answer);
    const patches = heard.flatMap((command) => (command.command === 'set_settings' ? command.patch : []));
    // The last word of the mailbox on its reply is kept too.
    assert.deepEqual(patches.slice(0, kept.length), kept);
  });
}

test('the signature that letters get is the one that is read and set', async () => {
  // Holds the kept signature: saveSignature writes it and resolveSignature reads it, so the last
  // read shows whether setting and reading meet at the same place.
  let html = 'Ada';
  const { store } = setUp(
    { get_settings: { ...KEPT, settings: { signature_html: 'nobody uses it', autonomy_level: 'auto' } } },
    {
      resolveSignature: () => ({ html, text: html, scope: 'account' }),
      saveSignature: (_, saved) => ({ html: (html = saved), text: saved }),
    },
  );
  // The script part is expected to be dropped before saving. The store has to compare the result
  // with the shortened html, or this call would end as a failure.
  const signature_html = '<b>Bob</b><script>x()</script>';
  assert.deepEqual(await store.setSettings({ account_id: 'a', signature_html }), {
    ok: true,
    account_id: 'a',
    settings: { autonomy_level: 'auto', signature_html: '<b>Bob</b>' },
  });
  const { settings: now } = await store.getSettings({ account_id: 'a' });
  assert.deepEqual(now, { autonomy_level: 'auto', signature_html: '<b>Bob</b>' });
});

// -------------------------------------------------------------------------------------------- drafts

test('a draft is sent as it was saved, and by nobody who has not composed it', async () => {
  // Switched between the steps below. While either is on, each execute_automated_task is refused;
  // the first save of a draft goes out as execute_task and gets the plain yes.
  let [isFull, isTouched] = [false, false];
  // Looked up at each call, so an id added later changes what the store built here is told.
  const taken = new Set<unknown>();
  const { store, heard } = setUp(
    {
      list_accounts: { event: 'accounts', accounts: [{ account_id: 'a', email: 'me@x.example', display_name: null }] },
      execute_automated_task: () => {
        const error = isTouched ? AGENT_REFUSALS.draft_touched : isFull ? 'quota exceeded' : null;
        return { ...DONE, ok: error === null, error };
      },
    },
    { automated: true, isDraftTaken: (_, draftId) => taken.has(draftId) },
  );
  const first = await store.composeDraft({ account_id: 'a', body_text: 'Hi', from_identity: 'me@x.example' });
  const draft = { account_id: 'a', draft_id: first['draft_id'] };
  assert.match(String(draft.draft_id), /^tavren-draft-[\da-f-]{36}$/);
  // Each compose that gets as far as checking the sender also asks for the accounts. Leaving that
  // command out makes the counts below count saves alone.
  const saves = () => heard.filter(({ command }) => command !== 'list_accounts');
  const [saved] = saves();
  // The first save is a plain execute_task even with automated set, as the draft is not in the
  // mailbox yet. The assert also narrows the type, so that rfc822 can be read from the task.
  assert.ok(saved?.command === 'execute_task' && saved.task.op === 'save_draft');
  const { rfc822 } = saved.task;
  assert.deepEqual(await store.loadOwnDraft(draft), { ok: true, ...draft, rfc822, from_identity: 'me@x.example' });

  const isOwned = async (args: ToolArguments) => (await store.loadOwnDraft(args))['ok'];
  assert.equal(await isOwned({ ...draft, account_id: 'b' }), false, 'it is a draft of one mailbox');
  assert.equal((await store.composeDraft({ account_id: 'a', draft_id: 'compose-1', body: 'x' }))['ok'], false);
  // The two are the first compose and the repeated save that loadOwnDraft made. The other account
  // and the unknown id 'compose-1' were turned away before the engine was asked.
  assert.equal(saves().length, 2, 'nobody else’s draft is written over');

  isFull = true;
  assert.deepEqual(await store.composeDraft({ ...draft, body: 'Longer' }), {
    ok: false,
    draft_id: draft.draft_id,
    error: 'quota exceeded',
  });
  assert.equal(await isOwned(draft), false, 'nobody knows what the mailbox has now');
  isFull = false;
  // A whole letter is saved as it was given, with a Message-ID made of the draft id in front. This
  // save also gives the draft a known text again.
  assert.equal((await store.composeDraft({ ...draft, rfc822: 'Subject: x\r\n\r\nMine' }))['ok'], true);
  const own = `Message-ID: <${String(draft.draft_id)}@tavren-draft>\r\nSubject: x\r\n\r\nMine`;
  assert.equal((await store.loadOwnDraft(draft))['rfc822'], own);

  // From here the engine refuses the repeated save as it does after a person's edit, and
  // loadOwnDraft must report that in the store's own words.
  isTouched = true;
  assert.match(String((await store.loadOwnDraft(draft))['error']), /no longer as it was composed/);
  assert.equal((await store.composeDraft({ ...draft, body: 'Over theirs' }))['ok'], false);
  isTouched = false;

  taken.add(draft.draft_id);
  assert.equal(await isOwned(draft), false, 'the old words must not leave once somebody has written on it');
  // Counted before the call, to show that a taken draft is refused without a save reaching the
  // engine.
  const before = saves().length;
  assert.equal((await store.composeDraft({ ...draft, body: 'Mine again' }))['ok'], false);
  assert.equal(saves().length, before);

  const asOther = await store.composeDraft({ account_id: 'a', body_text: 'Hi', from: 'boss@other.example' });
  assert.match(String(asOther['error']), /none of the addresses of this mailbox/);
});

const UNKNOWN = 'send outcome unknown (it may or may not have been sent): ';
/**
 * An undefined text means that it was sent. The two post_ reasons are worded as unknown, and so is
 * a thrown error, as no result came back. The last row has no handler, and there it is certain
 * that nothing left.
 */
const sends: [answer: SendAnswer | Error | undefined, said: string | undefined][] = [
  [{ ok: true, queuedTaskId: '1' }, undefined],
  [{ ok: false, rejectedReason: 'token_replayed' }, 'send refused: token_replayed'],
  [{ ok: false, rejectedReason: 'post_transport_uncertain' }, `${UNKNOWN}post_transport_uncertain`],
  [{ ok: false, rejectedReason: 'post_send_bookkeeping' }, `${UNKNOWN}post_send_bookkeeping`],
  [new Error('timed out'), 'send outcome unknown (no result was seen; it may or may not have been sent): timed out'],
  [undefined, 'send path unavailable (no confirmed-send handler) — nothing was sent'],
];
test('only what certainly did not leave is called refused', async () => {
  for (const [answer, said] of sends) {
    const sendConfirmedDraft = async () => {
      if (answer instanceof Error) throw answer;
      return answer!;
    };
    // For an undefined answer the && yields undefined, setUp falls back to empty options and the
    // store has no send handler.
    const { store, heard } = setUp({}, answer && { sendConfirmedDraft });
    const { error, sent } = await store.sendDraft({ account_id: 'a', draft_id: 'd', intent: 'yes' });
    // heard stays empty: sendDraft leaves the work to the handler and sends no command itself.
    assert.deepEqual([error, sent, heard.length], [said, said === undefined, 0]);
  }
});

// ---------------------------------------------------------------------------------------- quarantine

const aside = (change: Partial<FolderTreeNode> = {}): FolderTreeNode => ({
  scope_key: 'INBOX.Aside',
  role: 'INBOX.Aside',
  display_name: 'Aside',
  parent: null,
  selectable: 1,
  sort_order: 0,
  ...change,
});
/**
 * looks are the folder lists of one reading after another. In [[], [], [aside()]] the first has
 * nothing, so the folder is created; the second is still empty and the third has it. A folder of
 * the right name under Trash does not count, so that row creates one too.
 */
const quarantines: [name: string, looks: (FolderTreeNode[] | Error)[], ops: string[], answer: ToolAnswer][] = [
  ['a known folder takes it', [[aside()]], ['move'], { folder_created: false }],
  ['a new one takes it once it is there', [[], [], [aside()]], ['create_folder', 'move'], { folder_created: true }],
  [
    'one that lies in the bin is gone',
    [[aside({ parent: 'Trash' }), aside({ scope_key: 'Trash', role: 'trash', display_name: 'Trash' })], [aside()]],
    ['create_folder', 'move'],
    { folder_created: true },
  ],
  [
    'one that never comes takes nothing',
    [[]],
    ['create_folder'],
    { error: 'the Aside folder was created but has not synced yet; nothing was moved — retry shortly' },
  ],
  [
    'an unreadable list makes no folder',
    [new Error('locked')],
    [],
    { error: 'the folder list could not be read (locked); nothing was moved' },
  ],
];
test('a message is only laid aside into the folder that is meant', async () => {
  for (const [name, looks, ops, expected] of quarantines) {
    const { store, heard } = setUp({}, { automated: true });
    let looked = 0;
    const folders = async () => {
      // The last list is repeated for further looks: with [[]] the index stays at 0 however often
      // it is read.
      const tree = looks[Math.min(looked++, looks.length - 1)]!;
      if (tree instanceof Error) throw tree;
      return tree;
    };
    const args = { account_id: 'a', message_id: 'm' };
    // The empty wait replaces the real pause of 500 ms before each look.
    const { error, folder_created } = await store.quarantine(args, folders, 'Aside', async () => {});
    assert.deepEqual(error ? { error } : { folder_created }, expected, name);
    const tasks = heard.flatMap(({ task }) => task ?? []);
    // At most 11 looks: one before the folder is created and ten after it.
    assert.deepEqual([tasks.map(({ op }) => op), looked <= 11], [ops, true], name);
    // The move must name the scope_key 'INBOX.Aside' and not the shown name 'Aside' that was
    // searched for.
    if (ops.includes('move'))
      assert.deepEqual(tasks.at(-1), { op: 'move', message_id: 'm', to: { custom: 'INBOX.Aside' } });
  }
});

// --------------------------------------------------------------------------------------------- files

const file = (bytes: Buffer, more: object = {}) => ({
  event: 'attachment_result',
  ok: true,
  data_base64: bytes.toString('base64'),
  size_bytes: bytes.length,
  sha256: createHash('sha256').update(bytes).digest('hex'),
  ...more,
});
/**
 * A complete request for a file. The tests spread it and then override single fields.
 */
const WANTED = { account_id: 'a', message_id: 'm', part: 'attachment', index: 0 };

test('a large and slow file arrives whole', async () => {
  // Longer than two of the pieces in which the store hashes, and no multiple of 3, so the base64
  // text ends in padding.
  const bytes = Buffer.alloc(3_000_001, 'kite ');
  // The base64 text travels as bytes here and data_base64 is empty, so the content has to be taken
  // from base64_bytes.
  const large = { ...file(bytes), data_base64: '', base64_bytes: Buffer.from(bytes.toString('base64')) };
  // The first two askings say that the file is not there yet and the third brings it. Counting is
  // by command name, so extracting and fetching each go through this.
  const slow = (nth: number) => (nth < 2 ? { event: 'attachment_result', ok: false, error: STILL_ON_ITS_WAY } : large);
  const { store } = setUp({ extract_attachment: slow, fetch_attachment: slow });
  const extracted = await store.extractAttachment({ ...WANTED, ascii_filename: true });
  // The event has no filename, so the name falls back to 'attachment' and the index.
  assert.deepEqual([extracted['ok'], extracted['filename']], [true, 'attachment-0']);
  assert.ok(Buffer.from(String(extracted['data_base64']), 'base64').equals(bytes));
  const fetched = await store.fetchAttachmentBytes({ ...WANTED, attachment_id: '2' });
  assert.ok(bytes.equals(fetched['bytes'] as Buffer));
});

/**
 * Two bytes, which the last check measures against a cap of 1.
 */
const HI = Buffer.from('Hi');
/**
 * The first three rows are refused for their arguments before the engine is asked, so their empty
 * answer goes unused. The others each break one thing: no bytes, unreadable base64, a wrong
 * digest, ok false, or no answer at all.
 */
const files: [args: ToolArguments, answer: object, error: string][] = [
  [{ part: 'body' }, {}, "part must be 'attachment' or 'inline'"],
  [{ index: 1.5 }, {}, 'index must be a non-negative integer'],
  [{ message_id: ' ' }, {}, 'message_id required'],
  [{}, file(Buffer.alloc(0)), 'empty attachment'],
  [{}, file(HI, { data_base64: '%' }), 'invalid base64 in attachment_result'],
  [{}, file(HI, { sha256: 'other' }), 'attachment bytes do not match the engine digest; refused'],
  [{}, file(HI, { ok: false, error: 'not_found: no such file' }), 'not_found: no such file'],
  [{}, new Error('timed out'), 'timed out'],
];
test('a file that is not whole is a failure', async () => {
  for (const [args, answer, error] of files) {
    const { store } = setUp({ extract_attachment: answer });
    assert.deepEqual(await store.extractAttachment({ ...WANTED, ...args }), { ok: false, error });
  }
  const { store } = setUp({ fetch_attachment: file(HI) });
  const capped = await store.fetchAttachmentBytes({ ...WANTED, attachment_id: '2', max_bytes: 1 });
  assert.equal(capped['error'], 'attachment exceeds size cap (2 > 1)');
});
