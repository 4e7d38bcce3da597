/** In which direction a text is read: that of its first letter, as a browser decides for `dir="auto"`. */

export type TextDirection = 'ltr' | 'rtl';

/** Tags and entities are passed over, so that markup can be asked as well. */
const FIRST_LETTER = /<[^<>]*>|&#?\w+;|([\p{L}\u{200e}\u{200f}])/gu;
const RIGHT_TO_LEFT =
  /[\u{590}-\u{8ff}\u{200f}\u{fb1d}-\u{fdff}\u{fe70}-\u{fefe}\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u;

/** Undefined where no letter stands. */
export function directionOf(text: string): TextDirection | undefined {
  for (const [, letter] of text.matchAll(FIRST_LETTER)) {
    if (letter) return RIGHT_TO_LEFT.test(letter) ? 'rtl' : 'ltr';
  }
  return undefined;
}

/** For an element that holds this markup. Mail programs read from left to right unless they are told. */
export const directionAttribute = (html: string): string => (directionOf(html) === 'rtl' ? ' dir="rtl"' : '');
