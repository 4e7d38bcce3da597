/** Opens connections for outgoing mail, with the account's trust settings and proxy. */
import type { Socket } from 'node:net';
import { callbackify } from 'node:util';
import { createTransport } from 'nodemailer';
import type { AccountConfig } from '../../src/engine/accounts.ts';
import { type AccessToken, type MailTokens } from '../types.ts';
import { CONNECT_TIMEOUT_MS, openSocket, startTls } from './connection.ts';
import { networkFailure, startTlsRejected, timedOut, toServerFailure } from './failures.ts';
import { signedIn } from './signedIn.ts';

/** The name by which we greet: a literal address, because the computer's own name is nobody's business. */
const CLIENT_NAME = '[127.0.0.1]';

/** Each message goes over a connection of its own. Errors keep the library's fields; `toServerFailure` words them. */
export function createSmtpTransport(config: AccountConfig, token?: AccessToken) {
  const { host, port, username, password } = config.smtp;
  return createTransport({
    host,
    port,
    // The socket arrives under TLS, also where the server wanted STARTTLS first.
    secure: true,
    name: CLIENT_NAME,
    auth: token ? { type: 'OAuth2', user: username, accessToken: token.text } : { user: username, pass: password },
    logger: false,
    disableFileAccess: true,
    disableUrlAccess: true,
    greetingTimeout: CONNECT_TIMEOUT_MS,
    socketTimeout: 60_000,
    getSocket: (_options, callback) => callbackify(openForLibrary)(config, callback),
  });
}

/** Signs in and leaves again. */
export function probeSmtp(config: AccountConfig, tokens?: MailTokens): Promise<void> {
  return signedIn(tokens, async (token) => {
    const transport = createSmtpTransport(config, token);
    try {
      await transport.verify();
    } catch (error) {
      throw toServerFailure(error, config.smtp.host);
    } finally {
      transport.close();
    }
  });
}

async function openForLibrary(config: AccountConfig): Promise<{ connection: Socket; secured: true }> {
  try {
    return { connection: await openSecureSocket(config), secured: true };
  } catch (error) {
    throw toServerFailure(error, config.smtp.host);
  }
}

async function openSecureSocket(config: AccountConfig): Promise<Socket> {
  const socket = await openSocket(config, 'smtp');
  if (config.smtp.security === 'tls') return socket;
  const { host } = config.smtp;
  const deadline = Date.now() + CONNECT_TIMEOUT_MS;
  try {
    if (!(await readReply(socket, host, deadline)).startsWith('220')) throw startTlsRejected(host);
    socket.write(`EHLO ${CLIENT_NAME}\r\n`);
    if (!/^250[- ]STARTTLS\s*$/im.test(await readReply(socket, host, deadline))) throw startTlsRejected(host);
    socket.write('STARTTLS\r\n');
    if (!/^220.*\r?\n$/.test(await readReply(socket, host, deadline))) throw startTlsRejected(host);
    const secured = await startTls(socket, config, 'smtp', deadline);
    // The server greeted before TLS; the library waits for a greeting on every socket that it is given.
    secured.unshift(Buffer.from('220 ready\r\n'));
    return secured;
  } catch (error) {
    socket.destroy();
    throw error;
  }
}

/** One reply with all its lines. Bytes after it would have come before TLS, so they make the answer unusable. */
function readReply(socket: Socket, host: string, deadline: number): Promise<string> {
  return new Promise((resolve, reject) => {
    let text = '';
    const settle = (act: () => void) => {
      clearTimeout(timer);
      socket.pause();
      socket.removeListener('data', onData);
      socket.removeListener('error', onError);
      socket.removeListener('close', onClose);
      act();
    };
    const onError = (error: Error) => settle(() => reject(error));
    const onClose = () => onError(networkFailure(host, 'closed'));
    const onData = (chunk: Buffer) => {
      text += chunk.toString('latin1');
      if (/^\d{3}(?: [^\n]*)?\r?\n$/m.test(text) || text.length > 65_536) settle(() => resolve(text));
    };
    const timer = setTimeout(() => onError(timedOut(host)), Math.max(0, deadline - Date.now()));
    socket.on('data', onData);
    socket.once('error', onError);
    socket.once('close', onClose);
    socket.resume();
  });
}
