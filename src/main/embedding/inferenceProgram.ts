/**
 * The program of the inference process: it gets texts and answers with vectors. It has no key, does not know where the mail
 * lies, and what it reads is written nowhere.
 */
import { constants, setPriority } from 'node:os';
import type { InferenceAnswer, InferenceRequest } from './inferenceProcess.ts';
import { loadMiniLmModel } from './miniLmModel.ts';

setPriority(constants.priority.PRIORITY_BELOW_NORMAL);
// Whoever asked has gone, perhaps by a crash.
process.once('disconnect', () => process.exit());

let model: ReturnType<typeof loadMiniLmModel> | undefined;

async function answer({ id, texts }: InferenceRequest): Promise<InferenceAnswer> {
  try {
    const embed = await (model ??= loadMiniLmModel(process.argv[2]!));
    const vectors: Float32Array[] = [];
    // Requests take turns after each text, so a short one does not wait for a long one.
    for (const text of texts) vectors.push(await embed(text));
    return { id, vectors };
  } catch (error) {
    const { message, code } = error as NodeJS.ErrnoException;
    return { id, failure: { message, code } };
  }
}

process.on('message', (request) => {
  void answer(request as InferenceRequest).then((answer) => process.send?.(answer));
});
