/** Tells a one-time code from the other numbers of a letter: years, amounts, orders, postcodes. */

const NUMBERS = /(?<!\d)\d{4,8}(?!\d)/g;
const CODE = String.raw`(?:code|c[oó]digo|codice|kod|код|passwor[dt]|passcode|kennwort|\b(?:pin|otp|tan)\b)`;
const LOOK_CHARS = 90;

/** What stands right before a number or right after it, and how much that speaks for a code. */
const SIGNS: readonly (readonly [weight: number, where: 'before' | 'after', pattern: RegExp])[] = [
  [-20, 'before', /(?:\p{L}|\d[.,:])$/u],
  [-20, 'after', /^(?:\p{L}|[.,:]\d)/u],
  [-20, 'before', /(?:[$€£¥]|\b(?:usd|eur|gbp|chf))\s?$/i],
  [-20, 'after', /^\s?(?:[$€£¥]|(?:usd|eur|gbp|chf)\b)/i],
  [
    -9,
    'before',
    /(?:order|ticket|invoice|rechnung|bestellung|account|konto|customer|kunde|reference|ref|post ?(?:al )?code|zip(?: ?code)?|plz|#)(?:\s?(?:number|nummer|nr|no)\b)?[\s:.#-]*$/i,
  ],
  [
    6,
    'before',
    new RegExp(String.raw`${CODE}\p{L}*[\s"'(:=-]*(?:(?:is|ist|lautet|est|es|è)\b)?[\s"'(:=-]*(?:\p{L}-)?$`, 'iu'),
  ],
  [6, 'after', new RegExp(String.raw`^["')]*\s+(?:is|ist|est|es|è)\s[^.\n\d]{0,40}${CODE}`, 'iu')],
  [4, 'before', new RegExp(String.raw`${CODE}[^]*(?:\b(?:is|ist|lautet|est|es|è)|:)\s*(?:\p{L}-)?$`, 'iu')],
  [2, 'before', new RegExp(String.raw`${CODE}[^]*$`, 'iu')],
  [2, 'before', /(?:^|\n)\s*(?:\p{L}-)?$/u],
];
const YEAR = /^(?:19|20)\d\d$/;
const OF_A_YEAR = -4;
/** Below it, a number is something else. */
const LEAST = -1;

export interface LikelyCode {
  code: string;
  weight: number;
}

/** Null where no number can be one. Of two that are as likely, the first. */
export function likelyCodeIn(text: string): LikelyCode | null {
  let best: LikelyCode | null = null;
  for (const { 0: code, index } of text.matchAll(NUMBERS)) {
    const sides = {
      before: text.slice(Math.max(0, index - LOOK_CHARS), index),
      after: text.slice(index + code.length, index + code.length + LOOK_CHARS),
    };
    const weight = SIGNS.reduce(
      (sum, [amount, where, pattern]) => (pattern.test(sides[where]) ? sum + amount : sum),
      YEAR.test(code) ? OF_A_YEAR : 0,
    );
    if (weight >= LEAST && weight > (best?.weight ?? -Infinity)) best = { code, weight };
  }
  return best;
}
