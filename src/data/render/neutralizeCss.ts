/** Takes out of a sender's styles everything that would fetch something, and leaves the rest as it was written. */

/** Answers a token under which the picture can be loaded later, or nothing. */
export type StashUrl = (url: string) => string | undefined;

export interface NeutralizedCss {
  /** Null when the styles cannot be made safe: they are dropped whole. */
  css: string | null;
  blocked: number;
  /** The part of `blocked` that can be loaded later. */
  stashed: number;
}

const CSS_FETCH_TOKEN = /url\(|@import|image-set\(/i;
const CSS_URL_FN = /url\((?:\s*"([^"]*)"\s*|\s*'([^']*)'\s*|([^"'()]*))\)/gi;
const MINTED_CSS_TOKEN = /^tavren-blocked:\d+$/;
const ESCAPE = /\\(?:([\da-f]{1,6})[ \t\n\r\f]?|([^\n\r\f]))/gi;

export const isInlineTarget = (target: string): boolean => /^\s*(?:data:|cid:|#)/i.test(target);
export const isRemoteTarget = (target: string): boolean => /^\s*(?:https?:|\/\/)/i.test(target);

const stripCssComments = (css: string) => (css.includes('/*') ? css.replace(/\/\*[^]*?(?:\*\/|$)/g, '') : css);

/** For judging alone: nothing that is shown is ever made of decoded text. */
function decodeCssEscapes(css: string): string {
  if (!css.includes('\\')) return css;
  return css.replace(ESCAPE, (_, hex: string | undefined, character: string | undefined) => {
    if (hex === undefined) return character ?? '';
    const point = Number.parseInt(hex, 16);
    return point === 0 || point > 0x10ffff ? '\u{fffd}' : String.fromCodePoint(point);
  });
}

const targetOf = (quoted?: string, singleQuoted?: string, bare?: string) =>
  (quoted ?? singleQuoted ?? bare ?? '').trim();

function residualCssFetch(css: string, allowMinted: boolean): boolean {
  if (!CSS_FETCH_TOKEN.test(css) && !css.includes('\\') && !css.includes('/*')) return false;
  // What looks like a comment may be words between quotes, with living styles between two of them.
  return [css, stripCssComments(css)].some((text) => {
    const rest = decodeCssEscapes(text).replace(CSS_URL_FN, (whole, ...targets: string[]) => {
      const target = targetOf(...targets.slice(0, 3));
      return isInlineTarget(target) || (allowMinted && MINTED_CSS_TOKEN.test(target)) ? '' : whole;
    });
    return CSS_FETCH_TOKEN.test(rest);
  });
}

const countFetches = (css: string) => css.match(new RegExp(CSS_FETCH_TOKEN, 'gi'))?.length ?? 0;

/** Many newsletters carry backslashes that old programs need; only one that hides a fetch makes styles unsafe. */
const hidesFetch = (css: string) => css.includes('\\') && countFetches(decodeCssEscapes(css)) !== countFetches(css);

export function neutralizeCss(css: string, stash?: StashUrl): NeutralizedCss {
  if (!residualCssFetch(css, false)) return { css, blocked: 0, stashed: 0 };
  if (hidesFetch(css)) return { css: null, blocked: 1, stashed: 0 };
  let blocked = 0;
  let stashed = 0;
  const withoutImports = css.replace(/@import[^;]*(?:;|$)/gi, () => {
    blocked++;
    return '';
  });
  const mayBeRestored = findBackgrounds(withoutImports);
  const safe = withoutImports.replace(CSS_URL_FN, (whole, ...match: (string | number)[]) => {
    const target = targetOf(...(match.slice(0, 3) as string[]));
    if (isInlineTarget(target)) return whole;
    blocked++;
    const isRestorable = isRemoteTarget(target) && mayBeRestored(match[3] as number);
    const token = isRestorable ? stash?.(target) : undefined;
    if (token === undefined) return 'none';
    stashed++;
    return `url(${token})`;
  });
  if (residualCssFetch(safe, true)) return { css: null, blocked: Math.max(blocked, 1), stashed: 0 };
  return { css: safe, blocked, stashed };
}

/**
 * Tells whether the address at a place is a background that may be loaded later. A selector with an attribute can tell
 * what someone typed, by the picture that it asks for. Asked in the order of the text, it reads the text once.
 */
function findBackgrounds(css: string): (at: number) => boolean {
  /** For each open rule, whether it and those around it are harmless. */
  const rules = [true];
  let read = 0;
  let partAt = 0;
  return (at) => {
    for (; read < at; read++) {
      const character = css[read]!;
      if (!'{};'.includes(character)) continue;
      if (character === '{') rules.push(rules.at(-1)! && !/\[|@font-face/i.test(css.slice(partAt, read)));
      else if (character === '}' && rules.length > 1) rules.pop();
      partAt = read + 1;
    }
    return rules.at(-1)! && /^\s*background(?:-image)?\s*:/i.test(css.slice(partAt, at));
  };
}
