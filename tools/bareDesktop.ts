/** The desktop without the application, for tests and measurements that need its browser alone. */
import { join } from 'node:path';
import { createChromiumDesktop, type ChromiumDesktop, type ChromiumOptions } from '../src/runtime/chromium/chromium.ts';

export function createBareDesktop(folder: string, options: Partial<ChromiumOptions> = {}): ChromiumDesktop {
  return createChromiumDesktop({
    appName: 'Bare Desktop',
    userDataDir: join(folder, 'data'),
    logsDir: join(folder, 'logs'),
    isPackaged: false,
    bridgeScript: '',
    argv: [],
    headless: true,
    keyFile: join(folder, 'key'),
    exitProcess: () => {},
    ...options,
  });
}
