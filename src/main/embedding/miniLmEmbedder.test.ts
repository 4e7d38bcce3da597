/** The real model in its real process. */
import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, test, vi } from 'vitest';
import { until } from '../../../tools/until.ts';
import { getMiniLmEmbedderStatus, getMiniLmLastLoadError } from './embedderStatus.ts';
import { prepareEmbedText } from './embedText.ts';
import {
  createMiniLmEmbedder,
  scheduleMiniLmWarmup,
  stopMiniLmEmbedder,
  warmMiniLmEmbedder,
} from './miniLmEmbedder.ts';
import {
  computeMiniLmModelSizeBytes,
  resolveBundledMiniLmLocalModelPath,
  resolveBundledMiniLmModelDir,
} from './modelFiles.ts';
import { cosineDense } from './vectorMath.ts';

/**
 * Loads the shipped model through the public functions of the embedder and looks at its child
 * process from outside, with `pgrep`, `ps` and `/proc`, so it needs a system that has them. Broken
 * or foreign models are made as changed copies in a temporary folder, which goes at the end. The
 * embedder module keeps its processes and its last warm-up between tests. Stopping the processes
 * after each test keeps a later one from counting those of an earlier one.
 */
const resources = join(import.meta.dirname, '..', '..', '..', 'resources');
/**
 * `localModelPath` takes precedence over `cacheDir`, so the folder that does not exist is never
 * looked into.
 */
const shipped = { cacheDir: '/nowhere', localModelPath: resolveBundledMiniLmLocalModelPath(resources) };
const folder = mkdtempSync(join(tmpdir(), 'tavren-embedder-'));
const longText = 'Please bring the signed papers to the meeting on Friday. '.repeat(30);

afterEach(stopMiniLmEmbedder);
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** The processes with the model that another has started. */
const modelProcessesOf = (parent: number) =>
  spawnSync('pgrep', ['-P', String(parent), '-f', 'inferenceProgram'], { encoding: 'utf8' })
    .stdout.split('\n')
    .filter(Boolean);

/**
 * A failed load gives undefined and does not throw, so the reason is fetched for the assertion
 * message.
 */
async function loadShipped() {
  const embedder = await createMiniLmEmbedder(shipped);
  assert.ok(embedder, getMiniLmLastLoadError());
  return embedder;
}

/** A model of its own kind: it answers the numbers that it got, in the wrong shape. */
function writeOtherModel(path: string): void {
  // One protobuf field: a key byte with the number and wire type, then a small integer or a length
  // and its bytes. Key, integer and length get one byte each, so field numbers must stay below 16
  // and the rest below 128. The largest part, the graph, has 92 bytes.
  const field = (number: number, value: string | number[] | number) =>
    typeof value === 'number'
      ? [number << 3, value]
      : [(number << 3) | 2, value.length, ...(typeof value === 'string' ? Buffer.from(value) : value)];
  // Describes a tensor of shape [1, n] by its name and ONNX element type: 7 is int64, 1 is float.
  const tensor = (name: string, type: number) => [
    ...field(1, name),
    ...field(2, field(1, [...field(1, type), ...field(2, [...field(1, field(1, 1)), ...field(1, field(2, 'n'))])])),
  ];
  // The last three bytes are field 20 with the value 2, which marks the attribute as an integer.
  // They are written by hand because the key, 20 << 3 = 160, needs two bytes and `field` writes
  // one.
  const toFloat = [...field(1, 'to'), ...field(3, 1), 0xa0, 0x01, 2];
  const cast = [...field(1, 'input_ids'), ...field(2, 'out'), ...field(4, 'Cast'), ...field(5, toFloat)];
  const graph = [
    ...field(1, cast),
    ...field(2, 'g'),
    ...field(11, tensor('input_ids', 7)),
    ...field(12, tensor('out', 1)),
  ];
  writeFileSync(path, Buffer.from([...field(1, 8), ...field(7, graph), ...field(8, field(2, 13))]));
}

/** A copy of the shipped model in which something is different. */
function changedModel(name: string, change: (modelDir: string) => void) {
  // The change is made to a copy, so the shipped files stay as they are for the other tests.
  const localModelPath = join(folder, name);
  cpSync(shipped.localModelPath, localModelPath, { recursive: true });
  change(join(localModelPath, 'Xenova', 'all-MiniLM-L6-v2'));
  return { ...shipped, localModelPath };
}

test('texts of any script get the vectors that the model is known for', async () => {
  const references = JSON.parse(readFileSync(join(import.meta.dirname, 'referenceTexts.json'), 'utf8')) as {
    text: string;
    vector: number[];
  }[];
  const { embed, modelVersion, dims } = await loadShipped();
  assert.deepEqual([modelVersion, dims, getMiniLmEmbedderStatus().model], ['Xenova/all-MiniLM-L6-v2', 384, 'ready']);
  const vectors = await embed(references.map(({ text }) => text));
  for (const [index, { text, vector }] of references.entries()) {
    // Compares directions and leaves room for small differences in the 384 numbers.
    const likeness = cosineDense(vectors[index]!, Float32Array.from(vector));
    assert.ok(likeness > 0.98, `${likeness} for "${text}"`);
  }
  // The embedder trims each text, so the first two reach the model as the same empty string. It
  // also cuts the ten million characters before they are sent to the process.
  const [empty, blank, unit] = await embed(['', ' \n', 'x'.repeat(1e7)]);
  assert.deepEqual(empty, blank);
  assert.ok(Math.abs(Math.hypot(...unit!) - 1) < 1e-5);
});

test('the model reaches no network and writes no file', async () => {
  // A text goes through first, so the files are looked at after the model has been loaded and
  // used.
  await (await loadShipped()).embed([longText]);
  const [pid] = modelProcessesOf(process.pid);
  const open = readdirSync(`/proc/${pid}/fd`).map((file) => readlinkSync(`/proc/${pid}/fd/${file}`));
  // Regular files show up as absolute paths, while sockets and pipes do not. Devices are left out
  // because the ignored standard streams point to one.
  assert.deepEqual(
    open.filter((path) => path.startsWith('/') && !path.startsWith('/dev/')),
    [],
  );
  assert.equal(open.filter((path) => path.startsWith('socket:')).length, 1, 'only that to the main process');
});

test('a model that cannot be loaded is a status', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Each key names a case and is also the text that the load error must contain, in upper or lower
  // case.
  const unusable = {
    'no such file': { cacheDir: join(folder, 'nothing') },
    'missing [UNK]/[CLS]/[SEP]': changedModel('vocabulary', (dir) =>
      writeFileSync(join(dir, 'vocab.txt'), '[UNK]\n[SEP]\n'),
    ),
    'protobuf parsing failed': changedModel('half', (dir) => {
      const path = join(dir, 'onnx', 'model_quantized.onnx');
      // The file is still there but ends too early, so the load gets as far as parsing it.
      writeFileSync(path, readFileSync(path).subarray(0, 10_000_000));
    }),
  };
  for (const [reason, options] of Object.entries(unusable)) {
    assert.equal(await createMiniLmEmbedder(options), undefined);
    assert.ok(getMiniLmLastLoadError()?.toLowerCase().includes(reason.toLowerCase()), getMiniLmLastLoadError());
    // The undefined field has to be written out, because a strict comparison tells it from a
    // missing one.
    const status = { model: 'model_unavailable', index: 'ok', lastIndexErrorClass: undefined };
    assert.deepEqual(getMiniLmEmbedderStatus(), status);
  }
  assert.deepEqual(modelProcessesOf(process.pid), []);
  // Three failed loads in a row warn once.
  assert.equal(warn.mock.calls.length, 1);
  warn.mockRestore();

  const other = changedModel('other', (dir) => writeOtherModel(join(dir, 'onnx', 'model_quantized.onnx')));
  // This load succeeds, because loading sends no text and so no output shape is seen. The mismatch
  // shows with the first text: "one" becomes three tokens with the two special ones around it,
  // hence [1,3].
  const embedder = await createMiniLmEmbedder(other);
  assert.ok(embedder, getMiniLmLastLoadError());
  await assert.rejects(embedder.embed(['one']), {
    message: "MiniLM output 'out' has unexpected shape [1,3] — want [1, seq, 384]",
  });
});

test('when the process dies or is stopped, its texts have failed and the next ones start another', async () => {
  const { embed } = await loadShipped();
  const batch = Array<string>(32).fill(longText);
  // Not awaited, so the process can be killed while the 32 long texts are still being worked on.
  const dying = embed(batch);
  const [first] = modelProcessesOf(process.pid);
  process.kill(Number(first), 'SIGKILL');
  await assert.rejects(dying, { message: 'the process of the search model ended (SIGKILL)' });

  // The rejection above means that the dead process has been forgotten, so this call starts a
  // second one. The call after the stop starts a third.
  const stopped = embed(batch);
  stopMiniLmEmbedder();
  await assert.rejects(stopped, { name: 'InferenceStopped' });
  assert.equal((await embed(['again']))[0]!.length, 384);
});

test('a short text does not wait for a long batch', async () => {
  const { embed } = await loadShipped();
  const answered: string[] = [];
  // The batch is sent first, to the same process. The question can overtake it only because the
  // process takes turns between texts.
  const batch = embed(Array<string>(32).fill(longText)).then(() => answered.push('batch'));
  await embed(['medical check-up']).then(() => answered.push('question'));
  await batch;
  assert.deepEqual(answered, ['question', 'batch']);
});

test('the model is loaded once for all who ask, late, and not again after a failure', async () => {
  const timers: (() => void)[] = [];
  // `clearTimer` does nothing on purpose: the test can then fire a cancelled timer by hand and see
  // that no load begins.
  const scheduler = { setTimer: (run: () => void) => timers.push(run), clearTimer: () => {} };
  const cancelled = scheduleMiniLmWarmup(shipped, undefined, scheduler);
  cancelled.cancel();
  timers[0]!();
  assert.equal(await cancelled.promise, 'cancelled');
  assert.deepEqual(modelProcessesOf(process.pid), []);

  const begun = scheduleMiniLmWarmup(shipped, undefined, scheduler);
  timers[1]!();
  // Comes too late: the promise already follows the load, so this cancel changes nothing and the
  // embedder still arrives.
  begun.cancel();
  const embedder = await begun.promise;
  assert.ok(typeof embedder === 'object');
  // The options are compared by content, so a copy of them gets the same embedder.
  assert.equal(await warmMiniLmEmbedder({ ...shipped }), embedder);

  const late = { cacheDir: join(folder, 'late') };
  assert.equal(await warmMiniLmEmbedder(late), undefined);
  // The files are there now, but the failure is remembered for these options, so the next call
  // does not look again.
  cpSync(shipped.localModelPath, late.cacheDir, { recursive: true });
  assert.equal(await warmMiniLmEmbedder(late), undefined);

  // Only the latest options are remembered, and those were of the other folder, so this starts a
  // new load. The process is already running when the call returns, which gives the stop something
  // to end.
  const interrupted = warmMiniLmEmbedder(shipped);
  stopMiniLmEmbedder();
  assert.equal(await interrupted, undefined);
  const killed = warmMiniLmEmbedder(shipped);
  // The one that was just stopped may still be ending.
  process.kill(Number(modelProcessesOf(process.pid).at(-1)), 'SIGKILL');
  assert.equal(await killed, undefined);
  assert.ok(await warmMiniLmEmbedder(shipped), 'a load that was stopped has not failed');
});

test.each([
  ['quits', 'process.exit(0)', [0, null]],
  ['crashes', "process.kill(process.pid, 'SIGKILL')", [null, 'SIGKILL']],
])('the process ends with a program that %s in the middle of a text', async (_, end, exit) => {
  // A program of its own starts the model, so that it can end without the test. It reports "busy"
  // only after the texts have been handed over, and ends as soon as anything arrives on its input.
  const script = `
    const { createMiniLmEmbedder } = await import(${JSON.stringify(join(import.meta.dirname, 'miniLmEmbedder.ts'))});
    const { embed } = await createMiniLmEmbedder(${JSON.stringify(shipped)});
    void embed(Array(320).fill(${JSON.stringify(longText)}));
    process.stdin.on('data', () => { ${end} });
    console.log('busy');`;
  const program = spawn(process.execPath, ['--input-type=module', '-e', script], {
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  await once(program.stdout, 'data');
  const [pid] = modelProcessesOf(program.pid!);
  assert.ok(pid);
  program.stdin.write('now');
  // The event carries the exit code and the signal, of which one is null.
  assert.deepEqual(await once(program, 'exit'), exit);
  // Nobody may have asked yet how it ended.
  const state = () => spawnSync('ps', ['-o', 'stat=', '-p', pid], { encoding: 'utf8' }).stdout;
  // No output means that the process is gone. A state that begins with Z is a process that has
  // ended but whose exit status was not collected yet.
  await until('the process has ended', () => /^Z|^$/.test(state()), 1000);
});

test('of a message the model reads the subject and the words of the text', () => {
  // Only the ends of a subject are trimmed, while each run of white space in a body becomes one
  // space. An empty part brings no line break. The whole is cut at 2000 characters: "Long" and the
  // break take 5, which leaves 1995.
  const cases: [subject: string | undefined, body: string | undefined, text: string][] = [
    ['  Two  spaces ', ' see \n\n  you\tthere ', 'Two  spaces\nsee you there'],
    ['Lunch', ' ', 'Lunch'],
    [undefined, 'Bring bread', 'Bring bread'],
    ['  ', undefined, ''],
    ['Long', 'x'.repeat(5000), `Long\n${'x'.repeat(1995)}`],
  ];
  for (const [subject, body, text] of cases) assert.equal(prepareEmbedText(subject, body), text);
});

test('the size of a model is that of its files', () => {
  const modelDir = join(folder, 'sized');
  mkdirSync(join(modelDir, 'onnx'), { recursive: true });
  for (const [name, bytes] of Object.entries({ a: 100, b: 200, 'onnx/c': 300 })) {
    writeFileSync(join(modelDir, name), Buffer.alloc(bytes));
  }
  // The link points to a file of 100 bytes. If it were followed, the sum would be 700 and not 100
  // + 200 + 300 = 600.
  symlinkSync('a', join(modelDir, 'link'));
  assert.equal(computeMiniLmModelSizeBytes(modelDir), 600);
  // A folder that is not there has no size, which is not the same as 0.
  assert.equal(computeMiniLmModelSizeBytes(join(modelDir, 'none')), undefined);
  assert.ok(computeMiniLmModelSizeBytes(resolveBundledMiniLmModelDir(resources))! > 20_000_000);
});
