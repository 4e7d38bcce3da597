/** A mail program in short: signs in through the browser, then opens mailboxes with what it got, as it is told. */
import { execFileSync } from 'node:child_process';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { ImapFlow } from 'imapflow';
import { createTransport } from 'nodemailer';
import * as client from 'openid-client';

/**
 * The parent process sends one of these as its first message, and carryOut works through it once.
 * The endpoints stand here in full, so nothing is looked up from the issuer.
 */
export interface Plan {
  issuer: string;
  authorize: string;
  token: string;
  revoke?: string;
  clientId: string;
  /**
   * Left out for a client that has none: the token endpoint then gets the client id alone, and
   * PKCE ties the code to this sign-in.
   */
  secret?: string;
  scope: string;
  /** For the token that opens the mailbox, where the first one does not. */
  mailScope?: string;
  user: string;
  mailbox: string;
  imap: string;
  smtp: string;
  /** Requests with the token that opens the mailbox. "{id}" in an address is the id in the answer before. */
  requests?: { method?: string; url: string; body?: object }[];
}

export interface Told {
  who: unknown;
  imap: string;
  smtp: string;
  /** With the first token, before the one for mail is asked for. */
  imapWithFirst: string;
  /**
   * What comes of using the first refresh token again after it has been exchanged: "ok" where the
   * server lets it live on, a refusal where it changes them at each use.
   */
  usedTwice: string;
  answers?: { status: number; body: unknown }[];
}

/**
 * Turns a failure into a value, so that one refused login doesn't end the run. The short OAuth
 * code wins over the long message: an error with `error: 'invalid_grant'` becomes "refused:
 * invalid_grant".
 */
const outcome = (work: Promise<unknown>) =>
  work.then(
    () => 'ok',
    (error: { error?: string; message: string }) => `refused: ${error.error ?? error.message}`,
  );

// Steps that don't go through `outcome` may still throw. Nobody awaits this promise, so such an
// error surfaces as an unhandled rejection and no Told is sent.
process.on('message', (plan: Plan) => void carryOut(plan));

async function carryOut(plan: Plan): Promise<void> {
  const { clientId, secret, scope, mailScope, user, mailbox } = plan;
  const config = new client.Configuration(
    {
      issuer: plan.issuer,
      authorization_endpoint: plan.authorize,
      token_endpoint: plan.token,
      revocation_endpoint: plan.revoke,
    },
    clientId,
    {},
    secret ? client.ClientSecretPost(secret) : client.None(),
  );
  const server = createServer();
  // Port 0 lets the system choose a free one. It is known only once the server listens, and the
  // redirect address must hold it before the browser is sent off.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  const redirect_uri = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const [pkceCodeVerifier, expectedState] = [client.randomPKCECodeVerifier(), client.randomState()];
  const code_challenge = await client.calculatePKCECodeChallenge(pkceCodeVerifier);
  const asked = { redirect_uri, scope, code_challenge, code_challenge_method: 'S256', state: expectedState };
  // The listener stands before the browser opens, as execFileSync blocks this process until
  // xdg-open returns. The request brings only a path such as "/?code=abc&state=xyz", so it is
  // resolved against redirect_uri.
  const returned = new Promise<URL>((done) =>
    server.once('request', ({ url }, response) => {
      response.end('You may close this page.');
      done(new URL(url!, redirect_uri));
    }),
  );
  execFileSync('xdg-open', [client.buildAuthorizationUrl(config, { ...asked, login_hint: user }).href]);
  const checks = { pkceCodeVerifier, expectedState, idTokenExpected: true };
  // Compares the returned state, sends the PKCE verifier and insists on an ID token, without which
  // the claims() read further down would be undefined.
  const first = await client.authorizationCodeGrant(config, await returned, checks);
  server.close();

  const openImap = async (accessToken: string) => {
    const auth = { user: mailbox, accessToken };
    const connection = new ImapFlow({ host: plan.imap, port: 993, secure: true, auth, logger: false });
    // An 'error' event that nobody listens to would end the process. A failed login is still
    // reported, through the rejected connect().
    connection.on('error', () => {});
    await connection.connect();
    await connection.logout();
  };
  const openSmtp = async (accessToken: string) => {
    const auth = { type: 'OAuth2' as const, user: mailbox, accessToken };
    // Port 587 begins unencrypted; requireTLS makes the login fail rather than go on without
    // STARTTLS.
    const transport = createTransport({ host: plan.smtp, port: 587, requireTLS: true, auth });
    // verify() connects and logs in without sending a letter. The transport is closed whether that
    // works or not.
    await transport.verify().finally(() => transport.close());
  };
  const imapWithFirst = await outcome(openImap(first.access_token));
  // Without mailScope the request names no scope, which in OAuth asks for the same as before. The
  // first answer must have brought a refresh token.
  const renewed = await client.refreshTokenGrant(config, first.refresh_token!, mailScope ? { scope: mailScope } : {});
  const answers: NonNullable<Told['answers']> = [];
  for (const { method = 'GET', url, body } of plan.requests ?? []) {
    // After an answer of {"id":"a1"}, "/messages/{id}" becomes "/messages/a1". For the first
    // request, or after an answer without an id, the placeholder becomes empty.
    const { id = '' } = (answers.at(-1)?.body ?? {}) as { id?: string };
    const headers = { authorization: `Bearer ${renewed.access_token}` };
    const answer = await fetch(url.replace('{id}', id), { method, headers, body: body && JSON.stringify(body) });
    // Read as text first, because an empty body, as with status 204, would make JSON.parse throw.
    const said = await answer.text();
    const isJson = answer.headers.get('content-type') === 'application/json';
    answers.push({ status: answer.status, body: isJson && said ? JSON.parse(said) : said });
  }
  // The awaits run from top to bottom, one after the other. usedTwice comes last because a server
  // may answer the reuse of a refresh token by revoking the newer tokens too, which would spoil
  // the two logins above it.
  const told: Told = {
    who: first.claims()!.preferred_username ?? first.claims()!.email,
    imapWithFirst,
    imap: await outcome(openImap(renewed.access_token)),
    smtp: await outcome(openSmtp(renewed.access_token)),
    usedTwice: await outcome(client.refreshTokenGrant(config, first.refresh_token!)),
    ...(plan.requests ? { answers } : {}),
  };
  // Disconnects only once the message has been handed over. The open channel to the parent is what
  // keeps this process running, so it can end afterwards.
  process.send!(told, () => process.disconnect());
}
