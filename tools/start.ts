/** `npm start`: opens the application for the user's own mail. */
import { spawn } from 'node:child_process';
import { buildApplication } from './build.ts';

const { main } = await buildApplication({ isPackaged: false });
const application = spawn(process.execPath, [main, ...process.argv.slice(2)], { stdio: 'inherit' });
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => application.kill(signal));
application.on('exit', (code) => process.exit(code ?? 1));
