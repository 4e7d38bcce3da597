/**
 * The process in which the model runs. Here each text would hold every window up, and a thread that is ended in the middle of
 * an inference takes the whole program with it.
 */
import { spawn } from 'node:child_process';
import { extname, join } from 'node:path';

export interface InferenceRequest {
  id: number;
  texts: readonly string[];
}

export type InferenceAnswer =
  | { id: number; vectors: Float32Array[] }
  | { id: number; failure: { message: string; code?: string | undefined } };

export type Inference = ReturnType<typeof createInference>;

/** Ended on purpose, which is no failure of the model. */
export class InferenceStopped extends Error {
  override name = 'InferenceStopped';
}

/** Ended from outside, as when memory runs out, which says nothing of the model. */
export class InferenceKilled extends Error {
  override name = 'InferenceKilled';
}

/** Beside this module, in the sources as in a build. */
const PROGRAM = join(import.meta.dirname, `inferenceProgram${extname(import.meta.filename)}`);

function startProcess(modelDir: string, onEnd: () => void) {
  const waiting = new Map<number, PromiseWithResolvers<Float32Array[]>>();
  let lastId = 0;
  const child = spawn(process.execPath, [PROGRAM, modelDir], {
    // What it writes may hold a text.
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    serialization: 'advanced',
    env: {},
    windowsHide: true,
  });
  function end(reason: Error): void {
    onEnd();
    child.kill('SIGKILL');
    for (const { reject } of waiting.values()) reject(reason);
    waiting.clear();
  }
  child.on('error', end);
  child.on('exit', (code, signal) => {
    const Reason = signal === 'SIGKILL' ? InferenceKilled : Error;
    end(new Reason(`the process of the search model ended (${signal ?? code})`));
  });
  child.on('message', (message) => {
    const answer = message as InferenceAnswer;
    const request = waiting.get(answer.id);
    waiting.delete(answer.id);
    if ('vectors' in answer) request?.resolve(answer.vectors);
    else request?.reject(Object.assign(new Error(answer.failure.message), { code: answer.failure.code }));
  });
  return {
    end,
    ask(texts: readonly string[]): Promise<Float32Array[]> {
      const request = Promise.withResolvers<Float32Array[]>();
      const id = ++lastId;
      waiting.set(id, request);
      child.send({ id, texts } satisfies InferenceRequest, (error) => error && end(error));
      return request.promise;
    },
  };
}

export function createInference(modelDir: string) {
  let running: ReturnType<typeof startProcess> | undefined;
  const start = () => {
    const started = startProcess(modelDir, () => {
      if (running === started) running = undefined;
    });
    return started;
  };
  return {
    /** Starts the process where none runs. Without any text it answers once the model is loaded. */
    async embed(texts: readonly string[]): Promise<Float32Array[]> {
      running ??= start();
      return running.ask(texts);
    },
    /** At once. Who waits for an answer gets an error. */
    stop: () => running?.end(new InferenceStopped('the search model was stopped')),
  };
}
