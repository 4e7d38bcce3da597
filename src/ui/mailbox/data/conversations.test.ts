import assert from 'node:assert/strict';
import { test } from 'vitest';
import { until } from '../../../../tools/until.ts';
import { createMessageBodyPool } from '../../../data/live/messageBody.ts';
import type { MessageModel } from '../../../engine/mail.ts';
import { conversationReader, findConversation } from './conversations.ts';
import { mockBodiesFor } from './demonstrationMail.ts';

const CLOUD = 'platform:7';
const IN_CLOUD = `${CLOUD}::msg:42`;
const [model] = mockBodiesFor('t') as [MessageModel];
/**
 * Without further fields, a message has neither body, as one whose text has not been read yet.
 */
const message = (account_id: string, more: Partial<MessageModel> = {}): MessageModel => ({
  ...model,
  account_id,
  body_html: null,
  body_text: null,
  ...more,
});

function mail(inCloud: MessageModel[]) {
  const asked: string[] = [];
  const live = {
    getThread: async () => null,
    async getThreadMessages(threadId: string) {
      asked.push(threadId);
      return [message('acc:a')];
    },
    async platformGetThreadMessages({ accountId, threadId }: { accountId: string; threadId: string }) {
      asked.push(`${accountId} ${threadId}`);
      return inCloud;
    },
  };
  return { asked, live, read: conversationReader(live) };
}

test('a conversation is read where its mailbox is, and only what the engine holds may still be without its text', async () => {
  const { asked, read } = mail([message(CLOUD)]);
  const texts = async (threadId: string, accountId: string) =>
    (await read(threadId, accountId)).map(({ body_text: text }) => text);
  // The account decides who is asked. Only the conversation with a cloud id has its missing text
  // turned into an empty one; under the plain id `t` it stays null, even when read from the cloud.
  assert.deepEqual(
    [await texts('t', 'acc:a'), await texts('t', CLOUD), await texts(IN_CLOUD, CLOUD)],
    [[null], [null], ['']],
  );
  assert.deepEqual(asked, ['t', `${CLOUD} t`, `${CLOUD} ${IN_CLOUD}`]);
});

test('what was read from the cloud is not asked for again, and stays when the cloud is away', async () => {
  const inCloud = [message(CLOUD, { body_text: 'Hello' })];
  const { asked, read } = mail(inCloud);
  const pool = createMessageBodyPool({ getThreadMessages: read });
  await pool.readAhead(IN_CLOUD, CLOUD);
  const body = pool.of(IN_CLOUD, CLOUD);
  body.load(0);
  // The one request is that of `readAhead`; loading afterwards finds the messages already there.
  assert.equal(asked.length, 1);
  // The user's own answer gives the conversation no other name.
  inCloud.push(message(CLOUD, { body_text: 'An answer' }));
  // Two messages are expected but one is held, so this asks a second time. Once both are there,
  // the same call asks for nothing.
  body.load(0, 2);
  await until('the answer is there', () => body.snapshot().messages.length === 2);
  body.load(0, 2);
  // The cloud now answers with no messages. The refresh makes the third request, and what was read
  // before must stay.
  inCloud.length = 0;
  await body.refresh();
  assert.deepEqual([asked.length, body.snapshot().messages[0]?.body_text], [3, 'Hello']);
});

test('mail in the cloud that no list shows is found by what is in it', async () => {
  const first = message(CLOUD, { date: '2027-01-01T10:00:00.000Z', is_read: true });
  const { live, read } = mail([
    first,
    { ...first, subject: 'Ferry', date: '2027-01-02T10:00:00.000Z', is_read: false },
  ]);
  // `getThread` knows nothing here, so the header has to come from the messages: subject and date
  // from the newer one, a count of 2, and 1 unread.
  const header = await findConversation(IN_CLOUD, live, read);
  const { thread_id, account_id, subject, message_count, unread_count, last_message_at } = header!;
  assert.deepEqual(
    [thread_id, account_id, subject, message_count, unread_count, last_message_at],
    [IN_CLOUD, CLOUD, 'Ferry', 2, 1, '2027-01-02T10:00:00.000Z'],
  );
  // An id that names no cloud mailbox and that `getThread` does not know gives null.
  assert.equal(await findConversation('t', live, read), null);
});
