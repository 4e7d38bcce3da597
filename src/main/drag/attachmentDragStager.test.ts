/*
 * Drives the stager against a real temporary folder, with a faked fetch and a clock that moves
 * when a test sets it. The tests start drags through shared helpers, then read the folder and the
 * list of fetched ids to see which copies exist and whether they were reused. They cover naming
 * and reuse, refusals, the timed life of a copy, and cancelling. Folder, list and clock are module
 * variables, so they are reset before each test.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join, resolve, sep } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import type { StartAttachmentDragItem } from '../../../bridge/export.ts';
import { AttachmentDragStager, type AttachmentDragDeps } from './attachmentDragStager.ts';
import { toWireResult } from './dragRequest.ts';

const GRACE_MS = 1000;
const TTL_MS = 10_000;

let folder: string;
let fetched: string[];
let now: number;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'drag-'));
  fetched = [];
  now = 0;
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const item = (attachmentId: string, filename?: string, accountId = 'mine'): StartAttachmentDragItem => ({
  accountId,
  messageId: 'm',
  attachmentId,
  ...(filename !== undefined && { filename }),
});
const drag = (...items: StartAttachmentDragItem[]) => ({ items });
const staged = () => readdirSync(folder).sort();

function createStager(deps: Partial<AttachmentDragDeps> = {}) {
  return new AttachmentDragStager({
    async fetchBytes({ attachmentId }) {
      fetched.push(attachmentId);
      return attachmentId === 'gone'
        ? { ok: false, reason: 'not_found' }
        : { ok: true, bytes: Buffer.from(`bytes of ${attachmentId}`) };
    },
    isAccountOwned: (accountId) => accountId === 'mine',
    makeStagingDir: () => folder,
    writeFile: writeFileSync,
    platform: 'linux',
    removeFile: (path) => rmSync(path, { force: true }),
    removeDir: (path) => rmSync(path, { recursive: true, force: true }),
    existsSync,
    joinPath: join,
    resolvePath: resolve,
    sep,
    now: () => now,
    endGraceMs: GRACE_MS,
    stageTtlMs: TTL_MS,
    ...deps,
  });
}

async function start(stager: AttachmentDragStager, ...items: StartAttachmentDragItem[]) {
  const result = await stager.start(drag(...items));
  // The assertion also narrows the type, so that callers can read token and files. On a refusal
  // its message shows the reason.
  assert(result.ok, JSON.stringify(result));
  return result;
}

test('files are handed over in order, each under a name of its own, and a second drag takes the same copies', async () => {
  const stager = createStager();
  // The file that fails uses up no name or place: the second scan.pdf still becomes "scan
  // (2).pdf". The last name loses its folders and its null character.
  const three = [item('a', 'scan.pdf'), item('gone', 'lost.txt'), item('b', 'scan.pdf'), item('c', '../../c\0.txt')];
  const first = await start(stager, ...three);
  assert.deepEqual(
    first.files.map((path) => basename(path)),
    ['scan.pdf', 'scan (2).pdf', 'c.txt'],
  );
  assert.deepEqual(first.skipped, [{ filename: 'lost.txt', reason: 'not_found' }]);
  const { token } = first;
  assert.deepEqual(toWireResult(first), { ok: true, token, fileCount: 3, skipped: first.skipped });

  fetched = [];
  // three[2] is attachment b, the second file that was staged, hence files[1]. The empty fetch
  // list shows that its copy was reused.
  assert.deepEqual((await start(stager, three[2]!)).files, [first.files[1]]);
  assert.deepEqual([fetched, staged().length], [[], 3]);
  stager.forget('theirs');
  assert.equal(staged().length, 3);
  // Neither drag was ended, yet the copies go: forget does not ask whether a session still holds
  // them.
  stager.forget('mine');
  assert.deepEqual(staged(), []);

  stager.dispose();
  assert.equal(existsSync(folder), false);
});

/**
 * Each row replaces what it needs to reach one refusal. The fake content "bytes of a" is 10 bytes
 * long, so a limit of 3 refuses it per file or in total, depending on which limit is set. The 30
 * items exceed the default of 25.
 */
const refusals: [name: string, items: StartAttachmentDragItem[], deps: Partial<AttachmentDragDeps>, reason: string][] =
  [
    ['nothing', [item(' ')], {}, 'no_files'],
    ['too many files', Array.from({ length: 30 }, (_, index) => item(`${index}`)), {}, 'too_many_items'],
    ['one file of a stranger among others', [item('a'), item('b', 'b', 'theirs')], {}, 'not_owned'],
    ['without a folder', [item('a')], { makeStagingDir: () => '' }, 'no_staging_folder'],
    ['a file that is gone', [item('gone')], {}, 'not_found'],
    ['a file that is too large', [item('a')], { maxBytesPerFile: 3 }, 'too_large'],
    ['more than a drag may carry', [item('a')], { maxTotalBytes: 3 }, 'too_large_together'],
    ['a path that leads out', [item('a')], { joinPath: (dir, name) => join(dir, '..', name) }, 'unsafe_path'],
    [
      'a write that stops half-way',
      [item('a')],
      {
        // Leaves two bytes on the disk before it throws, so the empty folder afterwards shows that
        // the partial file was removed.
        writeFile(path, bytes) {
          writeFileSync(path, bytes.subarray(0, 2));
          throw new Error('disk');
        },
      },
      'write_failed',
    ],
    [
      'a file that stays open to others',
      [item('a')],
      {
        chmodFile() {
          throw new Error('mode');
        },
      },
      'chmod_failed',
    ],
    ['a file without its mark', [item('a')], { platform: 'win32', quarantineFile: () => false }, 'quarantine_failed'],
  ];

test.each(refusals)('refuses %s and leaves nothing behind', async (_name, items, deps, reason) => {
  assert.deepEqual(await createStager(deps).start(drag(...items)), { ok: false, reason });
  assert.deepEqual(staged(), []);
  // These three are decided before the first fetch, so a refused request costs no download.
  if (['no_files', 'too_many_items', 'not_owned'].includes(reason)) assert.deepEqual(fetched, []);
});

test('a copy goes when the last drag that holds it has been over for a while, and is fetched again then', async () => {
  const stager = createStager();
  const first = await start(stager, item('a', 'a.txt'));
  stager.end(first.token);
  // A token that is unknown or no string is ignored without a throw, and ends no other drag.
  for (const unknown of ['drag-9-x', undefined, 7]) stager.end(unknown);
  now = GRACE_MS - 1;
  assert.equal(stager.sweep(), 0);

  const second = await start(stager, item('a', 'a.txt'));
  // The clock is at 1999. The first drag ended at 0 and its session goes, but the second, begun at
  // 999, holds the same key and so keeps the file.
  now += GRACE_MS;
  assert.equal(stager.sweep(), 0, 'the second drag is under way');
  stager.end(second.token);
  now += GRACE_MS - 1;
  assert.equal(stager.sweep(), 0, 'what the second drag left may still be copied');
  // From the second drag's end at 1999 to 2999 is exactly the grace of 1000, and the limit itself
  // counts as over.
  now += 1;
  assert.deepEqual([stager.sweep(), staged()], [1, []]);

  await start(stager, item('a', 'a.txt'));
  assert.deepEqual([fetched, staged()], [['a', 'a'], ['a.txt']]);
  // Without an end the longer limit applies, counted from the start at 2999 to 12999.
  now += TTL_MS;
  assert.deepEqual([stager.sweep(), staged()], [1, []], 'nobody said that it was over');
});

test('a drag that never began takes its copies along, and no others', async () => {
  const stager = createStager();
  stager.end((await start(stager, item('a', 'a.txt'))).token);
  // Both drags hold a, and the first is still within its grace, so cancelling the second removes b
  // alone.
  stager.cancel((await start(stager, item('a', 'a.txt'), item('b', 'b.txt'))).token);
  assert.deepEqual(staged(), ['a.txt']);
});
