/**
 * The text of a call, for functions that run inside a page. Such a function uses nothing from outside itself: only
 * its own source text travels. Arguments are JSON values or functions of the same kind.
 */
// oxlint-disable-next-line typescript/no-explicit-any
export function callSource<Args extends any[]>(run: (...args: Args) => unknown, ...args: Args): string {
  const texts = args.map((arg: unknown) => (typeof arg === 'function' ? String(arg) : JSON.stringify(arg)));
  return `(${String(run)})(${texts.join(', ')})`;
}
