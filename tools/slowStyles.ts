/** A letter whose styles would hold up the window for minutes, if they were all obeyed. */

export const SLOW_STYLES = 'Three thousand rules';
/**
 * Text of the paragraph with index 199, the last of the 200 that `slowStylesLetter` writes, so
 * both numbers must change together.
 */
export const LAST_LINE = 'Line 199';

export function slowStylesLetter(): string {
  const rules = Array.from({ length: 3000 }, (_, index) => `p:has(+ p:nth-child(${index})) ~ p{top:${index}px}`);
  // Each of the 3000 rules brings one scope, which makes 6000 entries in the style block.
  const scopes = rules.map((_, index) => `@scope (p:has(~ p:nth-last-child(${index}))){b{top:1px}}`);
  const lines = Array.from({ length: 200 }, (_, index) => `<p>Line ${index}</p>`);
  // Comes after the last numbered line.
  const columns = `${'<div>'.repeat(14)}x${'</div>'.repeat(14)}`;
  return [
    'From: Lou <lou@quay.example>',
    `Subject: ${SLOW_STYLES}`,
    `Date: ${new Date().toUTCString()}`,
    'Content-Type: text/html',
    '',
    `<style>h1{color:rgb(1, 2, 3)}div{c\\6flumns:20}\n${[...rules, ...scopes].join('\n')}</style><h1>Rules</h1>`,
    ...lines,
    columns,
  ].join('\n');
}
