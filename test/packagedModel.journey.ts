/** The model works in a package as it does here. Nobody would see a missing piece: search by words goes on without it. */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { test } from 'vitest';
import type { InferenceRequest } from '../src/main/embedding/inferenceProcess.ts';
import { resolveBundledMiniLmModelDir } from '../src/main/embedding/modelFiles.ts';
import { packagedVersion } from '../tools/build.ts';

test('the packaged program turns a text into a vector', async () => {
  const version = packagedVersion();
  const modelDir = resolveBundledMiniLmModelDir(join(version, 'resources'));
  const program = spawn(join(version, 'node'), [join(version, 'app', 'main', 'inferenceProgram.js'), modelDir], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    serialization: 'advanced',
    env: {},
  });
  program.send({ id: 1, texts: ['medical check-up'] } satisfies InferenceRequest);
  const [answer] = await once(program, 'message');
  program.kill();
  assert.equal(answer.vectors?.[0]?.length, 384, answer.failure?.message);
});
