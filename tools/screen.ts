/** A display that nobody sees, for windows that are drawn as a user would see them. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';

export interface Screen {
  /** For the environment of whoever draws there. */
  display: string;
  stop(): void;
}

/** With `isShort` it ends with its last window, also when a test is ended from outside. */
export async function startScreen({ isShort = false } = {}): Promise<Screen> {
  const args = ['-displayfd', '1', '-screen', '0', '1280x900x24', ...(isShort ? ['-terminate'] : [])];
  const screen = spawn('Xvfb', args, { stdio: ['ignore', 'pipe', 'ignore'] });
  const [number] = (await once(screen.stdout, 'data')) as [Buffer];
  return { display: `:${String(number).trim()}`, stop: () => void screen.kill() };
}
