/*
 * Checks that a type is read from the leading bytes, that declared types fall into families, and
 * that a declared type at odds with the bytes is marked.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { detectMime, family, stagedIntegrity } from './fileType.ts';

const PNG = Buffer.from('\u0089PNG\r\n\u001a\n', 'latin1');

test('a file is known by its first bytes, and one that is not what its name says is marked', () => {
  // Near misses stand beside the hits: "WEB" is one letter short, and "BMW 2002" shares only its
  // first two letters with a bitmap.
  const heads: [head: string, mime: string | undefined][] = [
    ['%PDF-1.7', 'application/pdf'],
    ['RIFF\u0004\0\0\0WEBP', 'image/webp'],
    ['RIFF\u0004\0\0\0WEB', undefined],
    ['BM\u0001\u0002\u0003\u0004\0\0\0\0', 'image/bmp'],
    ['BMW 2002', undefined],
    ['\0\0\0\u0018ftypmp42', 'video/mp4'],
    ['', undefined],
  ];
  for (const [head, mime] of heads) assert.equal(detectMime(Buffer.from(head, 'latin1')), mime, head);
  const types = ['IMAGE/JPG; name=x', 'application/vnd.oasis.opendocument.text', 'model/stl'];
  assert.deepEqual(types.map(family), ['jpeg', 'zip', undefined]);

  const isMismatch = (bytes: Buffer, declared: string) => stagedIntegrity(bytes, declared).typeMismatch;
  assert.deepEqual(
    [isMismatch(PNG, 'application/pdf'), isMismatch(PNG, 'image/png'), isMismatch(Buffer.from('hi'), 'text/plain')],
    [true, false, false],
  );
  assert.equal(
    stagedIntegrity(Buffer.from('abc'), 'text/plain').sha256,
    'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad',
  );
});
