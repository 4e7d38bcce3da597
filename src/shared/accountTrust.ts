/**
 * The exceptions from the usual rules of TLS that one account makes: pins for mail servers on this computer, a
 * certificate authority of its own, a proxy. Engine, main process and windows judge the record by these same rules.
 */
import { isRecord } from '../../bridge/values.ts';
import type { AccountTrustWire, ProxyWire } from '../engine/accounts.ts';

export const MAX_CUSTOM_CAS = 8;
export const MAX_CUSTOM_CA_PEM_BYTES = 64 * 1024;
/** SOCKS5 gives each credential one byte for its length. */
export const MAX_CREDENTIAL_BYTES = 255;

/**
 * A success without `trust` means that the account makes no exception at all; null, undefined and
 * an empty object all end there. A failure carries a sentence that says what was wrong.
 */
export type TrustParse = { ok: true; trust?: AccountTrustWire } | { ok: false; reason: string };
export type PemParse = { ok: true; ders: Uint8Array<ArrayBuffer>[] } | { ok: false; reason: string };

export interface TrustHosts {
  imap: string;
  smtp: string;
}

export interface TrustOptions {
  /** A user name with a blank password asks the account store to keep the password that it has. */
  blankPasswordMeansRetain?: boolean;
}

/**
 * A member outside these sets refuses the whole record, so a misspelt setting is reported instead
 * of being dropped in silence.
 */
const TRUST_MEMBERS = new Set(['imap_loopback_cert_sha256', 'smtp_loopback_cert_sha256', 'custom_ca_pem', 'proxy']);
const PROXY_MEMBERS = new Set(['kind', 'host', 'port', 'username', 'password']);
const SHA256_HEX = /^[0-9a-f]{64}$/;
// oxlint-disable-next-line no-control-regex -- control characters are what it looks for
const CONTROL = /[\u0000-\u001f\u007f]/;
/**
 * Keeps out whatever would turn a host into a URL or put a user name before it. A colon is let
 * through, so an IPv6 address passes.
 */
const NOT_IN_HOST = /[\s\p{Cc}/@?#]/u;

const refuse = (reason: string) => ({ ok: false as const, reason });
/**
 * Only undefined, null and the empty string count as not given. A 0 or false counts as given and
 * so reaches the check for text, where it is refused by type.
 */
const isGiven = (value: unknown) => value !== undefined && value !== null && value !== '';

/**
 * Builds a new record from an untrusted value, member by member, and stops at the first fault.
 * `hosts` decides whether a pin is allowed, and `stored` is consulted only for the proxy's
 * password. The certificates are checked for structure here; whether they are authorities and
 * valid now is left to validateCustomCa.
 */
export function parseAccountTrust(
  value: unknown,
  hosts: TrustHosts,
  stored?: AccountTrustWire,
  { blankPasswordMeansRetain = false }: TrustOptions = {},
): TrustParse {
  if (value === undefined || value === null) return { ok: true };
  if (!isRecord(value)) return refuse('trust settings must be an object');
  const unknown = Object.keys(value).find((member) => !TRUST_MEMBERS.has(member));
  if (unknown !== undefined) return refuse(`unknown trust setting "${unknown}"`);

  const trust: AccountTrustWire = {};
  for (const leg of ['imap', 'smtp'] as const) {
    const member = `${leg}_loopback_cert_sha256` as const;
    const pin = value[member];
    // Only null and undefined mean that there is no pin. An empty string goes on to the pattern
    // and is refused.
    if (pin === undefined || pin === null) continue;
    if (typeof pin !== 'string' || !SHA256_HEX.test(pin)) {
      return refuse(`${member} must be 64 lowercase hex characters`);
    }
    if (!isLoopbackLiteral(hosts[leg])) {
      return refuse(
        `a certificate pin only applies to a server on this computer (127.0.0.1 / localhost); the ${leg.toUpperCase()} server is ${hosts[leg]}`,
      );
    }
    trust[member] = pin;
  }

  const pem = value.custom_ca_pem;
  if (pem !== undefined && pem !== null) {
    if (typeof pem !== 'string') return refuse('custom_ca_pem must be text');
    const parsed = parsePemCertificates(pem);
    if (!parsed.ok) return parsed;
    // The text is kept as it was given; the decoded certificates served only to check it.
    trust.custom_ca_pem = pem;
  }

  if (value.proxy !== undefined && value.proxy !== null) {
    const parsed = parseProxy(value.proxy, stored?.proxy, blankPasswordMeansRetain);
    if (!parsed.ok) return parsed;
    trust.proxy = parsed.proxy;
  }
  return Object.keys(trust).length > 0 ? { ok: true, trust } : { ok: true };
}

type ProxyParse = { ok: true; proxy: ProxyWire } | { ok: false; reason: string };

/**
 * Checks kind, host and port before the credentials, because a stored password is looked up by
 * host and port. The result is built from named members, so a proxy without credentials has
 * neither a `username` nor a `password` member.
 */
function parseProxy(value: unknown, stored: ProxyWire | undefined, blankPasswordMeansRetain: boolean): ProxyParse {
  if (!isRecord(value)) return refuse('proxy must be an object');
  const unknown = Object.keys(value).find((member) => !PROXY_MEMBERS.has(member));
  if (unknown !== undefined) return refuse(`unknown proxy setting "${unknown}"`);
  const { kind, host, port, username } = value;
  let { password } = value;
  if (kind !== 'http_connect' && kind !== 'socks5') return refuse('proxy type must be HTTP (CONNECT) or SOCKS5');
  if (typeof host !== 'string' || host.length === 0 || host.length > 253) {
    return refuse('proxy host must be 1–253 characters');
  }
  if (NOT_IN_HOST.test(host)) return refuse('proxy host is not a host name or IP address');
  if (typeof port !== 'number' || !Number.isInteger(port) || port < 1 || port > 65_535) {
    return refuse('proxy port must be 1–65535');
  }

  // A user name without a password has three ways out: the stored password is filled in, a blank
  // one is returned for the account store to complete, or the pair is refused below. With a
  // password stored for port 1080, the same host on port 1081 finds nothing kept and is refused.
  if (isGiven(username) && !isGiven(password)) {
    // A password goes to the proxy that it was typed for, and to no other.
    const kept = stored?.host === host && stored.port === port ? stored : undefined;
    if (isGiven(kept?.password)) {
      password = kept?.password;
    } else if (blankPasswordMeansRetain && isGiven(kept?.username) && typeof username === 'string') {
      // The user name is checked here as well, since this return skips the check at the end.
      const fault = credentialFault(kind, username, '');
      return fault ? refuse(fault) : { ok: true, proxy: { kind, host, port, username, password: '' } };
    }
  }
  // Also refuses a password that comes without a user name. After this line either both are given
  // or neither is.
  if (isGiven(username) !== isGiven(password)) return refuse('proxy username and password must be given together');
  if (!isGiven(username)) return { ok: true, proxy: { kind, host, port } };
  if (typeof username !== 'string' || typeof password !== 'string') return refuse('proxy credentials must be text');
  const fault = credentialFault(kind, username, password);
  return fault ? refuse(fault) : { ok: true, proxy: { kind, host, port, username, password } };
}

function credentialFault(kind: ProxyWire['kind'], username: string, password: string): string | undefined {
  // Counts UTF-8 bytes, not characters: 128 times "é" is 256 bytes and too long, though the text
  // has only 128 characters.
  const isTooLong = (text: string) => new TextEncoder().encode(text).length > MAX_CREDENTIAL_BYTES;
  if (isTooLong(username) || isTooLong(password)) {
    return `proxy username and password must each be at most ${MAX_CREDENTIAL_BYTES} bytes`;
  }
  if (CONTROL.test(username) || CONTROL.test(password)) {
    return 'proxy credentials must not contain control characters';
  }
  // The two travel as one text, parted by the first colon.
  if (kind === 'http_connect' && username.includes(':')) return "an HTTP proxy username cannot contain ':'";
  return undefined;
}

/** Reads the structure of a file of certificate authorities; what the certificates say is not judged here. */
export function parsePemCertificates(pem: string): PemParse {
  if (pem.length > MAX_CUSTOM_CA_PEM_BYTES) {
    return refuse(`the CA file is larger than ${MAX_CUSTOM_CA_PEM_BYTES} bytes`);
  }
  const ders: Uint8Array<ArrayBuffer>[] = [];
  let open: { label: string; base64: string } | undefined;
  // Trimming each line takes off the carriage return of Windows line ends as well as indentation.
  for (const line of pem.split('\n').map((text) => text.trim())) {
    if (line === '') continue;
    // A line that is no BEGIN or END leaves `edge` undefined. It is then either Base64 inside an
    // open block or stray text, which refuses the file.
    const [, edge, label = ''] = /^-----(BEGIN|END) (.*)-----$/.exec(line) ?? [];
    if (edge === 'BEGIN') {
      if (open) return refuse('the CA file has a PEM block inside another');
      open = { label, base64: '' };
    } else if (edge === 'END') {
      if (!open) return refuse('the CA file has an END line with no BEGIN');
      if (label !== open.label) return refuse('the CA file has mismatched BEGIN/END lines');
      // One block of another kind refuses the whole file, even when the certificates around it are
      // well formed.
      if (label !== 'CERTIFICATE') {
        return refuse(`the file contains a ${label} block — only certificates can be imported (never a private key)`);
      }
      const der = decodeBase64(open.base64);
      if (!der) return refuse('a certificate in the file is not valid base64');
      ders.push(der);
      open = undefined;
    } else if (open) {
      open.base64 += line;
    } else {
      return refuse('the CA file has text outside a PEM block');
    }
  }
  if (open) return refuse('the CA file has an unterminated PEM block');
  if (ders.length === 0) return refuse('the file contains no certificate');
  // Counted after the whole file has been read, so that the message can tell how many there are.
  if (ders.length > MAX_CUSTOM_CAS) {
    return refuse(`the CA file holds ${ders.length} certificates; the limit is ${MAX_CUSTOM_CAS}`);
  }
  return { ok: true, ders };
}

function decodeBase64(text: string): Uint8Array<ArrayBuffer> | undefined {
  // `atob('')` succeeds with an empty text, so without this line an empty block would count as a
  // certificate of no bytes.
  if (text === '') return undefined;
  try {
    // `atob` gives one character for each byte, with codes from 0 to 255, and throws for text that
    // is not Base64.
    return Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
  } catch {
    return undefined;
  }
}

/** What the platform's parser tells of a certificate. It throws for bytes that are none. */
export interface ParsedCertificate {
  subject: string;
  validFrom: string;
  validTo: string;
  fingerprint256: string;
  /** Its basic constraints mark it as an authority. */
  ca: boolean;
}

export type CertificateParser = (der: Uint8Array) => ParsedCertificate;
export type CustomCa = Pick<ParsedCertificate, 'subject' | 'validTo' | 'fingerprint256'>;

/**
 * Judges what the certificates say, after parsePemCertificates has judged the structure. It is all
 * or nothing: the first certificate that cannot be read, is no authority or is outside its dates
 * refuses the file. Messages count from 1, in the order of the file.
 */
export function validateCustomCa(
  pem: string,
  parser: CertificateParser,
  now: Date | number,
): { ok: true; cas: CustomCa[] } | { ok: false; reason: string } {
  const parsed = parsePemCertificates(pem);
  if (!parsed.ok) return parsed;
  const cas: CustomCa[] = [];
  for (const [index, der] of parsed.ders.entries()) {
    const name = `certificate #${index + 1}`;
    let certificate: ParsedCertificate;
    try {
      certificate = parser(der);
    } catch (error) {
      return refuse(`${name} could not be read (${error instanceof Error ? error.message : String(error)})`);
    }
    const { subject, validFrom, validTo, fingerprint256 } = certificate;
    if (!certificate.ca) return refuse(`${name} (${subject}) is not a CA certificate`);
    // Written so that a date which cannot be read counts as not valid.
    const isValid = Number(now) >= Date.parse(validFrom) && Number(now) <= Date.parse(validTo);
    if (!isValid) return refuse(`${name} (${subject}) is not valid now (valid ${validFrom} – ${validTo})`);
    cas.push({ subject, validTo, fingerprint256 });
  }
  return { ok: true, cas };
}

/** The only form in which the record reaches a window: without the proxy's password. */
export function trustSummary(trust: AccountTrustWire): AccountTrustWire;
export function trustSummary(trust: AccountTrustWire | undefined): AccountTrustWire | undefined;
export function trustSummary(trust: AccountTrustWire | undefined): AccountTrustWire | undefined {
  // Without a proxy the caller gets the same object back, not a copy.
  if (!trust?.proxy) return trust;
  // The user name stays. Where such a summary is later passed to parseProxy as `stored`, a user
  // name without a password is what shows that a password exists.
  const { password: _, ...proxy } = trust.proxy;
  return { ...trust, proxy };
}

/** Whether a host names this computer by itself, without asking any resolver. */
export function isLoopbackLiteral(host: string): boolean {
  if (host.toLowerCase() === 'localhost') return true;
  if (host.includes(':')) return expandIpv6(host)?.join() === '0,0,0,0,0,0,0,1';
  const groups = host.split('.');
  return (
    groups.length === 4 &&
    groups[0] === '127' &&
    groups.every((group) => /^(0|[1-9]\d{0,2})$/.test(group) && +group <= 255)
  );
}

/**
 * Gives the eight groups of an IPv6 address as numbers, or undefined. Brackets, zone names and a
 * dotted IPv4 ending are not accepted.
 */
export function expandIpv6(text: string): number[] | undefined {
  if (!/^[0-9a-f:]+$/i.test(text)) return undefined;
  const halves = text.split('::');
  if (halves.length > 2) return undefined;
  const [before = [], after = []] = halves.map((half) => (half === '' ? [] : half.split(':')));
  const missing = 8 - before.length - after.length;
  // "::" must stand for at least one group, and without it there must be exactly eight. For "::1",
  // `before` is empty and `after` has one group, so seven zeros are filled in. The check also
  // keeps a negative length from `Array`, which would throw.
  if (halves.length === 2 ? missing < 1 : missing !== 0) return undefined;
  const groups = [...before, ...Array<string>(missing).fill('0'), ...after];
  return groups.every((group) => /^[0-9a-f]{1,4}$/i.test(group))
    ? groups.map((group) => parseInt(group, 16))
    : undefined;
}

export async function certificateSha256Hex(der: Uint8Array<ArrayBuffer>): Promise<string> {
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', der));
  // Without the padding a byte such as 10 would give "a" instead of "0a", and the text would fall
  // short of the 64 characters that a pin needs.
  return Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('');
}

/** As certificate tools print it: "3F:5B:3D:…". */
export function formatFingerprint(hex: string): string {
  return (hex.toUpperCase().match(/../g) ?? []).join(':');
}

/**
 * Undoes formatFingerprint: colons and white space go, capitals become small, and anything but 64
 * hex characters gives undefined.
 */
export function normalizeFingerprint(text: string): string | undefined {
  const hex = text.replace(/[:\s]/g, '').toLowerCase();
  return SHA256_HEX.test(hex) ? hex : undefined;
}

export type TofuMarker =
  | { state: 'unconfirmed'; host: string; sha256: string }
  | { state: 'mismatch'; host: string; sha256: string; pinned: string };

/**
 * Reads the digests loosely; parseTofuMarker checks their form. This pattern and formatTofuMarker
 * must change together, or tags are no longer recognized.
 */
const TOFU_MARKER = /\[tavren-tofu state=(unconfirmed|mismatch) host=(\S+) sha256=([^\s\]]+)(?: pinned=([^\s\]]+))?\]/;

/** The tag at the end of the text with which the engine refuses the certificate of a server on this computer. */
export function formatTofuMarker(marker: TofuMarker): string {
  const pinned = marker.state === 'mismatch' ? ` pinned=${marker.pinned}` : '';
  return `[tavren-tofu state=${marker.state} host=${marker.host} sha256=${marker.sha256}${pinned}]`;
}

export function parseTofuMarker(message: string | null | undefined): TofuMarker | undefined {
  const [, state, host = '', sha256 = '', pinned = ''] = TOFU_MARKER.exec(message ?? '') ?? [];
  // A tag that names another computer must never lead to the question whether to trust it.
  if (!state || !isLoopbackLiteral(host) || !SHA256_HEX.test(sha256)) return undefined;
  if (state === 'unconfirmed') return { state, host, sha256 };
  // A mismatch without a well-formed pinned digest is dropped as a whole, not passed on as
  // unconfirmed.
  return SHA256_HEX.test(pinned) ? { state: 'mismatch', host, sha256, pinned } : undefined;
}
