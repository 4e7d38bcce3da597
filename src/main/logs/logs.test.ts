import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { decisionTags, logDecision } from './decisionLog.ts';
import { ENGINE_LOG_MAX_PENDING_CHARS, EngineLog } from './engineLog.ts';
import { installMainLog, installMainLogTee, readMainLogTee } from './mainLog.ts';
import { scrubDiagnosticText } from './scrubDiagnosticText.ts';

const newFolder = () => mkdtempSync(join(tmpdir(), 'logs-'));

const SCRUBBED: [raw: string, clean: string][] = [
  ['see https://x.example/a?token=1 and a.b@c.example ok', 'see [url] and [address] ok'],
  ['to=ada%40mail.example&x, b%2540c.example, jörg@bücher.example.', 'to=[address]&x, [address], [address].'],
  ['C: AUTH PLAIN AGFiYw==', 'C: AUTH PLAIN [scrubbed]'],
  ['S: 250 AUTH=PLAIN LOGIN', 'S: 250 AUTH=PLAIN LOGIN'],
  ['{"user":"ann","password":"a \\" b"}', '{"user":"ann","password":"[scrubbed]"}'],
  ['password: hunter2, next', 'password: [scrubbed], next'],
  ['token: 5 of 7', 'token: 5 of 7'],
  ['access_token=abc&client_secret=d', 'access_token=[scrubbed]&client_secret=[scrubbed]'],
  [
    'engined exited code=77 signal=null, exitCode=-1073741819',
    'engined exited code=77 signal=null, exitCode=-1073741819',
  ],
  ['code=4/0AbC&state=1 code=123456 exited code=x1', 'code=[scrubbed]&state=1 code=[scrubbed] exited code=[scrubbed]'],
  ['authorization: bearer a.b-c, Basic dXNlcjpw', 'authorization: Bearer [scrubbed], Basic [scrubbed]'],
  ['got eyJhbGciOi.J9 and re_0123456789abcdef', 'got [scrubbed] and [scrubbed]'],
];

for (const [raw, clean] of SCRUBBED) {
  test(`log text: ${raw}`, () => assert.equal(scrubDiagnosticText(raw), clean));
}

test('the engine log joins what arrives in pieces, so no secret slips through a gap', () => {
  const dir = newFolder();
  writeFileSync(join(dir, 'engined.log'), '', { mode: 0o644 });
  const log = new EngineLog({ dir, fileName: 'engined.log' });
  const output = Buffer.from('grüße password=hun');
  log.write(output.subarray(0, 3));
  log.write(output.subarray(3));
  log.write('ter2\nnext ');
  log.note('engine ended');
  const lines = readFileSync(log.path, 'utf8').split('\n');
  assert.deepEqual([lines[0], lines[1]], ['grüße password=[scrubbed]', 'next ']);
  assert.match(lines[2] ?? '', /^\[.+\] \[supervisor\] engine ended$/);
  assert.equal(statSync(log.path).mode & 0o777, 0o600);
});

test('an endless line is cut between words and never inside a secret', () => {
  const words = 'word '.repeat(ENGINE_LOG_MAX_PENDING_CHARS / 5);
  // The cut would fall on the blank after the colon, and the second half would no longer look like a secret.
  const tail = `${'x'.repeat(1015)} `;
  for (const text of [`${words}"password": "a b c" ${tail}`, 'x'.repeat(ENGINE_LOG_MAX_PENDING_CHARS + 1)]) {
    const log = new EngineLog({ dir: newFolder(), fileName: 'engined.log' });
    log.write(text);
    log.write('rest\nafter\n');
    const written = readFileSync(log.path, 'utf8');
    assert.doesNotMatch(written, /a b|b c|xrest/);
    assert.match(written, /\nafter\n$/);
    assert.ok(written.split('\n').every((line) => line.length <= ENGINE_LOG_MAX_PENDING_CHARS));
  }
});

test('a full log moves aside, the oldest generation goes, and a failure is told but not thrown', () => {
  const dir = newFolder();
  const log = new EngineLog({ dir, fileName: 'a.log', maxBytes: 10, maxFiles: 2 });
  for (const line of ['one', 'two', 'three 3', 'four 44', 'five 55']) log.write(`${line}\n`);
  const contents = readdirSync(dir).map((name) => [name, readFileSync(join(dir, name), 'utf8')]);
  assert.deepEqual(contents, [
    ['a.log', 'five 55\n'],
    ['a.log.1', 'four 44\n'],
    ['a.log.2', 'three 3\n'],
  ]);

  const errors: unknown[] = [];
  const blocked = new EngineLog({
    dir: join(log.path, 'x'),
    fileName: 'b.log',
    onError: (error) => errors.push(error),
  });
  blocked.write('lost\n');
  assert.equal(errors.length, 2);
});

test('what was decided about a letter is told in tags, without its id, its recipients or words of others', () => {
  const lines = [
    'send decision=cancel rail=native to=1 cc=0 bcc=2',
    'resend-confirm refused no_saved_copy draft=d4f0a1b2',
    'resend refused by gate: expired',
    'domain-send send=d4f0a1b2 to=1 cc=0 bcc=0 outcome=refused reason=Harbour',
  ];
  assert.deepEqual(lines.map(decisionTags), [
    '[send][decision-cancel][rail-native]',
    '[resend-confirm][refused][no-saved-copy]',
    '[resend][refused][expired]',
    '[domain-send][outcome-refused]',
  ]);
});

test('a letter that the Outbox tries again and again is one line, and each answer of the user has its own', () => {
  const lines: unknown[] = [];
  const { warn } = console;
  console.warn = (line: unknown) => void lines.push(line);
  for (const decision of ['confirm', 'confirm', 'replay', 'replay', 'replay']) {
    logDecision(`send decision=${decision} rail=native to=1 cc=0 bcc=0`);
  }
  console.warn = warn;
  const [confirm, replay] = ['confirm', 'replay'].map((one) => `[tavren-mail][send][decision-${one}][rail-native]`);
  assert.deepEqual(lines, [confirm, confirm, replay]);
});

test('the main log keeps category and error names; the full text stays in memory', () => {
  const dir = newFolder();
  const shown: unknown[][] = [];
  const { warn, error } = console;
  console.warn = console.error = (...args: unknown[]) => void shown.push(args);
  const bodyError = Object.assign(new Error('Dear Ann'), { name: 'Not plain' });
  installMainLogTee();
  const restore = installMainLog(dir);
  console.warn('[tavren-mail][sync] account ann@x.example token=1');
  console.error('[tavren-mail][update] failed', new TypeError('body text'), bodyError);
  console.warn('[tavren-mail][live-reader][viewCounts][51234ms] slow');
  console.warn('[tavren-mail][a][b][c][d][e] five');
  console.warn('[tavren-mail][ann@x] odd');
  console.warn({ subject: 'Dear Ann' });
  restore();
  console.warn('after');
  Object.assign(console, { warn, error });

  const lines = readFileSync(join(dir, 'main.log'), 'utf8').trim().split('\n');
  assert.deepEqual(
    lines.map((line) => line.replace(/^\[[^\]]+\] \[supervisor\] /, '')),
    [
      'WARN [tavren-mail][sync] [details omitted]',
      'ERROR [tavren-mail][update] TypeError,Error [details omitted]',
      'WARN [tavren-mail][live-reader][viewCounts][51234ms] [details omitted]',
      'WARN [tavren-mail][a][b][c][d] [details omitted]',
      'WARN [tavren-mail] [details omitted]',
      'WARN [main] [details omitted]',
    ],
  );
  assert.equal(shown.length, 7);
  assert.deepEqual(readdirSync(dir), ['main.log']);
  const [newest] = readMainLogTee(2);
  assert.deepEqual([newest?.level, newest?.message], [2, "{ subject: 'Dear Ann' }"]);
});
