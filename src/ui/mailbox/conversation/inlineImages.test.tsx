// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, renderHook, waitFor } from '@testing-library/react';
import { test } from 'vitest';
import { IPC } from '../../../../bridge/channels.ts';
import type { ReaderMessageVM } from '../../message/viewModels.ts';
import { installTestBridge } from '../../testBridge.ts';
import { useInlineImages } from './useInlineImages.ts';

test('a letter that is open before its mailbox is connected gets its pictures once it is', async () => {
  let answer: object = { ok: false, reason: 'offline: mail.x.example: connection refused' };
  const { push } = installTestBridge({ [IPC.fetchAttachmentContent]: () => answer });
  const message = {
    accountId: 'acc:ada',
    messageId: 'a',
    bodyHtml: '<img src="cid:logo@x">',
    inlineAttachments: [{ id: '2', name: 'logo.png', sizeBytes: 4, mime: 'image/png', contentId: '<logo@x>' }],
  } as unknown as ReaderMessageVM;
  const { result } = renderHook(() => useInlineImages('t'));
  const state = () => result.current.stateOf('logo@x', message);
  act(() => result.current.loadFor('a', '', message));
  await waitFor(() => assert.equal(state(), 'failed'));
  answer = { ok: true, contentBase64: 'iVBORw0KGgo=' };
  act(() => push(IPC.engineEvent, { event: 'sync_status', account_id: 'acc:ada', state: { state: 'syncing' } }));
  await waitFor(() => assert.equal(state(), 'ready'));
});
