/*
 * Checks how the outcome of an export becomes words for the user. The first test feeds single
 * failure reasons to `exportFailureText`; the second sends whole outcomes through `tellExport`,
 * which splits them into a passing notice and a lasting remark. Both walk a table of cases, and no
 * state is shared between them.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { STILL_ON_ITS_WAY } from '../../engine/notices.ts';
import { EXPORT_FAILED_REASON, formatExportOutcome, type ExportOutcome } from './exportHandlers.ts';
import { exportFailureText, tellExport } from './exportWords.ts';

test('a failure is told in words, without a code or a path', () => {
  // A string must match exactly, a pattern only in part. The last two rows show the fallback:
  // `bad_payload` starts in lower case and gets the general sentence, while a reason that is
  // already a sentence comes back unchanged.
  const cases: [reason: string, sentence: string | RegExp][] = [
    ["ENOSPC: no space left on device, write '/home/ada/a.pdf'", 'The disk is full.'],
    ["EACCES: permission denied, open '/home/ada/a.pdf'", 'You may not write there. Choose another folder.'],
    ["ENOENT: no such file or directory, open '/home/ada/a.pdf'", /^The file couldn’t be written/],
    ['write_failed', /^The file couldn’t be written/],
    ['offline: imap.a.example: the server closed the connection', /can’t be reached/],
    [STILL_ON_ITS_WAY, /^It is still on its way/],
    ['engine_error: engine exited', 'The mail engine is not running.'],
    ['raw_unavailable_platform', /in the cloud/],
    ['no_jwt', /^It needs a sign-in to Tavren/],
    ['network:connect ECONNREFUSED 192.0.2.7:443', /^The Tavren cloud can’t hand it out right now/],
    ['bad_payload', EXPORT_FAILED_REASON],
    ['No printer is available.', 'No printer is available.'],
  ];
  for (const [reason, sentence] of cases) {
    const text = exportFailureText(reason);
    if (typeof sentence === 'string') assert.equal(text, sentence);
    else assert.match(text, sentence);
  }
});

test('good news may pass, and what went wrong or is missing stays in the strip', () => {
  // Backslashes here and slashes in the cases below prove that both kinds of path are split.
  const saved = (...names: string[]) =>
    names.map((filename) => ({ filename, path: `C:\\Users\\ada\\Downloads\\${filename}` }));
  // Gives every name the same reason; two calls spread together make a list with mixed causes.
  const failed = (reason: string, ...names: string[]) => names.map((filename) => ({ filename, reason }));
  // `/Boats.eml` has an empty folder name, so its notice ends without "in …".
  const cases: [outcome: ExportOutcome, notice: string | undefined, remark: string | undefined][] = [
    [{ ok: true }, undefined, undefined],
    [{ ok: false, reason: 'canceled', canceled: true }, undefined, undefined],
    [{ ok: false, saved: [], failed: [], canceled: true }, undefined, undefined],
    [{ ok: true, path: '/home/ada/Mail/Boats.eml', raw: true }, 'Saved Boats.eml in Mail.', undefined],
    [{ ok: true, path: '/Boats.eml', partial: ['a.pdf'] }, 'Saved Boats.eml.', 'Missing in it: a.pdf.'],
    [{ ok: true, saved: saved('a.txt', 'a (2).txt'), failed: [] }, 'Saved 2 files in Downloads.', undefined],
    [
      { ok: false, saved: saved('a.txt'), failed: failed('not_found', 'b.txt') },
      'Saved a.txt in Downloads.',
      'b.txt not saved. The mail server no longer has it.',
    ],
    [
      { ok: false, saved: [], failed: failed('disk_full', 'a.txt', 'b.txt') },
      undefined,
      '2 files not saved. The disk is full.',
    ],
    [
      { ok: false, saved: [], failed: [...failed('disk_full', 'a.txt'), ...failed('no_engine', 'b.txt')] },
      undefined,
      'a.txt: The disk is full.; b.txt: The mail engine is not running.',
    ],
  ];
  for (const [outcome, notice, remark] of cases) {
    const told = tellExport(outcome);
    // The remark is an outcome itself, so it is compared as the line that `formatExportOutcome`
    // makes of it; `&&` lets a missing one stay undefined.
    assert.deepEqual([told.notice, told.remark && formatExportOutcome(told.remark)], [notice, remark]);
  }
});
