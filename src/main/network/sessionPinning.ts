/**
 * Holds a window's own connections to the Tavren cloud to the pinned keys. It waits for a host that lets windows use the
 * network and asks who may be believed; the present one gives them none.
 */
import { checkPins, isPinnedHost, type PinFailure, type PinSet, TAVREN_API_PIN_SET } from '../../engine/apiPins.ts';
import { keysOfChain } from './certificateKeys.ts';
import { logPinFailure } from './pinnedFetch.ts';

export interface ShownCertificate {
  /** As PEM. */
  data: string;
  issuerCert?: ShownCertificate;
}

export interface CertificateQuestion {
  hostname: string;
  certificate: ShownCertificate;
  validatedCertificate?: ShownCertificate;
  /** "net::OK" when the browser believes the server. */
  verificationResult: string;
}

/** There is no third answer, by which a certificate that the browser refuses would be accepted. */
export const BROWSER_DECIDES = -3;
export const REFUSED = -2;

export type CertificateVerifyProc = (
  question: CertificateQuestion,
  answer: (verdict: typeof BROWSER_DECIDES | typeof REFUSED) => void,
) => void;

export interface PinningPorts {
  pinSet?: PinSet;
  report?(failure: PinFailure): void;
  now?(): number;
}

export function createCertificateVerifyProc(ports: PinningPorts): CertificateVerifyProc {
  const { pinSet = TAVREN_API_PIN_SET, report = logPinFailure, now = Date.now } = ports;
  return ({ hostname: host, certificate, validatedCertificate, verificationResult }, answer) => {
    if (!isPinnedHost(pinSet, host) || verificationResult !== 'net::OK') return answer(BROWSER_DECIDES);
    const verdict = checkPins(pinSet, host, keysOfChain(chainOf(validatedCertificate ?? certificate)), now());
    if (verdict.kind !== 'mismatch') return answer(BROWSER_DECIDES);
    report({ host, verdict });
    return answer(verdict.enforced ? REFUSED : BROWSER_DECIDES);
  };
}

function* chainOf(leaf: ShownCertificate): Iterable<string> {
  const seen = new Set<string>();
  for (let each: ShownCertificate | undefined = leaf; each && !seen.has(each.data); each = each.issuerCert) {
    seen.add(each.data);
    yield each.data;
  }
}

export interface PinnableSession {
  verifyCertificates(proc: CertificateVerifyProc): void;
}

export interface SessionPinningPorts extends PinningPorts {
  /** Tells of each session that begins from now on. */
  app?: { onSession(listener: (session: PinnableSession) => void): void };
  existing?(): PinnableSession[];
}

/** Answers how many sessions that exist already are held to the pins now. */
export function installSessionPinning({ app, existing, ...ports }: SessionPinningPorts): number {
  const proc = createCertificateVerifyProc(ports);
  const pin = (session: PinnableSession) => session.verifyCertificates(proc);
  app?.onSession(pin);
  const sessions = existing?.() ?? [];
  sessions.forEach(pin);
  return sessions.length;
}
