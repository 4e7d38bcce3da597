/**
 * The two uploads that it takes to send a letter through the cloud, and nothing else. A program of its own, since the cloud
 * is reached from the providers' network alone: it gets the letter as a file, and says each time it is asked how long that took.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { Agent, request } from 'node:https';

const [origin, file] = process.argv.slice(2);
const agent = new Agent({ keepAlive: true });

function post(
  path: string,
  headers: object,
  body: readonly (string | Buffer)[],
): Promise<{ status: number; text: string }> {
  const length = body.reduce((sum, piece) => sum + Buffer.byteLength(piece), 0);
  return new Promise((done, fail) => {
    const all = { 'content-type': 'application/json', 'content-length': length, ...headers };
    const sending = request(`${origin}${path}`, { method: 'POST', agent, headers: all }, (response) => {
      let text = '';
      response.on('data', (piece) => (text += String(piece)));
      response.on('end', () => done({ status: response.statusCode!, text }));
    });
    sending.on('error', fail);
    for (const piece of body) sending.write(piece);
    sending.end();
  });
}

const login = JSON.stringify({ email: 'ann@tavren.example', password: 'correct horse' });
const { data } = JSON.parse((await post('/api/v1/auth/login', {}, [login])).text) as { data: { token: string } };
const headers = { authorization: `Bearer ${data.token}` };
const letter = readFileSync(file!);
process.on('message', () => void upload());
process.send!('ready');

async function upload(): Promise<void> {
  // The last of two members with one name counts.
  const body = [letter.subarray(0, -1), `,"idempotency_key":"${randomUUID()}"`];
  const started = performance.now();
  const asked = await post('/api/v1/messages', headers, [...body, '}']);
  const { confirm_token: token } = JSON.parse(asked.text) as { confirm_token: object };
  const { status } = await post('/api/v1/messages', headers, [...body, `,"confirm_token":${JSON.stringify(token)}}`]);
  assert.equal(status, 200);
  process.send!(performance.now() - started);
}
