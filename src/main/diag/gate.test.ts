import assert from 'node:assert/strict';
import { test } from 'vitest';
import { describeConsentQuestion, diagShouldStart, grantedDiagTiers, resolvePackagedDiagConsent } from './gate.ts';

const ON = { TAVREN_MAIL_DIAG: '1' };
const ASKED = { ...ON, TAVREN_MAIL_DIAG_ALLOW_PACKAGED: '1' };

test('a packaged program opens only for a person, and asks each time', async () => {
  const opens = (env: Record<string, string>, isPackaged: boolean, packagedConsent: boolean) =>
    diagShouldStart({ env, isPackaged, packagedConsent });
  assert.deepEqual(
    [opens(ON, false, false), opens({ TAVREN_MAIL_DIAG: 'true' }, false, true), opens(ASKED, true, true)],
    [true, false, true],
  );
  assert.deepEqual([opens(ON, true, true), opens(ASKED, true, false)], [false, false]);

  const questions: object[] = [];
  const resolve = (env: Record<string, string>, answer: unknown, isPackaged = true) =>
    resolvePackagedDiagConsent({
      env,
      isPackaged,
      async prompt(question) {
        questions.push(question);
        if (answer instanceof Error) throw answer;
        return answer as boolean;
      },
    });
  assert.deepEqual([await resolve(ON, true), await resolve(ASKED, true, false), questions.length], [false, false, 0]);
  for (const answer of [true, true, false, 'yes', new Error('no display')]) {
    assert.equal(await resolve(ASKED, answer), answer === true);
  }
  assert.equal(questions.length, 5);
});

test('the question names just what was asked for', () => {
  const detailOf = (tiers: object) =>
    describeConsentQuestion({ tiers: { debug: false, eval: false, writes: false, ...tiers } }).detail;
  assert.equal(detailOf({}).match(/•/g)!.length, 1);
  assert.match(detailOf({ writes: true }), / {2}• mark, flag, archive and move your mail\n\nIt cannot send mail\./);
  const all = { TAVREN_MAIL_DIAG_ALLOW_DEBUG: '1', TAVREN_MAIL_DIAG_ALLOW_EVAL: '1' };
  assert.deepEqual([grantedDiagTiers(all, false).eval, grantedDiagTiers(all, true).eval], [true, false]);
});
