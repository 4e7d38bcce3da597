/** The model at work: a text becomes a vector of length 1. Only the inference process loads this. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fieldsOf } from '../../../bridge/values.ts';
import type { TokenizerConfig } from './basicTokenizer.ts';
import { MINILM_DIMS } from './modelFiles.ts';
import { l2NormalizeInPlace } from './vectorMath.ts';
import { createMiniLmTokenizerFromVocab, type MiniLmTokenizer } from './wordPiece.ts';

const TOKENIZER_CONFIG_FILE = 'tokenizer_config.json';

/** A model that says nothing about it was trained with both. */
function parseTokenizerConfig(text: string): TokenizerConfig {
  // Only a literal false switches one of these off: a missing key, null or 0 leaves it on. Text
  // that isn't JSON makes the parse throw, and the loading of the model fails with it.
  const { do_lower_case, tokenize_chinese_chars } = fieldsOf(JSON.parse(text));
  return { doLowerCase: do_lower_case !== false, tokenizeChineseChars: tokenize_chinese_chars !== false };
}

async function loadMiniLmTokenizer(modelDir: string): Promise<MiniLmTokenizer> {
  // The results come back in the order of the names, whichever file is read first, so the
  // vocabulary must stay first in the list.
  const [vocabulary, config] = await Promise.all(
    ['vocab.txt', TOKENIZER_CONFIG_FILE].map((name) => readFile(join(modelDir, name), 'utf8')),
  );
  return createMiniLmTokenizerFromVocab(vocabulary!, parseTokenizerConfig(config!));
}

export async function loadMiniLmModel(modelDir: string): Promise<(text: string) => Promise<Float32Array>> {
  // Otherwise the library tells its makers over the network that it runs here.
  process.env['ORT_DISABLE_TELEMETRY'] = '1';
  // Loaded here and not at the top, because static imports run before this function does, and the
  // variable above would then be set too late.
  const { InferenceSession, Tensor } = await import('onnxruntime-node');
  const tokenizer = await loadMiniLmTokenizer(modelDir);
  // With more threads than one, inferences on a busy machine mostly wait for each other.
  const session = await InferenceSession.create(join(modelDir, 'onnx', 'model_quantized.onnx'), {
    intraOpNumThreads: 1,
    interOpNumThreads: 1,
  });
  const [outputName] = session.outputNames;
  if (outputName === undefined) throw new Error('MiniLM ONNX model exposes no outputs');

  return async (text) => {
    const { inputIds, attentionMask, tokenTypeIds } = tokenizer.encode(text);
    const rows = inputIds.length;
    const inputs = { input_ids: inputIds, attention_mask: attentionMask, token_type_ids: tokenTypeIds };
    // An input the model doesn't declare is left out, so one without token_type_ids gets just the
    // other two. Its integers are 64 bits wide, hence the BigInts, and each call is a batch of one
    // text.
    const feeds = Object.entries(inputs)
      .filter(([name]) => session.inputNames.includes(name))
      .map(([name, values]) => [name, new Tensor('int64', BigInt64Array.from(values, BigInt), [1, rows])] as const);
    const { [outputName]: output } = await session.run(Object.fromEntries(feeds));
    // Five tokens must give "1,5,384". The mean below steps through the data by this width, so
    // another shape would mix up columns without any error.
    if (output?.dims.join() !== `1,${rows},${MINILM_DIMS}`) {
      const dims = output?.dims.join() ?? 'missing';
      throw new Error(`MiniLM output '${outputName}' has unexpected shape [${dims}] — want [1, seq, ${MINILM_DIMS}]`);
    }
    const vector = meanOfRows(output.data as Float32Array, rows);
    l2NormalizeInPlace(vector);
    return vector;
  };
}

function meanOfRows(data: Float32Array, rows: number): Float32Array {
  // The rows lie one after another in a flat array, so a column's values are 384 apart: with three
  // rows, column 2 adds up items 2, 386 and 770 and divides by 3. The array is a new one, so
  // normalizing it leaves the output of the session as it was.
  return Float32Array.from({ length: MINILM_DIMS }, (_, column) => {
    let sum = 0;
    for (let index = column; index < data.length; index += MINILM_DIMS) sum += data[index]!;
    return sum / rows;
  });
}
