/*
 * Checks the functions that prepare what a page sends for a drag: file names, paths, the request
 * itself and its icon.
 */
import assert from 'node:assert/strict';
import { resolve } from 'node:path';
import { test } from 'vitest';
import {
  DRAG_FALLBACK_FILENAME,
  fallbackNameForAttachment,
  isContainedInDir,
  isSafeDragBasename,
  sanitizeDragFilename,
} from './dragFileNames.ts';
import { DRAG_FALLBACK_ICON_PNG_DATA_URL, resolveDragIcon } from './dragIcon.ts';
import { isSafeDragIconDataUrl, parseStartAttachmentDragRequest } from './dragRequest.ts';

test('whatever a sender calls a file, its copy has one harmless name', () => {
  const names: [name: unknown, safe: string][] = [
    ['../../../etc/passwd', 'passwd'],
    ['..\\..\\Windows\\win.ini', 'win.ini'],
    ['C:\\Users\\x\\run.txt', 'run.txt'],
    ['\\\\server\\share\\plan.doc', 'plan.doc'],
    ['．．／secret.key', 'secret.key'],
    ['=?utf-8?B?Li4vLi4vZXZpbC50eHQ=?=', 'evil.txt'],
    ["utf-8''..%2F..%2Fevil.txt", 'evil.txt'],
    ['a\0b.txt', 'ab.txt'],
    ['\0\0', 'fallback'],
    ['..', 'fallback'],
    ['   ', 'fallback'],
    [undefined, 'fallback'],
    ['CON', '_CON'],
    ['line\u2028break.txt', 'linebreak.txt'],
    ['report.pdf. . ', 'report.pdf'],
  ];
  for (const [name, safe] of names) assert.equal(sanitizeDragFilename(name, 'fallback'), safe, String(name));
  // Uncut, the name would fail the length check and come back as "attachment", so the ending shows
  // that it was shortened with its extension kept.
  const long = sanitizeDragFilename(`${'x'.repeat(500)}.pdf`);
  assert(isSafeDragBasename(long) && long.endsWith('x.pdf'));
  for (const fallback of ['../../escape', '/abs/path']) {
    assert.equal(sanitizeDragFilename('', fallback), DRAG_FALLBACK_FILENAME);
  }
  // The third id loses its leading dash and dots before it is cut to 40 characters. Nothing is
  // left of "///", hence the plain fallback.
  assert.deepEqual(['ATT_1', '///', `-..${'9'.repeat(500)}`].map(fallbackNameForAttachment), [
    'attachment-ATT_1',
    DRAG_FALLBACK_FILENAME,
    `attachment-${'9'.repeat(40)}`,
  ]);
});

test('only what lies below the folder is in it', () => {
  const inside = ['/tmp/drag/a', '/tmp/drag/a/../b'];
  // "/tmp/drag-two/a" begins with the folder's name but not with "/tmp/drag/". The comparison
  // includes the separator for that reason.
  const outside = ['/tmp/drag', '/tmp/drag/', '/tmp/drag-two/a', '/tmp/drag/../a', '/etc/passwd', ''];
  const isIn = (path: string) => isContainedInDir('/tmp/drag', path, resolve);
  assert.deepEqual([inside.every(isIn), outside.some(isIn), isContainedInDir('', '/a', resolve)], [true, false, false]);
});

test('a request keeps what names a file, and a picture that is one', () => {
  const file = { accountId: 'a', messageId: 'm', attachmentId: '1' };
  // Bad entries are dropped one by one instead of failing the request: the blank messageId and the
  // null go. The first entry loses its path field and has its accountId trimmed, while its
  // filename keeps its spaces.
  const items = [
    { ...file, accountId: ' a ', filename: ' x ', path: '/etc/passwd' },
    { ...file, messageId: ' ' },
    null,
  ];
  assert.deepEqual(parseStartAttachmentDragRequest({ items, iconDataUrl: 'file:///etc/passwd' }), {
    items: [{ ...file, filename: ' x ' }],
  });
  for (const raw of [undefined, 'x', { items: 'x' }]) {
    assert.deepEqual(parseStartAttachmentDragRequest(raw), { items: [] });
  }
  const png = 'data:image/png;base64,';
  const unsafe = ['https://x/a.png', 'data:image/svg+xml;base64,AAAA', png + 'A'.repeat(600_000), `${png}"><b>`];
  assert.deepEqual(unsafe.filter(isSafeDragIconDataUrl), []);
  assert(isSafeDragIconDataUrl(DRAG_FALLBACK_ICON_PNG_DATA_URL));
  // "AAAA" fits the pattern for a data URL but decodes to 3 bytes, fewer than the 24 needed to
  // read width and height, so the fallback is used.
  assert.equal(resolveDragIcon(`${png}AAAA`), DRAG_FALLBACK_ICON_PNG_DATA_URL);
});
