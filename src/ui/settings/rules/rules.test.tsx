// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import { IPC } from '../../../../bridge/channels.ts';
import type { LocalRule, MailRule } from '../../../engine/rules.ts';
import { toasts } from '../../toast/toasts.ts';
import { namesOfAll } from '../../unsavedWork.ts';
import { unusedWords, WORDS_ARE_BACK } from '../../unusedWords.ts';
import {
  done,
  installTestMailbox,
  NO_SERVER_RULES,
  refused,
  SCOPE_REFUSAL,
  type TestReplies,
} from '../capabilityGate/testMailbox.ts';
import { draftOf, ruleOf } from './ruleDraft.ts';
import { buildBlockSenderRule, describeRule, isBlockSenderRule, validateLocalRule, validateRule } from './ruleModel.ts';
import { RulesSection } from './RulesSection.tsx';

// Unmounting comes before clearing: a form still open when its tree goes leaves its words in
// `unusedWords`, as the test about Escape shows. The store outlives a render, so words left here
// would turn up in the next test's form.
afterEach(() => {
  cleanup();
  unusedWords.clear();
});

const FROM_ADA = { from: ['ada@x.example'] };

test('a rule needs a condition, something to do, and one place for the message', () => {
  // Cuts the reason at the first “ — ”, so the tests fix the leading statement and leave the
  // wording after the dash free. A verdict without a reason gives undefined.
  const reasonOf = (verdict: { ok: boolean; reason?: string }) => verdict.reason?.split(' — ')[0];
  // A list that holds nothing but a blank is no condition. The action is valid here, so the
  // refusal can come from the conditions alone.
  assert.equal(
    reasonOf(validateRule({ conditions: { from: [' '], sender_domain: '' }, actions: { star: true } })),
    'rule has no conditions',
  );
  // An action set to false counts as not there, so `star: false` leaves the rule with nothing to
  // do.
  assert.equal(reasonOf(validateRule({ conditions: FROM_ADA, actions: { star: false } })), 'rule has no actions');
  // Archiving and moving each decide where the message ends up, so the two together are refused
  // although each is a fine action by itself.
  assert.match(
    reasonOf(validateLocalRule({ conditions: FROM_ADA, actions: { archive: true, move_to_folder: 'Crew' } })) ?? '',
    /both move to a folder and archive/,
  );
  assert.deepEqual(validateLocalRule({ conditions: FROM_ADA, actions: { add_label: { custom: 'Crew' } } }), {
    ok: true,
  });
});

test('a rule reads as one line, and only the exact shape blocks a sender', () => {
  const urgent: MailRule = {
    name: 'Urgent',
    conditions: { ...FROM_ADA, subject_contains: ['urgent'], has_attachment: true },
    actions: { mark_read: true, star: true },
  };
  // Conditions are joined by semicolons and actions by commas, with the arrow between them. The
  // name “Urgent” does not appear in the line.
  assert.equal(describeRule(urgent), 'from ada@x.example; subject contains urgent; has attachment → mark read, star');
  const forwards = { conditions: FROM_ADA, actions: { forward: 'eve@x.example' } };
  assert.equal(describeRule(forwards), 'from ada@x.example → forward to eve@x.example');
  const block = buildBlockSenderRule('ada@x.example');
  assert.equal(isBlockSenderRule(block), true);
  // The conditions stay as they were and one more action is added. That is enough for the rule to
  // count as an ordinary one.
  assert.equal(isBlockSenderRule({ ...block, actions: { delete: true, star: true } }), false);
});

test('what the form does not know of a rule outlives a change', () => {
  // `size_above` and `forward_to` stand for what the form has no field for. The comma inside
  // “Hello, world” matters too: the phrase must come back as one entry, not split into two.
  const before = {
    name: 'Old',
    conditions: { subject_contains: ['Hello, world'], size_above: 5 },
    actions: { star: true, forward_to: ['bob@x.example'] },
  };
  const { conditions, actions } = ruleOf({ ...draftOf(before), star: false, from: 'Ada <ada@x.example>' }, before);
  assert.deepEqual(conditions, { ...before.conditions, ...FROM_ADA });
  assert.deepEqual(actions, { forward_to: ['bob@x.example'] });
});

/**
 * The async `act` lets the promises started by the click settle before the test goes on.
 * `getByRole` throws on two matches, so a name such as “Edit” works just while a single rule is
 * listed.
 */
const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));
/**
 * Replaces the whole value of the field; it does not append to what was typed before.
 */
const type = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } });
const tick = (name: string) => fireEvent.click(screen.getByRole('checkbox', { name }));
const isShown = (text: string | RegExp) => screen.queryByText(text) !== null;

/**
 * The replies must be in place before the render, because the section asks for its rules when it
 * mounts. The empty `act` waits for those first answers.
 */
async function open(replies: TestReplies) {
  const mailbox = installTestMailbox(replies);
  render(<RulesSection />);
  await act(async () => {});
  return mailbox;
}

test('without a permission there is one button, and no rule', async () => {
  await open({ list_rules: SCOPE_REFUSAL });
  // Compares the complete list of buttons, so a “New rule” button left beside the permission
  // request would fail the test.
  assert.deepEqual(
    screen.getAllByRole('button').map(({ textContent }) => textContent),
    ['Allow Tavren to manage mail rules'],
  );
});

test('whoever opens the rules before the engine has the mailbox sees them once it does', async () => {
  // The reply is a function that reads this variable at each call, so a later assignment changes
  // what the next listing gets.
  let answer: object = refused('unknown or inactive account: acc:ada@x.example');
  const { push } = await open({ list_rules: () => answer });
  assert.ok(isShown(/isn’t connected right now/));
  answer = { event: 'rules', rules: [] };
  const status = { event: 'sync_status', account_id: 'acc:ada@x.example', state: { state: 'syncing' } };
  // Nothing on the page is pressed between the two answers: the status event alone has to make the
  // section ask again.
  await act(async () => push(IPC.engineEvent, status));
  assert.ok(isShown('No rules on this mailbox yet'));
});

test('rules of the engine stay in sight when the mailbox later signs in with its provider', async () => {
  const rule = { id: 4, name: 'Crew', enabled: true, position: 0, conditions: FROM_ADA, actions: { star: true } };
  // The provider answers with an empty list, so it does take rules of its own. The engine's rule
  // must be shown beside that empty list, not replaced by it.
  await open({ list_rules: { event: 'rules', rules: [] }, list_local_rules: { event: 'local_rules', rules: [rule] } });
  assert.ok(isShown('No rules on this mailbox yet') && isShown('Crew'));
});

test('where the provider has no rules, the engine’s own are written, sorted and deleted', async () => {
  let rules: LocalRule[] = [
    {
      id: 4,
      name: 'Crew',
      enabled: true,
      position: 0,
      conditions: { sender_domain: 'x.example' },
      actions: { star: true },
    },
  ];
  const { writes } = await open({
    list_rules: NO_SERVER_RULES,
    list_local_rules: () => ({ event: 'local_rules', rules }),
    upsert_local_rule(command) {
      // The comparison narrows the type of the command so that `rule` can be read. The fake store
      // gives the new rule the id 5, which the reorder command has to name later.
      if (command.command === 'upsert_local_rule') rules = [...rules, { ...command.rule, id: 5 }];
      return done;
    },
    reorder_local_rules: done,
    delete_local_rule: done,
  });
  await press('New local rule');
  // Looks the button up anew at each call, so that the state after the latest render is read.
  const save = () => screen.getByRole<HTMLButtonElement>('button', { name: 'Save local rule' });
  assert.equal(save().disabled, true);
  type('From (comma-separated)', 'ada');
  tick('Mark read');
  // “ada” is enough to enable the button but not to save. The attempt sends nothing, which is why
  // a single upsert is among the writes at the end.
  await press('Save local rule');
  assert.match(screen.getByRole('alert').textContent ?? '', /“ada” is no email address/);
  type('From (comma-separated)', 'ada@x.example');
  type('Name', 'Receipts');
  await press('Save local rule');
  assert.ok(isShown('Receipts'));
  // The list stands as 4, 5; moving the second rule up must send the complete new order, 5, 4.
  await press('Move Receipts earlier');
  const pressDelete = () =>
    act(async () => void fireEvent.click(screen.getAllByRole('button', { name: 'Delete' })[0]!));
  // The first press merely asks for confirmation. Cancelling takes the question back, so it needs
  // two further presses to delete, and three presses in all send one command.
  await pressDelete();
  await press('Cancel');
  await pressDelete();
  await pressDelete();
  // Crew has position 0, so the new rule is written with position 1, behind it.
  const rule = { name: 'Receipts', enabled: true, conditions: FROM_ADA, actions: { mark_read: true }, position: 1 };
  assert.deepEqual(writes(), [
    { command: 'upsert_local_rule', rule },
    { command: 'reorder_local_rules', rule_ids: [5, 4] },
    { command: 'delete_local_rule', rule_id: 4 },
  ]);
});

test('while a slow provider still lists its rules, the keyboard goes on to the next one', async () => {
  // While this is undefined a listing is answered at once, which lets the section open. Once it
  // holds the slow promise, each later listing waits for it.
  let listing: Promise<void> | undefined;
  const { writes } = await open({
    list_rules: () => Promise.resolve(listing).then(() => ({ event: 'rules', rules: [] })),
    create_rule: { event: 'rule_result', ok: true, rule: null },
  });
  const slow = Promise.withResolvers<void>();
  listing = slow.promise;
  // The second round can begin only if the first save closed its form without waiting for the
  // list, which is still pending here.
  for (const address of ['ada@x.example', 'bo@x.example']) {
    await press('New rule');
    type('From (comma-separated)', address);
    tick('Star');
    await press('Save rule');
    // Waits for one animation frame, so that a focus move put off until then is counted as well.
    // The inner `done` hides the imported reply of that name.
    await act(() => new Promise<void>((done) => void requestAnimationFrame(() => done())));
    assert.equal(document.activeElement?.textContent, 'New rule');
  }
  type('Address to block', 'spam@x.example');
  await press('Block sender');
  // Typed after the block was sent and before the list arrives: the late list must not wipe the
  // field.
  type('Address to block', 'more@x.example');
  await act(async () => slow.resolve());
  assert.equal(screen.getByLabelText<HTMLInputElement>('Address to block').value, 'more@x.example');
  // Two rules from the loop and one blocked sender.
  assert.equal(writes().length, 3);
});

test('who goes on with a rule while it is being saved changes that rule', async () => {
  let rules: MailRule[] = [];
  const saving = Promise.withResolvers<void>();
  const { writes } = await open({
    list_rules: () => ({ event: 'rules', rules }),
    async create_rule(command) {
      await saving.promise;
      // The id “r1” exists only once the save is released. The reply itself carries `rule: null`,
      // so the page can learn the id from the list alone.
      rules = [{ ...(command as unknown as { rule: MailRule }).rule, id: 'r1' }];
      return { event: 'rule_result', ok: true, rule: null };
    },
    update_rule: { event: 'rule_result', ok: true, rule: null },
  });
  await press('New rule');
  type('From (comma-separated)', 'ada@x.example');
  tick('Star');
  await press('Save rule');
  // The save is still pending here; the form has to stay open and keep this tick.
  tick('Mark read');
  await act(async () => saving.resolve());
  await press('Save rule');
  const actions = { star: true, mark_read: true };
  const rule = { name: 'From ada@x.example', enabled: true, conditions: FROM_ADA, actions };
  // The second save must update “r1” rather than create another rule, and must carry both actions.
  // No name was typed, so the rule is called after its condition.
  assert.deepEqual(writes().at(-1), { command: 'update_rule', rule_id: 'r1', rule });
  assert.equal(writes().length, 2);
});

test('a provider’s success is believed only when its list agrees', async () => {
  let rules: MailRule[] = [{ id: 'r1', name: 'Crew', conditions: FROM_ADA, actions: { star: true } }];
  let hasLost = true;
  const { writes } = await open({
    list_rules: () => ({ event: 'rules', rules }),
    create_rule: { event: 'rule_result', ok: true, rule: null, lossy: true, warnings: ['Whole words only.'] },
    update_rule(command) {
      // The changed rule comes back under another id, “r2”. The page must still recognise it in
      // the list as the one it saved.
      const rule = 'rule' in command ? { ...(command.rule as MailRule), id: 'r2' } : null;
      rules = hasLost ? [] : [rule!];
      return { event: 'rule_result', ok: true, rule };
    },
  });
  type('Address to block', 'spam@x.example');
  await press('Block sender');
  assert.deepEqual(writes(), [{ command: 'create_rule', rule: buildBlockSenderRule('spam@x.example') }]);
  assert.ok(isShown('Approximated') && isShown(/Whole words only\./));

  const [before] = rules;
  // The loop assigns the outer `hasLost`, which the fake reads while it answers. With false the
  // list holds “Boats”; with true it is empty, and the reported success must turn into a message.
  for (hasLost of [false, true]) {
    rules = [before!];
    await press('Edit');
    type('Name', 'Boats');
    await press('Save rule');
    assert.equal(isShown(/the updated rule is not in its list/), hasLost);
    assert.equal(isShown('Boats'), !hasLost);
  }
});

test('a rule that was begun waits for whoever left it by Escape or closed the settings, but not after “Cancel”', async () => {
  const crew = { id: 4, name: 'Crew', enabled: true, position: 0, conditions: FROM_ADA, actions: { star: true } };
  const replies = { list_rules: NO_SERVER_RULES, list_local_rules: { event: 'local_rules', rules: [crew] } };
  const domain = () => screen.getByLabelText<HTMLInputElement>('Sender domain').value;
  await open(replies);
  await press('New local rule');
  type('Sender domain', 'quay.example');
  // Escape closes the form but keeps its words, unlike “Cancel” further down.
  fireEvent.keyDown(screen.getByLabelText('Sender domain'), { key: 'Escape' });
  await press('Edit');
  assert.equal(domain(), '');
  type('Sender domain', 'x.example');
  // Unmounting in the middle of the test stands for closing the settings. Both drafts must survive
  // it, each under the name of its own rule.
  cleanup();
  assert.deepEqual(namesOfAll(), ['New rule', 'Crew']);

  await open(replies);
  await press('New local rule');
  assert.equal(domain(), 'quay.example');
  // Cancelling throws away the draft of the new rule and leaves that of Crew, which is opened
  // again at the end.
  await press('Cancel');
  assert.deepEqual(namesOfAll(), ['Crew']);
  await press('New local rule');
  assert.equal(domain(), '');
  await press('Cancel');
  await press('Edit');
  assert.equal(domain(), 'x.example');
  assert.ok(isShown(WORDS_ARE_BACK));
});

test('whoever looks elsewhere in the middle of a rule comes back to the mailbox that it is for', async () => {
  const rows = ['ada', 'bob'].map((name) => ({ account_id: name, email: `${name}@x.example`, display_name: name }));
  const look = async () => {
    installTestMailbox(
      { list_rules: NO_SERVER_RULES, list_local_rules: { event: 'local_rules', rules: [] } },
      { answers: { [IPC.accountsList]: () => ({ accounts: rows }) } },
    );
    render(<RulesSection />);
    await act(async () => {});
  };
  await look();
  await act(async () => type('Rules mailbox', 'bob'));
  await press('New local rule');
  type('Sender domain', 'quay.example');
  cleanup();
  // Bob is not chosen a second time. The draft was written for him, so finding it again shows that
  // the section came back to his mailbox.
  await look();
  await press('New local rule');
  assert.equal(screen.getByLabelText<HTMLInputElement>('Sender domain').value, 'quay.example');
});

test('a refusal is told also to whoever has closed the settings meanwhile', async () => {
  const saving = Promise.withResolvers<object>();
  await open({
    list_rules: NO_SERVER_RULES,
    list_local_rules: { event: 'local_rules', rules: [] },
    upsert_local_rule: () => saving.promise,
  });
  await press('New local rule');
  type('Sender domain', 'quay.example');
  tick('Mark read');
  await press('Save local rule');
  // The form is gone while the write is pending, so a toast is the one place left to tell the
  // refusal.
  cleanup();
  await act(async () => saving.resolve(refused('the store is full')));
  // The default object makes an empty list of toasts fail at the comparison below instead of at
  // the destructuring.
  const [{ message } = {}] = toasts.snapshot();
  // An unnamed rule is called after its condition, so the domain quay.example becomes “From anyone
  // at quay.example”.
  assert.equal(message, 'The rule “From anyone at quay.example” of ada@x.example was not saved: the store is full');
  // The shared hook above does not empty the toasts, so the test does it itself.
  toasts.clear();
});
