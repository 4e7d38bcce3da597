/** Turns a text into the numbers that the model reads: each word becomes the longest pieces that the vocabulary knows. */
import { basicTokenize, type TokenizerConfig } from './basicTokenizer.ts';

/** With the marks at both ends. */
const MINILM_MAX_SEQ_LEN = 256;
/** A longer word is unknown as a whole. */
const WORDPIECE_MAX_CHARS = 100;
/** Room for as many of the longest words as the model takes. What comes later can't count. */
export const MOST_READ_CHARS = MINILM_MAX_SEQ_LEN * WORDPIECE_MAX_CHARS;

const UNK_TOKEN = '[UNK]';
const CLS_TOKEN = '[CLS]';
const SEP_TOKEN = '[SEP]';

/** Three lists of the same length. */
export interface Encoding {
  inputIds: number[];
  tokenTypeIds: number[];
  attentionMask: number[];
}

export interface MiniLmTokenizer {
  config: TokenizerConfig;
  encode(text: string): Encoding;
}

/** The number of a line is the number of its token. */
function readVocabulary(vocabText: string): Map<string, number> {
  const ids = new Map<string, number>();
  for (const [id, line] of vocabText.split('\n').entries()) {
    const token = line.replace(/\r$/, '');
    if (token && !ids.has(token)) ids.set(token, id);
  }
  return ids;
}

export function createMiniLmTokenizerFromVocab(vocabText: string, config: TokenizerConfig): MiniLmTokenizer {
  const vocabulary = readVocabulary(vocabText);
  const [unknown, begin, end] = [UNK_TOKEN, CLS_TOKEN, SEP_TOKEN].map((token) => vocabulary.get(token));
  if (unknown === undefined || begin === undefined || end === undefined) {
    throw new Error('MiniLM vocab is missing [UNK]/[CLS]/[SEP] — not a BERT vocab.txt');
  }

  function piecesOf(word: string): number[] {
    if (word.length > WORDPIECE_MAX_CHARS && Array.from(word).length > WORDPIECE_MAX_CHARS) return [unknown!];
    const ids: number[] = [];
    for (let from = 0; from < word.length;) {
      const before = from === 0 ? '' : '##';
      let to = word.length;
      while (to > from && !vocabulary.has(before + word.slice(from, to))) to--;
      if (to === from) return [unknown!];
      ids.push(vocabulary.get(before + word.slice(from, to))!);
      from = to;
    }
    return ids;
  }

  return {
    config,
    encode(text) {
      const room = MINILM_MAX_SEQ_LEN - 2;
      const ids: number[] = [];
      for (const word of basicTokenize(text.slice(0, MOST_READ_CHARS), config)) {
        if (ids.length >= room) break;
        ids.push(...piecesOf(word));
      }
      const inputIds = [begin, ...ids.slice(0, room), end];
      return { inputIds, tokenTypeIds: inputIds.map(() => 0), attentionMask: inputIds.map(() => 1) };
    },
  };
}
