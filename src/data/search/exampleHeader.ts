/** For tests: a conversation in which only what a test says is special. */
import type { ThreadHeader } from '../../engine/mail.ts';

export function exampleHeader(thread_id: string, fields: Partial<ThreadHeader> = {}): ThreadHeader {
  return {
    thread_id,
    account_id: 'acc:me@mail.example',
    subject: null,
    snippet: null,
    participants: [],
    message_count: 1,
    unread_count: 0,
    has_attachment: false,
    labels: ['inbox'],
    last_message_at: '2026-03-01T12:00:00.000Z',
    importance: 'normal',
    ...fields,
  };
}
