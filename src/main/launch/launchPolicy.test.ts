import assert from 'node:assert/strict';
import { test } from 'vitest';
import { FORBIDDEN_PACKAGED_ENV, forbiddenPackagedEnv, forbiddenPackagedSwitches } from './launchPolicy.ts';

const SWITCHES = [
  { name: 'a switch that only the runtime saw', parsed: ['remote-debugging-port'], refused: ['remote-debugging-port'] },
  {
    name: 'arguments with values, unknown members of the inspect family, letter case and underscores',
    argv: [
      '--inspect-brk=0.0.0.0:9229',
      '--remote-debugging-port',
      '-Inspect-Wait',
      '--inspect_port=1',
      '--proxy-server=a\nb',
    ],
    refused: ['inspect-brk', 'inspect-port', 'inspect-wait', 'proxy-server', 'remote-debugging-port'],
  },
  { name: 'harmless arguments', argv: ['--no-sandbox', 'inspect', '--inspector', 'x--inspect', 7], refused: [] },
  { name: 'an unpackaged start', isPackaged: false, argv: ['--inspect'], parsed: ['inspect'], refused: [] },
];

for (const { name, isPackaged = true, argv = [], parsed = [], refused } of SWITCHES) {
  test(`switches: ${name}`, () => {
    const hasSwitch = (asked: string) => {
      // This name is on the forbidden list, so each packaged case meets the error: it has to count
      // as absent without ending the search for the others.
      if (asked === 'host-rules') throw new Error('no command line yet');
      return parsed.includes(asked);
    };
    assert.deepEqual(forbiddenPackagedSwitches({ isPackaged, hasSwitch, argv }), refused);
  });
}

test('environment: each variable alone, in any case, even empty; never a relative of it', () => {
  const refusedOf = (env: NodeJS.ProcessEnv, isPackaged = true) => forbiddenPackagedEnv({ isPackaged, env });
  for (const name of FORBIDDEN_PACKAGED_ENV) assert.deepEqual(refusedOf({ HOME: '/', [name]: '' }), [name]);
  // Names come back as they were spelled, sorted by character code: capitals come before small
  // letters, and the underscore before the s of https.
  assert.deepEqual(refusedOf({ https_proxy: 'x', http_proxy: '', SSLKEYLOGFILE: 'x', All_Proxy: 'x' }), [
    'All_Proxy',
    'SSLKEYLOGFILE',
    'http_proxy',
    'https_proxy',
  ]);
  // A key whose value is undefined is listed among the keys, yet does not count as set.
  assert.deepEqual(refusedOf({ PATH: '/bin', NO_PROXY: '*', MY_HTTPS_PROXY_NOTE: 'x', HTTP_PROXY: undefined }), []);
  assert.deepEqual(refusedOf({ HTTP_PROXY: 'x' }, false), []);
});
