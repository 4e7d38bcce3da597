import assert from 'node:assert/strict';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, test } from 'vitest';
import { ENGINE_INVITE_CONTENT_MAX_BYTES } from '../attachments/engineAttachments.ts';
import { createGuardedFetch, type GuardedFetch } from '../network/guardedFetch.ts';
import { withCloudFileIds } from './cloudFileIds.ts';
import {
  createCloudFiles,
  fetchPlatformAttachmentBytes,
  isAllowedAttachmentUrl,
  platformAttachmentMaxBytes,
} from './cloudFiles.ts';
import { messageToModel, parseMessage } from './cloudMessages.ts';

const HOST = 'https://files.example';
const LIMIT = 1000;

let server: Server;
let port: number;
/**
 * Every request adds its path, redirects included, so the length tells how often the server was
 * really asked.
 */
const asked: string[] = [];
beforeAll(async () => {
  // The second part of the path picks the behaviour and the third its number or target. A path
  // that no branch knows, such as /silent, is accepted and never answered.
  server = createServer(({ url = '' }, response) => {
    asked.push(url);
    const [, what, detail = ''] = url.split('/');
    if (what === 'hop') {
      const left = Number(detail);
      // Each hop leads to the next lower one and the last to a file. So /hop/5 takes five
      // redirects and six requests, while /hop/6 would need a sixth redirect and is refused after
      // its sixth request.
      response.writeHead(302, { location: left > 1 ? `/hop/${left - 1}` : '/bytes/5' }).end();
    } else if (what === 'to') response.writeHead(302, { location: decodeURIComponent(detail) }).end();
    else if (what === 'bytes') response.end(Buffer.alloc(Number(detail), 'x'));
    else if (what === 'status') response.writeHead(Number(detail)).end('x');
    else if (what === 'cut') response.writeHead(200, { 'content-length': '9' }).write('x', () => response.destroy());
    else if (what === 'drip') {
      // One byte every 20 ms keeps the download moving. The timer must end with the connection, or
      // it would go on writing after the client has given up.
      const timer = setInterval(() => response.write('x'), 20);
      response.on('close', () => clearInterval(timer));
      // Without a number the file never ends.
      if (detail) setTimeout(() => response.end(), Number(detail));
    }
  });
  // Port 0 lets the system choose a free one, which is read back below.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  ({ port } = server.address() as AddressInfo);
});
afterAll(() => {
  // Closing the server by itself leaves connections that are in use to run on, so they are cut
  // first.
  server.closeAllConnections();
  server.close();
});

/** The server stands for a public one: its name is judged, its address is let through. */
const through: GuardedFetch = (url, request) => {
  const local = createGuardedFetch(async () => [{ address: '127.0.0.1', family: 4 }]);
  // Only the path survives; scheme, host and query are dropped. Whatever is wrong with those must
  // therefore be caught before this call.
  return local(`http://127.0.0.1:${port}${new URL(url).pathname}`, request);
};

/**
 * Encoding keeps the slashes of the target from being split as parts of the path.
 */
const to = (url: string) => `/to/${encodeURIComponent(url)}`;
/**
 * A number is the length of the file, a string the exact reason, a pattern the form of the reason,
 * and "fits" any success. One request is expected unless stated, so a blocked redirect must be
 * refused before its target is asked.
 */
const outcomes: [path: string, outcome: number | string | RegExp, requests?: number][] = [
  ['/bytes/5', 5],
  ['/bytes/0', 'empty_data'],
  [`/bytes/${LIMIT}`, LIMIT],
  [`/bytes/${LIMIT + 1}`, 'too_large'],
  ['/hop/5', 5, 6],
  ['/hop/6', 'too_many_redirects', 6],
  [to('http://files.example/bytes/5'), 'blocked_redirect'],
  [to('https://192.168.0.1/'), 'blocked_redirect'],
  [to('file:///etc/passwd'), 'blocked_redirect'],
  ['/status/403', 'http_403'],
  ['/cut', /^network:./],
  // Slow, but moving
  ['/drip/400', 'fits'],
  ['/silent', 'network:timeout'],
];

for (const [path, outcome, requests = 1] of outcomes) {
  test(`a file at ${path} ends as ${outcome}`, async () => {
    asked.length = 0;
    // A standstill of 200 ms separates the two slow cases: /drip/400 lasts twice as long but each
    // byte starts the wait anew, while /silent never does.
    const answer = await fetchPlatformAttachmentBytes(through, HOST + path, LIMIT, { standstillMs: 200 });
    if (outcome === 'fits') assert.ok(answer.ok);
    else if (typeof outcome === 'number') assert.equal(answer.ok && answer.bytes.length, outcome);
    else if (outcome instanceof RegExp) assert.match(answer.ok ? '' : answer.reason, outcome);
    else assert.deepEqual(answer, { ok: false, reason: outcome });
    assert.equal(asked.length, requests);
  });
}

test('a file that drips without end is given up', async () => {
  // The bytes keep resetting the standstill, and about ten of them in 200 ms stay far below the
  // limit, so only the longest duration can end this.
  const answer = await fetchPlatformAttachmentBytes(through, `${HOST}/drip`, LIMIT, { longestMs: 200 });
  assert.deepEqual(answer, { ok: false, reason: 'network:timeout' });
});

test('only public addresses that are read safely are asked, and the name is judged once more where it leads', async () => {
  // Each fails for its own reason: no encryption, a local name, a private address, the IPv6
  // loopback, another scheme, and no URL at all.
  const refused = 'http://a.example/ https://localhost/x https://10.0.0.1/ https://[::1]/ mailto:a@b.example x';
  assert.deepEqual(refused.split(' ').filter(isAllowedAttachmentUrl), []);
  assert.ok(isAllowedAttachmentUrl('HTTPS://a.example/x?sig=1'));
  // The host name passes the first check, but the lookup yields a loopback address, so the refusal
  // has to come from the guarded fetch when it connects.
  const inside = createGuardedFetch(async () => [{ address: '127.0.0.1', family: 4 }]);
  const answer = await fetchPlatformAttachmentBytes(inside, `${HOST}/bytes/5`, LIMIT);
  assert.match(answer.ok ? '' : answer.reason, /^network:refusing to connect/);
});

test('the file that was asked for comes, and never another of the message', async () => {
  // The stated size is 5 even where 4 bytes are served. It is compared with the limit before the
  // download, but the result counts what arrived.
  const download = (id: string, path: string, rest: object = {}) => ({
    id,
    filename: `${id}.txt`,
    mime_type: 'text/plain',
    size_bytes: 5,
    url: HOST + path,
    ...rest,
  });
  const resolved: string[] = [];
  const files = createCloudFiles({
    fetch: through,
    cloud: {
      async resolveAttachmentDownloads({ threadId }) {
        resolved.push(threadId);
        if (threadId.endsWith(':9')) return { ok: false, reason: 'no_jwt' };
        // One byte above the limit for invitations by its stated size, though only 5 bytes are
        // served: the claim alone must stop it.
        const invitation = { mime_type: 'text/calendar', size_bytes: ENGINE_INVITE_CONTENT_MAX_BYTES + 1 };
        return {
          ok: true,
          downloads: [download('1', '/bytes/4'), download('2', '/bytes/5'), download('3', '/bytes/5', invitation)],
        };
      },
    },
  });
  const file = (attachmentId: string, messageId = 'platform:7::msg:42') => ({
    accountId: 'platform:7',
    messageId,
    attachmentId,
  });
  const outcome = async (name: ReturnType<typeof file>) => {
    const answer = await files.fetchBytes(name);
    return answer.ok ? [answer.filename, answer.bytes.length] : answer.reason;
  };
  assert.deepEqual(await outcome(file('2')), ['2.txt', 5]);
  assert.deepEqual(await outcome(file('4')), 'not_found');
  // A blank id is turned down before the cloud is asked for addresses.
  assert.deepEqual(await outcome(file(' ')), 'missing_id');
  assert.deepEqual(await outcome(file('1', 'platform:7::msg:9')), 'no_jwt');

  // Shown within a message that the engine has named, it still leads to the cloud.
  const ref = { id: 1, filename: 'a', mime_type: 'b', size_bytes: 1 };
  const message = messageToModel('platform:7', parseMessage({ id: 42, attachments: [ref] })!);
  const [shown] = withCloudFileIds(message).attachments;
  // The engine's message id says nothing of the cloud, so the file's own id,
  // platform:7::msg:42::file:1, must carry the way there. A plain "1" under the same message
  // belongs to the engine.
  const inStore = file(shown!.attachment_id, 'imap/7/INBOX');
  assert.deepEqual([files.has(inStore), files.has(file('1', 'imap/7/INBOX'))], [true, false]);
  assert.deepEqual(await outcome(inStore), ['1.txt', 4]);
  assert.equal(resolved.at(-1), 'platform:7::msg:42');

  // The name in the request wins over "2.txt", while the type, which was not requested, comes from
  // the cloud.
  assert.deepEqual(await files.fetchPlatformAttachmentContent({ ...file('2'), filename: 'plan.txt' }), {
    ok: true,
    contentBase64: btoa('xxxxx'),
    sizeBytes: 5,
    mime: 'text/plain',
    filename: 'plan.txt',
  });
  // A huge requested limit does not lift the cap on an invitation.
  const invitation = await files.fetchPlatformAttachmentContent({ ...file('3'), maxBytes: 10 ** 9 });
  assert.deepEqual(invitation, { ok: false, reason: 'too_large' });
  // The requested 4096 replaces the default of 1, and the cap on invitations can lower a limit but
  // not raise it.
  assert.equal(platformAttachmentMaxBytes(4096, 1, { filename: 'x.vcs' }), 4096);
});
