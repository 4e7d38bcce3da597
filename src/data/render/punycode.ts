/** Reads international host names, which travel in letters of their own (RFC 3492). */

const BASE = 36;
const T_MIN = 1;
const T_MAX = 26;
const SKEW = 38;
const DAMP = 700;

export function punycodeAdapt(delta: number, pointCount: number, isFirst: boolean): number {
  let rest = Math.floor(delta / (isFirst ? DAMP : 2));
  rest += Math.floor(rest / pointCount);
  let k = 0;
  // The bound is 35 * 26 / 2 = 455; each division by 35 that brings the rest below it adds 36 to
  // the bias.
  for (; rest > ((BASE - T_MIN) * T_MAX) / 2; k += BASE) rest = Math.floor(rest / (BASE - T_MIN));
  return k + Math.floor(((BASE - T_MIN + 1) * rest) / (rest + SKEW));
}

function digitOf(character: string): number {
  if (/^[a-z]$/i.test(character)) return character.toLowerCase().charCodeAt(0) - 97;
  return /^\d$/.test(character) ? Number(character) + 26 : -1;
}

/** A label that cannot be read stays as it is. */
export function punycodeDecodeLabel(label: string): string {
  const encoded = label.slice('xn--'.length);
  if (!encoded) return label;
  const split = encoded.lastIndexOf('-');
  const points = Array.from(encoded.slice(0, Math.max(split, 0)), (character) => character.codePointAt(0)!);
  if (points.some((point) => point >= 128)) return label;
  let [n, bias, at] = [128, 72, 0];
  for (let next = split >= 0 ? split + 1 : 0; next < encoded.length; at++) {
    const before = at;
    for (let weight = 1, k = BASE; ; k += BASE) {
      // Past the end the empty string gives -1, so a number cut short returns the label unread.
      const digit = digitOf(encoded[next++] ?? '');
      if (digit < 0) return label;
      at += digit * weight;
      if (!Number.isSafeInteger(at)) return label;
      const threshold = Math.min(Math.max(k - bias, T_MIN), T_MAX);
      if (digit < threshold) break;
      weight *= BASE - threshold;
    }
    bias = punycodeAdapt(at - before, points.length + 1, before === 0);
    // For xn--mnchen-3ya the digits 29, 24, 0 give 29 + 24 * 35 = 869. Six letters leave seven
    // places: 869 / 7 adds 124 to 128, which is ü, and the remainder 1 puts it after the m.
    n += Math.floor(at / (points.length + 1));
    at %= points.length + 1;
    // The loop's at++ then steps past the new character, so the next number counts from behind it.
    points.splice(at, 0, n);
  }
  try {
    // Throws a RangeError when n has grown beyond 0x10ffff.
    return String.fromCodePoint(...points);
  } catch {
    return label;
  }
}
