/**
 * Opens connections to an account's two servers: directly or through its proxy, and always under TLS whose certificate
 * the account's trust settings accept. Nothing is signed in over a connection that did not come from here.
 */
import { connect, isIP, type Socket } from 'node:net';
import {
  createSecureContext,
  connect as connectTls,
  getCACertificates,
  type SecureContext,
  type TLSSocket,
} from 'node:tls';
import { proxyConnection } from 'imapflow/lib/proxy-connection.js';
import type { AccountConfig, ProxyWire } from '../../src/engine/accounts.ts';
import { formatTofuMarker, isLoopbackLiteral, normalizeFingerprint } from '../../src/shared/accountTrust.ts';
import { ServerFailure } from '../types.ts';
import { certificateFault, networkFailure, timedOut, tlsFailure } from './failures.ts';

export type Leg = 'imap' | 'smtp';

export const CONNECT_TIMEOUT_MS = 10_000;

/** A connected socket, already under TLS where the server speaks nothing else. */
export async function openSocket(config: AccountConfig, leg: Leg): Promise<Socket> {
  const { host, port, security } = config[leg];
  if (security !== 'tls' && security !== 'starttls') {
    throw new ServerFailure('refused', `provider rejected the request: ${host} may only be used with TLS or STARTTLS`);
  }
  const deadline = Date.now() + CONNECT_TIMEOUT_MS;
  const proxy = config.trust?.proxy;
  const plain = proxy ? await connectThrough(proxy, host, port) : await connectDirectly(host, port);
  plain.setNoDelay(true);
  return security === 'tls' ? await startTls(plain, config, leg, deadline) : plain;
}

function connectDirectly(host: string, port: number): Promise<Socket> {
  return new Promise((resolve, reject) => {
    const socket = connect({ host, port });
    const timer = setTimeout(() => socket.destroy(timedOut(host)), CONNECT_TIMEOUT_MS);
    socket.once('error', (error) => (clearTimeout(timer), reject(error)));
    socket.once('connect', () => {
      clearTimeout(timer);
      socket.removeAllListeners('error');
      socket.on('error', ignore);
      resolve(socket);
    });
  });
}

const ignore = () => {};
const SILENT = { trace: ignore, debug: ignore, info: ignore, warn: ignore, error: ignore, fatal: ignore };

async function connectThrough(proxy: ProxyWire, host: string, port: number): Promise<Socket> {
  const { kind, username, password } = proxy;
  const login = username ? `${encodeURIComponent(username)}:${encodeURIComponent(password ?? '')}@` : '';
  const address = proxy.host.includes(':') ? `[${proxy.host}]` : proxy.host;
  const url = `${kind === 'socks5' ? 'socks5' : 'http'}://${login}${address}:${proxy.port}`;
  const refusal = networkFailure(host, 'proxy');
  try {
    const socket = await proxyConnection(SILENT, url, host, port, { connectionTimeout: CONNECT_TIMEOUT_MS });
    if (!socket) throw refusal;
    return socket;
  } catch (error) {
    throw (error as { code?: string }).code === 'CONNECT_TIMEOUT' ? timedOut(host) : refusal;
  }
}

/** Starts TLS on a connected socket, directly or after the server agreed to STARTTLS. */
export function startTls(plain: Socket, config: AccountConfig, leg: Leg, deadline: number): Promise<TLSSocket> {
  return new Promise((resolve, reject) => {
    const socket = beginTls(plain, config, leg, () => {
      clearTimeout(timer);
      resolve(socket);
    });
    const timer = setTimeout(() => socket.destroy(timedOut(config[leg].host)), Math.max(0, deadline - Date.now()));
    const fail = (error: Error) => {
      clearTimeout(timer);
      reject(error);
    };
    socket.once('error', fail);
    socket.once('close', () => fail(tlsFailure(config[leg].host, 'the server closed the connection')));
  });
}

/** Returns at once; `onTrusted` runs when the certificate has been accepted, any failure is the socket's error. */
export function beginTls(plain: Socket, config: AccountConfig, leg: Leg, onTrusted: () => void): TLSSocket {
  const { host } = config[leg];
  const isLocal = isLoopbackLiteral(host);
  const socket = connectTls({
    socket: plain,
    host,
    ...(isIP(host) ? {} : { servername: host }),
    secureContext: secureContext(config.trust?.custom_ca_pem),
    // A server on this computer may prove itself by its fingerprint, which is judged below.
    rejectUnauthorized: !isLocal,
  });
  // An error that comes when nobody listens any more would end the engine.
  socket.on('error', ignore);
  socket.once('secureConnect', () => {
    const fault = isLocal ? localCertificateFault(socket, config, leg) : undefined;
    if (fault) socket.destroy(fault);
    else onTrusted();
  });
  return socket;
}

function localCertificateFault(socket: TLSSocket, { trust, ...config }: AccountConfig, leg: Leg) {
  const { host } = config[leg];
  const certificate = socket.getPeerX509Certificate();
  const sha256 = certificate && normalizeFingerprint(certificate.fingerprint256);
  if (!sha256) return tlsFailure(host, `no peer certificate chain for ${host}`);
  const pinned = trust?.[`${leg}_loopback_cert_sha256`];
  if (pinned ? pinned === sha256 : socket.authorized) return undefined;
  if (pinned) {
    const marker = formatTofuMarker({ state: 'mismatch', host, sha256, pinned });
    return new ServerFailure(
      'tls',
      `tls pin mismatch for ${host}: it presents another certificate than the one you trusted ${marker}`,
      'certificate',
    );
  }
  const cause = certificateFault(String(socket.authorizationError));
  const marker = formatTofuMarker({ state: 'unconfirmed', host, sha256 });
  return new ServerFailure(
    'tls',
    `${host} presented a certificate that nobody vouches for (${cause}) ${marker}`,
    'certificate',
  );
}

/** Building one reads hundreds of certificates, so accounts with the same authorities share it. */
const contexts = new Map<string, SecureContext>();

function secureContext(customCaPem = ''): SecureContext {
  let context = contexts.get(customCaPem);
  if (!context) {
    const known = new Set([...getCACertificates('default'), ...getCACertificates('system')]);
    context = createSecureContext({ ca: customCaPem ? [...known, customCaPem] : [...known] });
    contexts.set(customCaPem, context);
  }
  return context;
}
