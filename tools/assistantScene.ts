/** A window with a mailbox on a real server, the stand-in cloud and a stand-in for Claude, for whoever tries the assistant. */
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Application, type OpenOptions } from './application.ts';
import { startClaude } from './claude.ts';
import { createStandInCloud } from './cloud/cloud.ts';
import { startMailServer } from './mailServer.ts';
import { accountOn } from './sampleMailbox.ts';

export const NORA = { email: 'nora@feldt.example', name: 'Nora Feldt', password: 'lantern-4471-quay' };
const ANN = ['ann@tavren.example', 'correct horse'];

export type AssistantScene = Awaited<ReturnType<typeof startAssistantScene>>;

/** Nobody is signed in, and no Claude connected. */
export async function startAssistantScene(options: Partial<OpenOptions> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'assistant-scene-'));
  const cloud = createStandInCloud('https://cloud.test', { google: {}, m365: {} } as never);
  const cloudServer = createServer(cloud.listener);
  // Port 0 lets the system choose a free one. It is known only once the server listens, so the
  // environment below has to be put together after this.
  await new Promise<void>((listening) => cloudServer.listen(0, '127.0.0.1', listening));
  const claude = await startClaude();
  const server = await startMailServer({
    folder: mkdtempSync(join(tmpdir(), 'assistant-scene-server-')),
    users: { [NORA.email]: NORA.password },
  });
  const env = {
    TAVREN_API_URL: `http://127.0.0.1:${(cloudServer.address() as AddressInfo).port}`,
    TAVREN_CLAUDE_URL: claude.url,
  };

  const scene = {
    cloud,
    claude,
    server,
    application: undefined as unknown as Application,
    /** Also after it was quit. */
    async open() {
      const { among, ...others } = options;
      // Later entries win: the scene's own addresses override the caller's, and those override the
      // inherited environment. That one is spread in because `env` would otherwise replace it
      // entirely.
      const all = { ...among, env: { ...process.env, ...among?.env, ...env } };
      // Each opening uses the same profile unless the options name another, so what was stored
      // there outlasts a restart.
      scene.application = await Application.open({ userData: join(folder, 'profile'), ...others, among: all });
      await scene.application.ready();
    },
    connectMailbox: () => scene.application.addMailbox(accountOn(server, NORA)),
    /** The newest comes last. */
    async receive(subject: string, text: string, from = 'Bo Lind <bo@two.example>', type = 'text/plain') {
      // `Hello, Nora` becomes `Hello..Nora` here. Two mails with the same subject get the same
      // Message-ID, so give each its own.
      const id = `<${subject.replace(/\W/g, '.')}@two.example>`;
      const headers = `From: ${from}\nTo: ${NORA.email}\nSubject: ${subject}\nDate: ${new Date().toUTCString()}`;
      await server.deliver('nora', `${headers}\nMessage-ID: ${id}\nContent-Type: ${type}; charset=utf-8\n\n${text}\n`);
    },
    /** The page learns of it with the next start. */
    async signIn() {
      await scene.application.evaluate(`tavren.auth.login(...${JSON.stringify([...ANN, false])})`);
      await scene.application.quit();
      await scene.open();
    },
    /** The same. */
    connectClaude: () =>
      scene.application.evaluate(`tavren.claude.setToken({ accessToken: ${JSON.stringify(claude.key)} })`),
    async close() {
      // The program goes first, while its servers still answer. Connections are cut before the
      // cloud closes, since open ones would keep it from ending.
      await scene.application?.quit();
      cloudServer.closeAllConnections();
      cloudServer.close();
      await claude.close();
      await server.remove();
      rmSync(folder, { recursive: true, force: true });
    },
  };
  await scene.open();
  return scene;
}
