// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { afterEach, test } from 'vitest';
import type { ExportConversation, ExportMessage } from '../../../bridge/export.ts';
import { MessageRenderer } from '../../data/render/messageRenderer.ts';
import type { MessageModel } from '../../engine/mail.ts';
import { toasts } from '../toast/toasts.ts';
import { createPreparation } from './conversation/preparedMessage.ts';
import { mockBodiesFor } from './data/demonstrationMail.ts';
import { messageExports, type MessageExportPorts } from './messageExports.ts';
import { readerMessageFromModel } from './viewModels.ts';

afterEach(toasts.clear);

const preparation = createPreparation(new MessageRenderer(window));
const [model] = mockBodiesFor('t') as [MessageModel];
const message = (messageId: string, more: Partial<MessageModel>) =>
  readerMessageFromModel({ ...model, message_id: messageId, attachments: [], inline_attachments: [], ...more });
const file = (id: string, content_id: string | null = null) => ({
  attachment_id: id,
  filename: `${id}.png`,
  mime_type: 'image/png',
  size_bytes: 3,
  content_id,
});

const LETTER = message('letter', {
  body_html: '<p onclick="x()">Boats <img src="cid:boat"></p><img src="https://a.example/p.png">',
  attachments: [file('plan')],
  inline_attachments: [file('boat', '<boat>')],
});

function exporting(messages: (typeof LETTER)[], live: Partial<MessageExportPorts['live']> = {}) {
  const printed: (ExportMessage | ExportConversation)[] = [];
  const ports = {
    printMessage: async (what: ExportMessage | ExportConversation) => (printed.push(what), { ok: true }),
    fetchAttachmentContent: async () => ({ ok: true, contentBase64: 'AAAA' }),
    ensureThreadBodies: async () => ({ ok: false, reason: 'offline' }),
    ...live,
  } as unknown as MessageExportPorts['live'];
  return { printed, ...messageExports({ live: ports, preparation }, { threadId: 't', subject: 'Boats', messages }) };
}

test('what is printed shows its own pictures, asks nobody for others, and leaves out what a draft holds', async () => {
  const draft = message('draft', { labels: ['drafts'], body_html: '<style>p{}</style>', body_text: 'Not yet' });
  const { printed, onPrint, onPrintConversation } = exporting([LETTER, draft]);
  assert.equal(await onPrint!(), undefined);
  const [paper] = printed as ExportMessage[];
  assert.equal(paper!.messageId, 'letter');
  assert.match(paper!.renderedHtml!, /src="data:image\/png;base64,AAAA"/);
  assert.doesNotMatch(paper!.renderedHtml!, /onclick|cid:| src="http/);

  await onPrintConversation!();
  const [, whole] = printed as [ExportMessage, ExportConversation];
  assert.deepEqual(
    whole.messages.map(({ messageId, bodyHtml }) => [messageId, bodyHtml === null]),
    [
      ['letter', false],
      ['draft', true],
    ],
  );
  assert.equal(exporting([LETTER]).onPrintConversation, undefined);
});

test('a message whose text cannot be had is not exported as an empty one; its files are', async () => {
  const bare = { ...LETTER, bodyHtml: null, bodyText: null, inlineAttachments: [] };
  const asked: unknown[] = [];
  const { printed, onPrint, onSaveAsEml, onSaveAllAttachments } = exporting([bare, message('later', {})], {
    async saveAllMessageAttachments({ messageId, attachments }) {
      asked.push(messageId, attachments);
      return { ok: true, saved: [{ path: '/d/plan.png', filename: 'plan.png' }], failed: [] };
    },
  });
  assert.equal(onSaveAsEml, undefined);
  assert.equal(await onPrint!(), undefined);
  assert.equal(printed.length, 1);
  assert.match(JSON.stringify(await exporting([bare]).onPrint!()), /has not arrived yet/);
  await onSaveAllAttachments!();
  assert.deepEqual(asked, ['letter', [{ attachmentId: 'plan', filename: 'plan.png' }]]);
  assert.deepEqual(
    toasts.snapshot().map((toast) => toast.message),
    ['Saved plan.png in d.'],
  );
});
