/**
 * Tells whether somebody who is asked has said yes or no. Any word that belongs to neither makes it something else, such as a
 * change or the next letter.
 */

export type Meaning = 'yes' | 'no' | 'neither';

const THIS = '(?:it|this|that|the (?:letter|draft|message|mail|email|composer))';
const words = (...phrases: string[]) => new RegExp(`\\b(?:${phrases.join('|')})\\b`, 'g');

const YES = words(
  'yes|yeah|yep|yup|uh-huh|mm-hmm|sure|of course|absolutely|definitely|certainly|exactly|go ahead|go for it|please do|show me|review in composer',
  `(?<!will )(?:do|open|review|check|see|read|show|send) ${THIS}`,
);
/** Where the rest tells what is to happen, this only begins it. */
const FINE = words(
  'ok|okay|al(?:l )?right|(?:all )?(?:good|fine|great)(?: to me)?|perfect|lovely|excellent|wonderful|like (?:it|that)|works for me|that will do',
  `(?:is|looks|sounds) right|correct(?! ${THIS})`,
);
const NO = words('no(?: way)?|nope|nah');
const HOLD = words(
  'not',
  '(?:for )?later|cancel|stop',
  `(?:hold|keep|leave|save) ${THIS}`,
  'as (?:a )?draft',
  'in (?:my |the )?drafts',
);
/** All that is said not to be or to happen. */
const NEGATED =
  /\b(?:(?:do|absolutely|definitely|certainly|of course) )?(?:not|never)\b(?:(?! (?:yes|yeah|sure)\b)[^.,;!])*/g;
/** Wants nothing more. */
const I_AM_GOOD = /\bi am (?:good|fine|okay)\b(?! (?:with|to)\b)/g;
const UNCLEAR = /\?|^(?:is|can|will|does)\b|\bnot\b[^.,;!]*\b(?:hold|keep|leave|save|cancel|stop|wrong)\b/;
const BESIDE = words(
  'um+|uh+|oh|ah|hm+|well|please|thanks|thank you|never mind|right|wrong|thing|now|yet|first|today|there|then|so|just|and|really',
  '(?:want|like) to|let me|you can|(?:for|by|with) (?:me|now|it|that)|think so|that is all',
  'i|it|that|this|the|my|a|in|as|is|am|do|does|not|will|would|rather|let|looks|sounds|everything|very|want|like',
  'do|open|review|check|see|read|show|send|save|keep|leave|put|letter|drafts?|message|mail|email|composer|tavren',
);

/** As if it had been written out. */
const inFull = (answer: string) =>
  answer
    .toLowerCase()
    .replaceAll('’', "'")
    .replace(/n't\b/g, ' not')
    .replace(/'(s|m|ll|d)\b/g, (_, end: string) => ({ s: ' is', m: ' am', ll: ' will', d: ' would' })[end]!)
    .replace(/\s+/g, ' ')
    .trim();

/** Whoever says both has not decided. */
export function meaningOf(answer: string): Meaning {
  const said = inFull(answer);
  const rest = [YES, FINE, NO, HOLD, BESIDE].reduce((text, known) => text.replace(known, ' '), said);
  if (UNCLEAR.test(said) || /\p{L}/u.test(rest)) return 'neither';
  const plain = said.replace(NEGATED, ' not ').replace(I_AM_GOOD, ' ');
  const [isYes, isFine, isNo, isHold] = [YES, FINE, NO, HOLD].map((meaning) => plain.search(meaning) >= 0);
  if (isYes || (isFine && !isHold)) return isNo || isHold ? 'neither' : 'yes';
  return isNo || isHold ? 'no' : 'neither';
}
