/**
 * Stands in for Claude, on the port of this computer that `TAVREN_CLAUDE_URL` names to the program:
 *
 *     const claude = await startClaude();
 *     claude.says(/write a professional e-mail/, '{"subject":"Re: Boats","bodyHtml":"<p>Yes.</p>"}'); // by the system text
 *     claude.says('', { error: { message: 'busy' }, status: 529 }); // from now on, whatever is asked
 *     claude.asked.at(-1).prompt;
 *     await claude.close();
 *
 * What was said last comes first. It takes only `claude.key` and `claude.setupToken`.
 */
import { createServer, request as forward, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { type Fixture, LLMock, type StreamingProfile } from '@copilotkit/aimock';

export interface ClaudeQuestion {
  headers: IncomingHttpHeaders;
  model: string;
  system: string;
  prompt: string;
}

export interface ClaudeConduct {
  /** Before it answers. */
  latency?: number;
  /** The line is cut in the middle of the answer. */
  disconnectAfterMs?: number;
  streamingProfile?: StreamingProfile;
}

export async function startClaude() {
  const mock = new LLMock({ port: 0 });
  await mock.start();
  const [key, setupToken] = ['sk-ant-api03-of-this-test', 'sk-ant-oat01-of-this-test'];
  const asked: ClaudeQuestion[] = [];

  const door = createServer((request, response) => {
    void text(request).then((body) => {
      const { headers } = request;
      const {
        model,
        system = '',
        messages,
      } = JSON.parse(body) as {
        model: string;
        system?: string;
        messages: { content: string }[];
      };
      asked.push({ headers, model, system, prompt: messages[0]!.content });
      if (headers['x-api-key'] !== key && headers.authorization !== `Bearer ${setupToken}`) {
        response.writeHead(401, { 'content-type': 'application/json' });
        response.end('{"type":"error","error":{"type":"authentication_error","message":"invalid x-api-key"}}');
        return;
      }
      const passed = forward(mock.url + request.url, { method: 'POST', headers }, (answer) => {
        response.writeHead(answer.statusCode!, answer.headers);
        answer.on('error', () => response.destroy()).on('aborted', () => response.destroy());
        answer.pipe(response);
      });
      passed.on('error', () => response.destroy());
      passed.end(body);
    });
  });
  await new Promise<void>((listening) => door.listen(0, '127.0.0.1', listening));

  const says = (system: string | RegExp, answer: string | Fixture['response'], conduct: ClaudeConduct = {}) => {
    const response = typeof answer === 'string' ? { content: answer, reasoning: 'Let me think.' } : answer;
    const isAny = system === '';
    mock.prependFixture({ match: isAny ? {} : { systemMessage: system }, response, ...conduct });
  };
  says('', 'Hello.');
  return {
    url: `http://127.0.0.1:${(door.address() as AddressInfo).port}`,
    key,
    setupToken,
    asked,
    says,
    async close() {
      door.closeAllConnections();
      door.close();
      await mock.stop();
    },
  };
}
