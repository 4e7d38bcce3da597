/** Web pages and others without a token call the port for agents as fast as they are answered. */
import { mkdtempSync, rmSync } from 'node:fs';
import { Agent, request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { AgentTokenResult } from '../../bridge/agentAccess.ts';
import { Application } from '../application.ts';
import { buildApplication } from '../build.ts';
import { figure, type Figure } from './figure.ts';

/**
 * Starts the application, enables agent access and lets 50 callers send requests to the port over
 * connections that stay open. They share one deadline, and the application is asked for its
 * longest block once they have stopped. An answer other than 401 ends the measurement with an
 * error, so the figure stands for refusals alone.
 */
const CONNECTIONS = 50;
const LASTING_MS = 10_000;
/** What a start leaves for later is done by then, and is not measured here. */
const START_MS = 10_000;

export async function benchAgentPort(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  const userData = mkdtempSync(join(tmpdir(), 'tavren-agent-port-'));
  const application = await Application.open({ userData });
  try {
    await application.ready();
    const enabled = await application.evaluate<AgentTokenResult>('tavren.settings.agentAccess.enable()');
    if (!enabled.ok) throw new Error(enabled.error);
    const port = enabled.status.listeningPort ?? 0;
    await sleep(START_MS);
    // Read once and dropped, after the rest, so that the start does not count towards the figure.
    await application.act({ do: 'longestBlock' });
    const endsAt = performance.now() + LASTING_MS;
    await Promise.all(Array.from({ length: CONNECTIONS }, (_, index) => callUntil(endsAt, port, index)));
    const longestMs = (await application.act({ do: 'longestBlock' })) as number;
    return [figure(`${CONNECTIONS} connections without a token for 10 s, longest block`, longestMs, 'ms', 16)];
  } finally {
    await application.quit();
    rmSync(userData, { recursive: true, force: true });
  }
}

/**
 * Sends the next request when the last answer has ended, so a caller never has two underway. The
 * deadline is looked at between requests, and one begun just before it is still awaited.
 */
async function callUntil(endsAt: number, port: number, index: number): Promise<void> {
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  // Callers with an odd index send a token of 43 characters that was never issued, the others send
  // none: 25 of each among 50.
  const headers = index % 2 ? { authorization: `Bearer ${'x'.repeat(43)}` } : {};
  while (performance.now() < endsAt) {
    const status = await new Promise((answered, fail) => {
      const call = request({ agent, host: '127.0.0.1', port, path: '/health', headers }, (response) => {
        // The body has to be drained, or the end would not come and the connection could not serve
        // the next request.
        response.resume().once('end', () => answered(response.statusCode));
      });
      call.once('error', fail).end();
    });
    if (status !== 401) throw new Error(`a call without a token was answered with ${String(status)}`);
  }
  agent.destroy();
}
