/** How shortcuts name the key that goes with the letter. */

export const modKey = (platform: string | null | undefined): string => (platform === 'darwin' ? '⌘' : 'Ctrl+');

/** In the operating system's own vocabulary; null when nothing tells. */
export function rendererPlatform(): string | null {
  const painted = document.documentElement.dataset['platform'];
  if (painted) return painted;
  const browser = `${navigator.platform} ${navigator.userAgent}`.toLowerCase();
  if (browser.includes('mac')) return 'darwin';
  if (browser.includes('win')) return 'win32';
  return browser.includes('linux') ? 'linux' : null;
}

export const modKeyHere = (): string => modKey(rendererPlatform());
