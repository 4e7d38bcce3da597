export interface PressedKey {
  key: string;
  code?: string;
  shiftKey?: boolean;
  getModifierState?(modifier: 'AltGraph'): boolean;
}

/**
 * The letter that a key stands for as a command. Keyboards without Latin letters have these in their usual places, and any
 * other keyboard has them where its keys say so. It also runs inside windows, so it uses nothing from outside itself.
 */
export function commandKey(press: PressedKey): string {
  const { key, code = '', shiftKey } = press;
  const letter = /^Key([A-Z])$/.exec(code)?.[1];
  const isOwn = key <= '\u007f' || /^\p{Script=Latin}/u.test(key) || press.getModifierState?.('AltGraph');
  if (!letter || isOwn) return key;
  return shiftKey ? letter : letter.toLowerCase();
}
