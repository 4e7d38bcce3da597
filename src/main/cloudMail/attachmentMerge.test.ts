/*
 * Checks the two steps by which a conversation's missing files are filled in: first deciding
 * whether the cloud must be asked, then copying lists of files from the cloud's messages to the
 * engine's. Both run on bare messages built here, with no store or network.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { AttachmentRef } from '../../engine/mail.ts';
import {
  decideThreadMessagesAttachmentFallback,
  mergePlatformAttachmentMeta,
  type AttachmentMergeMessage,
} from './attachmentMerge.ts';

const file = (attachment_id: string): AttachmentRef => ({
  attachment_id,
  filename: '',
  mime_type: '',
  size_bytes: 1,
  content_id: null,
});
const message = (id: string, header: string | null = null, ...files: string[]): AttachmentMergeMessage => ({
  message_id: id,
  message_id_header: header,
  attachments: files.map(file),
  inline_attachments: [],
});
const plain = message('a');
const withFile = message('b', null, 'x');

test('the cloud is asked for files only where a list says that there are some', () => {
  // Only a hint of true over messages that all lack files leads to a merge. One known file is
  // enough to stay with the engine, and with no messages at all the hint no longer matters.
  const cases: [messages: AttachmentMergeMessage[], hint: boolean | undefined, kind: string][] = [
    [[plain], true, 'merge'],
    [[plain], false, 'engine'],
    [[plain], undefined, 'engine'],
    [[plain, withFile], true, 'engine'],
    [[], true, 'platform-full'],
  ];
  for (const [messages, hint, kind] of cases) {
    assert.deepEqual(decideThreadMessagesAttachmentFallback(messages, hint), { kind });
  }
});

test('each message gets the files of its own twin', () => {
  const filesOf = (ours: AttachmentMergeMessage[], theirs: AttachmentMergeMessage[]) =>
    mergePlatformAttachmentMeta(ours, theirs).map(({ attachments }) =>
      attachments.map((one) => one.attachment_id).join(),
    );
  // Two messages on either side switch off the pairing of a lone message with a lone one, so "a"
  // stays empty in the first case. In the second, " <h> " is trimmed to match "<h>", while a blank
  // header must not pair with another blank one.
  const cases: [string, AttachmentMergeMessage[], AttachmentMergeMessage[], string[]][] = [
    ['by its id', [plain, message('c')], [message('c', null, '1'), message('z', null, '2')], ['', '1']],
    [
      'by its header',
      [message('a', ' <h> '), message('c', ' ')],
      [message('z', '<h>', '1'), message('y', '', '2')],
      ['1', ''],
    ],
    ['as the only one', [plain], [message('z', '<h>', '1')], ['1']],
    ['but not in place of what is known', [withFile], [message('b', null, '1')], ['x']],
    ['nor from nobody', [plain], [], ['']],
  ];
  for (const [name, ours, theirs, files] of cases) assert.deepEqual(filesOf(ours, theirs), files, name);
});
