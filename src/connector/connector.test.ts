/*
 * Checks the connector from both ends: what it sends and what it makes of the answers. `cloud`
 * plays the server by returning one fixed answer and recording the requests, so a test can show
 * that a refused question never left. The tests go from refusals made locally, through envelopes
 * and status codes, to answers of the wrong shape. The last one swaps the direct fetch for the
 * bridge to the main process and checks how the configuration picks a connector.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { disconnectedConnector, type TavrenConnector } from './connector.ts';
import { HttpTavrenConnector, type HttpFetch } from './httpConnector.ts';
import {
  bridgedConnectorFetch,
  type ConnectorProxyResult,
  connectorFromRuntimeConfig,
  createConnector,
  isHttpConfigured,
} from './runtimeConfig.ts';
import type { ConnectorSession, Entitlement } from './session.ts';

const later = new Date(Date.now() + 60_000).toISOString();
const session = (...entitlements: Entitlement[]): ConnectorSession => ({ token: 't', entitlements, expiresAt: later });
/**
 * The spaces are meant to survive: the request body is compared with them further down.
 */
const account = { accountId: ' a ' };
const spec = {
  sourceMessageId: 'm',
  action: { kind: 'kelvo_lead_draft' as const, contactEmail: 'a@b.example', note: '' },
};

/**
 * An `Error` as the answer makes the fetch itself fail, as a broken connection would; anything
 * else becomes the JSON body under `status`. The request is recorded before that, so failed ones
 * count too.
 */
function cloud(answer: unknown, status = 200) {
  const asked: Parameters<HttpFetch>[] = [];
  const fetch: HttpFetch = async (...request) => {
    asked.push(request);
    if (answer instanceof Error) throw answer;
    return { status, json: async () => answer };
  };
  // The base URL ends in a slash, and the address expected below has just one slash after the
  // host.
  const connect = (who: ConnectorSession) =>
    new HttpTavrenConnector({ baseUrl: 'https://cloud/', session: who, fetch });
  return { asked, fetch, connect };
}

test('who may not ask is told so without a request', async () => {
  const { asked, connect } = cloud({ items: [] });
  // The cast allows an entitlement that the type forbids, such as the empty string among the
  // refusals.
  const commit = (who: ConnectorSession, requiredEntitlement: string) =>
    connect(who).actionCommit({ spec, requiredEntitlement } as Parameters<TavrenConnector['actionCommit']>[0]);
  // The calls start while this list is built and are awaited one by one below. They cover a
  // session past its expiry, an empty token, a missing entitlement and the disconnected connector.
  // With an empty required entitlement, even a session holding all three is refused, and `tavren`
  // is named as missing.
  const refusals = [
    [connect({ ...session('tavren'), expiresAt: '2020-01-01' }).briefGenerate({ account }), { kind: 'unauthorized' }],
    [connect({ ...session('tavren'), token: '' }).briefGenerate({ account }), { kind: 'unauthorized' }],
    [connect(session('ostrel')).scanInbound({ messageId: '', bodyHtml: '' }), { kind: 'forbidden', missing: 'tavren' }],
    [commit(session('tavren', 'ostrel'), 'kelvo'), { kind: 'forbidden', missing: 'kelvo' }],
    [commit(session('tavren', 'ostrel', 'kelvo'), ''), { kind: 'forbidden', missing: 'tavren' }],
    [disconnectedConnector().voiceTranscribe({ audio: '' }), { kind: 'unauthorized' }],
  ] as const;
  for (const [answer, error] of refusals) assert.deepEqual(await answer, { ok: false, error });
  assert.equal(asked.length, 0);
});

test('what the cloud says is taken out of its envelopes, and whatever else it does is a failure', async () => {
  const brief = { items: [] };
  const upstream = { kind: 'upstream', message: 'busy' };
  // Each row holds the body, the status and the result expected. `data` is unwrapped when `meta`
  // stands beside it, and a result envelope inside is unwrapped as well. Without `meta`, as in the
  // fourth row, the same body is passed on untouched as the value. A bare `ok: true` without a
  // value is malformed, and an error of an unknown kind becomes a general upstream error. The 429
  // row names no waiting time and still yields 1000 ms.
  const cases: [unknown, number, object][] = [
    [brief, 201, { ok: true, value: brief }],
    [{ data: brief, meta: {} }, 200, { ok: true, value: brief }],
    [{ data: { ok: true, value: brief }, meta: {} }, 200, { ok: true, value: brief }],
    [{ data: { ok: true, value: 1 } }, 200, { ok: true, value: { data: { ok: true, value: 1 } } }],
    [{ data: { ok: false, error: upstream }, meta: {} }, 200, { ok: false, error: upstream }],
    [{ ok: true }, 200, { ok: false, error: { kind: 'upstream', message: 'malformed result envelope' } }],
    [{ ok: false, error: { kind: 'odd' } }, 200, { ok: false, error: { kind: 'upstream', message: 'upstream error' } }],
    [{}, 401, { ok: false, error: { kind: 'unauthorized' } }],
    [{}, 403, { ok: false, error: { kind: 'forbidden', missing: 'tavren' } }],
    [{}, 429, { ok: false, error: { kind: 'rate_limited', retryAfterMs: 1000 } }],
    [new Error('busy'), 200, { ok: false, error: upstream }],
  ];
  for (const [answer, status, result] of cases) {
    const { asked, connect } = cloud(answer, status);
    assert.deepEqual(await connect(session('tavren')).briefGenerate({ account }), result);
    // The request is checked in every row, even where the answer is a failure: same address, same
    // bearer token, the account unchanged, and one request, so that a 429 or a thrown error is not
    // retried.
    const [url, { headers, body }] = asked[0]!;
    assert.deepEqual(
      [url, headers['authorization'], body, asked.length],
      ['https://cloud/api/v1/tavren-mail/brief/generate', 'Bearer t', '{"account":{"accountId":" a "}}', 1],
    );
  }
});

test('an answer of another shape is a failure, wherever somebody would act on it', async () => {
  const preview = { humanSummary: 'Book it' };
  const recordId = 'r';
  // Each row holds a method, answers it must refuse and answers it must accept. The accepted ones
  // mark the border: an empty summary, transcript or answer text is still valid, while a draft
  // whose body is only a space is not. Accepted values have to come back with nothing added or
  // dropped.
  const cases: [keyof TavrenConnector, unknown[], object[]][] = [
    ['threadSummarise', [null, 'x', {}], [{ summary: '' }]],
    ['draftCompose', [{}, { draft: { subject: 'x' } }, { draft: { bodyHtml: ' ' } }], [{ draft: { bodyHtml: 'x' } }]],
    // Nothing was scanned, and nobody was silent.
    ['scanInbound', [{ injectionRisk: 0 }], [{ injectionRisk: 0, sanitisedHtml: '' }]],
    ['voiceTranscribe', [{ text: 'x' }], [{ transcript: '' }]],
    ['actionPreview', [null, {}, 'x', { intent: '' }], [{ intent: 'i' }]],
    ['actionUndo', [null, {}, { recordId }], [{ recordId, verifyLink: 'https://x', undoneAt: '2030-01-01T00:00:00Z' }]],
    [
      'commandInterpret',
      [
        {},
        'x',
        { kind: 'search_results', threadIds: 'abc' },
        { kind: 'previewed_action' },
        { kind: 'answer', text: {} },
      ],
      [
        { kind: 'answer', text: '' },
        { kind: 'search_results', threadIds: [] },
        { kind: 'previewed_action', preview },
      ],
    ],
  ];
  // All refused shapes give this one error, so a caller need not tell a missing field from a wrong
  // type.
  const error = { kind: 'upstream', message: 'Tavren’s answer could not be read.' };
  for (const [name, unusable, usable] of cases) {
    // One request serves all the methods in the table, hence the cast; what counts here is the
    // answer. The `tavren` entitlement is held by the session, so no call is refused before it is
    // sent.
    const ask = (answer: unknown) => {
      const connector: TavrenConnector = cloud(answer).connect(session('tavren'));
      return connector[name]({ requiredEntitlement: 'tavren' } as never);
    };
    for (const answer of unusable) assert.deepEqual(await ask(answer), { ok: false, error }, JSON.stringify(answer));
    for (const value of usable) assert.deepEqual(await ask(value), { ok: true, value });
  }
});

test('the main process carries the questions, without the token, and only its word chooses the cloud', async () => {
  const asked: unknown[] = [];
  // Read anew at each request, so reassigning it below changes what the main process says next.
  // The body is text here, not an object, and the spaces in the intent have to survive its
  // parsing.
  let answer: ConnectorProxyResult = { ok: true, status: 200, body: '{"intent":" x "}' };
  const fetch = bridgedConnectorFetch(async (...request) => {
    asked.push(request);
    return answer;
  });
  // The spaces around the address don't matter: the questions below still reach the bridge.
  const config = { url: ' https://cloud ', session: session('tavren') };
  const connector = connectorFromRuntimeConfig(config, disconnectedConnector, fetch);
  assert.deepEqual(await connector.actionPreview({ spec }), { ok: true, value: { intent: ' x ' } });
  // Two refusals that must not look alike: `no_jwt` means nobody is signed in and becomes
  // `unauthorized`, while `network:sign-in` becomes an upstream error about reachability.
  answer = { ok: false, reason: 'no_jwt' };
  assert.deepEqual(await connector.actionPreview({ spec }), { ok: false, error: { kind: 'unauthorized' } });
  answer = { ok: false, reason: 'network:sign-in' };
  const error = { kind: 'upstream', message: 'Tavren can’t be reached right now.' };
  assert.deepEqual(await connector.actionPreview({ spec }), { ok: false, error });
  // The main process gets the path below the API root and the body, and nothing else: neither the
  // host nor the session's token crosses over.
  assert.deepEqual(asked[0], ['action/preview', JSON.stringify({ spec })]);
  // An address outside the connector's API is rejected by the bridge itself. The count of three
  // below covers the three previews, so this one was not passed on.
  const elsewhere = fetch('https://cloud/other', { method: 'POST', headers: {}, body: '' });
  await assert.rejects(elsewhere, /^Error: bad_connector_url: https:\/\/cloud\/other$/);
  assert.equal(asked.length, 3);

  const standIn = disconnectedConnector();
  // Without a session the fallback is used although an address is set. The comparison is by
  // identity, so `disconnectedConnector` has to return the same object on each call.
  assert.equal(connectorFromRuntimeConfig({ ...config, session: null }, disconnectedConnector, fetch), standIn);
  // A base URL of spaces counts as none, and an address given through `env` is enough by itself.
  assert.deepEqual([{}, { baseUrl: ' ' }, { env: { TAVREN_CONNECTOR_URL: 'https://x' } }].map(isHttpConfigured), [
    false,
    false,
    true,
  ]);
  // An address without a session throws here, even though a fallback is supplied, whereas
  // `connectorFromRuntimeConfig` above falls back quietly.
  assert.throws(() => createConnector({ baseUrl: 'https://x', makeMock: disconnectedConnector }), /session/);
});
