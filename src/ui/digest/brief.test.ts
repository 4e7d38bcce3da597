/*
 * Tests how raw answers of the assistant become a brief, and how the greeting is worded. The
 * grouping and parsing tests feed in broken items directly, while the model tests go through
 * BriefModel with answers that the test releases by hand. This makes the order of answers part of
 * each case: a refresh is started, its question is looked up by position, and then the state is
 * read.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { ConnectorError, Result } from '../../connector/connector.ts';
import { BriefModel, type BriefState, groupBrief, NEEDS_RESPONSE_MAX, parseBrief } from './brief.ts';
import { buildCockpitGreeting } from './greeting.ts';

/**
 * A complete, valid item; rest overrides single fields, so each case shows just what is wrong with
 * it.
 */
const item = (id: string, rest: object = {}) => ({
  id,
  section: 'fyi',
  title: `About ${id}`,
  why: 'It is today.',
  confidence: 'medium',
  ...rest,
});
const ACCOUNT = { accountId: 'acc:a' };
const OTHER = { accountId: 'acc:b' };

/** Answers are given by hand, so that they can come late and in another order. */
function modelWithAnswers() {
  // In the order of asking, so questions[2] belongs to the third refresh, whichever is answered
  // first.
  const questions: { accountId: string; answer(result: unknown): Promise<void> }[] = [];
  const model = new BriefModel({
    briefGenerate: ({ account }) =>
      new Promise((done) => {
        // Waits for setImmediate after resolving. The promise callbacks of the model have run by
        // then, and the test can read the new state straight after the await.
        const answer = async (result: unknown) => {
          done(result as Result<never>);
          await new Promise((next) => setImmediate(next));
        };
        questions.push({ ...account, answer });
      }),
  });
  // Collects each state told to a subscriber, so that a test can check the whole sequence and not
  // just the end.
  const seen: BriefState[] = [];
  model.subscribe((state) => seen.push(state));
  return { model, questions, seen };
}
const value = (items: unknown) => ({ ok: true, value: { items } });
const failure = (error: ConnectorError) => ({ ok: false, error });
const UPSTREAM = failure({ kind: 'upstream', message: 'no line' });

test('the surest of what needs an answer survive the cap, and nothing that a model may write breaks the list', () => {
  // Index 5 and 11 are high, the other ten low. If the cap cut before sorting, n11 could be lost.
  const needs = Array.from({ length: 12 }, (_, index) =>
    item(`n${index}`, { section: 'needs_response', confidence: index % 6 === 5 ? 'high' : 'low' }),
  );
  // After the needs come values of the wrong type, a repeated id, a section named like an
  // inherited object member, a blank title and an action whose spec isn't usable.
  const grouped = groupBrief({
    items: [
      ...needs,
      null,
      'text',
      item('odd', { confidence: 'certain', why: 7, sender: { name: 'Bo' }, time: '' }),
      item('odd'),
      item('nowhere', { section: 'toString' }),
      item('blank', { title: ' ' }),
      item('act', { section: 'connected_actions', actionSpec: { sourceMessageId: 'm', action: { kind: 'pay' } } }),
    ],
  });
  // The two sure ones lead in their given order, then the low ones follow in theirs, starting with
  // n0.
  assert.deepEqual(
    [grouped.needsResponse.length, grouped.needsResponse.slice(0, 3).map(({ id }) => id)],
    [NEEDS_RESPONSE_MAX, ['n5', 'n11', 'n0']],
  );
  // Both items with the id “odd” are kept. Unknown confidence becomes low, a why that is no text
  // becomes empty, and the unusable sender and time are left out.
  const [odd, twin] = grouped.fyi;
  assert.deepEqual(odd, { id: 'odd', section: 'fyi', title: 'About odd', why: '', confidence: 'low' });
  // The twin gets another id, so that the two can be told apart in a list.
  assert.notEqual(twin!.id, 'odd');
  // Neither “nowhere” nor “blank” gets in, which leaves two. The action stays, but without its
  // spec.
  assert.deepEqual(
    [grouped.fyi.length, grouped.connectedActions.map(({ actionSpec }) => actionSpec)],
    [2, [undefined]],
  );
});

test('what is no brief is described without any of its words', () => {
  // The shape is kind of body, its keys and kind of items. With no keys the middle is empty, hence
  // the two spaces in “object  absent”. The word “secret” must come out merely as “text”.
  const shapes = [{}, null, { data: { items: [] }, meta: {} }, [], { items: 'secret' }].map((body) => {
    const parsed = parseBrief(body);
    return parsed.ok ? 'a brief' : Object.values(parsed.shape).join(' ');
  });
  assert.deepEqual(shapes, [
    'object  absent',
    'null  absent',
    'object data,meta absent',
    'array  absent',
    'object items text',
  ]);
});

// An empty list is the one answer that leads to “empty”. Items that can't be used, or a lone
// action without a spec, give “malformed”, so a broken answer is never read as a free day.
test('only an answer without any item says that nothing is to be done', async () => {
  for (const [answer, status] of [
    [value([]), 'empty'],
    [value([null, { title: 'without a place' }]), 'malformed'],
    [value([item('a', { section: 'connected_actions' })]), 'malformed'],
    [{ ok: true, value: {} }, 'malformed'],
    [UPSTREAM, 'error'],
  ] as const) {
    const { model, questions, seen } = modelWithAnswers();
    void model.refresh(ACCOUNT);
    await questions[0]!.answer(answer);
    // The leading “idle” shows that a subscriber also hears the state from before the refresh.
    assert.deepEqual(
      seen.map((state) => state.status),
      ['idle', 'loading', status],
    );
  }
});

test('a brief stays until a better one comes, tells whose it is, and goes when nothing is left to do', async () => {
  const { model, questions } = modelWithAnswers();
  // Reduces the state to owner, failure and ids, or to the bare status when no brief is shown.
  const shown = () => {
    const state = model.current();
    return state.status === 'ready'
      ? [state.account.accountId, state.failure, state.brief.fyi.map(({ id }) => id).join()]
      : state.status;
  };
  void model.refresh(ACCOUNT);
  await questions[0]!.answer(value([item('one')]));
  // While the other mailbox is asked, the old brief stays and still names acc:a as its owner. The
  // failure that follows is added to it and doesn't replace it.
  void model.refresh(OTHER);
  assert.deepEqual(shown(), ['acc:a', undefined, 'one']);
  await questions[1]!.answer(UPSTREAM);
  assert.deepEqual(shown(), ['acc:a', 'upstream', 'one']);

  // Two questions are open at once, and the later one is answered first. The late answer for acc:b
  // must not overwrite “two”, and the success clears the earlier failure.
  void model.refresh(OTHER);
  void model.refresh(ACCOUNT);
  await questions[3]!.answer(value([item('two')]));
  await questions[2]!.answer(value([item('of the other mailbox')]));
  assert.deepEqual(shown(), ['acc:a', undefined, 'two']);

  // A good answer without items does remove the brief, and the remembered one goes too, so it
  // can't come back later.
  void model.refresh(ACCOUNT);
  await questions[4]!.answer(value([]));
  assert.deepEqual([shown(), model.lastGoodBrief()], ['empty', null]);
});

test('it greets by the first name, else by the address, and never invents a name', () => {
  // Months count from 0, so 5 is June.
  const at = (hour: number) => new Date(2026, 5, 20, hour, 2);
  // The field may hold a name or an address. Of “Nora Feldt” the first word is used, an address is
  // trimmed and kept whole, and the two status texts must not be taken for names.
  const greetings = ['Nora Feldt', ' nora@feldt.example', 'Not connected', 'Connected account', ''].map(
    (email) => buildCockpitGreeting({ email }, at(8)).greeting,
  );
  assert.deepEqual(greetings, [
    'Good morning, Nora',
    'Good morning, nora@feldt.example',
    'Good morning',
    'Good morning',
    'Good morning',
  ]);
  // One hour from each part of the day, without an identity: 4 is already morning, 13 afternoon
  // and 20 evening.
  assert.deepEqual(
    [4, 13, 20].map((hour) => buildCockpitGreeting(undefined, at(hour))),
    [
      { greeting: 'Good morning', dateLine: 'Saturday, 20 June' },
      { greeting: 'Good afternoon', dateLine: 'Saturday, 20 June' },
      { greeting: 'Good evening', dateLine: 'Saturday, 20 June' },
    ],
  );
});
