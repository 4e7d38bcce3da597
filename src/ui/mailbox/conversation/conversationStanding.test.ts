import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { ReaderMessageVM } from '../../message/viewModels.ts';
import { standingOfConversation, type ConversationFacts } from './conversationStanding.ts';
import { conditionOfReader, type ReaderFacts } from './readerCondition.ts';

const ME = 'me@x.example';
const message = (messageId: string, more: Partial<ReaderMessageVM> = {}) =>
  ({ messageId, fromEmail: 'bo@x.example', isDraft: false, bodyHtml: null, bodyText: '', ...more }) as ReaderMessageVM;
const [first, second] = [message('first'), message('second')];
const forwarded = message('forwarded', { fromEmail: ME, subject: 'Fwd: Boats' });
const draft = message('draft', { isDraft: true, fromEmail: ME });
const facts: ConversationFacts = {
  open: { isByUser: true },
  messages: [first, second],
  unseen: new Set(),
  selfAddresses: [ME],
  written: { isCovering: false, answeredIds: [] },
  holdsDraft: false,
};

test('an answer goes to the letter that its writer means', () => {
  const cases: [name: string, more: Partial<ConversationFacts>, target: string][] = [
    ['the newest', {}, 'letter second'],
    ['the one that was looked for', { open: { isByUser: true, messageId: 'first' } }, 'letter first'],
    ['none that came out of sight', { unseen: new Set([second]) }, 'letter first'],
    ['unless there is no other', { messages: [second], unseen: new Set([second]) }, 'letter second'],
    ['the sender, and not those it was forwarded to', { messages: [first, forwarded, draft] }, 'letter first'],
    ['where nothing else is there, what was forwarded', { messages: [forwarded] }, 'letter forwarded'],
    ['a draft alone is written on', { messages: [draft] }, 'draft draft'],
    ['a key that comes before the letters waits for them', { messages: [] }, 'awaited '],
  ];
  for (const [name, more, wanted] of cases) {
    const { target } = standingOfConversation({ ...facts, ...more });
    assert.equal(`${target.kind} ${target.kind === 'awaited' ? '' : target.message.messageId}`, wanted, name);
  }
});

test('only what somebody has before them, or has answered, counts as read', () => {
  const opened = { isByUser: false };
  const covered = { isCovering: true, answeredId: 'second', answeredIds: ['second'] };
  const unread = message('unread', { bodyText: null });
  const cases: [name: string, more: Partial<ConversationFacts>, isRead: boolean][] = [
    ['opened by its reader', {}, true],
    ['open from the start', { open: opened }, false],
    ['answered from there', { open: opened, written: covered }, true],
    ['under a letter to somebody else', { written: { isCovering: true, answeredIds: [] } }, false],
    ['come while the last one is answered', { messages: [first, second, message('third')], written: covered }, false],
    ['the draft of an answer is no letter that came', { messages: [first, second, draft], written: covered }, true],
    ['come out of sight', { unseen: new Set([second]) }, false],
    ['without its text', { messages: [unread] }, false],
  ];
  for (const [name, more, isRead] of cases) {
    const { readerBodyRendered, userOpened } = standingOfConversation({ ...facts, ...more }).reading;
    assert.equal(readerBodyRendered && userOpened, isRead, name);
  }
});

test('a draft is offered above its conversation, and that of an answer by its own bar alone', () => {
  const offers = (more: Partial<ConversationFacts>) => standingOfConversation({ ...facts, ...more }).isDraftOffered;
  const messages = [first, draft];
  const written = { isCovering: true, answeredIds: ['first'] };
  assert.deepEqual([offers({ messages }), offers({}), offers({ messages, written })], [true, false, false]);
  // From the start, or the buttons beside it would move once the messages are there.
  const coming = { messages: [], holdsDraft: true };
  assert.deepEqual([offers(coming), offers({ messages: [] }), offers({ ...coming, written })], [true, false, false]);
});

test('a conversation that could not be read is never called empty, nor is one that is on its way', () => {
  const read: ReaderFacts = {
    threadId: 't',
    messages: [first],
    isLoading: false,
    bodyFailed: false,
    isDrawnLater: false,
  };
  const failed = { messages: [], bodyFailed: true };
  const cases: [more: Partial<ReaderFacts>, condition: ReturnType<typeof conditionOfReader>][] = [
    [{}, { kind: 'there' }],
    [{ isLoading: true }, { kind: 'there' }],
    [{ isLoading: true, messages: [] }, { kind: 'coming' }],
    [{ isDrawnLater: true }, { kind: 'coming' }],
    [failed, { kind: 'failed', place: 'device' }],
    [
      { ...failed, threadId: 'platform:7::msg:1' },
      { kind: 'failed', place: 'cloud' },
    ],
    [{ threadId: null, messages: [] }, { kind: 'nothing_open' }],
  ];
  for (const [more, condition] of cases) assert.deepEqual(conditionOfReader({ ...read, ...more }), condition);
});
