import assert from 'node:assert/strict';
import { test } from 'vitest';
import { stagedFileMark } from '../../../shared/compose/stagedFiles.ts';
import { typedTextToHtml } from '../../../shared/compose/plainText.ts';
import { toCloudLetter } from './cloudLetter.ts';
import { seedDraft } from './seedDraft.ts';

const MARK = stagedFileMark('a'.repeat(64));
const FILE = { name: 'plan.pdf', mime: 'application/pdf', sizeBytes: 3, sha256: 'a'.repeat(64) };
const draft = seedDraft('one', { kind: 'new' }, 'ann@home.example');

test('a letter for the cloud is plain as it was typed, or markup with its pictures in it, and nobody smuggles a file in', () => {
  const bodyHtml = typedTextToHtml('1 < 2\n\n  & so on');
  const plain = toCloudLetter({ ...draft, bodyFormat: 'plain', bodyHtml }, () => assert.fail());
  assert.deepEqual(plain, { text: '1 < 2\n\n  & so on', attachments: [] });

  const picture = (src: string) => `<img alt="a > b" src="${src}">`;
  const smuggled = picture(`data:image/png;base64,${MARK}`);
  const letter = toCloudLetter(
    {
      ...draft,
      bodyHtml: `<p>cid:logo ${picture('cid:Logo%20one')}${picture('cid:gone')}${smuggled}</p>`,
      attachments: [
        { ...FILE, id: 'f' },
        { ...FILE, id: 'lost', sha256: '' },
      ],
      inlineParts: [{ ...FILE, mime: 'image/png', cid: 'logo one' }],
    },
    (html) => html,
  );
  assert.deepEqual(letter, {
    html: `<p>cid:logo ${picture(`data:image/png;base64,${MARK}`)}${picture('cid:gone')}${smuggled.replace('file:', 'file&#58;')}</p>`,
    attachments: [{ filename: 'plan.pdf', mimeType: 'application/pdf', base64: MARK }],
  });
});
