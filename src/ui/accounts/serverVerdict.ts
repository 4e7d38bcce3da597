/** Puts into words what the mail servers said to an account, and finds what in the form can mend it. */
import type { ProbeLeg } from '../../../bridge/accounts.ts';
import { failureKind, otherSecurityIn, refusalsIn, SERVER_NAMES, serverOf } from '../../engine/failures.ts';
import { parseTofuMarker, type TofuMarker } from '../../shared/accountTrust.ts';
import { type AccountForm, type FieldName, type Leg, LEGS } from './accountForm.ts';

const UNTRUSTED_CERTIFICATE =
  "Stopped: the server's certificate isn't trusted. It was not issued by an authority that this computer recognises.";

const FAULTS: Partial<Record<string, string>> = {
  connect: 'The server can’t be reached. Check the server name and port.',
  timeout: 'The server took too long to answer.',
  auth: 'The server refused the username or password.',
  tls: 'No encrypted connection came about.',
  certificate: UNTRUSTED_CERTIFICATE,
  protocol: 'The server answered, but not as a mail server should.',
};

export interface LegVerdict {
  tone: 'ok' | 'warn' | 'error';
  text: string;
}

/** The verdict of a test has no kind for it. */
const isBusy = (detail: string | undefined) => ['throttled', 'busy'].includes(failureKind(detail));

export function describeLeg({ status, kind, detail }: ProbeLeg): LegVerdict {
  if (status === 'ok') return { tone: 'ok', text: 'Signed in.' };
  // Comes before the lookup by kind, because a busy server is recognised by its detail alone and
  // would otherwise get the text of whatever kind was reported.
  if (status === 'failed' && isBusy(detail)) {
    return { tone: 'error', text: 'The server is busy, and lets nobody in right now. Try again in a moment.' };
  }
  if (status === 'failed') {
    const text = FAULTS[kind ?? ''] ?? 'The check failed for another reason.';
    // Another security setting found in the detail wins over waiting. A timeout without one ends
    // in “Try again in a moment.”; other kinds without one get no advice.
    const advice = otherSecurityIn(detail) ?? (kind === 'timeout' && 'again in a moment');
    return { tone: 'error', text: advice ? `${text} Try ${advice}.` : text };
  }
  return status === 'inconclusive'
    ? { tone: 'warn', text: 'The check gave no clear answer.' }
    : { tone: 'warn', text: 'Not checked: this mailbox doesn’t use this server.' };
}

/** Names only the servers that were really signed in to. */
export function testOkHeadline(legs: readonly ProbeLeg[] = []): string {
  const signedIn = legs.filter(({ status }) => status === 'ok').map((leg) => SERVER_NAMES[serverOf(leg)]);
  return signedIn.length > 0
    ? `Connection successful. Signed in: ${signedIn.join(', ')}.`
    : 'Connection successful. Which servers were checked was not reported.';
}

/** A certificate of a server on this computer, which only the user can vouch for. */
export interface CertificateQuestion {
  legs: Leg[];
  marker: TofuMarker;
}

/**
 * Asks once per failed leg that carries a marker, even where two legs show the same certificate;
 * questionsOfSave merges those.
 */
export function questionsOfTest(legs: readonly ProbeLeg[] = []): CertificateQuestion[] {
  return legs.flatMap((leg) => {
    const marker = leg.status === 'failed' ? parseTofuMarker(leg.detail) : undefined;
    return marker ? [{ legs: [serverOf(leg)], marker }] : [];
  });
}

/** A failed save is one text. Servers that present the same certificate need one answer. */
export function questionsOfSave(error: string, form: AccountForm): CertificateQuestion[] {
  // Keyed by the certificate's sha256: two refusals with the same one end as a single question
  // with two legs, in the order in which they were found.
  const questions = new Map<string, CertificateQuestion>();
  for (const { server, words } of refusalsIn(error)) {
    const marker = parseTofuMarker(words);
    if (!marker) continue;
    const asked = questions.get(marker.sha256);
    questions.set(marker.sha256, { marker, legs: [...(asked?.legs ?? []), server] });
  }
  if (questions.size > 0) return [...questions.values()];

  // Reached when no single refusal held a marker. The whole text is then searched, and the servers
  // concerned have to be worked out from the form.
  const marker = parseTofuMarker(error);
  const replaced = marker?.state === 'mismatch' ? marker.pinned : undefined;
  // A server qualifies if its host is the marker's and it has no pin, or, on a mismatch, still has
  // the pin being replaced. One pinned to some other certificate is left out.
  const legs = LEGS.filter(
    (leg) => form[leg].host.trim() === marker?.host && [undefined, replaced].includes(form.pins[leg]),
  );
  return marker ? [{ marker, legs }] : [];
}

/**
 * Returns a new form in which only the legs of the question get the new pin; the rest keep theirs.
 */
export function trustCertificate(form: AccountForm, { legs, marker }: CertificateQuestion): AccountForm {
  return { ...form, pins: { ...form.pins, ...Object.fromEntries(legs.map((leg) => [leg, marker.sha256])) } };
}

/** Where the user can mend what a test found. */
export function mendingFieldOfTest(legs: readonly ProbeLeg[] = []): FieldName | undefined {
  // The first failed leg in the given order decides, even if more have failed.
  const failed = legs.find(({ status }) => status === 'failed');
  return failed && mendingField(serverOf(failed), failed.kind === 'auth', failed.detail);
}

export function mendingFieldOfSave(error: string): FieldName | undefined {
  const [first] = refusalsIn(error);
  return first && mendingField(first.server, first.isSignIn, first.words);
}

function mendingField(leg: Leg, isSignIn: boolean, words: string | undefined): FieldName {
  // Sign-in comes first, so a refused login leads to the password field even where the words also
  // name another security setting.
  if (isSignIn) return `${leg}.password`;
  return otherSecurityIn(words) ? `${leg}.security` : `${leg}.host`;
}
